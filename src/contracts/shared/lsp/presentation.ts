/**
 * What a server says about colours, links, folding and linked editing, as fresh records of admitted
 * fields. The host runs these before an answer leaves it, and the window again before it draws one.
 */
import { isPlainRecord } from '../channels/checks.ts';
import { isWholeNumber } from '../records/members.ts';
import {
  MAX_ADDITIONAL_COLOR_EDITS,
  MAX_COLOR_LABEL_CHARS,
  MAX_COLOR_PRESENTATIONS,
  MAX_DOCUMENT_COLORS,
  MAX_DOCUMENT_LINKS,
  MAX_FOLDING_RANGES,
  MAX_LINK_TARGET_CHARS,
  MAX_LINK_TOOLTIP_CHARS,
  MAX_LINKED_EDITING_RANGES,
  MAX_WORD_PATTERN_CHARS,
} from './limits.ts';
import {
  admittedEntries,
  comparePositions,
  isBoundedText,
  isFilledText,
  isLspColor,
  lspRange,
  normalizeTextEdits,
  textEdit,
  type LspColor,
  type LspRange,
  type LspTextEdit,
} from './protocol.ts';

export interface LspColorInformation {
  readonly range: LspRange;
  readonly color: LspColor;
}

export interface LspColorPresentation {
  readonly label: string;
  /**
   * Absent when the server sent no edit; a malformed one drops the presentation.
   */
  readonly textEdit?: LspTextEdit;
  readonly additionalTextEdits?: readonly LspTextEdit[];
}

export interface LspDocumentLink {
  readonly range: LspRange;
  readonly target: string;
  readonly tooltip?: string;
}

export const FOLDING_KINDS = ['comment', 'imports', 'region'] as const;

/**
 * The end line is greater than the start line in each admitted fold.
 */
export interface LspFoldingRange {
  readonly startLine: number;
  readonly endLine: number;
  readonly startCharacter?: number;
  readonly endCharacter?: number;
  /**
   * Absent also when the server names a kind that is not in the list.
   */
  readonly kind?: (typeof FOLDING_KINDS)[number];
}

export interface LspLinkedEditingRanges {
  readonly ranges: readonly LspRange[];
  readonly wordPattern?: string;
}

export function normalizeDocumentColors(answer: unknown): LspColorInformation[] {
  return admittedEntries(answer, MAX_DOCUMENT_COLORS, (entry) => {
    if (!isPlainRecord(entry) || !isLspColor(entry['color'])) return null;
    // Copying the four components leaves behind any other member of the server's colour.
    const { red, green, blue, alpha } = entry['color'];
    const range = lspRange(entry['range']);
    // A null range makes the whole expression null, which drops the entry.
    return range && { range, color: { red, green, blue, alpha } };
  });
}

/** One bad edit drops its whole presentation: half of it would leave a broken text. */
export function normalizeColorPresentations(answer: unknown): LspColorPresentation[] {
  return admittedEntries(answer, MAX_COLOR_PRESENTATIONS, (entry) => {
    if (!isPlainRecord(entry)) return null;
    // The default replaces only undefined. An explicit null is no list, and refuses the
    // presentation below.
    const { label, additionalTextEdits: given = [] } = entry;
    // Trimming serves only the test for a blank label; the label is returned with its spaces.
    if (!isBoundedText(label, MAX_COLOR_LABEL_CHARS) || label.trim() === '') return null;
    // Undefined stands for no edit and null for a malformed one, and the check below depends on
    // the difference.
    const edit = entry['textEdit'] === undefined ? undefined : textEdit(entry['textEdit']);
    const additionalTextEdits = normalizeTextEdits(given, MAX_ADDITIONAL_COLOR_EDITS);
    // The normalized list is shorter if an edit was bad or the limit cut it, so 17 good edits
    // become 16 and drop the presentation as well.
    if (edit === null || !Array.isArray(given) || additionalTextEdits.length < given.length) return null;
    return { label, ...(edit && { textEdit: edit }), ...(additionalTextEdits.length > 0 && { additionalTextEdits }) };
  });
}

