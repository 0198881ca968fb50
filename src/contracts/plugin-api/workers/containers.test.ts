/*
 * Checks that the builders of plugin container addresses, runtime descriptors and lane budgets
 * agree with the checks that receive their results. Most cases start from one good value and
 * change a single trait, so that a refusal has one possible cause. The constants at the top serve
 * several tests; the helpers and samples of a runtime are kept inside their own group. Lists of
 * bad values go through `filter`, so that a failure prints the very value that was wrongly
 * accepted.
 */
import { describe, expect, test } from 'vitest';
import {
  isPluginFeatureAssetUrl,
  isPluginFeatureUrls,
  MAX_PLUGIN_FEATURE_ENTRIES,
  pluginFeatureAssetUrl,
} from '../features/addresses.ts';
import {
  isPluginContainerControlFromWorkbench,
  isPluginContainerLoaderToMain,
  isPluginContainerMainToLoader,
} from './container-messages.ts';
import { mintPluginContainerClaim, PLUGIN_CONTAINER_CODES } from './container.ts';
import { PLUGIN_LANE_LIMITS } from './lanes/limits.ts';
import { assemblePluginRuntimeAssetDescriptor } from './runtime-descriptor.ts';
import {
  isPluginRuntimeAssetUrl,
  pluginRuntimeAssetUrl,
  pluginRuntimeGraphIdentity,
  pluginRuntimeModuleUrl,
} from './runtime-graph.ts';
import { isPluginRuntimeBudgetMessage, selectPluginRuntimeProfile } from './runtime-profiles.ts';

/**
 * The letters differ on purpose: replacing "aa" below hits the host of this origin, and replacing
 * "bb" hits the digest.
 */
const origin = `vorn-plugin-container://${'a'.repeat(32)}`;
const digest = 'b'.repeat(64);
const graphDigest = 'c'.repeat(64);
/**
 * It also stands in for container, request and challenge ids, which share the form of a lower-case
 * UUID. Its one letter gives the address test something to turn into upper case.
 */
const sessionId = '0000000a-0000-4000-8000-000000000000';
/**
 * Random for each run, 32 lower-case hex digits. It passes for a loader's nonce too, since both
 * have the same form.
 */
const generation = mintPluginContainerClaim();

describe('addresses', () => {
  test('what is built is recognised, and nothing near it', () => {
    const single = pluginRuntimeAssetUrl(origin, 'worker', digest);
    const graph = `${origin}/runtime/relay/${graphDigest}`;
    const built = [
      single,
      pluginRuntimeAssetUrl(origin, 'relay', digest, graphDigest),
      pluginRuntimeModuleUrl(origin, 'relay', graphDigest, 'a-1.mjs'),
    ];
    // Without a graph digest the module lies right under its kind. With one, the graph's digest
    // becomes a folder, and the module is named by its own digest or by its file name.
    expect(built).toEqual([`${origin}/runtime/worker/${digest}.mjs`, `${graph}/${digest}.mjs`, `${graph}/a-1.mjs`]);
    expect(built.every(isPluginRuntimeAssetUrl)).toBe(true);
    // Among these are a graph without a module, a step upwards, an encoded slash, a query and a
    // final newline. The last one has a host of 31 letters, because `replace` with a string
    // changes the first match alone.
    const near = [
      graph,
      `${graph}/`,
      `${graph}/../a.mjs`,
      `${graph}/a%2f.mjs`,
      `${single}?x`,
      `${single}\n`,
      single.replace('bb', 'Bb'),
      single.replace('worker', 'loader'),
      single.replace('aa', 'a'),
    ];
    expect(near.filter(isPluginRuntimeAssetUrl)).toEqual([]);
    expect(() => pluginRuntimeAssetUrl(origin, 'worker', digest, 'c')).toThrow('Invalid runtime digest');
    expect(() => pluginRuntimeModuleUrl(origin, 'worker', digest, '../a.mjs')).toThrow('Invalid runtime module');
    // `toThrow` with a string looks for a part of the message, so the word "origin" is enough
    // here.
    expect(() => pluginRuntimeAssetUrl('https://example.org', 'worker', digest)).toThrow('origin');
  });

  test('a feature is found only under its own id', () => {
    const urlOf = (id: string) => pluginFeatureAssetUrl(origin, sessionId, generation, id);
    // Gives ids from f0 to f(count - 1), each with its own address: `mapOf(2)` holds f0 and f1.
    // The same helper can thus build the largest legal map and one that is too large by one entry.
    const mapOf = (count: number) => Object.fromEntries([...Array(count).keys()].map((n) => [`f${n}`, urlOf(`f${n}`)]));
    const chart = urlOf('chart');
    // The second address has an upper-case digit in the session id. The third moves a dash, so
    // that the groups have 7 and 5 digits instead of 8 and 4 while the length stays the same.
    expect([chart, chart.replace('0a-', '0A-'), chart.replace('a-0', '-a0')].map(isPluginFeatureAssetUrl)).toEqual([
      true,
      false,
      false,
    ]);
    expect(() => urlOf('../chart')).toThrow('Invalid feature identity');
    expect([{}, mapOf(MAX_PLUGIN_FEATURE_ENTRIES)].every(isPluginFeatureUrls)).toBe(true);
    // Reading this member gives the right address, so the refusal must come from its being an
    // accessor. A getter could answer differently on the next read.
    const computed = Object.defineProperty({}, 'chart', { get: () => chart, enumerable: true });
    // The first entry files the address of "chart" under "table". `Object.create({})` is as empty
    // as the `{}` accepted above and differs from it in its prototype alone.
    const bad = [
      { table: chart },
      { [Symbol('chart')]: chart },
      computed,
      Object.create({}),
      [],
      mapOf(MAX_PLUGIN_FEATURE_ENTRIES + 1),
    ];
    expect(bad.filter(isPluginFeatureUrls)).toEqual([]);
  });
});

