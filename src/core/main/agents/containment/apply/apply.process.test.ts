/*
 * Applies real change sets to real folders and compares the result on disk, permissions included.
 * A test has an agent's edits made in the snapshot's workspace, scans them into a change set, and
 * then lets applyChangeSet carry that into the origin. Stops are made by throwing from a callback,
 * which leaves a journal for the recovery functions to classify, continue, roll back or retire.
 * The last group feeds hand-written journals to the reader.
 */
import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  existsSync,
  linkSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  unlinkSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { describe, expect, test } from 'vitest';
import type { AgentChangeSet } from '#contracts/shared/ai-tasks/changes/change-set.ts';
import { temporaryFolder } from '../../../filesystem/testing/temporary-folder.ts';
import { scanChangeSet } from '../snapshot/scanner.ts';
import { OPEN_POLICY, TestOrigin } from '../snapshot/testing.ts';
import { applyChangeSet } from './apply.ts';
import type { ApplyInput, ApplyJournal } from './contract.ts';
import { readApplyJournal, writeApplyJournal } from './journal-file.ts';
import { APPLY_PUBLICATION_FORMAT, type ApplyPublication } from './publication.ts';
import {
  assertApplyJournalClean,
  classifyApplyJournal,
  continueApply,
  recoveryDetail,
  resolveApplyPublication,
  retireApplyJournal,
  rollbackApply,
  sweepApplyTemporaries,
} from './recovery.ts';

/**
 * Edits files by relative name. The caller's "at" decides where they lie, so one shape of function
 * serves the agent's copy as well as the origin.
 */
type Work = (at: (name: string) => string) => void;

/**
 * The last test of the first group counts on these being four files.
 */
const FILES = { 'a.ts': 'one\n', 'old/b.ts': 'moved\n', 'gone.ts': 'x\n', 'run.sh': '#!/bin/sh\n' };

/**
 * Gives six steps: writes of a.ts, new/c.ts, new/deep/b.ts and run.sh, and removals of gone.ts and
 * old/b.ts. The move counts twice, once as a write and once as a removal.
 */
const everything: Work = (at) => {
  writeFileSync(at('a.ts'), 'two\n');
  mkdirSync(at('new/deep'), { recursive: true });
  renameSync(at('old/b.ts'), at('new/deep/b.ts'));
  writeFileSync(at('new/c.ts'), 'new\n');
  rmSync(at('gone.ts'));
  chmodSync(at('run.sh'), 0o755);
};

/** A project, and an agent's changes that wait to be applied to it. */
async function reviewed(work: Work = everything, prepare: (origin: TestOrigin) => void = () => {}) {
  const origin = new TestOrigin(FILES);
  // Has to run before the snapshot is taken. What it changes is then part of the admitted state,
  // while the same change made later would be refused as stale.
  prepare(origin);
  const snapshot = await origin.snapshot();
  // Only the copy in the workspace is edited here; the origin keeps its old files until the apply.
  work((name) => path.join(snapshot.layout.workspace, name));
  const scan = await scanChangeSet({ snapshot, attemptId: 'lease', changePolicy: OPEN_POLICY, git: origin.git });
  if (!scan.ok) throw new Error(scan.detail);
  const input = {
    originRoot: origin.root,
    snapshot,
    changeSet: scan.changeSet as AgentChangeSet,
    capture: origin.capture(),
    journalFile: path.join(origin.folder, 'lease.apply.json'),
    attemptId: 'lease',
    key: 'key',
  } satisfies ApplyInput;
  // This "at" points into the origin, unlike the one that the work function was given.
  return { origin, input, at: (name: string) => path.join(origin.root, name) };
}

