/*
 * Builds the one context object that the code features share: the ports, spread into it, plus
 * helpers that resolve tabs, hand edits to the review and open locations.
 */
import { revealRange } from '../base/reveal-range.ts';
import { offsetOf } from '../base/text/positions.ts';
import type { CodeContext, CodeWorkbenchPorts } from './contract.ts';
import { testMenuItems } from './editor-debugging.ts';

/** The ports together with what the hub makes of them. */
export function createCodeContext(
  ports: CodeWorkbenchPorts,
  tellProjectCode: CodeContext['tellProjectCode'],
): CodeContext {
  // Later neighbours are assigned onto this very object, so pass it on as it is: a copy would not
  // see them.
  const context: CodeContext = {
    ...ports,
    resolve(tabId) {
      const tab = ports.findTab(tabId);
      const handle = ports.editor(tabId);
      if (!handle || tab?.kind !== 'file' || tab.filePath === undefined) return null;
      // A leftover is a tab whose file is gone from disk and that has no unsaved changes.
      return { filePath: tab.filePath, handle, isLeftover: tab.diskState === 'removed-on-disk' && !tab.dirty };
    },
    tellProjectCode,
    applyWorkspaceEdit: async (edit, label) =>
      (await ports.refactoring.review(edit, { label, source: 'code-action' })) === 'applied',
    reviewWorkspaceEdit: (edit, options) => ports.refactoring.review(edit, options),
    async openLocation(filePath, { start, end }, activate = true) {
      const editor = ports.editor(await ports.openFile(filePath, { activate }));
      if (!editor) return;
      const anchor = offsetOf(editor.view.state.doc, start);
      // An end that lies before its start gives an empty selection at the start, not a backward
      // one.
      const head = Math.max(anchor, offsetOf(editor.view.state.doc, end));
      revealRange(editor.view, anchor, head);
      if (activate) editor.focus();
    },
    testMenuItems: (filePath, line) => testMenuItems(context, filePath, line),
  };
  return context;
}
