/*
 * Runs the schedule service against a real journal file in a fresh directory, with a clock that
 * the cases advance and a delivery that collects what windows would receive. A typical case joins
 * a window, enables a task, advances the clock, reports on the delivered token, and then looks at
 * the deliveries, the records or the history. `start` may be called more than once in a case: such
 * services share the directory and the clock, and stand for processes side by side or one after
 * another. Whether a process still lives is read from a shared set of ids.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import type { PluginScheduleDelivery } from '#contracts/plugin-api/schedules/deliveries.ts';
import { SCHEDULE_PLUGIN_UNAVAILABLE } from '#contracts/plugin-api/schedules/runs.ts';
import { createTestClock } from '#core/shared/lifecycle/testing.ts';
import { runRandomSteps } from '#core/shared/testing/random-steps.ts';
import { VersionedDocumentStore } from '../filesystem/durable/versioned-document-store.ts';
import { createPluginScheduleJournalStore } from './journal-store.ts';
import {
  PLUGIN_SCHEDULE_BLOCKED_RETRY_MS,
  PLUGIN_SCHEDULE_CODES as CODES,
  PLUGIN_SCHEDULE_JOURNAL_FILENAME,
  PLUGIN_SCHEDULE_LEASE_MS,
  PLUGIN_SCHEDULE_LIMITS,
} from './limits.ts';
import { pluginScheduleDeclarations, scheduleTaskDigests } from './manifest-schedules.ts';
import { pluginScheduleRecordKey } from './record-key.ts';
import type { PluginScheduleDeclaration } from './schedule-declaration.ts';
import { PluginScheduleService } from './service.ts';

const MINUTE = 60_000;
const TASK: PluginScheduleDeclaration = {
  installationId: 'i',
  pluginId: 'p',
  taskId: 'sync',
  declarationDigest: 'sha256:a',
  scope: 'profile',
  intervalMinutes: { min: 5, suggested: 10, max: 60 },
  catchUp: { mode: 'one', maxLatenessMinutes: 60 },
  timeoutMs: MINUTE,
  operations: ['storage.revision'],
};
const GESTURE = { intervalMinutes: 10, rootGrantId: null, consentGeneration: 0, userGesture: true };
/**
 * The first argument changes the declaration, the second what surrounds it, such as the interval,
 * the grant or the expected revision.
 */
const request = (change: object = {}, given: object = {}) => ({
  declaration: { ...TASK, ...change },
  ...GESTURE,
  ...given,
});

let directory: string;
let clock: ReturnType<typeof createTestClock>;
/** Of dead processes nobody hears. */
let alive: Set<string>;

beforeEach(() => {
  directory = mkdtempSync(path.join(tmpdir(), 'auto-schedules-'));
  onTestFinished(() => rmSync(directory, { recursive: true }));
  clock = createTestClock();
  alive = new Set();
});

function start(id = 'one') {
  alive.add(id);
  const delivered: PluginScheduleDelivery[] = [];
  // An object, so that a case can turn delivery off after the service has been built. A false
  // answer tells the service that the window could not be reached, and nothing is collected.
  const reached = { now: true };
  const service = new PluginScheduleService(
    {
      clock,
      instance: { id, isAlive: (other) => alive.has(other) },
      deliver(_ownerId, delivery) {
        if (reached.now) delivered.push(delivery);
        return reached.now;
      },
    },
    createPluginScheduleJournalStore(directory),
  );
  service.start();
  onTestFinished(() => service.stop());
  const stateOf = () => service.journal.all().map(({ state, pauseCode }) => [state, pauseCode]);
  /** It renews its candidacy, as a window does. */
  function open(ownerId: string, projectKey: string | null = null): () => void {
    service.join(ownerId, [], projectKey);
    // Closing stops the renewal and doesn't leave: the window stays a candidate until its lease
    // runs out.
    const close = clock.every(MINUTE / 2, () => service.join(ownerId, [], projectKey));
    onTestFinished(close);
    return close;
  }
  return { service, delivered, reached, stateOf, open };
}

