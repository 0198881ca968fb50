import { Text } from '@codemirror/state';
import { isPluginNotebookModel, type PluginNotebookModel } from '#contracts/plugin-api/views/notebook-model.ts';
import type { CancelTimer, Clock } from '#core/shared/lifecycle/clock.ts';
import type { HandledDocument } from '../../../application/documents/handled-document.ts';
import { textChanges } from '../../../workbench/editor/base/text/text-changes.ts';

/** Each conversion takes the whole notebook, so a burst of keys makes one. */
const CONVERSION_DELAY_MS = 250;

export interface NotebookDocumentPorts {
  readonly clock: Clock;
  readonly document: HandledDocument;
  /** Marks the file unsaved while its text lags behind the cells. */
  setDirty(dirty: boolean): void;
  /** Both answer null where the plugin has no answer, and fail with its reason. */
  deserialize(source: string): Promise<unknown>;
  serialize(model: PluginNotebookModel): Promise<string | null>;
  /** Hears of every new state of the cells. */
  changed(model: PluginNotebookModel | null): void;
  /** The text changed by other means than the cells. Null when it is no notebook any more. */
  replaced(model: PluginNotebookModel | null): void;
  /** How writing the latest changes into the text went. */
  written(failure: unknown): void;
}

/**
 * Holds a notebook's cells and its file's text together. The text is what is saved, kept by the session and followed on
 * disk; every change of the cells goes into it.
 */
export class NotebookDocument {
  readonly #ports: NotebookDocumentPorts;
  #model: PluginNotebookModel | null = null;
  /** The text that the cells stand for, their unwritten changes apart. */
  #text: string | undefined;
  #edits = 0;
  #writtenEdits = 0;
  #hasFailed = false;
  #writing: Promise<void> | undefined;
  #unfollow: (() => void) | undefined;
  #cancelWriting: CancelTimer | undefined;
  #cancelFollowing: CancelTimer | undefined;
  #isDisposed = false;

  constructor(ports: NotebookDocumentPorts) {
    this.#ports = ports;
  }

  /** Null while the text is no notebook. */
  get model(): PluginNotebookModel | null {
    return this.#model;
  }

  get hasUnwritten(): boolean {
    return this.#edits !== this.#writtenEdits;
  }

  /** The plugin could not write the latest changes. */
  get hasFailed(): boolean {
    return this.#hasFailed && this.hasUnwritten;
  }

  /** Null when the file is no notebook. Fails with the plugin's reason. The text is followed from then on. */
  async read(): Promise<PluginNotebookModel | null> {
    const { document, deserialize, clock } = this.#ports;
    let model: unknown;
    do {
      this.#text = document.snapshot().text;
      model = await deserialize(this.#text);
    } while (!this.#isDisposed && document.snapshot().text !== this.#text);
    if (!this.#isDisposed) {
      this.#unfollow = document.onDidChange(() => {
        this.#cancelFollowing?.();
        this.#cancelFollowing = clock.after(CONVERSION_DELAY_MS, () => void this.#followText());
      });
    }
    return this.#take(isPluginNotebookModel(model) ? model : null);
  }

  /** Only the cells are the workbench's: the other members are those that the plugin gave last. */
  edit(cells: PluginNotebookModel['cells']): void {
    if (!this.#model) return;
    this.#take({ ...this.#model, cells });
    this.#edits++;
    this.#ports.setDirty(true);
    this.#cancelWriting?.();
    this.#cancelWriting = this.#ports.clock.after(CONVERSION_DELAY_MS, () => void this.write().catch(() => undefined));
  }

  /** Settles when the text has every change; fails when the plugin can't write them. */
  async write(): Promise<void> {
    this.#cancelWriting?.();
    while (this.hasUnwritten && !this.#isDisposed) {
      // That an earlier state of the cells can't be written says nothing of this one.
      if (this.#writing) await this.#writing.catch(() => undefined);
      else await (this.#writing = this.#writeOnce().finally(() => (this.#writing = undefined)));
    }
  }

  dispose(): void {
    this.#isDisposed = true;
    this.#cancelWriting?.();
    this.#cancelFollowing?.();
    this.#unfollow?.();
  }

  async #writeOnce(): Promise<void> {
    const { serialize, written } = this.#ports;
    const edits = this.#edits;
    try {
      const text = await serialize(this.#model!);
      if (this.#isDisposed) return;
      if (text === null) throw new Error('notebook_not_written: the plugin gave no text for the notebook');
      this.#put(text.replaceAll(/\r\n?/g, '\n'));
      this.#writtenEdits = edits;
      if (this.hasUnwritten) this.#ports.setDirty(true);
      this.#hasFailed = false;
      written(undefined);
    } catch (error) {
      this.#hasFailed = true;
      written(error);
      throw error;
    }
  }

  #put(text: string): void {
    const { document, setDirty } = this.#ports;
    const now = document.snapshot();
    const lastText = this.#text;
    this.#text = text;
    // From here on the text says whether there is something to save.
    setDirty(false);
    if (now.text === text) return;
    const changes = textChanges(Text.of(now.text.split('\n')), Text.of(text.split('\n')), true);
    const edits = changes.map(({ from, to, insert }) => ({ from, to, text: insert }));
    const result = document.applyEdits(now.revision, edits);
    if (result.applied) return;
    this.#text = lastText;
    setDirty(true);
    throw new Error(`notebook_not_written: the file’s text takes no changes (${result.reason})`);
  }

  async #followText(): Promise<void> {
    const { document, deserialize, replaced } = this.#ports;
    const { text } = document.snapshot();
    // Cells that are being typed in win: what they replace stays in the text's undo steps.
    if (text === this.#text || this.hasUnwritten) return;
    this.#text = text;
    const model = await deserialize(text).catch(() => null);
    if (this.#isDisposed || this.#text !== text || this.hasUnwritten) return;
    replaced(this.#take(isPluginNotebookModel(model) ? model : null));
  }

  #take(model: PluginNotebookModel | null): PluginNotebookModel | null {
    this.#model = model;
    this.#ports.changed(model);
    return model;
  }
}
