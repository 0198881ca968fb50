import { ensureSyntaxTree, syntaxTree } from '@codemirror/language';
import {
  Annotation,
  EditorSelection,
  Facet,
  StateEffect,
  StateField,
  type EditorState,
  type Extension,
  type SelectionRange,
} from '@codemirror/state';
import { keymap, type EditorView, type KeyBinding } from '@codemirror/view';
import { SELECTION_PARSE_MS } from './limits.ts';

/** A stretch of the document; `from` is never beyond `to`. */
export interface Span {
  readonly from: number;
  readonly to: number;
}

/** For each cursor, in their order, the spans around it from the inside out. */
export type SelectionChains = ReadonlyArray<readonly Span[] | null | undefined>;

export type SelectionRangeProvider = (offsets: readonly number[]) => Promise<SelectionChains | null | undefined>;

/** Who knows better than the grammar how a selection grows: the document's language server. The first one is asked. */
export const selectionRangeProvider = Facet.define<SelectionRangeProvider, SelectionRangeProvider | null>({
  combine: (providers) => providers[0] ?? null,
});

const pushStep = StateEffect.define<EditorSelection>();
const popStep = StateEffect.define();
const smartSelectionStep = Annotation.define<true>();

const noSteps: readonly EditorSelection[] = [];

/** The selections that expanding started from. Any other change of text or selection ends the path. */
const smartSelectionHistory = StateField.define<readonly EditorSelection[]>({
  create: () => noSteps,
  update(steps, transaction) {
    if (transaction.docChanged) return noSteps;
    if (transaction.selection && !transaction.annotation(smartSelectionStep)) return noSteps;
    let next = steps;
    for (const effect of transaction.effects) {
      if (effect.is(pushStep)) next = [...next, effect.value];
      else if (effect.is(popStep)) next = next.slice(0, -1);
    }
    return next;
  },
});

const smartSelectionKeymap: readonly KeyBinding[] = [
  { key: 'Shift-Alt-ArrowRight', mac: 'Ctrl-Shift-Cmd-ArrowRight', run: expandSelection, preventDefault: true },
  { key: 'Shift-Alt-ArrowLeft', mac: 'Ctrl-Shift-Cmd-ArrowLeft', run: shrinkSelection, preventDefault: true },
];

/** Goes before the editor's usual keys, which have another meaning for the same ones. */
export function smartSelectionExtension(): Extension {
  return [smartSelectionHistory, keymap.of(smartSelectionKeymap)];
}

export function smartSelectionSteps(state: EditorState): readonly EditorSelection[] {
  return state.field(smartSelectionHistory, false) ?? noSteps;
}

/** Grows every selection to the next larger word, piece of syntax, line or the whole text. */
export function expandSelection(view: EditorView): boolean {
  const provider = view.state.facet(selectionRangeProvider);
  if (provider) void expandByProvider(view, provider);
  else applyExpansion(view, view.state.selection, null);
  return true;
}

/** Takes the last expansion back. */
export function shrinkSelection(view: EditorView): boolean {
  const selection = smartSelectionSteps(view.state).at(-1);
  if (selection) step(view, selection, popStep.of(null));
  return true;
}

export function applyExpansion(view: EditorView, start: EditorSelection, chains: SelectionChains | null): void {
  const { state } = view;
  const ranges = start.ranges.map((range, index) => {
    const provided = expandRange(range, clampSpans(state, chains?.[index] ?? []));
    return provided === range ? expandRange(range, syntaxSpans(state, range)) : provided;
  });
  const selection = EditorSelection.create(ranges, start.mainIndex);
  if (!selection.eq(start)) step(view, selection, pushStep.of(start));
}

/** The spans around a range that the grammar knows, with its word, its line and the whole text; the smallest first. */
export function syntaxSpans(state: EditorState, range: SelectionRange): Span[] {
  const spans: Span[] = [];
  const word = range.empty ? state.wordAt(range.head) : null;
  if (word) spans.push({ from: word.from, to: word.to });
  const tree =
    ensureSyntaxTree(state, Math.min(state.doc.length, range.to + 1), SELECTION_PARSE_MS) ?? syntaxTree(state);
  let stack = tree.resolveStack(range.from, 1);
  if (range.empty) {
    // A cursor right behind a token means that token.
    const before = tree.resolveStack(range.from, -1);
    if (before.node.from >= stack.node.from && before.node.to <= stack.node.to) stack = before;
  }
  for (let level: typeof stack | null = stack; level; level = level.next) {
    spans.push({ from: level.node.from, to: level.node.to });
  }
  const line = state.doc.lineAt(range.head);
  spans.push({ from: line.from, to: line.to }, { from: 0, to: state.doc.length });
  return spans.sort((left, right) => left.to - left.from - (right.to - right.from));
}

/** The first span that holds the range and more; the range itself when there is none. */
export function expandRange(range: SelectionRange, spans: readonly Span[]): SelectionRange {
  const larger = spans.find(
    ({ from, to }) => from <= range.from && to >= range.to && to - from > range.to - range.from,
  );
  return larger ? EditorSelection.range(larger.from, larger.to) : range;
}

export function clampSpans(state: EditorState, spans: readonly Span[]): Span[] {
  return spans.filter(({ from, to }) => from >= 0 && from <= to && to <= state.doc.length);
}

async function expandByProvider(view: EditorView, provider: SelectionRangeProvider): Promise<void> {
  const { doc, selection } = view.state;
  let chains: SelectionChains | null = null;
  try {
    chains = (await provider(selection.ranges.map((range) => range.head))) ?? null;
  } catch (error) {
    console.warn('[editor] selection ranges unavailable', error);
  }
  if (view.state.doc === doc && view.state.selection.eq(selection)) applyExpansion(view, selection, chains);
}

function step(view: EditorView, selection: EditorSelection, effect: StateEffect<unknown>): void {
  view.dispatch({
    selection,
    effects: effect,
    annotations: smartSelectionStep.of(true),
    userEvent: 'select',
    scrollIntoView: true,
  });
}
