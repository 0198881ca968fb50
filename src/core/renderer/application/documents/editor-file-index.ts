import { markText, type EditorHandle, type TextMark } from '../../workbench/editor/contract.ts';

/** Stands for one registration of an editor: work that waited asks with it whether the editor is still the same. */
export type EditorReceipt = symbol;

interface EditorRegistration {
  readonly tabId: string;
  readonly editor: EditorHandle;
  readonly path: string | undefined;
  readonly receipt: EditorReceipt;
}

/** Which editor belongs to which tab and file. One file may be open in several tabs. */
export class EditorFileIndex {
  readonly #comparable: (path: string) => string;
  readonly #byTab = new Map<string, EditorRegistration>();

  constructor(comparablePath: (path: string) => string) {
    this.#comparable = comparablePath;
  }

  /** Replaces the tab's registration. The answer removes exactly the new one. */
  register(tabId: string, editor: EditorHandle, filePath?: string): () => void {
    const registration: EditorRegistration = Object.freeze({
      tabId,
      editor,
      path: this.#key(filePath),
      receipt: Symbol(tabId),
    });
    this.#byTab.delete(tabId);
    this.#byTab.set(tabId, registration);
    return () => {
      if (this.#byTab.get(tabId) === registration) this.#byTab.delete(tabId);
    };
  }

  capture(tabId: string): EditorReceipt | undefined {
    return this.#byTab.get(tabId)?.receipt;
  }

  current(tabId: string, receipt: EditorReceipt): boolean {
    return this.#byTab.get(tabId)?.receipt === receipt;
  }

  matches(tabId: string, editor: EditorHandle, filePath: string | undefined): boolean {
    const registration = this.#byTab.get(tabId);
    return registration?.editor === editor && registration.path === this.#key(filePath);
  }

  /** The editors of a file, the longest open first. */
  forFile(filePath: string): readonly EditorHandle[] {
    const path = this.#key(filePath);
    return [...this.#byTab.values()].filter((each) => each.path === path).map(({ editor }) => editor);
  }

  /** What every file in an editor holds at this moment, by its path. */
  markTexts(): (filePath: string) => TextMark | undefined {
    const marks = new Map<string | undefined, TextMark>();
    for (const { path, editor } of this.#byTab.values()) if (!marks.has(path)) marks.set(path, markText(editor.view));
    return (filePath) => marks.get(this.#key(filePath));
  }

  #key(filePath: string | undefined): string | undefined {
    return filePath === undefined ? undefined : this.#comparable(filePath);
  }
}
