/*
 * Connects the files that a plugin's declared handlers draw with the window. An opened pane
 * becomes a mounted view under a minted id, and later messages and editor operations find the view
 * by that id. Saves go out as posted requests with ids of their own and wait in a request table
 * until the plugin answers, time runs out or the view closes. Editor operations work on the file's
 * document or go to the window's assistant, once the view has been found live again after the
 * document was awaited.
 */
import type { PluginFileHandlerDeclaration } from '#contracts/plugin-api/packages/contributions/file-types.ts';
import { lineStartsOf, offsetsOfRange } from '#contracts/plugin-api/views/documents/edits.ts';
import { isFileEditorOperation } from '#contracts/plugin-api/workers/argument-primitives/file-editor.ts';
import type { FileEditorOperation } from '#contracts/plugin-api/workers/argument-primitives/file-editor.ts';
import type { HandledDocument, HandledEditResult } from '../../../application/documents/handled-document.ts';
import type { FileHandlerSpec, HandledFile } from '../../../application/file-handlers/file-handlers.ts';
import type { ViewHost, ViewHostFacet } from '../host/contract.ts';
import { MAX_VIEWS, SAVE_TIMEOUT_MS } from '../host/limits.ts';
import type { ViewRequestTable } from '../host/request-table.ts';

type Operation<Kind> = FileEditorOperation & { readonly kind: Kind };

/** An assistant's work on files that plugins draw. */
export interface EditorAiHost {
  /** `path` refuses once the view has gone. */
  operation(
    input: FileEditorOperation,
    view: {
      path(): string;
      readonly document: HandledDocument;
      readonly ai: PluginFileHandlerDeclaration['ai'];
      reportBlocked(message: string): void;
    },
  ): Promise<unknown>;
  /**
   * Answers how to stop listening. It is optional, as is the host itself, so a watch may consist
   * of the document's own listener alone.
   */
  onDidChange?(path: string, listener: () => void): () => void;
}

export interface FileViewPorts {
  registerFileHandler(spec: FileHandlerSpec): { dispose(): void };
  editorAi(): EditorAiHost | undefined;
}

interface FileView {
  readonly info: HandledFile;
  readonly handler: PluginFileHandlerDeclaration;
  /**
   * Request ids of the saves still in progress, so that closing the view can fail them at once
   * instead of leaving them to the timeout.
   */
  readonly pendingSaves: Set<string>;
  /** The path that the plugin was last told. */
  lastPath: string;
  watches: readonly (() => void)[];
}

/** The files that one generation of a plugin draws. */
export class FileViews implements ViewHostFacet {
  /**
   * A dirty mark for an id that is no longer open is dropped. A save result is matched by its
   * request id alone, which is why those ids are unique across the views of this object.
   */
  readonly messages: NonNullable<ViewHostFacet['messages']> = {
    'file-handler-register': ({ handlerId }) => this.registerDeclaredFileHandler(handlerId),
    'file-set-dirty': ({ viewId, dirty }) => this.#fileViews.get(viewId)?.info.setDirty(dirty),
    'file-save-result': (result) =>
      result.ok
        ? this.#saves.settle(result.requestId, null)
        : this.#saves.fail(result.requestId, new Error(result.error)),
  };
  readonly #host: ViewHost;
  readonly #ports: FileViewPorts;
  readonly #fileViews = new Map<string, FileView>();
  readonly #registered = new Set<string>();
  readonly #saves: ViewRequestTable<null>;
  #saveCount = 0;

