import { isErrorText, isIdentifier } from '../argument-primitives/primitives.ts';
import {
  either,
  oneOf,
  shape,
  type AnyTest,
  type Members,
  type Shaped,
  type Test,
} from '../argument-primitives/shapes.ts';
import { PLUGIN_WORKER_PROTOCOL_VERSION } from '../limits.ts';

/** Who sends a message. "host" is whichever end plays the host toward a worker: the host process or a window. */
export type PluginLaneSide = 'host' | 'worker';
export type PluginLane = 'data' | 'control';

/** What makes a message a request: while it is open, its last reply has room reserved on the way back. */
export interface PluginCallDeclaration {
  /** The types of reply that end it. The first is the one that a failure is given as. */
  readonly terminals: readonly [string, ...string[]];
  /** The type that cancels it, which has a row of its own on the control lane. */
  readonly cancel?: string;
  /** The room reserved, as `measurePluginContainerWire` counts. A larger reply takes the rest from free credit. */
  readonly terminalBytes: number;
}

/** Room for a reply that carries at most an error text, in any script. */
export const SMALL_TERMINAL_BYTES = 8 * 1024;
/** Room for most replies that carry a value. */
export const VALUE_TERMINAL_BYTES = 32 * 1024;

export interface PluginMessageRow<From extends PluginLaneSide = PluginLaneSide, Check extends AnyTest = AnyTest> {
  readonly from: From;
  /** Null for a message between a lane end and its own consumer, which never travels. */
  readonly lane: PluginLane | null;
  /** Gets a record whose `protocol` and `type` are right, without the lane's `sessionId` and `generation`. */
  readonly check: Check;
  readonly call: PluginCallDeclaration | undefined;
}

interface RowOptions {
  /** "data" unless given. */
  readonly lane?: PluginLane | null;
  readonly call?: PluginCallDeclaration;
}

export function fromHost<Check extends AnyTest>(
  check: Check,
  options: RowOptions = {},
): PluginMessageRow<'host', Check> {
  return row('host', check, options);
}

export function fromWorker<Check extends AnyTest>(
  check: Check,
  options: RowOptions = {},
): PluginMessageRow<'worker', Check> {
  return row('worker', check, options);
}

function row<From extends PluginLaneSide, Check extends AnyTest>(
  from: From,
  check: Check,
  { lane = 'data', call }: RowOptions,
): PluginMessageRow<From, Check> {
  return Object.freeze({ from, lane, check, call });
}

function anything(): boolean {
  return true;
}

/** A message with these members and no other but `protocol` and `type`, which the table judges. */
export function message<const M extends Members>(members: M): Test<Shaped<M>> {
  return shape({ protocol: anything, type: anything, ...members }) as AnyTest as Test<Shaped<M>>;
}

/** A message that judges its own `protocol` and `type`, for a check that is also called without the table. */
export function typedMessage<const Type extends string, const M extends Members>(type: Type, members: M) {
  return shape({ protocol: oneOf(PLUGIN_WORKER_PROTOCOL_VERSION), type: oneOf(type), ...members });
}

/** The reply to a request: `ok` true with these members, or `ok` false with an `error`. */
export function result<const M extends Members>(members: M) {
  return either(
    message({ requestId: isIdentifier, ok: oneOf(true), ...members }),
    message({ requestId: isIdentifier, ok: oneOf(false), error: isErrorText }),
  );
}

/** The reply to a request that has no `ok`: these members, or an `error`. */
export function answer<const M extends Members>(members: M) {
  return either(
    message({ requestId: isIdentifier, ...members }),
    message({ requestId: isIdentifier, error: isErrorText }),
  );
}

/** The row of a request's cancel message, which overtakes the data that waits for credit. */
export function cancelFromHost() {
  return fromHost(message({ requestId: isIdentifier }), { lane: 'control' });
}