const keyOf = (taskId: string): string =>
  pluginScheduleRecordKey({ ...TASK, taskId, rootGrantId: null, projectKey: null });

const written = (result: ReturnType<PluginScheduleService['enable']>) => {
  if (result.outcome !== 'written') throw new Error(JSON.stringify(result));
  return result.record;
};

describe('enabling a task', () => {
  // The rows spoil a request that would otherwise be accepted; the interval, for one, must lie
  // from 5 to 60. A project for a profile task is answered before its root is: with both given,
  // the code is that of the project.
  it.each([
    ['nobody asked', {}, { userGesture: false }, CODES.gestureRequired],
    ['too often', {}, { intervalMinutes: 4 }, CODES.notEnabled],
    ['too rarely', {}, { intervalMinutes: 61 }, CODES.notEnabled],
    ['not a whole number', {}, { intervalMinutes: 5.5 }, CODES.notEnabled],
    ['a root without a grant', { scope: 'workspace-root' }, {}, CODES.unavailable],
    ['a project with a root', { scope: 'project' }, { projectKey: 'a', rootGrantId: 'r' }, CODES.unavailable],
    ['a path as a project', { scope: 'project' }, { projectKey: 'a/b' }, CODES.unavailable],
    ['a project for the profile', {}, { projectKey: 'a', rootGrantId: 'r' }, CODES.unavailable],
    ['a root for the profile', {}, { rootGrantId: 'r' }, CODES.notEnabled],
    ['an impossible time', { timing: { kind: 'daily', hour: 24, minute: 0 } }, {}, CODES.notEnabled],
  ])('is refused: %s', (_name, declaration, given, code) => {
    expect(start().service.enable(request(declaration, given))).toMatchObject({ outcome: 'refused', code });
  });

  it('again keeps its name for the plugin, and needs the revision that the caller saw', () => {
    const { service } = start();
    const first = written(service.enable(request({ scope: 'project' }, { projectKey: 'проект-1' })));
    // Null says that the caller has seen no record, so an existing one is a conflict and comes
    // back with it.
    expect(service.enable(request({ scope: 'project' }, { projectKey: 'проект-1', ifRevision: null }))).toEqual({
      outcome: 'conflict',
      current: first,
    });
    const { revision: ifRevision } = first;
    // With the revision it saw, the caller enables the same record anew: the generation rises to
    // 2, and the scope key stays, so the plugin still knows its schedule.
    const again = written(service.enable(request({ scope: 'project' }, { projectKey: 'проект-1', ifRevision })));
    expect([again.scopeKey, again.scheduleGeneration]).toEqual([first.scopeKey, 2]);
    service.retire(first.key);
    expect(written(service.enable(request())).scheduleGeneration).toBe(1);
  });

  it('counts schedules of every state', () => {
    const { service } = start();
    const { journal } = service;
    const enable = (taskId: number) => service.enable(request({ taskId: `${taskId}` }));
    journal.transact(() => {
      for (let task = 0; task < PLUGIN_SCHEDULE_LIMITS.maxRecordsPerInstallation; task += 1) enable(task);
    });
    // A disabled record keeps its place, so a task not seen before finds no room, while enabling
    // one that is there takes no new place.
    service.disable(journal.all()[0]!.key);
    expect(enable(-1)).toMatchObject({ code: CODES.capacity, reason: 'installation schedule capacity' });
    expect(enable(0).outcome).toBe('written');
  });
});

