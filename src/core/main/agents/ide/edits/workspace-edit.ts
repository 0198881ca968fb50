/** Language servers' edits, made safe to use on the texts of an agent's copy of a project. */
import path from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { validateAgentActionGraph } from '#contracts/shared/ai-tasks/graph.ts';
import { IDE_REFACTORING_LIMITS as LIMITS } from '#contracts/shared/ai-tasks/refactoring/limits.ts';
import {
  ideRefactoringRange,
  type IdeTextEdit,
  type IdeVerification,
  type IdeWorkspaceEdit,
} from '#contracts/shared/ai-tasks/refactoring/values.ts';
import { portablePathIssue } from '#contracts/shared/files/portable-path.ts';
import type { LspPosition } from '#contracts/shared/lsp/protocol.ts';
import { isRecord } from '#contracts/shared/records/members.ts';
import { IdeRefactoringError } from './errors.ts';

export type DocumentChange = NonNullable<IdeWorkspaceEdit['documentChanges']>[number];

/** A file as it was before the first step; null for one that did not exist. */
export interface IdeBaseline {
  /**
   * Relative to the root and split by forward slashes on all platforms, as snapshotRelativePath
   * returns it.
   */
  readonly path: string;
  readonly content: string | null;
}

const MEMBERS: readonly string[] = ['changes', 'documentChanges', 'changeAnnotations'];

/**
 * The never return type lets TypeScript narrow the checked value after each guard that calls this.
 */
function refuse(message: string): never {
  throw new IdeRefactoringError('ide_refactoring_edit_invalid', message);
}

/** The URIs of its resource operations are checked where they are used. */
export function validateIdeWorkspaceEdit(value: unknown): asserts value is IdeWorkspaceEdit {
  // Runs before anything walks the value, so the loops below work on input already held to the
  // byte limit.
  if (!validateAgentActionGraph(value, LIMITS.bytes) || !isRecord(value)) {
    refuse('Language server returned an invalid or oversized edit');
  }
  if (Object.keys(value).some((name) => !MEMBERS.includes(name))) refuse('Unknown workspace edit fields');
  // Shared by both members, so the edit limit holds for the whole workspace edit and cannot be
  // doubled by splitting the edits between changes and documentChanges.
  let count = 0;
  const checkTextEdits = (edits: unknown): void => {
    if (!Array.isArray(edits)) refuse('Invalid text edits');
    count += edits.length;
    const areValid = edits.every(
      (edit) => isRecord(edit) && typeof edit['newText'] === 'string' && ideRefactoringRange(edit['range']),
    );
    if (count > LIMITS.edits || !areValid) refuse('Invalid text edits');
  };
  const { changes, documentChanges } = value;
  if (changes !== undefined) {
    if (!isRecord(changes) || Object.keys(changes).length > LIMITS.files) refuse('Invalid file edit map');
    for (const edits of Object.values(changes)) checkTextEdits(edits);
  }
  if (documentChanges === undefined) return;
  if (!Array.isArray(documentChanges) || documentChanges.length > LIMITS.edits) refuse('Invalid document changes');
  for (const change of documentChanges as readonly unknown[]) {
    if (!isRecord(change)) refuse('Invalid document change');
    // A change with a textDocument is a text edit whatever else it holds; only the others need a
    // known kind.
    if ('textDocument' in change) {
      const { textDocument } = change;
      if (!isRecord(textDocument) || typeof textDocument['uri'] !== 'string') refuse('Missing document URI');
      checkTextEdits(change['edits']);
    } else if (!['create', 'rename', 'delete'].includes(change['kind'] as string)) refuse('Unknown resource operation');
  }
}

/** Where a language server's file lies in the copy. The copy itself is no target. */
export function snapshotRelativePath(root: string, uri: string): string {
  let file: string;
  try {
    // Throws for other schemes such as http, and also decodes, so a%20b.ts becomes a b.ts.
    file = fileURLToPath(uri);
  } catch {
    throw new IdeRefactoringError('ide_refactoring_path_invalid', 'Language server returned a non-file URI');
  }
  const relative = path.relative(root, file).split(path.sep).join('/');
  if (portablePathIssue(relative) !== null) {
    throw new IdeRefactoringError('ide_refactoring_path_invalid', 'Language server edit leaves the snapshot root');
  }
  return relative;
}

/**
 * The way back from snapshotRelativePath: splits at the slashes, joins with the platform's
 * separator and encodes the result as a URI.
 */
export function fileUri(root: string, relative: string): string {
  return pathToFileURL(path.join(root, ...relative.split('/'))).href;
}

/**
 * The offset at which each line begins. An empty text has one line, and a text that ends with a
 * line feed has an empty last one: ab and a line feed give 0 and 3.
 */
function lineStartsOf(text: string): number[] {
  const starts = [0];
  for (let at = text.indexOf('\n'); at >= 0; at = text.indexOf('\n', at + 1)) starts.push(at + 1);
  return starts;
}

/** Where a line ends, before its line feed and a carriage return before that. */
function lineEndOf(text: string, starts: readonly number[], line: number): number {
  const next = starts[line + 1];
  const end = next === undefined ? text.length : next - 1;
  return end > starts[line]! && text[end - 1] === '\r' ? end - 1 : end;
}

