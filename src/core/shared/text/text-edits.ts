/** A place in a text: line and column from zero, the column in UTF-16 units. */
export interface TextPosition {
  readonly line: number;
  readonly character: number;
}

/** One replacement in a text, in the form of the language server protocol. */
export interface TextEdit {
  readonly range: { readonly start: TextPosition; readonly end: TextPosition };
  readonly newText: string;
}

/** The replacements in one file; none of them overlap. */
export interface FileTextEdits {
  readonly filePath: string;
  readonly edits: readonly TextEdit[];
}

/** Finds the places of ascending offsets in a text without starting over for each. */
export class PositionReader {
  readonly #text: string;
  #line = 0;
  #lineStart = 0;
  #lineEnd: number;

  constructor(text: string) {
    this.#text = text;
    this.#lineEnd = this.#endOfLine();
  }

  /** The place of an offset that is not before the last one asked for. */
  at(offset: number): TextPosition {
    while (this.#lineEnd < offset) {
      this.#line++;
      this.#lineStart = this.#lineEnd + 1;
      this.#lineEnd = this.#endOfLine();
    }
    return { line: this.#line, character: offset - this.#lineStart };
  }

  #endOfLine(): number {
    const feed = this.#text.indexOf('\n', this.#lineStart);
    return feed < 0 ? this.#text.length : feed;
  }
}