it('a due task runs in its window, and its next run comes one interval later', async () => {
  const { service, delivered, stateOf, open } = start();
  const close = open('w');
  const { scopeKey } = written(service.enable(request()));
  await clock.advance(10 * MINUTE);
  expect(delivered).toMatchObject([
    { pluginId: 'p', descriptor: { scopeKey, occurrence: 'scheduled', runOrdinal: 1 }, token: { taskId: 'sync' } },
  ]);
  expect(stateOf()).toEqual([['running', null]]);
  expect(service.hasLiveRun('p', 'w')).toBe(true);
  const [{ token }] = delivered as [PluginScheduleDelivery];
  service.report(token.runId, 'succeeded');
  expect(service.report(token.runId, 'failed')).toMatchObject({ code: CODES.fenced });
  close();
  // Ordinal 2 falls due five minutes before the end of this stretch, with no window to run it. The
  // next window takes it at once as catch-up, five minutes being within the allowed 60.
  await clock.advance(15 * MINUTE);
  expect(delivered).toHaveLength(1);
  open('v');
  await clock.advance(0);
  expect(delivered.map(({ descriptor }) => descriptor.occurrence)).toEqual(['scheduled', 'catch-up']);
});

it('a run that was overtaken changes nothing, neither by its report nor by its deadline', async () => {
  const { service, delivered, stateOf, open } = start();
  open('w');
  const { key } = written(service.enable(request()));
  await clock.advance(10 * MINUTE);
  const { runId } = delivered[0]!.token;
  // Disabling raises the record's generation above the one the live run was started with, so its
  // report is fenced and only the history hears of it.
  service.disable(key);
  expect(service.report(runId, 'succeeded')).toMatchObject({ code: CODES.fenced });
  expect(stateOf()).toEqual([['disabled', null]]);
  expect(service.history.of('p')).toMatchObject([{ runId, code: CODES.fenced }]);

  service.enable(request());
  await clock.advance(10 * MINUTE);
  // Enabling again fences the second run. Two minutes take it past its deadline of one minute, and
  // the record isn't paused for it. The third run starts ten minutes after this line, and its own
  // deadline, which nothing fenced, pauses the schedule.
  service.enable(request());
  await clock.advance(2 * MINUTE);
  expect(stateOf()).toEqual([['scheduled', null]]);
  await clock.advance(10 * MINUTE);
  expect(delivered).toHaveLength(3);
  expect(stateOf()).toEqual([['paused', CODES.deadline]]);
});

it('a run of a schedule that was dropped says nothing about the one that was enabled in its place', async () => {
  const { service, delivered, stateOf, open } = start();
  open('w');
  const { key } = written(service.enable(request()));
  await clock.advance(10 * MINUTE);
  // The new record has the same key and starts at the same generation as the dropped one; its
  // scope key is what gives the old run away.
  service.retire(key);
  const { lastSettledOrdinal } = written(service.enable(request()));
  expect(service.report(delivered[0]!.token.runId, 'aborted')).toMatchObject({ code: CODES.fenced });
  expect(service.journal.get(key)).toMatchObject({ lastSettledOrdinal, lastOutcome: null });
  expect(stateOf()).toEqual([['scheduled', null]]);
});

it('a machine that slept leaves its windows their runs', async () => {
  const { service, delivered, stateOf, open } = start();
  open('w');
  written(service.enable(request()));
  await clock.advance(10 * MINUTE);
  // Taken before the spy is set, or the replacement would call itself.
  const { now } = clock;
  // The wall clock jumps eight hours while the monotonic one stays, as on a machine that slept.
  // The run's deadline is on the monotonic clock, so the tick doesn't end it.
  vi.spyOn(clock, 'now').mockImplementation(() => now() + 8 * 60 * MINUTE);
  service.tick();
  expect(stateOf()).toEqual([['running', null]]);
  expect(service.report(delivered[0]!.token.runId, 'succeeded').outcome).toBe('written');
});

