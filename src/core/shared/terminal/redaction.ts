import {
  KEY_HEADER,
  OPEN_KEY_HEADER,
  OPEN_LABEL,
  PLACEHOLDER,
  PRIVATE_KEY_RULE,
  RULES,
  SPANNING_KINDS,
} from './redaction-rules.ts';

export interface Redaction {
  readonly text: string;
  /** Replacements made. */
  readonly count: number;
}

export interface TypedRedaction extends Redaction {
  /** What was found, each kind once. */
  readonly kinds: readonly string[];
}

/**
 * A text without the secrets that it seems to hold. Whatever goes to an assistant, a log or another
 * program passes here first, whole: cut a long text afterwards, never before.
 */
export function redact(text: string, options: { readonly typed: true }): TypedRedaction;
export function redact(text: string, options?: { readonly typed?: boolean }): Redaction;
export function redact(text: string, { typed = false }: { readonly typed?: boolean } = {}): Redaction | TypedRedaction {
  let redacted = text;
  let count = 0;
  const kinds = new Set<string>();
  for (const { kind, pattern, replace } of RULES) {
    const placeholder = typed ? `[redacted:${kind}]` : PLACEHOLDER;
    redacted = redacted.replace(pattern, (match: string, ...rest: unknown[]) => {
      count += 1;
      kinds.add(kind);
      if (!replace) return placeholder;
      // After the groups come the place of the match and the whole text.
      const groups = rest.slice(0, -2).map((group) => (typeof group === 'string' ? group : ''));
      return replace(match, ...groups).replace(PLACEHOLDER, () => placeholder);
    });
  }
  return typed ? { text: redacted, count, kinds: [...kinds] } : { text: redacted, count };
}

/**
 * How much of a growing text may be redacted and shown for good: no secret is cut in two there,
 * whatever comes next. The last `keep` units always wait.
 */
export function redactionSettledLength(text: string, keep: number): number {
  let end = afterWhiteSpace(text, text.length - keep);
  if (end <= 0) return 0;

  const keysEnd = matchesOf(PRIVATE_KEY_RULE.pattern, text).at(-1)?.end ?? 0;
  KEY_HEADER.lastIndex = keysEnd;
  const openHeader = KEY_HEADER.exec(text)?.index ?? -1;
  for (const hold of [text.search(OPEN_KEY_HEADER), openHeader, text.search(OPEN_LABEL)]) {
    if (hold >= 0 && hold < end) end = hold;
  }

  const ranges = RULES.filter(({ kind }) => SPANNING_KINDS.has(kind)).flatMap(({ pattern }) =>
    matchesOf(pattern, text),
  );
  for (let moved = true; moved && end > 0;) {
    const before = end;
    end = afterWhiteSpace(text, end);
    for (const range of ranges) if (range.start < end && range.end > end) end = range.start;
    moved = end !== before;
  }
  return Math.max(end, 0);
}

function afterWhiteSpace(text: string, from: number): number {
  let end = from;
  while (end > 0 && !/\s/.test(text.charAt(end - 1))) end -= 1;
  return end;
}

function matchesOf(pattern: RegExp, text: string): { readonly start: number; readonly end: number }[] {
  return Array.from(text.matchAll(pattern), ({ index, 0: match }) => ({ start: index, end: index + match.length }));
}