/** Applies the edits of one file, all of which speak of the given text. */
export function applyIdeTextEdits(text: string, edits: readonly Pick<IdeTextEdit, 'range' | 'newText'>[]): string {
  // Offsets are worked out once from the original text, so no edit shifts the position of another.
  const starts = lineStartsOf(text);
  const offsetOf = ({ line, character }: LspPosition): number => {
    const start = starts[line];
    // A position right at the line's end is allowed, but one past it is refused and not clamped,
    // since it shows that the server had another text in mind.
    if (start === undefined || start + character > lineEndOf(text, starts, line)) {
      throw new IdeRefactoringError('ide_refactoring_range_invalid', 'Edit position is outside the captured document');
    }
    return start + character;
  };
  // Sorted from the back of the text to the front. At the same start the longer edit comes first,
  // and equal ranges go by descending index. As the result is reversed at the end, insertions at
  // one place keep the order they were given in.
  const resolved = edits
    .map(({ range, newText }, index) => ({ from: offsetOf(range.start), to: offsetOf(range.end), newText, index }))
    .toSorted((left, right) => right.from - left.from || right.to - left.to || right.index - left.index);
  // The start of the edit handled last, which the next one must not reach beyond. Infinity lets
  // the first pass.
  let before = Infinity;
  const parts: string[] = [];
  let rest = text.length;
  for (const { from, to, newText } of resolved) {
    // Ending exactly where the later edit starts is fine: in abcd, 2 to 4 sets the bound to 2, and
    // 0 to 2 still passes. An end before its own start is refused here too.
    if (to > before || to < from) throw new IdeRefactoringError('ide_refactoring_edit_overlap', 'Text edits overlap');
    // Pushes the untouched text after the edit and then the new text, so the parts pile up back to
    // front. For abcd with x and y they are empty, y, empty, x.
    parts.push(text.slice(to, rest), newText);
    rest = from;
    before = from;
  }
  // What lies before the first edit is added last and comes out in front. Without edits this is
  // the whole text.
  return [...parts, text.slice(0, rest)].toReversed().join('');
}

/** From the start of a text to its end. */
function wholeRange(text: string): { readonly start: LspPosition; readonly end: LspPosition } {
  const starts = lineStartsOf(text);
  const line = starts.length - 1;
  return { start: { line: 0, character: 0 }, end: { line, character: lineEndOf(text, starts, line) - starts[line]! } };
}

/** What became of the files, as one edit of the person's own project. */
export function ideSnapshotDiff(
  originRoot: string,
  baselines: readonly IdeBaseline[],
  final: ReadonlyMap<string, string | null>,
): IdeWorkspaceEdit {
  // Only paths with a baseline are looked at, so a file that a step creates needs a baseline of
  // null, or the diff leaves it out.
  const documentChanges = baselines.flatMap(({ path: relative, content }): DocumentChange[] => {
    // A path missing from the final map counts as deleted, just like one that is null there.
    const after = final.get(relative) ?? null;
    if (after === content) return [];
    const uri = fileUri(originRoot, relative);
    if (after === null) return [{ kind: 'delete', uri }];
    // Replaces the whole text instead of finding the smallest change. For a new file the range is
    // that of an empty text, from 0:0 to 0:0.
    const edit = { textDocument: { uri }, edits: [{ range: wholeRange(content ?? ''), newText: after }] };
    // The create has to come first, as the text edit needs an existing file to work on.
    return content === null ? [{ kind: 'create', uri }, edit] : [edit];
  });
  return { documentChanges };
}

/**
 * Typed as unknown so that includes accepts a value that has not been checked yet.
 */
const STATUSES: readonly unknown[] = ['passed', 'failed', 'unavailable'];

/** Checks what a verifier answers before a result carries it. */
export function validateIdeRefactoringVerification(value: unknown): asserts value is IdeVerification {
  const isChecked = (part: unknown): part is Readonly<Record<string, unknown>> =>
    isRecord(part) && STATUSES.includes(part['status']) && typeof part['summary'] === 'string';
  const areTests = (tests: unknown): boolean => {
    if (!isChecked(tests)) return false;
    // A count of zero out of zero is allowed. Fractions, negative numbers and more passed than
    // total are not.
    const { passed, total, reasons } = tests;
    return (
      Number.isSafeInteger(passed) &&
      Number.isSafeInteger(total) &&
      (passed as number) >= 0 &&
      (total as number) >= (passed as number) &&
      Array.isArray(reasons) &&
      reasons.every((reason) => typeof reason === 'string')
    );
  };
  // The order counts: the size check and the record check come first, and the members are read
  // only if both hold.
  const isValid =
    validateAgentActionGraph(value, LIMITS.bytes) &&
    isRecord(value) &&
    isChecked(value['diagnostics']) &&
    isChecked(value['build']) &&
    areTests(value['tests']);
  if (!isValid) {
    throw new IdeRefactoringError('ide_refactoring_verification_invalid', 'Verifier returned an invalid result');
  }
}
