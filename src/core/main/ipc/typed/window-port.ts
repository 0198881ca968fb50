import {
  BoundaryError,
  createBoundaryCorrelationId,
  createIpcBoundaryFailure,
  type BoundaryReport,
} from '#contracts/shared/boundary/index.ts';
import { WINDOW_CONTROL_IPC_CHANNELS } from '#contracts/shared/channels/rows.ts';
import type { MessageEvent, Page, ShellWindow } from '#contracts/shared/shell/index.ts';
import { isThenable } from '#core/shared/lifecycle/thenable.ts';
import { GENERATION_FENCED } from '../../filesystem/access/workspace-frame.ts';
import type { ChannelPort } from './port.ts';
import { assertTrustedIpcSender, isTrustedIpcSender } from './trusted-sender.ts';
import { channelOperationId } from './validation.ts';

/** Places work in the project of the window that asked for it. */
export interface WindowProjects {
  run<T>(page: Page, effect: () => T): T;
  runWindowControl<T>(page: Page, effect: () => T): T;
  /** Throws an error with the message `GENERATION_FENCED` when the window has left the project. */
  assertCurrent(): void;
}

/** The answer to a call whose project was closed meanwhile; any other error is thrown on. */
function answerFenced(channel: string, error: unknown): unknown {
  if (!(error instanceof Error) || error.message !== GENERATION_FENCED) throw error;
  const { envelope } = new BoundaryError({
    code: GENERATION_FENCED,
    category: 'cancelled',
    message: 'The invocation generation ended',
    retryable: false,
    operationId: channelOperationId(channel),
    correlationId: createBoundaryCorrelationId(),
  });
  return createIpcBoundaryFailure({ envelope });
}

/**
 * The port that every feature's channels go through. It admits only the page of a workbench window
 * and runs each handler in that window's project. A result that was computed for a project which
 * the window has left since is refused, but for calls that control the window itself.
 */
export function createWindowWorkspaceIpc(
  ipc: Pick<ChannelPort, 'handle' | 'on'>,
  windowFor: (page: Page) => ShellWindow | null,
  projects: WindowProjects,
  reportBoundary: (event: MessageEvent, report: BoundaryReport) => void,
): ChannelPort {
  return {
    reportBoundary,
    assertCurrent(event) {
      assertTrustedIpcSender(event, windowFor(event.sender));
      projects.assertCurrent();
    },
    handle(channel, listener) {
      const controlsWindow = WINDOW_CONTROL_IPC_CHANNELS.has(channel);
      const fenced = (error: unknown): unknown => answerFenced(channel, error);
      const stillCurrent = (value: unknown): unknown => {
        if (!controlsWindow) projects.assertCurrent();
        return value;
      };
      return ipc.handle(channel, (event, ...args) => {
        assertTrustedIpcSender(event, windowFor(event.sender));
        const invoke = (): unknown => {
          const answer = listener(event, ...args);
          return isThenable(answer) ? Promise.resolve(answer).then(stillCurrent).catch(fenced) : answer;
        };
        try {
          return controlsWindow ? projects.runWindowControl(event.sender, invoke) : projects.run(event.sender, invoke);
        } catch (error) {
          return fenced(error);
        }
      });
    },
    on(channel, listener) {
      const controlsWindow = WINDOW_CONTROL_IPC_CHANNELS.has(channel);
      return ipc.on(channel, (event, ...args) => {
        if (!isTrustedIpcSender(event, windowFor(event.sender))) return;
        const deliver = (): void => void listener(event, ...args);
        if (controlsWindow) projects.runWindowControl(event.sender, deliver);
        else projects.run(event.sender, deliver);
      });
    },
  };
}
