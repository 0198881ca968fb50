/*
 * Covers the two ways in which a plugin's contributions reach the registry, from a running worker
 * and from a declaration that waits, and then what counts as a tool's successful work. The
 * declaration test is one sequence: its steps build on the rows, generations and `running` list
 * left by those before. The registry is real, while workers and activation are simple fakes.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { PluginAgentContribution } from '#contracts/plugin-api/agents/declarations.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import { createDeclaredAgentContributions, publishWorkerAgentContributions } from './publication.ts';
import { AgentContributionRegistry } from './registry.ts';
import { action, publication, tool } from './testing.ts';
import { contributionWorkWitness, successfulToolResult } from './work-witness.ts';

let registry: AgentContributionRegistry;
beforeEach(() => (registry = new AgentContributionRegistry()));
afterEach(() => registry.dispose());

const owner = (id: string, ...agentContributions: PluginAgentContribution[]) => ({
  id,
  tier: 'standard' as const,
  manifest: { contributes: { agentContributions } },
});
/**
 * `handled` is what the worker reports as registered; it answers a call of any id, reported or
 * not.
 */
const worker = (...handled: string[]) => ({
  agentContributions: () => handled,
  invokeAgentContribution: async (id: string) => `${id} answered`,
});
const generations = (): unknown[] => registry.snapshot().map((row) => [row.canonicalId, row.generation]);

test('a running plugin answers for all that it declares, and needs no handler for an action', () => {
  const failed = vi.fn();
  const rows = owner('a', action('do'), tool('find'), tool('read'));
  // `read` has a handler and the action `do` needs none, which leaves `find` as the missing one.
  expect(() => publishWorkerAgentContributions(registry, { ...rows, runtime: worker('read') }, 1, failed)).toThrow(
    'Plugin did not register every AI contribution declared in plugin.json: find',
  );
  expect(failed).toHaveBeenCalledTimes(1);
  expect(generations()).toEqual([]);
  publishWorkerAgentContributions(registry, { ...owner('a', action('do')), runtime: worker() }, 1, failed);
  expect(generations()).toEqual([['a/do', 1]]);
});

test('what waits is offered in any order, stays as long as it is declared alike, and starts when it is called', async () => {
  const activate = vi.fn(async () => undefined);
  const running: ReturnType<typeof worker>[] = [];
  const declared = createDeclaredAgentContributions(registry, {
    activate,
    // While `running` is empty this gives `undefined`, as for a plugin without a live worker.
    liveInvoke: () => running[0] && ((id) => running[0]?.invokeAgentContribution(id)),
  });
  const [user, maker] = [owner('a', action('do', 'b/find@1')), owner('b', tool('find'))];
  // The action of `a` can't bind without `b/find`, so nothing is kept and the next sync tries
  // again.
  declared.sync([user]);
  expect(declared.size).toBe(0);
  // `a` comes first and fails once more; `b` is published, and that brings a second round in which
  // `a` binds. Failed attempts use up numbers too: `a` spent 1 and 2, so `b/find` gets 3 and
  // `a/do` gets 4.
  declared.sync([user, maker]);
  const before = generations();
  expect(before).toHaveLength(2);
  declared.sync([user, maker]);
  expect(generations()).toEqual(before);
  // A new title changes the declared text, so `b` is withdrawn and published as 5. `a` keeps 4 and
  // is tied to the new row.
  declared.sync([user, owner('b', tool('find', 'Find anew'))]);
  expect(generations()).not.toEqual(before);

  // `activate` settles here, but no worker is there to take the call.
  await expect(registry.invoke('b/find', 'run')).rejects.toThrow('Plugin b did not start for find');
  running.push(worker());
  expect(await registry.invoke('b/find', 'run')).toBe('find answered');
  activate.mockRejectedValueOnce(new Error('held'));
  await expect(registry.invoke('b/find', 'run')).rejects.toMatchObject({
    code: 'agent_contribution_unavailable',
    cause: new Error('held'),
  });
  declared.dispose();
  expect(generations()).toEqual([]);
});

const answer = (text: string, more = {}) => ({ content: [{ type: 'text', text }], ...more });

test.each([
  [answer('found'), true],
  [answer('found', { isError: true }), false],
  [answer(' \n'), false],
  [{ content: [{ type: 'image', data: '' }] }, false],
  [[answer('found')], false],
])('%j as a usable answer of a tool: %s', (value, usable) => expect(successfulToolResult(value)).toBe(usable));

test('a usable answer counts once, and for the generation that gave it', () => {
  registry.publish(publication('a', 1, [tool('find')]));
  const report = vi.fn();
  const workers = new Map([['a', { activated: true, principal: 'bearer' as PluginPrincipal }]]);
  const record = contributionWorkWitness(registry, { workers, report }, 'a/find')!;
  // The first claim is granted and the second refused. After that `claim` grants again, so the
  // third record goes unreported because of its generation, not its claim.
  const claims = [true, false];
  const claim = (): boolean => claims.shift() ?? true;
  record(answer('found'), claim);
  record(answer('found'), claim);
  expect(report.mock.calls).toEqual([['bearer', 'provider', 'host']]);
  registry.publish(publication('a', 2, [tool('find')]));
  record(answer('found'), claim);
  expect(report).toHaveBeenCalledTimes(1);
  expect(contributionWorkWitness(registry, { workers, report }, 'builtin/ide-tools')).toBeNull();
});
