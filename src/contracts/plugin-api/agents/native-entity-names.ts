/** Names of things on the person's machine, as a plugin may see them and a dialog may show them. */
import { scrubText } from '../../shared/boundary/scrub.ts';
import { utf8Length } from '../../shared/json/utf8.ts';

export const NATIVE_ENTITY_LABEL_BYTES = 256;
export const NATIVE_ENTITY_LABEL_FALLBACK = '?';

/** Control characters, those that turn the direction of writing, and what parts a path. */
const BLANKED = /[\p{Cc}\p{Bidi_Control}/\\]/gu;
/** Halves of characters, and what will never be one. */
const DROPPED = /[\p{Cs}\p{Noncharacter_Code_Point}]/gu;
const LEADING_MARK = /^[.~]\s*/;
const DRIVE = /^[A-Za-z]:\s*/;

/** A key or a token by its form, or a long text in which letters and digits are mixed as in no name. */
function looksLikeCredential(word: string): boolean {
  if (scrubText(word, {}) !== word) return true;
  const isMixed = /^[\w+/=-]{32,}$/.test(word) && /[a-z]/.test(word) && /[A-Z]/.test(word) && /\d/.test(word);
  return isMixed && !isMadeOfWords(word);
}

/**
 * Whether at least half of the letters stand in words that can be spoken, as in "Fix-ABC-1234-LoginOnSafari17". Of
 * random texts of 32 characters fewer than one in a hundred is like that, and of longer ones fewer still.
 */
function isMadeOfWords(text: string): boolean {
  const words = text.match(/[A-Za-z][a-z]{3,}/g) ?? [];
  const spoken = words.filter((word) => /[aeiouy]/i.test(word) && !/[^aeiouy]{4}/i.test(word));
  return spoken.join('').length * 2 >= text.replaceAll(/[^A-Za-z]/g, '').length;
}

export function isNativeEntityDisplayName(value: unknown): value is string {
  return (
    typeof value === 'string' &&
    value !== '' &&
    utf8Length(value) <= NATIVE_ENTITY_LABEL_BYTES &&
    value.normalize('NFC') === value &&
    value.replace(BLANKED, '').replace(DROPPED, '') === value &&
    value.trim() === value &&
    !value.includes('  ') &&
    !LEADING_MARK.test(value) &&
    !DRIVE.test(value) &&
    !value.split(' ').some(looksLikeCredential)
  );
}

/** A name made of any text. It is always one, but check it where a wrong one must not pass. */
export function nativeEntityLabel(raw: unknown): string {
  const source = typeof raw === 'string' ? raw.normalize('NFC') : '';
  let label = source
    .replace(DROPPED, '')
    .replace(BLANKED, ' ')
    .split(/\s+/)
    .filter((word) => word !== '')
    .map((word) => (looksLikeCredential(word) ? '…' : word))
    .join(' ');
  while (LEADING_MARK.test(label)) label = label.replace(LEADING_MARK, '');
  label = cut(label.replace(DRIVE, '')).trim();
  return label === '' ? NATIVE_ENTITY_LABEL_FALLBACK : label;
}

function cut(label: string): string {
  if (utf8Length(label) <= NATIVE_ENTITY_LABEL_BYTES) return label;
  let bytes = 0;
  let kept = '';
  for (const character of label) {
    bytes += utf8Length(character);
    if (bytes > NATIVE_ENTITY_LABEL_BYTES) break;
    kept += character;
  }
  return kept;
}
