import type { Extension } from '@codemirror/state';
import { EditorView } from '@codemirror/view';

/** Pasted text gets line feeds only. A clipboard without text, as with a picture, leaves what is selected. */
export const pastedText: Extension = [
  EditorView.clipboardInputFilter.of((text) => text.replaceAll(/\r\n?/g, '\n')),
  EditorView.domEventHandlers({
    paste: ({ clipboardData }) =>
      clipboardData !== null && !['text/plain', 'text/uri-list'].some((type) => clipboardData.getData(type)),
  }),
];