/** Every file below a folder with its permissions. */
function treeOf(root: string): Record<string, string> {
  // Links count as files here, and the reads below follow them, so a link shows up with the mode
  // and text of what it points to.
  const files = readdirSync(root, { recursive: true, withFileTypes: true }).filter((entry) => !entry.isDirectory());
  const tree = files.map(({ parentPath, name }) => {
    const file = path.join(parentPath, name);
    // Permission bits in octal and then the text, so a private a.ts that holds "two" reads "600
    // two".
    return [
      path.relative(root, file),
      `${(statSync(file).mode & 0o777).toString(8)} ${readFileSync(file, 'utf8')}`,
    ] as const;
  });
  return Object.fromEntries(tree.filter(([name]) => !name.startsWith('.git/')));
}

/**
 * What the origin holds after all six steps when withModes prepared it. a.ts keeps its 600
 * although its text is new, the moved file brings 640 from old/b.ts, and run.sh goes from 644 to
 * 755.
 */
const applied = {
  'a.ts': '600 two\n',
  'new/c.ts': '644 new\n',
  'new/deep/b.ts': '640 moved\n',
  'run.sh': '755 #!/bin/sh\n',
};

/**
 * Gives two files modes other than the usual 644, so that a rewrite or a move which lost the
 * origin's permissions would show in the tree.
 */
function withModes({ root }: TestOrigin): void {
  chmodSync(path.join(root, 'a.ts'), 0o600);
  chmodSync(path.join(root, 'old/b.ts'), 0o640);
}

