/*
 * Opens files of the formats a plugin declares as notebooks, and brings their cells back into the
 * text. `register` installs the handler, and for each file `#show` loads the text, has the plugin
 * read it and only then builds the view. Edits go from the view to the document, through the
 * serializer and into the text; changes made elsewhere come back the other way. The set `#open`
 * holds the notebooks that got a view, and saving, reporting failures and the plugin's end all
 * work on it.
 */
import type { PluginNotebookDeclaration } from '#contracts/plugin-api/packages/contributions/file-types.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { baseName } from '#core/shared/files/base-name.ts';
import { pluginErrorText } from '#core/shared/plugin-api/workers/error-text.ts';
import type { FileHandlerSpec, HandledFile } from '../../../application/file-handlers/file-handlers.ts';
import { element } from '../../../ui/kit/element.ts';
import type { ViewHost, ViewHostFacet } from '../host/contract.ts';
import type { PluginNotebookSerializers } from '../providers/notebooks.ts';
import { NotebookDocument } from './notebook-document.ts';
import { NotebookView } from './notebook-view.ts';

export interface NotebookFilePorts {
  registerFileHandler(spec: FileHandlerSpec): { dispose(): void };
  /** Opens a new unsaved document with the text. */
  keepText(text: string): void;
  notify(message: string, isError?: boolean): void;
}

/**
 * Enters `#open` once its view exists, so a file still loading is not among those written or given
 * up.
 */
interface OpenNotebook {
  readonly file: HandledFile;
  readonly document: NotebookDocument;
}

/** The workbench's notebook editor, for the files whose formats one generation of a plugin reads and writes. */
export class NotebookFiles implements ViewHostFacet {
  readonly #host: ViewHost;
  readonly #ports: NotebookFilePorts;
  readonly #open = new Set<OpenNotebook>();

  constructor(host: ViewHost, ports: NotebookFilePorts) {
    this.#host = host;
    this.#ports = ports;
  }

  register(serializers: PluginNotebookSerializers, { type, extensions }: PluginNotebookDeclaration): void {
    const registration = this.#ports.registerFileHandler({
      extensions,
      // The tab shows at once, and its cells once the plugin has read them.
      open: (pane, file) => void this.#show(serializers, type, pane, file),
    });
    this.#host.register(() => {
      // A Set may lose an entry while it is iterated, so a notebook that closes during `#giveUp`
      // does not upset the loop.
      for (const notebook of this.#open) this.#giveUp(notebook);
      registration.dispose();
    });
  }

  /** Brings the changes of all cells into their files' texts, as far as the plugin can. */
  async write(): Promise<void> {
    // One refused notebook neither stops the others nor makes this fail; ask `unwritable`
    // afterwards for those that were refused.
    await Promise.allSettled(Array.from(this.#open, ({ document }) => document.write()));
  }

  /** The files whose latest changes the plugin could not write into their text. */
  unwritable(): string[] {
    return [...this.#open].flatMap(({ file, document }) => (document.hasFailed ? file.path : []));
  }

  dispose(): void {
    for (const { document } of this.#open) document.dispose();
    this.#open.clear();
  }

  async #show(
    serializers: PluginNotebookSerializers,
    format: string,
    pane: HTMLElement,
    file: HandledFile,
  ): Promise<void> {
    const { names, ports } = this.#host;
    const viewId = names.mint('notebook');
    const loading = pane.appendChild(element('div', { class: 'v-load-bar' }));
    // Set up before the first await, so that a tab closed during loading is noticed. Each await
    // below is followed by a check of this signal, since whatever was built after the abort would
    // miss its cleanup.
    const ended = new AbortController();
    file.onDispose(() => {
      ended.abort();
      this.#host.unmount(viewId);
    });
    try {
      const text = await file.document();
      if (ended.signal.aborted) return;
      const document = new NotebookDocument({
        document: text,
        clock: ports.clock,
        setDirty: (dirty) => file.setDirty(dirty),
        deserialize: (source) => serializers.deserializeNotebook(format, file.path, source),
        serialize: (model) => serializers.serializeNotebook(format, file.path, model),
        // Runs during `read` as well, and with null for a text that is no notebook.
        changed: (model) => void serializers.notebookModels.set(viewId, model),
        replaced: (model) => view.show(model),
        // `view` is declared further down. That works because a write needs an edit first, and
        // edits come from that view.
        written: (failure) =>
          view.notify(
            failure === undefined
              ? undefined
              : () => t('pluginTabs.notebookNotWritten', { error: pluginErrorText(failure) }),
          ),
      });
      // Registered before `read`, so closing the tab also ends a read that would start over
      // because the text had changed.
      ended.signal.addEventListener('abort', () => document.dispose());
      const model = await document.read();
      if (ended.signal.aborted) return;
      if (!model) return file.showAsText();
      const view = new NotebookView(pane, {
        edited: (cells) => document.edit(cells),
        showText: () => text.showSource(),
      });
      const notebook = { file, document };
      this.#open.add(notebook);
      // Abort listeners run in the order they were added: the document stops its timers first,
      // then the view goes.
      ended.signal.addEventListener('abort', () => {
        this.#open.delete(notebook);
        view.dispose();
      });
      // The promise is handed on, so a save can wait for the conversion and learn of its failure.
      file.onSave(() => document.write());
      view.show(model);
    } catch (error) {
      // A failure after the tab was closed concerns nobody, so it is neither shown nor turned into
      // a text view.
      if (ended.signal.aborted) return;
      file.showAsText();
      const failure = { title: baseName(file.path), error: pluginErrorText(error) };
      this.#ports.notify(t('pluginTabs.notOpened', failure), true);
    } finally {
      loading.remove();
    }
  }

  /** The plugin ends, and with it the way from cells to text. */
  #giveUp({ file, document }: OpenNotebook): void {
    // The text lacks these changes and no serializer is left to write them, so the bare sources go
    // into a new document: cells 'a' and 'b' become 'a', an empty line and 'b'. Languages and
    // other members are not carried over. This comes before `handlerEnding`, while the cells are
    // still at hand.
    if (document.hasUnwritten) {
      this.#ports.keepText((document.model?.cells ?? []).map(({ source }) => source).join('\n\n'));
      this.#ports.notify(t('pluginTabs.notebookKept', { title: baseName(file.path) }), true);
    }
    file.handlerEnding();
  }
}
