import type katex from 'katex';
import type { Env, MarkdownIt, StateBlock, StateInline } from 'markdown-it';
import {
  BLOCK_FORMULA_LINES,
  FORMULA_EXPANSIONS,
  FORMULA_MARKUP_UNITS,
  FORMULA_SIZE_EMS,
  FORMULA_UNITS,
  FORMULAS_MS,
  INLINE_FORMULA_UNITS,
} from '../limits.ts';

type Typesetter = typeof katex;

/** Marks the environment of a document that holds formulas. */
const HAS_MATH = Symbol('formulas');
/** When to stop typesetting a document's formulas, by the clock of the page or worker. */
const DEADLINE = Symbol('deadline');
const DOLLAR = 36;

let typesetter: Typesetter | undefined;

/** Reads `$…$` and `$$…$$` as TeX. Formulas are typeset once `prepareMath` has run for their document. */
export function installMath(parser: MarkdownIt): void {
  parser.inline.ruler.after('escape', 'math', readInlineFormula);
  parser.block.ruler.before('fence', 'math', readBlockFormula, {
    alt: ['paragraph', 'reference', 'blockquote', 'list'],
  });
  parser.renderer.rules['math_inline'] = (tokens, index, _, env) => {
    const { content, markup } = tokens[index]!;
    return typeset(content, markup === '$$', env) ?? `<code>${escapeText(content)}</code>`;
  };
  parser.renderer.rules['math_block'] = (tokens, index, _, env) => {
    const { content } = tokens[index]!;
    const drawn = typeset(content, true, env);
    if (drawn === undefined) return `<pre><code>${escapeText(content.trim())}</code></pre>\n`;
    return `<div class="math-block">${drawn}</div>\n`;
  };
}

/** Loads the typesetter when a parsed document needs it. Without it formulas stay as they are written. */
export async function prepareMath(env: Env): Promise<void> {
  if (env[HAS_MATH] !== true) return;
  try {
    typesetter ??= (await import('katex')).default;
  } catch (error) {
    console.error('[markdown] formulas can not be typeset', error);
  }
  env[DEADLINE] = performance.now() + FORMULAS_MS;
}

function readInlineFormula(state: StateInline, silent: boolean): boolean {
  const { src, pos, posMax } = state;
  if (src.charCodeAt(pos) !== DOLLAR) return false;
  const marker = src.charCodeAt(pos + 1) === DOLLAR ? '$$' : '$';
  const start = pos + marker.length;
  if (isBlank(src[start])) return false;
  const end = findEnd(state, start, Math.min(posMax, start + INLINE_FORMULA_UNITS), marker);
  if (end < 0) return false;
  if (!silent) {
    const token = state.push('math_inline', 'math', 0);
    token.content = src.slice(start, end);
    token.markup = marker;
    state.env[HAS_MATH] = true;
  }
  state.pos = end + marker.length;
  return true;
}

/** Up to where a text has no closing sign: without it, a text full of opening ones would be searched for each. */
const searched = new WeakMap<StateInline, Map<string, number>>();

/** A closing sign follows the formula at once, and neither a figure nor another sign follows it: "$5 and $10" are sums of money. */
function findEnd(state: StateInline, start: number, limit: number, marker: string): number {
  const { src } = state;
  const fruitless = searched.get(state) ?? new Map<string, number>();
  searched.set(state, fruitless);
  const from = Math.max(start + 1, fruitless.get(marker) ?? 0);
  for (let end = src.indexOf(marker, from); end >= 0 && end < limit; end = src.indexOf(marker, end + 1)) {
    const isOther = marker === '$' && /[\d$]/.test(src[end + 1] ?? '');
    if (!/[\s\\$]/.test(src[end - 1]!) && !isOther) return end;
  }
  fruitless.set(marker, Math.max(from, limit));
  return -1;
}

function isBlank(character: string | undefined): boolean {
  return character === undefined || /\s/.test(character);
}

function readBlockFormula(state: StateBlock, startLine: number, endLine: number, silent: boolean): boolean {
  const lineText = (line: number): string =>
    state.src.slice(state.bMarks[line]! + state.tShift[line]!, state.eMarks[line]).trimEnd();
  const first = lineText(startLine);
  if (!first.startsWith('$$') || state.sCount[startLine]! - state.blkIndent >= 4) return false;
  const lines = [first.slice(2)];
  let line = startLine;
  while (!lines.at(-1)!.endsWith('$$')) {
    line++;
    const isOver = line >= endLine || line - startLine > BLOCK_FORMULA_LINES || state.sCount[line]! < state.blkIndent;
    if (isOver) return false;
    lines.push(lineText(line));
  }
  const content = lines.join('\n').slice(0, -2);
  if (content.includes('$$') || content.trim() === '') return false;
  if (silent) return true;
  const token = state.push('math_block', 'math', 0);
  token.block = true;
  token.content = content;
  token.map = [startLine, line + 1];
  state.env[HAS_MATH] = true;
  state.line = line + 1;
  return true;
}

/** Undefined for a formula that is better shown as it is written. */
function typeset(tex: string, displayMode: boolean, env: Env = {}): string | undefined {
  const deadline = env[DEADLINE];
  if (tex.length > FORMULA_UNITS || (typeof deadline === 'number' && performance.now() > deadline)) return undefined;
  try {
    const drawn = typesetter?.renderToString(tex, {
      displayMode,
      throwOnError: false,
      strict: 'ignore',
      maxSize: FORMULA_SIZE_EMS,
      maxExpand: FORMULA_EXPANSIONS,
    });
    // The sanitiser would turn the source beside the formula into text within it.
    const markup = drawn?.replace(/<annotation .*<\/annotation>|<\/?semantics>/gs, '');
    return markup !== undefined && markup.length <= FORMULA_MARKUP_UNITS ? markup : undefined;
  } catch {
    // Too deeply nested even for an error in place.
    return undefined;
  }
}

function escapeText(text: string): string {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');
}
