import { programLines } from '../texts.ts';
import { editorWith } from './scrolling.ts';

/** Lays the bare editor component over the page, with its cursor in the middle of so many lines. */
function showBareEditor(lines: number): void {
  const editor = editorWith(programLines(lines));
  editor.dom.classList.add('bench-bare-editor');
  editor.dom.style.cssText = 'position: fixed; inset: 0; z-index: 1000; background: white';
  document.body.append(editor.dom);
  const middle = editor.state.doc.line(lines >> 1).to;
  editor.dispatch({ selection: { anchor: middle }, scrollIntoView: true });
  editor.focus();
  Object.assign(window, {
    hideBareEditor() {
      editor.destroy();
    },
  });
}

Object.assign(window, { showBareEditor });
