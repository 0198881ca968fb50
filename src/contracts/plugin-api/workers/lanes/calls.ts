/** What every end of a lane reads from the message table: a type's lane, and which reply or cancel is whose. */
import { mapRows, ownRow } from '../../contracts/own.ts';
import { isIdentifier } from '../argument-primitives/primitives.ts';
import type { PluginCallDeclaration, PluginLane, PluginLaneSide, PluginMessageRow } from '../messages/row.ts';
import { PLUGIN_WORKER_MESSAGES } from '../messages/table.ts';
import { PLUGIN_LANE_CODES, PLUGIN_LANE_INIT_KEY } from './limits.ts';

/** A message as a lane end sees it: nothing about it is proved yet. */
export interface PluginLaneMessage {
  readonly protocol?: unknown;
  readonly type?: unknown;
  readonly requestId?: unknown;
}

export interface PluginLaneCall extends Omit<PluginCallDeclaration, 'terminalBytes'> {
  readonly from: PluginLaneSide;
}

export type PluginLaneReply = PluginLaneMessage & { readonly type: string } & Readonly<Record<string, unknown>>;

function typesWhere(test: (row: PluginMessageRow) => boolean): ReadonlySet<string> {
  return new Set(Object.entries(PLUGIN_WORKER_MESSAGES).flatMap(([type, row]) => (test(row) ? [type] : [])));
}

/** Made by a lane end for its own consumer, or the other way round; never on a port. */
export const LOGICAL = typesWhere((row) => row.lane === null);
export const CONTROL_HOST = typesWhere((row) => row.lane === 'control' && row.from === 'host');
export const CONTROL_WORKER = typesWhere((row) => row.lane === 'control' && row.from === 'worker');
/** Only the loader sends these to its worker, outside the credit window. */
export const LOADER_ONLY: ReadonlySet<string> = new Set(['lane-credit', 'compute-port']);

/**
 * The requests, by type. "view-event" is the one whose terminal never travels as data: the worker answers it with
 * "view-event-ack" on the control lane, and every end must release the call's slot on that acknowledgement.
 */
export const PLUGIN_LANE_CALLS = mapRows(PLUGIN_WORKER_MESSAGES, ({ from, call }): PluginLaneCall | undefined => {
  if (!call) return undefined;
  const { terminals, cancel } = call;
  return Object.freeze(cancel === undefined ? { from, terminals } : { from, terminals, cancel });
});

export const PLUGIN_LANE_TERMINAL_BYTES = mapRows(
  PLUGIN_WORKER_MESSAGES,
  ({ call }) => call?.terminalBytes,
) as Readonly<Record<string, number> & Record<'broker-call', number>>;

const CALLS = Object.values(PLUGIN_LANE_CALLS);
const CANCELS: ReadonlySet<unknown> = new Set(CALLS.flatMap(({ cancel }) => cancel ?? []));

export const TERMINALS = mapRows(PLUGIN_WORKER_MESSAGES, ({ from }, type) =>
  CALLS.some(({ terminals }) => terminals.includes(type)) ? Object.freeze({ from }) : undefined,
);

/** The lane on which a side may send a type, or null. It says nothing of the message: an unknown type is data. */
export function pluginLaneOf(side: PluginLaneSide, type: unknown): PluginLane | null {
  if (typeof type !== 'string' || LOGICAL.has(type)) return null;
  const [own, other] = side === 'host' ? [CONTROL_HOST, CONTROL_WORKER] : [CONTROL_WORKER, CONTROL_HOST];
  if (own.has(type)) return 'control';
  return other.has(type) || (side === 'host' && LOADER_ONLY.has(type)) ? null : 'data';
}

/** The key of the call that a message of this side starts, or null. */
export function pluginLaneRequestKey(side: PluginLaneSide, message: PluginLaneMessage): string | null {
  if (ownRow(PLUGIN_LANE_CALLS, message.type)?.from !== side) return null;
  return message.type === 'init' ? PLUGIN_LANE_INIT_KEY : requestIdOf(message);
}

/** The room to reserve, in the other direction, for the terminal of the call that a message starts; else 0. */
export function pluginLaneRequestBytes(side: PluginLaneSide, message: PluginLaneMessage): number {
  if (ownRow(PLUGIN_LANE_CALLS, message.type)?.from !== side) return 0;
  return ownRow(PLUGIN_LANE_TERMINAL_BYTES, message.type) ?? 0;
}

/** The key of the call that a message of this side ends, or null. */
export function pluginLaneTerminalKey(side: PluginLaneSide, message: PluginLaneMessage): string | null {
  if (ownRow(TERMINALS, message.type)?.from !== side) return null;
  return answersInit(message) ? PLUGIN_LANE_INIT_KEY : requestIdOf(message);
}

/** The key of the host's call that a message cancels, or null. A worker's "broker-cancel" has a road of its own. */
export function pluginLaneCancelKey(message: PluginLaneMessage): string | null {
  return CANCELS.has(message.type) ? requestIdOf(message) : null;
}

const FAILED_WITH_OK: ReadonlySet<unknown> = new Set([
  'command-result',
  'agent-contribution-result',
  'service-result',
  'broker-result',
  'service-callback-result',
  'service-provider-callback-result',
  'file-save-result',
  'schedule-result',
  'ready-result',
]);
const FAILED_WITH_ERROR: ReadonlySet<unknown> = new Set(['prepare-close-result', 'document-result', 'fence-result']);

/** The small reply that stands in for a terminal which can't be carried, or null when its type has none. */
export function pluginLaneTerminalFallback(message: PluginLaneMessage): PluginLaneReply | null {
  const { protocol, type, requestId } = message;
  const error = PLUGIN_LANE_CODES.queueExhausted;
  if (typeof type !== 'string') return null;
  if (answersInit(message)) return { protocol, type: 'activation-failed', error };
  if (FAILED_WITH_OK.has(type)) return { protocol, type, requestId, ok: false, error };
  if (FAILED_WITH_ERROR.has(type)) return { protocol, type, requestId, error };
  return type === 'editor-complete-result' ? { protocol, type, requestId, from: 0, options: [] } : null;
}

/** What the host's own consumer hears, in the worker's place, of a request that never reached the worker. */
export function pluginLaneRequestFailure(message: PluginLaneMessage): PluginLaneReply | null {
  const call = ownRow(PLUGIN_LANE_CALLS, message.type);
  if (call?.from !== 'host') return null;
  const reply = { protocol: message.protocol, type: call.terminals[0], requestId: message.requestId };
  return pluginLaneTerminalFallback(reply) ?? reply;
}

function answersInit({ type }: PluginLaneMessage): boolean {
  return type === 'activated' || type === 'activation-failed';
}

function requestIdOf({ requestId }: PluginLaneMessage): string | null {
  return isIdentifier(requestId) ? requestId : null;
}
