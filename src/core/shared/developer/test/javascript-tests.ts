/** The tests that the text of a JavaScript file declares, for Vitest, Jest and Playwright. */
import type { TestCandidate, TestTitle, TitlePart } from './candidates.ts';
import { matchAt, outlineJavaScript, QUOTED } from './javascript-brackets.ts';

export interface JavaScriptTest extends TestCandidate {
  readonly titles: readonly TestTitle[];
  /** That of the parenthesis before its title. */
  readonly callLine: number;
}

/**
 * One call as `callAt` reads it, in offsets of the source: `at` is where its word begins, `open`
 * and `close` are the parentheses around the title and the body.
 */
interface Call {
  readonly isSuite: boolean;
  /**
   * Null for a suite that starts with its function: it still encloses tests but adds nothing to
   * their names.
   */
  readonly title: TestTitle | null;
  readonly at: number;
  readonly open: number;
  readonly close: number;
}

interface Text {
  readonly source: string;
  readonly closings: ReadonlyMap<number, number>;
  /** What was found out about the names that stand for titles. */
  readonly names: Map<string, string | undefined>;
}

// After a dot it is somebody's method, such as a regular expression's.
const WORD = /(?<![\w$.])[fx]?(?:describe|suite|it|test)(?![\w$])/;
const SUITE = /^[fx]?(?:describe|suite)$/;
const WITH_ARGUMENTS = new Set(['each', 'for', 'skipIf', 'runIf', 'extend']);
const MODIFIERS = new Set(
  'only skip todo concurrent sequential shuffle fails failing serial parallel fixme fail slow describe'.split(' '),
).union(WITH_ARGUMENTS);
/** Runners take an empty title. */
const NO_TITLE = "''";
const BLANK = /(?:\s|\/\/.*|\/\*[^]*?\*\/)*/y;
const NAME = /[\w$]+/y;
const TYPES = /<[^()`]*>(?=\s*[(`])/y;
const NAMED = /([A-Za-z_$][\w$]*(?:\.[A-Za-z_$][\w$]*)*)(?=\s*[,)+])/y;
const FUNCTION = /=>|\bfunction\b/;
const ARGUMENT_TOKEN = /[,([{`'"]/g;
const PLACEHOLDER = /%%|%[#$A-Za-z]|\$(?:#|[A-Za-z_][\w$.]*)/g;
const ESCAPE = /\\(?:u\{([\da-f]+)\}|u([\da-f]{4})|x([\da-f]{2})|([^]))/gi;
const ESCAPED = new Map(Object.entries({ n: '\n', t: '\t', r: '\r', b: '\b', f: '\f', v: '\v', 0: '\0', '\n': '' }));

/**
 * Words come in the order of the text, so a suite is met before what it encloses, and `around`
 * holds the open suites from the outside in.
 */
export function javascriptTests(source: string): JavaScriptTest[] {
  const { closings, words } = outlineJavaScript(source, WORD);
  const text: Text = { source, closings, names: new Map() };
  const lineOf = lineCounter(source);
  const selectors = new Map<string, number>();
  const tests: JavaScriptTest[] = [];
  let around: Call[] = [];
  for (const at of words) {
    const call = callAt(text, at);
    if (!call) continue;
    // A suite whose closing parenthesis lies before this word is over and must not lend its title
    // to later tests.
    around = around.filter(({ close }) => close > at);
    if (call.isSuite) {
      around.push(call);
      continue;
    }
    const titles = [...around, call].flatMap(({ title }) => (title ? [title] : []));
    const shown = titles.map(shownTitle);
    const full = shown.join(' ') || NO_TITLE;
    // Each test has a selector of its own, also where its name is another's.
    const count = (selectors.get(full) ?? 0) + 1;
    // Two tests `adds` in a suite `sum` get the selectors `sum adds` and `sum adds (2)`, while
    // both keep the name `sum > adds`.
    selectors.set(full, count);
    tests.push({
      name: shown.join(' > ') || NO_TITLE,
      selector: count === 1 ? full : `${full} (${count})`,
      startLine: lineOf(at),
      endLine: lineOf(call.close),
      titles,
      callLine: lineOf(call.open),
    });
  }
  return tests;
}

function shownTitle(title: TestTitle): string {
  return title.map((part) => (typeof part === 'string' ? part : part.source)).join('');
}

/**
 * Follows the chain from the word to the parenthesis with the title. In `test.skip.each([[1,
 * 2]])('adds %i', run)` it passes `.skip` and `.each`, jumps over the table by its closing bracket
 * and stops at the second parenthesis. Null means that the word declares nothing.
 */
function callAt(text: Text, at: number): Call | null {
  const { source, closings } = text;
  const word = matchAt(NAME, source, at)?.[0] ?? '';
  let isSuite = SUITE.test(word);
  let isTable = false;
  let takesArguments = false;
  let position = at + word.length;
  for (;;) {
    position += matchAt(BLANK, source, position)?.[0].length ?? 0;
    const character = source[position];
    if (character === '.') {
      position += 1 + (matchAt(BLANK, source, position + 1)?.[0].length ?? 0);
      const name = matchAt(NAME, source, position)?.[0] ?? '';
      // Members such as `test.beforeEach` or `test.step` declare no test and end the reading.
      if (!MODIFIERS.has(name)) return null;
      isSuite ||= name === 'describe';
      isTable ||= name === 'each' || name === 'for';
      takesArguments = WITH_ARGUMENTS.has(name);
      position += name.length;
      continue;
    }
    const types = matchAt(TYPES, source, position)?.[0].length ?? 0;
    const close = closings.get(position);
    if (types === 0 && (close === undefined || (character !== '(' && !takesArguments))) return null;
    if (types === 0 && !takesArguments) break;
    position = types > 0 ? position + types : (close ?? position) + 1;
    // Type arguments leave the flag up, since the list they belong to still follows. Once that
    // list is passed, the next parenthesis holds the title.
    takesArguments = types > 0 && takesArguments;
  }
  const close = closings.get(position) ?? position;
  const { parts, end } = titleAt(text, position + 1, close);
  const call = { isSuite, at, open: position, close };
  const isText = parts.some((part) => typeof part === 'string');
  // A function as the first argument means a suite without a title. After a test word it is a
  // condition, as in `test.skip(() => isSlow, 'why')`, and declares no test.
  if (!isText && FUNCTION.test(source.slice(position, end))) return isSuite ? { ...call, title: null } : null;
  // Without a text it may be a condition, as in "test.skip(isSlow)".
  if (!isText && !FUNCTION.test(source.slice(end, close))) return null;
  // Only `each` and `for` fill in placeholders, so a `%s` in another title stays plain text.
  return { ...call, title: isTable ? parts.flatMap(withPlaceholders) : parts };
}

/** The first argument, as far as the text tells it. */
function titleAt(text: Text, from: number, close: number) {
  const { source, closings } = text;
  const parts: TitlePart[] = [];
  let position = from;
  for (;;) {
    position += matchAt(BLANK, source, position)?.[0].length ?? 0;
    const start = position;
    const quoted = matchAt(QUOTED, source, position);
    const named = matchAt(NAMED, source, position)?.[0];
    if (quoted) {
      parts.push(unescaped(quoted[2] ?? ''));
      position += quoted[0].length;
    } else if (source[position] === '`') {
      parts.push(...templateParts(text, position));
      position = (closings.get(position) ?? close) + 1;
    } else if (named !== undefined) {
      parts.push(nameOf(text, named) ?? { source: named });
      position += named.length;
    } else {
      position = argumentEnd(text, position, close);
      parts.push({ source: source.slice(start, position).trim() });
    }
    position += matchAt(BLANK, source, position)?.[0].length ?? 0;
    if (source[position] !== '+') break;
    position += 1;
  }
  // In `'a'.repeat(2), run` the text ends before `.repeat` but the argument ends at the comma, so
  // the whole expression becomes one part that only a run knows.
  const end = argumentEnd(text, position, close);
  // Something else is done with the texts.
  if (end > position) return { parts: [{ source: source.slice(from, end).trim() }], end };
  return { parts, end };
}

/**
 * Finds the comma that ends the argument. Commas inside brackets, templates and quotes are skipped
 * by jumping behind their ends, a bracket that never closes counts as one character, and the
 * result is never beyond `close`.
 */
function argumentEnd({ source, closings }: Text, from: number, close: number): number {
  let found = matchAt(ARGUMENT_TOKEN, source, from);
  while (found && found.index < close && found[0] !== ',') {
    const { 0: mark, index } = found;
    const isQuote = mark === "'" || mark === '"';
    const next = isQuote
      ? index + (matchAt(QUOTED, source, index)?.[0].length ?? 1)
      : (closings.get(index) ?? index) + 1;
    found = matchAt(ARGUMENT_TOKEN, source, next);
  }
  return Math.min(found?.index ?? close, close);
}

/**
 * Cuts `a${n}b` into the text `a`, the source `${n}` and the text `b`. The loop includes the
 * closing backquote, since the last text is pushed there.
 */
function templateParts({ source, closings }: Text, open: number): TitlePart[] {
  const end = closings.get(open) ?? open;
  const parts: TitlePart[] = [];
  let text = open + 1;
  for (let at = text; at <= end; at += 1) {
    const isExpression = source[at] === '$' && source[at + 1] === '{';
    if ((isExpression || at === end) && at > text) parts.push(unescaped(source.slice(text, at)));
    // An escaped character is passed over, so `\${` stays text.
    if (source[at] === '\\') at += 1;
    if (!isExpression) continue;
    const close = closings.get(at + 1) ?? end;
    parts.push({ source: source.slice(at, close + 1) });
    at = close;
    text = close + 1;
  }
  return parts;
}

/** Runners take a class or a function for its name. What else a name stands for, only a run knows. */
function nameOf({ source, names }: Text, named: string): string | undefined {
  // It asks `has` first because undefined is an answer worth keeping too: a name is looked up in
  // the source once.
  if (!names.has(named)) names.set(named, declaredName(source, named));
  return names.get(named);
}

function declaredName(source: string, named: string): string | undefined {
  const name =
    named
      .replace(/\.name$/, '')
      .split('.')
      .at(-1) ?? '';
  if (named.endsWith('.name') && named.split('.').length === 2) return name;
  const escaped = name.replaceAll('$', String.raw`\$`);
  const isDeclared = new RegExp(String.raw`\b(?:class|function\*?)\s+${escaped}(?![\w$])`).test(source);
  const isImported = new RegExp(
    String.raw`\b(?:import|const|let|var)\b[^;'"=]*(?<![\w$])${escaped}(?![\w$])[^;'"=]*(?:\bfrom\b|=\s*(?:await\s+import|require)\b)`,
  ).test(source);
  const isConstant = /^[A-Z\d_$]+$/.test(name) && name.length > 1;
  // No parameter has a name in capitals.
  if (!isDeclared && isConstant && named === name) return constantText(source, escaped);
  // A name that is neither declared nor imported may be a parameter or a variable, so it is left
  // to the run. So is an imported constant, whose value this source does not hold.
  if (!isDeclared && (!isImported || isConstant)) return undefined;
  return new RegExp(String.raw`([\w$]+)\s+as\s+${escaped}(?![\w$])`).exec(source)?.[1] ?? name;
}

/** Only where it is declared once, and with nothing but a text. */
function constantText(source: string, name: string): string | undefined {
  const text = String.raw`\s*(?::\s*string\s*)?=\s*(['"])((?:\\[^]|(?!\1)[^\\\n])*)\1(?!\s*[-+*%.[(?|&=<>])`;
  // The text is optional in the pattern so that other declarations of the name are counted too:
  // `let X = 'a' + b` matches without it and yields undefined, as a second declaration does.
  const declarations = new RegExp(String.raw`\b(?:const|let|var)\s+${name}(?![\w$])(?:${text})?`, 'g');
  const [declaration, ...others] = source.matchAll(declarations);
  return others.length === 0 && declaration?.[2] !== undefined ? unescaped(declaration[2]) : undefined;
}

/**
 * `50%% of %s` becomes the texts `50`, `%` and ` of ` and the unknown part `%s`; the empty rest is
 * filtered out.
 */
function withPlaceholders(part: TitlePart): TitlePart[] {
  if (typeof part !== 'string') return [part];
  const parts: TitlePart[] = [];
  let text = 0;
  for (const { 0: found, index } of part.matchAll(PLACEHOLDER)) {
    parts.push(part.slice(text, index), found === '%%' ? '%' : { source: found });
    text = index + found.length;
  }
  return [...parts, part.slice(text)].filter((each) => each !== '');
}

function unescaped(text: string): string {
  return text
    .replaceAll('\r\n', '\n')
    .replaceAll(ESCAPE, (_, point?: string, unit?: string, byte?: string, character = '') => {
      // `\x41` gives 65 and so `A`. An escaped character without an entry, such as a quote, stands
      // for itself.
      const code = point ?? unit ?? byte;
      return code === undefined
        ? (ESCAPED.get(character) ?? character)
        : String.fromCodePoint(Number.parseInt(code, 16));
    });
}

function lineCounter(source: string): (offset: number) => number {
  const starts = [0, ...Array.from(source.matchAll(/\r\n?|\n/g), (found) => found.index + found[0].length)];
  return (offset) => {
    let [low, high] = [0, starts.length];
    while (low < high) {
      const middle = (low + high) >>> 1;
      if ((starts[middle] ?? 0) <= offset) low = middle + 1;
      else high = middle;
    }
    return low;
  };
}
