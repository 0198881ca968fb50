/** The secrets that a plugin needs. The host keeps their values; the plugin only ever holds refs to them. */
import { utf8Length } from '../../shared/json/utf8.ts';
import { isPluginLocalId } from '../contracts/identity.ts';
import { isNonBlankText } from '../contracts/localized-text.ts';
import { isRepeat, optionalListIssue } from '../packages/contributions/rows.ts';
import { manifestIssue, type PluginManifestIssue } from '../packages/manifest-issue.ts';
import { manifestProperty, manifestValues } from '../packages/manifest-reading.ts';
import type { PluginDataScope } from '../packages/manifest.ts';
import { isRecord, isWholeNumber, type LocalizedTextValue } from '../workers/argument-primitives/primitives.ts';
import { oneOf, textLike } from '../workers/argument-primitives/shapes.ts';

export const PLUGIN_SECRET_SLOT_LIMITS = Object.freeze({
  slots: 32,
  titleBytes: 256,
  descriptionBytes: 2048,
  maxRecords: 256,
  /** As base64 it still fits one value of the secrets store. */
  maxBytes: 48 * 1024,
  /** An eighth of the store's entries, and of its file. */
  coordinatesPerInstallation: 512,
  protectedBytesPerInstallation: 8 * 1024 * 1024,
});
const LIMITS = PLUGIN_SECRET_SLOT_LIMITS;

export const PLUGIN_SECRET_SLOT_KINDS = Object.freeze(['utf8-text', 'opaque-bytes'] as const);
export const PLUGIN_SECRET_SLOT_SCOPES = Object.freeze(['project', 'machine'] as const);
export const PLUGIN_SECRET_SLOT_CARDINALITIES = Object.freeze(['single', 'record'] as const);
/** "whole-text" takes the file as it is, as a private key needs. */
export const PLUGIN_SECRET_IMPORT_TEXT_FORMATS = Object.freeze(['single-line-token', 'whole-text'] as const);
export type PluginSecretKind = (typeof PLUGIN_SECRET_SLOT_KINDS)[number];

export interface PluginSecretSlot {
  readonly id: string;
  readonly title: LocalizedTextValue;
  readonly description?: LocalizedTextValue;
  readonly kind: PluginSecretKind;
  readonly scope: PluginDataScope;
  /** "record": one value for each record id. */
  readonly cardinality: (typeof PLUGIN_SECRET_SLOT_CARDINALITIES)[number];
  readonly maxRecords?: number;
  readonly maxBytes: number;
  readonly importTextFormat?: (typeof PLUGIN_SECRET_IMPORT_TEXT_FORMATS)[number];
}

const SLOT_FIELDS = 'id title description kind scope cardinality maxRecords maxBytes importTextFormat'.split(' ');

export const isPluginSecretKind = oneOf(...PLUGIN_SECRET_SLOT_KINDS);
const isScope = oneOf(...PLUGIN_SECRET_SLOT_SCOPES);
const isCardinality = oneOf(...PLUGIN_SECRET_SLOT_CARDINALITIES);
const isImportFormat = oneOf(...PLUGIN_SECRET_IMPORT_TEXT_FORMATS);

/** A secret's name before the host adds the plugin's own. Every slot id with every record id is one. */
export const isPluginSecretKey = textLike(/^[A-Za-z0-9_][A-Za-z0-9_.:/@-]*$/, 200);
export const isPluginSecretRecordId = textLike(/^[A-Za-z0-9_-][A-Za-z0-9_.:/@-]*$/, 128);

function boundedText(value: unknown, maxBytes: number): boolean {
  const fits = (text: unknown): boolean => isNonBlankText(text) && utf8Length(text) <= maxBytes;
  return isRecord(value) ? Object.hasOwn(value, 'en') && Object.values(value).every(fits) : fits(value);
}

