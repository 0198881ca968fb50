import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { LspRange } from '#contracts/shared/lsp/protocol.ts';
import type { LspDocument } from '#contracts/shared/lsp/records.ts';
import { withSlashes } from '#core/shared/files/path-relation.ts';
import { languageServerForPathCapability } from '#core/shared/lsp/capabilities.ts';
import { selectRootForPath } from '#core/shared/platform/workspace-roots.ts';
import { positionAtOffset } from '../../base/positions.ts';
import type {
  CodeContext,
  CodeFormatting,
  FormatOptions,
  LanguageRequester,
  PrettierApplicability,
} from '../../code/contract.ts';
import {
  DocumentFormattingWorkflow,
  FORMAT_FAILURE_CODES,
  STALE_FORMAT,
  type FormatProvider,
  type FormatResult,
} from './formatting-workflow.ts';

/** How the host's formatter names a file. */
interface WorkspaceDocument {
  readonly workspaceRoot: string;
  readonly path: string;
}

/** Any other reason is shown as it came. */
const REASON_TEXT = new Map<string, MessageKey>([
  ['provider-unavailable', 'language.formatReason.noFormatter'],
  ['inapplicable-document', 'language.formatReason.noFormatter'],
  ['no-workspace', 'language.formatReason.outside'],
  ['unauthorized-path', 'language.formatReason.outside'],
  ['document-too-large', 'language.formatReason.tooLarge'],
  ['output-too-large', 'language.formatReason.tooLarge'],
  ['provider-failed', 'language.formatReason.failed'],
  ['plugin-unavailable', 'language.formatReason.plugin'],
  ['syntax-error', 'language.formatReason.syntax'],
  ['config-invalid', 'language.formatReason.configuration'],
  ['timeout', 'language.formatReason.timeout'],
  ['cancelled', 'language.formatReason.cancelled'],
  ['invalid-edits', 'language.formatReason.invalidEdits'],
]);

/** A project's own choice of Prettier wins; without one, Prettier serves the files that no server formats. */
export function selectFormatOwner(prettier: PrettierApplicability, hasServer: boolean): 'prettier' | 'lsp' | 'none' {
  if (prettier === 'applicable') return 'prettier';
  if (hasServer) return 'lsp';
  return prettier === 'fallback' ? 'prettier' : 'none';
}

/** Formats a document with its one owner, as one step of undo, and only if nothing has changed meanwhile. */
export class WorkbenchFormattingAdapter implements CodeFormatting {
  readonly #context: CodeContext;
  readonly #requests: LanguageRequester;
  readonly #formatting = new DocumentFormattingWorkflow();
  /** Of the documents whose own server restarted. */
  readonly #generations = new Map<string, number>();
  #providerGeneration = 0;
  #highestGeneration = 0;
  #formatRevision = 0;

  constructor(context: CodeContext, requests: LanguageRequester) {
    this.#context = context;
    this.#requests = requests;
  }

