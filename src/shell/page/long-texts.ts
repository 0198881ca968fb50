import { HEAD_BYTES, PIECE, writeHead } from '../wire/frames.ts';
import type { Batch, TextCollector, TextStore } from '../wire/link.ts';
import { PIECE_BYTES } from '../wire/limits.ts';
import { APPEND, type PageTexts, SHOW_NEXT } from './page-texts.ts';

/** Stands, in the bridge's world, for a long text that lies in the page's own. */
export class PageText {
  readonly number: number;
  /** The page gets the pieces in which the text came, not a string. */
  isInPieces = false;

  constructor(number: number) {
    this.number = number;
  }
}

/** Sends and collects the page's long texts slice by slice, without a whole one ever being here. */
export class LongTexts implements TextStore {
  readonly #page: PageTexts;
  readonly #node: CharacterData;
  readonly #dropped: FinalizationRegistry<number>;
  readonly #append = new Event(APPEND);
  readonly #showNext = new Event(SHOW_NEXT);
  /** The one reader or collector that the node's events serve at the moment. */
  #served: object | null = null;

  /** The node holds one slice at a time on its way between the worlds. */
  constructor(page: PageTexts, node: CharacterData) {
    this.#page = page;
    this.#node = node;
    this.#dropped = new FinalizationRegistry((number) => page.drop(number));
  }

  known(number: number): PageText {
    const text = new PageText(number);
    this.#dropped.register(text, number, text);
    return text;
  }

  /** The number by which the page's own world gives the text, or its pieces, to the page. */
  numberOf(value: unknown): number | null {
    if (!(value instanceof PageText)) return null;
    return value.isInPieces ? -value.number : value.number;
  }

  leaveInPieces(texts: readonly unknown[]): void {
    for (const text of texts as readonly PageText[]) text.isInPieces = true;
  }

  /** Drops texts of which nothing is wanted any more, rather than when the browser next collects garbage. */
  release(texts: readonly unknown[]): void {
    for (const text of texts as readonly PageText[]) {
      this.#dropped.unregister(text);
      this.#page.drop(text.number);
    }
  }

  isText(value: unknown): boolean {
    return value instanceof PageText;
  }

  whole = (text: unknown): string => [...this.#slices(text as PageText)].join('');

  *pieces(text: unknown, number: number): Generator<Batch, void> {
    const encoder = new TextEncoder();
    const frame = new Uint8Array(HEAD_BYTES + PIECE_BYTES);
    const room = frame.subarray(HEAD_BYTES);
    writeHead(frame, PIECE, number);
    for (const slice of this.#slices(text as PageText)) {
      for (let at = 0; at < slice.length;) {
        const { read, written } = encoder.encodeInto(at === 0 ? slice : slice.slice(at), room);
        yield { pieces: [frame.subarray(0, HEAD_BYTES + written)], announcement: null };
        at += read;
      }
    }
  }

  collect(): TextCollector {
    const text = this.known(this.#page.begin());
    const collector: TextCollector = {
      add: (piece) => {
        this.#node.data = piece as string;
        this.#serve(collector, text, 0);
        this.#node.dispatchEvent(this.#append);
      },
      finish: () => text,
    };
    return collector;
  }

  *#slices(text: PageText): Generator<string, void> {
    const reader = {};
    for (let from = 0; ;) {
      this.#serve(reader, text, from);
      this.#node.dispatchEvent(this.#showNext);
      const slice = this.#node.data;
      if (slice === '') return;
      yield slice;
      from += slice.length;
    }
  }

  #serve(who: object, text: PageText, from: number): void {
    if (this.#served === who) return;
    this.#page.turnTo(text.number, from);
    this.#served = who;
  }
}
