/** What a view declares: the transfers that a listener takes, and what a node may be dragged as. */
import {
  hasOnlyKeys,
  isBoolean,
  isRecord,
  isWholeNumber,
  membersOf,
} from '../workers/argument-primitives/primitives.ts';
import {
  distinct,
  listOf,
  optional,
  shape,
  text,
  textLike,
  type Tested,
} from '../workers/argument-primitives/shapes.ts';
import {
  isTransferLocalId,
  isTransferPosition,
  isTransferType,
  MAX_MIME_LENGTH,
  MAX_MIMES,
  MAX_ZONES,
  PLUGIN_TRANSFER_KIND_TYPES,
  PLUGIN_TRANSFER_LIMITS,
  PLUGIN_TRANSFER_POSITIONS,
  PLUGIN_TRANSFER_REFUSALS,
  PLUGIN_TRANSFER_TYPES,
  PLUGIN_VIEW_DOCUMENT_DRAG_TYPE,
  type PluginTransferKind,
} from './vocabulary.ts';

export interface PluginTransferSnapshotRequest {
  /** The listener's files policy. */
  readonly applied: unknown;
  /**
   * Decides only whether a transfer source is allowed, which a paste may not use. The byte and
   * item counts do not depend on it.
   */
  readonly kind: PluginTransferKind;
  /**
   * What the caller permits on top of the policy. `transferSourceBytes` can raise the byte ceiling
   * of a transfer source, while `maxBytes` and `maxItems` can only lower the result.
   */
  readonly limits?: { readonly maxBytes?: number; readonly maxItems?: number; readonly transferSourceBytes?: number };
}

/** With a refusal the other members mean nothing. */
export interface NarrowedTransferSnapshot {
  readonly access: 'snapshot' | 'transfer-source';
  readonly maxBytes: number;
  readonly maxItems: number;
  /**
   * Set only for the access "transfer-source", and null for a snapshot.
   */
  readonly transferSource: { readonly sidecarId: string; readonly operationId: string; readonly slotId: string } | null;
  readonly refusal: string | null;
}

/**
 * The keys that a policy of each type may have. A source has no `maxItems`, because it takes one
 * file, and a snapshot that names a sidecar is refused.
 */
const SNAPSHOT_FIELDS = ['type', 'maxBytes', 'maxItems'];
const SOURCE_FIELDS = ['type', 'maxBytes', 'sidecarId', 'operationId', 'slotId'];

function refused(key: keyof typeof PLUGIN_TRANSFER_REFUSALS): NarrowedTransferSnapshot {
  const refusal = PLUGIN_TRANSFER_REFUSALS[key];
  return Object.freeze({ access: 'snapshot', maxBytes: 0, maxItems: 0, transferSource: null, refusal });
}

/**
 * Values that are not whole numbers are left out, so an absent limit does not narrow. With a
 * ceiling of 100, undefined and 30 the answer is 30; with nothing usable it is the ceiling.
 */
function smallest(ceiling: number, ...asked: unknown[]): number {
  // The arrow passes on the amount alone. Handed over directly, `isWholeNumber` would also get the
  // index and the array from `filter` and read them as its bounds.
  return Math.min(ceiling, ...asked.filter((amount) => isWholeNumber(amount)));
}

/** The files policy within the caller's limits and the gate's own. */
export function narrowPluginTransferSnapshot(request: PluginTransferSnapshotRequest): NarrowedTransferSnapshot {
  const { minSnapshotBytes, maxSnapshotBytes, minSnapshotItems, maxSnapshotItems } = PLUGIN_TRANSFER_LIMITS;
  const { applied, kind, limits } = membersOf(request);
  // Split off because this amount replaces the ceiling of a source. It is not one of the limits
  // that narrow.
  const { transferSourceBytes, ...caller } = membersOf(limits);
  if (!isRecord(applied)) return refused('snapshotPolicyMissing');
  const { type, sidecarId, operationId, slotId } = applied;
  const isSource = type === 'transfer-source';
  if (!(isSource || type === 'snapshot') || !hasOnlyKeys(applied, isSource ? SOURCE_FIELDS : SNAPSHOT_FIELDS)) {
    return refused('snapshotPolicyInvalid');
  }
  // A snapshot that asks for more than the gate's maximum is refused, not cut down. A source may
  // ask for any safe integer, since its real ceiling depends on the caller and is applied below.
  const mostAsked = isSource ? Number.MAX_SAFE_INTEGER : maxSnapshotBytes;
  if (applied['maxBytes'] !== undefined && !isWholeNumber(applied['maxBytes'], minSnapshotBytes, mostAsked)) {
    return refused('snapshotPolicyInvalid');
  }
  // Without a usable amount from the caller, a source is held to the ceiling of a snapshot. An
  // amount of 2 ** 40 becomes the ceiling itself; 0 is below the minimum and falls back to
  // `maxSnapshotBytes`.
  const ceiling =
    isSource && isWholeNumber(transferSourceBytes, minSnapshotBytes) ? transferSourceBytes : maxSnapshotBytes;
  const maxBytes = smallest(ceiling, applied['maxBytes'], caller['maxBytes']);

  if (isSource) {
    // Comes after the checks of the keys and of `maxBytes`, so a malformed source is reported as
    // invalid even for a paste.
    if (kind === 'paste') return refused('transferSourceNotForPaste');
    if (!isTransferLocalId(sidecarId) || !isTransferLocalId(operationId) || !isTransferLocalId(slotId)) {
      return refused('snapshotPolicyInvalid');
    }
    const transferSource = Object.freeze({ sidecarId, operationId, slotId });
    // With one item, a second file of the same drop is left out as "too-many" by the matching.
    return Object.freeze({ access: 'transfer-source', maxBytes, maxItems: 1, transferSource, refusal: null });
  }
  if (applied['maxItems'] !== undefined && !isWholeNumber(applied['maxItems'], minSnapshotItems, maxSnapshotItems)) {
    return refused('snapshotPolicyInvalid');
  }
  const maxItems = smallest(maxSnapshotItems, applied['maxItems'], caller['maxItems']);
  return Object.freeze({ access: 'snapshot', maxBytes, maxItems, transferSource: null, refusal: null });
}

