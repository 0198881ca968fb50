import type { Completion } from '@codemirror/autocomplete';
import type { EditorView } from '@codemirror/view';
import { insertMaskedSnippet } from '../../base/text/insert-snippet.ts';

/**
 * The editor's snippets can't hold a brace or a line break in a field's text, and read `#{x}` as a field. So these travel
 * as code points that Unicode keeps for such inner use, and get their own shape back on insertion.
 */
const STAND_INS: Readonly<Record<string, string>> = { '{': '\ufdd0', '}': '\ufdd1', '\n': '\ufdd2' };
const ORIGINALS = Object.fromEntries(Object.entries(STAND_INS).map(([original, standIn]) => [standIn, original]));
const STAND_IN = /[\ufdd0-\ufdd2]/g;

/** Placeholders within placeholders are read this deep; what is deeper stays text. */
const MAX_DEPTH = 32;

const ESCAPE = /\\([$}\\])/y;
const TAB_STOP = /\$(?:(\d+)|\{(\d+)\})/y;
const CHOICE = /\$\{(\d+)\|((?:\\.|[^\\,|])*)(?:,(?:\\.|[^\\,|])*)*\|\}/y;
const TRANSFORM = /\$\{(?:(\d+)|[A-Za-z_]\w*)\/(?:\\.|[^\\/])*\/(?:\\.|\$\{[^}]*\}|[^\\/])*?\/[a-z]*\}/y;
const OPENING = /\$\{(?:(\d+):|[A-Za-z_]\w*(?::|(?=\})))/y;

type Piece = string | { readonly stop: number; readonly text: string };

class SnippetReader {
  readonly #source: string;
  #at = 0;

  constructor(source: string) {
    this.#source = source;
  }

  /** Reads to the end, or inside a placeholder to its closing brace. */
  pieces(depth = 0): Piece[] {
    const pieces: Piece[] = [];
    while (this.#at < this.#source.length && !(depth > 0 && this.#source[this.#at] === '}')) {
      pieces.push(...this.#next(depth));
    }
    return pieces;
  }

  #next(depth: number): Piece[] {
    let found: RegExpExecArray | null;
    if ((found = this.#take(ESCAPE))) return [found[1]!];
    if ((found = this.#take(TAB_STOP))) return [{ stop: Number(found[1] ?? found[2]), text: '' }];
    if ((found = this.#take(CHOICE)))
      return [{ stop: Number(found[1]), text: found[2]!.replaceAll(/\\([$}\\,|])/g, '$1') }];
    if ((found = this.#take(TRANSFORM))) return found[1] === undefined ? [] : [{ stop: Number(found[1]), text: '' }];
    if (depth >= MAX_DEPTH || !(found = this.#take(OPENING))) return [this.#source[this.#at++]!];
    const inner = this.pieces(depth + 1);
    if (this.#at >= this.#source.length) return [found[0], ...inner];
    this.#at += 1;
    // A variable gives way to its default; the editor has no fields within fields.
    if (found[1] === undefined) return inner;
    return [
      { stop: Number(found[1]), text: inner.map((each) => (typeof each === 'string' ? each : each.text)).join('') },
    ];
  }

  #take(pattern: RegExp): RegExpExecArray | null {
    pattern.lastIndex = this.#at;
    const found = pattern.exec(this.#source);
    if (found) this.#at = pattern.lastIndex;
    return found;
  }
}

/** A server's snippet in the editor's syntax, for `insertSnippet` alone. The final cursor becomes the last field. */
export function toEditorSnippet(template: string): string {
  const pieces = new SnippetReader(template).pieces();
  const fields = pieces.filter((piece) => typeof piece !== 'string');
  const final = fields.reduce((highest, { stop }) => Math.max(highest, stop), 0) + 1;
  const defaults = new Map(
    fields.toReversed().flatMap(({ stop, text }) => (text === '' ? [] : [[stop, text] as const])),
  );
  const written = pieces.map((piece) => {
    if (typeof piece === 'string') return piece.replaceAll(/[{}]/g, (brace) => STAND_INS[brace]!);
    const text = (piece.text || defaults.get(piece.stop))?.replaceAll(/[{}\n]/g, (each) => STAND_INS[each]!);
    return `\${${piece.stop || final}${text ? `:${text}` : ''}}`;
  });
  return written.join('');
}

/** Puts a server's snippet in the place of a span, with its first field selected. */
export function insertSnippet(view: EditorView, template: string, picked: Completion, from: number, to: number): void {
  const unmask = (text: string): string => text.replaceAll(STAND_IN, (each) => ORIGINALS[each]!);
  insertMaskedSnippet(view, toEditorSnippet(template), unmask, picked, from, to);
}
