/*
 * Runs KnowledgeSessions against a service world with real plugin hosting, to check when there is
 * no knowledge, that a lookup reaches its provider, and when a session ends. setUp gives each test
 * its own world, owner and sessions, and has them disposed at its end.
 */
import { expect, onTestFinished, test } from 'vitest';
import { PLUGIN_API_VERSION } from '#contracts/plugin-api/contracts/identity.ts';
import { SYMBOL_KNOWLEDGE_ASSET } from '#contracts/plugin-api/services/knowledge/contracts.ts';
import { declaredServices } from '#core/shared/plugin-api/services/testing/road-worker.ts';
import { createServiceWorld } from '../../plugin-host/services/plugin-services/testing.ts';
import { KnowledgeSessions, type KnowledgeOwner } from './knowledge-sessions.ts';

const QUERY = { schemaVersion: 1, projectId: '/p', file: 'a.ts', symbol: 'seal' };
const CITATION = { id: 'd1', revision: '1', title: 'Seals', text: 'Wax was too dear', kind: 'decision' };

/**
 * The catalogue is what a provider is chosen from; by default it is empty.
 */
function setUp(catalogue: readonly object[] = []) {
  const world = createServiceWorld();
  onTestFinished(() => world.root.dispose());
  const ended = new AbortController();
  const owner: KnowledgeOwner = {
    ownerId: 'one',
    projectBinding: 'project',
    signal: ended.signal,
    // Does nothing, so this owner counts as current throughout.
    assertCurrent() {},
  };
  const sessions = new KnowledgeSessions(() => ({
    openConsumer: (...given) => world.root.host.openApplicationConsumer(...given),
    catalogue: async () => catalogue as never,
  }));
  onTestFinished(() => sessions.dispose());
  return { world, owner, sessions };
}

test('a project without plugins, or without a provider, has no knowledge', async () => {
  const { owner, sessions } = setUp();
  // No services at all: the answer is null before any consumer is opened.
  expect(await new KnowledgeSessions(() => null).prepare('/p', 'symbol-knowledge', owner)).toBeNull();
  // Here a consumer is opened, but the empty catalogue offers no provider, which also becomes null
  // and not an error.
  expect(await sessions.prepare('/p', 'symbol-knowledge', owner)).toBeNull();
});

test('a provider of the product answers, until another session takes the place of its own', async () => {
  const plugin = {
    id: 'team',
    product: true,
    provides: [{ asset: SYMBOL_KNOWLEDGE_ASSET, operations: { lookup: () => [CITATION] } }],
  };
  // The manifest needs the API version to be considered, as it comes from a helper for declared
  // services.
  const manifest = { ...declaredServices(plugin).manifest, api: PLUGIN_API_VERSION };
  const entry = { id: 'team', enabled: true, builtin: true, runtime: 'worker', manifest };
  const { world, owner, sessions } = setUp([entry]);
  // The catalogue entry only describes the plugin; this starts it, so that lookup has something to
  // answer it.
  await world.run(plugin);
  const first = await sessions.prepare('/p', 'symbol-knowledge', owner);
  expect(first?.providers).toEqual(['team']);
  const lookup = (session: string, root = '/p') => sessions.call(root, session, 'symbol-knowledge', 'lookup', [QUERY]);
  expect(await lookup(first!.session)).toEqual([CITATION]);
  // The right session with another root is refused. call throws before it makes a promise, hence
  // the function and toThrow.
  expect(() => lookup(first!.session, '/q')).toThrow('has ended');
  // The same root and service again: this closes the first session, whose id is then refused.
  await sessions.prepare('/p', 'symbol-knowledge', owner);
  expect(() => lookup(first!.session)).toThrow('has ended');
});
