/*
 * Folds code in bulk, by depth, by kind or all at once, and offers these commands to the keymap
 * and the command router. A command gathers ranges from the language server's field or from the
 * text, then sends them to the editor as fold effects in one transaction. Where the text decides,
 * the document is parsed further first, because grammar folds come from the syntax tree. The folds
 * made here return false when no range is left.
 */
import { foldable, foldEffect, forceParsing, syntaxTree, unfoldAll } from '@codemirror/language';
import type { EditorState } from '@codemirror/state';
import type { EditorView, KeyBinding } from '@codemirror/view';
import { routeCommands, type WithEditorView } from '../commands.ts';
import { PARSE_BUDGET_MS } from './limits.ts';
import { isRegionStart, regionRangeAt } from './region-markers.ts';
import { byPosition, lspFoldRangesField, type FoldRange } from './server-ranges.ts';

interface Span {
  readonly from: number;
  readonly to: number;
}

const LEVELS = [1, 2, 3, 4, 5, 6, 7] as const;
type FoldLevelCommand = `fold-level-${(typeof LEVELS)[number]}`;

/**
 * Object.fromEntries yields plain string keys, so the cast restores the ids fold-level-1 to
 * fold-level-7.
 */
const levelCommands = Object.fromEntries(
  LEVELS.map((level) => [`fold-level-${level}`, (view: EditorView) => foldLevel(view, level)]),
) as Record<FoldLevelCommand, (view: EditorView) => boolean>;

const commands = {
  'fold-all': foldAll,
  'unfold-all': unfoldAll,
  ...levelCommands,
  'fold-all-comments': (view: EditorView) => foldKind(view, 'comment'),
  'fold-all-imports': (view: EditorView) => foldKind(view, 'imports'),
  'fold-all-regions': (view: EditorView) => foldKind(view, 'region'),
};

export const foldingKeys: readonly KeyBinding[] = [
  { key: 'Mod-k Mod-0', run: commands['fold-all'] },
  { key: 'Mod-k Mod-j', run: commands['unfold-all'] },
  ...LEVELS.map((level) => ({ key: `Mod-k Mod-${level}`, run: commands[`fold-level-${level}`] })),
  { key: 'Mod-k Mod-/', run: commands['fold-all-comments'] },
  { key: 'Mod-k Mod-8', run: commands['fold-all-regions'] },
];

export type FoldingCommandId = keyof typeof commands;

/** The folding commands by their ids, for the command router. `onIdle` hears of one that found nothing to do. */
export function foldingCommandRoutes(
  withView: WithEditorView,
  onIdle: (id: FoldingCommandId) => void,
): Record<FoldingCommandId, () => void> {
  return routeCommands(commands, withView, onIdle);
}

/** Folds everything, also around the cursor. */
export function foldAll(view: EditorView): boolean {
  parseAll(view);
  // Goes straight to dispatchFolds, past the cursor filter in foldRanges. Server ranges still
  // count, since foldable asks the registered fold services.
  return dispatchFolds(view, lineFolds(view.state));
}

/** Folds what lies at a depth of nesting; 1 is the outermost. The range around the cursor stays open. */
export function foldLevel(view: EditorView, level: number): boolean {
  parseAll(view);
  const atLevel: FoldRange[] = [];
  const open: FoldRange[] = [];
  for (const range of foldCandidates(view.state)) {
    while (open.length > 0 && !contains(open.at(-1)!, range)) open.pop();
    open.push(range);
    if (open.length === level) atLevel.push(range);
  }
  return foldRanges(view, atLevel);
}

/** Folds all comments, imports or regions: as the language server tells them, else as the text does. */
export function foldKind(view: EditorView, kind: 'comment' | 'imports' | 'region'): boolean {
  const ranges = (view.state.field(lspFoldRangesField, false) ?? []).filter((range) => range.kind === kind);
  // Imports have no fallback in the text: without server ranges the result is false.
  if (ranges.length > 0 || kind === 'imports') return foldRanges(view, ranges);
  parseAll(view);
  return foldRanges(view, kind === 'comment' ? syntacticComments(view.state) : regions(view.state));
}

function foldRanges(view: EditorView, ranges: readonly Span[]): boolean {
  const { head } = view.state.selection.main;
  return dispatchFolds(
    view,
    ranges.filter(({ from, to }) => to > from && !(head > from && head <= to)),
  );
}

function dispatchFolds(view: EditorView, ranges: readonly Span[]): boolean {
  if (ranges.length === 0) return false;
  view.dispatch({ effects: ranges.map(({ from, to }) => foldEffect.of({ from, to })) });
  return true;
}

/** Grammars are read as far as the view needs; folding everything needs the rest. */
function parseAll(view: EditorView): void {
  // The time budget may end the parse early; folds then rest on the tree as far as it got.
  forceParsing(view, view.state.doc.length, PARSE_BUDGET_MS);
}

function foldCandidates(state: EditorState): readonly FoldRange[] {
  const ranges = state.field(lspFoldRangesField, false);
  return ranges?.length ? ranges : lineFolds(state).sort(byPosition);
}

function lineFolds(state: EditorState): FoldRange[] {
  const folds: FoldRange[] = [];
  let start = 0;
  for (const text of state.doc.iterLines()) {
    const end = start + text.length;
    const range = foldable(state, start, end);
    if (range && range.to > range.from) folds.push({ ...range, kind: isRegionStart(text) ? 'region' : null });
    // The lines come without their breaks, so 1 is added: after "ab" at 0 the next line starts at
    // 3.
    start = end + 1;
  }
  return folds;
}

function regions(state: EditorState): Span[] {
  const found: Span[] = [];
  let start = 0;
  for (const text of state.doc.iterLines()) {
    const range = regionRangeAt(state, start);
    if (range) found.push(range);
    start += text.length + 1;
  }
  return found;
}

function syntacticComments(state: EditorState): Span[] {
  const found: Span[] = [];
  syntaxTree(state).iterate({
    enter({ type, from, to }) {
      if (!/comment/i.test(type.name)) return true;
      const line = state.doc.lineAt(from);
      // The first line stays visible, and a comment that ends on it gives no fold.
      if (to > line.to) found.push({ from: line.to, to });
      // Keeps the walk out of the comment's children, which could otherwise add ranges inside it.
      return false;
    },
  });
  return found;
}

function contains(outer: Span, inner: Span): boolean {
  return inner.from >= outer.from && inner.to <= outer.to;
}
