import { EditorView } from '@codemirror/view';
import { offsetOf } from '../base/positions.ts';
import type { CodeContext, CodeWorkbenchPorts } from './contract.ts';
import { testMenuItems } from './editor-debugging.ts';

type Hooks = Omit<CodeContext, keyof CodeWorkbenchPorts>;

/** Ports stay live in the answer: one that is a getter, or is set later, is read at each use. */
export function createCodeContext(ports: CodeWorkbenchPorts): CodeContext {
  const hooks: Hooks = {
    resolve(tabId) {
      const tab = ports.findTab(tabId);
      const handle = ports.editor(tabId);
      return handle && tab?.kind === 'file' && tab.filePath !== undefined ? { filePath: tab.filePath, handle } : null;
    },
    applyWorkspaceEdit: async (edit, label) =>
      (await ports.refactoring.review(edit, { label, source: 'code-action' })) === 'applied',
    reviewWorkspaceEdit: (edit, options) => ports.refactoring.review(edit, options),
    async openLocation(filePath, { start }) {
      const editor = ports.editor(await ports.openFile(filePath));
      if (!editor) return;
      const anchor = offsetOf(editor.view.state.doc, start);
      editor.view.dispatch({ selection: { anchor }, effects: EditorView.scrollIntoView(anchor, { y: 'center' }) });
      editor.focus();
    },
    testMenuItems: (filePath, line) => testMenuItems(ports, filePath, line),
  };
  return Object.assign(Object.create(ports) as CodeWorkbenchPorts, hooks);
}
