import type { Text } from '@codemirror/state';
import type { EditorView } from '@codemirror/view';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { lspRange, type LspPosition } from '#contracts/shared/lsp/protocol.ts';
import type { LspDocument } from '#contracts/shared/lsp/records.ts';
import { offsetOf, positionAtOffset } from '../base/text/positions.ts';
import type { CodeContext, LanguageRequester } from '../code/contract.ts';
import { markText, rangeSince, type TextMark } from '../contract.ts';
import { inlineRenameInput } from '../refactoring/actions/inline-rename.ts';
import type { ComputedEdit } from '../refactoring/contract.ts';
import type { LanguageDocumentSync } from './document-sync.ts';
import { markOpenTexts } from './open-texts.ts';

/** A name in an editor's text, with the place at which the person asked. */
interface RenamedSymbol {
  readonly view: EditorView;
  readonly text: TextMark;
  readonly from: number;
  readonly to: number;
  readonly at: number;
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
    const word = state.wordAt(from);
    const shown = word ? state.sliceDoc(word.from, word.to) : '';
    const symbol: RenamedSymbol = {
      view,
      text: markText(view),
      from: word?.from ?? from,
      to: word?.to ?? from,
      at: from,
    };
    let isWanted = true;
    const isCurrent = (): boolean => resolve(tabId)?.handle.view === view && view.state.doc === state.doc;
    const prepared = this.#prepare(document, symbol, shown, () => isWanted);
    // At once: what is typed until a slow server has answered belongs to the name.
    const input = await inlineRenameInput(view, shown, isCurrent, prepared);
    isWanted = input !== null && input.name !== shown;
    if (!isWanted) return;
    const name = await prepared;
    if (!input || name === '' || name === input.name) return;

    const answer = await this.#editFor(tabId, symbol, input.name);
    if (!answer) return;
    await reviewWorkspaceEdit(answer.edit, {
      label: t('language.renameLabel', { name, newName: input.name }),
      source: 'refactor',
      forcePreview: input.preview,
      madeFor: answer.madeFor,
      recompute: () => this.#editFor(tabId, symbol, input.name),
    });
  }

  /** The name that the server would rename; empty, with a notice while that is wanted, where there is none. */
  async #prepare(
    document: LspDocument,
    { text, at }: RenamedSymbol,
    word: string,
    isWanted: () => boolean,
  ): Promise<string> {
    const refuse = (message: string, isError = false): string => {
      if (isWanted()) this.#context.notify(message, isError);
      return '';
    };
    const request = { method: 'textDocument/prepareRename', position: positionAtOffset(text.doc, at) } as const;
    const prepared = await this.#requests.outcome(document, request, isWanted);
    // Some servers fail where there is no name, others answer nothing.
    if (prepared.status === 'failed' && !prepared.isRefused)
      return refuse(t('navigation.failed', { error: prepared.error }), true);
    const ofServer = prepared.status === 'answered' ? preparedName(prepared.value, text.doc, word) : word;
    const name = prepared.status === 'failed' ? '' : ofServer;
    return name === '' ? refuse(t('language.renameUnavailable')) : name;
  }

  /** What is typed while the server works moves the edit's places. Null, with a notice, when there is none. */
  async #editFor(tabId: string, symbol: RenamedSymbol, newName: string): Promise<ComputedEdit | null> {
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
    if (outcome.status === 'cancelled') return isUnchanged() ? null : refuse(t('language.renameStale'));
    if (outcome.status === 'failed') return refuse(t('navigation.failed', { error: outcome.error }), true);
    return outcome.status === 'answered' && changesSomething(outcome.value)
      ? { edit: outcome.value, madeFor }
      : refuse(t('language.renameUnavailable'));
  }
}

/** Where the symbol stands by now. Null when it was changed itself. */
function placeOf({ view, text, from, to, at }: RenamedSymbol): LspPosition | null {
  const { doc } = view.state;
  const place = rangeSince(text, doc, { from, to });
  return place && positionAtOffset(doc, place.from + at - from);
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
