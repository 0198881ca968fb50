/** Every form in which a credential may come back from whoever it was sent to. */
import { isSensitiveFieldName } from '#contracts/shared/boundary/scrub.ts';
import { PLUGIN_SECRET_SINK_LIMITS } from './process/limits.ts';

/** Shorter than this, a part of a secret is found by chance. */
const MIN_PART_BYTES = PLUGIN_SECRET_SINK_LIMITS.minMatchBytes;
/** Of records inside records. */
const MAX_DEPTH = 8;

function decoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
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
  if (scheme?.toLowerCase() === 'basic') yield Buffer.from(credential!, 'base64').toString();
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
    const bytes = Buffer.concat([Buffer.alloc(offset), Buffer.from(text)]);
    // The first and the last characters also depend on the neighbours.
    const first = [0, 2, 3][offset]!;
    const inner = bytes.toString('base64url').slice(first, bytes.length % 3 === 0 ? undefined : -1);
    return [inner, inner.replaceAll('-', '+').replaceAll('_', '/')];
  });
}

/** As JSON writers, addresses and forms spell it. */
function spellingsOf(text: string): string[] {
  const json = JSON.stringify(text).slice(1, -1);
  const escaped = (pattern: RegExp): string =>
    json.replace(pattern, (unit) => `\\u${unit.charCodeAt(0).toString(16).padStart(4, '0')}`);
  const inJson = [json, escaped(/[^ -~]/g), escaped(/[<>&]/g)].flatMap((form) => [form, form.replaceAll('/', '\\/')]);
  const component = encodeURIComponent(text.toWellFormed());
  const strict = component.replace(/[!'()*]/g, (mark) => `%${mark.charCodeAt(0).toString(16).toUpperCase()}`);
  const inAddresses = [component, strict, strict.replaceAll('%20', '+')].flatMap((form) => [
    form,
    form.replace(/%../g, (escape) => escape.toLowerCase()),
  ]);
  return [text, ...inJson, ...inAddresses];
}

/** The text itself first. Its parts, and its encodings, are left out where they are too short to mean it. */
export function secretForms(secret: string): string[] {
  const isLong = (text: string): boolean => Buffer.byteLength(text) >= MIN_PART_BYTES;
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
