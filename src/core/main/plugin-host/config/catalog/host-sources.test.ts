/*
 * These tests run the registry of host sources against a fake provider, a fake descriptor and a
 * fake codec, which share one mutable record, `world`. `start` builds a fresh set for a call, and
 * a test then moves the generation or retires the descriptor to see what the registry still gives
 * out. The fake codec keeps the decoded task and both byte buffers, so a test can look at them
 * after the registry has let go of them. A failed materialization shows as null, a refused
 * registration as a thrown code.
 */
import { expect, test } from 'vitest';
import { mintPluginRefHandle } from '#contracts/plugin-api/contracts/refs.ts';
import type { HostCodecTask } from '../../services/contract.ts';
import type { CapturedConfigDescriptor, ConfigHostSourceProvider, ResolvedConfigOperation } from './contract.ts';
import { PluginConfigHostSourceRegistry } from './host-sources.ts';

const FIRST = mintPluginRefHandle();
const SECOND = mintPluginRefHandle();

/**
 * `change` is spread last and so replaces members of the provider. `answer` is what the codec
 * writes back; null becomes the JSON text `null`, from which no materialization can be decoded.
 */
function start(change: Partial<ConfigHostSourceProvider> = {}, answer: object | null = { adapterInput: FIRST }) {
  const world = {
    generation: FIRST as string | null,
    isRetired: false,
    tasks: [] as unknown[],
    bytes: [] as Uint8Array[],
  };
  const provider: ConfigHostSourceProvider = {
    slotId: 'registry',
    sourceId: 'mcp',
    compatibility: 'mcp:v1',
    inspection: 'availability',
    // Read from `world` on each call, so a test can move the generation after the registry has
    // taken its frozen copy of the provider.
    currentGeneration: () => world.generation,
    materialize: () => ({ servers: ['a'] }),
    ...change,
  };
  const descriptor = {
    pluginId: 'tool',
    codecId: 'codec',
    adapter: { id: 'rc' },
    assertCurrent() {
      if (world.isRetired) throw new Error('config_descriptor_retired');
    },
  } as CapturedConfigDescriptor;
  const registry = new PluginConfigHostSourceRegistry([provider], {
    descriptorForCoordinate: (coordinate) => (coordinate === 'tool.mcp' ? descriptor : null),
    hasSourceConsumer: (pluginId) => pluginId === 'tool',
    codec: () => ({
      async run({ bytes, options }: HostCodecTask) {
        // The task has to be decoded here, because the registry fills these bytes with zeros once
        // the run is over.
        world.tasks.push({ ...JSON.parse(new TextDecoder().decode(bytes)), options });
        const result = new TextEncoder().encode(JSON.stringify(answer && { operation: 'put', ...answer }));
        // The arrays themselves are kept, not copies, so the wiping shows in them later.
        world.bytes.push(bytes, result);
        return { ok: true, facts: {}, bytes: result };
      },
    }),
  });
  const bound = { slotId: 'registry', kind: 'host-source', compatibility: 'mcp:v1' } as const;
  const input: ResolvedConfigOperation = {
    ok: true,
    localId: 'mcp',
    operationId: 'put',
    params: { scope: 'machine' },
    bindings: [{ ...bound, ref: { sourceId: 'mcp', generation: FIRST } }],
  };
  const request = { installationId: 'i', pluginId: 'tool', catalogCoordinate: 'tool.mcp', input };
  return { world, provider, registry, request };
}

test('a source’s data goes to the codec of the package, and nobody sees it afterwards', async () => {
  const { world, registry, request } = start();
  expect(await registry.materialize(request)).toEqual({ operation: 'put', adapterInput: FIRST });
  const hostSources = { registry: { servers: ['a'] } };
  const options = { adapterId: 'rc' };
  expect(world.tasks).toEqual([{ operation: 'put', params: { scope: 'machine' }, hostSources, options }]);
  expect(world.bytes.flatMap((bytes) => [...bytes]).every((byte) => byte === 0)).toBe(true);
});

