/** The window's description of what it captured. The sentences are for the developer. */
import { utf8Length } from '../../shared/json/utf8.ts';
import { asText } from '../contracts/own.ts';
import { isRecord, isWholeNumber } from '../workers/argument-primitives/primitives.ts';
import {
  isMediaType,
  isTransferGesture,
  isTransferKind,
  isTransferLocalId,
  isTransferPosition,
  isTransferType,
  PLUGIN_TRANSFER_KIND_TYPES,
  PLUGIN_TRANSFER_KINDS,
  PLUGIN_TRANSFER_LIMITS,
  type PluginTransferGesture,
  type PluginTransferKind,
  type PluginTransferPosition,
  type PluginTransferType,
} from './vocabulary.ts';

interface Measured {
  readonly bytes: number;
  readonly mime?: string;
}

/**
 * The `type` tells which members an entry has. A reorder is the only one without a measured size,
 * because it moves something that the view already has.
 */
export type PluginTransferEntry =
  | {
      readonly type: 'internal-reorder';
      readonly zone: string;
      readonly sourceKey: string;
      readonly targetKey: string;
      readonly position: PluginTransferPosition;
    }
  | (Measured & { readonly type: 'files'; readonly displayName: string; readonly directory?: boolean })
  | (Measured & { readonly type: 'uri'; readonly uri: string })
  | (Measured & { readonly type: 'internal-document'; readonly documentKey: string })
  | (Measured & { readonly type: 'plain-text' | 'image' });

export interface PluginTransferOffer {
  readonly kind: PluginTransferKind;
  readonly gesture: PluginTransferGesture;
  /** Whether the receiving view has the focus; a paste needs it. */
  readonly focused?: boolean;
  readonly items: readonly PluginTransferEntry[];
}

/**
 * The complete list of keys for each type. `itemIssue` refuses any other key, so a `path` on a
 * file makes the offer invalid instead of being passed on.
 */
const ITEM_FIELDS: Readonly<Record<PluginTransferType, readonly string[]>> = {
  'internal-reorder': ['type', 'zone', 'sourceKey', 'targetKey', 'position'],
  files: ['type', 'bytes', 'mime', 'displayName', 'directory'],
  uri: ['type', 'bytes', 'mime', 'uri'],
  'internal-document': ['type', 'bytes', 'mime', 'documentKey'],
  'plain-text': ['type', 'bytes', 'mime'],
  image: ['type', 'bytes', 'mime'],
};
const CONTROL_CHARACTER = /\p{Cc}/u;

/**
 * Answers null for a fitting name. `isDeliveredItem` relies on it too, so a name is held to the
 * same rules when offered and when delivered.
 */
export function displayNameIssue(name: unknown): string | null {
  const { displayNameBytes } = PLUGIN_TRANSFER_LIMITS;
  if (typeof name !== 'string') return 'a dropped entry needs a sanitized displayName';
  // Counted in UTF-8 bytes, not characters: 128 Cyrillic letters are 256 bytes and too long for a
  // limit of 255.
  if (name === '' || utf8Length(name) > displayNameBytes)
    return `a displayName must be 1…${displayNameBytes} UTF-8 bytes`;
  if (CONTROL_CHARACTER.test(name)) return 'a displayName carries a control character';
  // Covers the separators of both kinds of system and the colon of a drive, whatever system the
  // host runs on.
  if (/[/\\:]/.test(name)) return 'a displayName is not a path segment';
  // These two have no separator and pass the test above, but as a path segment they would mean a
  // directory. A name such as "a..b" is fine.
  return name === '.' || name === '..' ? 'a displayName must name something' : null;
}

export function uriIssue(link: unknown): string | null {
  if (typeof link !== 'string') return 'a uri entry needs a uri';
  if (utf8Length(link) > PLUGIN_TRANSFER_LIMITS.uriBytes) return 'a uri must be at most 8 KiB of UTF-8';
  if (CONTROL_CHARACTER.test(link)) return 'a uri carries a control character';
  // Must come before the constructor, which throws on what can't be parsed. No base is given, so a
  // relative link fails here.
  if (!URL.canParse(link)) return 'a uri must be absolute and parseable';
  const { protocol, username, password } = new URL(link);
  if (protocol !== 'https:' && protocol !== 'http:') return `a uri may not use ${protocol}`;
  return username === '' && password === '' ? null : 'a uri may not carry credentials';
}

