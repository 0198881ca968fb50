/*
 * Tests a `WorkerAgentBridge` against a real contribution registry, ref registry and requirement
 * host, with the messages to the worker caught in an array. Each test builds its bridge with
 * `bridge` and publishes a tool and an action that needs it; `lease` then takes the action from
 * projection through admission to an open lease. The cases cover when a lease goes stale, how many
 * may be open, how calls are cancelled, which calls are recorded as work and which codes a failed
 * choice gives. Registries, host and messages are made anew for each test.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createTestClock } from '#core/shared/lifecycle/testing.ts';
import { PluginServiceSelectionJournal } from '#core/shared/plugin-api/services/selection-journal.ts';
import { createPluginRefApplicationBudget } from '../api/ref-budget.ts';
import { PluginRefRegistry } from '../api/ref-registry.ts';
import { createAgentContributionsFacade } from './contributions/facade.ts';
import { AgentContributionRegistry } from './contributions/registry.ts';
import { action, publication, tool } from './contributions/testing.ts';
import { MAX_LEASES } from './limits.ts';
import { WorkerAgentBridge, type WorkerAgentBridgeOptions } from './orchestration.ts';
import type { AgentChooserAnswer } from './requirements/chooser.ts';
import { AgentRequirementHost } from './requirements/host.ts';

let registry: AgentContributionRegistry;
let refs: PluginRefRegistry;
let host: AgentRequirementHost;
/**
 * The bridge's `post` looks this variable up at each call, so messages land in the array of the
 * running test.
 */
let messages: { readonly type: string; readonly [member: string]: unknown }[];

beforeEach(() => {
  registry = new AgentContributionRegistry();
  refs = new PluginRefRegistry('agents', createPluginRefApplicationBudget(), (error) => expect.fail(String(error)));
  const source = {
    list: () => registry.snapshot({ includeHost: true }),
    subscribe: (listener: () => void) => registry.subscribe(listener),
    admit: (id: string) => registry.admitAction(id),
  };
  host = new AgentRequirementHost(source, new PluginServiceSelectionJournal(), createTestClock());
  messages = [];
});
afterEach(async () => {
  host.dispose();
  refs.dispose();
  await registry.dispose();
});

const refused = (): never => expect.fail('refused');

function bridge(
  chooser?: () => Promise<AgentChooserAnswer>,
  captureWork?: WorkerAgentBridgeOptions['captureWork'],
): WorkerAgentBridge {
  // Each id equals its way of selecting, so `project('user')` means the requirement whose provider
  // a person chooses.
  const declared = (['single', 'user'] as const).map((selection) => ({
    id: selection,
    kind: 'agent.action@1' as const,
    selection,
    providers: 'open' as const,
  }));
  return new WorkerAgentBridge({
    contributions: createAgentContributionsFacade(registry, true, refused, true),
    requirements: { host, pluginId: 'agents', refs, declared, chooser },
    captureWork,
    post: (message) => void messages.push(message),
  });
}

/**
 * The default tool answers with the name of the operation, which lets a test see that its call
 * arrived: `look` gives `look`.
 */
const publish = (invoke = (_id: string, operation: string): unknown => operation) => {
  const finding = registry.publish(publication('maker', 1, [tool('find')], { invoke }));
  return { finding, fixing: registry.publish(publication('maker.fix', 1, [action('fix', 'maker/find@1')])) };
};

function lease(agents: WorkerAgentBridge): string {
  const { entries } = agents.project('single');
  const { admission, definition } = agents.admit('single', entries[0]!.ref);
  expect(JSON.parse(definition)).toMatchObject({ id: 'maker.fix/fix' });
  return agents.attempt(admission).leaseId;
}

test('an admitted action’s dependencies are reached through its lease, until they go', async () => {
  const agents = bridge();
  const { finding } = publish();
  const leaseId = lease(agents);
  expect(await agents.invokeDependency(leaseId, 'maker/find', 'look', null)).toBe('look');
  // Refused although it exists: the lease reaches what the action depends on, and the action is
  // not its own dependency.
  await expect(agents.invokeDependency(leaseId, 'maker.fix/fix', 'look', null)).rejects.toThrow('unavailable');
  await expect(agents.invokeDependency('lease-9', 'maker/find', 'look', null)).rejects.toThrow('lease is gone');
  finding.dispose();
  agents.publish();
  // One message however often `publish` runs, because the bridge marks the lease as stale when it
  // tells the worker.
  expect(messages.filter(({ type }) => type === 'agent-lease-stale')).toEqual([{ type: 'agent-lease-stale', leaseId }]);
  await expect(agents.invokeDependency(leaseId, 'maker/find', 'look', null)).rejects.toThrow('unavailable');
  // A stale lease still takes up its place until it is released.
  expect(agents.capacityHolds()).toEqual(['handle']);
  agents.releaseLease(leaseId);
  expect(agents.capacityHolds()).toEqual([]);
  const [last] = messages.slice(-1);
  expect(JSON.parse(String(last!['contributions']))).toContainEqual(
    expect.objectContaining({ canonicalId: 'builtin/ide-tools' }),
  );
});

