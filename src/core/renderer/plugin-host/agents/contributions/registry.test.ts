/*
 * Follows contributions through their life in a real registry: publication, binding, admission,
 * call, replacement and withdrawal. Much of it turns on what happens to work under way when an
 * owner changes. A live record that is replaced or withdrawn is revoked and its calls are aborted,
 * while a declared record hands its calls over to the plugin that has started. Promises that the
 * tests settle themselves hold a call open across such a change.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { deriveAgentActionDefinition } from '#contracts/plugin-api/agents/action-definitions.ts';
import type { AgentContributionDescriptor } from './contract.ts';
import { adoptTrustedHostActions, createAgentContributionsFacade } from './facade.ts';
import { AgentContributionRegistry } from './registry.ts';
import { action, publication, tool } from './testing.ts';

let registry: AgentContributionRegistry;
beforeEach(() => (registry = new AgentContributionRegistry()));
afterEach(() => registry.dispose());

const ids = (options?: { includeHost: boolean }): string[] => registry.snapshot(options).map((row) => row.canonicalId);
const refusal = (code: string, message?: string) => expect.objectContaining({ code, ...(message && { message }) });

/**
 * Built to pass the host owner's checks: the reserved owner, the action kind, a definition whose
 * id is the canonical id, and a dependency that the workbench itself offers.
 */
function hostAction(localId: string): AgentContributionDescriptor {
  const row = action(localId, 'builtin/ide-tools@1');
  return {
    canonicalId: `builtin/${localId}`,
    pluginId: 'builtin',
    localId,
    kind: 'agent.action@1',
    generation: 1,
    title: row.title,
    tier: 'product',
    config: row.config!,
    actionDefinition: deriveAgentActionDefinition('builtin', row)!,
    dependencyGenerations: [{ canonicalId: 'builtin/ide-tools', pluginId: 'builtin', generation: 1 }],
  };
}

test('rows stand in the order of their kinds, and the workbench keeps its own to those who ask', () => {
  // `b/fix` names a tool of its own publication and one of the workbench, so own and external
  // lookup are both used.
  registry.publish(publication('b', 1, [tool('find'), action('fix', 'b/find@1', 'builtin/ide-tools@1')]));
  registry.publish(publication('a', 1, [tool('find')]));
  expect(ids()).toEqual(['b/fix', 'a/find', 'b/find']);
  // The same array, not just an equal one: a snapshot is kept until the next change.
  expect(registry.snapshot()).toBe(registry.snapshot());
  expect(ids({ includeHost: true })).toContain('builtin/ide-tools');
  const facade = createAgentContributionsFacade(registry, false, () => {
    throw new Error('builtin only');
  });
  expect(() => facade.list()).toThrow('builtin only');
});

test('an admission is of one graph, and ends with any generation of it', async () => {
  // `other` belongs to the same plugin but not to the graph of `fix`, so the admission must refuse
  // it although the registry could call it.
  registry.publish(publication('maker', 3, [tool('find'), tool('other')]));
  registry.publish(publication('user', 1, [action('fix', 'maker/find@1')]));
  const admission = registry.admitAction('user/fix');
  expect(admission.dependencyGenerations).toEqual([{ canonicalId: 'maker/find', pluginId: 'maker', generation: 3 }]);
  expect(await admission.invokeDependency('maker/find', 'run', 1)).toMatchObject({ by: 'maker:3', input: 1 });
  await expect(admission.invokeDependency('maker/other', 'run')).rejects.toEqual(
    refusal('agent_action_dependency_unavailable'),
  );

  // Neither record is a declaration, so 3 is revoked rather than handed over, and the admission's
  // signal carries the reason.
  registry.publish(publication('maker', 4, [tool('find')]));
  expect(admission.signal.reason).toEqual(new Error('Plugin maker contribution owner was revoked'));
  expect(admission.isCurrent()).toBe(false);
  // The action itself is tied to the new generation.
  expect(registry.admitAction('user/fix').dependencyGenerations[0]?.generation).toBe(4);
  expect(() => registry.admitAction('maker/find')).toThrow('Agent action is unavailable');
});

// The first names nothing, the second asks for version 2 where 1 is offered, and the third names
// an action where another kind is wanted.
test.each([
  ['maker/gone@1', 'agent_action_dependency_unavailable'],
  ['maker/find@2', 'agent_action_dependency_incompatible'],
  ['maker/fix@1', 'agent_action_dependency_incompatible'],
])('an action that needs %s is refused, and nothing of its plugin is published', (reference, code) => {
  registry.publish(publication('maker', 1, [tool('find'), action('fix')]));
  // `own` is sound by itself and still stays out, because a record is built and bound in full
  // before it is registered.
  expect(() => registry.publish(publication('user', 1, [tool('own'), action('do', reference)]))).toThrow(
    refusal(code) as Error,
  );
  expect(ids()).toEqual(['maker/fix', 'maker/find']);
});

test('the call that starts a plugin ends with the generation that has started', async () => {
  const started = Promise.withResolvers<string>();
  const starting = { declared: true, invoke: () => started.promise };
  const declaration = registry.publish(publication('maker', 7, [tool('find')], starting));
  const call = registry.invokeWithReceipt('maker/find', 'run');
  // The call waits in the declared record, generation 7. This hands it over without an abort, so
  // its receipt names the live generation 1.
  const live = registry.publish(publication('maker', 1, [tool('find')]));
  started.resolve('found');
  expect(await call).toEqual({ value: 'found', generation: 1 });

  // Its declaration returns when the plugin stops, and goes when it is no longer declared.
  live.dispose();
  expect(registry.snapshot()).toMatchObject([{ canonicalId: 'maker/find', generation: 7 }]);
  // The declaration came back as a rebuilt record, not the one this handle published, so disposal
  // has to recognise it by the stored request.
  declaration.dispose();
  expect(ids()).toEqual([]);
});

