/*
 * Checks the edit helpers and the artifact match on small texts held in memory; no file is read.
 * Tables cover positions, overlaps and paths, with refusals told apart by their error code. The
 * later tests build a result with the diff helper and then vary the reviewed files one at a time,
 * so a failure points at a single rule.
 */
import { expect, test } from 'vitest';
import { IDE_REFACTORING_LIMITS } from '#contracts/shared/ai-tasks/refactoring/limits.ts';
import { ideRefactoringArtifactMatches } from './artifact-match.ts';
import {
  applyIdeTextEdits,
  ideSnapshotDiff,
  snapshotRelativePath,
  validateIdeRefactoringVerification,
  validateIdeWorkspaceEdit,
} from './workspace-edit.ts';

const at = (line: number, character: number) => ({ line, character });
/**
 * Takes zero-based pairs of line and character; equal pairs make an insertion.
 */
const edit = (from: readonly [number, number], to: readonly [number, number], newText: string) => ({
  range: { start: at(...from), end: at(...to) },
  newText,
});

// In the last row both edits start at offset 1. The replacement up to 2 must be applied first,
// since after the insertion it would reach past offset 1 and count as an overlap.
test.each([
  ['an end before the carriage return', 'ab\r\ncd', [edit([0, 2], [0, 2], '!')], 'ab!\r\ncd'],
  ['the empty last line', 'ab\n', [edit([1, 0], [1, 0], 'c')], 'ab\nc'],
  ['touching edits', 'abcd', [edit([0, 0], [0, 2], 'x'), edit([0, 2], [0, 4], 'y')], 'xy'],
  ['insertions at one place, in their order', 'ab', [edit([0, 1], [0, 1], '1'), edit([0, 1], [0, 1], '2')], 'a12b'],
  ['an insertion before a replacement', 'ab', [edit([0, 1], [0, 1], '1'), edit([0, 1], [0, 2], '2')], 'a12'],
])('text edits with %s', (_name, text, edits, expected) => expect(applyIdeTextEdits(text, edits)).toBe(expected));

test.each([
  ['beyond a line', [edit([0, 3], [0, 3], '')], 'ide_refactoring_range_invalid'],
  ['beyond the text', [edit([2, 0], [2, 0], '')], 'ide_refactoring_range_invalid'],
  ['that share a character', [edit([0, 0], [0, 2], ''), edit([0, 1], [1, 0], '')], 'ide_refactoring_edit_overlap'],
  ['that end before their start', [edit([0, 1], [0, 0], '')], 'ide_refactoring_edit_overlap'],
])('text edits %s are refused', (_name, edits, code) =>
  expect(() => applyIdeTextEdits('ab\r\ncd', edits)).toThrow(expect.objectContaining({ code })),
);

// The copy's own root and its .git folder are refused just like a path outside it. The last row
// shows that the URI is decoded.
test.each([
  ['http://localhost/copy/a.ts', null],
  ['file:///other/a.ts', null],
  ['file:///copy/.git/config', null],
  ['file:///copy', null],
  ['file:///copy/a%20b.ts', 'a b.ts'],
])('a file of the copy: %s', (uri, expected) => {
  const locate = () => snapshotRelativePath('/copy', uri);
  if (expected === null) expect(locate).toThrow(expect.objectContaining({ code: 'ide_refactoring_path_invalid' }));
  else expect(locate()).toBe(expected);
});

test('a workspace edit is bounded over all its parts', () => {
  const edits = (count: number) => Array.from({ length: count }, () => edit([0, 0], [0, 0], ''));
  // Half the limit in each member adds up to exactly the limit, which passes; one more edit in the
  // second member must fail. This holds only while one counter serves both members.
  const half = IDE_REFACTORING_LIMITS.edits / 2;
  const whole = (more: number) => ({
    changes: { 'file:///a': edits(half) },
    documentChanges: [{ textDocument: { uri: 'file:///b' }, edits: edits(half + more) }],
  });
  expect(() => validateIdeWorkspaceEdit(whole(0))).not.toThrow();
  expect(() => validateIdeWorkspaceEdit(whole(1))).toThrow('Invalid text edits');
  expect(() => validateIdeWorkspaceEdit(null)).toThrow('invalid or oversized');
  expect(() => validateIdeWorkspaceEdit({ documentChanges: [{ kind: 'execute' }] })).toThrow('resource operation');
});

test("a change set is a refactoring's only when it is exactly what its result says", () => {
  const baselines = [
    { path: 'a.ts', content: 'one\n' },
    { path: 'old.ts', content: 'moved' },
    { path: 'new.ts', content: null },
    { path: 'same.ts', content: 'same' },
  ];
  // old.ts is missing here, which the diff takes as deleted, while same.ts keeps its text and must
  // not appear in the edit.
  const final = new Map([
    ['a.ts', 'two\n'],
    ['new.ts', 'moved'],
    ['same.ts', 'same'],
  ]);
  const result = { baselines, edit: ideSnapshotDiff('/project', baselines, final) };
  expect(result.edit.documentChanges).toEqual([
    { textDocument: { uri: 'file:///project/a.ts' }, edits: [edit([0, 0], [1, 0], 'two\n')] },
    { kind: 'delete', uri: 'file:///project/old.ts' },
    { kind: 'create', uri: 'file:///project/new.ts' },
    { textDocument: { uri: 'file:///project/new.ts' }, edits: [edit([0, 0], [0, 0], 'moved')] },
  ]);
  // The cast lets these objects stand in for full records. The digests stay null because the match
  // compares texts only.
  const file = (path: string, kind: string, before: string | null, after: string | null, from: string | null = null) =>
    ({ path, kind, from, before, after, beforeDigest: null, afterDigest: null }) as never;
  const replaced = file('a.ts', 'replace', 'one\n', 'two\n');
  // This one entry accounts for both old.ts and new.ts, so with a.ts the set covers the three
  // changed paths.
  const moved = file('new.ts', 'rename', 'moved', 'moved', 'old.ts');
  const matches = (...files: never[]) => ideRefactoringArtifactMatches('/project', result, { files });
  expect(matches(replaced, moved)).toBe(true);
  // The refusals in turn: one path instead of three, four instead of three, and a final text that
  // differs by one letter.
  expect(matches(replaced)).toBe(false);
  expect(matches(replaced, moved, file('more.ts', 'create', null, ''))).toBe(false);
  expect(matches(file('a.ts', 'replace', 'one\n', 'too\n'), moved)).toBe(false);
  // Under another root the result's URIs lie outside, and the error this raises must come back as
  // false, not escape.
  expect(ideRefactoringArtifactMatches('/elsewhere', result, { files: [replaced, moved] })).toBe(false);
});

test("a verifier's answer must count its tests", () => {
  const fine = { status: 'passed', summary: '' };
  const report = (tests: object) => ({ diagnostics: fine, build: { ...fine }, tests: { ...fine, ...tests } });
  expect(() => validateIdeRefactoringVerification(report({ passed: 1, total: 1, reasons: [] }))).not.toThrow();
  // Two passed out of one is impossible, so the counts are checked against each other and not only
  // for their type.
  expect(() => validateIdeRefactoringVerification(report({ passed: 2, total: 1, reasons: [] }))).toThrow('invalid');
  expect(() => validateIdeRefactoringVerification(null)).toThrow('invalid');
});
