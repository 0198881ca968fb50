import { CooperativeTask, runSteps } from '#core/shared/lifecycle/cooperative-task.ts';
import { element } from '../../../ui/kit/element.ts';
import { PART_MARKUP_UNITS } from './limits.ts';
import { drawPiece } from './drawn-pieces.ts';
import { isGroup, markupBlocks, markupPieces } from './markup-blocks.ts';
import { sanitizeToFragment } from './sanitize-markup.ts';

/** About a screen of the document. The browser lays it out when it comes near the view. */
interface Part {
  readonly element: HTMLElement;
  /** The markup of each child of the element. */
  readonly blocks: readonly string[];
}

/**
 * A document's markup in the page: cleaned and laid in part by part, so that a large one never holds the page. New markup
 * replaces only what differs; the rest stays as a person left it.
 */
export class DrawnDocument {
  readonly #root: HTMLElement;
  readonly #hydrate: (part: HTMLElement) => void;
  #parts: Part[] = [];

  constructor(root: HTMLElement, hydrate: (part: HTMLElement) => void) {
    this.#root = root;
    this.#hydrate = hydrate;
  }

  get isEmpty(): boolean {
    return this.#parts.length === 0;
  }

  /** Settles when all is drawn, or when the markup is no longer wanted; what was drawn until then stays. */
  async show(markup: string, isCurrent: () => boolean): Promise<void> {
    const blocks = await runSteps(markupBlocks(markup), new CooperativeTask(Infinity, MessageChannel), isCurrent);
    if (!blocks) return;
    const task = new CooperativeTask(Infinity, MessageChannel);
    try {
      await this.#replace(blocks, task, isCurrent);
    } finally {
      task.close();
    }
  }

  /** Something else was drawn in its place. */
  forget(): void {
    this.#parts = [];
  }

  clear(): void {
    this.forget();
    this.#root.replaceChildren();
  }

  async #replace(next: readonly string[], task: CooperativeTask, isCurrent: () => boolean): Promise<void> {
    // Whatever else drew here is gone with the first part.
    if (this.isEmpty) this.#root.replaceChildren();
    const last = this.#parts.flatMap(({ blocks }) => blocks);
    const { before, after } = sameEnds(last, next);
    if (before === last.length && before === next.length) return;
    const region = this.#partsBetween(before, last.length - after);
    const children = new Map(
      region.parts.flatMap((part) => [...part.element.children]).map((child, at) => [region.from + at, child]),
    );
    const offset = next.length - last.length;
    const keptChild = (index: number): Element | undefined =>
      index < before ? children.get(index) : index >= next.length - after ? children.get(index - offset) : undefined;

    const old = [...region.parts];
    let place = region.index;
    const end = region.to + offset;
    for (let from = region.from; from < end || old.length > 0;) {
      const to = partEnd(next, from, end);
      const nodes = await this.#draw(next, from, to, keptChild, task, isCurrent);
      if (!nodes) return;
      const part: Part = { element: element('div', { class: 'markdown-part' }), blocks: next.slice(from, to) };
      part.element.append(...nodes);
      // An old part goes when a new one takes its place, or its children.
      const gone = to === end ? old.splice(0) : old.splice(0, Math.max(1, lastRobbed(old) + 1));
      const anchor = this.#parts[place]?.element ?? null;
      if (to > from) this.#root.insertBefore(part.element, anchor);
      for (const each of gone) each.element.remove();
      this.#parts.splice(place, gone.length, ...(to > from ? [part] : []));
      place++;
      from = to;
      await task.checkpoint();
      if (!isCurrent()) return;
    }
  }

  /** The parts that hold the blocks from `from` to `to`, and the blocks at which they start and end. */
  #partsBetween(from: number, to: number) {
    let index = 0;
    let start = 0;
    while (index < this.#parts.length - 1 && start + this.#parts[index]!.blocks.length <= from) {
      start += this.#parts[index]!.blocks.length;
      index++;
    }
    const parts: Part[] = [];
    let end = start;
    for (const part of this.#parts.slice(index)) {
      if (parts.length > 0 && end >= to) break;
      parts.push(part);
      end += part.blocks.length;
    }
    return { index, parts, from: start, to: end };
  }

  /** One element for each block: the one that was there, or a new one. */
  async #draw(
    blocks: readonly string[],
    from: number,
    to: number,
    keptChild: (index: number) => Element | undefined,
    task: CooperativeTask,
    isCurrent: () => boolean,
  ): Promise<Element[] | undefined> {
    const nodes: Element[] = [];
    for (let index = from; index < to;) {
      const kept = keptChild(index);
      if (kept) {
        nodes.push(kept);
        index++;
        continue;
      }
      const run: string[] = [];
      while (index < to && !keptChild(index)) run.push(blocks[index++]!);
      const holder = element('div');
      if (run.length === 1 && run[0]!.length > PART_MARKUP_UNITS) {
        for (const piece of markupPieces(run[0]!, PART_MARKUP_UNITS)) {
          drawPiece(holder, piece, isGroup(run[0]!));
          await task.checkpoint();
          if (!isCurrent()) return undefined;
        }
        if (holder.childElementCount !== 1) holder.replaceChildren(element('div', {}, ...holder.childNodes));
      } else holder.append(...drawBlocks(run));
      this.#hydrate(holder);
      nodes.push(...holder.children);
    }
    return nodes;
  }
}

/** How many blocks at the start and at the end are the same. */
function sameEnds(last: readonly string[], next: readonly string[]): { before: number; after: number } {
  const shorter = Math.min(last.length, next.length);
  let before = 0;
  while (before < shorter && last[before] === next[before]) before++;
  let after = 0;
  while (after < shorter - before && last.at(-1 - after) === next.at(-1 - after)) after++;
  return { before, after };
}

function partEnd(blocks: readonly string[], from: number, end: number): number {
  let to = from;
  for (let units = 0; to < end && (to === from || units + blocks[to]!.length <= PART_MARKUP_UNITS); to++) {
    units += blocks[to]!.length;
  }
  return to;
}

function lastRobbed(parts: readonly Part[]): number {
  return parts.findLastIndex((part) => part.element.childElementCount < part.blocks.length);
}

function drawBlocks(blocks: readonly string[]): Element[] {
  const drawn = [...sanitizeToFragment(blocks.join('')).children];
  if (drawn.length === blocks.length) return drawn;
  return blocks.map((block) => element('div', {}, sanitizeToFragment(block)));
}