describe('an apply', () => {
  test('brings every change and keeps who may read a file', async () => {
    const { input, origin } = await reviewed(everything, withModes);
    const steps: (number | string)[] = [];
    const journal = await applyChangeSet({
      ...input,
      beforeMutation: () => steps.push('begin'),
      afterStep: (index) => steps.push(index),
    });
    expect(treeOf(origin.root)).toEqual(applied);
    // The steps leave the emptied folder where it is. It goes when the journal is retired, since
    // until then a rollback may have to put old/b.ts back.
    expect(existsSync(path.join(origin.root, 'old'))).toBe(true);
    // The hook before the first mutation is heard once and ahead of step 0, though it is handed to
    // every step.
    expect(steps).toEqual(['begin', 0, 1, 2, 3, 4, 5]);
    expect(journal).toMatchObject({ state: 'applied', completed: 6 });
    await retireApplyJournal(input.originRoot, input.journalFile);
    expect(existsSync(input.journalFile)).toBe(false);
    // Its last file has moved.
    expect(existsSync(path.join(origin.root, 'old'))).toBe(false);
  });

  // Each key is both the title of a case and a part of the message it expects. The edits hit the
  // three checks of recheckAdmittedState: the read scope, the repository state, and the
  // measurement itself.
  const refusals: Readonly<Record<string, (at: (name: string) => string) => void>> = {
    'an admitted input of the origin changed since admission': (at) => writeFileSync(at('run.sh'), 'edited'),
    'the origin repository state changed since admission': (at) => writeFileSync(at('other.ts'), ''),
    'the origin can no longer be measured': (at) => writeFileSync(at('.git/MERGE_HEAD'), ''),
  };
  test.each(Object.keys(refusals))('is refused when %s', async (message) => {
    const { input, origin, at } = await reviewed();
    // Made after the snapshot, so the origin no longer is what was admitted.
    refusals[message]!(at);
    // Taken after the intruding edit, so the comparison shows that the refusal itself changed
    // nothing.
    const before = treeOf(origin.root);
    await expect(applyChangeSet(input)).rejects.toMatchObject({
      code: 'workspace_input_stale',
      message: expect.stringContaining(message),
    });
    expect(treeOf(origin.root)).toEqual(before);
    // The check comes before the first write of the journal, so there is nothing to recover or
    // retire.
    expect(existsSync(input.journalFile)).toBe(false);
  });

  test('turns a file into a folder and a folder into a file, but for one in which somebody else has files', async () => {
    const turn: Work = (at) => {
      // A folder can't take the name while the file still has it, so the file waits in old/ until
      // the folder a.ts exists.
      renameSync(at('a.ts'), at('old/a.ts'));
      mkdirSync(at('a.ts'));
      renameSync(at('old/a.ts'), at('a.ts/a.ts'));
      // Takes old/b.ts along, which is why the expected tree lacks it and "old" is free to become
      // a file.
      rmSync(at('old'), { recursive: true });
      writeFileSync(at('old'), 'file\n');
      renameSync(at('gone.ts'), at('a.ts/gone.ts'));
    };
    const { input, origin } = await reviewed(turn);
    await applyChangeSet(input);
    await retireApplyJournal(origin.root, input.journalFile);
    expect(treeOf(origin.root)).toEqual({
      'a.ts/a.ts': '644 one\n',
      'a.ts/gone.ts': '644 x\n',
      old: '644 file\n',
      'run.sh': '644 #!/bin/sh\n',
    });

    const full = await reviewed(turn, ({ root }) => {
      // The exclude keeps old/mine out of what git reports, so the change set has no step for it
      // and the folder can't be emptied. As both files are there before the snapshot, the apply
      // gets past the stale check and fails on the preimage of "old".
      writeFileSync(path.join(root, '.git/info/exclude'), 'old/mine\n');
      writeFileSync(path.join(root, 'old/mine'), '');
    });
    const before = treeOf(full.origin.root);
    await expect(applyChangeSet(full.input)).rejects.toThrow('old is not the reviewed preimage');
    expect(treeOf(full.origin.root)).toEqual(before);
    expect(existsSync(full.input.journalFile)).toBe(false);
  });

  // Things that another program may do to the origin between the check of a target and its change.
  // The second case writes the very text that was reviewed, so equal content alone isn't enough to
  // go on.
  const intrusions: Readonly<Record<string, Work>> = {
    'a save of a file that is next': (at) => writeFileSync(at('a.ts'), 'mine'),
    'the same text with a new date': (at) => writeFileSync(at('a.ts'), 'one\n'),
    'a link in the place of the file': (at) => {
      unlinkSync(at('a.ts'));
      symlinkSync('/etc/hostname', at('a.ts'));
    },
    'a new file where one is to be made': (at) => {
      mkdirSync(at('new'));
      writeFileSync(at('new/c.ts'), 'mine');
    },
  };
  test.each(Object.keys(intrusions))('does not write over %s', async (name) => {
    const { input, origin, at } = await reviewed((inCopy) => {
      // Only the last case needs a change set that makes new/c.ts; the others meet on a.ts. With
      // one change each, the intrusion always hits the step that is next.
      if (name.includes('to be made')) {
        mkdirSync(inCopy('new'));
        writeFileSync(inCopy('new/c.ts'), 'new\n');
      } else writeFileSync(inCopy('a.ts'), 'two\n');
    });
    let mine = {};
    // Records the tree right after the intrusion, so that the other person's version is what must
    // be left standing.
    const intrude = (): void => {
      intrusions[name]!(at);
      mine = treeOf(origin.root);
    };
    // The last moment before the first change: the target was read and found as expected.
    await expect(applyChangeSet({ ...input, beforeMutation: intrude })).rejects.toMatchObject({
      code: expect.stringMatching(/conflict|EEXIST/),
    });
    expect(treeOf(origin.root)).toEqual(mine);
  });

  test('journals a long change set in fewer writes than it has steps', async () => {
    const { input, origin } = await reviewed((at) => {
      for (let index = 0; index < 210; index += 1) writeFileSync(at(`n${index}`), `${index}`);
    });
    // Collects the different values of "completed" found on disk after each step. Writing at every
    // step would give 210 of them; a stride of 2 would give 106, from 0 and 2 up to 210.
    const seen = new Set<number>();
    const afterStep = async (): Promise<void> => void seen.add((await readApplyJournal(input.journalFile))!.completed);
    expect(await applyChangeSet({ ...input, afterStep })).toMatchObject({ completed: 210, state: 'applied' });
    expect(seen.size).toBeLessThan(200);
    // The 210 new files and the four of FILES.
    expect(Object.keys(treeOf(origin.root))).toHaveLength(214);
  });
});

/**
 * Must pass validateApplyPublication, or applyChangeSet would refuse it before a step is run.
 */
