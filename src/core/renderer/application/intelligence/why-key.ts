import type { Extension } from '@codemirror/state';
import { keymap } from '@codemirror/view';

/** Asks why the code at the cursor is as it is. The line counts from one. */
export function whyKey(ask: (line: number) => void): Extension {
  return keymap.of([
    {
      key: 'Alt-Shift-F1',
      run({ state }) {
        ask(state.doc.lineAt(state.selection.main.head).number);
        return true;
      },
    },
  ]);
}
