import { LONG_TEXT_UNITS, LONGEST_RUN_UNITS, RUN_MARKUP_UNITS } from '../limits.ts';
import type { MarkupBlock } from './markup-blocks.ts';
import { tagsOf } from './markup-tags.ts';
import { tableColumns } from './table-columns.ts';

/** Elements whose children stand below each other, so that some of them can be laid out without the rest. */
const GROUPS: ReadonlySet<string> = new Set('ul ol dl table thead tbody blockquote'.split(' '));

/** What makes no sense in two pieces: formulas, buttons and what plugins draw. */
const WHOLE = /^<(?:button|svg|math|span class="katex|div class="(?:math-block|md-plugin-fence))/;

/** Deeper elements are not opened again in the next run. */
const REOPENED_TAGS = 64;

interface OpenTag {
  readonly name: string;
  readonly markup: string;
  /** Children that a list has so far. */
  count: number;
}

/** Cuts a long block between its items, lines or words. Undefined when it must stay whole. */
export function cutLongBlock(block: string): MarkupBlock | undefined {
  const isCode = block.startsWith('<pre><code');
  const isGroup = /^<(?:ul|ol|dl|blockquote|div)\b/.test(block);
  if (WHOLE.test(block) || (!isCode && !isGroup && block.length <= LONG_TEXT_UNITS)) return undefined;
  const columns = block.startsWith('<div class="markdown-table">') ? tableColumns(block) : '';
  return new BlockCutter(block, isCode ? 'code' : isGroup ? 'group' : 'text', columns).cut();
}

class BlockCutter {
  readonly #block: string;
  readonly #sort: 'code' | 'group' | 'text';
  /** Gives the columns of a table the same width in every run. */
  readonly #columns: string;
  /** How many elements hold all runs, instead of being opened again in each. */
  readonly #shared: number;
  readonly #runs: string[] = [];
  readonly #open: OpenTag[] = [];
  #whole = 0;
  #reopened = '';
  #start = 0;

  constructor(block: string, sort: 'code' | 'group' | 'text', columns: string) {
    this.#block = block;
    this.#sort = sort;
    this.#columns = columns;
    this.#shared = { code: 2, text: 1, group: 0 }[sort];
  }

  cut(): MarkupBlock {
    let textStart = 0;
    let holder = '<div>';
    let closing = '</div>';
    for (const { start, end, name, kind } of tagsOf(this.#block)) {
      this.#cutText(textStart, start);
      textStart = end;
      if (kind === 'opening') this.#push(name, this.#block.slice(start, end));
      if (kind === 'opening' && this.#open.length === this.#shared) {
        holder = this.#open.map(({ markup }) => markup).join('');
        closing = closingTags(this.#open);
        this.#start = end;
      }
      if (kind === 'closing') {
        if (this.#open.length === this.#shared && this.#shared > 0) {
          this.#endRun(start);
          return { markup: holder + closing, runs: this.#runs };
        }
        this.#pop();
      }
      if (kind !== 'opening' && this.#isComplete(end)) this.#endRun(end);
    }
    if (this.#start < this.#block.length) this.#endRun(this.#block.length);
    return { markup: holder + closing, runs: this.#runs };
  }

  #push(name: string, markup: string): void {
    const parent = this.#open.at(-1);
    if (parent) parent.count++;
    if (WHOLE.test(markup)) this.#whole++;
    this.#open.push({ name, markup, count: 0 });
  }

  #pop(): void {
    const tag = this.#open.pop();
    if (tag && WHOLE.test(tag.markup)) this.#whole--;
  }

  /** Whether a run may end after the element that ends there: between items, or in a text that finds no other place. */
  #isComplete(end: number): boolean {
    const length = end - this.#start;
    const parent = this.#open.at(-1)?.name ?? '';
    // A row of thousands of cells goes on below.
    if (this.#sort === 'group' && parent === 'tr') return length >= LONGEST_RUN_UNITS;
    if (this.#sort === 'group') return length >= RUN_MARKUP_UNITS && GROUPS.has(parent);
    return length >= LONGEST_RUN_UNITS && this.#whole === 0 && this.#open.length >= this.#shared;
  }

  #cutText(from: number, to: number): void {
    if (this.#whole > 0 || this.#open.length < Math.max(1, this.#shared)) return;
    // Code that is coloured as one, and an item of a list, are cut only when they are very long.
    const isPlain = this.#sort === 'text' || (this.#sort === 'code' && this.#open.length === this.#shared);
    const size = isPlain ? RUN_MARKUP_UNITS : LONGEST_RUN_UNITS;
    while (to - this.#start > size) {
      const end = placeToCut(this.#block, Math.max(from, this.#start + size), to);
      if (end === undefined) return;
      this.#endRun(end);
    }
  }

  #endRun(end: number): void {
    const element = this.#sort === 'group' ? 'div' : 'span';
    const inner = this.#open.slice(this.#shared, this.#shared + REOPENED_TAGS);
    let content = this.#block.slice(this.#start, end);
    if (this.#runs.length === 0) content = content.replace('<table>', `<table>${this.#columns}`);
    this.#runs.push(`<${element} class="markdown-run">${this.#reopened}${content}${closingTags(inner)}</${element}>`);
    this.#reopened = inner.map((tag, level) => this.#reopen(tag, inner[level + 1])).join('');
    this.#start = end;
  }

  /** A list goes on with its numbers, and an item that goes on has no mark of its own again. */
  #reopen({ name, markup, count }: OpenTag, inner: OpenTag | undefined): string {
    if (name === 'table') return markup + this.#columns;
    if (name === 'li') return '<li class="continued">';
    if (name !== 'ol') return markup;
    const start = Number(/ start="(\d+)"/.exec(markup)?.[1] ?? 1);
    return `<ol start="${start + count - (inner ? 1 : 0)}">`;
  }
}

function closingTags(open: readonly OpenTag[]): string {
  return open
    .map(({ name }) => `</${name}>`)
    .toReversed()
    .join('');
}

/** Where to cut a text that goes from `from` to `to`; undefined when it is better left whole. */
function placeToCut(block: string, from: number, to: number): number | undefined {
  // No search goes further: the next line may be a whole document away.
  const near = block.slice(from, Math.min(to, from + RUN_MARKUP_UNITS));
  const line = near.indexOf('\n');
  if (line >= 0) return from + line + 1;
  if (from + near.length === to) return undefined;
  const word = near.indexOf(' ');
  if (word >= 0) return from + word + 1;
  // Neither within a character nor within its name.
  const end = from + (/&[^;&\s]{0,31}$/.exec(near)?.index ?? near.length);
  return /[\uDC00-\uDFFF]/.test(block[end]!) ? end + 1 : end;
}