test('an answer of an owner that has gone is refused, and the call hears why', async () => {
  let signal: AbortSignal | undefined;
  const answer = Promise.withResolvers<string>();
  const slow = publication('maker', 1, [tool('find')], {
    invoke: (_id, _operation, _input, options) => ((signal = options.signal), answer.promise),
  });
  const live = registry.publish(slow);
  // Runs as far as the owner's `invoke` before it returns, so `signal` is set by the time `live`
  // is disposed.
  const call = registry.invoke('maker/find', 'run');
  live.dispose();
  expect(signal?.reason).toEqual(new Error('Plugin maker contribution owner was revoked'));
  // The owner ignored the abort and succeeds late. This call began with a record since revoked,
  // hence stale; the next one finds no record, hence unavailable.
  answer.resolve('late');
  await expect(call).rejects.toEqual(refusal('agent_contribution_stale_generation'));
  await expect(registry.invoke('maker/find', 'run')).rejects.toEqual(refusal('agent_contribution_unavailable'));
});

test('a plugin whose admission is closed starts no action, its own or another, and still answers', async () => {
  registry.publish(publication('maker', 1, [tool('find')]));
  registry.publish(publication('user', 1, [action('fix', 'maker/find@1')]));
  const changed = vi.fn();
  registry.subscribe(changed);
  // The standing generation is 1, so a revocation meant for 2 does nothing and tells nobody.
  registry.revokeActionAdmission('maker', 2);
  expect(registry.isActionAvailable('user/fix')).toBe(true);
  registry.revokeActionAdmission('maker', 1);
  // Admission is already closed, so this returns early and adds no second notice.
  registry.revokeActionAdmission('maker');
  expect(registry.isActionAvailable('user/fix')).toBe(false);
  expect(changed).toHaveBeenCalledTimes(1);
  expect(await registry.invoke('maker/find', 'run')).toMatchObject({ by: 'maker:1' });
});

test("the host's actions are replaced whole, and the same ones again disturb nobody", async () => {
  const rows = [hostAction('ide-explain')];
  const catalogue = { format: 'vorn.host-action-catalogue@1', provider: 'vorn.agents', actions: rows };
  let text: string | null = JSON.stringify(catalogue);
  const api = { pluginsHostActions: async () => text };
  await adoptTrustedHostActions(api, registry, () => true);
  const admission = registry.admitAction('builtin/ide-explain');
  // The parsed rows give the same text as the standing ones, so the record and its admissions
  // stay.
  await adoptTrustedHostActions(api, registry, () => true);
  expect(admission.isCurrent()).toBe(true);
  await expect(registry.invoke('builtin/ide-explain', 'run')).rejects.toEqual(refusal('agent_contribution_host_only'));

  // `builtin/ide-tools` is already a row of the workbench, and the duplicate is refused before the
  // standing record is touched.
  expect(() => registry.replaceHostActions([hostAction('ide-tools')])).toThrow('host_action_catalogue_invalid');
  text = null;
  // Refused before the host is even asked, so the `null` isn't applied.
  await expect(adoptTrustedHostActions(api, registry, () => false)).rejects.toThrow('plugin_activation_facts_fenced');
  expect(admission.isCurrent()).toBe(true);
  // Now `null` empties the actions, and the new record holds the workbench's rows alone, the 4
  // counted below.
  await adoptTrustedHostActions(api, registry, () => true);
  expect(admission.isCurrent()).toBe(false);
  expect(ids({ includeHost: true })).toHaveLength(4);
});

test('one row gives one revision, and the order of its result schema is part of it', () => {
  const row = action('fix');
  const schema = (resultDataSchema: object) => ({ ...row, config: { ...row.config, resultDataSchema } });
  const revisionOf = (given: typeof row) => deriveAgentActionDefinition('a', given)?.descriptorRevision;
  expect(revisionOf(schema({ type: 'object', title: 'x' }))).toBe(revisionOf(schema({ type: 'object', title: 'x' })));
  // The same two keys in another order: rebuilding a schema with its keys rearranged changes the
  // revision.
  expect(revisionOf(schema({ type: 'object', title: 'x' }))).not.toBe(
    revisionOf(schema({ title: 'x', type: 'object' })),
  );
  expect(deriveAgentActionDefinition('a', action('fix', 'not a reference'))).toBeNull();
});

test('the call of a dependency that starts its plugin gets its answer, and the next one needs a new admission', async () => {
  // This declared record publishes its own successor in the middle of a call, like a plugin that
  // starts on demand.
  registry.publish({
    ...publication('maker', 1, [tool('find')]),
    declared: true,
    async invoke(_id, _operation, _input, { signal }) {
      registry.publish(publication('maker', 2, [tool('find')]));
      // Would throw if the handover had aborted the call under way.
      signal?.throwIfAborted();
      return 'found';
    },
  });
  registry.publish(publication('user', 1, [action('fix', 'maker/find@1')]));
  const admission = registry.admitAction('user/fix');
  expect(await admission.invokeDependency('maker/find', 'run')).toBe('found');
  // The call was let through, but the admission was made for generation 1 and `maker` now stands
  // at 2.
  expect(admission.isCurrent()).toBe(false);
  await expect(admission.invokeDependency('maker/find', 'run')).rejects.toThrow('unavailable');
});
