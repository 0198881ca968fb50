import { redo, toggleBlockComment, toggleComment, undo } from '@codemirror/commands';
import type { EditorView } from '@codemirror/view';
import { openFind, openReplace } from './search/search-extension.ts';
import { expandSelection, shrinkSelection } from './selection/smart-selection.ts';

/** Runs a callback with the active editor's view, if there is one. */
export type WithEditorView = (run: (view: EditorView) => void) => void;

type EditorCommand = (view: EditorView) => boolean;

const commands = {
  undo,
  redo,
  find: openFind,
  replace: openReplace,
  // Some languages, such as CSS, have no comments but those in blocks.
  'toggle-line-comment': toggleComment,
  'toggle-block-comment': toggleBlockComment,
  'expand-selection': expandSelection,
  'shrink-selection': shrinkSelection,
} as const satisfies Readonly<Record<string, EditorCommand>>;

/** The workbench commands that the active editor answers, by their ids, for the command router. */
export function editorCommandRoutes(withView: WithEditorView): Record<keyof typeof commands, () => void> {
  return routeCommands(commands, withView);
}

/** Turns commands on an editor into functions without arguments that act on the active one. */
export function routeCommands<Id extends string>(
  table: Readonly<Record<Id, EditorCommand>>,
  withView: WithEditorView,
): Record<Id, () => void> {
  const routes = Object.entries<EditorCommand>(table).map(([id, command]) => [
    id,
    () => withView((view) => void command(view)),
  ]);
  return Object.fromEntries(routes) as Record<Id, () => void>;
}
