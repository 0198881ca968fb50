import {
  TEST_TOKEN_FIELD,
  type DebugLaunchConfiguration,
  type DebugSessionEvent,
} from '#contracts/shared/debug/records.ts';
import type { TerminalLaunchHandle } from '../../workbench/terminal/contract.ts';
import { TerminalLaunchLifecycle } from '../../workbench/terminal/launch-lifecycle.ts';

/** Enough of a token to tell two launches of one test apart. */
const NAME_TOKEN_CHARS = 8;

export interface TestDebugLaunchPorts {
  /** Answers the id of the session that it presented. */
  readonly start: (configuration: DebugLaunchConfiguration, root: string) => Promise<string | undefined>;
  /** Without an id, the start is given up. */
  readonly stop: (sessionId: string | undefined) => Promise<void>;
  readonly reveal: (sessionId: string) => void;
  readonly subscribe: (listener: (event: DebugSessionEvent) => void) => () => void;
}

/** Debugs a prepared test, and answers at once the handle that a terminal would. Only the host knows what it runs. */
export function createTestDebugLaunch(
  token: string,
  label: string,
  root: string,
  ports: TestDebugLaunchPorts,
): TerminalLaunchHandle {
  const name = `${label} · ${token.slice(0, NAME_TOKEN_CHARS)}`;
  let sessionId: string | undefined;
  let isStopAsked = false;
  const lifecycle = new TerminalLaunchLifecycle({
    reveal() {
      if (sessionId !== undefined) ports.reveal(sessionId);
      return sessionId !== undefined;
    },
    async stop() {
      isStopAsked = true;
      await ports.stop(sessionId).finally(unsubscribe);
    },
  });
  const fail = (): void => {
    lifecycle.failed();
    unsubscribe();
  };

  const unsubscribe = ports.subscribe((event) => {
    if (event.kind === 'state') {
      const { state } = event;
      if (state.configurationName === name) sessionId ??= state.sessionId;
      if (state.sessionId !== sessionId) return;
      if (state.status === 'failed') lifecycle.failed();
      else if (state.status === 'running' || state.status === 'stopped') lifecycle.running();
    } else if (event.kind === 'output' && event.sessionId === sessionId) {
      lifecycle.output(event.text);
    } else if (event.kind === 'ended' && event.sessionId === sessionId) {
      if (event.error !== undefined) return fail();
      lifecycle.exited(event.exitCode ?? null);
      unsubscribe();
    }
  });

  ports
    .start({ name, type: 'test', request: 'launch', [TEST_TOKEN_FIELD]: token }, root)
    .then(async (started) => {
      sessionId ??= started;
      if (isStopAsked && started !== undefined) await ports.stop(started);
      else if (!isStopAsked && started === undefined) fail();
    })
    .catch(fail);
  return lifecycle.handle;
}
