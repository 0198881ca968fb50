import type { Text } from '@codemirror/state';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { MAX_COMPLETION_ITEMS } from '#contracts/shared/lsp/limits.ts';
import { admittedEntries, lspRange, type LspRange } from '#contracts/shared/lsp/protocol.ts';
import { offsetOf } from '../../base/text/positions.ts';
import type { TextMark } from '../../base/text/text-marks.ts';
import { withLineFeeds } from '../text-edit-changes.ts';

/** As the server sent it, and as it wants it back: only the label has been looked at. */
export interface CompletionItem {
  readonly label: string;
  readonly kind?: unknown;
  readonly detail?: unknown;
  readonly documentation?: unknown;
  readonly preselect?: unknown;
  readonly sortText?: unknown;
  readonly filterText?: unknown;
  readonly insertText?: unknown;
  readonly insertTextFormat?: unknown;
  readonly textEdit?: unknown;
  readonly additionalTextEdits?: unknown;
  readonly command?: unknown;
}

export interface CompletionEdit {
  readonly from: number;
  readonly to: number;
  readonly text: string;
  readonly isSnippet: boolean;
}

/** The editor's icon types with the protocol's kinds that each stands for. */
const KINDS_BY_TYPE = {
  text: [1, 15, 17, 18, 19],
  method: [2],
  function: [3],
  class: [4, 7, 22],
  property: [5, 10],
  variable: [6, 23],
  interface: [8],
  namespace: [9],
  constant: [11, 12, 16, 21],
  enum: [13, 20],
  keyword: [14, 24],
  type: [25],
};
const COMPLETION_KINDS = new Map<unknown, string>(
  Object.entries(KINDS_BY_TYPE).flatMap(([type, kinds]) => kinds.map((kind) => [kind, type] as const)),
);

const SNIPPET_FORMAT = 2;
const HIGHEST_BOOST = 99;
const { compare } = new Intl.Collator();

export function completionKindType(kind: unknown): string | undefined {
  return COMPLETION_KINDS.get(kind);
}

export function isCompletionItem(value: unknown): value is CompletionItem {
  return isPlainRecord(value) && typeof value['label'] === 'string';
}

export function completionItemsOf(answer: unknown): CompletionItem[] {
  const items = isPlainRecord(answer) ? answer['items'] : answer;
  return admittedEntries(items, MAX_COMPLETION_ITEMS, (item) => (isCompletionItem(item) ? item : null));
}

/** The items in the server's order of merit, spread evenly over the editor's boosts. */
export function rankItems(
  items: readonly CompletionItem[],
): { readonly item: CompletionItem; readonly boost: number }[] {
  const key = ({ sortText, label }: CompletionItem): string => (typeof sortText === 'string' ? sortText : label);
  const last = items.length - 1;
  const boostAt = (index: number): number =>
    last === 0 ? 0 : Math.round(HIGHEST_BOOST - (index * 2 * HIGHEST_BOOST) / last);
  return items
    .toSorted((first, second) => compare(key(first), key(second)))
    .map((item, index) => ({ item, boost: item.preselect === true ? HIGHEST_BOOST : boostAt(index) }));
}

function ownEdit({ textEdit }: CompletionItem): { readonly range: LspRange; readonly newText: string } | null {
  if (!isPlainRecord(textEdit) || typeof textEdit['newText'] !== 'string') return null;
  const range = lspRange(textEdit['range'] ?? textEdit['replace']);
  return range && { range, newText: textEdit['newText'] };
}

/**
 * What the typed word is matched with. An item may begin before the word, with a dot, a quote or `background-`: that
 * part is typed already. Null for an item that does not go on from it.
 */
export function matchTextOf(item: CompletionItem, doc: Text, wordStart: number): string | null {
  const text = typeof item.filterText === 'string' && item.filterText !== '' ? item.filterText : item.label.trim();
  const range = ownEdit(item)?.range;
  const typed = range ? doc.sliceString(Math.min(offsetOf(doc, range.start), wordStart), wordStart) : '';
  if (text.toLowerCase().startsWith(typed.toLowerCase())) return text.slice(typed.length) || text;
  return /[\p{L}\p{N}]/u.test(typed) ? null : text;
}

/** What accepting an item does to the text as it is now; its range is about the text that it was asked for. */
export function completionEditFor(
  item: CompletionItem,
  asked: TextMark,
  fallbackFrom: number,
  fallbackTo: number,
): CompletionEdit {
  const isSnippet = item.insertTextFormat === SNIPPET_FORMAT;
  const edit = ownEdit(item);
  if (!edit) {
    const text = typeof item.insertText === 'string' ? item.insertText : item.label;
    return { from: fallbackFrom, to: fallbackTo, text: withLineFeeds(text), isSnippet };
  }
  const changes = asked.changesSince();
  const from = changes.mapPos(offsetOf(asked.doc, edit.range.start), -1);
  const to = Math.max(changes.mapPos(offsetOf(asked.doc, edit.range.end), 1), fallbackTo);
  return { from, to, text: withLineFeeds(edit.newText), isSnippet };
}
