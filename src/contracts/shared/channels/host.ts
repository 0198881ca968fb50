import type { Clone, MessageEvent, Page } from '#contracts/shared/shell/index.ts';
import type { BulkChannel, EventChannel, OneWayChannel, RequestChannel, Signature } from './channel.ts';

/**
 * The rights of running work: check both after every awaited step, and pass them on to whatever
 * does the work.
 */
export interface ControlRecord {
  /** Aborted when the window or page that asked is gone. */
  readonly signal: AbortSignal;
  /** Throws when the work is no longer wanted: the page has gone, or shows another project. */
  assertCurrent(): void;
}

/** What a handler knows of the call besides its arguments. */
export interface Call extends ControlRecord {
  /** The page that asked. Its identity keys what the host keeps for a window. */
  readonly page: Page;
}

/**
 * Decides where a call runs, and with what rights: it calls `run` with a control record, now or
 * later, and answers what that answers. File calls run so inside their window's resource scope.
 */
export type CallOwner = (
  event: MessageEvent,
  run: (control: ControlRecord) => unknown,
  args: readonly unknown[],
) => unknown;

type Answer<S extends Signature> = ReturnType<S> | Promise<Awaited<ReturnType<S>>>;

/**
 * Where a feature registers its handlers, once, before the first window exists.
 *
 * A handler that throws a `BoundaryError` gives the page an expected failure with its code and
 * category; anything else it throws rejects the page's call with the same message and code.
 */
export interface ChannelRegistrar {
  /** Without an owner of its own a call's rights end with its page. */
  handle<S extends Signature>(
    channel: RequestChannel<S> | BulkChannel<S>,
    handler: (call: Call, ...args: Parameters<S>) => Answer<S>,
    owner?: CallOwner,
  ): void;
  on<S extends Signature>(channel: OneWayChannel<S>, handler: (call: Call, ...args: Parameters<S>) => void): void;
}

/** Sends an event to one page; does nothing once the page is gone. */
export function sendEvent<Payload>(
  page: Page,
  channel: EventChannel<Payload>,
  ...payload: [Payload] extends [void] ? [] : [payload: Payload]
): void {
  if (!page.destroyed) page.send(channel.name, ...(payload as readonly unknown[] as readonly Clone[]));
}