  constructor(host: ViewHost, ports: FileViewPorts) {
    this.#host = host;
    this.#ports = ports;
    this.#saves = host.requestTable({
      timedOut: () => new Error(`plugin save did not finish within ${SAVE_TIMEOUT_MS / 1000}s`),
      atDisposal: () => new Error('the plugin stopped'),
    });
  }

  registerDeclaredFileHandler(handlerId: string): void {
    const { manifest, onViolation } = this.#host.ports;
    const handler = manifest.contributes?.fileHandlers?.find(({ id }) => id === handlerId);
    if (!handler) return onViolation(`file handler "${handlerId}" is not declared in contributes.fileHandlers`);
    // Registering the same id again does nothing, so one handler can't be entered twice.
    if (this.#registered.has(handlerId)) return;
    this.#registered.add(handlerId);
    const registration = this.#ports.registerFileHandler({
      extensions: handler.types,
      fallback: handler.fallback === true,
      ai: handler.ai,
      open: (pane, info) => this.#open(pane, info, handler),
    });
    // When the host runs this, the open files hear that their handler is ending before the
    // registration itself is disposed.
    this.#host.register(() => {
      for (const { info } of this.#fileViews.values()) info.handlerEnding();
      registration.dispose();
    });
  }

  /** Tells the plugin of the files that were moved or renamed. */
  syncFilePaths(): void {
    for (const [viewId, view] of this.#fileViews) {
      const { path } = view.info;
      // Posts only a path that differs from the one last told, so calling this again without a
      // rename sends nothing.
      if (path !== view.lastPath) this.#host.ports.post({ type: 'file-path-changed', viewId, path });
      view.lastPath = path;
    }
  }

  /** The files whose unsaved changes only the plugin has. */
  unsavedInPlugin(): string[] {
    return [...this.#fileViews.values()].flatMap(({ info }) => (info.isOnlyMarked ? [info.path] : []));
  }

  /**
   * Runs one editor operation for a live view. The simple kinds are answered here from the
   * document; whatever kind is left over goes to the assistant, and fails if the window has none.
   */
  async fileEditorOperation(viewId: string, input: unknown): Promise<unknown> {
    const view = this.#live(viewId);
    if (!isFileEditorOperation(input)) throw new Error('file_editor_operation_invalid');
    const document = await view.info.document().catch((cause: unknown) => {
      // If the view closed during the wait, this throws `file_view_not_live`, which takes
      // precedence over the claim that no document was declared.
      this.#live(viewId);
      throw new Error('file_editor_document_not_declared', { cause });
    });
    // The view may have closed while its document was loading, so it is looked up again before
    // anything is read or changed.
    this.#live(viewId);
    if (input.kind === 'snapshot') return { ...document.snapshot() };
    if (input.kind === 'source') return document.showSource();
    if (input.kind === 'reload') return { ...(await document.reloadFromDisk()) };
    if (input.kind === 'apply') return applyRangeEdits(document, input);
    // Disabling passes no document, which only ends the watch that is there.
    if (input.kind === 'watch') return this.#watch(viewId, view, input.enabled ? document : undefined);
    const editorAi = this.#ports.editorAi();
    if (!editorAi) throw new Error('editor_ai_unavailable: this window has no assistant for editors');
    // Looks the view up at each call, so the assistant gets the current path after a rename and an
    // error once the view has gone.
    const path = (): string => this.#live(viewId).info.path;
    return editorAi.operation(input, {
      path,
      document,
      ai: view.handler.ai,
      reportBlocked: this.#host.ports.reportBlocked,
    });
  }

  dispose(): void {
    // Without a document, `#watch` stops the listeners and starts none; this has to happen while
    // the map still lists the views.
    for (const [viewId, view] of this.#fileViews) this.#watch(viewId, view);
    this.#fileViews.clear();
  }

  #open(pane: HTMLElement, info: HandledFile, handler: PluginFileHandlerDeclaration): void {
    const host = this.#host;
    // Counts all the surfaces of the host, not just file views, and throws before an id is minted
    // or a callback is attached.
    if (host.surfaces.size >= MAX_VIEWS) throw new Error('too many open plugin views');
    const viewId = host.names.mint(handler.id);
    const view: FileView = { info, handler, lastPath: info.path, pendingSaves: new Set(), watches: [] };
    // The view is in the map and its callbacks are attached before it is mounted, so lookups by id
    // work from the start of the mount.
    this.#fileViews.set(viewId, view);
    info.onSave(() => this.#requestSave(viewId, view));
    info.onDispose(() => {
      this.#watch(viewId, view);
      this.#fileViews.delete(viewId);
      // Saves that are still waiting fail with the reason that fits: the whole plugin stopped, or
      // just this view closed.
      const reason = host.disposed ? 'the plugin stopped' : 'the file view was closed';
      for (const requestId of view.pendingSaves) this.#saves.fail(requestId, new Error(reason));
      host.unmount(viewId);
    });
    host.mount(viewId, pane, { kind: 'file', key: info.path, handlerId: handler.id });
  }

  /**
   * Resolves when the plugin reports the save as done, and rejects on its error, on timeout or
   * when the view closes. The id is removed from the pending ones in every case.
   */
  async #requestSave(viewId: string, { pendingSaves }: FileView): Promise<void> {
    const { ports } = this.#host;
    if (this.#host.disposed || !this.#host.surfaces.has(viewId)) throw new Error('the plugin is not running');
    const requestId = `save:${++this.#saveCount}`;
    pendingSaves.add(requestId);
    try {
      await this.#saves.ask(requestId, SAVE_TIMEOUT_MS, () => {
        // Any rename is posted before the save request, so the plugin knows the current path by
        // the time it is asked to save.
        this.syncFilePaths();
        ports.invocations.bind(requestId);
        ports.post({ type: 'file-save-request', viewId, requestId });
      });
    } catch (error) {
      // Tells the other side, where such a port exists, that this request is no longer waited for.
      ports.retire?.('file-save-request', requestId);
      throw error;
    } finally {
      pendingSaves.delete(requestId);
      void ports.invocations.end(requestId);
    }
  }

  /** Ends the view's watch, and begins one of the document that is given. */
  #watch(viewId: string, view: FileView, document?: HandledDocument): null {
    for (const stop of view.watches) stop();
    const tell = (): void => {
      // Compares the view object as well as the id, so a listener that fires late posts nothing
      // for a view that was removed.
      const isLive = !this.#host.disposed && this.#fileViews.get(viewId) === view;
      if (isLive) this.#host.ports.post({ type: 'file-document-changed', viewId });
    };
    const reviewWatch = document && this.#ports.editorAi()?.onDidChange?.(view.info.path, tell);
    // Either listener may be missing; only real stop functions are kept for the next call.
    view.watches = [document?.onDidChange(tell), reviewWatch].filter((stop) => stop !== undefined);
    return null;
  }

  /**
   * The one test of whether a view can still be used: it is in the map, the host runs and its
   * surface is mounted.
   */
  #live(viewId: string): FileView {
    const view = this.#fileViews.get(viewId);
    if (!view || this.#host.disposed || !this.#host.surfaces.has(viewId)) throw new Error('file_view_not_live');
    return view;
  }
}

/** The edits may touch, but not overlap. */
function applyRangeEdits(document: HandledDocument, input: Operation<'apply'>): HandledEditResult {
  const { text, revision } = document.snapshot();
  // The ranges refer to the text of one revision, so edits made against another are refused before
  // any offset is computed.
  if (input.revision !== revision) return { applied: false, reason: 'stale' };
  const starts = lineStartsOf(text);
  const edits = [];
  for (const edit of input.edits) {
    const span = offsetsOfRange(text, starts, edit.range);
    // One range that doesn't fit the text refuses the whole batch; nothing has been applied yet.
    if (!span) return { applied: false, reason: 'invalid' };
    edits.push({ ...span, text: edit.text });
  }
  const ordered = edits.toSorted((left, right) => left.from - right.from || left.to - right.to);
  // Each edit must start at or after the end of the one before it. Spans 0–3 and 3–5 pass, since 3
  // < 3 is false; 0–3 and 2–5 are refused. The first edit is compared with 0.
  if (ordered.some(({ from }, at) => from < (ordered[at - 1]?.to ?? 0))) return { applied: false, reason: 'invalid' };
  return document.applyEdits(revision, ordered);
}
