import type { BoundaryReport } from '#contracts/shared/boundary/index.ts';
import type { MessageEvent } from '#contracts/shared/shell/index.ts';

type Listener = (event: MessageEvent, ...args: readonly unknown[]) => unknown;

/** The shell's messages, or a wrapper that admits and places the calls. */
export interface ChannelPort {
  handle(channel: string, listener: Listener): unknown;
  on(channel: string, listener: Listener): unknown;
  /** Throws when the page that sent the message is gone or shows another project by now. */
  assertCurrent?(event: MessageEvent): void;
  /** Told of calls refused for their arguments, and of expected failures with their causes. */
  reportBoundary?(event: MessageEvent, report: BoundaryReport): void;
}