it('an outcome that can’t be written down at once is not lost, and told once', async () => {
  const { service, delivered, open } = start();
  open('w');
  const { key } = written(service.enable(request()));
  await clock.advance(10 * MINUTE);
  // The failed write leaves the run live with its ending. A later pass writes that ending, not an
  // unknown one for the deadline, and the history hears of it only after that write.
  const change = vi.spyOn(service.journal, 'commit').mockImplementation(() => {
    throw new Error('EBUSY');
  });
  expect(() => service.report(delivered[0]!.token.runId, 'succeeded')).toThrow('EBUSY');
  change.mockRestore();
  await clock.advance(MINUTE);
  expect(service.journal.get(key)).toMatchObject({ state: 'scheduled', lastOutcome: 'succeeded' });
  expect(service.history.all()).toHaveLength(1);
});

it('a plugin is forgotten once that can be written, and its runs have ended then and not before', async () => {
  const { service, delivered, stateOf, open } = start();
  open('w');
  written(service.enable(request()));
  await clock.advance(10 * MINUTE);
  const settled = vi.fn();
  service.onSettled = settled;
  const file = path.join(directory, PLUGIN_SCHEDULE_JOURNAL_FILENAME);
  // Put on the prototype, as the case has no store of its own to hand; the write then fails below
  // the journal.
  const full = vi.spyOn(VersionedDocumentStore.prototype, 'publishOverSync').mockImplementation(() => {
    throw new Error('ENOSPC');
  });
  onTestFinished(() => full.mockRestore());
  expect(() => service.forgetPlugin('p')).toThrow('ENOSPC');
  expect(settled).not.toHaveBeenCalled();
  expect(service.hasLiveRun('p', 'w')).toBe(true);
  full.mockRestore();
  await clock.advance(MINUTE);
  expect(settled.mock.calls).toEqual([['p', 'aborted']]);
  expect(stateOf()).toEqual([]);

  written(service.enable(request()));
  await clock.advance(10 * MINUTE);
  expect(delivered).toHaveLength(2);
  // Looks at the file from inside the callback: the task must be gone from it before anyone hears
  // that the run has ended.
  settled.mockImplementation(() => expect(readFileSync(file, 'utf8')).not.toContain('"sync"'));
  expect(service.forgetPlugin('p')).toBe(1);
  expect(settled).toHaveBeenCalledTimes(2);
  // observeClosed catches what an observer throws, so a failed expectation in the callback may not
  // reach this case. The recorded result shows it.
  expect(settled.mock.results[1]).toMatchObject({ type: 'return' });
  expect(service.runner.live).toEqual([]);
});

it('the oldest fitting window takes a task; one that changes its project loses its place and its runs', async () => {
  const { service, delivered, reached, stateOf } = start();
  const { election } = service;
  service.join('a', [], 'x');
  // Makes b the younger of the two. Joining again with a grant doesn't cost a its place.
  await clock.advance(1);
  service.join('b', [], 'x');
  const wanted = { rootGrantId: null, projectKey: 'x' };
  service.join('a', ['r'], 'x');
  expect(election.ownerFor(wanted, clock.monotonic())).toBe('a');
  expect(election.ownerFor({ rootGrantId: 'r', projectKey: null }, clock.monotonic())).toBe('a');
  written(service.enable(request({ scope: 'project' }, { projectKey: 'x' })));
  // These windows joined without renewing, so both leases run out and the task has no owner when
  // it falls due.
  await clock.advance(PLUGIN_SCHEDULE_LEASE_MS);
  expect(election.ownerFor(wanted, clock.monotonic())).toBe(null);
  await clock.advance(10 * MINUTE);
  expect(delivered).toEqual([]);
  service.join('a', [], 'x');
  await clock.advance(0);
  expect(delivered).toHaveLength(1);
  // From here no window can be reached. Changing to project y ends the run of a as an attempt that
  // doesn't count, so the occurrence is still owed; b can have it only once delivery works and the
  // retry interval is over.
  reached.now = false;
  service.join('b', [], 'x');
  service.join('a', [], 'y');
  expect(stateOf()).toEqual([['scheduled', null]]);
  await clock.advance(0);
  expect(delivered).toHaveLength(1);
  reached.now = true;
  await clock.advance(PLUGIN_SCHEDULE_BLOCKED_RETRY_MS);
  expect(delivered).toHaveLength(2);
});

