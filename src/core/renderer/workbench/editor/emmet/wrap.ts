import { EditorSelection, type EditorState } from '@codemirror/state';
import type { EditorView } from '@codemirror/view';
import { insertSnippet } from '../base/text/insert-snippet.ts';
import type { Span } from '../selection/smart-selection.ts';
import { expandEmmet, loadEmmet } from './expander.ts';
import { emmetDocument } from './profile.ts';
import { enclosingPairs } from './tag-pairs.ts';

export type WrapOutcome = 'wrapped' | 'cancelled' | 'stale' | 'invalid' | 'unavailable';

/** One for all editors of the window. */
let lastWrapAbbreviation = 'div';

/** Puts the tags of an abbreviation around the selection, or else around the element or the line at the cursor. */
export async function wrapWithAbbreviation(
  view: EditorView,
  ask: (initial: string) => Promise<string | null>,
): Promise<WrapOutcome> {
  const { state } = view;
  const profile = state.facet(emmetDocument);
  if (profile?.type !== 'markup' || state.readOnly) return 'unavailable';
  const target = wrapTarget(state);
  const abbreviation = (await ask(lastWrapAbbreviation))?.trim();
  if (!abbreviation) return 'cancelled';
  lastWrapAbbreviation = abbreviation;
  try {
    await loadEmmet();
  } catch (error) {
    console.error('[editor] Emmet unavailable', error);
    return 'unavailable';
  }
  if (view.state.doc !== state.doc) return 'stale';
  const expansion = expandEmmet(abbreviation, profile, wrapText(state, target));
  if (!expansion) return 'invalid';
  // A snippet also takes the place of a selection that begins where its stretch ends.
  view.dispatch({ selection: EditorSelection.cursor(target.to) });
  insertSnippet(view, expansion.template, null, target.from, target.to);
  view.focus();
  return 'wrapped';
}

function wrapTarget(state: EditorState): Span {
  const { main } = state.selection;
  if (!main.empty) return trimmed(state, main) ?? main;
  const [pair] = enclosingPairs(state, main.head, main.head);
  return pair?.outer ?? trimmed(state, state.doc.lineAt(main.head)) ?? main;
}

/** A stretch without the white space at its ends; null when that is all. */
function trimmed(state: EditorState, { from, to }: Span): Span | null {
  const text = state.sliceDoc(from, to);
  const start = text.search(/\S/);
  return start < 0 ? null : { from: from + start, to: from + text.trimEnd().length };
}

/** The first line has lost its indentation with the target's trimming; the others lose what they share. */
function wrapText(state: EditorState, { from, to }: Span): string | string[] {
  const [first = '', ...rest] = state.sliceDoc(from, to).split('\n');
  if (rest.length === 0) return first;
  const shared = rest
    .map((line) => line.search(/\S/))
    .reduce((least, indent) => (indent < 0 ? least : Math.min(least, indent)), Number.POSITIVE_INFINITY);
  return [first, ...rest.map((line) => (line.trim() === '' ? '' : line.slice(shared)))];
}
