/** The messages between a plugin's worker and its hosts. A type without a row is refused in both directions. */
import { joinFamilies, ownRow, type JoinedFamilies } from '../../contracts/own.ts';
import { isRecord } from '../argument-primitives/primitives.ts';
import type { Flat, Tested } from '../argument-primitives/shapes.ts';
import { PLUGIN_WORKER_PROTOCOL_VERSION } from '../limits.ts';
import * as families from './families.ts';
import type { PluginLaneSide, PluginMessageRow } from './row.ts';

type Rows = JoinedFamilies<typeof families>;
export type PluginMessageType = keyof Rows;
type TypesFrom<Side> = {
  [Type in PluginMessageType]: Rows[Type]['from'] extends Side ? Type : never;
}[PluginMessageType];

/** The message of one type, or of any of several. */
export type PluginMessage<Type extends PluginMessageType> = Type extends unknown
  ? Flat<{ readonly protocol: 3; readonly type: Type } & Tested<Rows[Type]['check']>>
  : never;
export type PluginWorkerHostMessage = PluginMessage<TypesFrom<'host'>>;
export type PluginWorkerClientMessage = PluginMessage<TypesFrom<'worker'>>;

export const PLUGIN_WORKER_MESSAGES = joinFamilies<PluginMessageRow>(families);

/** A message toward the worker, without the lane's `sessionId` and `generation`. */
export function isPluginWorkerHostMessage(value: unknown): value is PluginWorkerHostMessage {
  return isMessageFrom('host', value);
}

/** A message from the worker, without the lane's `sessionId` and `generation`. */
export function isPluginWorkerClientMessage(value: unknown): value is PluginWorkerClientMessage {
  return isMessageFrom('worker', value);
}

function isMessageFrom(side: PluginLaneSide, value: unknown): boolean {
  if (!isRecord(value) || value['protocol'] !== PLUGIN_WORKER_PROTOCOL_VERSION) return false;
  const row = ownRow(PLUGIN_WORKER_MESSAGES, value['type']);
  return row?.from === side && row.check(value);
}
