/*
 * Exercises the review texts, the question to the person and the editor's edit on real files. Most
 * cases change a snapshot's workspace through a callback, scan it, and pass the resulting change
 * set to the functions under test. Some then delete stored images to see what happens when a text
 * can't be read. The line diff is tested on plain strings, without a snapshot.
 */
import { chmodSync, mkdirSync, readdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { describe, expect, test } from 'vitest';
import { IDE_PREPARED_EDIT_FILES } from '#contracts/shared/ai-tasks/changes/limits.ts';
import { AGENT_WORKSPACE_LEASE_LIMITS } from '../../workspace/limits.ts';
import { scanChangeSet } from '../snapshot/scanner.ts';
import { OPEN_POLICY, TestOrigin } from '../snapshot/testing.ts';
import { askVisibleReview, containedReviewOf, renderChangeReview, type VisibleReviewPrompt } from './change-review.ts';
import { renderLineDiff } from './line-diff-text.ts';
import { prepareTextEdit } from './prepared-edit.ts';

/**
 * Takes the snapshot before the callback runs, so what the callback does to the workspace is
 * exactly what the scan finds. The callback gets a function that turns a file name into its path
 * in the workspace. A refused scan throws, so a test can't go on with no change set.
 */
async function changed(work: (at: (name: string) => string) => void) {
  const origin = new TestOrigin({ 'a.ts': 'one\ntwo\n', 'b.ts': 'moved\n', 'gone.ts': 'x\n', 'run.sh': '#' });
  const snapshot = await origin.snapshot();
  work((name) => path.join(snapshot.layout.workspace, name));
  const scan = await scanChangeSet({ snapshot, attemptId: 'lease', changePolicy: OPEN_POLICY, git: origin.git });
  if (!scan.ok) throw new Error(scan.detail);
  return { snapshot, changeSet: scan.changeSet };
}

describe('differing lines', () => {
  const lines = Array.from({ length: 30 }, (_, index) => `${index}`);
  const text = lines.join('\n');
  const edited = lines.with(5, 'five').toSpliced(25, 1).join('\n');

  test('stand with some around them, and a mark between groups', () => {
    // The ceiling is far above the text's size, so nothing is cut. Row 5 shows rows 2 to 8 and row
    // 25 shows rows 22 to 28, and the skipped rows 9 to 21 become one mark.
    const { diff, truncated, stats } = renderLineDiff(text, edited, 10_000);
    expect(diff).toBe(
      [' 2', ' 3', ' 4', '-5', '+five', ' 6', ' 7', ' 8', '…', ' 22', ' 23', ' 24', '-25', ' 26', ' 27', ' 28'].join(
        '\n',
      ),
    );
    expect([truncated, stats]).toEqual([false, { added: 0, removed: 1, changed: 1 }]);
    // Without a difference no row is kept, so equal texts give an empty diff and not the whole
    // text.
    expect(renderLineDiff(text, text, 100).diff).toBe('');
  });

  test('end before the line that passes the ceiling', () => {
    // The first four lines cost 3 bytes each with their line breaks, which fills the 12 exactly.
    // The next line, "+five", would bring the sum to 18.
    expect(renderLineDiff(text, edited, 12)).toMatchObject({ diff: ' 2\n ' + '3\n 4\n-5', truncated: true });
  });
});

test('a review shows texts by their lines, and marks what needs a look', async () => {
  // Each file gets a different kind of change: an edit, a rename, a deletion, a new file that is
  // no text, and a new permission.
  const { snapshot, changeSet } = await changed((at) => {
    writeFileSync(at('a.ts'), 'one\n2\n');
    renameSync(at('b.ts'), at('c.ts'));
    rmSync(at('gone.ts'));
    // The byte 0xff can't occur in UTF-8, so this file has no text to compare and its diff is
    // null.
    writeFileSync(at('image'), Buffer.from([0xff]));
    chmodSync(at('run.sh'), 0o755);
  });
  const { entries, truncated } = await renderChangeReview(snapshot, changeSet);
  expect(truncated).toBe(false);
  // A text that ends in a line break has an empty last line, which shows up as a lone space. The
  // rename and the permission change leave the text equal, so their diffs are empty and not null.
  expect(entries.map((entry) => [entry.path, entry.visibleReview, entry.diff])).toEqual([
    ['a.ts', false, ' one\n-two\n+2\n '],
    ['c.ts', true, ''],
    ['gone.ts', true, '-x\n '],
    ['image', true, null],
    ['run.sh', true, ''],
  ]);

  // Collects what the prompt was given, so that the question itself can be checked.
  const asked: unknown[] = [];
  const lease = { leaseId: 'wl', owner: { pluginId: 'agents' }, revision: 3, automation: false };
  const ask = (prompt: VisibleReviewPrompt | null) =>
    askVisibleReview(lease, changeSet.entries, changeSet.digest, prompt);
  // The push returns the new length, so the comparison is true: this prompt records the facts and
  // agrees in one step. An agreed review answers null.
  expect(await ask((facts) => asked.push(facts) > 0)).toBeNull();
  // Five files changed but four are asked about, because the plain edit of a.ts needs no visible
  // review.
  expect(asked).toMatchObject([
    {
      total: 4,
      revision: 3,
      items: [
        { classes: ['rename'], from: 'b.ts' },
        { classes: ['delete'] },
        { classes: ['opaque', 'create'] },
        { classes: ['executable-mode'] },
      ],
    },
  ]);
  // With nobody to ask, the answer is that a review is required, which differs from one that was
  // declined.
  expect(await ask(null)).toEqual({
    code: 'workspace_review_required',
    detail: '4 change(s) need a fresh review in Vorn',
  });
  // A prompt that fails counts as a refusal, and its error doesn't reach the caller.
  expect(await ask(() => Promise.reject(new Error('gone')))).toMatchObject({ code: 'workspace_review_declined' });
  // A truthy answer is not enough to agree.
  expect(await ask(() => 'yes')).toMatchObject({ code: 'workspace_review_declined' });
  // The first entry is the plain edit, so nothing has to be asked and the missing prompt doesn't
  // matter.
  expect(await askVisibleReview(lease, changeSet.entries.slice(0, 1), '', null)).toBeNull();

  // With its staged image gone, the entry stays in the review without a diff and with zero counts,
  // and the rendering doesn't fail.
  rmSync(path.join(snapshot.layout.staged, changeSet.entries[0]!.after!.digest));
  expect((await renderChangeReview(snapshot, changeSet)).entries[0]).toMatchObject({ diff: null, added: 0 });
  // One entry more than the limit is the smallest list that must be marked as cut.
  const many = Array.from({ length: AGENT_WORKSPACE_LEASE_LIMITS.reviewEntries + 1 }, () => entries[0]!);
  expect(containedReviewOf({ changeSetDigest: 'd', entries: many })).toMatchObject({ truncated: true });
});

describe('the edit that a window shows', () => {
  test('has the texts of both sides', async () => {
    const { snapshot, changeSet } = await changed((at) => {
      renameSync(at('b.ts'), at('c.ts'));
      rmSync(at('gone.ts'));
    });
    // A rename carries the same text on both sides and names its old path. A deletion has neither
    // a text nor a digest on the new side.
    expect(await prepareTextEdit(snapshot, changeSet)).toMatchObject({
      artifactDigest: changeSet.digest,
      files: [
        { kind: 'rename', from: 'b.ts', path: 'c.ts', before: 'moved\n', after: 'moved\n' },
        { kind: 'delete', before: 'x\n', after: null, afterDigest: null },
      ],
    });
  });

  // Each case makes a single change, so the refusal can come from nothing else in the set.
  const unsupported: Readonly<Record<string, (at: (name: string) => string) => void>> = {
    'other permissions': (at) => chmodSync(at('run.sh'), 0o755),
    'a program': (at) => writeFileSync(at('new.sh'), '#', { mode: 0o755 }),
    'no text': (at) => writeFileSync(at('image'), Buffer.from([0xff])),
  };
  test.each(Object.keys(unsupported))('is refused for %s', async (name) => {
    const { snapshot, changeSet } = await changed(unsupported[name]!);
    await expect(prepareTextEdit(snapshot, changeSet)).rejects.toThrow('workspace_preview_unsupported');
  });

  test('is refused for too many files before any is read', async () => {
    const { snapshot, changeSet } = await changed((at) => {
      mkdirSync(at('many'));
      // The loop includes the limit itself, so it makes one file too many.
      for (let index = 0; index <= IDE_PREPARED_EDIT_FILES; index += 1) writeFileSync(at(`many/${index}`), `${index}`);
    });
    // The staged images are deleted first, so the expected code can't depend on reading them.
    for (const image of readdirSync(snapshot.layout.staged)) rmSync(path.join(snapshot.layout.staged, image));
    await expect(prepareTextEdit(snapshot, changeSet)).rejects.toThrow('workspace_preview_too_large');
  });
});
