/*
 * Decides whether a reviewed set of files equals what a refactoring says it did. One side replays
 * the result's edit over its baselines, the other turns the reviewed files into pairs of texts
 * before and after. Both are keyed by path relative to the root and then compared path by path.
 * Whatever is malformed, repeated or does not fit counts as no match.
 */
import type { IdePreparedEdit } from '#contracts/shared/ai-tasks/changes/prepared-edit.ts';
import type { IdeRefactoringResult } from '#contracts/shared/ai-tasks/refactoring/result.ts';
import type { IdeTextEdit } from '#contracts/shared/ai-tasks/refactoring/values.ts';
import { applyIdeTextEdits, snapshotRelativePath, validateIdeWorkspaceEdit } from './workspace-edit.ts';

/**
 * Text by relative path. Null is a known file that does not exist, while a missing key is a path
 * the result never mentioned.
 */
type Texts = Map<string, string | null>;

/** What the edit makes of the baselines; null when it does not fit them. */
function textsAfter(root: string, { edit }: Pick<IdeRefactoringResult, 'edit'>, before: Texts): Texts | null {
  // A copy, because the baselines are needed unchanged for the comparison afterwards.
  const after = new Map(before);
  const changeText = (uri: string, edits: readonly IdeTextEdit[]): boolean => {
    const target = snapshotRelativePath(root, uri);
    const text = after.get(target) ?? null;
    if (text === null) return false;
    after.set(target, applyIdeTextEdits(text, edits));
    return true;
  };
  for (const [uri, edits] of Object.entries(edit.changes ?? {})) if (!changeText(uri, edits)) return null;
  // Order matters: each change works on the texts the earlier ones left, so a create can be
  // followed by an edit of the new file.
  for (const change of edit.documentChanges ?? []) {
    if ('textDocument' in change) {
      if (!changeText(change.textDocument.uri, change.edits)) return null;
      continue;
    }
    const source = snapshotRelativePath(root, change.kind === 'rename' ? change.oldUri : change.uri);
    // Even a file to be created must stand in the baselines, with null as its text.
    if (!before.has(source)) return null;
    if (change.kind === 'rename') {
      const target = snapshotRelativePath(root, change.newUri);
      const text = after.get(source) ?? null;
      // A rename needs a source that has a text now and a known target that is absent now.
      if (!before.has(target) || text === null || after.get(target) !== null) return null;
      after.set(target, text);
    }
    // A created file starts as empty text, which a later text edit can work on. A deleted file and
    // the old name of a renamed one become null.
    after.set(source, change.kind === 'create' ? '' : null);
  }
  return after;
}

/** The texts that a reviewed change set really has, before and after; null when a file stands in it twice. */
function changesOf({ files }: Pick<IdePreparedEdit, 'files'>, baselines: Texts) {
  const actual = new Map<string, readonly [before: string | null, after: string | null]>();
  for (const { kind, path, from, before, after } of files) {
    if (actual.has(path)) return null;
    // A rename counts as two paths: old.ts goes from its text to null, and new.ts from its
    // baseline, normally null, to the final text.
    if (kind === 'rename') {
      if (from === null || actual.has(from)) return null;
      actual.set(from, [before, null]);
      actual.set(path, [baselines.get(path) ?? null, after]);
    } else actual.set(path, [before, after]);
  }
  return actual;
}

/** Whether a reviewed change set is exactly what a refactoring's result describes: nothing more, and nothing less. */
export function ideRefactoringArtifactMatches(
  root: string,
  result: Pick<IdeRefactoringResult, 'edit' | 'baselines'>,
  artifact: Pick<IdePreparedEdit, 'files'>,
): boolean {
  try {
    validateIdeWorkspaceEdit(result.edit);
    const before: Texts = new Map(result.baselines.map(({ path, content }) => [path, content]));
    const after = textsAfter(root, result, before);
    const actual = changesOf(artifact, before);
    if (!after || !actual) return false;
    // Files whose text ends as it began are left out, so the reviewed set must not list them.
    const expected = [...before].filter(([path, text]) => after.get(path) !== text);
    // Equal counts, together with a matching pair for each expected path, leave no room for an
    // extra file in the reviewed set.
    return (
      expected.length === actual.size &&
      expected.every(([path, text]) => {
        const pair = actual.get(path);
        return pair !== undefined && pair[0] === text && pair[1] === after.get(path);
      })
    );
  } catch {
    return false;
  }
}