it('a run that a person asks for takes the place of no other', async () => {
  const { service, delivered, stateOf, open } = start();
  open('w');
  const { key } = written(service.enable(request()));
  const { runner } = service;
  // Asked of the runner directly, so this run isn't among the deliveries. Ordinal 0 means that
  // none was settled before, and occurrence 1 still comes at its own time.
  const answer = runner.runNow(key, 'w', clock.now());
  expect(answer).toMatchObject({ kind: 'run', occurrence: 'run-now', token: { runOrdinal: 0 } });
  expect(runner.runNow(key, 'w', clock.now())).toEqual({ kind: 'refused', code: CODES.runInFlight });
  if (answer.kind === 'run') service.report(answer.token.runId, 'succeeded');
  await clock.advance(10 * MINUTE);
  expect(delivered.map(({ descriptor }) => descriptor.runOrdinal)).toEqual([1]);
  service.journal.pause(key, CODES.paused);
  expect(runner.runNow(key, 'w', clock.now())).toEqual({ kind: 'refused', code: CODES.paused });
  expect(stateOf()).toEqual([['paused', CODES.paused]]);
});

it('a new interval waits for the run to end, resumes nothing, and counts from now', async () => {
  const { service, delivered, open } = start();
  const { journal } = service;
  open('w');
  const { key, revision } = written(service.enable(request()));
  const configure = (intervalMinutes: number, seen?: string) =>
    journal.configure(key, { intervalMinutes }, clock.now(), seen);
  expect(configure(0)).toMatchObject({ code: CODES.notEnabled });
  expect(configure(20, revision).outcome).toBe('written');
  expect(configure(30, revision).outcome).toBe('conflict');
  await clock.advance(20 * MINUTE);
  // During a run a change is only noted, and the later note replaces the earlier, so 7 has no
  // effect. The end of the run brings in 30 and makes that moment the new anchor.
  configure(7);
  configure(30);
  expect(journal.get(key)).toMatchObject({ state: 'running', intervalMinutes: 20 });
  service.report(delivered[0]!.token.runId, 'succeeded');
  expect(journal.get(key)).toMatchObject({ state: 'scheduled', intervalMinutes: 30, anchorMs: clock.now() });
  service.disable(key);
  configure(40);
  expect(journal.get(key)).toMatchObject({ state: 'disabled', intervalMinutes: 40 });
});

it('what was agreed to for an older generation may not run, and a lost root is not named', () => {
  const { service } = start();
  const { journal } = service;
  written(service.enable(request({ scope: 'workspace-root' }, { rootGrantId: 'r', consentGeneration: 1 })));
  const shown = () => journal.projection('i', 'sync', clock.now()).records;
  expect(shown()).toMatchObject([{ rootId: 'r', state: 'scheduled', nextDueAt: clock.now() + 10 * MINUTE }]);
  // Consent given at generation 1 is not older than 1, so nothing is touched; fencing at 2 takes
  // the record.
  expect(journal.fence('i', 1)).toEqual([]);
  expect(journal.fence('i', 2)).toHaveLength(1);
  expect(shown()).toMatchObject([{ rootId: null, state: 'unavailable' }]);
  expect(journal.projection('i', 'sync', clock.now(), 'x').records).toEqual([]);
});

it('a product enables its task only where nobody has decided', () => {
  const { service } = start();
  expect(service.adoptPregrant(TASK, 4, null)).toBe(false);
  expect(service.adoptPregrant(TASK, 10, 'x')).toBe(true);
  service.disable(service.recordOf(TASK, null)!.key);
  // The disabled record is a decision already, so it isn't replaced. The single record dropped at
  // the end shows that no other was made beside it.
  expect(service.adoptPregrant(TASK, 20, null)).toBe(false);
  expect(service.recordOf(TASK, null)!.state).toBe('disabled');
  expect(service.forgetPlugin('p')).toBe(1);
});

