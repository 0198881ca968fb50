/** A terminal's questions to a plugin's advisor, which answers with the call "terminal.assistantResult". */
import { isIdentifier } from '../argument-primitives/primitives.ts';
import { oneOf } from '../argument-primitives/shapes.ts';
import { TERMINAL_ASSISTANT_METHODS } from '../argument-primitives/terminal-assistant.ts';
import { isPluginWorkerRpcRecord } from '../values.ts';
import { fromHost, message } from './row.ts';

/**
 * Neither row gives options, so both travel on the data lane with no room reserved for a reply.
 * The cancel therefore doesn't overtake waiting data, as a row from `cancelFromHost` does. Its
 * `requestId` repeats that of the question.
 */
export const terminalAssistant = {
  'terminal-assistant-request': fromHost(
    message({
      requestId: isIdentifier,
      advisorId: isIdentifier,
      method: oneOf(...TERMINAL_ASSISTANT_METHODS),
      input: isPluginWorkerRpcRecord,
    }),
  ),
  'terminal-assistant-cancel': fromHost(message({ requestId: isIdentifier })),
};