/**
 * Checks each member by itself. The rules between members, and the content of `files`, are left to
 * `isPluginViewTransferAcceptance`.
 */
const hasAcceptanceForm = shape({
  types: distinct(listOf(isTransferType, 1, PLUGIN_TRANSFER_TYPES.length)),
  zones: optional(distinct(listOf(isTransferLocalId, 0, MAX_ZONES))),
  allowHttp: optional(isBoolean),
  /** The list itself, as the target of a drop "inside" it. */
  key: optional(isTransferLocalId),
  positions: optional(distinct(listOf(isTransferPosition, 0, PLUGIN_TRANSFER_POSITIONS.length))),
  directories: optional(isBoolean),
  /** A subtype "*" takes every one. */
  mimes: optional(distinct(listOf(textLike(/^[\w.+-]+\/(?:\*|[\w.+-]+)$/, MAX_MIME_LENGTH), 0, MAX_MIMES))),
  files: optional(isRecord),
});
export type PluginViewTransferAcceptance = Tested<typeof hasAcceptanceForm>;

/** The `acceptTransfer` of a listener for this event. */
export function isPluginViewTransferAcceptance(value: unknown, event: unknown): value is PluginViewTransferAcceptance {
  if ((event !== 'paste' && event !== 'drop') || !hasAcceptanceForm(value)) return false;
  const kind = event === 'paste' ? 'paste' : 'external-drop';
  const { types, key, positions, directories, mimes, files } = value;
  // A drop listener may get entries from outside as well as a reorder within the view, so its
  // types are those of an external drop and the reorder.
  const carried = [...PLUGIN_TRANSFER_KIND_TYPES[kind], ...(event === 'drop' ? ['internal-reorder'] : [])];
  if (!types.every((type) => carried.includes(type))) return false;
  // `??` goes on to `positions` when `key` is absent, so one comparison covers both. A listener
  // for "uri" that gives `positions` is refused.
  if (!types.includes('internal-reorder') && (key ?? positions) !== undefined) return false;
  if (!types.includes('files')) return (files ?? mimes ?? directories) === undefined;
  if (files === undefined) return false;
  // Even `directories: false` is refused for a paste or a transfer source; the member must be
  // absent there.
  if (directories !== undefined && (kind === 'paste' || files['type'] !== 'snapshot')) return false;
  // A paste must state both limits itself. A drop may omit them and gets the gate's maximums.
  if (kind === 'paste' && (files['maxBytes'] === undefined || files['maxItems'] === undefined)) return false;
  // The caller's limits are unknown here, but they change only the amounts and not the refusal. A
  // policy that passes here is therefore not refused later for the same kind.
  return narrowPluginTransferSnapshot({ applied: files, kind }).refusal === null;
}

const MAX_DRAG_DOCUMENT_LENGTH = 256 * 1024;

const isDragDocument = shape({
  key: isTransferLocalId,
  text: text(0, MAX_DRAG_DOCUMENT_LENGTH),
  /** Whether another plugin's view may take it. */
  exportable: optional(isBoolean),
});

/** The host's document drag type goes with a document, and a document with nothing else. */
export function isPluginViewDragPairing(declaration: unknown): boolean {
  if (!isRecord(declaration)) return false;
  const { dragType, value, reorder, document } = declaration;
  const hasDocumentType = dragType === PLUGIN_VIEW_DOCUMENT_DRAG_TYPE;
  // Without a document, the document type passes only with a `value` of null. Under another type
  // nothing more is asked here.
  if (document === undefined) return !hasDocumentType || value === null;
  return hasDocumentType && value === '' && reorder === undefined && isDragDocument(document);
}
