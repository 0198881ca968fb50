/*
 * Stops applies and recoveries before each of their file system steps, or by filling the disk, and
 * checks that every file is then either old or new. After that, recover settles what is left and
 * the tree must equal one of the two sides exactly. The trees are fixed ones in some tests and
 * come from a seeded random source in another.
 */
import path from 'node:path';
import { describe, expect, test, vi } from 'vitest';
import { type Random, seededRandom } from '#core/shared/testing/random-steps.ts';
import { canMount, SmallDisk } from '#test/driver/small-disk.ts';
import { crashBeforeEachStep } from '../../../filesystem/testing/crash-steps.ts';
import { temporaryFolder } from '../../../filesystem/testing/temporary-folder.ts';
import { applyChangeSet } from './apply.ts';
import type { ApplyInput, RecoveryAction } from './contract.ts';
import { readApplyJournal } from './journal-file.ts';
import {
  classifyApplyJournal,
  continueApply,
  retireApplyJournal,
  rollbackApply,
  sweepApplyTemporaries,
} from './recovery.ts';
import { pendingApply, readTree, type Tree } from './testing.ts';

// Each runs hundreds of applies, and every step of them waits for the disk.
vi.setConfig({ testTimeout: 300_000 });

/**
 * Each value is a mode and a text. "part" is a file that becomes a folder, and "whole" is a folder
 * that becomes a file, so some steps have to clear the way for others.
 */
const BEFORE: Tree = {
  'a.ts': '600 one',
  'old/b.ts': '640 moved',
  'gone.ts': '644 gone',
  'run.sh': '644 run',
  part: '644 part',
  'whole/deep/x': '644 x',
};
const AFTER: Tree = {
  'a.ts': '600 two',
  'new/deep/b.ts': '640 moved',
  'new/c.ts': '644 new',
  'run.sh': '755 run',
  'part/one': '644 part',
  whole: '644 whole',
};

/** Settles a stopped apply like its owner, and goes on one way or the other. Answers whether that was forward. */
async function recover({ originRoot, snapshot, journalFile }: ApplyInput, wanted: RecoveryAction): Promise<boolean> {
  const journal = await readApplyJournal(journalFile);
  // Without a journal no step has run, so the project is still the old one.
  if (!journal) return false;
  // Comes first, because a leftover temporary would leave the classification with no action
  // allowed.
  await sweepApplyTemporaries(originRoot, journal);
  const { allowed } = await classifyApplyJournal(originRoot, journal);
  // Goes back only if that is both wanted and allowed. Forward needs no steps when just the
  // cleanup is left.
  const isForward = !allowed.includes('rollback-apply') || wanted !== 'rollback-apply';
  if (!isForward) await rollbackApply(originRoot, snapshot, journalFile);
  else if (!allowed.includes('finish-cleanup')) await continueApply(originRoot, snapshot, journalFile);
  await retireApplyJournal(originRoot, journalFile);
  return isForward;
}

function assertOldOrNew(root: string, before: Tree, after: Tree): void {
  const now = readTree(root);
  // Goes over the names of both trees. A missing file reads as undefined and passes only where one
  // side lacks it: new/c.ts may be absent or "644 new", but never half written.
  for (const name of new Set([...Object.keys(before), ...Object.keys(after)])) {
    expect([before[name], after[name]], name).toContain(now[name]);
  }
}

const ways: readonly RecoveryAction[] = ['continue-apply', 'rollback-apply'];

test.each(ways)('an apply killed before any step leaves old or new files, and %s is exact', async (wanted) => {
  const crashes = await crashBeforeEachStep({
    prepare: (folder) => pendingApply(folder, BEFORE, AFTER),
    operate: applyChangeSet,
    async verify(input, crashed) {
      assertOldOrNew(input.originRoot, BEFORE, AFTER);
      // Has to be read before recover, which retires the journal.
      const hasBegun = (await readApplyJournal(input.journalFile)) !== null;
      const isForward = await recover(input, wanted);
      expect(readTree(input.originRoot)).toEqual(isForward ? AFTER : BEFORE);
      // Once a journal exists, a wish to continue must be met; falling back to the old tree would
      // be a failure.
      if (hasBegun && crashed && wanted === 'continue-apply') expect(isForward).toBe(true);
    },
  });
  // Makes sure that the kills did fall among changes of the project's own files and not only
  // around them.
  expect(crashes.filter((step) => /^(?:rename|link|unlink|mkdir) project/.test(step)).length).toBeGreaterThan(8);
});

