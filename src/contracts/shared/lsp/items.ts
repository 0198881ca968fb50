/** Code lenses, selection ranges, hierarchy items and renames, as fresh records of admitted fields. */
import { isPlainRecord } from '../channels/checks.ts';
import { filePath } from '../channels/file-arguments.ts';
import {
  MAX_CODE_LENS_ARGUMENTS,
  MAX_CODE_LENS_COMMAND_CHARS,
  MAX_CODE_LENS_PAYLOAD_CHARS,
  MAX_CODE_LENS_TITLE_CHARS,
  MAX_CODE_LENSES,
  MAX_FILE_OPERATION_ENTRIES,
  MAX_HIERARCHY_DETAIL_CHARS,
  MAX_HIERARCHY_NAME_CHARS,
  MAX_HIERARCHY_TAGS,
  MAX_HIERARCHY_URI_CHARS,
  MAX_SELECTION_DEPTH,
} from './limits.ts';
import {
  admittedEntries,
  boundedData,
  comparePositions,
  isBoundedText,
  isFilledText,
  lspRange,
  payloadChars,
  type LspRange,
} from './protocol.ts';
import type { LspFileRename } from './records.ts';

export interface LspCommand {
  readonly title: string;
  readonly command: string;
  /**
   * Absent when the server gave none; an empty list is kept as given.
   */
  readonly arguments?: readonly unknown[];
}

/** A lens without a command still has to be resolved. */
export interface LspCodeLens {
  readonly range: LspRange;
  readonly command?: LspCommand;
  readonly data?: unknown;
}

export interface LspHierarchyItem {
  readonly name: string;
  readonly kind: number;
  readonly uri: string;
  readonly range: LspRange;
  readonly selectionRange: LspRange;
  readonly detail?: string;
  readonly tags?: readonly number[];
  readonly data?: unknown;
}

/**
 * A command name with a line break, tab or other control character is refused; a title is not
 * tested for them.
 */
const CONTROL_CHARACTER = /[\0-\x1f\x7f]/;
const LAST_SYMBOL_KIND = 26;

/**
 * Null means refused. The caller must keep that apart from a lens that has no command.
 */
export function normalizeCodeLensCommand(value: unknown): LspCommand | null {
  if (!isPlainRecord(value)) return null;
  const { title, command, arguments: given } = value;
  if (!isBoundedText(title, MAX_CODE_LENS_TITLE_CHARS)) return null;
  if (!isBoundedText(command, MAX_CODE_LENS_COMMAND_CHARS) || CONTROL_CHARACTER.test(command)) return null;
  if (given === undefined) return { title, command };
  // Too many arguments refuse the command instead of being cut, since a command run with part of
  // its arguments would do something else. The list itself is passed on, not a copy.
  return Array.isArray(given) && given.length <= MAX_CODE_LENS_ARGUMENTS ? { title, command, arguments: given } : null;
}

export function normalizeCodeLens(value: unknown): LspCodeLens | null {
  if (!isPlainRecord(value)) return null;
  const { data } = value;
  const range = lspRange(value['range']);
  // An absent or null command gives undefined, a lens still to be resolved; a malformed one gives
  // null and drops the lens.
  const command = value['command'] == null ? undefined : normalizeCodeLensCommand(value['command']);
  if (range === null || command === null) return null;
  // Data and arguments share one budget: 200 Ki and 100 Ki characters each fit 256 Ki alone, but
  // are refused together. A cyclic value counts as infinite and is refused too.
  if (payloadChars(data) + payloadChars(command?.arguments) > MAX_CODE_LENS_PAYLOAD_CHARS) return null;
  return { range, ...(command && { command }), ...(data !== undefined && { data }) };
}

/**
 * The list is cut before its entries are checked, so a refused lens is not replaced by one beyond
 * the limit.
 */
export function normalizeCodeLenses(answer: unknown): LspCodeLens[] {
  return admittedEntries(answer, MAX_CODE_LENSES, normalizeCodeLens);
}

