import { element } from '../../../ui/kit/element.ts';
import { PART_BYTES } from './limits.ts';

/** A drawn block and the size of its markup. */
export interface DrawnElement {
  readonly element: Element;
  readonly size: number;
}

/** Where a sequence of drawn blocks stands in the page. */
export interface BlockHolder {
  /** Puts elements at a place among the blocks, instead of `removed` of them. */
  splice(at: number, removed: number, added: readonly DrawnElement[]): void;
}

/** The pieces of a long block, which stand right in it. */
export class RunHolder implements BlockHolder {
  readonly #root: Element;

  constructor(root: Element) {
    this.#root = root;
  }

  splice(at: number, removed: number, added: readonly DrawnElement[]): void {
    const gone = Array.from({ length: removed }, (_, offset) => this.#root.children[at + offset]!);
    const next = this.#root.children[at + removed] ?? null;
    for (const each of gone) each.remove();
    for (const { element: run } of added) this.#root.insertBefore(run, next);
  }
}

interface Part {
  readonly element: HTMLElement;
  /** Of each block in it. */
  readonly sizes: number[];
}

/** The blocks of a document, in parts of about a screen. The browser lays out a part when it comes near the view. */
export class PartHolder implements BlockHolder {
  readonly #root: Element;
  readonly #parts: Part[] = [];

  constructor(root: Element) {
    this.#root = root;
  }

  splice(at: number, removed: number, added: readonly DrawnElement[]): void {
    let { index, offset } = this.#find(at);
    this.#remove(index, offset, removed);
    if (added.length === 0) return;
    if (offset === 0 && index > 0 && !this.#hasRoom(index, added) && this.#hasRoom(index - 1, added)) {
      index--;
      offset = this.#parts[index]!.sizes.length;
    }
    if (!this.#hasRoom(index, added)) {
      if (offset > 0) this.#split(index++, offset);
      this.#insertPart(index);
      offset = 0;
    }
    const part = this.#parts[index]!;
    const next = part.element.children[offset] ?? null;
    for (const { element: block } of added) part.element.insertBefore(block, next);
    part.sizes.splice(offset, 0, ...added.map(({ size }) => size));
  }

  /** The part that holds a block, or in which the next one would stand. */
  #find(at: number): { index: number; offset: number } {
    let offset = at;
    let index = 0;
    while (index < this.#parts.length && offset >= this.#parts[index]!.sizes.length) {
      offset -= this.#parts[index]!.sizes.length;
      index++;
    }
    return { index, offset };
  }

  #remove(first: number, offset: number, count: number): void {
    let left = count;
    for (let index = first, from = offset; left > 0; from = 0) {
      const { element: holder, sizes } = this.#parts[index]!;
      const gone = sizes.splice(from, left).length;
      left -= gone;
      if (sizes.length === 0) {
        holder.remove();
        this.#parts.splice(index, 1);
        continue;
      }
      for (const block of [...holder.children].slice(from, from + gone)) block.remove();
      index++;
    }
  }

  #hasRoom(index: number, added: readonly DrawnElement[]): boolean {
    const part = this.#parts[index];
    if (!part) return false;
    const size = [...part.sizes, ...added.map((each) => each.size)].reduce((sum, each) => sum + each, 0);
    return size <= PART_BYTES;
  }

  #split(index: number, offset: number): void {
    const { element: holder, sizes } = this.#parts[index]!;
    if (offset === sizes.length) return;
    const rest = this.#insertPart(index + 1);
    rest.element.append(...[...holder.children].slice(offset));
    rest.sizes.push(...sizes.splice(offset));
  }

  #insertPart(index: number): Part {
    const part: Part = { element: element('div', { class: 'markdown-part' }), sizes: [] };
    this.#root.insertBefore(part.element, this.#parts[index]?.element ?? null);
    this.#parts.splice(index, 0, part);
    return part;
  }
}
