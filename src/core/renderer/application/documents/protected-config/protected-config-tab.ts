import { element } from '../../../ui/kit/element.ts';
import type { CursorRecord } from '../../../workbench/editor/contract.ts';
import type { DocumentPorts } from '../contract.ts';

/** A guarded document that the host opened for the person. */
export interface ProtectedConfigPayload {
  readonly documentId: string;
  readonly title: string;
  readonly content: string;
  /** An earlier window has left this text, and the file doesn't hold it. */
  readonly unsaved?: true;
  /** How the file's lines end, unless it is by line feeds. */
  readonly eol?: 'crlf';
}

export interface ProtectedConfigCallbacks {
  readonly changed: (text: string) => void;
  /** Answers whether the document's owner accepted the text. */
  readonly save: () => Promise<boolean>;
}

/** The person knows why already: they declined the save, or a notice gave the reason. Don't show this one over it. */
export class ProtectedSaveRefusedError extends Error {
  constructor() {
    super('protected config save was refused');
  }
}

/** Opens a guarded document in an editor without any plugin or language feature, or shows the one that is open. */
export function openProtectedConfigTab(
  ports: DocumentPorts,
  { documentId, title, content, unsaved, eol }: ProtectedConfigPayload,
  callbacks: ProtectedConfigCallbacks,
  cursorMoved: (cursor: CursorRecord) => void,
): void {
  const { createEditor, groups, persistence, sessions, settings, theme, updateStatus } = ports;
  if (groups.activateTab(documentId)) return;
  const pane = element('div', { class: 'pane editor-pane protected-config-pane' });
  // The tool's file keeps its byte-order mark; the person doesn't see it and can't delete it by mistake.
  const mark = content.startsWith('\uFEFF') ? '\uFEFF' : '';
  const editor = createEditor({
    parent: pane,
    doc: content.slice(mark.length),
    // A document without a name would get the features of a note.
    largeFile: true,
    settings: settings(),
    theme: theme(),
    onDocChanged({ external }) {
      if (external) return;
      persistence.markEdited(documentId);
      groups.findTab(documentId)?.group.tabManager.setDirty(documentId, true);
      callbacks.changed(mark + editor.getDoc());
    },
    onCursor: cursorMoved,
  });
  persistence.register(documentId);
  if (unsaved) persistence.markEdited(documentId);
  sessions.setEditor(documentId, editor);
  sessions.setSaver(documentId, async () => {
    if (!(await callbacks.save())) throw new ProtectedSaveRefusedError();
  });
  groups.active.tabManager.addTab({
    id: documentId,
    kind: 'protected',
    title,
    dirty: unsaved === true,
    previewable: false,
    eol: eol ?? 'lf',
    pane,
    onActivate: (takesFocus) => takesFocus && editor.focus(),
  });
  updateStatus();
}
