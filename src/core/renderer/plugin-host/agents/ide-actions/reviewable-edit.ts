/*
 * Turns the files an agent prepared into one edit for the review, and lists beside it the texts
 * that edit was computed from. The whole input is checked first, and a path that does not resolve
 * fails the call, so a partial edit is never returned. Operations keep the order of the files.
 */
import { isIdePreparedEdit, type IdePreparedFile } from '#contracts/shared/ai-tasks/changes/prepared-edit.ts';
import { editorText } from '#core/shared/text/line-endings.ts';
import type { ComputedBaseline } from '../../../workbench/editor/refactoring/contract.ts';
import { fail, type ResolvedPath, type ReviewableEdit } from './contract.ts';

/** What an agent prepared, as an edit for the review. Its texts are those of an editor: line feeds, and no mark. */
export function reviewableEdit(
  prepared: unknown,
  resolvePath: ((relativePath: string) => ResolvedPath | null) | undefined,
): ReviewableEdit {
  if (!resolvePath || !isIdePreparedEdit(prepared)) fail('ide_action_snapshot_invalid');
  const resolved = (path: string): ResolvedPath => resolvePath(path) ?? fail('ide_action_path_invalid');
  const changes = prepared.files.map((file) => changesOf(file, resolved));
  return {
    edit: { documentChanges: changes.flatMap(({ operations }) => operations) },
    computedBaselines: changes.flatMap(({ baselines }) => baselines),
    label: 'AI',
  };
}

function changesOf(
  { kind, path, from, before, after }: IdePreparedFile,
  resolved: (path: string) => ResolvedPath,
): { readonly operations: readonly object[]; readonly baselines: readonly ComputedBaseline[] } {
  const target = resolved(path);
  const initial = from === null ? target : resolved(from);
  // null stays null instead of becoming an empty text, so a baseline can tell a missing file from
  // an empty one.
  const [old, text] = [before, after].map((each) => (each === null ? null : editorText(each))) as [
    string | null,
    string | null,
  ];
  const baselines: ComputedBaseline[] = [{ filePath: initial.filePath, content: old }];
  const operations: object[] = [];
  if (kind === 'rename') {
    // A rename touches two paths: the old one is expected to hold its text, the new one nothing.
    baselines.push({ filePath: target.filePath, content: null });
    operations.push({ kind, oldUri: initial.uri, newUri: target.uri, options: { overwrite: false } });
  }
  if (kind === 'create') operations.push({ kind, uri: target.uri, options: { overwrite: false } });
  // The else belongs to this test alone, so a create or rename also reaches the text edit. Its
  // file operation comes first because the edit addresses the target, which exists only
  // afterwards.
  if (kind === 'delete') operations.push({ kind, uri: target.uri, options: { recursive: false } });
  else {
    const textDocument = { uri: target.uri, version: null };
    operations.push({ textDocument, edits: [{ range: wholeRange(old ?? ''), newText: text ?? '' }] });
  }
  return { operations, baselines };
}

export function wholeRange(text: string) {
  const lines = text.split('\n');
  return {
    start: { line: 0, character: 0 },
    end: { line: lines.length - 1, character: lines.at(-1)!.length },
  };
}
