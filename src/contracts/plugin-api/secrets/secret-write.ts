import { isPluginRefHandle } from '../contracts/refs.ts';
import { isRecord, isWholeNumber, membersOf } from '../workers/argument-primitives/primitives.ts';
import { isPluginSecretKind, pluginSecretSelectorIssue, type SecretRef } from './refs.ts';
import { hasRoom, planned, refuse, type Planned } from './refusals.ts';
import { PLUGIN_SECRET_SLOT_LIMITS, type PluginSecretKind } from './slots.ts';

export interface PluginSecretWriteRequest {
  readonly operation: 'create' | 'replace' | 'clear';
  /** The admitted declaration. */
  readonly slot: unknown;
  readonly selector: unknown;
  /** Empty for a clear. */
  readonly draft: { readonly kind?: PluginSecretKind; readonly bytes?: number; readonly changed?: boolean };
  readonly expected: 'absent' | SecretRef;
  /** These two become the ref of the new value. */
  readonly handle: string;
  readonly nextRevision: string;
}

export interface PluginSecretWriteContext {
  /** Null when the coordinate holds nothing that this machine can open. */
  readonly current: { readonly revision: string } | null;
  readonly backend: 'available' | 'unavailable';
  /** Stored in this location: records of this slot, coordinates of this plugin, and the bytes of the others. */
  readonly records?: number;
  readonly coordinates?: number;
  readonly protectedBytes?: number;
}

export type PluginSecretWritePlan = Planned<{ outcome: 'set'; ref: SecretRef } | { outcome: 'deleted' | 'unchanged' }>;

/** Asked before any change of a secret is staged or written. A clear needs neither room nor a store that encrypts. */
export function planPluginSecretWrite(
  request: PluginSecretWriteRequest,
  context: PluginSecretWriteContext,
): PluginSecretWritePlan {
  const { operation, slot, selector, draft, expected, handle, nextRevision } = membersOf(request);
  if (operation !== 'create' && operation !== 'replace' && operation !== 'clear') {
    return refuse('secretWriteUnsupported');
  }
  if (!isRecord(slot) || !isPluginSecretKind(slot['kind'])) return refuse('secretSlotUnknown');
  if (pluginSecretSelectorIssue(slot, selector) !== null) return refuse('secretSelectorInvalid');

  const { current, backend } = membersOf(context);
  const stored = isRecord(current);
  if (expected === 'absent') {
    if (stored || operation === 'replace') return refuse('secretRevisionConflict');
  } else {
    if (!isRecord(expected) || typeof expected['revision'] !== 'string') return refuse('invalidSecretRef');
    if (expected['kind'] !== slot['kind']) return refuse('secretKindMismatch');
    const moved = !stored || current['revision'] !== expected['revision'];
    if (moved || operation === 'create') return refuse('secretRevisionConflict');
  }
  if (operation === 'clear') return planned({ outcome: stored ? 'deleted' : 'unchanged' });

  const { kind, bytes, changed } = membersOf(draft);
  if (!isWholeNumber(bytes) || changed !== true) return refuse('secretWriteUnsupported');
  if (kind !== slot['kind']) return refuse('secretKindMismatch');
  if (bytes === 0) return refuse('secretEmpty');
  if (backend !== 'available') return refuse('secretStoreUnavailable');
  if (!hasRoomFor(slot, bytes, stored, context)) return refuse('secretSlotCapacity');
  if (!isPluginRefHandle(handle) || !isPluginRefHandle(nextRevision)) return refuse('invalidSecretRef');
  return planned({ outcome: 'set', ref: Object.freeze({ handle, revision: nextRevision, kind: slot['kind'] }) });
}

function hasRoomFor(
  { cardinality, maxBytes, maxRecords }: Readonly<Record<string, unknown>>,
  bytes: number,
  replaces: boolean,
  context: PluginSecretWriteContext,
): boolean {
  const { coordinatesPerInstallation, protectedBytesPerInstallation } = PLUGIN_SECRET_SLOT_LIMITS;
  if (!isWholeNumber(maxBytes, bytes)) return false;
  if (!hasRoom<'protectedBytes'>(context, { protectedBytes: [bytes, protectedBytesPerInstallation] })) return false;
  if (replaces) return true;
  if (!hasRoom<'coordinates'>(context, { coordinates: [1, coordinatesPerInstallation] })) return false;
  // A single slot whose value can't be opened any more still counts one record, and must take a new value.
  if (cardinality === 'single') return true;
  return isWholeNumber(maxRecords) && hasRoom<'records'>(context, { records: [1, maxRecords] });
}
