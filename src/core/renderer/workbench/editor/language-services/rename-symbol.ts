import type { Text } from '@codemirror/state';
import type { EditorView } from '@codemirror/view';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { lspRange, type LspPosition } from '#contracts/shared/lsp/protocol.ts';
import { offsetOf, positionAtOffset } from '../base/text/positions.ts';
import type { CodeContext, LanguageRequester } from '../code/contract.ts';
import { inlineRenameInput } from '../refactoring/actions/inline-rename.ts';
import { markText, type TextMark } from '../contract.ts';
import type { LanguageDocumentSync } from './document-sync.ts';
import { markOpenTexts, type MadeFor } from './open-texts.ts';

/** A name in an editor's text, with the place at which the person asked. */
interface RenamedSymbol {
  readonly view: EditorView;
  readonly text: TextMark;
  readonly from: number;
  readonly to: number;
  readonly at: number;
}

interface RenameEdit {
  readonly edit: unknown;
  readonly madeFor: MadeFor;
}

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

    const symbol: RenamedSymbol = {
      view,
      text: markText(view),
      from: word?.from ?? from,
      to: word?.to ?? from,
      at: from,
    };
    const answer = await this.#editFor(tabId, symbol, input.name);
    if (!answer) return;
    await reviewWorkspaceEdit(answer.edit, {
      label: t('language.renameLabel', { name, newName: input.name }),
      source: 'refactor',
      forcePreview: input.preview,
      madeFor: answer.madeFor,
      recompute: async () => (await this.#editFor(tabId, symbol, input.name, true))?.edit ?? null,
    });
  }

  /**
   * What is typed while the server works moves the edit's places, unless they have to be those of the present texts. Null,
   * with a notice, when there is no edit that fits.
   */
  async #editFor(
    tabId: string,
    symbol: RenamedSymbol,
    newName: string,
    isForPresent = false,
  ): Promise<RenameEdit | null> {
    const { allTabs, editor, notify } = this.#context;
    const refuse = (message: string, isError = false): null => {
      notify(message, isError);
      return null;
    };
    await this.#sync.syncWorkspace();
    const document = this.#requests.documentContext(tabId);
    const position = this.#context.resolve(tabId)?.handle.view === symbol.view ? placeOf(symbol) : null;
    if (!document || !position) return refuse(t('language.renameStale'));
    const texts = allTabs().flatMap(({ id }) => {
      const view = editor(id)?.view;
      return view ? [{ view, doc: view.state.doc }] : [];
    });
    const isUnchanged = (): boolean => texts.every(({ view, doc }) => view.state.doc === doc);
    const madeFor = markOpenTexts(this.#context);
    const params = { method: 'textDocument/rename', position, extra: { newName } } as const;
    const outcome = await this.#requests.outcome(document, params, isUnchanged);
    if ((isForPresent || outcome.status === 'cancelled') && !isUnchanged()) return refuse(t('language.renameStale'));
    if (outcome.status === 'cancelled') return null;
    if (outcome.status === 'failed') return refuse(t('navigation.failed', { error: outcome.error }), true);
    return outcome.status === 'answered' && changesSomething(outcome.value)
      ? { edit: outcome.value, madeFor }
      : refuse(t('language.renameUnavailable'));
  }
}

/** Where the symbol stands by now. Null when it was changed itself. */
function placeOf({ view, text, from, to, at }: RenamedSymbol): LspPosition | null {
  const changes = text.changesSince();
  if (!changes.empty && changes.touchesRange(from, to) !== false) return null;
  return positionAtOffset(view.state.doc, changes.mapPos(at));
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
