/*
 * Checks the file-backed state that automation runs share between processes: the election lease,
 * the pending marks, the run budget, and the composition that makes their owners. Most tests work
 * in a temporary folder of their own, and two or more instances over one folder stand in for
 * separate processes. The election and budget tests pass the time in by hand, so leases and
 * refills are checked at exact milliseconds without waiting. Files that can't be understood must
 * lead to a refusal and stay byte for byte as they were.
 */
import {
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { describe, expect, test } from 'vitest';
import { runRandomSteps } from '#core/shared/testing/random-steps.ts';
import { temporaryFolder } from '../../../filesystem/testing/temporary-folder.ts';
import {
  createPluginConfigAutomationBudgetStore,
  PLUGIN_CONFIG_AUTOMATION_BUDGET_FILENAME,
  PluginConfigAutomationBudget,
} from './budget.ts';
import { PluginConfigAutomationComposition } from './composition.ts';
import {
  type ConfigAutomationLeader,
  PLUGIN_CONFIG_AUTOMATION_ELECTION_FILENAME,
  PluginConfigAutomationElection,
} from './election.ts';
import { PLUGIN_CONFIG_AUTOMATION_PENDING_FILENAME, PluginConfigAutomationPending } from './pending.ts';

const LEASE_MS = 1000;
const MINUTE = 60_000;

/**
 * Candidates made from one call share the folder and one mutable time object, so raising
 * `time.now` moves the clock of each of them at once. A second incarnation under the same name
 * stands for the same instance after a restart.
 */
function electorate(directory = temporaryFolder()) {
  const time = { now: Date.now() };
  const candidate = (name: string, incarnation = name) =>
    new PluginConfigAutomationElection({
      directory,
      instanceId: `process:${name}`,
      incarnationId: incarnation,
      leaseMs: LEASE_MS,
      clock: () => time.now,
    });
  return { directory, time, candidate, lock: path.join(directory, '.plugin-config-automation-election.lock') };
}

describe('the election', () => {
  test('gives one instance at a time the lease, and each acquisition a higher epoch', () => {
    const { directory, time, candidate } = electorate();
    const [one, other] = [candidate('1'), candidate('2')];
    const first = one.acquire()!;
    expect(first).toMatchObject({ fencingEpoch: 1, leaseExpiresAtMs: time.now + LEASE_MS });
    // One millisecond before expiry the holder gets its old lease back unchanged, since acquiring
    // again doesn't extend it. The same instance with another incarnation counts as a stranger and
    // gets null.
    time.now += LEASE_MS - 1;
    expect([one.acquire(), other.acquire(), candidate('1', 'reborn').acquire()]).toEqual([first, null, null]);
    const renewed = one.renew(first)!;
    expect(renewed.leaseExpiresAtMs).toBe(time.now + LEASE_MS);
    // The end is exclusive: a lease renewed until T is already lost when the clock reads T, not
    // one millisecond later.
    time.now += LEASE_MS;
    // Passed wherever a commit must be refused, so that the work running at all fails the test.
    const commit = () => expect.fail('committed without the lease');
    expect([one.owns(renewed), one.commitIfOwned(renewed, commit)]).toEqual([
      false,
      { ok: false, reason: 'not-leader' },
    ]);
    const second = other.acquire()!;
    expect(second.fencingEpoch).toBe(2);
    // The first token has the old epoch 1, so it can neither end nor extend the lease that now
    // stands at epoch 2.
    expect([one.release(first), one.renew(first)]).toEqual([false, null]);
    // While the commit's work runs, the other instance asks for the lease and gets null; the value
    // of the work is handed through.
    expect(other.commitIfOwned(second, () => [one.acquire(), 'done'])).toEqual({ ok: true, value: [null, 'done'] });
    // An epoch of 0 is never issued, so this token is refused as unusable rather than as one that
    // has lost the lease.
    expect(other.commitIfOwned({ ...second, fencingEpoch: 0 }, commit)).toEqual({ ok: false, reason: 'unavailable' });
    // Late, but nobody has taken it over.
    time.now += LEASE_MS;
    expect(other.release(second)).toBe(true);
    // No lock directory and no temporary file may stay behind. The mask below drops the file type
    // bits and leaves the permissions.
    expect(readdirSync(directory)).toEqual([PLUGIN_CONFIG_AUTOMATION_ELECTION_FILENAME]);
    expect(lstatSync(path.join(directory, PLUGIN_CONFIG_AUTOMATION_ELECTION_FILENAME)).mode & 0o777).toBe(0o600);
  });

  // Each of these must make `acquire` answer null. The last is well-formed JSON of the right
  // version, but its leader has epoch 4 while the next one to be issued is 3.
  test.each([
    ['damaged', '{'],
    ['newer', '{"schemaVersion":2,"nextFencingEpoch":0,"leader":null}'],
    [
      'of an epoch never issued',
      '{"schemaVersion":1,"nextFencingEpoch":3,"leader":{"instanceId":"a","incarnationId":"a","fencingEpoch":4,"leaseExpiresAtMs":0}}',
    ],
  ])('leaves a file alone that is %s', (_name, text) => {
    const { directory, candidate } = electorate();
    const file = path.join(directory, PLUGIN_CONFIG_AUTOMATION_ELECTION_FILENAME);
    writeFileSync(file, text);
    expect(candidate('1').acquire()).toBeNull();
    expect(readFileSync(file, 'utf8')).toBe(text);
  });

  // The columns are the owner, the age of the lock in milliseconds, and whether it is taken over.
  // With an owner the age plays no part: process 1 lives, so even a minute-old lock stands, while
  // a nonce this process doesn't hold is given up at once. Without an owner the age decides, and a
  // modification time ahead of the clock never counts as old.
  test.each([
    ['of a dead process', { pid: 2 ** 30, nonce: 'gone' }, 0, true],
    ['of a living one', { pid: 1, nonce: 'init' }, 60_000, false],
    ['of an earlier process with this one’s id', { pid: process.pid, nonce: 'former' }, 0, true],
    ['without an owner', null, 0, false],
    ['long without an owner', null, 60_000, true],
    ['without an owner, from the future', null, -60_000, false],
  ])('meets a lock %s', (_name, owner, age, isTaken) => {
    const { directory, time, candidate, lock } = electorate();
    mkdirSync(lock);
    if (owner) writeFileSync(path.join(lock, 'owner.json'), JSON.stringify(owner));
    const at = new Date(time.now - age);
    // This has to come after the owner file is written, because creating a file in the directory
    // sets its modification time anew.
    utimesSync(lock, at, at);
    expect(candidate('1').acquire() !== null).toBe(isTaken);
    // A takeover renames the old lock before deleting it, and the renamed directory must be gone
    // too. A lock that was taken is also released by the end of `acquire`, so it exists afterwards
    // only when it was respected.
    expect(readdirSync(directory).filter((name) => name.includes('stale'))).toEqual([]);
    expect(existsSync(lock)).toBe(!isTaken);
  });

  test('never takes a link or a file for a lock', () => {
    const { directory, candidate, lock } = electorate();
    mkdirSync(path.join(directory, 'elsewhere'));
    // The link leads to a real directory, so a check that followed links would take it for a lock
    // without an owner.
    symlinkSync(path.join(directory, 'elsewhere'), lock);
    expect(candidate('1').acquire()).toBeNull();
    expect(lstatSync(lock).isSymbolicLink()).toBe(true);
  });

  // Random waits, acquisitions and uses of old tokens run against the real files and a small model
  // in memory, and their answers must agree at each step.
  test('agrees with a naive model whatever happens', async () => {
    await runRandomSteps({
      start: () => ({
        ...electorate(),
        tokens: new Map<string, ConfigAutomationLeader>(),
        model: { leader: null as null | { name: string; until: number; epoch: number }, epoch: 0 },
      }),
      steps: {
        wait: ({ time }, random) => void (time.now += random.below(LEASE_MS)),
        acquire({ candidate, tokens, model, time }, random) {
          const name = random.pick(['1', '2', '3']);
          const token = candidate(name).acquire();
          const { leader } = model;
          // The model hands out a new epoch only when there is no leader or its time is up. A
          // leader that asks again keeps both its epoch and its end.
          if (!leader || leader.until <= time.now) {
            model.leader = { name, until: time.now + LEASE_MS, epoch: (model.epoch += 1) };
          }
          expect(token?.fencingEpoch).toBe(model.leader!.name === name ? model.leader!.epoch : undefined);
          if (token) tokens.set(name, token);
        },
        use({ candidate, tokens, model, time }, random) {
          const name = random.pick(['1', '2', '3']);
          // Tokens stay in the map after their lease has ended, so later steps also try stale
          // ones.
          const token = tokens.get(name);
          if (!token) return;
          // Committing and renewing need the current epoch and an unexpired lease. Releasing needs
          // only the epoch, so a late leader can still step down.
          const isFenced = model.leader?.epoch === token.fencingEpoch;
          const holds = isFenced && model.leader!.until > time.now;
          const election = candidate(name);
          const uses = {
            commit: () => expect(election.commitIfOwned(token, () => true).ok).toBe(holds),
            renew() {
              // The renewed token isn't stored, so later steps also show that the earlier one
              // still counts while its epoch stands.
              expect(election.renew(token) !== null).toBe(holds);
              if (holds) model.leader!.until = time.now + LEASE_MS;
            },
            release() {
              expect(election.release(token)).toBe(isFenced);
              if (isFenced) model.leader = null;
            },
          };
          random.pick(Object.values(uses))();
        },
      },
      // Nothing is left to compare here, since the steps make their own assertions.
      check() {},
    });
  });
});

describe('pending marks', () => {
  test('an event during a run outlives the end of that run', () => {
    const directory = temporaryFolder();
    const [ours, theirs] = [
      new PluginConfigAutomationPending({ directory }),
      new PluginConfigAutomationPending({ directory }),
    ];
    // The first mark has revision 1 and the other instance raises it to 2. Acknowledging 1
    // therefore changes nothing, acknowledging 2 clears it, and doing so again finds it gone. The
    // mark of `b` is untouched throughout.
    const first = ours.mark('i', 'a');
    const second = theirs.mark('i', 'a');
    theirs.mark('i', 'b');
    if (first.state !== 'pending' || second.state !== 'pending') throw new Error('not marked');
    expect([first.token.revision, second.token.revision]).toEqual([1, 2]);
    expect(ours.acknowledge(first.token)).toBe('superseded');
    expect(ours.snapshot('i', 'a')).toEqual(second);
    expect([ours.acknowledge(second.token), ours.acknowledge(second.token)]).toEqual(['cleared', 'superseded']);
    expect([ours.snapshot('i', 'a').state, ours.snapshot('i', 'b').state]).toEqual(['clear', 'pending']);
    // Revisions start at 1 and identifiers take no space, so both calls are refused as malformed.
    expect(ours.acknowledge({ ...second.token, revision: 0 })).toBe('unavailable');
    expect(ours.mark('i', 'a b').state).toBe('unavailable');
  });

  test('a full file takes no other automation, and a newer one none at all', () => {
    const directory = temporaryFolder();
    const file = path.join(directory, PLUGIN_CONFIG_AUTOMATION_PENDING_FILENAME);
    // Exactly as many entries as the file may hold. A new automation would be the 1025th, but `a7`
    // only goes from revision 1 to 2 and needs no further row.
    const entries = Array.from({ length: 1024 }, (_, index) => ({
      installationId: 'i',
      automationId: `a${index}`,
      revision: 1,
    }));
    writeFileSync(file, JSON.stringify({ schemaVersion: 1, entries }));
    const pending = new PluginConfigAutomationPending({ directory });
    expect([pending.mark('i', 'new').state, pending.mark('i', 'a7')]).toMatchObject([
      'unavailable',
      { token: { revision: 2 } },
    ]);
    writeFileSync(file, '{"schemaVersion":2}');
    expect(pending.mark('i', 'a').state).toBe('unavailable');
    expect(readFileSync(file, 'utf8')).toBe('{"schemaVersion":2}');
  });
});

describe('the budget', () => {
  // A bucket starts with three tokens and regains one for every ten full minutes.
  const policy = { bucketCapacity: 3, refillMinutes: 10, targetsPerRun: 2 };
  const start = 1_000 * MINUTE;

  test('runs out, and fills again by whole periods, also for another process', () => {
    const directory = temporaryFolder();
    const made = () => new PluginConfigAutomationBudget(createPluginConfigAutomationBudgetStore(directory), policy);
    const [ours, theirs] = [made(), made()];
    // The two instances take turns within thirty seconds. The three tokens are shared through the
    // file, so the fourth attempt fails whoever makes it.
    const taken = [0, 10, 20, 30].map((seconds, index) =>
      (index % 2 ? theirs : ours).take('i', 'a', start + seconds * 1000),
    );
    expect(taken).toEqual([true, true, true, false]);
    // Another automation has a bucket of its own, and a clock that runs backwards refills nothing.
    expect([ours.take('i', 'b', start), ours.take('i', 'a', start - MINUTE)]).toEqual([true, false]);
    // After 13 minutes one period has passed. Its token is spent at once, and the bucket's time
    // moves to minute 10 rather than 13, so the three extra minutes still count. At minute 19 only
    // nine have passed since then.
    expect(theirs.take('i', 'a', start + 13 * MINUTE)).toBe(true);
    expect(ours.take('i', 'a', start + 19 * MINUTE)).toBe(false);
    const stored = JSON.parse(readFileSync(path.join(directory, PLUGIN_CONFIG_AUTOMATION_BUDGET_FILENAME), 'utf8'));
    expect(stored.buckets).toEqual([
      { id: 'i/a', tokens: 0, at: start + 10 * MINUTE },
      { id: 'i/b', tokens: 2, at: start },
    ]);
    expect(ours.take('i', 'x'.repeat(259), start)).toBe(false);
  });

  test('a file full of automations that have rested has room for another', () => {
    const directory = temporaryFolder();
    // Empty buckets need 3 × 10 minutes to fill. At minute 29 none is full and there is no room;
    // at minute 30 they are all full, which is how a new bucket starts, so dropping one loses
    // nothing.
    const buckets = Array.from({ length: 1024 }, (_, index) => ({
      id: `i/a${String(index).padStart(4, '0')}`,
      tokens: 0,
      at: start,
    }));
    writeFileSync(
      path.join(directory, PLUGIN_CONFIG_AUTOMATION_BUDGET_FILENAME),
      JSON.stringify({ schemaVersion: 1, buckets }),
    );
    const budget = new PluginConfigAutomationBudget(createPluginConfigAutomationBudgetStore(directory), policy);
    expect([29, 30].map((minutes) => budget.take('i', 'new', start + minutes * MINUTE))).toEqual([false, true]);
  });

  // The last text parses, but its bucket holds four tokens where the policy allows three.
  test.each(['{', '{"schemaVersion":2,"buckets":[]}', '{"schemaVersion":1,"buckets":[{"id":"a","tokens":4,"at":0}]}'])(
    'allows nothing with the file %s, and leaves it',
    (text) => {
      const directory = temporaryFolder();
      const file = path.join(directory, PLUGIN_CONFIG_AUTOMATION_BUDGET_FILENAME);
      writeFileSync(file, text);
      const budget = new PluginConfigAutomationBudget(createPluginConfigAutomationBudgetStore(directory), policy);
      expect(budget.take('i', 'a', start)).toBe(false);
      expect(readFileSync(file, 'utf8')).toBe(text);
    },
  );
});

test('the owners are made once, and a failure stays', () => {
  // Counts how often the directory is asked for.
  let asked = 0;
  const folder = temporaryFolder();
  const of = (directory: string) =>
    new PluginConfigAutomationComposition({ userDataDirectory: () => ((asked += 1), directory) });
  const [good, bad] = [of(folder), of('relative')];
  expect([good.getOwners(), bad.getOwners()]).toMatchObject([{ ok: true }, { ok: false }]);
  expect(good.getOwners()).toBe(good.getOwners());
  good.markExecutionConnected();
  // `asked` is read after both status calls, and 2 means once for each composition: the failed one
  // doesn't try again either.
  expect([good.status(), bad.status(), asked]).toEqual([
    { state: 'standby', consent: 'durable', execution: 'connected' },
    { state: 'unavailable', consent: 'unavailable', execution: 'not-connected' },
    2,
  ]);
});