test('whatever moves on the way leaves nothing to write', async () => {
  const { world, registry, request } = start();
  expect(await registry.materialize({ ...request, pluginId: 'other' })).toBeNull();
  expect(await registry.materialize({ ...request, catalogCoordinate: 'tool.other' })).toBeNull();
  const secret = {
    slotId: 'registry',
    kind: 'SecretRef',
    compatibility: 'mcp:v1',
    ref: request.input.bindings[0]!.ref,
  } as const;
  // The ref still names a real source with a current generation; the kind of the binding alone is
  // enough to refuse it.
  expect(await registry.materialize({ ...request, input: { ...request.input, bindings: [secret] } })).toBeNull();
  world.generation = SECOND;
  expect(await registry.materialize(request)).toBeNull();

  for (const move of [
    (state: typeof world) => (state.generation = SECOND),
    (state: typeof world) => (state.isRetired = true),
  ]) {
    // The closure runs only after `moving` has been assigned. Both moves return a truthy value, so
    // the provider still hands over data, and the null comes from the checks that follow it. The
    // empty task list shows that the codec was not reached.
    const moving = start({ materialize: () => move(moving.world) && { servers: [] } });
    expect(await moving.registry.materialize(moving.request)).toBeNull();
    expect(moving.world.tasks).toEqual([]);
  }
  const failing = start({
    materialize: () => {
      throw new Error('token');
    },
  });
  expect(await failing.registry.materialize(failing.request)).toBeNull();
  const idle = start({}, null);
  expect(await idle.registry.materialize(idle.request)).toBeNull();
});

test('a directory’s files come only for the very materialization, with the parameters that it was made from', async () => {
  const asked: unknown[] = [];
  const files = { files: [{ path: 'a/SKILL.md', text: '' }], prefixes: ['a/'] };
  const { world, registry, request } = start({ publication: (question) => (asked.push(question), files) });
  const materialization = (await registry.materialize(request))!;
  const question = {
    materialization,
    generation: FIRST,
    catalogCoordinate: 'tool.mcp',
    operationId: 'put',
    params: {},
  };
  expect(registry.ownedDirectoryPublication(question)).toBe(files);
  // The question carried empty params, yet the provider was asked with those kept from the
  // materialization.
  expect(asked).toMatchObject([{ params: { scope: 'machine' } }]);
  // A copy with equal members has no receipt, since receipts are found by object identity.
  expect(registry.ownedDirectoryPublication({ ...question, materialization: { ...materialization } })).toBeNull();
  expect(registry.ownedDirectoryPublication({ ...question, generation: SECOND })).toBeNull();
  expect(registry.ownedDirectoryPublication({ ...question, operationId: 'drop' })).toBeNull();
  world.generation = SECOND;
  expect(registry.ownedDirectoryPublication(question)).toBeNull();
});

test('a batch of sources is registered whole or not at all', () => {
  const { provider, registry } = start();
  const more = { ...provider, sourceId: 'skills' };
  registry.registerSources([provider]);
  const { inspection: _, ...plain } = provider;
  // `more` is valid and comes first, but `plain` reuses the id `mcp` in another object. The next
  // check shows that `skills` was not kept either.
  expect(() => registry.registerSources([more, plain])).toThrow('config_host_source_already_bound');
  expect(registry.currentSourceGeneration('skills')).toBeNull();
  expect(() => registry.registerSources([{ ...more, extra: 1 } as never])).toThrow('config_host_source_invalid');
  expect(() => registry.registerSources([{ ...more, inspection: 'all' } as never])).toThrow(
    'config_host_source_invalid',
  );
  // The length of the batch is counted before duplicates are looked at, so seventeen times the
  // same provider is too many.
  expect(() => registry.registerSources(Array(17).fill(more))).toThrow('config_host_source_capacity');
  expect(() => registry.bindDescriptors({} as never)).toThrow('config_materialization_already_bound');
});

test('an inspection says whether the one source of a plugin is ready', () => {
  const { world, provider, registry } = start();
  expect(registry.inspectionFacts('tool')).toEqual([
    { id: 'source-ready', kind: 'boolean', value: true },
    { id: 'source-generation', kind: 'label', value: FIRST },
  ]);
  world.generation = null;
  expect(registry.inspectionFacts('tool')).toEqual([{ id: 'source-ready', kind: 'boolean', value: false }]);
  expect(registry.inspectionFacts('other')).toEqual([]);
  // With two sources that offer availability to one plugin, neither is chosen and no fact is
  // given.
  registry.registerSources([{ ...provider, sourceId: 'skills' }]);
  expect(registry.inspectionFacts('tool')).toEqual([]);
});