const RECEIPT: ApplyPublication = {
  format: APPLY_PUBLICATION_FORMAT,
  ownerId: 'owner',
  projectKey: 'project',
  taskId: 'task',
  entries: [{ id: 'review', before: 'a'.repeat(64), after: 'b'.repeat(64) }],
};

describe('an apply that stopped', () => {
  /** The journal after so many steps. */
  async function stoppedAfter(steps: number, more: Partial<ApplyInput> = {}) {
    // The tree before the apply is kept along with the journal, as the state that a rollback has
    // to reach.
    const world = await reviewed(everything, withModes);
    const before = treeOf(world.origin.root);
    const afterStep = (index: number): void => {
      // Steps count from 1 here and indexes from 0, so 3 stops after index 2. With 0 this never
      // throws, and the caller has to pass another hook that does.
      if (index + 1 === steps) throw new Error('stopped');
    };
    await expect(applyChangeSet({ ...world.input, afterStep, ...more } as ApplyInput)).rejects.toThrow('stopped');
    const journal = (await readApplyJournal(world.input.journalFile))!;
    return { ...world, before, journal };
  }

  test('before a folder was made can be continued or rolled back', async () => {
    const { input, origin, journal, before } = await stoppedAfter(1);
    expect(await classifyApplyJournal(origin.root, journal)).toEqual({
      statuses: ['done', 'pending', 'pending', 'pending', 'pending', 'pending'],
      allowed: ['continue-apply', 'rollback-apply', 'discard'],
    });
    expect(await rollbackApply(origin.root, input.snapshot, input.journalFile)).toMatchObject({ state: 'rolled-back' });
    expect(treeOf(origin.root)).toEqual(before);
    // A journal that was rolled back but not retired can still be carried forward.
    await continueApply(origin.root, input.snapshot, input.journalFile);
    expect(treeOf(origin.root)).toEqual(applied);
  });

  test('goes either way with all files but the one that somebody has saved since, and names that', async () => {
    for (const isForward of [true, false]) {
      const { input, origin, journal, at, before } = await stoppedAfter(3);
      // Step 1 had already written a.ts. Saving over it leaves neither the old nor the new image,
      // but the mode stays 600.
      writeFileSync(at('a.ts'), 'mine');
      const classification = await classifyApplyJournal(origin.root, journal);
      expect(classification.allowed).toEqual(['continue-apply', 'rollback-apply', 'discard']);
      expect(recoveryDetail(journal, classification, 'stopped')).toContain('changed a.ts, which');
      await (isForward ? continueApply : rollbackApply)(origin.root, input.snapshot, input.journalFile);
      await retireApplyJournal(origin.root, input.journalFile);
      // The saved file is the same in both directions; the other files are exactly those of the
      // finished or the undone apply.
      expect(treeOf(origin.root)).toEqual({ ...(isForward ? applied : before), 'a.ts': '600 mine' });
    }
  });

  test('needs the folder that it worked in', async () => {
    const { input, origin, journal, at } = await stoppedAfter(3);
    renameSync(at('new'), path.join(origin.folder, 'new'));
    // The copy has the same name and files but is another directory with another inode, so it
    // doesn't fit the parent receipt in the journal.
    execFileSync('cp', ['-r', path.join(origin.folder, 'new'), at('new')]);
    expect((await classifyApplyJournal(origin.root, journal)).allowed).toEqual([]);
    await expect(retireApplyJournal(origin.root, input.journalFile)).rejects.toThrow(
      'restore the original parent of new/',
    );
    // A journal that can't be settled stays, or nothing would tell any more what was done.
    expect(existsSync(input.journalFile)).toBe(true);
  });

  test('between the two names of a new file is swept', async () => {
    const { origin, journal, at } = await stoppedAfter(3);
    const { path: name, temporary } = journal.operations.find((operation) => operation.path === 'new/c.ts')!;
    const rest = path.join(path.dirname(at(name)), temporary!.forward);
    // A second hard link to the new file under its temporary name, as a stop between linking and
    // unlinking would leave it.
    linkSync(at(name), rest);
    // A link under the name kept for the reversal is nothing that a step leaves. The sweep counts
    // one removal and lets this be, so the final check for a clean journal still fails.
    symlinkSync('x', path.join(path.dirname(at(name)), temporary!.rollback));
    // A leftover temporary blocks every action, so a sweep has to come before the classification.
    expect((await classifyApplyJournal(origin.root, journal)).allowed).toEqual([]);
    expect(await sweepApplyTemporaries(origin.root, journal)).toBe(1);
    expect(existsSync(rest)).toBe(false);
    expect(lstatSync(at(name)).nlink).toBe(1);
    await expect(assertApplyJournalClean(origin.root, journal)).rejects.toThrow('still has an apply temporary');
  });

  test('while its review was published waits for what the ledger says', async () => {
    const beforeCommit = (): never => {
      throw new Error('stopped');
    };
    const { input, origin, journal } = await stoppedAfter(0, { publication: RECEIPT, beforeCommit });
    // The state is written before beforeCommit is called, so a stop inside it can't be mistaken
    // for an apply that hasn't come that far.
    expect(journal.state).toBe('publishing');
    expect((await classifyApplyJournal(origin.root, journal)).allowed).toEqual([]);
    const other = { ...RECEIPT, taskId: 'other' };
    // Only the receipt that the journal holds can settle it, and an outcome of "conflict" settles
    // nothing.
    await expect(resolveApplyPublication(input.journalFile, other, 'committed')).rejects.toThrow('unresolved');
    await expect(resolveApplyPublication(input.journalFile, RECEIPT, 'conflict')).rejects.toThrow('unresolved');
    const resolved = await resolveApplyPublication(input.journalFile, RECEIPT, 'unchanged');
    // All files are in place already, so there is nothing to continue: the choice is between
    // cleaning up and going back.
    expect((await classifyApplyJournal(origin.root, resolved)).allowed).toEqual(['finish-cleanup', 'rollback-apply']);
  });
});

