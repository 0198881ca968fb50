/*
 * Carries language-server calls from a page to its window's manager and brings the answers back. A
 * path from the page is checked and made real before the manager sees it, and answers that may
 * name files are turned back into the page's spellings. The window's spellings are the shared
 * state: open and full change note which text was sent under which path, and edits and requests
 * marked as unchanged rely on that note. Most handlers that return data answer a failure as a
 * record with `ok: false`; the others let it reach the channel.
 */
import type { ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import { lspChannels } from '#contracts/shared/channels/lsp.ts';
import { fileRenames } from '#contracts/shared/lsp/items.ts';
import { isLspFileOperationMethod } from '#contracts/shared/lsp/methods.ts';
import type { LspAnswer, LspDocument, LspRequestParams } from '#contracts/shared/lsp/records.ts';
import { BulkText, type Page } from '#contracts/shared/shell/index.ts';
import { CooperativeTask, runSteps } from '#core/shared/lifecycle/cooperative-task.ts';
import { packSymbolSteps } from '#core/shared/lsp/packed-symbols.ts';
import { packTokens } from '#core/shared/lsp/packed-tokens.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import { codeOf, needsDocument } from '../../language-services/errors.ts';
import { ImmediateChannel } from '../../platform/immediate-channel.ts';
import { isSameFsPath } from '../../platform/paths/comparable-path.ts';
import type { WindowLanguageServices } from './window-language-services.ts';

export interface LspIpcPorts {
  /** Made at the first use. */
  readonly resourcesFor: (page: Page) => WindowLanguageServices;
  /** Nothing for a window that has none, or has gone. */
  readonly resourcesOf: (page: Page) => WindowLanguageServices | undefined;
  /** Answers the real path, or throws for one that the window may not read. */
  readonly assertReadablePath: (path: string) => string;
  /** The same, but a link at the end stands for itself: renaming it does not move its target. */
  readonly assertReadableEntry: (path: string) => string;
}

/** The operation begins at once, so that calls take effect in the order of their arrival. */
async function capture<T>(operation: () => T | Promise<T>): Promise<LspAnswer<T>> {
  // The call itself stands inside the `try`, so a synchronous throw, such as a refused path,
  // becomes an answer just as a rejected promise does.
  try {
    return { ok: true, value: await operation() };
  } catch (error) {
    // An error without a code gives an answer that has no `code` key at all, not one set to
    // undefined.
    const code = codeOf(error);
    return { ok: false, error: failureText(error), ...(code !== undefined && { code }) };
  }
}

async function packSymbols(answer: unknown): Promise<unknown> {
  const task = new CooperativeTask(Number.POSITIVE_INFINITY, ImmediateChannel);
  const texts = await runSteps(packSymbolSteps(answer), task, () => true);
  // When the steps give no texts, the answer goes out unpacked, so the receiver must accept both
  // forms.
  return texts ? { packedSymbols: texts.map((text) => new BulkText([Buffer.from(text)])) } : answer;
}

/** Serves the "lsp:" channels. Only authorized real paths reach a manager, and only the window's spellings leave. */
export function registerLspIpc(channels: ChannelRegistrar, ports: LspIpcPorts): void {
  const { resourcesFor, resourcesOf, assertReadablePath, assertReadableEntry } = ports;

  // Every path must pass before any folder is noted, so a refused document leaves the folder
  // spellings as they were. The two folder lists match by index. The result is a copy with real
  // paths; callers still need `given` for the page's own spelling.
  function authorizeDocument<Document extends LspDocument>(window: WindowLanguageServices, given: Document): Document {
    const filePath = assertReadablePath(given.filePath);
    const workspaceFolders = given.workspaceFolders.map((folder) => assertReadablePath(folder));
    window.spellings.noteFolders(given.workspaceFolders, workspaceFolders);
    return { ...given, filePath, workspaceFolders };
  }

  function noteText(window: WindowLanguageServices, spelled: string, real: string): void {
    // The link leads to another file now, and nothing else would ever close the earlier one.
    if (!isSameFsPath(window.spellings.realPathOf(spelled), real)) close(window, spelled);
    // Must come after the comparison above, which has to see the real path that the spelling stood
    // for until now.
    window.spellings.noteText(spelled, real);
  }

  // Forgetting the spelling yields the real path to close. On null there is nothing for the
  // manager to close, and it isn't called.
  function close({ spellings, manager }: WindowLanguageServices, spelled: string): void {
    const real = spellings.forget(spelled);
    if (real !== null) manager.closeDocument(real);
  }

  function authorizeRequest(window: WindowLanguageServices, params: LspRequestParams): LspRequestParams {
    const { method, extra, item } = params;
    const document = authorizeDocument(window, params.document);
    // Renames are rebuilt from checked paths, and other fields of `extra` and any `item` are
    // dropped. This branch returns before the text check below, so a file operation neither notes
    // a text nor needs one.
    if (isLspFileOperationMethod(method)) {
      const files = fileRenames(extra?.['files'])?.map((rename) => ({
        ...rename,
        oldPath: assertReadableEntry(rename.oldPath),
        newPath: assertReadableEntry(rename.newPath),
      }));
      return { method, document, extra: { files } };
    }
    // A request that brings its text notes it like an open does. One that claims the text is
    // unchanged is accepted only if the last text went out under this spelling for this real path;
    // otherwise the throw becomes a failed answer through `capture`.
    if (!params.documentUnchanged) noteText(window, params.document.filePath, document.filePath);
    else if (!window.spellings.sentLastText(params.document.filePath, document.filePath)) throw needsDocument();
    // Later spreads win: the authorized document and the translated `extra` and `item` replace the
    // page's versions in `params`.
    return { ...params, document, ...window.spellings.toServer({ ...(extra && { extra }), ...(item && { item }) }) };
  }

  // Both channels carry a full document and differ only in the manager's method that takes it.
  for (const [channel, operation] of [
    [lspChannels.lspOpen, 'openDocument'],
    [lspChannels.lspChange, 'changeDocument'],
  ] as const) {
    channels.handle(channel, ({ page }, given) =>
      capture(async () => {
        const window = resourcesFor(page);
        const document = authorizeDocument(window, given);
        // Everything up to the manager's call runs without an `await`, so a call that arrives next
        // already finds this spelling noted.
        noteText(window, given.filePath, document.filePath);
        await window.manager[operation](document);
        return null;
      }),
    );
  }
  channels.handle(lspChannels.lspChangeEdit, ({ page }, given) =>
    capture(() => {
      const window = resourcesFor(page);
      const edit = authorizeDocument(window, given);
      // An edit makes sense only on top of the text sent before it. Without that text the answer
      // is a successful `{ resync: true }`, and the manager never sees the edit.
      if (!window.spellings.sentLastText(given.filePath, edit.filePath)) return { resync: true };
      return window.manager.changeDocumentEdit(edit);
    }),
  );
  // A save makes no services for a window that has none. The path is checked even then, and a
  // refusal is thrown to the channel, as there is no `capture` here. The text is noted only if the
  // manager reports that it took the save.
  channels.handle(lspChannels.lspSave, ({ page }, spelled, text) => {
    const filePath = assertReadablePath(spelled);
    const window = resourcesOf(page);
    if (window?.manager.saveDocument(filePath, text)) noteText(window, spelled, filePath);
  });
  // Works from the noted spelling without `assertReadablePath`, so a path that would be refused by
  // now can still be closed.
  channels.handle(lspChannels.lspClose, ({ page }, spelled) => {
    const window = resourcesOf(page);
    if (window) close(window, spelled);
  });
  channels.handle(lspChannels.lspRequest, ({ page }, params) =>
    capture(async () => {
      const window = resourcesFor(page);
      const answer = await window.manager.request(authorizeRequest(window, params));
      // The largest of all answers, and it names no file.
      if (params.method === 'textDocument/completion') return answer;
      // Translation comes before packing, because it has to find the paths in the plain answer.
      const spelled = window.spellings.toWindow(answer);
      if (params.method === 'textDocument/documentSymbol') return packSymbols(spelled);
      return params.method === 'textDocument/semanticTokens/full' ? packTokens(spelled) : spelled;
    }),
  );
  channels.handle(lspChannels.lspWorkspaceSymbols, ({ page }, query, limit) =>
    capture(async () => {
      const { manager, spellings } = resourcesFor(page);
      return spellings.toWindow(await manager.workspaceSymbols(query, limit));
    }),
  );
  channels.handle(lspChannels.lspRestart, ({ page }) => resourcesFor(page).restart());
  channels.handle(lspChannels.lspRestartServer, ({ page }, serverId, workspaceRoot) =>
    resourcesFor(page).manager.restartServer(serverId, assertReadablePath(workspaceRoot)),
  );
  channels.handle(lspChannels.lspDispose, ({ page }) => resourcesFor(page).stop());
  // Requests went to the manager under real paths, so the cancel must name the real path too. It
  // is looked up among the noted spellings, and a window without services ignores the cancel.
  channels.on(lspChannels.lspCancel, ({ page }, spelled, method) => {
    const window = resourcesOf(page);
    window?.manager.cancel(window.spellings.realPathOf(spelled), method);
  });
  channels.on(lspChannels.lspApplyEditResult, ({ page }, requestId, applied) =>
    resourcesOf(page)?.settleApplyEdit(requestId, applied),
  );
}
