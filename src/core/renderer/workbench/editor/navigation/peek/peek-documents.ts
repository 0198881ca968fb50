import type { CodeContext } from '../../code/contract.ts';
import type { EditorHandle } from '../../contract.ts';
import { CONCURRENT_FILE_READS, MAX_NAVIGATION_FILE_BYTES } from '../limits.ts';

/** What a peek does with other files. */
export interface PeekDocuments {
  readonly openEditor: (filePath: string) => EditorHandle | null;
  /** Opens the file in a tab that does not come to the front. */
  readonly openInBackground: (filePath: string) => Promise<EditorHandle | null>;
  readonly readFile: (filePath: string) => Promise<string | null>;
  /** Saves the tab that has this editor. */
  readonly save: (editor: EditorHandle) => void;
}

export function peekDocumentPorts(context: CodeContext): PeekDocuments {
  return {
    openEditor: (filePath) => context.editorsForFile(filePath)[0] ?? null,
    openInBackground: async (filePath) => context.editor(await context.openFile(filePath, { activate: false })) ?? null,
    readFile: (filePath) => context.readText(filePath, MAX_NAVIGATION_FILE_BYTES),
    save(editor) {
      const tab = context.allTabs().find(({ id }) => context.editor(id) === editor);
      if (tab) context.runBackground('save peeked file', () => context.saveTab(tab.id));
    },
  };
}

interface ReadJob {
  readonly key: string;
  readonly path: string;
  readonly resolve: (text: string | null) => void;
}

/** The texts of one peek: each file is read once, a few at a time. */
export class PeekTexts {
  readonly #load: (path: string) => Promise<string | null>;
  readonly #comparable: (path: string) => string;
  readonly #texts = new Map<string, Promise<string | null>>();
  readonly #queued: ReadJob[] = [];
  #active = 0;
  #isDisposed = false;

  constructor(load: (path: string) => Promise<string | null>, comparable: (path: string) => string) {
    this.#load = load;
    this.#comparable = comparable;
  }

  /** Null for a file that can't be read. With priority it goes before all that wait. */
  read(path: string, priority = false): Promise<string | null> {
    if (this.#isDisposed) return Promise.resolve(null);
    const key = this.#comparable(path);
    if (!this.#texts.has(key))
      this.#texts.set(key, new Promise((resolve) => this.#queued.push({ key, path, resolve })));
    const waiting = priority ? this.#queued.findIndex((job) => job.key === key) : -1;
    if (waiting > 0) this.#queued.unshift(...this.#queued.splice(waiting, 1));
    this.#drain();
    return this.#texts.get(key)!;
  }

  remember(path: string, text: string): void {
    if (!this.#isDisposed) this.#texts.set(this.#comparable(path), Promise.resolve(text));
  }

  dispose(): void {
    this.#isDisposed = true;
    for (const { resolve } of this.#queued.splice(0)) resolve(null);
    this.#texts.clear();
  }

  #drain(): void {
    while (this.#active < CONCURRENT_FILE_READS && this.#queued.length > 0) void this.#run(this.#queued.shift()!);
  }

  async #run({ path, resolve }: ReadJob): Promise<void> {
    this.#active += 1;
    await Promise.resolve();
    const text = this.#isDisposed ? null : await this.#load(path).catch(() => null);
    resolve(this.#isDisposed ? null : text);
    this.#active -= 1;
    this.#drain();
  }
}
