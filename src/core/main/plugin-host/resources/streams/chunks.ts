export interface TextPage {
  /** Its byte position in the stream. */
  readonly start: number;
  readonly text: string;
  readonly bytes: number;
}

/** So many slots are consumed before the queue is worth compacting. */
const COMPACT_AFTER = 1024;

/** Cuts a text into pages, none of which splits a character. */
export function pagesOf(text: string, start: number, chunkBytes: number): TextPage[] {
  const bytes = Buffer.byteLength(text);
  if (bytes <= chunkBytes) return [{ start, text, bytes }];
  const encoded = Buffer.from(text);
  const pages: TextPage[] = [];
  for (let from = 0; from < bytes;) {
    let to = Math.min(from + chunkBytes, bytes);
    while (to > from && ((encoded[to] ?? 0) & 0xc0) === 0x80) to -= 1;
    if (to === from) throw new RangeError('Text stream page must fit one UTF-8 character');
    pages.push({ start: start + from, text: encoded.toString('utf8', from, to), bytes: to - from });
    from = to;
  }
  return pages;
}

/** The pages that a stream still holds, each starting where the one before ends. */
export class PluginTextStreamChunks {
  #pages: (TextPage | undefined)[] = [];
  #head = 0;

  get length(): number {
    return this.#pages.length - this.#head;
  }

  get first(): TextPage | undefined {
    return this.#pages[this.#head];
  }

  push(pages: readonly TextPage[]): void {
    for (const page of pages) this.#pages.push(page);
  }

  shift(): TextPage | undefined {
    const page = this.first;
    this.#pages[this.#head] = undefined;
    this.#head += 1;
    if (this.length <= 0) this.clear();
    else if (this.#head >= COMPACT_AFTER && this.#head * 2 >= this.#pages.length) {
      this.#pages = this.#pages.slice(this.#head);
      this.#head = 0;
    }
    return page;
  }

  /** From the first page that ends beyond the cursor. */
  *after(cursor: number): Generator<TextPage, void> {
    let low = this.#head;
    for (let high = this.#pages.length; low < high;) {
      const middle = (low + high) >>> 1;
      const { start, bytes } = this.#pages[middle] as TextPage;
      if (start + bytes > cursor) high = middle;
      else low = middle + 1;
    }
    for (; low < this.#pages.length; low += 1) yield this.#pages[low] as TextPage;
  }

  text(): string {
    return Array.from(this.after(0), (page) => page.text).join('');
  }

  clear(): void {
    this.#pages = [];
    this.#head = 0;
  }
}
