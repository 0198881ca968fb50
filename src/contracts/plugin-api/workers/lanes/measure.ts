import { utf8Length } from '../../../shared/json/utf8.ts';
import { isRecord } from '../argument-primitives/primitives.ts';
import { PLUGIN_WORKER_LIMITS } from '../limits.ts';
import { PLUGIN_LANE_LIMITS } from './limits.ts';

/** The measure of every byte limit of the worker protocol. An unpaired surrogate counts three. */
export const pluginLaneUtf8Bytes = utf8Length;

/** What every value and every record key costs beside its text, so that many small ones are not free. */
const ITEM_BYTES = 8;
/** A worker value, in a message, in a batch. */
const MAX_DEPTH = PLUGIN_WORKER_LIMITS.valueDepth + 16;

/** "size": no grant could carry it. "shared": a list or record is reached twice. "value": not plain data. */
export type PluginWireRefusal = 'size' | 'depth' | 'shared' | 'port' | 'value';

export type PluginWireMeasure = {
  readonly bytes: number;
  /** The buffers found in the value. The shell's ports carry none, and no message has a place for one. */
  readonly transfer: readonly ArrayBuffer[];
} & ({ readonly ok: true; readonly reason?: undefined } | { readonly ok: false; readonly reason: PluginWireRefusal });

/**
 * The size of a message as the lanes charge it. Both ends of a lane keep the same books from this count, so it depends
 * on nothing that a hop changes: a hole counts as an absent element, and a record's ancestry and order don't count.
 * An object that is reached twice is refused, as one hop keeps it shared and the next writes it out twice.
 */
export function measurePluginContainerWire(root: unknown): PluginWireMeasure {
  const seen = new Set<object>();
  const transfer: ArrayBuffer[] = [];
  let bytes = 0;

  function add(count: number): PluginWireRefusal | null {
    bytes += ITEM_BYTES + count;
    return bytes > PLUGIN_LANE_LIMITS.dataBytes ? 'size' : null;
  }

  function walk(value: unknown, depth: number): PluginWireRefusal | null {
    if (typeof value === 'string') return add(utf8Length(value));
    if (value == null || typeof value === 'number' || typeof value === 'boolean') return add(0);
    if (typeof value !== 'object') return 'value';
    if (depth > MAX_DEPTH) return 'depth';
    if (seen.has(value)) return 'shared';
    seen.add(value);
    if (Array.isArray(value)) return add(0) ?? walkList(value, depth + 1);
    if (isRecord(value)) return add(0) ?? walkRecord(value, depth + 1);
    if (!(value instanceof ArrayBuffer))
      return Object.prototype.toString.call(value) === '[object MessagePort]' ? 'port' : 'value';
    transfer.push(value);
    return add(value.byteLength);
  }

  function walkList(list: readonly unknown[], depth: number): PluginWireRefusal | null {
    // A list of holes costs its sender nothing, however long it is.
    if (bytes + list.length * ITEM_BYTES > PLUGIN_LANE_LIMITS.dataBytes) return 'size';
    for (const element of list) {
      const refusal = walk(element, depth);
      if (refusal) return refusal;
    }
    return null;
  }

  function walkRecord(record: Readonly<Record<string, unknown>>, depth: number): PluginWireRefusal | null {
    for (const key of Object.keys(record)) {
      const refusal = add(utf8Length(key)) ?? walk(record[key], depth);
      if (refusal) return refusal;
    }
    return null;
  }

  const reason = walk(root, 0);
  return reason ? { ok: false, reason, bytes, transfer: [] } : { ok: true, bytes, transfer };
}