describe('a runtime', () => {
  test('is known by its graph when it has one', () => {
    // The second argument is the greatest length allowed, and 9 of 9 still passes.
    expect(pluginRuntimeGraphIdentity({ digest, length: 9 }, 9)).toEqual({ digest, length: 9 });
    expect(pluginRuntimeGraphIdentity({ digest, length: 5, graphDigest, graphLength: 9 }, 9)).toEqual({
      digest: graphDigest,
      length: 9,
    });
    // With an entry of 5 bytes and a limit of 9, these are a graph length without a digest, a
    // digest without a length, a graph shorter than its entry, a graph over the limit, and an
    // empty entry.
    for (const change of [
      { graphLength: 5 },
      { graphDigest },
      { graphDigest, graphLength: 4 },
      { graphDigest, graphLength: 10 },
      { length: 0 },
    ]) {
      expect(() => pluginRuntimeGraphIdentity({ digest, length: 5, ...change }, 9)).toThrow(
        'plugin_runtime_identity_invalid',
      );
    }
  });

  const row = (file: string, ...imports: string[]) => ({ file, digest, length: 1, imports });
  // Three modules of one byte each, m, z and a, make the graph length of 3. The entry imports z,
  // and z imports a, so the graph is closed.
  const identity = { file: 'm.mjs', digest, length: 1, graphDigest, graphLength: 3, entryImports: ['z.mjs'] };
  const catalogues = { realm: [row('z.mjs', 'a.mjs')], shared: [row('a.mjs')], presentation: [] };

  test('lists its modules by file, the entry among them', () => {
    // The entry's imports are no member of the finished descriptor: they move into the row of
    // m.mjs.
    const { entryImports: _imports, ...head } = identity;
    expect(assemblePluginRuntimeAssetDescriptor(identity, catalogues)).toEqual({
      ...head,
      assets: [row('a.mjs'), row('m.mjs', 'z.mjs'), row('z.mjs', 'a.mjs')],
    });
  });

  // Each case keeps the rest consistent. The accessor returns the correct length, and the repeated
  // file comes with a graph length of 4, so that the sum is right and the repetition itself is
  // what gets refused.
  test.each([
    ['a further key', { ...identity, kind: 'worker' }, catalogues],
    ['an accessor', Object.defineProperty({ ...identity }, 'length', { get: () => 1 }), catalogues],
    ['a record that inherits nothing', Object.assign(Object.create(null), identity), catalogues],
    ['lengths that do not add up', { ...identity, graphLength: 4 }, catalogues],
    ['a catalogue missing', identity, { realm: catalogues.realm, shared: catalogues.shared }],
    ['an import outside the graph', identity, { ...catalogues, shared: [row('b.mjs')] }],
    ['a file twice', { ...identity, graphLength: 4 }, { ...catalogues, presentation: [row('a.mjs')] }],
  ])('is refused with %s', (_name, head, lists) => {
    expect(() => assemblePluginRuntimeAssetDescriptor(head, lists)).toThrow('plugin_runtime_descriptor_invalid');
  });
});