test('a recovery killed before any step can be repeated, either way', async () => {
  for (const first of ways) {
    await crashBeforeEachStep({
      async prepare(folder) {
        const input = await pendingApply(folder, BEFORE, AFTER);
        const afterStep = (index: number): void => {
          // Stops after the fourth step, so the recovery has work to do in both directions.
          if (index === 3) throw new Error('stopped');
        };
        await applyChangeSet({ ...input, afterStep }).catch(() => {});
        return input;
      },
      operate: (input) => recover(input, first),
      async verify(input, crashed) {
        assertOldOrNew(input.originRoot, BEFORE, AFTER);
        if (!crashed) return;
        // No journal means that the first recovery got to its end, and the tree must be where that
        // one was heading. Otherwise a second one is sent forward, even after a rollback that was
        // cut short.
        const isDone = (await readApplyJournal(input.journalFile)) === null;
        const isForward = isDone ? first === 'continue-apply' : await recover(input, 'continue-apply');
        expect(readTree(input.originRoot)).toEqual(isForward ? AFTER : BEFORE);
      },
    });
  }
});

/**
 * Nested names and names that share a folder, so that folders are made and emptied on the way.
 */
const NAMES = ['a', 'b', 'c', 'deep/a', 'deep/er/b', 'other/c', 'other/d'];
/** A file that becomes a folder, and one that takes the place of its folder. */
const TURNED = [
  ['a', 'a/in/it'],
  ['other/c', 'other'],
] as const;
/** Who may read a file may run it, once it is a program. */
const TOGGLED: Readonly<Record<string, string>> = { 600: '700', 640: '750', 644: '755', 755: '644', 700: '600' };
/**
 * The name of the file is added to the text, so even the empty one gives each file a content of
 * its own.
 */
const TEXTS = ['', 'one', 'two', 'three'];

/** Two trees, and the permissions that the files of the second should have in the project. */
function randomTrees(random: Random): { readonly before: Tree; readonly after: Tree } {
  const before: Record<string, string> = {};
  for (const name of NAMES) {
    if (random.chance(0.6))
      before[name] = `${random.pick(['600', '640', '644', '755', '700'])} ${random.pick(TEXTS)}${name}`;
  }
  const after: Record<string, string> = { ...before };
  for (const name of NAMES) {
    const file = after[name];
    // Of ten draws, 0 to 2 write or create the file, 3 deletes it, 4 moves it below moved/, 5
    // toggles whether it can be run, and the rest leave it.
    const change = random.below(10);
    if (change < 3) after[name] = `${file?.slice(0, 3) ?? '644'} ${random.pick(TEXTS)} new ${name}`;
    if (!file) continue;
    if (change === 3 || change === 4) delete after[name];
    if (change === 4) after[`moved/${name}`] = file;
    // Swaps the three digits of the mode and keeps the text: "640 twob" becomes "750 twob".
    if (change === 5) after[name] = `${TOGGLED[file.slice(0, 3)]}${file.slice(3)}`;
  }
  for (const [from, to] of TURNED) {
    const file = before[from];
    if (!file || random.chance(0.5)) continue;
    // Clears whatever could collide with the turned path. For other/c to other that is other/c,
    // its moved copy and everything below other/, such as other/d.
    for (const name of Object.keys(after)) if (name.endsWith(from) || name.startsWith(`${to}/`)) delete after[name];
    after[to] = file;
  }
  return { before, after };
}

test.each([2, 4])('random changes survive a kill before any step (seed %i)', async (seed) => {
  const random = seededRandom(seed);
  let trees = randomTrees(random);
  // Equal trees would leave nothing to apply, so they are drawn again.
  while (JSON.stringify(trees.before) === JSON.stringify(trees.after)) trees = randomTrees(random);
  const { before, after } = trees;
  await crashBeforeEachStep({
    prepare: (folder) => pendingApply(folder, before, after),
    operate: applyChangeSet,
    async verify(input) {
      assertOldOrNew(input.originRoot, before, after);
      // Picked anew for each kill, but from the seeded source, so a seed gives the same choices
      // again.
      const isForward = await recover(input, random.pick(ways));
      expect(readTree(input.originRoot)).toEqual(isForward ? after : before);
    },
  });
});

describe.skipIf(!canMount())('a full disk', () => {
  test.each([-1, 0, 2, 4])('stops an apply after step %i, which goes on once there is room', async (last) => {
    for (const wanted of ways) {
      const disk = new SmallDisk(path.join(temporaryFolder(), 'disk'), 1024);
      const input = await pendingApply(disk.folder, BEFORE, AFTER);
      // With -1 the disk is full before the apply begins; the other cases fill it after the step
      // with that index.
      if (last < 0) disk.fill();
      const afterStep = (index: number): void => {
        if (index === last) disk.fill();
      };
      await expect(applyChangeSet({ ...input, afterStep })).rejects.toMatchObject({ code: 'ENOSPC' });
      assertOldOrNew(input.originRoot, BEFORE, AFTER);
      // Recovery writes to the same disk, so it needs the room back first.
      disk.free();
      const isForward = await recover(input, wanted);
      expect(readTree(input.originRoot)).toEqual(isForward ? AFTER : BEFORE);
      // With -1 no journal could be written, so the answer is false even when continuing was
      // wanted.
      expect(isForward).toBe(last >= 0 && wanted === 'continue-apply');
    }
  });
});
