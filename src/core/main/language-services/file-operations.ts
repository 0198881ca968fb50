/** Which renames concern a server, and how the edits of several servers become one. */
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { admittedEntries, isFilledText, textEdit } from '#contracts/shared/lsp/protocol.ts';
import type { LspFileRename } from '#contracts/shared/lsp/records.ts';
import { globToRegExp, type GlobMatcher } from '#core/shared/files/glob.ts';
import { MAX_FILE_OPERATION_EDIT_FILES, MAX_FILE_OPERATION_TEXT_EDITS, MAX_FILTERS, MAX_GLOB_CHARS } from './limits.ts';
import { memberOf } from './member-of.ts';

export type FileOperation = 'willRename' | 'didRename';

export interface FileOperationFilter {
  /**
   * When absent, the filter is taken as one for `file`.
   */
  readonly scheme?: string;
  /** For whole absolute paths with "/" between their parts. */
  readonly glob: GlobMatcher;
  /**
   * When absent, the filter takes files and folders alike.
   */
  readonly matches?: 'file' | 'folder';
}

type Entry = Readonly<Record<string, unknown>>;

/**
 * Holds either `documentChanges` or `changes`, never both.
 */
export interface MergedWorkspaceEdit {
  readonly documentChanges?: readonly Entry[];
  readonly changes?: Readonly<Record<string, readonly Entry[]>>;
  readonly changeAnnotations?: Entry;
}

/** The filters that a server declared; what is malformed is left out. */
export function fileOperationFilters(capabilities: unknown, operation: FileOperation): FileOperationFilter[] {
  const declared = memberOf(capabilities, 'workspace', 'fileOperations', operation, 'filters');
  return admittedEntries<FileOperationFilter>(declared, MAX_FILTERS, (filter) => {
    const scheme = memberOf(filter, 'scheme');
    const pattern = memberOf(filter, 'pattern', 'glob');
    const matches = memberOf(filter, 'pattern', 'matches');
    // Only a literal `true` turns case off; any other value leaves the glob case-sensitive.
    const caseSensitive = memberOf(filter, 'pattern', 'options', 'ignoreCase') !== true;
    if (!isFilledText(pattern, MAX_GLOB_CHARS)) return null;
    // A glob that cannot be compiled costs only its own filter, and the server's other filters
    // still count.
    try {
      return {
        ...(typeof scheme === 'string' && { scheme }),
        glob: globToRegExp(pattern, true, { caseSensitive }),
        ...((matches === 'file' || matches === 'folder') && { matches }),
      };
    } catch {
      return null;
    }
  });
}

/**
 * Only the old path is tested; where the file goes plays no part. Backslashes become "/" first,
 * because the globs are written for that separator.
 */
export function fileOperationMatches(filters: readonly FileOperationFilter[], rename: LspFileRename): boolean {
  const path = rename.oldPath.replaceAll('\\', '/');
  const kind = rename.isFolder ? 'folder' : 'file';
  // `matches` falls back to the kind of this very rename, so a filter without it passes the
  // comparison below.
  return filters.some(({ scheme = 'file', matches = kind, glob }) => {
    return scheme === 'file' && matches === kind && glob.test(path);
  });
}

/** Null when there is nothing to apply. Throws beyond the limits, since half an import update breaks a project. */
export function mergeFileOperationEdits(answers: readonly unknown[]): MergedWorkspaceEdit | null {
  const kept = answers.filter(isPlainRecord);
  // Two servers may use the same annotation id for different things, so ids get the index of their
  // answer: `id` of the second becomes `1:id`. The index counts only the answers kept, and a
  // single answer keeps its ids as they are. Edits and annotations must take the same prefix, or
  // they no longer find each other.
  const prefixOf = (index: number): string => (kept.length > 1 ? `${index}:` : '');
  const entries = kept.flatMap((answer, index) => documentEntries(answer, prefixOf(index)));
  const edits = entries.reduce((sum, entry) => sum + entry.edits.length, 0);
  // Counted before entries are joined by file, so a file that two servers edit counts twice.
  if (entries.length > MAX_FILE_OPERATION_EDIT_FILES || edits > MAX_FILE_OPERATION_TEXT_EDITS)
    throw new Error('The import update is larger than Vorn applies at once');
  if (entries.length === 0) return null;

  const annotations = kept.flatMap(({ changeAnnotations }, index) =>
    entriesOf(changeAnnotations).map(([id, annotation]) => [prefixOf(index) + id, annotation] as const),
  );
  const annotated = annotations.length > 0 && { changeAnnotations: Object.fromEntries(annotations) };
  // One answer with this form is enough to choose it for all, because `changes` has no place for a
  // create, rename or delete.
  if (kept.some(({ documentChanges }) => Array.isArray(documentChanges)))
    return { documentChanges: entries.map(({ change }) => change), ...annotated };
  // Here each entry came from `changes`, so each has a file to be grouped by. Edits of one file
  // follow each other in the order of the answers.
  const byUri = [...Map.groupBy(entries, ({ uri }) => uri)];
  const changes = Object.fromEntries(byUri.map(([uri, group]) => [uri, group.flatMap((entry) => entry.edits)]));
  return { changes, ...annotated };
}

/**
 * One change in both forms, so that the choice between them can wait until all answers have been
 * read.
 */
interface DocumentEntry {
  /** As it stands in `documentChanges`. */
  readonly change: Entry;
  /** Empty for a create, rename or delete. */
  readonly uri: string;
  /**
   * The same list as in `change`, kept apart for counting and for joining by file.
   */
  readonly edits: readonly Entry[];
}

function documentEntries({ changes, documentChanges }: Entry, prefix: string): DocumentEntry[] {
  const entries: DocumentEntry[] = [];
  for (const [uri, given] of entriesOf(changes)) {
    const edits = annotatedEdits(given, prefix);
    // The `changes` form tells no version, hence the null. Malformed and empty lists both end
    // here.
    if (edits?.length) entries.push({ uri, edits, change: { textDocument: { uri, version: null }, edits } });
  }
  for (const change of Array.isArray(documentChanges) ? documentChanges.filter(isPlainRecord) : []) {
    // Without a text document it can only be a create, rename or delete, which must have a `kind`.
    // Its place among the edits is kept, since a later edit may concern the renamed file.
    if (change['textDocument'] === undefined) {
      if (typeof change['kind'] === 'string') entries.push({ uri: '', edits: [], change: annotate(change, prefix) });
      continue;
    }
    const uri = memberOf(change, 'textDocument', 'uri');
    const edits = annotatedEdits(change['edits'], prefix);
    // Spreading the change keeps its text document as given, with the version.
    if (edits && typeof uri === 'string') entries.push({ uri, edits, change: { ...change, edits } });
  }
  return entries;
}

/**
 * Null when the list or any edit in it is malformed: a file gets all of a server's edits or none.
 */
function annotatedEdits(edits: unknown, prefix: string): Entry[] | null {
  if (!Array.isArray(edits) || edits.some((edit) => textEdit(edit) === null)) return null;
  return edits.map((edit: Entry) => annotate(edit, prefix));
}

function annotate(entry: Entry, prefix: string): Entry {
  const { annotationId } = entry;
  return typeof annotationId === 'string' ? { ...entry, annotationId: prefix + annotationId } : entry;
}

function entriesOf(value: unknown): [string, unknown][] {
  return isPlainRecord(value) ? Object.entries(value) : [];
}
