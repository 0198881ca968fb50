import type { Clone } from '#contracts/shared/shell/index.ts';
import type { ProtocolSession } from './protocol.ts';

/** Runs a script in the top frame of a session, in the page's own world or a named one, and answers its value. */
export async function runScript(
  session: ProtocolSession,
  frameId: string,
  expression: string,
  worldName?: string,
): Promise<Clone> {
  const world = worldName === undefined ? null : await session.ask('Page.createIsolatedWorld', { frameId, worldName });
  const { result, exceptionDetails } = await session.ask('Runtime.evaluate', {
    expression,
    contextId: world?.['executionContextId'],
    awaitPromise: true,
    returnByValue: true,
  });
  if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
  return result.value;
}
