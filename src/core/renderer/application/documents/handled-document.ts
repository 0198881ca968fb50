import type { ChangeSpec } from '@codemirror/state';
import type { EditorHandle } from '../../workbench/editor/contract.ts';

/** The text behind a plugin's view of a file, as the plugin may read and change it. */
export interface HandledDocument {
  snapshot(): HandledSnapshot;
  /** Shows the text in place of the view; false when the tab is gone. */
  showSource(): boolean;
  reloadFromDisk(): Promise<{ readonly reloaded: boolean }>;
  /** Changes the text as it was at the revision. */
  applyEdits(revision: number, edits: readonly HandledEdit[]): HandledEditResult;
  onDidChange(listener: () => void): () => void;
}

export interface HandledSnapshot {
  readonly text: string;
  readonly revision: number;
  /** The file changed on disk under unsaved text. */
  readonly conflict: boolean;
}

export interface HandledEdit {
  readonly from: number;
  readonly to: number;
  readonly text: string;
}

export type HandledEditResult =
  | { readonly applied: true; readonly revision: number }
  /** The text moved on; or an edit lies outside it, or the file is no text in its encoding. */
  | { readonly applied: false; readonly reason: 'stale' | 'invalid' };

export interface HandledDocumentPorts {
  readonly editor: () => EditorHandle | undefined;
  readonly revision: () => number | undefined;
  readonly hasConflict: () => boolean;
  readonly showSource: () => boolean;
  readonly reload: () => Promise<boolean>;
}

/** Owns what a plugin holds of a document, and tells it of changes. */
export class HandledDocumentOwner {
  readonly api: HandledDocument;
  readonly #ports: HandledDocumentPorts;
  readonly #listeners = new Set<() => void>();

  constructor(ports: HandledDocumentPorts) {
    this.#ports = ports;
    this.api = {
      snapshot: () => ({
        text: ports.editor()?.getDoc() ?? '',
        revision: ports.revision() ?? 0,
        conflict: ports.hasConflict(),
      }),
      showSource: ports.showSource,
      reloadFromDisk: async () => ({ reloaded: await ports.reload() }),
      applyEdits: (revision, edits) => this.#apply(revision, edits),
      onDidChange: (listener) => this.onInvalidated(listener),
    };
  }

  onInvalidated(listener: () => void): () => void {
    const subscription = (): void => listener();
    this.#listeners.add(subscription);
    return () => void this.#listeners.delete(subscription);
  }

  /** The text or the file's state changed. */
  invalidate(): void {
    for (const listener of this.#listeners) {
      try {
        listener();
      } catch (error) {
        console.error('[editor] a listener of a plugin document failed:', error);
      }
    }
  }

  dispose(): void {
    this.#listeners.clear();
  }

  #apply(revision: number, edits: readonly HandledEdit[]): HandledEditResult {
    const view = this.#ports.editor()?.view;
    if (!view || revision !== this.#ports.revision()) return { applied: false, reason: 'stale' };
    const changes = edits.map(({ from, to, text }): ChangeSpec => ({ from, to, insert: text }));
    const inside = edits.every(({ from, to }) => from >= 0 && from <= to && to <= view.state.doc.length);
    if (!inside || view.state.readOnly) return { applied: false, reason: 'invalid' };
    view.dispatch({ changes, userEvent: 'input.plugin' });
    return { applied: true, revision: this.#ports.revision() ?? revision };
  }
}
