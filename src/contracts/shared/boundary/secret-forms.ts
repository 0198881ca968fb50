/** Every form in which a credential may come back from whoever it was sent to. */
import { utf8Length } from '../json/utf8.ts';
import { isSensitiveFieldName } from './scrub.ts';

/** A match that is shorter is chance. */
export const MIN_SECRET_MATCH_BYTES = 8;
/** Of records inside records. */
const MAX_DEPTH = 8;

function decoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

function binaryOf(text: string): string {
  return Array.from(new TextEncoder().encode(text), (byte) => String.fromCodePoint(byte)).join('');
}

function fromBase64(text: string): string {
  try {
    return new TextDecoder().decode(Uint8Array.from(atob(text), (unit) => unit.codePointAt(0)!));
  } catch {
    return '';
  }
}

/** The secret members of a JSON text, such as a key file of a cloud. */
function* secretMembers(value: unknown, depth = 0): Generator<string> {
  if (typeof value !== 'object' || value === null || depth > MAX_DEPTH) return;
  for (const [name, member] of Object.entries(value)) {
    if (typeof member === 'string' && isSensitiveFieldName(name)) yield member;
    else yield* secretMembers(member, depth + 1);
  }
}

/** What is secret by itself in a text that is sent as a whole. */
function* partsOf(text: string): Generator<string> {
  // "token X", "Bearer X", "Basic dXNlcjpY"
  const [, scheme, credential] = /^([A-Za-z][\w-]*)\s+(\S+)$/.exec(text) ?? [];
  if (credential !== undefined) yield credential;
  if (scheme?.toLowerCase() === 'basic') yield fromBase64(credential!);
  // "user:X"
  const [, password] = /^[^\s:/{]+:(?!\/\/)(.+)$/s.exec(text) ?? [];
  if (password !== undefined) yield password;
  // "postgres://user:X@host/data?password=X"
  const url = /^[A-Za-z][\w+.-]*:\/\//.test(text) ? URL.parse(text) : null;
  if (url) yield* [url.password, decoded(url.password)];
  // "session=X", and of several such pairs the secret ones
  const pairs = [...text.matchAll(/(?<=^|[\s;&?])([\w.-]+)=("[^"]*"|[^\s;&]*)/g)];
  for (const [, name, value] of pairs) {
    if (pairs.length > 1 && !isSensitiveFieldName(name!)) continue;
    const bare = value!.replace(/^"(.*)"$/, '$1');
    yield* [bare, decoded(bare)];
  }
  if (!text.startsWith('{')) return;
  try {
    yield* secretMembers(JSON.parse(text));
  } catch {
    // No JSON after all.
  }
}

/** What base64 makes of the text wherever it stands in what is encoded. */
function base64FormsOf(text: string): string[] {
  return [0, 1, 2].flatMap((offset) => {
    const binary = '\0'.repeat(offset) + binaryOf(text);
    // The first and the last characters also depend on the neighbours.
    const inner = btoa(binary)
      .replace(/=+$/, '')
      .slice([0, 2, 3][offset], binary.length % 3 === 0 ? undefined : -1);
    return [inner, inner.replaceAll('+', '-').replaceAll('/', '_')];
  });
}

/** How writers of pages escape the quotation marks: each in its own way, or not at all. */
const QUOTES_IN_PAGES = [
  ['"', "'"],
  ['&quot;', '&#39;'],
  ['&quot;', '&#x27;'],
  ['&#34;', '&#39;'],
] as const;

function inPage(text: string, [double, single]: (typeof QUOTES_IN_PAGES)[number]): string {
  const tags = text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');
  return tags.replaceAll('"', double).replaceAll("'", single);
}

/** As JSON writers, addresses, forms and pages spell it. */
function spellingsOf(text: string): string[] {
  const json = JSON.stringify(text).slice(1, -1);
  const escaped = (pattern: RegExp): string =>
    json.replace(pattern, (unit) => `\\u${unit.charCodeAt(0).toString(16).padStart(4, '0')}`);
  const inJson = [json, escaped(/[^ -~]/g), escaped(/[<>&]/g)].flatMap((form) => [form, form.replaceAll('/', '\\/')]);
  const component = encodeURIComponent(text.toWellFormed());
  const strict = component.replace(/[!'()*]/g, (mark) => `%${mark.charCodeAt(0).toString(16).toUpperCase()}`);
  // In a path a slash stays, and for some writers whatever has a meaning in an address.
  const inPaths = [strict.replaceAll('%2F', '/'), encodeURI(text.toWellFormed())];
  const inAddresses = [component, strict, strict.replaceAll('%20', '+'), ...inPaths].flatMap((form) => [
    form,
    form.replace(/%../g, (escape) => escape.toLowerCase()),
  ]);
  const inPages = QUOTES_IN_PAGES.map((quotes) => inPage(text, quotes));
  return [text, ...inJson, ...inAddresses, ...inPages];
}

/** The text itself first. Its parts, and its encodings, are left out where they are too short to mean it. */
export function secretForms(secret: string): string[] {
  const isLong = (text: string): boolean => utf8Length(text) >= MIN_SECRET_MATCH_BYTES;
  const forms = new Set(spellingsOf(secret));
  const whole = secret.trim();
  const credentials = new Set([whole, ...partsOf(whole)]);
  // "Basic" holds "user:X".
  for (const credential of Array.from(credentials)) for (const part of partsOf(credential)) credentials.add(part);
  for (const credential of [...credentials].filter(isLong)) {
    for (const form of [...spellingsOf(credential), ...base64FormsOf(credential)]) forms.add(form);
  }
  return [...forms].filter((form) => form !== '');
}
