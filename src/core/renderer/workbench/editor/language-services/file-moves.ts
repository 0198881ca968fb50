/*
 * Renames files through the host and lets the language servers supply the edits that go with the
 * new names. `move` first collects that edit, then hands it with the renames to a workspace
 * review, or renames the files one by one when there is no edit or it can't be applied. Afterwards
 * the servers are told what was moved. The review's callbacks share one record with `move`, so
 * that an undo knows which renames to take back.
 */
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { LspFileOperationMethod } from '#contracts/shared/lsp/methods.ts';
import type { LspFileRename } from '#contracts/shared/lsp/records.ts';
import { baseName } from '#core/shared/files/base-name.ts';
import { delay } from '#core/shared/lifecycle/clock.ts';
import { languageServerForPathCapability } from '#core/shared/lsp/capabilities.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import type { PathMove } from '../../../ui/explorer/contract.ts';
import type { CodeContext } from '../code/contract.ts';
import type { ComputedEdit } from '../refactoring/contract.ts';
import type { LanguageDocumentSync } from './document-sync.ts';
import { FILE_MOVE_EDIT_WAIT_MS } from './limits.ts';
import { markOpenTexts } from './open-texts.ts';
import { errorFromFailure } from './synced-documents.ts';

/** What a review's move came to, for its undo. */
interface Moved {
  /**
   * Empty until the review has ended; `move` then sets the list on the same object, which the undo
   * callback reads when it runs.
   */
  files: readonly LspFileRename[];
  /** Those that the person had moved without the edit. */
  readonly alone: LspFileRename[];
}

/** Moves files with the running servers' help: their edits of imports and the move are reviewed and undone as one. */
export class FileMoves {
  readonly #context: CodeContext;
  readonly #sync: LanguageDocumentSync;

  constructor(context: CodeContext, sync: LanguageDocumentSync) {
    this.#context = context;
    this.#sync = sync;
  }

  /** Answers whether anything moved. The signal counts until the move begins, or its review. */
  async move(moves: readonly PathMove[], signal?: AbortSignal): Promise<boolean> {
    const renames = await Promise.all(moves.map((move) => this.#describe(move)));
    const policy = this.#context.settings().updateImportsOnRename;
    const moved: Moved = { files: [], alone: [] };
    const edit = policy === 'never' ? null : await this.#editFor(renames);
    if (signal?.aborted) return false;
    if (edit) {
      const outcome = await this.#review(renames, edit, policy === 'always', moved);
      if (outcome === 'cancelled') return false;
      // An edit that can't be applied was reported, and keeps no file from its new name.
      if (outcome !== 'failed') {
        moved.files = await this.#arrived(renames);
        return this.#announce(moved.files);
      }
    }
    const done: LspFileRename[] = [];
    // If the third of three renames throws, `done` holds two: the servers hear of those in the
    // `finally`, and the error still reaches the caller.
    try {
      await this.#moveAlone(renames, done);
    } finally {
      this.#announce(done);
    }
    return true;
  }

  async #describe({ oldPath, newPath, isFolder }: PathMove): Promise<LspFileRename> {
    // The disk is asked only when the caller left `isFolder` out, and before the move, while the
    // file is still at its old path.
    const isDirectory = isFolder ?? (await this.#context.host.statFile(oldPath))?.directory;
    return { oldPath, newPath, ...(isDirectory && { isFolder: true }) };
  }

  /** The servers' edit followed by the moves; null when they have none, or say nothing in time. */
  async #editFor(renames: readonly LspFileRename[]): Promise<ComputedEdit | null> {
    const waiting = new AbortController();
    // The marks are taken after the sync and before the request, so that `madeFor` stands for the
    // texts that the servers answer about. Taken later, they would include typing that the edit
    // knows nothing of.
    const asked = this.#sync.syncWorkspace().then(async () => {
      const madeFor = markOpenTexts(this.#context);
      const edit = withMoves(await this.#tell('workspace/willRenameFiles', renames), renames);
      return edit && { edit, madeFor };
    });
    // Silence is an error only where imports may be at stake; otherwise this resolves to
    // undefined, and the move goes on without a message.
    const late = delay(this.#context.clock, FILE_MOVE_EDIT_WAIT_MS, waiting.signal).then(() => {
      if (this.#mayBreakImports(renames)) throw new Error(t('language.serversSilent'));
    });
    try {
      // The race handles both promises, so a later rejection of the loser is not an unhandled one.
      // An edit that comes too late is dropped.
      return (await Promise.race([asked, late])) ?? null;
    } catch (error) {
      this.#context.notify(t('language.importsNotUpdated', { error: failureText(error) }), true);
      return null;
    } finally {
      waiting.abort();
    }
  }

  /**
   * A folder counts whatever servers there are, since its files are not looked at here; a file
   * counts only if a server that can refactor takes its old path.
   */
  #mayBreakImports(renames: readonly LspFileRename[]): boolean {
    const servers = this.#context.languageServers();
    return renames.some(
      ({ oldPath, isFolder }) => isFolder || languageServerForPathCapability(servers, oldPath, 'refactor') !== null,
    );
  }