/**
 * Answers the first problem of an entry, or null. The type is settled first, because the tables of
 * kinds and fields are looked up by it.
 */
export function itemIssue(entry: unknown, kind: PluginTransferKind): string | null {
  if (!isRecord(entry)) return 'a transfer entry must be an object';
  const { type, bytes, mime, directory } = entry;
  if (!isTransferType(type)) return `a transfer entry has no type ${asText(type)}`;
  if (!PLUGIN_TRANSFER_KIND_TYPES[kind].includes(type)) return `a ${kind} may not carry ${type}`;
  const unknown = Object.keys(entry).find((name) => !ITEM_FIELDS[type].includes(name));
  if (unknown !== undefined) return `a ${type} entry has no field ${unknown}`;
  // Comes before the check of `bytes`, which a reorder doesn't have.
  if (type === 'internal-reorder') {
    const unbounded = ['zone', 'sourceKey', 'targetKey'].find((name) => !isTransferLocalId(entry[name]));
    if (unbounded) return `a reorder needs a bounded ${unbounded}`;
    return isTransferPosition(entry['position']) ? null : 'a reorder needs before, inside or after';
  }
  if (!isWholeNumber(bytes)) return `a ${type} entry needs a measured byte count`;
  if (mime !== undefined && !isMediaType(mime)) return 'a mime must be a canonical host-classified type/subtype';
  if (type === 'uri') return uriIssue(entry['uri']);
  if (type === 'internal-document') {
    return isTransferLocalId(entry['documentKey']) ? null : 'an internal document needs a bounded key';
  }
  // Plain text and images have nothing left to check. Their content isn't part of the offer.
  if (type !== 'files') return null;
  const nameIssue = displayNameIssue(entry['displayName']);
  if (nameIssue !== null) return nameIssue;
  if (directory !== undefined && typeof directory !== 'boolean') return 'directory must be a boolean';
  // A directory must be offered with 0 bytes and no mime, so it uses none of the byte budget in
  // the matching. `directory: false` is treated as an ordinary file.
  return directory && (bytes !== 0 || mime !== undefined) ? 'a directory entry carries neither size nor mime' : null;
}

/**
 * Takes any value and answers the first problem as a sentence, or null for a valid offer. The
 * matching calls it before it reads any entry and relies on what it has established.
 */
export function pluginTransferOfferIssue(offer: unknown): string | null {
  if (!isRecord(offer)) return 'a transfer offer must be an object';
  const unknown = Object.keys(offer).find((name) => !['kind', 'gesture', 'focused', 'items'].includes(name));
  if (unknown !== undefined) return `a transfer offer has no field ${unknown}`;
  const { kind, gesture, focused, items } = offer;
  if (!isTransferKind(kind)) return `a transfer kind must be one of ${PLUGIN_TRANSFER_KINDS.join(', ')}`;
  if (!isTransferGesture(gesture)) return 'a transfer needs a pointer or keyboard gesture';
  // A drop or a reorder may leave `focused` out; for a paste only an exact true will do.
  if (kind === 'paste' && focused !== true) return 'a paste needs the receiving own surface focused';
  if (!Array.isArray(items) || items.length === 0) return 'a transfer offer carries at least one entry';
  // Tested before the loop, so an oversized list is refused without looking at its entries.
  if (items.length > PLUGIN_TRANSFER_LIMITS.items) {
    return `a transfer offer carries at most ${PLUGIN_TRANSFER_LIMITS.items} entries`;
  }
  if (kind === 'internal-reorder' && items.length !== 1) return 'a reorder moves exactly one source';
  for (const entry of items) {
    const issue = itemIssue(entry, kind);
    if (issue !== null) return issue;
  }
  // Each entry may keep within its own limits and the sum still be too large. This comes after the
  // loop, so that only entries with known fields and checked values are serialized.
  const tooMuch = utf8Length(JSON.stringify(items)) > PLUGIN_TRANSFER_LIMITS.displayMetadataBytes;
  return tooMuch ? 'a transfer offer carries too much metadata' : null;
}
