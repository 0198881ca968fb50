import type { CooperativeTask } from '#core/shared/lifecycle/cooperative-task.ts';
import { element } from '../../../ui/kit/element.ts';
import { RunHolder, type BlockHolder } from './block-holders.ts';
import { STEP_BYTES } from './limits.ts';
import type { RenderedBlock } from './rendered-document.ts';
import { sanitizeToFragment } from './safety/sanitize-markup.ts';

interface DrawnBlock {
  /** Not a number while its runs are being replaced: then it is like no other. */
  key: number;
  readonly size: number;
  /** Of a long block: the element without its content, and the content. */
  readonly frame?: string;
  readonly runs?: DrawnBlocks;
}

/** What one change of a document's drawing works with. */
export interface Drawing {
  /** Lets the page do other work between two steps. */
  readonly task: CooperativeTask;
  /** False once the change is no longer wanted. */
  readonly isCurrent: () => boolean;
  /** Brings cleaned elements to life before they come into the page. */
  readonly hydrate: (blocks: DocumentFragment) => void;
}

/** A sequence of blocks in the page. New versions of it replace only what differs; the rest stays as a person left it. */
export class DrawnBlocks {
  readonly #holder: BlockHolder;
  readonly #blocks: DrawnBlock[] = [];

  constructor(holder: BlockHolder) {
    this.#holder = holder;
  }

  get isEmpty(): boolean {
    return this.#blocks.length === 0;
  }

  /** Answers whether all was drawn. If not, what stands there is a mix of both versions, which the next one mends. */
  async replace(next: readonly RenderedBlock[], drawing: Drawing): Promise<boolean> {
    const { before, after } = sameEnds(this.#blocks, next);
    let old = this.#blocks.length - before - after;
    const end = next.length - after;
    for (let at = before; at < end;) {
      const block = next[at]!;
      const there = old > 0 ? this.#blocks[at] : undefined;
      if (block.runs && there?.runs && there.frame === block.read()) {
        // The same long block, with other content.
        there.key = Number.NaN;
        if (!(await there.runs.replace(block.runs, drawing))) return false;
        there.key = block.key;
        at++;
        old--;
        continue;
      }
      const step = nextStep(next, at, end);
      const removed = at + step.length === end ? old : this.#countOf(at, old, step);
      const drawn = drawBlocks(step, drawing);
      this.#holder.splice(
        at,
        removed,
        drawn.map((each, index) => ({ element: each.element, size: step[index]!.size })),
      );
      this.#blocks.splice(at, removed, ...drawn.map((each) => each.block));
      old -= removed;
      const runs = block.runs && drawn[0]!.block;
      if (runs && !(await this.#fill(runs, block, drawing))) return false;
      at += step.length;
      await drawing.task.checkpoint();
      if (!drawing.isCurrent()) return false;
    }
    if (old > 0) {
      this.#holder.splice(end, old, []);
      this.#blocks.splice(end, old);
    }
    return true;
  }

  async #fill(drawn: DrawnBlock, block: RenderedBlock, drawing: Drawing): Promise<boolean> {
    if (!(await drawn.runs!.replace(block.runs!, drawing))) return false;
    drawn.key = block.key;
    return true;
  }

  /** How many of the old blocks go for new ones of this size, so that the view hardly moves. */
  #countOf(at: number, old: number, step: readonly RenderedBlock[]): number {
    const size = sizeOf(step);
    let count = 0;
    for (let sum = 0; count < old; count++) {
      sum += this.#blocks[at + count]!.size;
      if (sum > size) break;
    }
    return count;
  }
}

/** How many blocks at the start and at the end are the same. */
function sameEnds(last: readonly DrawnBlock[], next: readonly RenderedBlock[]): { before: number; after: number } {
  const shorter = Math.min(last.length, next.length);
  let before = 0;
  while (before < shorter && last[before]!.key === next[before]!.key) before++;
  let after = 0;
  while (after < shorter - before && last.at(-1 - after)!.key === next.at(-1 - after)!.key) after++;
  return { before, after };
}

/** The blocks to draw at once: some milliseconds' work. A long one comes alone. */
function nextStep(blocks: readonly RenderedBlock[], from: number, end: number): readonly RenderedBlock[] {
  if (blocks[from]!.runs) return [blocks[from]!];
  let to = from + 1;
  for (let size = blocks[from]!.size; to < end; to++) {
    size += blocks[to]!.size;
    if (size > STEP_BYTES || blocks[to]!.runs) break;
  }
  return blocks.slice(from, to);
}

/** One element for each block. */
function drawBlocks(blocks: readonly RenderedBlock[], { hydrate }: Drawing) {
  const markup = blocks.map((block) => block.read());
  let fragment = sanitizeToFragment(markup.join(''));
  if (fragment.childElementCount !== blocks.length) {
    fragment = document.createDocumentFragment();
    fragment.append(...markup.map((each) => element('div', {}, sanitizeToFragment(each))));
  }
  hydrate(fragment);
  const elements = [...fragment.children];
  return blocks.map(({ key, size, runs }, index) => {
    const drawn = elements[index]!;
    const block: DrawnBlock = runs
      ? { key: Number.NaN, size: size + sizeOf(runs), frame: markup[index]!, runs: new DrawnBlocks(holderIn(drawn)) }
      : { key, size };
    return { element: drawn, block };
  });
}

function holderIn(block: Element): RunHolder {
  let holder = block;
  while (holder.firstElementChild) holder = holder.firstElementChild;
  return new RunHolder(holder);
}

function sizeOf(blocks: readonly RenderedBlock[]): number {
  return blocks.reduce((sum, { size }) => sum + size, 0);
}
