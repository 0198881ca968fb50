import { HEAD_BYTES, PIECE, writeHead } from '../wire/frames.ts';
import type { Piece, TextCollector, TextStore } from '../wire/link.ts';
import { PIECE_BYTES } from '../wire/limits.ts';
import type { PageTexts } from './page-texts.ts';

/** Stands, in the bridge's world, for a long text that lies in the page's own. */
export class PageText {
  readonly number: number;

  constructor(number: number) {
    this.number = number;
  }
}

/** Sends and collects the page's long texts slice by slice, without a whole one ever being here. */
export class LongTexts implements TextStore {
  readonly #page: PageTexts;
  readonly #node: CharacterData;
  readonly #dropped: FinalizationRegistry<number>;

  /** The node holds one slice at a time on its way between the worlds. */
  constructor(page: PageTexts, node: CharacterData) {
    this.#page = page;
    this.#node = node;
    this.#dropped = new FinalizationRegistry((number) => page.drop(number));
  }

  known(number: number): PageText {
    const text = new PageText(number);
    this.#dropped.register(text, number);
    return text;
  }

  isText(value: unknown): boolean {
    return value instanceof PageText;
  }

  whole = (text: unknown): string => [...this.#slices(text as PageText)].join('');

  *pieces(text: unknown, number: number): Generator<Piece, void> {
    const encoder = new TextEncoder();
    const frame = new Uint8Array(HEAD_BYTES + PIECE_BYTES);
    const room = frame.subarray(HEAD_BYTES);
    writeHead(frame, PIECE, number);
    for (const slice of this.#slices(text as PageText)) {
      for (let at = 0; at < slice.length;) {
        const { read, written } = encoder.encodeInto(at === 0 ? slice : slice.slice(at), room);
        yield { bytes: frame.subarray(0, HEAD_BYTES + written), announcement: null };
        at += read;
      }
    }
  }

  collect(): TextCollector {
    const text = this.known(this.#page.begin());
    return {
      add: (piece) => {
        this.#node.data = piece as string;
        this.#page.add(text.number);
      },
      finish: () => text,
    };
  }

  *#slices(text: PageText): Generator<string, void> {
    for (let from = 0; ;) {
      this.#page.show(text.number, from);
      const slice = this.#node.data;
      if (slice === '') return;
      yield slice;
      from += slice.length;
    }
  }
}