it('a product enables its task anew after an uninstall that could not be written down at once', () => {
  const { service, stateOf } = start();
  service.disable(written(service.enable(request())).key);
  vi.spyOn(service.journal, 'drop').mockImplementationOnce(() => {
    throw new Error('EBUSY');
  });
  expect(() => service.forgetPlugin('p')).toThrow('EBUSY');
  // The disabled record would stand in the way if it were still there, so a true answer shows that
  // the forgetting was made good first.
  expect(service.adoptPregrant(TASK, 10, null)).toBe(true);
  expect(stateOf()).toEqual([['scheduled', null]]);
});

describe('two processes', () => {
  it('run a task once, keep each other’s schedules, and take over from a dead one', async () => {
    const [one, two] = [start('one'), start('two')];
    one.open('w');
    two.open('v');
    written(one.service.enable(request()));
    written(two.service.enable(request({ taskId: 'other' })));
    await clock.advance(0);
    expect(one.service.journal.all().map(({ taskId }) => taskId)).toEqual(['sync', 'other']);
    await clock.advance(10 * MINUTE);
    const tasks = [...one.delivered, ...two.delivered].map(({ token }) => token.taskId);
    expect(tasks.sort()).toEqual(['other', 'sync']);

    // Either process may have won either task, so the dead one is picked as one with a run to
    // leave behind. The living one then ends at 2 in both splits: one of its own and one taken
    // over, or none and two.
    const [dead, living] = one.delivered.length > 0 ? [one, two] : [two, one];
    for (const { token } of living.delivered) living.service.report(token.runId, 'succeeded');
    dead.service.stop();
    alive.delete(dead === one ? 'one' : 'two');
    await clock.advance(MINUTE);
    expect(living.delivered).toHaveLength(2);
  });
});

it('two processes that change the journal in turn agree on all of it', async () => {
  const TASKS = ['a', 'b', 'c'];
  await runRandomSteps({
    seeds: [1, 2],
    stepsPerRun: 60,
    start: () => {
      const [one, two] = [start('one').service, start('two').service];
      // The rounds with different seeds share one directory, so what the earlier one left is
      // cleared first.
      for (const { key } of one.journal.all()) one.retire(key);
      return { services: [one, two], model: new Map<string, [state: string, generation: number]>() };
    },
    steps: {
      enable({ services, model }, random) {
        const task = random.pick(TASKS);
        written(random.pick(services).enable(request({ taskId: task })));
        model.set(task, ['scheduled', (model.get(task)?.[1] ?? 0) + 1]);
      },
      disable({ services, model }, random) {
        const task = random.pick(TASKS);
        const known = model.get(task);
        // A disable counts as a new generation even when the task was disabled already; for a task
        // that isn't there it changes nothing.
        random.pick(services).disable(keyOf(task));
        if (known) model.set(task, ['disabled', known[1] + 1]);
      },
      retire({ services, model }, random) {
        const task = random.pick(TASKS);
        random.pick(services).retire(keyOf(task));
        model.delete(task);
      },
    },
    async check({ services, model }) {
      await Promise.resolve();
      for (const { journal } of services) {
        const rows = journal.all().map((record) => [record.taskId, [record.state, record.scheduleGeneration]]);
        expect(new Map(rows as [string, [string, number]][])).toEqual(model);
      }
    },
  });
});