/** Null, or the field at fault. */
export function pluginSecretSlotIssue(slot: unknown): string | null {
  if (!isRecord(slot)) return 'slot';
  const unknown = Object.keys(slot).find((key) => !SLOT_FIELDS.includes(key));
  if (unknown !== undefined) return unknown;
  const { id, title, description, kind, scope, cardinality, maxRecords, maxBytes, importTextFormat } = slot;
  if (!isPluginLocalId(id)) return 'id';
  if (!boundedText(title, LIMITS.titleBytes)) return 'title';
  if (description !== undefined && !boundedText(description, LIMITS.descriptionBytes)) return 'description';
  if (!isPluginSecretKind(kind)) return 'kind';
  if (!isScope(scope)) return 'scope';
  if (!isCardinality(cardinality)) return 'cardinality';
  if (cardinality === 'single' ? maxRecords !== undefined : !isWholeNumber(maxRecords, 1, LIMITS.maxRecords)) {
    return 'maxRecords';
  }
  if (!isWholeNumber(maxBytes, 1, LIMITS.maxBytes)) return 'maxBytes';
  const mayImport = kind === 'utf8-text' && isImportFormat(importTextFormat);
  return importTextFormat === undefined || mayImport ? null : 'importTextFormat';
}

export function isSecretSlot(value: unknown): value is PluginSecretSlot {
  return pluginSecretSlotIssue(value) === null;
}

/** The most that a slot can take of the store. */
export function slotCeiling({ maxRecords = 1, maxBytes }: PluginSecretSlot): { coordinates: number; bytes: number } {
  return { coordinates: maxRecords, bytes: maxRecords * maxBytes };
}

export function pluginSecretSlotsIssue(slots: unknown): PluginManifestIssue | null {
  const ids = new Set<unknown>();
  const max = LIMITS.slots;
  const key = 'manifestSecretSlots';
  const issue = optionalListIssue(slots, { invalid: key, tooLong: key, max, nonEmpty: true, vars: { max } }, (slot) => {
    const id = manifestProperty(slot, 'id') ?? '';
    const field = pluginSecretSlotIssue(slot) ?? (isRepeat(ids, id) ? 'duplicate id' : null);
    return field === null ? null : manifestIssue('manifestSecretSlot', { id, field });
  });
  if (issue) return issue;
  const ceilings = manifestValues(slots).filter(isSecretSlot).map(slotCeiling);
  const total = (measure: 'coordinates' | 'bytes') => ceilings.reduce((sum, ceiling) => sum + ceiling[measure], 0);
  const { coordinatesPerInstallation: coordinates, protectedBytesPerInstallation: bytes } = LIMITS;
  // Many small secrets pass, and so do few large ones.
  if (total('coordinates') <= coordinates || total('bytes') <= bytes) return null;
  return manifestIssue('manifestSecretSlotsComposition', { coordinates, bytes });
}

/** The valid slots, in the order declared. */
export function pluginSecretSlots(manifest: unknown): PluginSecretSlot[] {
  return manifestValues(manifestProperty(manifest, 'secretSlots')).filter(isSecretSlot);
}
export function admittedPluginSecretSlotById(manifest: unknown, id: string): PluginSecretSlot | undefined {
  return pluginSecretSlots(manifest).find((slot) => slot.id === id);
}

export function pluginSecretSlotForKey(manifest: unknown, key: unknown): PluginSecretSlot | null {
  if (typeof key !== 'string') return null;
  const owns = ({ id, cardinality }: PluginSecretSlot) =>
    cardinality === 'single' ? key === id : key.startsWith(`${id}:`);
  return pluginSecretSlots(manifest).find(owns) ?? null;
}

/** Null for a record slot without a valid record id, and for a single one with any. */
export function pluginSecretSlotStoreKey(
  slot: Pick<PluginSecretSlot, 'id' | 'cardinality'>,
  recordId?: string,
): string | null {
  if (slot.cardinality === 'single') return recordId === undefined ? slot.id : null;
  return isPluginSecretRecordId(recordId) ? `${slot.id}:${recordId}` : null;
}
