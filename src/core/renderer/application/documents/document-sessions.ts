import type { Text } from '@codemirror/state';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import type { EditorHandle } from '../../workbench/editor/contract.ts';
import { EditorFileIndex, type EditorReceipt } from './editor-file-index.ts';

interface Disposable {
  dispose(): void;
}

/** A view that shows the text of another tab. */
export interface PreviewPane extends Disposable {
  readonly element: HTMLElement;
  update(text: string | Text): void;
  /** Follows the source's scroll position, from 0 to 1. */
  syncScroll(ratio: number): void;
}

export interface DocumentSessionPorts {
  readonly comparablePath: (path: string) => string;
  readonly clock: Clock;
  /** A part of a tab that could not be released; the others are. */
  readonly reportCleanup: (kind: string, error: unknown) => void;
}

/** Owns everything live that belongs to a tab, and releases it when the tab closes. */
export class DocumentSessionStore {
  readonly editorFiles: EditorFileIndex;
  readonly #ports: DocumentSessionPorts;
  readonly #editors = new Map<string, EditorHandle>();
  readonly #editorRemovers = new Map<string, () => void>();
  readonly #terminals = new Map<string, Disposable>();
  readonly #previews = new Map<string, PreviewPane>();
  readonly #savers = new Map<string, () => Promise<void>>();
  readonly #pluginDisposers = new Map<string, () => void>();
  readonly #previewTimers = new Map<string, () => void>();
  readonly #autoSaveTimers = new Map<string, () => void>();

  constructor(ports: DocumentSessionPorts) {
    this.#ports = ports;
    this.editorFiles = new EditorFileIndex(ports.comparablePath);
  }

  setEditor(tabId: string, editor: EditorHandle, filePath?: string): void {
    this.#editors.set(tabId, editor);
    this.#editorRemovers.set(tabId, this.editorFiles.register(tabId, editor, filePath));
  }

  getEditor(tabId: string): EditorHandle | undefined {
    return this.#editors.get(tabId);
  }

  captureEditor(tabId: string): EditorReceipt | undefined {
    return this.editorFiles.capture(tabId);
  }

  isEditorCurrent(tabId: string, receipt: EditorReceipt): boolean {
    return this.editorFiles.current(tabId, receipt);
  }

  /** Gives an editor to another file, or to none. False when the editor or its file changed since the caller looked. */
  setEditorPath(tabId: string, filePath: string | undefined, receipt: EditorReceipt, previousPath?: string): boolean {
    const editor = this.#editors.get(tabId);
    if (!editor || !this.isEditorCurrent(tabId, receipt)) return false;
    if (previousPath !== undefined && !this.editorFiles.matches(tabId, editor, previousPath)) return false;
    if (!this.editorFiles.matches(tabId, editor, filePath)) this.setEditor(tabId, editor, filePath);
    return true;
  }

  /** For a tab that is saved in a way of its own. */
  setSaver(tabId: string, save: () => Promise<void>): void {
    this.#savers.set(tabId, save);
  }

  removeSaver(tabId: string): void {
    this.#savers.delete(tabId);
  }

  getSaver(tabId: string): (() => Promise<void>) | undefined {
    return this.#savers.get(tabId);
  }

  setTerminal(tabId: string, terminal: Disposable): void {
    this.#terminals.set(tabId, terminal);
  }

  setPreview(tabId: string, preview: PreviewPane): void {
    this.#previews.set(tabId, preview);
  }

  getPreview(tabId: string): PreviewPane | undefined {
    return this.#previews.get(tabId);
  }

  setPluginDisposer(tabId: string, dispose: () => void): void {
    this.#pluginDisposers.set(tabId, dispose);
  }

  /** Refreshes a preview after the delay. One that waits already is enough: it shows the text of its own time. */
  schedulePreview(tabId: string, refresh: () => void, delayMs: number): void {
    if (this.#previewTimers.has(tabId)) return;
    const cancel = this.#ports.clock.after(delayMs, () => {
      this.#previewTimers.delete(tabId);
      refresh();
    });
    this.#previewTimers.set(tabId, cancel);
  }

  /** Saves after the last of several edits; a new call starts the wait again. */
  scheduleAutoSave(tabId: string, save: () => void, delayMs: number): void {
    this.cancelAutoSave(tabId);
    const cancel = this.#ports.clock.after(delayMs, () => {
      this.#autoSaveTimers.delete(tabId);
      save();
    });
    this.#autoSaveTimers.set(tabId, cancel);
  }

  cancelAutoSave(tabId: string): void {
    this.#autoSaveTimers.get(tabId)?.();
    this.#autoSaveTimers.delete(tabId);
  }

  forEachEditor(visit: (editor: EditorHandle, tabId: string) => void): void {
    this.#editors.forEach(visit);
  }

  /** Releases a tab. Everything is taken out first, so that a clean-up that asks finds the tab gone. */
  disposeTab(tabId: string): void {
    this.#editorRemovers.get(tabId)?.();
    this.#previewTimers.get(tabId)?.();
    this.cancelAutoSave(tabId);
    const editor = this.#editors.get(tabId);
    const terminal = this.#terminals.get(tabId);
    const preview = this.#previews.get(tabId);
    const disposePlugin = this.#pluginDisposers.get(tabId);
    for (const part of this.#parts()) part.delete(tabId);

    this.#release('editor', () => editor?.destroy());
    this.#release('terminal', () => terminal?.dispose());
    this.#release('preview', () => preview?.dispose());
    this.#release('plugin-tab', () => disposePlugin?.());
  }

  disposeAll(): void {
    const tabIds = new Set(this.#parts().flatMap((part) => [...part.keys()]));
    for (const tabId of tabIds) this.disposeTab(tabId);
  }

  #parts(): readonly Map<string, unknown>[] {
    return [
      this.#editors,
      this.#editorRemovers,
      this.#terminals,
      this.#previews,
      this.#savers,
      this.#pluginDisposers,
      this.#previewTimers,
      this.#autoSaveTimers,
    ];
  }

  #release(kind: string, release: () => void): void {
    try {
      release();
    } catch (error) {
      this.#ports.reportCleanup(kind, error);
    }
  }
}
