import { language, syntaxTree } from '@codemirror/language';
import { RangeSetBuilder, type Extension, type Range } from '@codemirror/state';
import { Decoration, EditorView, ViewPlugin, type DecorationSet, type ViewUpdate } from '@codemirror/view';
import { isMarkdownFile } from '../base/markdown-file.ts';
import type { EditorContext } from '../contract.ts';
import { BracketDepthIndex, checkpointBefore, scanBrackets } from './bracket-depth.ts';
import { scannedPair, treePair } from './enclosing-pair.ts';
import './guides.css';
import { GUIDE_CLASS, guideImage, visibleLineSpans } from './indent-guides.ts';
import { indentColumns } from './indent-levels.ts';
import {
  BRACKET_IDLE_TIMEOUT_MS,
  BRACKET_PAUSE_MS,
  BRACKET_SLICE_MS,
  MAX_BRACKET_SCAN_UNITS,
  MAX_COLOURS_IN_LINE,
} from './limits.ts';

export interface BracketPairOptions {
  /** Colours brackets by how deep they lie. */
  readonly colors: boolean;
  /** Draws a line along the pair around the cursor. */
  readonly guide: boolean;
}

const LEVELS = 6;
const levelMarks = Array.from({ length: LEVELS }, (_, level) =>
  Decoration.mark({ class: `cm-bracket-level-${level + 1}` }),
);
const unexpectedMark = Decoration.mark({ class: 'cm-bracket-unexpected' });

/** Brackets in prose are punctuation, and a large file has no grammar that would tell its strings. */
export function bracketPairsInCode({ settings, fileName, largeFile }: EditorContext): Extension {
  if (largeFile || fileName === undefined || isMarkdownFile(fileName)) return [];
  return bracketPairs({ colors: settings.bracketPairColorization, guide: settings.guidesBracketPairs });
}

export function bracketPairs(options: BracketPairOptions): Extension {
  return options.colors || options.guide ? bracketPairPlugin.of(options) : [];
}

interface Span {
  readonly from: number;
  readonly to: number;
}

const WORD = /^[\p{L}\p{N}_]*$/u;
const WORD_UNITS = 64;

/** Whether only letters of words came or went, as with nearly every key press. */
function changesWord({ startState, changes }: ViewUpdate): boolean {
  let isWord = true;
  changes.iterChanges((from, to, _newFrom, _newTo, inserted) => {
    isWord &&= to - from <= WORD_UNITS && inserted.length <= WORD_UNITS;
    isWord &&= WORD.test(startState.sliceDoc(from, to)) && WORD.test(inserted.toString());
  });
  return isWord;
}

class BracketPairView {
  marks = Decoration.none;
  guides = Decoration.none;
  readonly #view: EditorView;
  readonly #options: BracketPairOptions;
  readonly #index = new BracketDepthIndex();
  #waiting = 0;
  /** The sets are of an earlier text or view. */
  #stale = true;
  /** Ends when the person has stopped to type a word, whose letters only move the brackets behind them. */
  #pause = 0;
  #drawn: Span;

  constructor(view: EditorView, options: BracketPairOptions) {
    this.#view = view;
    this.#options = options;
    this.#drawn = view.viewport;
    this.#build();
  }

