/** Transfer slots let a sidecar read or write a file that the plugin holds, without the bytes passing its worker. */
import { isMintedPluginRefHandle, isPluginOpaqueRef } from '../contracts/refs.ts';
import { isNonEmptyString, isRecord, isWholeNumber } from './argument-primitives/primitives.ts';
import { either, optional, shape, type Tested } from './argument-primitives/shapes.ts';

export const PLUGIN_SIDECAR_TRANSFER_LIMITS = Object.freeze({
  /** Of one call. */
  slots: 4,
  /** Live bindings, of one package and of all. */
  perPackage: 16,
  application: 64,
  /** Ended transfers that the host remembers. */
  receipts: 256,
});

/** How a transfer has ended. "interrupted": the application ended first. */
export const PLUGIN_SIDECAR_TRANSFER_OUTCOMES = Object.freeze([
  'completed',
  'failed',
  'cancelled',
  'interrupted',
] as const);
export type PluginSidecarTransferOutcome = (typeof PLUGIN_SIDECAR_TRANSFER_OUTCOMES)[number];

/** The statuses after which a sidecar's job changes no more. */
export const PLUGIN_SIDECAR_TRANSFER_TERMINAL_STATUSES: Readonly<Record<string, PluginSidecarTransferOutcome>> =
  Object.freeze({ done: 'completed', error: 'failed', cancelled: 'cancelled' });

/** A field of a sidecar's payload that a binding fills. */
export const PLUGIN_SIDECAR_TRANSFER_FIELD_RE = /^(?!(?:constructor|prototype)$)[a-z][A-Za-z0-9]{0,63}$/;

const MAX_JOB_ID_LENGTH = 128;

const isTargetSlot = shape({ target: isPluginOpaqueRef });
const isWorkerSlot = either(shape({ source: isPluginOpaqueRef }), isTargetSlot);
/** `once` makes the read of a source exclusive and single; only the window adds it. */
const isWireSlot = either(shape({ source: isPluginOpaqueRef, once: optional(isMintedPluginRefHandle) }), isTargetSlot);

export type PluginSidecarTransferSlots = Readonly<Record<string, Tested<typeof isWorkerSlot>>>;
export type PluginSidecarTransferWireSlots = Readonly<Record<string, Tested<typeof isWireSlot>>>;

export interface PluginSidecarTransferJob {
  readonly id: string;
  readonly status: string;
  /** Bytes moved so far. */
  readonly loaded: number;
}

/** The rules of every slot map, around the test of one slot: at least one, and at most one target. */
export function slotsOf(value: unknown, isSlot: (slot: Readonly<Record<string, unknown>>) => boolean): boolean {
  if (!isRecord(value)) return false;
  const entries = Object.entries(value);
  if (entries.length === 0 || entries.length > PLUGIN_SIDECAR_TRANSFER_LIMITS.slots) return false;
  let targets = 0;
  for (const [field, slot] of entries) {
    if (!PLUGIN_SIDECAR_TRANSFER_FIELD_RE.test(field) || !isRecord(slot) || !isSlot(slot)) return false;
    if (Object.hasOwn(slot, 'target')) targets += 1;
  }
  return targets <= 1;
}

/** Slots as a worker writes them. */
export function isPluginSidecarTransferSlots(value: unknown): value is PluginSidecarTransferSlots {
  return slotsOf(value, isWorkerSlot);
}

/** Slots as the window hands them to the host. */
export function isPluginSidecarTransferWireSlots(value: unknown): value is PluginSidecarTransferWireSlots {
  return slotsOf(value, isWireSlot);
}

/** The job that a sidecar's successful answer reports, or null when it reports none. */
export function pluginSidecarTransferJobOf(envelope: unknown): PluginSidecarTransferJob | null {
  if (!isRecord(envelope) || envelope['ok'] !== true || !isRecord(envelope['value'])) return null;
  const { id, status, loaded } = envelope['value'];
  if (!isNonEmptyString(id, MAX_JOB_ID_LENGTH) || typeof status !== 'string') return null;
  return { id, status, loaded: isWholeNumber(loaded, 1) ? loaded : 0 };
}
