/*
 * Checks how the contained route settles attempts after a crash and how it guards an apply, with
 * real files in temporary folders. A test seeds one attempt on disk as a record, a stored snapshot
 * and a private copy, then builds a route over the same root, which plays the part of a host
 * start. The results are read back from the record's view, the project tree and the copies that
 * remain. No agent is launched, so an interrupted run exists here only as a record that says so.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { crashBeforeEachStep } from '../../../filesystem/testing/crash-steps.ts';
import { temporaryFolder } from '../../../filesystem/testing/temporary-folder.ts';
import type { ApplyInput, RecoveryAction } from '../apply/contract.ts';
import { heldApply, readTree, type Tree } from '../apply/testing.ts';
import { storedSnapshotText } from '../snapshot/stored-snapshot.ts';
import { OPEN_POLICY } from '../snapshot/testing.ts';
import { ContainedAttempts } from './attempts.ts';
import { CONTAINED_ATTEMPT_FORMAT, type ContainedAttemptRecord } from './contract.ts';
import { ContainedAgentRoute, type ContainedRoutePorts } from './route.ts';

/**
 * Maps a path to its mode and content. Between the two trees lie a change of content under mode
 * 600, a deletion (gone.ts is in BEFORE only), a new file inside two new folders, and for run.sh a
 * change of mode alone, 644 to 755.
 */
const BEFORE: Tree = { 'a.ts': '600 one', 'gone.ts': '644 gone', 'run.sh': '644 run' };
const AFTER: Tree = { 'a.ts': '600 two', 'new/deep/b.ts': '644 new', 'run.sh': '755 run' };
const ATTEMPT = 'ws-1';

interface World {
  readonly root: string;
  readonly input: ApplyInput;
  readonly record: ContainedAttemptRecord;
}

/** An attempt over a project whose Git is a stand-in, so that a test can run hundreds of applies. */
async function reviewedAttempt(root: string, change: Partial<ContainedAttemptRecord> = {}): Promise<World> {
  const input = await heldApply(root, ATTEMPT, BEFORE, AFTER);
  const { layout } = input.snapshot;
  // A route is given only the root, so whatever it needs of the snapshot has to lie on the disk
  // beside the copy.
  writeFileSync(path.join(layout.root, 'snapshot.json'), storedSnapshotText(input.snapshot));
  // By default the attempt is ready to be applied. The overrides are spread last, so a test can
  // place it in whatever state a crash could have left. The runtime may be empty because no test
  // gets as far as a launch.
  const record: ContainedAttemptRecord = {
    format: CONTAINED_ATTEMPT_FORMAT,
    attemptId: ATTEMPT,
    taskId: 'task',
    mode: 'isolated',
    originRoot: input.originRoot,
    baseCommit: input.capture.baseCommit,
    readScope: ['**'],
    changePolicy: OPEN_POLICY,
    sealedInputs: [],
    runtime: {} as ContainedAttemptRecord['runtime'],
    state: 'awaiting-review',
    outcome: null,
    generationId: layout.id,
    process: null,
    changeSet: input.changeSet as ContainedAttemptRecord['changeSet'],
    rejected: null,
    verifications: [],
    recovery: null,
    applyKey: null,
    ...change,
  };
  mkdirSync(path.join(root, 'attempts'), { recursive: true });
  // Written straight to the file, past the route, so that no transition of the route has to lead
  // to the wanted state.
  writeFileSync(path.join(root, 'attempts', `${ATTEMPT}.json`), JSON.stringify(record));
  return { root, input, record };
}

/**
 * A new route remembers nothing of an earlier one, so calling this again on the same world acts as
 * a restart. With no process tree by default no survivors are found; a test that needs some passes
 * its own.
 */
function start({ root, input }: World, ports: Partial<ContainedRoutePorts> = {}): ContainedAgentRoute {
  const launcher = {
    run(): never {
      throw new Error('nothing is launched here');
    },
  };
  const { git } = input.capture;
  return new ContainedAgentRoute({ root, git, launcher, tree: null, platform: 'linux', osBuild: () => '6', ...ports });
}

const generationsIn = (root: string): string[] =>
  readdirSync(path.join(root, 'generations')).filter((name) => name.startsWith('g-'));

test('an apply that was killed before any step is finished at the next start, or as its owner chooses', async () => {
  // Flipped before each use, so the first attempt that needs a decision is rolled back, the second
  // continued, and so on. Both choices are thereby tried at different crash points.
  let wanted: RecoveryAction = 'continue-apply';
  const ends = new Set<string>();
  await crashBeforeEachStep({
    prepare: (folder) => reviewedAttempt(folder),
    async operate(world) {
      const { digest } = world.record.changeSet!;
      expect(await start(world).apply(ATTEMPT, { key: 'k', reviewedDigest: digest })).toMatchObject({ ok: true });
    },
    async verify(world) {
      const { root, input } = world;
      const route = start(world);
      const { cleanupUncertain } = await route.recover();
      expect(cleanupUncertain).toEqual([]);
      let state = (await route.inspect(ATTEMPT))!.state;
      ends.add(state);
      if (state === 'recovery-required') {
        wanted = wanted === 'continue-apply' ? 'rollback-apply' : 'continue-apply';
        const resolved = await route.resolveRecovery(ATTEMPT, wanted);
        expect(resolved).toMatchObject({ ok: true });
        state = resolved.view!.state;
      }
      // The project must be wholly the one tree or wholly the other, whichever step the crash came
      // before.
      expect(readTree(input.originRoot)).toEqual(state === 'applied' ? AFTER : BEFORE);
      expect(['applied', 'awaiting-review']).toContain(state);
      // An applied attempt has no more use for its copy. One that is back in review keeps it,
      // since a later apply needs it.
      expect(generationsIn(root)).toHaveLength(state === 'applied' ? 0 : 1);
      // A second start must find nothing to do. An attempt counts as settled only when its record
      // changes, so zero shows that the first recovery reached a stable state.
      expect(await route.recover()).toEqual({ settled: 0, cleanupUncertain: [] });
    },
  });
  // Guards the loop itself: had no crash point led to a decision by the owner, the checks for that
  // branch would have passed without running.
  expect([...ends].toSorted()).toEqual(['applied', 'awaiting-review', 'recovery-required']);
});

