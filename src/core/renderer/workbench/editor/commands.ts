import { redo, toggleBlockComment, toggleComment, undo } from '@codemirror/commands';
import { selectNextOccurrence, selectSelectionMatches } from '@codemirror/search';
import type { EditorView } from '@codemirror/view';
import { openFind, openReplace } from './search/search-extension.ts';
import { expandSelection, shrinkSelection, smartSelectionSteps } from './selection/smart-selection.ts';

/** Runs a callback with the active editor's view, if there is one. */
export type WithEditorView = (run: (view: EditorView) => void) => void;

/** Answers whether there was anything to do. */
type EditorCommand = (view: EditorView) => boolean;

const commands = {
  undo,
  redo,
  find: openFind,
  replace: openReplace,
  // Some languages, such as CSS, have no comments but those in blocks.
  'toggle-line-comment': toggleComment,
  'toggle-block-comment': toggleBlockComment,
  // Without another occurrence the selection says so.
  'select-next-occurrence': (view) => selectNextOccurrence(view) || true,
  'select-all-occurrences': (view) => selectSelectionMatches(view) || true,
  'expand-selection': expandSelection,
  'shrink-selection': (view) => smartSelectionSteps(view.state).length > 0 && shrinkSelection(view),
} as const satisfies Readonly<Record<string, EditorCommand>>;
export type EditorCommandId = keyof typeof commands;

/** The workbench commands that the active editor answers, by their ids, for the command router. */
export function editorCommandRoutes(
  withView: WithEditorView,
  onIdle: (id: EditorCommandId) => void,
): Record<EditorCommandId, () => void> {
  return routeCommands(commands, withView, onIdle);
}

/**
 * Turns commands on an editor into functions without arguments that act on the active one. `onIdle` hears of a command
 * that found nothing to do.
 */
export function routeCommands<Id extends string>(
  table: Readonly<Record<Id, EditorCommand>>,
  withView: WithEditorView,
  onIdle?: (id: Id) => void,
): Record<Id, () => void> {
  const routes = Object.entries<EditorCommand>(table).map(([id, command]) => [
    id,
    () =>
      withView((view) => {
        if (!command(view)) onIdle?.(id as Id);
      }),
  ]);
  return Object.fromEntries(routes) as Record<Id, () => void>;
}
