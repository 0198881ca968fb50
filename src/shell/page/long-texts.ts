import type { TextCollector, TextStore } from '../wire/link.ts';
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
  readonly #dropped: FinalizationRegistry<number>;

  constructor(page: PageTexts) {
    this.#page = page;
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

  *pieces(text: unknown): Generator<Uint8Array, void> {
    const encoder = new TextEncoder();
    const buffer = new Uint8Array(PIECE_BYTES);
    for (const slice of this.#slices(text as PageText)) {
      for (let at = 0; at < slice.length;) {
        const { read, written } = encoder.encodeInto(at === 0 ? slice : slice.slice(at), buffer);
        yield buffer.subarray(0, written);
        at += read;
      }
    }
  }

  collect(): TextCollector {
    const text = this.known(this.#page.begin());
    const decoder = new TextDecoder('utf-8', { ignoreBOM: true });
    return {
      add: (piece) => this.#page.add(text.number, decoder.decode(piece, { stream: true })),
      finish: () => text,
    };
  }

  *#slices(text: PageText): Generator<string, void> {
    let from = 0;
    for (let slice = this.#page.slice(text.number, from); slice !== ''; slice = this.#page.slice(text.number, from)) {
      yield slice;
      from += slice.length;
    }
  }
}