  update(update: ViewUpdate): void {
    const { changes, docChanged, view } = update;
    const drawn = { from: changes.mapPos(this.#drawn.from, -1), to: changes.mapPos(this.#drawn.to, 1) };
    // An edit changes the viewport's numbers, also when the same lines stay in sight.
    const isDrawn =
      !update.viewportChanged || (docChanged && view.viewport.from >= drawn.from && view.viewport.to <= drawn.to);
    this.#drawn = drawn;
    if (this.#index.invalidate(update) || !isDrawn) this.#stale = true;
    if (docChanged) {
      this.marks = this.marks.map(changes);
      this.guides = this.guides.map(changes);
    }
    if (!this.#stale) {
      if (update.selectionSet && this.#options.guide) this.guides = this.#pairGuide();
    } else if (isDrawn && (docChanged ? changesWord(update) : this.#pause > 0)) {
      if (docChanged) this.#waitForPause();
    } else this.#build();
  }

  destroy(): void {
    clearTimeout(this.#pause);
    cancelIdleCallback(this.#waiting);
  }

  #waitForPause(): void {
    clearTimeout(this.#pause);
    this.#pause = window.setTimeout(() => {
      this.#pause = 0;
      if (this.#stale) this.#view.dispatch({});
    }, BRACKET_PAUSE_MS);
  }

  #build(): void {
    const { state, viewport } = this.#view;
    if (!state.facet(language)) {
      this.marks = this.guides = Decoration.none;
      this.#stale = false;
      return;
    }
    // What is read ahead of the grammar would be read again after each of its steps.
    if (syntaxTree(state).length < viewport.from) return;
    if (!this.#index.fill(state, viewport.to, performance.now() + BRACKET_SLICE_MS)) {
      this.#readOn();
      return;
    }
    this.#stale = false;
    this.#drawn = viewport;
    if (this.#options.colors) this.marks = this.#colours();
    if (this.#options.guide) this.guides = this.#pairGuide();
  }

  #readOn(): void {
    this.#waiting ||= requestIdleCallback(
      () => {
        this.#waiting = 0;
        if (!this.#stale) return;
        const { state, viewport } = this.#view;
        // An empty transaction has what was read drawn.
        if (this.#index.fill(state, viewport.to, performance.now() + BRACKET_SLICE_MS)) this.#view.dispatch({});
        else this.#readOn();
      },
      { timeout: BRACKET_IDLE_TIMEOUT_MS },
    );
  }

  #colours(): DecorationSet {
    const { state, visibleRanges } = this.#view;
    // The branches of a shell's "case" end in a closer that nothing opened.
    const marksUnexpected = state.facet(language)?.name !== 'shell';
    const marks: Range<Decoration>[] = [];
    let line = { to: -1, first: 0, count: 0 };
    for (const { from, to } of visibleRanges) {
      const stack = this.#stackAt(from);
      if (stack === null) continue;
      scanBrackets(state, from, to, stack, (position, depth, unexpected) => {
        if (position > line.to) line = { to: state.doc.lineAt(position).to, first: marks.length, count: 0 };
        line.count += 1;
        if (line.count === MAX_COLOURS_IN_LINE) marks.length = line.first;
        if (line.count >= MAX_COLOURS_IN_LINE) return;
        if (!unexpected) marks.push(levelMarks[depth % LEVELS]!.range(position, position + 1));
        else if (marksUnexpected) marks.push(unexpectedMark.range(position, position + 1));
      });
    }
    return Decoration.set(marks);
  }

  /** A line in the pair's colour beside the lines between its brackets. */
  #pairGuide(): DecorationSet {
    const { state, viewport } = this.#view;
    const { doc, tabSize } = state;
    const { head } = state.selection.main;
    // A pair without a node of its own may lie inside one with a node.
    const [byTree, byText] = [treePair(state, head), scannedPair(state, head)];
    const pair = byTree && byText && byText.open > byTree.open ? byText : (byTree ?? byText);
    const stack = pair && pair.open <= viewport.to ? this.#stackAt(pair.open) : null;
    if (!pair || stack === null) return Decoration.none;
    const [opening, closing] = [doc.lineAt(pair.open), doc.lineAt(pair.close)];
    const column = Math.min(indentColumns(opening.text, tabSize), indentColumns(closing.text, tabSize));
    const lastLine = doc.sliceString(closing.from, pair.close).trim() === '' ? closing.number - 1 : closing.number;
    const image = guideImage(`var(--bracket-highlight-${(stack.length % LEVELS) + 1})`);
    const style = `--bracket-guide-image: ${image}; --bracket-guide-position: ${column}ch 0`;
    const guide = Decoration.line({ class: GUIDE_CLASS, attributes: { style } });
    const builder = new RangeSetBuilder<Decoration>();
    for (const [first, last] of visibleLineSpans(this.#view)) {
      for (let line = Math.max(first, opening.number + 1); line <= Math.min(last, lastLine); line++) {
        const { from } = doc.line(line);
        builder.add(from, from, guide);
      }
    }
    return builder.finish();
  }

  #stackAt(position: number): string | null {
    const { state } = this.#view;
    if (position - checkpointBefore(state, position) > MAX_BRACKET_SCAN_UNITS) return null;
    return this.#index.stackAt(state, position);
  }
}

const bracketPairPlugin = ViewPlugin.fromClass<BracketPairView, BracketPairOptions>(BracketPairView, {
  provide: (plugin) => [
    EditorView.decorations.of((view) => view.plugin(plugin)?.marks ?? Decoration.none),
    EditorView.decorations.of((view) => view.plugin(plugin)?.guides ?? Decoration.none),
  ],
});
