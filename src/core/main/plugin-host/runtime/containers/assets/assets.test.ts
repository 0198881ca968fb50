/*
 * Checks how a container's modules are published, read and refused. The first group gives good and
 * spoiled records to the publication, where no file is opened; the second reads real files through
 * both the waiting and the non-waiting pinned read. The third drives the read scheduler with jobs
 * that end when the test says so, which makes the order of their starts exact. The last test takes
 * a session's features through their refusals. A refusal shows as null throughout, not as a thrown
 * error.
 */
import { mkdirSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { describe, expect, test } from 'vitest';
import { PLUGIN_CONTAINER_FRAME_LIMITS } from '#contracts/plugin-api/workers/container.ts';
import type { PluginRuntimeModule } from '#contracts/plugin-api/workers/runtime-descriptor.ts';
import { temporaryFolder } from '../../../../filesystem/testing/temporary-folder.ts';
import { runtimesOf } from '../pages/testing.ts';
import { AssetReadScheduler, PluginContainerAssetReads } from './asset-reads.ts';
import { PluginSessionFeatureAssets } from './feature-assets.ts';
import { digestOf, readPinnedContainerAsset, readPluginRuntimeModule } from './pinned-reads.ts';
import {
  capturePluginRuntimePublication,
  type PluginRuntimeAsset,
  pluginRuntimeGraphDigest,
} from './runtime-publication.ts';

const ORIGIN = `vorn-plugin-container://${'a'.repeat(32)}`;
const { sourceBytes } = PLUGIN_CONTAINER_FRAME_LIMITS;

describe('the publication of the runtimes', () => {
  // The lengths are free to choose, as rows are compared with each other and not with files: 4 and
  // 6 give the total of 10 used below, although the digest of `part.mjs` is that of four letters.
  const main = { file: 'main.mjs', digest: digestOf('main'), length: 4, imports: ['part.mjs'] };
  const part = { file: 'part.mjs', digest: digestOf('part'), length: 6, imports: [] };
  const single = runtimesOf('single');
  // Computes the graph digest from the given rows, so that a spoiled row is refused for its own
  // flaw and not for a stale digest. `changes` come last and can replace even that digest.
  const graph = (rows: readonly PluginRuntimeModule[], changes = {}): PluginRuntimeAsset => {
    const { file, digest, length } = main;
    return { file, digest, length, graphDigest: pluginRuntimeGraphDigest(rows), assets: rows, ...changes };
  };

  test('names each module of a graph, then its entry, and a single module as it is', () => {
    const compute = graph([main, part], { graphLength: 10 });
    const published = capturePluginRuntimePublication(ORIGIN, { ...single, compute });
    // The entry of the graph is listed twice, by its file name and by its own digest, and both
    // addresses lead to `compute/main.mjs`.
    expect(published?.map(({ url, file }) => [url.replace(`${ORIGIN}/runtime/`, ''), file])).toEqual([
      [`worker/${single.worker.digest}.mjs`, 'runtime.mjs'],
      [`compute/${compute.graphDigest}/main.mjs`, 'compute/main.mjs'],
      [`compute/${compute.graphDigest}/part.mjs`, 'compute/part.mjs'],
      [`compute/${compute.graphDigest}/${main.digest}.mjs`, 'compute/main.mjs'],
      [`relay/${single.relay.digest}.mjs`, 'runtime.mjs'],
    ]);
  });

  // Each asset takes the place of the relay while the worker and the compute runtime stay good, so
  // null shows that one bad record costs the container all its runtimes.
  test.each<[string, PluginRuntimeAsset]>([
    ['unsorted rows', graph([part, main])],
    ['a repeated file', graph([main, part, part])],
    ['an import from outside', graph([main])],
    ['too many bytes', graph([main, { ...part, length: sourceBytes }])],
    ['another total', graph([main, part], { graphLength: 11 })],
    ['another graph digest', graph([main, part], { graphDigest: main.digest })],
    ['a further key', graph([main, { ...part, more: 1 } as PluginRuntimeModule])],
    ['an entry that differs from its row', graph([main, part], { length: 5 })],
    ['no rows', graph([])],
    ['a file outside the directory', { ...single.relay, file: '../a.mjs' }],
    ['a single module with rows', { ...single.relay, assets: [] }],
    ['a single module with a total', { ...single.relay, graphLength: 6 }],
  ])('is refused whole for %s', (_, relay) => {
    expect(capturePluginRuntimePublication(ORIGIN, { ...single, relay })).toBeNull();
  });
});

describe('a pinned read', () => {
  const current = { assertCurrent() {} };
  // The byte 0xff occurs nowhere in UTF-8. Length and digest match in that case, so what refuses
  // it is the strict decoding.
  const broken = Buffer.from([0x61, 0xff]);

  test.each([
    ['the recorded bytes', 'text', 'text', 'text'],
    ['a byte more', 'texts', 'text', null],
    ['a byte less', 'tex', 'text', null],
    ['other bytes', 'next', 'text', null],
    ['bytes that are no text', broken, broken, null],
  ])('of %s', async (_, stored, recorded, expected) => {
    // The temporary folder may itself lie behind a link, and the asynchronous read demands a real
    // path.
    const folder = realpathSync(temporaryFolder());
    writeFileSync(join(folder, 'a.mjs'), stored);
    // The strings are plain ASCII, so their length in characters is also their length in bytes.
    const pin = { file: 'a.mjs', digest: digestOf(recorded), length: recorded.length };
    expect(readPluginRuntimeModule(folder, pin)).toBe(expected);
    expect(await readPinnedContainerAsset(join(folder, 'a.mjs'), pin, current)).toBe(expected);
  });

  test('follows no link, and answers nothing to a caller that is no longer current', async () => {
    const folder = realpathSync(temporaryFolder());
    mkdirSync(join(folder, 'real'));
    writeFileSync(join(folder, 'real/a.mjs'), 'text');
    symlinkSync('real', join(folder, 'linked'));
    symlinkSync('real/a.mjs', join(folder, 'a.mjs'));
    const pin = { file: 'a.mjs', digest: digestOf('text'), length: 4 };
    // Here the file itself is the link; in the next read a directory on the way is, and the real
    // path `real/a.mjs` differs from the requested `linked/a.mjs`.
    expect(readPluginRuntimeModule(folder, pin)).toBeNull();
    expect(await readPinnedContainerAsset(join(folder, 'linked/a.mjs'), pin, current)).toBeNull();
    // `expect.unreachable` serves as a check that throws. The read catches that and answers null,
    // so the test passes although the function is called.
    const retired = { assertCurrent: () => expect.unreachable() };
    expect(await readPinnedContainerAsset(join(folder, 'real/a.mjs'), pin, retired)).toBeNull();
  });
});

describe('fair reads', () => {
  function setUp(parallelism: number) {
    const scheduler = new AssetReadScheduler({ parallelism, bytes: 100 });
    const started: string[] = [];
    const jobs = new Map<string, { finish(): void; signal: AbortSignal }>();
    // Each call makes a separate reader on the one scheduler, which is what lets the tests watch
    // them compete.
    const reader = (lengths: Record<string, number>) => {
      const assets = new Map(Object.entries(lengths).map(([name, length]) => [name, { length }]));
      const reads = new PluginContainerAssetReads(assets.values(), scheduler);
      // A name that isn't among the reader's assets gets a new object that the reader was not
      // given, and so stands for an unknown asset.
      const read = (name: string, scope = 'scope') =>
        reads.read(assets.get(name) ?? { length: 1 }, scope, (signal) => {
          started.push(name);
          // The job ignores its signal and stays pending until `finish`, so a test decides when it
          // ends.
          return new Promise((resolve) => jobs.set(name, { finish: () => resolve(name), signal }));
        });
      return { reads, read };
    };
    // The turns of the event loop give the scheduler time to start what comes next. With a name
    // that has no job, this just waits.
    const finish = async (name: string): Promise<void> => {
      jobs.get(name)?.finish();
      await nextTurn();
      await nextTurn();
    };
    return { started, jobs, reader, finish };
  }

  test('serve readers in turn', async () => {
    const { started, reader, finish } = setUp(1);
    const [many, late] = [reader({ a1: 1, a2: 1, a3: 1 }), reader({ b1: 1, b2: 1 })];
    for (const name of ['a1', 'a2', 'a3']) void many.read(name);
    // Lets `a1` take the single place before the second reader asks for anything.
    await nextTurn();
    for (const name of ['b1', 'b2']) void late.read(name);
    // Ends whichever job started last: `a1` lets in `b1`, then come `a2`, `b2` and `a3`, so four
    // rounds give five starts.
    for (let count = 0; count < 4; count++) await finish(started.at(-1)!);
    expect(started).toEqual(['a1', 'b1', 'a2', 'b2', 'a3']);
  });

  test('let a job of unknown size wait until nothing runs, and smaller ones pass it', async () => {
    const { started, reader, finish } = setUp(3);
    void reader({ first: 1 }).read('first');
    void reader({ whole: Number.NaN }).read('whole');
    void reader({ small: 99 }).read('small');
    // `first` and `small` together take 1 + 99 bytes, exactly the 100 allowed, so both run while
    // `whole` waits.
    await finish('none');
    await finish('first');
    // A place is free now, but `small` still runs, and a job whose length is NaN has to run alone.
    expect(started).toEqual(['first', 'small']);
    await finish('small');
    expect(started).toEqual(['first', 'small', 'whole']);
  });

  test('join within a scope, end by scope, and end for good', async () => {
    const { started, jobs, reader, finish } = setUp(1);
    const { reads, read } = reader({ a: 1, b: 1 });
    const [running, waiting, other] = [read('a'), read('b'), read('b', 'other')];
    // The same asset in the same scope gives the very same promise; `other` has its own, since its
    // scope differs.
    expect(read('b')).toBe(waiting);
    expect(await read('unknown')).toBeNull();
    await nextTurn();
    reads.retire('scope');
    // Both reads of the scope are answered at once, although the job of `a` has not ended.
    expect([await running, await waiting, jobs.get('a')?.signal.aborted]).toEqual([null, null, true]);
    await finish('a');
    await finish('b');
    // `b` started once, for the other scope: the retired read that was waiting never ran.
    expect([await other, started]).toEqual(['b', ['a', 'b']]);
    const last = read('a');
    reads.clear();
    expect([await last, await read('a'), reads.retired]).toEqual([null, null, true]);
  });
});

test('a session’s features are served only while they are declared, small, unlinked and current', async () => {
  const [sessionId, generation] = [crypto.randomUUID(), 'b'.repeat(32)];
  let isCurrent = true;
  const sources: Record<string, () => string | null> = {
    good: () => 'export {}',
    linked: () => 'import "a"',
    // The letter takes two bytes in UTF-8, so this is two bytes over the limit, though only about
    // half of it when counted in characters.
    large: () => 'я'.repeat(sourceBytes / 2 + 1),
    missing: () => null,
    failing: () => expect.unreachable(),
    // Retires the caller while the source is being read, which the check after the read must
    // notice. It has to come last below, because every later read with `isCurrent` would be
    // refused.
    late: () => ((isCurrent = false), 'export {}'),
  };
  const assets = new PluginSessionFeatureAssets({
    origin: ORIGIN,
    sessionId,
    generation,
    features: { ids: Object.keys(sources), readSource: (id) => sources[id]!() },
    linkageViolation: (source) => (source.includes('import') ? 'import' : null),
  });
  const url = (id: string): string => `${ORIGIN}/feature/${sessionId}/${generation}/${id}.mjs`;
  expect(await assets.read(url('good'), () => isCurrent)).toBe('export {}');
  for (const id of ['linked', 'large', 'missing', 'failing', 'undeclared', 'late'])
    expect(await assets.read(url(id), () => isCurrent), id).toBeNull();
  // Disposal comes before the read has settled, and its caller still gets an answer, namely null.
  const waiting = assets.read(url('good'), () => true);
  assets.dispose();
  expect([await waiting, assets.has(url('good'))]).toEqual([null, false]);
});
