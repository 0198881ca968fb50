/*
 * Brings the several shapes in which a server may send markup into one flat list of parts, each
 * tagged as plain text, markdown or code. Single values and lists are treated alike, and every
 * entry is checked before it counts. Hovers and completions share this path and differ in how a
 * bare string is read.
 */
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import { LSP_MARKUP_LIMITS } from '../limits.ts';

type TextKind = 'plaintext' | 'markdown';

export type MarkupPart =
  | { readonly kind: TextKind; readonly value: string }
  | { readonly kind: 'code'; readonly value: string; readonly language: string };

/** A server's markup in parts. One bad entry or one passed limit drops the whole value, never a part of it. */
export function normalizeLspMarkup(value: unknown, stringKind: TextKind): MarkupPart[] {
  const { maximumParts, maximumBytes } = LSP_MARKUP_LIMITS;
  const entries = listOf(value);
  if (entries.length > maximumParts) return [];
  const parts: MarkupPart[] = [];
  let bytes = 0;
  for (const entry of entries) {
    const part = partOf(entry, stringKind);
    // UTF-8 takes at least one byte per unit of a string, so a value with more units than the byte
    // limit can be refused before its bytes are counted.
    if (!part || part.value.length > maximumBytes || part.value.includes('\0')) return [];
    bytes += utf8Length(part.value);
    if (bytes > maximumBytes) return [];
    if (part.value !== '') parts.push(part);
  }
  return parts;
}

/** What there is to read about a completion: its detail, then its documentation. */
export function completionDocumentation(item: {
  readonly detail?: unknown;
  readonly documentation?: unknown;
}): MarkupPart[] {
  const detail = typeof item.detail === 'string' && item.detail !== '' ? [item.detail] : [];
  // The detail goes first and shares the limits with the documentation, so a fault in either
  // leaves nothing to show.
  return normalizeLspMarkup([...detail, ...listOf(item.documentation)], 'plaintext');
}

function listOf(value: unknown): readonly unknown[] {
  if (Array.isArray(value)) return value;
  return value == null ? [] : [value];
}

function partOf(entry: unknown, stringKind: TextKind): MarkupPart | null {
  if (typeof entry === 'string') return { kind: stringKind, value: entry };
  if (!isPlainRecord(entry)) return null;
  const { kind, value, language } = entry;
  if (typeof value !== 'string') return null;
  if (kind === 'plaintext' || kind === 'markdown') return { kind, value };
  // The language later becomes part of a class name, hence the narrow set of characters: `c++`
  // passes, a quote or a space doesn't.
  return typeof language === 'string' && /^[\w+-]{1,64}$/.test(language) ? { kind: 'code', value, language } : null;
}
