/*
 * Puts search into an editor: `holdPatterns`, the search component with the workbench's own panel,
 * and its keys without the one for going to a line. The two open functions need a view that has
 * this extension; what they start is carried on by the panel.
 */
import { gotoLine, openSearchPanel, search, searchKeymap } from '@codemirror/search';
import type { Extension } from '@codemirror/state';
import { EditorView, keymap } from '@codemirror/view';
import type { CreateWorker } from '../jobs/worker-job.ts';
import { holdPatterns } from './held-patterns.ts';
import { MATCH_MARGIN_PX } from './limits.ts';
import { openReplacement, VornSearchPanel } from './search-panel.ts';

/** Search in the text, with the workbench's panel. Going to a line is the palette's. */
export function searchExtension(
  createTrialWorker: CreateWorker = () => new Worker('workers/pattern-trial.js', { type: 'module' }),
): Extension {
  return [
    holdPatterns,
    search({
      top: true,
      literal: true,
      createPanel: (view) => new VornSearchPanel(view, createTrialWorker),
      scrollToMatch: (range) => EditorView.scrollIntoView(range, { yMargin: MATCH_MARGIN_PX }),
    }),
    keymap.of(searchKeymap.filter((binding) => binding.run !== gotoLine)),
  ];
}

export function openFind(view: EditorView): boolean {
  return openSearchPanel(view);
}

export function openReplace(view: EditorView): boolean {
  openSearchPanel(view);
  // Sent second because the panel learns of this effect in its `update`, so it must be open by
  // then.
  if (!view.state.readOnly) view.dispatch({ effects: openReplacement.of(null) });
  return true;
}
