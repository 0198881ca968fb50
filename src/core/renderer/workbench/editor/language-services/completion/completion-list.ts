import {
  insertCompletionText,
  pickedCompletion,
  selectedCompletion,
  startCompletion,
  type Completion,
} from '@codemirror/autocomplete';
import type { EditorView } from '@codemirror/view';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { normalizeTextEdits } from '#contracts/shared/lsp/protocol.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import { markText, type TextMark } from '../../base/text/text-marks.ts';
import type { LanguageRequester } from '../../code/contract.ts';
import { renderLanguageDocumentation } from '../hover/documentation.ts';
import { completionDocumentation } from '../hover/markup.ts';
import { serverEditsToChanges } from '../text-edit-changes.ts';
import {
  completionEditFor,
  completionKindType,
  isCompletionItem,
  matchTextOf,
  rankItems,
  type CompletionItem,
} from './completion-items.ts';
import { insertSnippet } from './snippets.ts';

/** Commands that servers mean for the editor itself, and would not know if they got them back. */
const REOPEN_COMMAND = 'editor.action.triggerSuggest';
const EDITOR_COMMAND_PREFIX = 'editor.action.';

/** Each letter draws the list anew. The documentation of its selected item waits for a pause in the typing. */
const INFO_PAUSE_MS = 100;

/** An item, and the text that its ranges are about. */
interface PlacedItem {
  readonly item: CompletionItem;
  readonly mark: TextMark;
}

export interface CompletionListPorts {
  readonly tabId: string;
  readonly view: EditorView;
  readonly requests: LanguageRequester;
  readonly clock: Clock;
  /** False once the tab shows another editor, or none. */
  readonly isShown: () => boolean;
  /** What accepted items still ask for, such as the import of a name. */
  readonly accepted: Set<Promise<unknown>>;
}

/** One answer of a server, from the moment it is asked for: shows its items, and applies the chosen one. */
export class CompletionList {
  readonly #ports: CompletionListPorts;
  readonly #asked: TextMark;
  readonly #resolved = new Map<CompletionItem, PlacedItem>();
  #infosAsked = 0;

  constructor(ports: CompletionListPorts) {
    this.#ports = ports;
    this.#asked = markText(ports.view);
  }

  toCompletions(items: readonly CompletionItem[], wordStart: number): Completion[] {
    return rankItems(items).flatMap(({ item, boost }): Completion[] => {
      const label = matchTextOf(item, this.#asked.doc, wordStart);
      if (label === null) return [];
      const shown = item.label.trim();
      const type = completionKindType(item.kind);
      return [
        {
          label,
          boost,
          ...(shown !== label && { displayLabel: shown }),
          ...(typeof item.detail === 'string' && item.detail !== '' && { detail: item.detail }),
          ...(type !== undefined && { type }),
          info: async (picked) => ((await this.#isRead(picked)) ? await this.#completionInfo(item) : null),
          apply: (_view, picked, from, to) => this.#applyCompletion(item, picked, from, to),
        },
      ];
    });
  }

  /** Whether the item is still the selected one after a pause in which nobody asked for another's documentation. */
  async #isRead(picked: Completion): Promise<boolean> {
    const { accepted } = this.#ports;
    this.#infosAsked += 1;
    const asked = this.#infosAsked;
    await new Promise<void>((resolve) => this.#ports.clock.after(INFO_PAUSE_MS, resolve));
    // The host keeps one such request for each file: the documentation's would end that of an accepted item.
    while (accepted.size > 0) await Promise.allSettled(accepted);
    return asked === this.#infosAsked && selectedCompletion(this.#ports.view.state) === picked;
  }

  async #completionInfo(item: CompletionItem): Promise<HTMLElement | null> {
    // A detail alone is in the list already.
    const full = item.documentation == null ? ((await this.#resolveCompletionItem(item))?.item ?? item) : item;
    const parts = completionDocumentation(full);
    if (parts.length === 0 || !this.#ports.isShown()) return null;
    const info = await renderLanguageDocumentation(parts);
    info.classList.add('cm-lsp-info');
    return this.#ports.isShown() ? info : null;
  }

  #applyCompletion(item: CompletionItem, picked: Completion, wordFrom: number, cursor: number): void {
    const { view } = this.#ports;
    // Asked before the insertion: the server looks the item up at its place in the text.
    const hasEdits = Array.isArray(item.additionalTextEdits) && item.additionalTextEdits.length > 0;
    const resolving = hasEdits ? null : this.#resolveAccepted(item);
    const { from, to, text, isSnippet } = completionEditFor(item, this.#asked, wordFrom, cursor);
    if (isSnippet) insertSnippet(view, text, picked, from, to);
    else
      view.dispatch({ ...insertCompletionText(view.state, text, from, to), annotations: pickedCompletion.of(picked) });
    this.#finish(item, resolving).catch((error: unknown) => console.warn('[lsp] completion failed:', error));
  }

  async #finish(item: CompletionItem, resolving: Promise<PlacedItem | null> | null): Promise<void> {
    const own = { item, mark: this.#asked };
    const full = resolving ? ((await resolving) ?? own) : own;
    if (!this.#ports.isShown()) return;
    this.#applyAdditionalEdits(full);
    await this.#executeCommand(item.command ?? full.item.command);
  }

  #applyAdditionalEdits({ item, mark }: PlacedItem): void {
    const since = mark.changesSince();
    const changes = serverEditsToChanges(mark.doc, normalizeTextEdits(item.additionalTextEdits))
      // An import at the very start goes before a word that was completed there.
      .map(({ from, to, insert }) => ({
        from: since.mapPos(from, from === to ? -1 : 1),
        to: since.mapPos(to, -1),
        insert,
      }))
      .filter(({ from, to }) => from <= to);
    if (changes.length > 0) this.#ports.view.dispatch({ changes, userEvent: 'input.complete' });
  }

  async #executeCommand(wanted: unknown): Promise<void> {
    const { requests, tabId, view } = this.#ports;
    const { command, arguments: given } = isPlainRecord(wanted) ? wanted : ({} as Record<string, unknown>);
    if (command === REOPEN_COMMAND) startCompletion(view);
    if (typeof command !== 'string' || command === '' || command.startsWith(EDITOR_COMMAND_PREFIX)) return;
    const document = requests.documentContext(tabId);
    const extra = { command, ...(Array.isArray(given) && { arguments: given }) };
    if (document) await requests.request(document, { method: 'workspace/executeCommand', extra });
  }

  #resolveAccepted(item: CompletionItem): Promise<PlacedItem | null> {
    const { accepted, isShown } = this.#ports;
    const resolving = this.#resolveCompletionItem(item, isShown).finally(() => accepted.delete(resolving));
    accepted.add(resolving);
    return resolving;
  }

  /** With `isCurrent`, a request that was given up is made again. */
  async #resolveCompletionItem(item: CompletionItem, isCurrent?: () => boolean): Promise<PlacedItem | null> {
    const known = this.#resolved.get(item);
    if (known) return known;
    const { requests, tabId, view } = this.#ports;
    const document = requests.documentContext(tabId);
    if (!document) return null;
    const mark = markText(view);
    const params = { method: 'completionItem/resolve', extra: { item } } as const;
    const answer = await requests.request(document, params, { isCurrent });
    if (!isCompletionItem(answer)) return null;
    const placed = { item: answer, mark };
    this.#resolved.set(item, placed);
    return placed;
  }
}