test('each message around a session is taken from its own sender only', () => {
  // Two zero bytes do not have this digest, and the message still passes: its check looks at form,
  // not at content.
  const source = { bytes: new Uint8Array(2), length: 2, digest };
  const grants = { toHost: PLUGIN_LANE_LIMITS.dataBytes, toWorker: PLUGIN_LANE_LIMITS.dataBytes };
  const open = { type: 'session-open', sessionId, pluginId: 'sample', generation, grants, ...source };
  const compute = { sessionId, requestId: sessionId, name: 'parse' };
  const ready = { type: 'loader-ready', containerId: sessionId, nonce: generation, sandboxed: true };
  const checks = {
    host: isPluginContainerMainToLoader,
    loader: isPluginContainerLoaderToMain,
    window: isPluginContainerControlFromWorkbench,
  };
  // A row is a message and then the sides whose check must accept it. A row without a name must be
  // refused by all three.
  const table: [unknown, ...string[]][] = [
    [open, 'host'],
    [{ ...open, builtinStd: digest, features: ['chart'] }, 'host'],
    [{ ...open, features: ['chart', 'chart'] }],
    [{ ...open, bytes: 'ab' }],
    [{ ...open, grants: { ...grants, grant: 1 } }],
    [{ type: 'session-close', sessionId }, 'host'],
    [{ type: 'compute-source', ...compute, ok: true, ...source }, 'host'],
    [{ type: 'compute-source', ...compute, ok: false, error: 'missing' }, 'host'],
    [{ type: 'compute-source', ...compute, ok: true, ...source, error: 'missing' }],
    [{ type: 'compute-source', ...compute, ok: false, ...source }],
    [ready, 'loader'],
    [{ ...ready, sandboxed: 'true' }],
    [{ type: 'session-ended', sessionId, code: 'closed' }, 'loader'],
    [{ type: 'session-ended', sessionId, code: PLUGIN_CONTAINER_CODES.gone }, 'loader'],
    [{ type: 'session-ended', sessionId, code: 'tired' }],
    [{ type: 'compute-request', ...compute }, 'loader'],
    [{ type: 'compute-request', ...compute, name: '../parse' }],
    [{ type: 'idle-ack', challengeId: sessionId, sessionId, generation, idle: true }, 'window'],
    [{ type: 'close' }, 'window'],
    [undefined],
  ];
  const sendersOf = (message: unknown) =>
    Object.entries(checks).flatMap(([sender, check]) => (check(message) ? [sender] : []));
  // Rebuilds the table from the real verdicts, so a message accepted by a wrong side fails as
  // surely as one refused by its own.
  expect(table.map(([message]) => [message, ...sendersOf(message)])).toEqual(table);
});

// Both memory and processors must reach a step: one byte less than 8 GiB, or 3 processors instead
// of 4, gives "compact". The last row would be large as a number, but as a string it falls to the
// smallest profile.
test.each([
  [8 * 2 ** 30, 4, 'balanced'],
  [8 * 2 ** 30 - 1, 4, 'compact'],
  [8 * 2 ** 30, 3, 'compact'],
  [24 * 2 ** 30, 8, 'large'],
  [24 * 2 ** 30, 7, 'balanced'],
  [`${32 * 2 ** 30}`, 8, 'compact'],
])('%j bytes and %i processors make a %s machine', (memoryBytes, parallelism, name) => {
  expect(selectPluginRuntimeProfile({ memoryBytes, parallelism }).name).toBe(name);
});

// The refused rows go one past an accepted count, or have more observers than background slots. A
// budget of nothing at all is valid.
test.each([
  [10, 5, 2, true],
  [10, 6, 2, false],
  [10, 5, 3, false],
  [10, 1, 2, false],
  [0, 0, 0, true],
])('of %i calls, %i in the background and %i observers: %s', (capacity, backgroundSlots, observerSlots, verdict) => {
  const budget = { protocol: 3, type: 'runtime-budget', revision: 1, backgroundSlots, observerSlots };
  expect(isPluginRuntimeBudgetMessage(budget, capacity)).toBe(verdict);
  // `defineProperty` changes `budget` itself, so this must follow the plain check. In the accepted
  // rows it shows that a getter is refused even when it returns the same revision.
  expect(isPluginRuntimeBudgetMessage(Object.defineProperty(budget, 'revision', { get: () => 1 }), capacity)).toBe(
    false,
  );
});