  #review(renames: readonly LspFileRename[], { edit, madeFor }: ComputedEdit, consented: boolean, moved: Moved) {
    const [first] = renames;
    const label =
      renames.length === 1
        ? t('language.moveFile', { name: baseName(first!.oldPath) })
        : t('language.moveFiles', { count: renames.length });
    return this.#context.reviewWorkspaceEdit(edit, {
      label,
      source: 'refactor',
      consented,
      renamedFiles: renames,
      madeFor,
      recompute: () => this.#editFor(renames),
      moveOnly: () => this.#moveAlone(renames, moved.alone).then(() => true),
      undoOperation: () => this.#moveBack(moved),
    });
  }

  /** Goes on where it failed before. */
  async #moveAlone(renames: readonly LspFileRename[], done: LspFileRename[]): Promise<void> {
    // `done` must be the beginning of `renames`: with three renames and one done, the loop starts
    // at the second. A rename is therefore added only after it succeeded.
    for (const rename of renames.slice(done.length)) {
      await this.#rename(rename.oldPath, rename.newPath);
      done.push(rename);
    }
  }

  /** The review takes back what it moved itself. The servers hear of all. */
  async #moveBack({ files, alone }: Moved): Promise<void> {
    // The last move is undone first, since it may build on an earlier one. An entry goes only
    // after its rename succeeded, so an undo that failed halfway can go on from there.
    for (let last = alone.at(-1); last; last = alone.at(-1)) {
      await this.#rename(last.newPath, last.oldPath);
      alone.pop();
    }
    this.#announce(files.toReversed().map((file) => ({ ...file, oldPath: file.newPath, newPath: file.oldPath })));
  }

  async #rename(from: string, to: string): Promise<void> {
    await this.#context.host.rename(from, to);
    this.#context.fileMoved(from, to);
  }

  /** In a review a person can leave out a move like any other change. */
  async #arrived(renames: readonly LspFileRename[]): Promise<LspFileRename[]> {
    const found = await Promise.all(renames.map(({ newPath }) => this.#context.host.statFile(newPath)));
    return renames.filter((_, index) => found[index]);
  }

  #announce(renames: readonly LspFileRename[]): boolean {
    if (renames.length === 0) return false;
    // Not awaited: the files have moved already, so a failure to tell the servers is logged and
    // doesn't change the answer.
    this.#tell('workspace/didRenameFiles', renames).catch((error: unknown) =>
      console.warn('[lsp] workspace/didRenameFiles failed:', error),
    );
    return true;
  }

  /** These requests are about no text: the document only says whose files they are. */
  async #tell(method: LspFileOperationMethod, files: readonly LspFileRename[]): Promise<unknown> {
    const { host, workspaceFolders } = this.#context;
    // The path is the one that is valid at that moment: the old one before the move, the new one
    // after it. `files` must not be empty.
    const filePath = method === 'workspace/willRenameFiles' ? files[0]!.oldPath : files[0]!.newPath;
    const document = { filePath, languageId: 'plaintext', text: '', workspaceFolders: [...workspaceFolders()] };
    // Goes straight to the host, because the sync's `send` would start to keep a state for this
    // path as for a document.
    const answer = await host.lspRequest({ method, document, documentUnchanged: true, extra: { files } });
    if (!answer.ok) throw errorFromFailure(answer);
    return answer.value;
  }
}

function withMoves(edit: unknown, renames: readonly LspFileRename[]): object | null {
  if (!isPlainRecord(edit)) return null;
  const { changes, documentChanges, changeAnnotations } = edit;
  // `documentChanges` wins if it is an array; otherwise each entry of `changes` is brought into
  // the same form. Edits e for u and a rename of a to b thus become one list: e in u, then the
  // rename.
  const edits: readonly unknown[] = Array.isArray(documentChanges)
    ? documentChanges
    : Object.entries(isPlainRecord(changes) ? changes : {}).map(([uri, edits]) => ({ textDocument: { uri }, edits }));
  if (edits.length === 0) return null;
  const moves = renames.map(({ oldPath, newPath }) => ({ kind: 'rename', oldUri: oldPath, newUri: newPath }));
  // The edits come before the renames because they are meant for the files at their old paths.
  return { documentChanges: [...edits, ...moves], ...(changeAnnotations !== undefined && { changeAnnotations }) };
}
