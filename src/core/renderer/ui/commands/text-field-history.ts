/**
 * Takes one step in the page's own history of the text field that has the focus. Answers false when no field has it:
 * the fields inside a code editor belong to that editor.
 */
export function stepTextField(step: 'undo' | 'redo'): boolean {
  const field = document.activeElement;
  if (!field?.matches('input, textarea') || field.closest('.cm-editor')) return false;
  document.execCommand(step);
  return true;
}