export function normalizeDocumentLinks(answer: unknown): LspDocumentLink[] {
  return admittedEntries(answer, MAX_DOCUMENT_LINKS, (entry) => {
    if (!isPlainRecord(entry)) return null;
    const { target, tooltip } = entry;
    const range = lspRange(entry['range']);
    // A link without a target is dropped, even where a server means to supply the target later.
    if (range === null || !isFilledText(target, MAX_LINK_TARGET_CHARS)) return null;
    // An empty or overlong tooltip costs only the tooltip, not the link.
    return { range, target, ...(isFilledText(tooltip, MAX_LINK_TOOLTIP_CHARS) && { tooltip }) };
  });
}

export function normalizeFoldingRanges(answer: unknown): LspFoldingRange[] {
  return admittedEntries(answer, MAX_FOLDING_RANGES, (entry) => {
    if (!isPlainRecord(entry)) return null;
    const { startLine, endLine, startCharacter, endCharacter } = entry;
    // A fold within one line hides nothing: start 4 and end 4 is dropped, start 4 and end 5 stays.
    if (!isWholeNumber(startLine) || !isWholeNumber(endLine) || endLine <= startLine) return null;
    // Finding the kind in the list gives it its narrow type; an unknown kind is left out and the
    // fold stays.
    const kind = FOLDING_KINDS.find((known) => known === entry['kind']);
    return {
      startLine,
      endLine,
      ...(isWholeNumber(startCharacter) && { startCharacter }),
      ...(isWholeNumber(endCharacter) && { endCharacter }),
      ...(kind && { kind }),
    };
  });
}

/** All or nothing: at least two ranges, of which none overlap. They stay in the server's order. */
export function normalizeLinkedEditingRanges(answer: unknown): LspLinkedEditingRanges | null {
  if (!isPlainRecord(answer)) return null;
  const { ranges: given, wordPattern } = answer;
  // Too many ranges refuse the answer instead of being cut, since editing only some of the linked
  // places would make them differ.
  if (!Array.isArray(given) || given.length < 2 || given.length > MAX_LINKED_EDITING_RANGES) return null;
  const ranges = admittedEntries(given, MAX_LINKED_EDITING_RANGES, lspRange);
  if (ranges.length < given.length) return null;
  // Sorting makes a copy, so the returned ranges keep their order.
  const sorted = ranges.toSorted((first, second) => comparePositions(first.start, second.start));
  // Once sorted by start, comparing neighbours is enough, as no range ends before it starts.
  // Ranges may touch: on one line, 4–8 and 8–12 pass, while 4–8 and 7–12 compare as 7 − 8 = −1 and
  // refuse the whole answer.
  if (sorted.some(({ start }, index) => index > 0 && comparePositions(start, sorted[index - 1]!.end) < 0)) return null;
  return { ranges, ...(isFilledText(wordPattern, MAX_WORD_PATTERN_CHARS) && { wordPattern }) };
}

/**
 * Each function is called with the answer alone, so on-type formatting gets the default limit of
 * normalizeTextEdits.
 */
const NORMALIZERS = new Map<string, (answer: unknown) => unknown>([
  ['textDocument/documentColor', normalizeDocumentColors],
  ['textDocument/colorPresentation', normalizeColorPresentations],
  ['textDocument/documentLink', normalizeDocumentLinks],
  ['textDocument/foldingRange', normalizeFoldingRanges],
  ['textDocument/onTypeFormatting', normalizeTextEdits],
  ['textDocument/linkedEditingRange', normalizeLinkedEditingRanges],
]);

/**
 * Taken from the table's keys, so a method added there is listed here too.
 */
export const LSP_PRESENTATION_METHODS: ReadonlySet<string> = new Set(NORMALIZERS.keys());

/** The admitted part of a presentation method's answer; that of any other method passes unchanged. */
export function boundPresentationResult(method: string, answer: unknown): unknown {
  const normalize = NORMALIZERS.get(method);
  if (normalize === undefined) return answer;
  // No answer stays null; the list normalizers would turn it into an empty list.
  return answer == null ? null : normalize(answer);
}
