/*
 * Formats the text of one tab either through a language server or through the host's project
 * formatter, as `selectFormatOwner` decides. `formatDocument` takes a snapshot, picks a provider,
 * lets the workflow run it and dispatches the resulting changes in one transaction. Typing, an
 * abort, a swapped editor or a restart can come in between, so it checks after its waits that the
 * run still fits the editor, and an outdated run ends without a message. Restarts show in
 * generation numbers, which the reset methods raise.
 */
import { isolateHistory } from '@codemirror/commands';
import type { EditorState } from '@codemirror/state';
import { FORMAT_FAILURE_CODES, type FormatApplicability } from '#contracts/shared/developer/quality.ts';
import { isMessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { LspDocument } from '#contracts/shared/lsp/records.ts';
import { workspaceRelativeDocumentPath } from '#core/shared/developer/document-path.ts';
import { languageServerForPathCapability } from '#core/shared/lsp/capabilities.ts';
import { selectRootForPath } from '#core/shared/platform/workspace-roots.ts';
import { positionAtOffset } from '../../base/text/positions.ts';
import { changeInPlaces, finerChanges } from '../../base/text/text-changes.ts';
import type { CodeContext, CodeFormatting, FormatOptions, LanguageRequester } from '../../code/contract.ts';
import {
  DocumentFormattingWorkflow,
  type FormatFailure,
  type FormatProvider,
  selectFormatOwner,
  STALE,
} from './formatting-workflow.ts';

type Ports = Pick<
  CodeContext,
  'host' | 'resolve' | 'workspaceFolders' | 'settings' | 'languageServers' | 'notify' | 'tellProjectCode'
>;

interface WorkspaceDocument {
  readonly workspaceRoot: string;
  readonly path: string;
}

/** Formats with one owner for each document, and applies an answer only to the very text that it was made from. */
export class WorkbenchFormattingAdapter implements CodeFormatting {
  readonly #ports: Ports;
  readonly #requests: Pick<LanguageRequester, 'documentContext' | 'outcome'>;
  readonly #workflow = new DocumentFormattingWorkflow();
  /** A document's generation never comes back, so no answer from before a restart matches after it. */
  readonly #generations = new Map<string, number>();
  #providerGeneration = 0;
  #highestGeneration = 0;
  #formatRevision = 0;
  /** Whether the person was told what runs only with their permission. */
  #hasAsked = false;

  constructor(ports: Ports, requests: Pick<LanguageRequester, 'documentContext' | 'outcome'>) {
    this.#ports = ports;
    this.#requests = requests;
  }

  /**
   * True only if the text was changed: a failure, an outdated run and a text that needed nothing
   * all answer false.
   */
  async formatDocument(tabId: string, { silent, whole, signal }: FormatOptions = {}): Promise<boolean> {
    const { resolve, languageServers } = this.#ports;
    const target = resolve(tabId);
    if (!target) return false;
    const { filePath, handle } = target;
    const { view } = handle;
    const { state } = view;
    const tell = (message: string, isError = false): void => {
      if (!silent) this.#ports.notify(message, isError);
    };
    // With `silent`, the notice about project code appears once until the next `reset`, and other
    // failures not at all; without it, each failure is told.
    const fail = (failure: Pick<FormatFailure, 'reason' | 'file'>): false => {
      const message = t('language.formatFailed', { reason: describe(failure) });
      if (failure.reason !== 'project-code') tell(message, true);
      // Otherwise a person who saves would never hear why nothing is formatted; but not at each save.
      else if (!silent || !this.#hasAsked) {
        this.#hasAsked = true;
        this.#ports.tellProjectCode(message);
      }
      return false;
    };
    if (state.readOnly) return fail({ reason: 'read-only' });
    if (handle.largeFile) return fail({ reason: 'document-too-large' });

    const served = this.#requests.documentContext(tabId);
    // The snapshot takes the served document's text, the same that a server is asked about; a tab
    // that is not served falls back to the editor's text.
    const snapshot = {
      documentId: tabId,
      revision: ++this.#formatRevision,
      text: served?.text ?? state.doc.toString(),
    };
    // Read before the first await, so that a reset during a later wait shows as a difference.
    const generation = this.#generationOf(tabId);
    // `eq` compares content, so typing that was undone meanwhile does no harm, while a replaced
    // view or a new path ends the run.
    const isCurrent = (): boolean => {
      const now = resolve(tabId);
      const isSameEditor = now?.handle === handle && handle.view === view && now.filePath === filePath;
      return (
        !signal?.aborted && isSameEditor && this.#generationOf(tabId) === generation && view.state.doc.eq(state.doc)
      );
    };
    const document = this.#workspaceDocument(filePath);
    const hasServer =
      served !== null && languageServerForPathCapability(languageServers(), filePath, 'format') !== null;
    const owner = selectFormatOwner(await this.#applicability(document), hasServer);
    // A server must not be sent a text that the editor has left behind.
    if (!isCurrent()) return false;
    // Building a provider sends nothing, so one may be built even for the owner `none`; the check
    // below drops it. A missing served or workspace document leaves no provider.
    const provider =
      owner === 'lsp' ? served && this.#server(served, state, whole, isCurrent) : document && this.#prettier(document);
    if (owner === 'none' || !provider) return fail({ reason: 'provider-unavailable' });

    const outcome = await this.#workflow.run(snapshot, provider);
    if (!isCurrent()) return false;
    if (!outcome.ok) return outcome.code === 'format_document_stale' ? false : fail(outcome);
    const changes = finerChanges(state, outcome.changes);
    if (changes.length > 0) {
      // The changes were computed from `state` but fit `view.state`, because `isCurrent` has just
      // found both texts equal. Full isolation makes the formatting an undo step of its own, apart
      // from the typing around it.
      view.dispatch({
        ...changeInPlaces(view.state, changes),
        userEvent: 'format',
        annotations: isolateHistory.of('full'),
      });
    }
    tell(t(changes.length > 0 ? 'language.formatted' : 'language.formatNoChanges'));
    return changes.length > 0;
  }

  reset(): void {
    this.#hasAsked = false;
    // The number comes from the shared counter, not from `#providerGeneration` plus one. If that
    // is 0 and `resetFor` gave a tab 1, this reset gives all tabs 2; a plain increment would give
    // the tab its 1 again.
    this.#providerGeneration = ++this.#highestGeneration;
    this.#generations.clear();
  }

  resetFor(tabIds: readonly string[]): void {
    for (const tabId of tabIds) {
      this.#generations.set(tabId, ++this.#highestGeneration);
      this.#workflow.invalidate(tabId);
    }
  }

  dispose(): void {
    this.reset();
    this.#workflow.invalidate();
  }

  #generationOf(tabId: string): number {
    return this.#generations.get(tabId) ?? this.#providerGeneration;
  }

  /**
   * Null when no root is selected for the file or it has no path relative to that root. The
   * project formatter is then out, but a server may still format it.
   */
  #workspaceDocument(filePath: string): WorkspaceDocument | null {
    const { platform } = this.#ports.host;
    const selection = selectRootForPath(this.#ports.workspaceFolders(), filePath, platform);
    if (selection.state !== 'selected') return null;
    const path = workspaceRelativeDocumentPath(selection.root.path, filePath, platform);
    return path === null ? null : { workspaceRoot: selection.root.path, path };
  }

  /**
   * A failed lookup counts like a file without a workspace path: inapplicable, with no message of
   * its own.
   */
  async #applicability(document: WorkspaceDocument | null): Promise<FormatApplicability> {
    const facts =
      document && (await this.#ports.host.devQualityFacts(document.workspaceRoot, document.path).catch(() => null));
    return facts?.applicability ?? 'inapplicable';
  }

  /** Always the whole document, whatever is selected. */
  #prettier(document: WorkspaceDocument): FormatProvider {
    return async ({ text }) => {
      const answer = await this.#ports.host.devQualityFormat({ ...document, content: text });
      if (answer.ok) return answer.changed ? { kind: 'text', text: answer.formatted } : { kind: 'none' };
      // A code that is not on the list is replaced by the general one, while the reason and the
      // file are passed on as they came.
      const code = FORMAT_FAILURE_CODES.includes(answer.failureCode)
        ? answer.failureCode
        : 'format_provider_unavailable';
      return { kind: 'failure', code, reason: answer.reason, file: answer.file };
    };
  }

  #server(
    document: LspDocument,
    { doc, selection }: EditorState,
    whole: boolean | undefined,
    isCurrent: () => boolean,
  ): FormatProvider {
    const { tabSize } = this.#ports.settings();
    const extra = { options: { tabSize, insertSpaces: true, trimTrailingWhitespace: true, insertFinalNewline: true } };
    // Worked out from the state that the run began with, not from where the selection is when the
    // request goes out.
    const { from, to, empty } = selection.main;
    const range = { start: positionAtOffset(doc, from), end: positionAtOffset(doc, to) };
    return async () => {
      // With nothing selected, or with `whole`, the entire document is formatted; otherwise the
      // main selection alone, even if there are several.
      const outcome = await this.#requests.outcome(
        document,
        empty || whole
          ? { method: 'textDocument/formatting', extra }
          : { method: 'textDocument/rangeFormatting', range, extra },
        isCurrent,
      );
      if (outcome.status === 'cancelled') return { kind: 'failure', ...STALE };
      if (outcome.status === 'answered') {
        // An answer that is not an array, such as null, means that there is nothing to change.
        return Array.isArray(outcome.value) ? { kind: 'edits', edits: outcome.value } : { kind: 'none' };
      }
      const reason = outcome.status === 'unsupported' ? 'provider-unavailable' : outcome.error;
      return { kind: 'failure', code: 'format_provider_unavailable', reason };
    };
  }
}

/** A reason without a text of its own, such as a server's message, is shown as it came. */
function describe({ reason, file }: Pick<FormatFailure, 'reason' | 'file'>): string {
  // The reason `read-only` gives the key `language.formatReasons.read-only`. The catalogue is
  // asked first, since a server's message makes a key that it doesn't have.
  const key = `language.formatReasons.${reason}`;
  const text = isMessageKey(key) ? t(key) : reason;
  return file === undefined ? text : `${text} (${file})`;
}