describe('after a restart', () => {
  it('a task at intervals runs again, and a task for one moment waits for the person', async () => {
    const { service, delivered, open } = start('one');
    open('w');
    written(service.enable(request()));
    const atMs = clock.now() + 10 * MINUTE;
    written(service.enable(request({ taskId: 'once', timing: { kind: 'once', atMs } })));
    await clock.advance(10 * MINUTE);
    expect(delivered).toHaveLength(2);
    service.stop();
    // Stopped and no longer alive, so the next process may take over its runs. Both were cut off
    // in the middle: the one at intervals is owed again, while the single one may have done its
    // work, and isn't repeated without the person.
    alive.clear();
    const next = start('two');
    expect(next.stateOf()).toEqual([
      ['pending', null],
      ['paused', CODES.deadline],
    ]);
    next.service.join('w', [], null);
    await clock.advance(0);
    expect(next.delivered.map(({ token }) => token.taskId)).toEqual(['sync']);
  });

  it.each(['{"schemaVersion":99,"records":[]}\n', 'torn {'])('a journal of %j is left as it is', (text) => {
    vi.spyOn(console, 'warn').mockImplementation(() => undefined);
    const file = path.join(directory, PLUGIN_SCHEDULE_JOURNAL_FILENAME);
    writeFileSync(file, text);
    const { service } = start();
    written(service.enable(request()));
    // The service works on in memory, while the file, torn or of a version it doesn't know, isn't
    // overwritten.
    expect(service.journal.all()).toHaveLength(1);
    expect(readFileSync(file, 'utf8')).toBe(text);
  });
});

it('a manifest’s tasks may call only what can run unwatched', () => {
  const task = {
    id: 'sync',
    scope: 'profile',
    intervalMinutes: TASK.intervalMinutes,
    catchUp: { mode: 'none' },
  } as const;
  const manifest = (...backgroundOperations: string[]) => ({
    contributes: { backgroundTasks: [{ ...task, backgroundOperations }] },
  });
  const [row] = pluginScheduleDeclarations(manifest('storage.revision', 'storage.revision'), 'p', 'i');
  expect(row!.declaration).toMatchObject({ operations: ['storage.revision'], timeoutMs: 60_000 });
  expect(Object.keys(scheduleTaskDigests(manifest('storage.revision'), 'p', 'i'))).toEqual(['sync']);
  // For the same manifest the declarations throw, while the digests come back empty.
  for (const denied of ['ui.pick', 'no.such', 'agents.invoke']) {
    expect(() => pluginScheduleDeclarations(manifest(denied), 'p', 'i')).toThrow(`p/sync may not run ${denied}`);
    expect(scheduleTaskDigests(manifest(denied), 'p', 'i')).toEqual({});
  }
});

it('an occurrence whose plugin does not start is tried again, a few times and while it makes sense', async () => {
  const { service, delivered, open } = start();
  open('w');
  written(service.enable(request()));
  const fail = () => service.report(delivered.at(-1)!.token.runId, 'not_started', SCHEDULE_PLUGIN_UNAVAILABLE);
  await clock.advance(10 * MINUTE);
  expect(delivered).toHaveLength(1);
  fail();
  expect(delivered).toHaveLength(1);
  // Not tried again at once, but half a minute later the same ordinal is offered again.
  await clock.advance(MINUTE / 2);
  expect(delivered.map(({ token }) => token.runOrdinal)).toEqual([1, 1]);
  service.report(delivered.at(-1)!.token.runId, 'succeeded');
  await clock.advance(10 * MINUTE);
  expect(delivered.map(({ token }) => token.runOrdinal)).toEqual([1, 1, 2]);
  // Occurrence 2 has been delivered once before the loop. Every failure but the last brings
  // another delivery, so the total is two for occurrence 1 and startTries for occurrence 2. The
  // last failure counts and settles the ordinal, without pausing the schedule.
  for (let tries = 0; tries < PLUGIN_SCHEDULE_LIMITS.startTries; tries += 1) {
    fail();
    await clock.advance(MINUTE / 2);
  }
  expect(delivered).toHaveLength(2 + PLUGIN_SCHEDULE_LIMITS.startTries);
  expect(service.journal.all()).toMatchObject([{ state: 'scheduled', lastSettledOrdinal: 2 }]);
});
