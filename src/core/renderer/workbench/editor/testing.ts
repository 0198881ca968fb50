import { DEFAULT_SETTINGS } from '#core/shared/settings/defaults.ts';
import { onTestFinished } from 'vitest';
import '../../ui/kit/styles.ts';
import type { ChangeRecord, EditorHandle, EditorOptions } from './contract.ts';
import { createEditor } from './create-editor.ts';

/** An editor in the page of a test, with the settings that a person starts with, and its changes so far. */
export function openTestEditor(
  options: Partial<EditorOptions> = {},
): EditorHandle & { readonly changes: readonly ChangeRecord[] } {
  const parent = document.createElement('div');
  parent.style.cssText = 'width: 800px; height: 500px; position: relative';
  document.body.append(parent);
  const changes: ChangeRecord[] = [];
  const editor = createEditor(
    {
      parent,
      doc: '',
      fileName: 'notes.txt',
      largeFile: false,
      settings: DEFAULT_SETTINGS,
      theme: { type: 'dark' },
      onDocChanged: (change) => changes.push(change),
      onCursor: () => undefined,
      ...options,
    },
    { declaredLanguage: () => undefined },
  );
  onTestFinished(() => {
    editor.destroy();
    parent.remove();
  });
  return Object.assign(editor, { changes });
}

/** Types as a person does: one transaction per character, at the cursor. */
export function type({ view }: EditorHandle, text: string): void {
  for (const character of text) {
    view.dispatch(view.state.replaceSelection(character), { userEvent: 'input.type' });
  }
}