describe('a journal', () => {
  // A valid journal without steps, which the cases below spread and spoil.
  const journal: ApplyJournal = {
    format: 'agent-apply-journal@1',
    attemptId: 'a',
    key: 'k',
    changeSetDigest: 'd',
    operations: [],
    completed: 0,
    state: 'applying',
  };
  const broken: Readonly<Record<string, unknown>> = {
    'no JSON': undefined,
    'another format': { ...journal, format: 'x' },
    'more steps than it has': { ...journal, completed: 1 },
    'a wrong order': { ...journal, operations: [{ index: 1, path: 'a' }] },
    'a way out of the project': { ...journal, operations: [{ index: 0, path: '../a' }] },
    'a foreign temporary': {
      ...journal,
      operations: [{ index: 0, path: 'a', temporary: { forward: 'b', rollback: 'c' } }],
    },
    'a publication that its format lacks': { ...journal, publication: RECEIPT },
  };
  test.each(Object.keys(broken))('with %s is refused', async (name) => {
    const file = path.join(temporaryFolder(), 'journal');
    // JSON.stringify answers undefined for the first case, and then a lone brace is written, which
    // doesn't parse.
    writeFileSync(file, JSON.stringify(broken[name]) ?? '{');
    await expect(readApplyJournal(file)).rejects.toThrow('the durable apply journal is invalid');
  });

  test('of the oldest form is read, and kept', async () => {
    const root = temporaryFolder();
    const file = path.join(temporaryFolder(), 'journal');
    writeFileSync(file, JSON.stringify(journal));
    expect((await classifyApplyJournal(root, (await readApplyJournal(file))!)).allowed).toEqual([]);
    // The state is still "applying", so this form can't be retired; written again as "applied" it
    // can, and then its file is gone.
    await expect(retireApplyJournal(root, file)).rejects.toThrow('a legacy apply journal has no parent receipt');
    await writeApplyJournal(file, { ...journal, state: 'applied' });
    await retireApplyJournal(root, file);
    expect(await readApplyJournal(file)).toBeNull();
  });
});
