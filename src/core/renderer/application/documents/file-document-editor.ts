/*
 * Builds the text editor for one tab and wires its callbacks. Edits and cursor moves go to the
 * caller's events, tagged with the tab id, while navigation, scrolling and language changes go
 * straight to the ports. The tab is registered for persistence first; then the editor is made,
 * stored in the sessions and, if it has a path, decorated.
 */
import type { Text } from '@codemirror/state';
import {
  detectIndent,
  type ChangeRecord,
  type CursorRecord,
  type EditorHandle,
  type OddBreaks,
} from '../../workbench/editor/contract.ts';
import type { DocumentPorts } from './contract.ts';

export interface FileDocument {
  readonly tabId: string;
  readonly pane: HTMLElement;
  readonly text: string | Text;
  readonly oddBreaks?: OddBreaks | undefined;
  readonly filePath: string | undefined;
  readonly largeFile: boolean;
  readonly readOnly?: boolean;
}

export interface FileDocumentEvents {
  changed(tabId: string, change: ChangeRecord): void;
  cursorMoved(tabId: string, cursor: CursorRecord): void;
}

/** Makes the editor of a file or an untitled document and registers it with everything that follows documents. */
export function createFileDocumentEditor(
  ports: DocumentPorts,
  { tabId, pane, text, oddBreaks, filePath, largeFile, readOnly = false }: FileDocument,
  events: FileDocumentEvents,
): EditorHandle {
  const { code, groups, persistence, sessions } = ports;
  // Comes before the editor exists. If a later step throws, the catch below removes the tab from
  // persistence again and passes the error on.
  persistence.register(tabId);
  try {
    const editor = ports.createEditor({
      parent: pane,
      doc: text,
      oddBreaks,
      fileName: filePath,
      largeFile,
      readOnly,
      settings: ports.settings(),
      theme: ports.theme(),
      pluginExtensions: ports.pluginEditorExtensions(tabId, filePath),
      languageExtensions: [...code.editorExtensions(tabId, largeFile), code.breakpointGutter(tabId)],
      onDocChanged: (change) => events.changed(tabId, change),
      onCursor: (cursor) => events.cursorMoved(tabId, cursor),
      onLanguage: () => ports.updateStatus(),
      onScroll: (ratio) => {
        // Looked up at each scroll, so a preview that opens or closes after the editor was made is
        // still taken into account.
        const preview = groups.findPreviewFor(tabId);
        if (preview) sessions.getPreview(preview.tab.id)?.syncScroll(ratio);
      },
      onNavigate: (method, offset) => code.navigate(tabId, method, offset),
      onHyperlinkNavigate: (offset) => code.followHyperlink(tabId, offset),
      onNavigationMenu: (offset, x, y) => code.showNavigationMenu(tabId, offset, x, y),
    });
    sessions.setEditor(tabId, editor, filePath);
    if (ports.settings().detectIndentation && !largeFile) {
      const found = detectIndent(editor.view.state.doc);
      // When nothing is detected, the editor keeps the indent it was created with.
      if (found) editor.setDetectedIndent(found);
    }
    if (filePath !== undefined) code.decorateEditor(editor, filePath);
    return editor;
  } catch (error) {
    persistence.remove(tabId);
    throw error;
  }
}
