/*
 * Runs the settlement of an apply on real files in temporary folders, while persisting and
 * releasing are plain functions that log to a list. The settlement cases start from an attempt
 * that was applied fully, partly or not at all, and pass its journal to the finishing or the
 * recovering function. They check the returned record and, mostly, the logged order, since a
 * record has to be written before anything is released. The last test leaves settlement aside and
 * builds verification trees from the same two project states.
 */
import { mkdirSync, renameSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { describe, expect, test } from 'vitest';
import { temporaryFolder } from '../../../filesystem/testing/temporary-folder.ts';
import { generationLayout } from '../snapshot/generations.ts';
import { applyChangeSet } from './apply.ts';
import { materializeVerificationTree } from './reviewed-tree.ts';
import { type AppliedAttempt, finishContainedApply, recoverContainedApply } from './settlement.ts';
import { pendingApply, readTree, type Tree } from './testing.ts';

/**
 * Together the two trees hold an edit, a move that keeps its mode 755, a removal and a file that
 * stays the same.
 */
const BEFORE: Tree = { 'a.ts': '644 one', 'old/b.ts': '755 moved', 'gone.ts': '644 gone', 'same.ts': '644 same' };
const AFTER: Tree = { 'a.ts': '644 two', 'new/b.ts': '755 moved', 'same.ts': '644 same' };

/** An attempt whose apply ran through, or stopped after so many steps. */
async function attempted(stopAfter = Infinity) {
  const input = await pendingApply(temporaryFolder(), BEFORE, AFTER);
  const afterStep = (index: number): void => {
    // The index starts at 0, so a stopAfter of 1 throws right after the first step, and Infinity
    // never throws.
    if (index + 1 >= stopAfter) throw new Error('stopped');
  };
  // With 0 the apply is not even called, so there is no journal. The catch is meant for the throw
  // above but swallows every other failure too; that one would show only in the expectations of a
  // test.
  if (stopAfter > 0) await applyChangeSet({ ...input, afterStep }).catch(() => {});
  const record: AppliedAttempt = {
    state: 'applying',
    originRoot: input.originRoot,
    recovery: null,
    outcome: null,
    applyKey: 'k',
  };
  const story: string[] = [];
  // Hands back the very object it was given and logs its state, so the story shows each write of
  // the record in order.
  const persist = async (next: AppliedAttempt): Promise<AppliedAttempt> => {
    story.push(next.state);
    return next;
  };
  const release = (): void => void story.push('released');
  return { input, record, story, persist, release };
}

describe('a contained attempt', () => {
  test('whose apply ran is released once its journal is gone', async () => {
    const { input, record, story, persist, release } = await attempted();
    const settled = await finishContainedApply(record, input.journalFile, persist, release);
    expect(settled).toMatchObject({ record: { state: 'applied' }, error: null });
    expect(story).toEqual(['applied', 'released']);
  });

  test('whose folder moved meanwhile keeps what it holds', async () => {
    const { input, record, story, persist, release } = await attempted();
    const folder = path.join(input.originRoot, 'new');
    // The folder new becomes newer, so the parent of new/b.ts is gone when the journal is to be
    // retired.
    renameSync(folder, `${folder}er`);
    const settled = await finishContainedApply(record, input.journalFile, persist, release);
    expect(settled.error).toMatch('restore the original parent of new/b.ts');
    expect(settled.record).toMatchObject({
      state: 'recovery-required',
      recovery: { allowed: [] },
      outcome: { code: 'workspace_apply_recovery_required' },
    });
    // The state applied is written before the journal is retired, and the failure then writes over
    // it. There is no released, because release comes only after the journal is gone.
    expect(story).toEqual(['applied', 'recovery-required']);
    // With the folder back in place the same journal can be finished, starting from the record
    // that asked for recovery.
    renameSync(`${folder}er`, folder);
    expect(await recoverContainedApply(settled.record, input.journalFile, persist, release)).toMatchObject({
      state: 'applied',
    });
  });

  test('is found as its apply left it', async () => {
    // Without a journal the project was never touched, so the attempt goes back to review and
    // gives up its key.
    const unbegun = await attempted(0);
    const { journalFile } = unbegun.input;
    expect(await recoverContainedApply(unbegun.record, journalFile, unbegun.persist, unbegun.release)).toMatchObject({
      state: 'awaiting-review',
      applyKey: null,
    });
    const stopped = await attempted(1);
    const recover = (record: AppliedAttempt): Promise<AppliedAttempt> =>
      recoverContainedApply(record, stopped.input.journalFile, stopped.persist, stopped.release);
    const found = await recover(stopped.record);
    expect(found).toMatchObject({
      state: 'recovery-required',
      recovery: { allowed: ['continue-apply', 'rollback-apply', 'discard'] },
    });
    // The second look classifies the journal exactly as the record already has it, so the same
    // object comes back and nothing is persisted. That is why the story below has one entry and
    // not two.
    expect(await recover(found)).toBe(found);
    expect(stopped.story).toEqual(['recovery-required']);
  });
});

test('the reviewed tree is the project with the changes, or without', async () => {
  const { snapshot, changeSet } = await pendingApply(temporaryFolder(), BEFORE, AFTER);
  const treeWith = async (changes: typeof changeSet | null): Promise<Tree> => {
    // Each tree needs a folder of its own, since the writer refuses files that exist.
    const layout = generationLayout(temporaryFolder(), `g-${'1'.repeat(32)}`);
    await materializeVerificationTree(layout, snapshot, changes);
    return readTree(layout.workspace);
  };
  expect(await treeWith(null)).toEqual(BEFORE);
  expect(await treeWith(changeSet)).toEqual(AFTER);
  const layout = generationLayout(temporaryFolder(), `g-${'1'.repeat(32)}`);
  mkdirSync(layout.workspace, { recursive: true });
  // An empty file at a path of the baseline is enough to make the writer fail.
  writeFileSync(path.join(layout.workspace, 'a.ts'), '');
  await expect(materializeVerificationTree(layout, snapshot, null)).rejects.toMatchObject({ code: 'EEXIST' });
});
