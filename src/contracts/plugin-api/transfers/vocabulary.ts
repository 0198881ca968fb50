/** What a person may paste into, drop onto or move inside a plugin's view. The plugin never touches the data itself. */
import { oneOf, textLike } from '../workers/argument-primitives/shapes.ts';

export const PLUGIN_TRANSFER_KINDS = Object.freeze(['paste', 'external-drop', 'internal-reorder'] as const);
export const PLUGIN_TRANSFER_GESTURES = Object.freeze(['pointer', 'keyboard'] as const);
export const PLUGIN_TRANSFER_POSITIONS = Object.freeze(['before', 'inside', 'after'] as const);
export const PLUGIN_TRANSFER_TYPES = Object.freeze([
  'files',
  'image',
  'plain-text',
  'uri',
  'internal-document',
  'internal-reorder',
] as const);

export type PluginTransferKind = (typeof PLUGIN_TRANSFER_KINDS)[number];
export type PluginTransferGesture = (typeof PLUGIN_TRANSFER_GESTURES)[number];
export type PluginTransferPosition = (typeof PLUGIN_TRANSFER_POSITIONS)[number];
export type PluginTransferType = (typeof PLUGIN_TRANSFER_TYPES)[number];

export const PLUGIN_TRANSFER_KIND_TYPES: Readonly<Record<PluginTransferKind, readonly PluginTransferType[]>> =
  Object.freeze({
    paste: Object.freeze(['files', 'image', 'plain-text', 'uri'] as const),
    'external-drop': Object.freeze(['files', 'plain-text', 'uri', 'internal-document'] as const),
    'internal-reorder': Object.freeze(['internal-reorder'] as const),
  });

export const PLUGIN_TRANSFER_LIMITS = Object.freeze({
  items: 32,
  uriBytes: 8192,
  displayNameBytes: 255,
  /** With the inline text, a delivery stays far below what one message of a lane carries. */
  displayMetadataBytes: 64 * 1024,
  inlineTextBytes: 64 * 1024,
  minSnapshotBytes: 1,
  maxSnapshotBytes: 256 * 1024 * 1024,
  minSnapshotItems: 1,
  maxSnapshotItems: 16,
});

export const MAX_ZONES = 16;
export const MAX_MIMES = 32;
export const MAX_MIME_LENGTH = 255;

export const PLUGIN_TRANSFER_REFUSALS = Object.freeze({
  offerInvalid: 'transfer_offer_invalid',
  snapshotPolicyMissing: 'transfer_snapshot_policy_missing',
  snapshotPolicyInvalid: 'transfer_snapshot_policy_invalid',
  transferSourceNotForPaste: 'transfer_source_not_for_paste',
  noAcceptedItem: 'transfer_no_accepted_item',
} as const);

/** What only the window can tell. */
export const PLUGIN_VIEW_TRANSFER_HOST_REFUSALS = Object.freeze({
  foreignSource: 'transfer_foreign_source',
  documentUndeclared: 'transfer_document_undeclared',
  staleSource: 'transfer_stale_source',
  documentNotExported: 'transfer_document_not_exported',
  capacity: 'ref_capacity_exhausted',
} as const);

/** Why one entry of an offer was left out. */
export const PLUGIN_TRANSFER_DROP_REASONS = Object.freeze([
  'type-not-accepted',
  'zone-not-accepted',
  'position-not-accepted',
  'mime-not-accepted',
  'directory-not-accepted',
  'http-not-accepted',
  'too-many',
  'too-large',
] as const);
export type PluginTransferDropReason = (typeof PLUGIN_TRANSFER_DROP_REASONS)[number];

/** The drag of a document carries this type and nothing else; the document stays in the window's own record. */
export const PLUGIN_VIEW_DOCUMENT_DRAG_TYPE = 'application/x-vorn-view-document';

export const isTransferKind = oneOf(...PLUGIN_TRANSFER_KINDS);
export const isTransferGesture = oneOf(...PLUGIN_TRANSFER_GESTURES);
export const isTransferPosition = oneOf(...PLUGIN_TRANSFER_POSITIONS);
export const isTransferType = oneOf(...PLUGIN_TRANSFER_TYPES);

/** A zone, or the key of a row or document. Keys are often numbers or UUIDs. */
export const isTransferLocalId = textLike(/^\w[\w.:@-]*$/, 128);

/** One type and subtype, in lower case and without parameters. */
export const isMediaType = textLike(/^[a-z0-9][a-z0-9!#$&^_.+-]*\/[a-z0-9][a-z0-9!#$&^_.+-]*$/, MAX_MIME_LENGTH);
