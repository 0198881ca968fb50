import { isErrorText, isIdentifier } from '../argument-primitives/primitives.ts';
import { fromHost, fromWorker, message, result } from './row.ts';

/** The answer to the ready hook. */
export const isPluginWorkerReadyResultMessage = result({});

export const lifecycle = {
  activated: fromWorker(message({})),
  'activation-failed': fromWorker(message({ error: isErrorText })),
  ready: fromHost(message({ requestId: isIdentifier }), {
    call: { terminals: ['ready-result'], terminalBytes: 16 * 1024 },
  }),
  'ready-result': fromWorker(isPluginWorkerReadyResultMessage),
};