  async formatDocument(tabId: string, { silent, whole, signal }: FormatOptions = {}): Promise<boolean> {
    const { resolve, languageServers, workspaceFolders } = this.#context;
    const target = resolve(tabId);
    if (!target || target.handle.view.state.readOnly) return false;
    const { filePath, handle } = target;
    const notify = (message: string, isError = false): void => {
      if (!silent) this.#context.notify(message, isError);
    };
    const fail = (reason: string): false => {
      const key = REASON_TEXT.get(reason);
      notify(t('language.formatFailed', { reason: key ? t(key) : reason }), true);
      return false;
    };
    if (handle.largeFile) return fail('document-too-large');
    const served = this.#requests.documentContext(tabId);
    const document = served ?? {
      filePath,
      languageId: '',
      text: handle.getDoc(),
      workspaceFolders: workspaceFolders(),
    };
    const { doc, selection } = handle.view.state;
    const { languageId, text } = document;
    const snapshot = { documentId: tabId, filePath, languageId, revision: ++this.#formatRevision, text };
    const generation = this.#generationOf(tabId);
    const isCurrent = (): boolean =>
      !signal?.aborted &&
      resolve(tabId)?.handle === handle &&
      this.#generationOf(tabId) === generation &&
      handle.view.state.doc.eq(doc);

    const inWorkspace = this.#workspaceDocument(filePath);
    const hasServer = !!served && languageServerForPathCapability(languageServers(), filePath, 'format') !== null;
    const owner = selectFormatOwner(await this.#applicability(inWorkspace), hasServer);
    // A request would bring the servers back to the text of before.
    if (!isCurrent()) return false;
    if (owner === 'none') return fail('provider-unavailable');
    const { from, to, empty } = selection.main;
    const range = empty || whole ? undefined : { start: positionAtOffset(doc, from), end: positionAtOffset(doc, to) };
    const provider: FormatProvider = {
      id: owner,
      generation,
      format: () => (owner === 'lsp' ? this.#askServer(document, range, isCurrent) : this.#askHost(inWorkspace, text)),
    };
    const answer = await this.#formatting.run(snapshot, provider);
    if (!isCurrent()) return false;
    if (!answer.ok) return answer.code !== 'format_document_stale' && fail(answer.reason);
    const { changed, changes } = answer.transaction;
    if (changed) handle.view.dispatch({ changes, userEvent: 'format' });
    notify(t(changed ? 'language.formatted' : 'language.formatNoChanges'));
    return changed;
  }

  reset(): void {
    this.#providerGeneration = ++this.#highestGeneration;
    this.#generations.clear();
  }

  resetFor(tabIds: readonly string[]): void {
    for (const tabId of tabIds) {
      const generation = this.#generationOf(tabId) + 1;
      this.#generations.set(tabId, generation);
      this.#highestGeneration = Math.max(this.#highestGeneration, generation);
      this.#formatting.invalidate(tabId);
    }
  }

  dispose(): void {
    this.reset();
    this.#formatting.dispose();
  }

  #generationOf(tabId: string): number {
    return this.#generations.get(tabId) ?? this.#providerGeneration;
  }

  #workspaceDocument(filePath: string): WorkspaceDocument | undefined {
    const selection = selectRootForPath(this.#context.workspaceFolders(), filePath, this.#context.host.platform);
    if (selection.state !== 'selected') return undefined;
    const workspaceRoot = selection.root.path;
    const rootLength = withSlashes(workspaceRoot).replace(/\/+$/, '').length;
    return { workspaceRoot, path: withSlashes(filePath).slice(rootLength + 1) };
  }

  async #applicability(document: WorkspaceDocument | undefined): Promise<PrettierApplicability> {
    const { prettier } = this.#context;
    if (!document || !prettier) return 'inapplicable';
    const facts = await prettier.devQualityFacts(document.workspaceRoot, document.path).catch(() => undefined);
    return facts?.applicability ?? 'inapplicable';
  }

  async #askHost(document: WorkspaceDocument | undefined, content: string): Promise<FormatResult> {
    const answer = document && (await this.#context.prettier?.devQualityFormat({ ...document, content }));
    if (!answer) return { kind: 'failure', code: 'format_provider_unavailable', reason: 'inapplicable-document' };
    if (answer.ok) return answer.changed ? { kind: 'text', text: answer.formatted } : { kind: 'none' };
    const code = FORMAT_FAILURE_CODES.find((known) => known === answer.failureCode) ?? 'format_provider_unavailable';
    return { kind: 'failure', code, reason: answer.reason };
  }

  async #askServer(
    document: LspDocument,
    range: LspRange | undefined,
    isCurrent: () => boolean,
  ): Promise<FormatResult> {
    const { tabSize } = this.#context.settings();
    const extra = { options: { tabSize, insertSpaces: true, trimTrailingWhitespace: true, insertFinalNewline: true } };
    const outcome = await this.#requests.outcome(
      document,
      range ? { method: 'textDocument/rangeFormatting', range, extra } : { method: 'textDocument/formatting', extra },
      isCurrent,
    );
    if (outcome.status === 'cancelled') return { kind: 'failure', ...STALE_FORMAT };
    if (outcome.status === 'answered') {
      const edits = outcome.value;
      return Array.isArray(edits) && edits.length > 0 ? { kind: 'edits', edits } : { kind: 'none' };
    }
    const reason = outcome.status === 'failed' ? outcome.error : 'provider-unavailable';
    return { kind: 'failure', code: 'format_provider_unavailable', reason };
  }
}
