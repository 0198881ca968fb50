import { defaultKeymap, history, historyKeymap } from '@codemirror/commands';
import { defaultHighlightStyle, forceParsing, LanguageDescription, syntaxHighlighting } from '@codemirror/language';
import { languages } from '@codemirror/language-data';
import { EditorState } from '@codemirror/state';
import { drawSelection, EditorView, highlightSpecialChars, keymap, lineNumbers } from '@codemirror/view';
import { programLines } from '../support/texts.ts';

/** Lies over the editor of the application, as large as that one, and is out of the layout between its turns. */
let editor: EditorView | undefined;

/**
 * Makes the bare editor component: what its own guide starts with, the language of the file and line numbers. Its
 * cursor stands in the middle of so many lines.
 */
async function makeBareEditor(lines: number): Promise<void> {
  const language = await LanguageDescription.matchFilename(languages, 'bare.ts')!.load();
  const extensions = [
    lineNumbers(),
    highlightSpecialChars(),
    history(),
    drawSelection(),
    syntaxHighlighting(defaultHighlightStyle),
    keymap.of([...defaultKeymap, ...historyKeymap]),
    language,
  ];
  const { left, top, width, height } = document.activeElement!.closest('.cm-editor')!.getBoundingClientRect();
  editor?.destroy();
  editor = new EditorView({
    parent: document.body,
    state: EditorState.create({ doc: programLines(lines).join('\n'), extensions }),
  });
  editor.dom.style.cssText = `position: fixed; z-index: 1000; left: ${left}px; top: ${top}px; width: ${width}px; height: ${height}px; background: white`;
  editor.dispatch({ selection: { anchor: editor.state.doc.line(lines >> 1).to } });
  showBareEditor();
  // By itself it stops before the middle of a long text, and would go on with each key.
  forceParsing(editor, editor.state.doc.length >> 1, Number.POSITIVE_INFINITY);
}

function showBareEditor(): void {
  if (!editor) return;
  editor.dom.style.removeProperty('display');
  editor.dispatch({ effects: EditorView.scrollIntoView(editor.state.selection.main, { y: 'center' }) });
  editor.focus();
}

function hideBareEditor(): void {
  editor?.dom.style.setProperty('display', 'none', 'important');
}

Object.assign(window, { makeBareEditor, showBareEditor, hideBareEditor });