// The columns are the record as it was left, the process ids that still live, the expected view,
// and the number of copies that remain. The first two rows differ only in whether process 7
// survived: without it the run ends and its copy goes, with it the copy stays and only a discard
// is offered.
test.each<[Partial<ContainedAttemptRecord>, readonly number[], object, number]>([
  [
    { state: 'running', process: { pid: 7, label: ATTEMPT } },
    [],
    { state: 'interrupted', code: 'agent_attempt_interrupted' },
    0,
  ],
  [
    { state: 'running', process: { pid: 7, label: ATTEMPT } },
    [7],
    { state: 'recovery-required', code: 'agent_attempt_tree_unjoined', recovery: ['discard'] },
    1,
  ],
  [{ state: 'verifying' }, [], { state: 'awaiting-review' }, 1],
  [{ state: 'applying', applyKey: 'k' }, [], { state: 'awaiting-review' }, 1],
  [{ state: 'discarded' }, [], { state: 'discarded' }, 0],
])('a start settles an attempt that was left as %o', async (left, survivors, settled, copies) => {
  const world = await reviewedAttempt(temporaryFolder(), left);
  const route = start(world, { tree: { survivors: async () => survivors } });
  await route.recover();
  expect(await route.inspect(ATTEMPT)).toMatchObject(settled);
  expect(generationsIn(world.root)).toHaveLength(copies);
  // No copy left means that the attempt has ended, and an ended attempt can't be discarded again.
  // In the other rows a discard has to work, whether from review or as the offered recovery, and
  // must take the copy along.
  if (copies === 0) return;
  expect(await route.discard(ATTEMPT)).toMatchObject({ ok: true, view: { state: 'discarded', code: null } });
  expect(generationsIn(world.root)).toEqual([]);
});

test('a start spares what it can not prove its own, and what another instance works with', async () => {
  const world = await reviewedAttempt(temporaryFolder(), { state: 'running' });
  const { root, record } = world;
  const busy = Promise.withResolvers<void>();
  // A second instance over the same folder holds the attempt until the promise is resolved.
  const other = new ContainedAttempts(path.join(root, 'attempts')).serial(ATTEMPT, () => busy.promise);
  // Has the form of a generation's name but no receipt inside, so nothing ties it to an attempt.
  const foreign = `g-${'f'.repeat(32)}`;
  mkdirSync(path.join(root, 'generations', foreign));
  // The held attempt's copy appears in neither result: recovery passes it over without waiting.
  // Only the folder without a receipt is reported.
  expect(await start(world).recover()).toEqual({ settled: 0, cleanupUncertain: [foreign] });
  expect(await start(world).discard(ATTEMPT)).toMatchObject({ code: 'agent_attempt_elsewhere' });
  busy.resolve();
  await other;

  // Its record is damaged in the middle of an apply, whose way back the copy is.
  const file = path.join(root, 'attempts', `${ATTEMPT}.json`);
  // The text is no valid JSON, so the record can't be read, while the journal beside it shows that
  // an apply was under way.
  writeFileSync(file, '{');
  writeFileSync(file.replace('.json', '.apply.json'), '{}');
  expect((await start(world).recover()).cleanupUncertain).toEqual([record.generationId, foreign]);
  // Without a journal nothing needs the copy any more. It is removed and makes up the one that is
  // settled; the unreadable record itself doesn't count.
  rmSync(file.replace('.json', '.apply.json'));
  expect(await start(world).recover()).toEqual({ settled: 1, cleanupUncertain: [foreign] });
});

test('an apply is refused for another review, and repeats nothing for the same key', async () => {
  const world = await reviewedAttempt(temporaryFolder());
  const route = start(world);
  const { digest } = world.record.changeSet!;
  expect(await route.apply(ATTEMPT, { key: 'k', reviewedDigest: 'other' })).toMatchObject({
    code: 'workspace_review_stale',
  });
  // The project's file no longer has the content that was captured, so the apply must refuse to
  // overwrite it and leave the attempt open for review.
  writeFileSync(path.join(world.input.originRoot, 'a.ts'), 'saved');
  expect(await route.apply(ATTEMPT, { key: 'k', reviewedDigest: digest })).toMatchObject({
    code: 'workspace_input_stale',
    view: { state: 'awaiting-review' },
  });
  // Puts back the content from BEFORE, after which the same key may be tried again.
  writeFileSync(path.join(world.input.originRoot, 'a.ts'), 'one');
  let mutations = 0;
  const beforeMutation = (): void => void (mutations += 1);
  for (const _ of [1, 2]) {
    const answer = await route.apply(ATTEMPT, { key: 'k', reviewedDigest: digest, beforeMutation });
    expect(answer).toMatchObject({ ok: true, view: { state: 'applied' } });
  }
  // The second call finds the attempt applied under this key and answers from the record, so the
  // project is touched once.
  expect(mutations).toBe(1);
  expect(readFileSync(path.join(world.input.originRoot, 'a.ts'), 'utf8')).toBe('two');
  expect(existsSync(path.join(world.root, 'attempts', `${ATTEMPT}.apply.json`))).toBe(false);
  expect(await route.discard(ATTEMPT)).toMatchObject({ code: 'agent_attempt_state', detail: 'the attempt is applied' });
});
