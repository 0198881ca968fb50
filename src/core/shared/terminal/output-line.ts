import { cellWidth, ZERO_WIDTH_JOINER } from './cell-width.ts';

/** The second cell of a wide character. */
const RIGHT_HALF = null;

/**
 * The line that a program is writing: its cells and the cursor's column. Most lines are narrow text
 * written from left to right; those stay one text and are cut into cells only when the cursor moves
 * back into them.
 */
export class OutputLine {
  readonly #maxCells: number;
  #text = '';
  #cells: (string | typeof RIGHT_HALF)[] | null = null;
  #column = 0;
  #joinNext = false;
  #dropped = 0;

  constructor(maxCells: number) {
    this.#maxCells = maxCells;
  }

  /** UTF-16 units that lay beyond the last cell. */
  get dropped(): number {
    return this.#dropped;
  }

  get column(): number {
    return this.#column;
  }

  moveTo(column: number): void {
    this.#column = Math.max(0, column);
  }

  /** Writes characters of one UTF-16 unit and one column each. */
  writeNarrow(text: string): void {
    if (this.#staysText()) this.#append(text);
    else for (const glyph of text) this.writeGlyph(glyph);
  }

  writeGlyph(glyph: string): void {
    const width = cellWidth(glyph);
    if (width === 1 && glyph.length === 1 && this.#staysText()) {
      this.#append(glyph);
      return;
    }
    const cells = this.#asCells();
    if (width === 0 || this.#joinNext) {
      this.#joinNext = glyph === ZERO_WIDTH_JOINER;
      let cell = Math.min(this.#column, cells.length) - 1;
      while (cell >= 0 && cells[cell] === RIGHT_HALF) cell -= 1;
      if (cell >= 0) cells[cell] += glyph;
      return;
    }
    if (this.#column + width > this.#maxCells) {
      this.#dropped += glyph.length;
      this.#column = Math.max(this.#column, Math.min(this.#column + width, this.#maxCells));
      return;
    }
    while (cells.length < this.#column) cells.push(' ');
    cells[this.#column] = glyph;
    if (width === 2) cells[this.#column + 1] = RIGHT_HALF;
    this.#column += width;
  }

  /** Erases from the cursor to the end (0), from the beginning to the cursor (1), or everything (2). */
  erase(mode: number): void {
    const cells = this.#asCells();
    if (mode === 0) cells.length = Math.min(cells.length, this.#column);
    else if (mode === 1) cells.fill(' ', 0, this.#column + 1);
    else if (mode === 2) cells.length = 0;
  }

  render(): string {
    return (this.#cells ? this.#cells.join('') : this.#text).trimEnd();
  }

  /** Begins the next line. */
  clear(): void {
    this.#text = '';
    this.#cells = null;
    this.#column = 0;
    this.#joinNext = false;
  }

  #staysText(): boolean {
    return !this.#cells && !this.#joinNext && this.#column >= this.#text.length;
  }

  #append(text: string): void {
    const fitting = text.slice(0, Math.max(0, this.#maxCells - this.#column));
    if (fitting !== '') this.#text = this.#text.padEnd(this.#column) + fitting;
    this.#column += fitting.length;
    this.#dropped += text.length - fitting.length;
  }

  #asCells(): (string | typeof RIGHT_HALF)[] {
    this.#cells ??= Array.from(this.#text);
    return this.#cells;
  }
}
