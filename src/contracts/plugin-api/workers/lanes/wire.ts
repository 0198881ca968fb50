import { ownRow } from '../../contracts/own.ts';
import { isRecord } from '../argument-primitives/primitives.ts';
import { PLUGIN_WORKER_PROTOCOL_VERSION } from '../limits.ts';
import { workerHousekeeping } from '../messages/housekeeping.ts';
import type { PluginMessageRow } from '../messages/row.ts';
import type { PluginMessage } from '../messages/table.ts';

export type PluginWorkerControl = PluginMessage<Exclude<keyof typeof workerHousekeeping, 'lane-credit'>>;

export const pluginWorkerLaneWire = Object.freeze({
  /** A worker's credit, acknowledgement, progress note or fault. Its `protocol` is for the caller to judge. */
  client(value: unknown): boolean {
    return isRecord(value) && ownRow<PluginMessageRow>(workerHousekeeping, value['type'])?.check(value) === true;
  },
});

/** What a worker may post on its control port, without the lane's `sessionId` and `generation`. */
export function isWorkerControl(value: unknown): value is PluginWorkerControl {
  return (
    isRecord(value) &&
    value['protocol'] === PLUGIN_WORKER_PROTOCOL_VERSION &&
    value['type'] !== 'lane-credit' &&
    pluginWorkerLaneWire.client(value)
  );
}
