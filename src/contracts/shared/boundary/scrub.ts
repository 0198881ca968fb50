import { MAX_ARRAY_ITEMS, MAX_DEPTH, MAX_STRING_LENGTH, SCRUB_MARGIN } from './limits.ts';

/** What is known about the person whose data must not leave the process. */
export interface ScrubContext {
  readonly homeDir?: string;
}

/** Stands where something secret stood. */
export const REDACTED = '[redacted]';

/**
 * Texts that look secret. A pattern that matches a text also matches every longer text that begins
 * with it (nothing is demanded behind the secret), so that a cut text is redacted like the whole.
 * The one that captures a group keeps it: the scheme of an address with credentials.
 */
const SECRET_PATTERNS: readonly RegExp[] = [
  /\b([A-Za-z][A-Za-z0-9+.-]{0,30}:\/\/)[^\s/?#"'<>]{1,1024}@/g,
  /-----BEGIN [A-Z ]{0,40}PRIVATE KEY-----[\s\S]*?(?:-----END [A-Z ]{0,40}PRIVATE KEY-----|$)/g,
  /\beyJ[A-Za-z0-9_-]{8,}(?:\.[A-Za-z0-9_-]*){0,2}/g,
  /\b(?:ghp|gho|ghu|ghs|ghr|github_pat|glpat|xox[abeoprs]|npm|sk|pk|rk)[_-][A-Za-z0-9_-]{16,}/g,
  /\b(?:AKIA|ASIA)[A-Z0-9]{12,}/g,
  /\bAIza[A-Za-z0-9_-]{30,}/g,
  /\b(?:Bearer|Basic|Token)\s{1,8}[A-Za-z0-9._~+/=-]{8,}/gi,
  /\b[A-Za-z0-9_-]{0,40}(?:password|passwd|passphrase|secret|token|api[_-]?key|access[_-]?key|private[_-]?key)["']?\s{0,8}[=:]\s{0,8}(?:"(?!\[redacted\])[^"]{1,1024}"?|'(?!\[redacted\])[^']{1,1024}'?|(?!\[redacted\])[^\s"',;&]{1,1024})/gi,
];

/** Whether a text holds something that looks secret. */
export function holdsSecret(text: string): boolean {
  return SECRET_PATTERNS.some((pattern) => text.search(pattern) !== -1);
}

const SENSITIVE_FIELD =
  /pass(word|wd|phrase|code)|secret|token|credential|authorization|cookie|api_?key|access_?key|private_?key|client_?key|signature$/;

/** Whether the value of a record member with this name must not be shown. */
export function isSensitiveFieldName(name: string): boolean {
  return SENSITIVE_FIELD.test(name.replaceAll('-', '_').toLowerCase());
}

/** Patterns for the home directory in its written forms; none for a root or a bare drive. */
export function homeDirPatterns(homeDir: string): RegExp[] {
  const trimmed = homeDir.replace(/[/\\]+$/, '');
  if (trimmed.length < 3) return [];
  const forms = new Set([trimmed, trimmed.replaceAll('\\', '/'), trimmed.replaceAll('/', '\\')]);
  return [...forms].map((form) => new RegExp(form.replace(/[\\^$.*+?()[\]{}|/-]/g, '\\$&'), 'gi'));
}

function redact(text: string, homePatterns: readonly RegExp[]): string {
  let scrubbed = text;
  for (const pattern of homePatterns) scrubbed = scrubbed.replace(pattern, '~');
  for (const pattern of SECRET_PATTERNS) {
    scrubbed = scrubbed.replace(pattern, (_match, scheme: unknown) =>
      typeof scheme === 'string' ? `${scheme}${REDACTED}@` : REDACTED,
    );
  }
  return scrubbed;
}

/** Replacing one secret can bring the halves of another together, hence the repetition. */
const MAX_PASSES = 8;

function redactFully(text: string, context: ScrubContext): string {
  const homePatterns = context.homeDir === undefined ? [] : homeDirPatterns(context.homeDir);
  let current = text;
  for (let pass = 0; pass < MAX_PASSES; pass += 1) {
    const next = redact(current, homePatterns);
    if (next === current) return current;
    current = next;
  }
  return REDACTED;
}

/**
 * The text with the home directory shown as "~", secret-looking parts redacted, and an ellipsis
 * where it was too long. A scrubbed text comes back unchanged.
 */
export function scrubText(text: string, context: ScrubContext): string {
  const window = text.slice(0, MAX_STRING_LENGTH + SCRUB_MARGIN);
  const scrubbed = redactFully(window, context);
  // The window's own end may hold half a secret, so that much of it is never shown.
  const shown = window.length < text.length ? Math.max(0, scrubbed.length - SCRUB_MARGIN) : scrubbed.length;
  if (window.length === text.length && shown <= MAX_STRING_LENGTH) return scrubbed;
  return `${scrubbed.slice(0, Math.min(shown, MAX_STRING_LENGTH))}\u2026`;
}

/** The text scrubbed and cut to a length, such that doing so again changes nothing. */
export function scrubToLength(text: string, maxLength: number, context: ScrubContext): string {
  let current = text;
  for (let pass = 0; pass < MAX_PASSES; pass += 1) {
    const next = scrubText(current, context).slice(0, maxLength);
    if (next === current) return current;
    current = next;
  }
  return REDACTED.slice(0, maxLength);
}

/** A scrubbed copy of any value; cycles, shared branches and too deep ones become the marker. */
export function scrubValue(value: unknown, context: ScrubContext, depth: number, seen: WeakSet<object>): unknown {
  if (depth > MAX_DEPTH) return REDACTED;
  if (typeof value === 'string') return scrubText(value, context);
  if (typeof value !== 'object' || value === null) return value;
  if (seen.has(value)) return REDACTED;
  seen.add(value);
  if (Array.isArray(value)) {
    return value.slice(0, MAX_ARRAY_ITEMS).map((item: unknown) => scrubValue(item, context, depth + 1, seen));
  }
  return Object.fromEntries(
    Object.entries(value).map(([key, member]) => [
      key,
      isSensitiveFieldName(key) ? REDACTED : scrubValue(member, context, depth + 1, seen),
    ]),
  );
}