test('a full table of leases spends no admission', () => {
  const agents = bridge();
  publish();
  const leases = Array.from({ length: MAX_LEASES }, () => lease(agents));
  // Admitting needs no free place, so this succeeds with all MAX_LEASES taken.
  const { admission } = agents.admit('single', agents.project('single').entries[0]!.ref);
  expect(() => agents.attempt(admission)).toThrow('Too many open agent action leases');
  agents.releaseLease(leases[0]!);
  // The refused attempt left the admission unspent, so it works once a place is free. The new
  // lease is released at once, which makes room: the next attempt can fail for the spent admission
  // alone.
  agents.releaseLease(agents.attempt(admission).leaseId);
  expect(() => agents.attempt(admission)).toThrow('agent_admission_consumed');
});

test('a call is cancelled by its id, and ends with the plugin', async () => {
  const agents = bridge();
  publish(() => new Promise(() => undefined));
  const aborted: string[] = [];
  registry.publish(
    publication('slow', 1, [tool('wait')], {
      invoke: (_id, _operation, _input, { signal }) =>
        new Promise((_resolve, reject) => {
          // The call settles on abort and not otherwise, so both calls are still open when they
          // are cancelled.
          signal?.addEventListener('abort', () => {
            aborted.push('aborted');
            reject(new Error('cancelled'));
          });
        }),
    }),
  );
  const first = agents.invoke('slow/wait', 'run', null, 'one');
  const second = agents.invoke('slow/wait', 'run', null, 'two');
  agents.cancel('one');
  await expect(first).rejects.toThrow('cancelled');
  agents.dispose();
  // The tool rejects with `cancelled` here too; the bridge replaces that error because it is
  // already disposed.
  await expect(second).rejects.toThrow('The plugin is no longer running');
  await expect(agents.invoke('slow/wait', 'run', null)).rejects.toThrow('The plugin is no longer running');
  expect(aborted).toHaveLength(2);
});

test('what a tool did counts for its plugin when it was asked to', async () => {
  const record = vi.fn();
  const agents = bridge(undefined, () => record);
  publish();
  const claim = (): boolean => true;
  await agents.invoke('maker/find', 'describe', null, undefined, claim);
  await agents.invoke('maker/find', 'invoke', null, undefined, null);
  // Neither counts: the first isn't the operation `invoke`, and the second brings no claim.
  expect(record).not.toHaveBeenCalled();
  await agents.invoke('maker/find', 'invoke', null, undefined, claim);
  await agents.invokeDependency(lease(agents), 'maker/find', 'invoke', null, claim);
  expect(record.mock.calls).toEqual([
    ['invoke', claim],
    ['invoke', claim],
  ]);
});

test('the person chooses, and the plugin hears only that they did', async () => {
  publish();
  registry.publish(publication('other', 1, [action('do')]));
  // Taken in turn: the first choice succeeds, the second makes the chooser throw.
  const answers: (AgentChooserAnswer | Error)[] = [{ kind: 'choose', chosen: ['other/do'] }, new Error('broken')];
  const agents = bridge(async () => {
    const answer = answers.shift()!;
    if (answer instanceof Error) throw answer;
    return answer;
  });
  const outcome = await agents.chooseProviders('user');
  expect(outcome).toMatchObject({ requirementId: 'user', changed: true });
  expect(agents.project('user').entries).toMatchObject([{ canonicalId: 'other/do' }]);
  // An ordinary error is reduced to one general code; a refusal, as for `single` below, keeps its
  // own.
  await expect(agents.chooseProviders('user')).rejects.toThrow('agent_requirement_chooser_failed');
  await expect(agents.chooseProviders('single')).rejects.toThrow('agent_requirement_not_choosable');
  await expect(bridge().chooseProviders('user')).rejects.toThrow('agent_requirement_chooser_unavailable');
});
