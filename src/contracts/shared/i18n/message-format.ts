/**
 * The template language of every translatable text: placeholders (`{{name}}`), and selectors that pick a branch by
 * plural category or by exact text (`{count, plural, one {# file} other {# files}}`). Formatting never fails:
 * whatever is not well-formed syntax is ordinary text.
 */

export type MessageVariables = Readonly<Record<string, string | number>>;

/**
 * A selector as callers outside see it: the branch labels are dropped, and the texts are left
 * unexpanded.
 */
export interface MessageSelector {
  readonly name: string;
  readonly kind: 'plural' | 'select';
  readonly branches: readonly string[];
}

/** The most branches that one selector may hold. */
export const MAX_MESSAGE_BRANCHES = 8;
/** The levels of selectors that are expanded. A selector nested deeper is shown as text. */
export const MAX_MESSAGE_DEPTH = 2;

/**
 * The global flag is harmless here, since `replace` starts from the beginning of the text each
 * time.
 */
const PLACEHOLDER = /\{\{\s*([A-Za-z0-9_.-]+)\s*\}\}/g;
/**
 * The sticky flag makes this pattern and the next two match exactly at `lastIndex` or not at all;
 * `matchAt` sets that index.
 */
const SELECTOR_HEAD = /\{\s*([A-Za-z0-9_.-]+)\s*,\s*(plural|select)\s*,/y;
/**
 * A label is "=" with one to nine digits, or a word of at most 32 characters that begins with a
 * letter.
 */
const BRANCH_HEAD = /\s*(=[0-9]{1,9}|[A-Za-z][A-Za-z0-9_-]{0,31})\s*\{/y;
const BRANCHES_END = /\s*\}/y;
/**
 * Stricter than `Number`, which would also take "0x10" as a number.
 */
const DECIMAL = /^[+-]?(?:[0-9]+\.?[0-9]*|\.[0-9]+)(?:[eE][+-]?[0-9]+)?$/;

/** The message with its selectors expanded and its placeholders filled. Inserted values are never read again. */
export function formatMessage(message: string | undefined, variables?: MessageVariables, locale = 'en'): string {
  if (message === undefined) return '';
  // Without "{" there is neither placeholder nor selector, and a "#" outside a plural stays as it
  // is, so the text can be returned at once.
  return message.includes('{') ? expand(message, { variables, locale }, 0, undefined) : message;
}

/** Fills placeholders only. One without a value stays visible, braces included. */
export function substituteMessageVars(text: string, variables?: MessageVariables): string {
  // `??` lets 0 and an empty text through as values. The replacement is a function, so a "$&"
  // within a value is inserted literally.
  return text.replace(PLACEHOLDER, (placeholder, name: string) => String(valueOf(variables, name) ?? placeholder));
}

/** The top-level selectors of a message and the literal runs around them: text, selector, text, …, text. */
export function messageSelectors(message: string): {
  readonly texts: readonly string[];
  readonly selectors: readonly MessageSelector[];
} {
  const texts: string[] = [];
  const selectors: MessageSelector[] = [];
  let runStart = 0;
  let position = 0;
  while (position < message.length) {
    if (message.startsWith('{{', position)) {
      // Without closing braces the rest is one literal run, just as `expand` treats it. Both must
      // skip placeholders alike, or they would find different selectors.
      position = placeholderEnd(message, position) ?? message.length;
      continue;
    }
    const selector = readSelector(message, position);
    if (selector) {
      texts.push(message.slice(runStart, position));
      selectors.push({ name: selector.name, kind: selector.kind, branches: [...selector.branches.values()] });
      runStart = selector.end;
    }
    position = selector?.end ?? position + 1;
  }
  // Added even when empty, so there is always one more text than there are selectors.
  texts.push(message.slice(runStart));
  return { texts, selectors };
}

interface Surroundings {
  readonly variables: MessageVariables | undefined;
  readonly locale: string;
}

/**
 * Walks the text once, left to right, and calls itself for the chosen branch. Given `{n, plural,
 * one {# file} other {# files}}` and n = 2, it picks `# files` and expands that with a `hashValue`
 * of "2", which gives "2 files". Values go straight into the output, which is not scanned again.
 */
function expand(text: string, surroundings: Surroundings, depth: number, hashValue: string | undefined): string {
  let output = '';
  let position = 0;
  while (position < text.length) {
    // Tested before selectors, so that "{{" is never taken for the start of one.
    if (text.startsWith('{{', position)) {
      const end = placeholderEnd(text, position);
      if (end === undefined) return output + text.slice(position);
      output += substituteMessageVars(text.slice(position, end), surroundings.variables);
      position = end;
      continue;
    }
    // At the depth limit the braces are copied as ordinary characters, but placeholders within
    // them are still filled.
    const selector = depth < MAX_MESSAGE_DEPTH ? readSelector(text, position) : undefined;
    if (selector) {
      const value = valueOf(surroundings.variables, selector.name);
      const branch = chooseBranch(selector, value, surroundings.locale);
      // A select keeps the number of the plural around it, so "#" works inside its branches. A
      // plural sets its own; if its variable is absent, "#" stays a plain "#".
      const inner = selector.kind === 'select' ? hashValue : value === undefined ? undefined : String(value);
      // A selector without a fitting branch adds nothing, and its source text is skipped too.
      if (branch !== undefined) output += expand(branch, surroundings, depth + 1, inner);
      position = selector.end;
      continue;
    }
    const character = text.charAt(position);
    output += character === '#' ? (hashValue ?? character) : character;
    position += 1;
  }
  return output;
}

interface ParsedSelector {
  readonly name: string;
  readonly kind: 'plural' | 'select';
  readonly branches: ReadonlyMap<string, string>;
  readonly end: number;
}

/**
 * Answers undefined for anything malformed; the caller then treats the "{" as an ordinary
 * character and moves on by one.
 */
function readSelector(text: string, position: number): ParsedSelector | undefined {
  if (text.charAt(position) !== '{') return undefined;
  const head = matchAt(SELECTOR_HEAD, text, position);
  if (!head) return undefined;
  const list = readBranches(text, position + head[0].length);
  return list && { name: head[1] ?? '', kind: head[2] === 'plural' ? 'plural' : 'select', ...list };
}

/**
 * Reads branches from just behind the head's last comma up to the selector's closing brace. One
 * malformed branch rejects the whole selector. An empty list is accepted and yields no text.
 */
function readBranches(text: string, start: number): Pick<ParsedSelector, 'branches' | 'end'> | undefined {
  const branches = new Map<string, string>();
  let position = start;
  for (;;) {
    const closing = matchAt(BRANCHES_END, text, position);
    if (closing) return { branches, end: position + closing[0].length };
    const head = matchAt(BRANCH_HEAD, text, position);
    // The closing brace was looked for first, so a selector with exactly the allowed number of
    // branches still passes; only one branch more fails.
    if (!head || branches.size === MAX_MESSAGE_BRANCHES) return undefined;
    const textStart = position + head[0].length;
    const textEnd = balancingBrace(text, textStart);
    if (textEnd === undefined) return undefined;
    // A repeated label replaces the earlier text but keeps its place in the order.
    branches.set(head[1] ?? '', text.slice(textStart, textEnd));
    position = textEnd + 1;
  }
}

function chooseBranch(
  { kind, branches }: ParsedSelector,
  value: string | number | undefined,
  locale: string,
): string | undefined {
  const other = branches.get('other');
  if (value === undefined) return other;
  if (kind === 'select') return branches.get(String(value)) ?? other;
  const number = numericValue(value);
  if (number === undefined) return other;
  // The exact number comes before the category, so 0 takes `=0` even where `other` would fit. The
  // number is compared in its shortest form: "0.0" finds `=0`, but a branch labelled `=07` is
  // never chosen.
  return branches.get(`=${number}`) ?? branches.get(pluralRules(locale).select(number)) ?? other;
}

function numericValue(value: string | number): number | undefined {
  const text = typeof value === 'string' ? value.trim() : value;
  // Blank text counts as 0. Text that isn't a decimal number becomes NaN, and like an infinite
  // value it then leads to the `other` branch.
  const number = typeof text === 'number' || text === '' || DECIMAL.test(text) ? Number(text) : Number.NaN;
  return Number.isFinite(number) ? number : undefined;
}

/**
 * Keeps one rules object for each locale asked for, so that formatting a message doesn't build it
 * anew.
 */
const rulesByLocale = new Map<string, Intl.PluralRules>();

function pluralRules(locale: string): Intl.PluralRules {
  let rules = rulesByLocale.get(locale);
  if (!rules) {
    try {
      rules = new Intl.PluralRules(locale);
    } catch {
      // A malformed tag: its texts follow the English rules.
      rules = new Intl.PluralRules('en');
    }
    rulesByLocale.set(locale, rules);
  }
  return rules;
}

function placeholderEnd(text: string, start: number): number | undefined {
  const closing = text.indexOf('}}', start);
  return closing < 0 ? undefined : closing + 2;
}

/**
 * `start` lies just behind the opening brace, hence the count begins at 1. Braces of nested
 * selectors and placeholders count too: in `{a {{b}}} rest`, read from behind the first brace, the
 * count rises to 3 and reaches 0 at the third closing brace.
 */
function balancingBrace(text: string, start: number): number | undefined {
  let open = 1;
  for (let position = start; position < text.length; position += 1) {
    const character = text.charAt(position);
    if (character === '{') open += 1;
    else if (character === '}') open -= 1;
    if (open === 0) return position;
  }
  return undefined;
}

/**
 * The patterns are shared, and a sticky match leaves its end in `lastIndex`, so the position must
 * be set before every use.
 */
function matchAt(pattern: RegExp, text: string, position: number): RegExpExecArray | null {
  pattern.lastIndex = position;
  return pattern.exec(text);
}

/**
 * Only own properties count: a placeholder named `constructor` must not find what every object
 * inherits.
 */
function valueOf(variables: MessageVariables | undefined, name: string): string | number | undefined {
  return variables && Object.hasOwn(variables, name) ? variables[name] : undefined;
}