/** A selection range and its parents, innermost first, as far as each contains the one before it. */
export function chain(value: unknown): LspRange[] {
  const ranges: LspRange[] = [];
  // The depth limit also ends a parent link that leads back to itself, because equal ranges
  // contain each other and would never break the loop.
  for (let link = value; isPlainRecord(link) && ranges.length < MAX_SELECTION_DEPTH; link = link['parent']) {
    const range = lspRange(link['range']);
    const inner = ranges.at(-1);
    // A bad link ends the chain but keeps what came before. Columns 5–6 inside 4–8 with a next
    // parent of 5–9 on the same line gives two ranges.
    if (range === null || (inner !== undefined && !contains(range, inner))) break;
    ranges.push(range);
  }
  return ranges;
}

/** One chain for each of so many positions, from a server's answer or from the host's lists of ranges; else null. */
export function normalizeSelectionRanges(answer: unknown, positions: number): LspRange[][] | null {
  // Chains belong to positions by index, so an answer of another length cannot be assigned to
  // them.
  if (!Array.isArray(answer) || answer.length !== positions) return null;
  // Turns a flat list into the nested form that chain reads, building from the last range inwards:
  // [a, b] becomes a with parent b, whose parent is null.
  const linked = (ranges: readonly unknown[]): unknown =>
    ranges.slice(0, MAX_SELECTION_DEPTH).reduceRight((parent, range) => ({ range, parent }), null);
  // A malformed entry becomes an empty chain and keeps its place, so later chains still match
  // their positions.
  return answer.map((entry) => chain(Array.isArray(entry) ? linked(entry) : entry));
}

/**
 * Shared bounds count as contained, so a parent may equal its child.
 */
function contains(outer: LspRange, inner: LspRange): boolean {
  return comparePositions(outer.start, inner.start) <= 0 && comparePositions(outer.end, inner.end) >= 0;
}

/**
 * A bad required member or oversized data refuses the item; a bad detail or tag is merely left
 * out.
 */
export function hierarchyItem(value: unknown): LspHierarchyItem | null {
  if (!isPlainRecord(value)) return null;
  const { name, kind, uri, detail, tags: givenTags, data } = value;
  const range = lspRange(value['range']);
  const selectionRange = lspRange(value['selectionRange']);
  if (!isFilledText(name, MAX_HIERARCHY_NAME_CHARS) || !isFilledText(uri, MAX_HIERARCHY_URI_CHARS)) return null;
  if (!isInteger(kind) || kind < 1 || kind > LAST_SYMBOL_KIND) return null;
  if (range === null || selectionRange === null || !boundedData(data)) return null;
  // Filtering comes before the cut, so entries that are no integers do not use up the tag limit.
  const tags = Array.isArray(givenTags) ? givenTags.filter(isInteger).slice(0, MAX_HIERARCHY_TAGS) : [];
  return {
    name,
    kind,
    uri,
    range,
    selectionRange,
    ...(isFilledText(detail, MAX_HIERARCHY_DETAIL_CHARS) && { detail }),
    ...(tags.length > 0 && { tags }),
    ...(data !== undefined && { data }),
  };
}

/**
 * Adds the type guard that Number.isInteger lacks, which also lets filter narrow the tags.
 */
function isInteger(value: unknown): value is number {
  return Number.isInteger(value);
}

/** All or nothing: the renames of one file operation. */
export function fileRenames(value: unknown): LspFileRename[] | null {
  if (!Array.isArray(value) || value.length === 0 || value.length > MAX_FILE_OPERATION_ENTRIES) return null;
  const renames = admittedEntries<LspFileRename>(value, MAX_FILE_OPERATION_ENTRIES, (entry) => {
    if (!isPlainRecord(entry)) return null;
    const { oldPath, newPath, isFolder = false } = entry;
    if (!pathText(oldPath) || !pathText(newPath) || typeof isFolder !== 'boolean') return null;
    // The flag is written only when true; an absent one means false.
    return { oldPath, newPath, ...(isFolder && { isFolder }) };
  });
  // Refused entries are missing from the list, so a shorter result means that at least one was
  // bad: two good renames of three give null.
  return renames.length === value.length ? renames : null;
}

/**
 * Here null from the path check means acceptance, the reverse of the normalizers above.
 */
function pathText(value: unknown): value is string {
  return filePath(value, 'path') === null;
}
