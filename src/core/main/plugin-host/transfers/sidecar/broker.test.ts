/*
 * Drives the broker through whole transfers on a real temporary folder: bind, exchange numbered
 * pieces of bytes, seal a download, then settle by a job's answer or a direct call. Each test
 * compares the receipt with the files that are really on disk, since a download may replace its
 * destination only when it completes. The later tests add what one process alone can't show: a
 * stop at each step, two brokers over one journal with random deaths, and a journal with damaged
 * or foreign content.
 */
import { hash } from 'node:crypto';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { runRandomSteps } from '#core/shared/testing/random-steps.ts';
import { crashBeforeEachStep } from '../../../filesystem/testing/crash-steps.ts';
import { temporaryFolder } from '../../../filesystem/testing/temporary-folder.ts';
import { refusalOf } from '../../resources/testing.ts';
import { stagingPathFor } from './staging-path.ts';
import { ref, startBroker } from './testing.ts';

vi.setConfig({ testTimeout: 60_000 });
// The broker warns whenever a request for bytes ends a binding, which many cases here provoke.
beforeEach(() => {
  for (const level of ['error', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
afterEach(() => vi.restoreAllMocks());

const digestOf = (text: string): string => `sha256:${hash('sha256', text)}`;
/**
 * All answers share the id 'job' unless one is given, and a job can belong to one binding only, so
 * a test that starts several transfers must name their jobs.
 */
const jobAnswer = (status: string, id = 'job') => ({
  ok: true,
  body: JSON.stringify({ ok: true, value: { id, status, loaded: 1 } }),
});
/**
 * The last path segment is 48 characters long and is the part that redaction searches for.
 */
const URL = `http://127.0.0.1:4321/${'ab'.repeat(24)}`;

it('a download takes its place only when its bytes are proven; the old file keeps its mode', () => {
  const { broker, bind, files, contents } = startBroker();
  writeFileSync(path.join(files, 'a'), 'old', { mode: 0o640 });
  const { id } = bind({ file: { target: ref('a') } });
  expect(broker.sinkCredit(id, 'file', 0, Buffer.from('ne'))).toBe(2);
  // The same piece under the same sequence number is a repeat: it answers 2 again and is not
  // appended. The seal below would otherwise count 5 bytes and not 3.
  expect(broker.sinkCredit(id, 'file', 0, Buffer.from('ne'))).toBe(2);
  expect(broker.sinkCredit(id, 'file', 1, Buffer.from('w'))).toBe(3);
  expect(broker.sinkSeal(id, 'file', 2, 3, digestOf('new'))).toEqual({ bytes: 3, digest: digestOf('new') });
  // An answer that is ok but names no job completes the transfer at once, and that is when 'new'
  // replaces 'old'.
  broker.started(id, { ok: true, body: '{"ok":true,"value":null}' });
  expect([contents(), broker.receipt(id)?.outcome]).toEqual([{ a: 'new' }, 'completed']);
  // The binding is gone by now, so the later 'failed' changes nothing and the first receipt comes
  // back.
  expect(broker.settle(id, 'failed')?.outcome).toBe('completed');
});

// Every case starts after 'ne' was taken at sequence 0 under a limit of 8 bytes. So 'xx'
// contradicts the first piece, 5 skips the expected 1, 2 + 9 = 11 bytes pass the limit, and the
// digest of 'no' is not that of 'ne'.
it.each([
  ['another repeat', (broker, id) => broker.sinkCredit(id, 'file', 0, Buffer.from('xx'))],
  ['a gap', (broker, id) => broker.sinkCredit(id, 'file', 5, Buffer.from('x'))],
  ['too many bytes', (broker, id) => broker.sinkCredit(id, 'file', 1, Buffer.alloc(9))],
  ['a wrong digest', (broker, id) => broker.sinkSeal(id, 'file', 1, 2, digestOf('no'))],
] as [string, (broker: ReturnType<typeof startBroker>['broker'], id: string) => unknown][])(
  'a download ends with %s, and leaves the old file',
  async (_name, break_) => {
    const { broker, bind, files, contents } = startBroker();
    writeFileSync(path.join(files, 'a'), 'old');
    const { id } = bind({ file: { target: ref('a') } }, { maxBytes: 8 });
    broker.sinkCredit(id, 'file', 0, Buffer.from('ne'));
    expect(await refusalOf(() => break_(broker, id))).toBe('transfer_invalid');
    expect([contents(), broker.receipt(id)?.outcome]).toEqual([{ a: 'old' }, 'failed']);
    // This piece would have been the right next one, but a fault ends the binding for good.
    expect(await refusalOf(() => broker.sinkCredit(id, 'file', 1, Buffer.from('w')))).toBe('transfer_closed');
  },
);

it('an upload is complete only when all of the same file was read', async () => {
  const { broker, bind, files } = startBroker();
  writeFileSync(path.join(files, 'a'), 'hello');
  const upload = () => bind({ file: { source: ref('a') } }).id;
  const whole = upload();
  expect(Buffer.from(broker.sourceCredit(whole, 'file', 0, 3).chunk).toString()).toBe('hel');
  // Asking for sequence 0 again gives the same three bytes and does not move the position.
  expect(broker.sourceCredit(whole, 'file', 0, 3).chunk).toHaveLength(3);
  // 'running' ends nothing; it only ties the id 'job' to this binding.
  broker.started(whole, jobAnswer('running'));
  // Nine bytes are asked for, but only 5 - 3 = 2 are left.
  expect(broker.sourceCredit(whole, 'file', 1, 9).chunk).toHaveLength(2);
  const second = upload();
  // The id 'job' already belongs to the first upload. The second one fails, and the first must
  // stay open for the checks below.
  expect(await refusalOf(() => broker.started(second, jobAnswer('running')))).toBe('transfer_already_started');
  expect(broker.receipt(second)?.outcome).toBe('failed');
  // `observe` looks at jobs only once a credit URL has been handed out in the generation. This
  // extra binding exists to hand one out; without it the 'done' below would not settle the first
  // upload.
  bind({ file: { source: ref('a') } }).fill('{"payload":{}}', { file: URL });
  expect(broker.observe('g', jobAnswer('done').body)).toContain('done');
  // The repeated piece is not counted: 3 + 2 = 5.
  expect(broker.receipt(whole)).toEqual({
    bindingId: whole,
    outcome: 'completed',
    bytes: 5,
    digest: digestOf('hello'),
  });

  // The job claims to be done after 3 of 5 bytes were read, so the host's own count decides and
  // the transfer fails.
  const partly = upload();
  broker.sourceCredit(partly, 'file', 0, 3);
  broker.started(partly, jobAnswer('done', 'partly'));
  expect(broker.receipt(partly)?.outcome).toBe('failed');
  const changed = upload();
  broker.sourceCredit(changed, 'file', 0, 3);
  // The new text has the same length as the old one, so a comparison of sizes alone would not
  // notice the change.
  writeFileSync(path.join(files, 'a'), 'other');
  expect(await refusalOf(() => broker.sourceCredit(changed, 'file', 1, 3))).toBe('transfer_source_changed');
});

it('a payload keeps its numbers as they stand, and an answer never tells the address', async () => {
  const { broker, bind, files } = startBroker();
  writeFileSync(path.join(files, 'a'), '');
  const binding = bind({ file: { source: ref('a'), once: 'c'.repeat(43) } });
  // The id is 2^53 + 1, which a JavaScript number cannot hold, and 1.10 would be printed as 1.1.
  // Parsing and printing the body again would change both.
  const body = '{"id":9007199254740993,"payload":{"rate":1.10}}';
  expect(binding.fill(body, { file: URL })).toBe(`{"id":9007199254740993,"payload":{"rate":1.10,"file":"${URL}"}}`);
  // With its slashes escaped the URL no longer matches as a whole, so this passes only because the
  // last segment is also replaced on its own.
  expect(broker.observe('g', JSON.stringify({ seen: URL }).replaceAll('/', '\\/'))).not.toContain('abab');
  // A field that the payload already has is refused, not overwritten, and a body that is no object
  // is refused too.
  expect(await refusalOf(() => binding.fill('{"payload":{"file":1}}', { file: URL }))).toBe('transfer_field_taken');
  expect(await refusalOf(() => binding.fill('[]', { file: URL }))).toBe('transfer_invalid');
  // The first binding is still live and holds the `once` key. Closing its generation settles it
  // and gives the key back, so the same request then succeeds.
  const again = () => bind({ file: { source: ref('a'), once: 'c'.repeat(43) } });
  expect(await refusalOf(again)).toBe('transfer_source_spent');
  broker.closeGeneration('g');
  expect(again().id).toHaveLength(48);
});

it('a declared download waits for its commit, and for the length that was announced', () => {
  const { broker, bind, contents } = startBroker();
  // Each download uses its own binding id as the job id, so two of them can start in one
  // generation.
  const download = () => {
    const { id } = bind({ file: { target: ref('a') } }, { quotaClass: 'declared', maxBytes: 9 });
    broker.sinkCredit(id, 'file', 0, Buffer.from('new'));
    broker.sinkSeal(id, 'file', 1, 3, digestOf('new'));
    broker.started(id, jobAnswer('done', id));
    return id;
  };
  const short = download();
  // The job is done and the bytes are sealed, yet there is no receipt, because a declared download
  // ends only by its commit.
  expect(broker.receipt(short)).toBeUndefined();
  // Three bytes were sealed and four were announced. The refusal also settles the binding, which
  // is why the folder is empty afterwards and no staging file is left.
  expect(() => broker.commitDeclaredDownload(short, 'file', 4, 'atomic')).toThrow('transfer_length_mismatch');
  expect(contents()).toEqual({});
  const whole = download();
  const committed = { bytes: 3, location: ref('a'), achievedDurability: 'fsynced' };
  expect(broker.commitDeclaredDownload(whole, 'file', 3, 'fsynced')).toEqual(committed);
  expect(contents()).toEqual({ a: 'new' });
});

it('a crash at any step leaves the destination old or new, and nothing beside it after the next start', async () => {
  const steps = await crashBeforeEachStep({
    prepare(folder) {
      mkdirSync(path.join(folder, 'files'));
      writeFileSync(path.join(folder, 'files/a'), 'old');
      return { folder, instance: undefined as ReturnType<typeof startBroker>['instance'] | undefined };
    },
    operate(world) {
      const { broker, bind, instance } = startBroker(world.folder);
      // Stored before the first file operation, so that `verify` can end this instance even when
      // the run stopped halfway.
      world.instance = instance;
      const { id } = bind({ file: { target: ref('a') } });
      broker.sinkCredit(id, 'file', 0, Buffer.from('new'));
      broker.sinkSeal(id, 'file', 1, 3, digestOf('new'));
      if (broker.settle(id, 'completed', 'fsynced')?.outcome !== 'completed') throw new Error('not published');
    },
    verify({ folder, instance }, crashed) {
      // Recovery takes up only the transfers of instances that have ended. The instance is
      // undefined when the stop came before the broker had started.
      instance?.die();
      const { broker, contents } = startBroker(folder);
      broker.recover();
      // Staging files lie in the same folder as their destination, so a leftover would show up as
      // a second name.
      expect(Object.keys(contents())).toEqual(['a']);
      // After a stop both contents are right, depending on whether the rename had happened; a full
      // run must give 'new'.
      expect(crashed ? ['old', 'new'] : ['new']).toContain(contents()['a']);
      expect(broker.readJournal().open).toEqual([]);
    },
  });
  // Without this the test would also pass if hardly any step had been tried.
  expect(steps.length).toBeGreaterThan(4);
});

it('several processes keep the journal that a naive model keeps, whichever of them dies', async () => {
  interface Process extends ReturnType<typeof startBroker> {
    /**
     * Binding id to file name. The name is also the file's content, so the model needs no second
     * map.
     */
    readonly live: Map<string, string>;
  }
  await runRandomSteps({
    seeds: [1, 2, 3],
    stepsPerRun: 120,
    start() {
      const folder = temporaryFolder();
      // Each process has its own broker and instance, but all share one folder and so one journal.
      const start = (): Process => ({ ...startBroker(folder), live: new Map() });
      return {
        start,
        processes: [start(), start()],
        /** What every transfer has come to. */
        outcomes: new Map<string, string>(),
        files: {} as Record<string, string>,
        count: 0,
      };
    },
    steps: {
      download(world, random) {
        const { broker, bind, live } = random.pick(world.processes);
        if (live.size >= 5) return;
        // The counter never goes back, so no two transfers write to the same destination.
        const name = `f${(world.count += 1)}`;
        const { id } = bind({ file: { target: ref(name) } });
        broker.sinkCredit(id, 'file', 0, Buffer.from(name));
        live.set(id, name);
      },
      finish(world, random) {
        const { broker, live } = random.pick(world.processes);
        if (live.size === 0) return;
        const [id, name] = random.pick([...live]);
        // Without a seal the bytes are unproven, so asking for 'completed' must give 'failed'.
        const isWhole = random.chance(0.6);
        if (isWhole) broker.sinkSeal(id, 'file', 1, name.length, digestOf(name));
        const outcome = broker.settle(id, 'completed')!.outcome;
        expect(outcome).toBe(isWhole ? 'completed' : 'failed');
        if (isWhole) world.files[name] = name;
        world.outcomes.set(id, outcome);
        live.delete(id);
      },
      die(world, random) {
        if (!random.chance(0.3)) return;
        const dead = random.pick(world.processes);
        dead.instance.die();
        const next = world.start();
        const found = next.broker.recover();
        // Exactly the dead process's transfers are reported. Those of the other process are still
        // running and must stay open.
        expect(found.map(({ bindingId }) => bindingId).toSorted()).toEqual([...dead.live.keys()].toSorted());
        for (const id of dead.live.keys()) world.outcomes.set(id, 'interrupted');
        // The new process takes the dead one's place, so there are two at every check.
        world.processes = world.processes.map((one) => (one === dead ? next : one));
      },
    },
    check({ processes, outcomes, files }) {
      const [{ broker, contents, files: folder }] = processes as [Process, Process];
      const { open, receipts } = broker.readJournal();
      const live = processes.flatMap((one) => [...one.live]);
      // The journal must list the open transfers of both processes, whichever of them wrote it
      // last.
      expect(open.map(({ bindingId }) => bindingId).toSorted()).toEqual(live.map(([id]) => id).toSorted());
      expect(Object.fromEntries(receipts.map((each) => [each.bindingId, each.outcome]))).toEqual(
        Object.fromEntries(outcomes),
      );
      // A live download already has its bytes on disk under its staging name, so the folder holds
      // the finished files and one staging file for each live transfer.
      const staged = live.map(([id, name]) => [path.basename(stagingPathFor(path.join(folder, name), id)), name]);
      expect(contents()).toEqual({ ...files, ...Object.fromEntries(staged) });
    },
  });
});

it('a damaged journal counts as empty and is replaced; a path in it that no transfer made is left alone', () => {
  const { folder, files, broker, bind } = startBroker();
  const journal = path.join(folder, 'journal/transfers.json');
  const precious = path.join(files, 'precious');
  writeFileSync(precious, 'x');
  mkdirSync(path.dirname(journal), { recursive: true });
  // In turn: cut-off JSON, JSON that is no object, bytes that are not UTF-8, and two mebibytes of
  // blanks.
  for (const damaged of ['{', 'null', Buffer.from([0xff, 0xfe]), ' '.repeat(2 * 1024 * 1024)]) {
    writeFileSync(journal, damaged);
    expect(broker.recover()).toEqual([]);
    expect(broker.readJournal()).toEqual({ open: [], receipts: [] });
  }
  // The entry looks like one of a dead process, but its staging path is an ordinary file. The
  // broker refuses to remove it, writes no receipt and keeps the entry open.
  const open = [{ bindingId: 'a'.repeat(48), pluginId: 'p', staging: [precious], instance: 'gone' }];
  writeFileSync(journal, JSON.stringify({ version: 1, open, receipts: [] }));
  expect(broker.recover()).toEqual([]);
  expect([readFileSync(precious, 'utf8'), broker.readJournal().open.length]).toEqual(['x', 1]);
  // Binding rewrites the journal, and the entry that could not be cleaned up must survive that
  // beside the new one.
  bind({ file: { source: ref('precious') } });
  expect(broker.readJournal().open).toHaveLength(2);
});
