interface HistoryRoutes {
  readonly undo: () => void;
  readonly redo: () => void;
}

/** Has undo and redo act on the text field that has the focus, and only without one as the routes say. */
export function withTextFieldHistory<Routes extends HistoryRoutes>(routes: Routes): Routes {
  return {
    ...routes,
    undo: () => (stepTextField('undo') ? undefined : routes.undo()),
    redo: () => (stepTextField('redo') ? undefined : routes.redo()),
  };
}

/** One step in the page's own history of a field. The fields inside a code editor belong to that editor. */
function stepTextField(step: 'undo' | 'redo'): boolean {
  const field = document.activeElement;
  if (!field?.matches('input, textarea') || field.closest('.cm-editor')) return false;
  document.execCommand(step);
  return true;
}
