import type { Text } from '@codemirror/state';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { lspRange, type LspPosition } from '#contracts/shared/lsp/protocol.ts';
import { offsetOf, positionAtOffset } from '../base/text/positions.ts';
import type { CodeContext, LanguageRequester } from '../code/contract.ts';
import { inlineRenameInput } from '../refactoring/actions/inline-rename.ts';
import type { LanguageDocumentSync } from './document-sync.ts';

/** Renames the symbol at the cursor in the whole project: asks for the name, and hands the edit to the review. */
export class SymbolRename {
  readonly #context: CodeContext;
  readonly #requests: LanguageRequester;
  readonly #sync: LanguageDocumentSync;

  constructor(context: CodeContext, requests: LanguageRequester, sync: LanguageDocumentSync) {
    this.#context = context;
    this.#requests = requests;
    this.#sync = sync;
  }

  async run(tabId: string): Promise<void> {
    const { notify, resolve, reviewWorkspaceEdit } = this.#context;
    const view = resolve(tabId)?.handle.view;
    const document = this.#requests.documentContext(tabId);
    if (!view || !document || view.state.readOnly) return notify(t('language.renameUnavailable'));
    const { state } = view;
    const { from } = state.selection.main;
    const position = positionAtOffset(state.doc, from);
    const isCurrent = (): boolean => resolve(tabId)?.handle.view === view && view.state.doc === state.doc;
    const isWanted = (): boolean => isCurrent() && view.state.selection.eq(state.selection);
    const request = { method: 'textDocument/prepareRename', position } as const;
    const prepared = await this.#requests.outcome(document, request, isWanted);
    if (prepared.status === 'cancelled' || !isWanted()) return;
    // Some servers fail where there is no name, others answer nothing.
    if (prepared.status === 'failed' && prepared.isRefused) return notify(t('language.renameUnavailable'));
    if (prepared.status === 'failed') return notify(t('navigation.failed', { error: prepared.error }), true);

    const word = state.wordAt(from);
    const wordText = word ? state.sliceDoc(word.from, word.to) : '';
    const name = prepared.status === 'answered' ? preparedName(prepared.value, state.doc, wordText) : wordText;
    if (name === '') return notify(t('language.renameUnavailable'));
    const input = await inlineRenameInput(view, name, isCurrent);
    if (!input || input.name === name) return;

    const editFor = (): Promise<unknown> => this.#editFor(tabId, position, input.name, isCurrent);
    const edit = await editFor();
    if (edit === null) return;
    const label = t('language.renameLabel', { name, newName: input.name });
    await reviewWorkspaceEdit(edit, { label, source: 'refactor', forcePreview: input.preview, recompute: editFor });
  }

  /** Null, with a notice, when there is no edit that fits the texts as they are now. */
  async #editFor(tabId: string, position: LspPosition, newName: string, isCurrent: () => boolean): Promise<unknown> {
    const { allTabs, editor, notify } = this.#context;
    const refuse = (message: string, isError = false): null => {
      notify(message, isError);
      return null;
    };
    await this.#sync.syncWorkspace();
    const document = this.#requests.documentContext(tabId);
    if (!document || !isCurrent()) return refuse(t('language.renameStale'));
    const texts = allTabs().flatMap(({ id }) => {
      const view = editor(id)?.view;
      return view ? [{ view, doc: view.state.doc }] : [];
    });
    const params = { method: 'textDocument/rename', position, extra: { newName } } as const;
    const outcome = await this.#requests.outcome(document, params, isCurrent);
    if (texts.some(({ view, doc }) => view.state.doc !== doc)) return refuse(t('language.renameStale'));
    if (outcome.status === 'cancelled') return null;
    if (outcome.status === 'failed') return refuse(t('navigation.failed', { error: outcome.error }), true);
    return outcome.status === 'answered' && changesSomething(outcome.value)
      ? outcome.value
      : refuse(t('language.renameUnavailable'));
  }
}

/** Empty where the server finds nothing to rename. */
function preparedName(answer: unknown, doc: Text, word: string): string {
  if (!isPlainRecord(answer)) return '';
  if (typeof answer['placeholder'] === 'string') return answer['placeholder'];
  const range = lspRange(answer['range'] ?? answer);
  return range ? doc.sliceString(offsetOf(doc, range.start), offsetOf(doc, range.end)) : word;
}

function changesSomething(edit: unknown): boolean {
  if (!isPlainRecord(edit)) return false;
  return Object.keys(edit['documentChanges'] ?? edit['changes'] ?? {}).length > 0;
}
