/*
 * Runs the agent composition inside a test plugin host, with a test ledger behind it, and follows
 * calls, tasks and automations while plugins start, fail and stop. The helper started joins the
 * feature, starts the passes and settles the window before it hands back the pieces. Work that
 * needs further steps of the window is begun first, then the window is settled, and only then is
 * the promise awaited.
 */
import { expect, test, vi } from 'vitest';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { action, tool } from '../../plugin-host/agents/contributions/testing.ts';
import { testConsumer, testLedger } from '../../plugin-host/agents/tasks/testing.ts';
import { createTestPluginHost, EAGER, type TestPlugin } from '../../plugin-host/testing.ts';
import type { WorkbenchServices } from '../features/contract.ts';
import { composeAgents } from './compose-agents.ts';

const offering = (...agentContributions: ReturnType<typeof tool>[]): Partial<PluginManifest> => ({
  contributes: { agentContributions },
});

/**
 * Answers a stop function and drops the listener, so these subscriptions never report anything.
 */
const silent = () => () => undefined;

/**
 * What a test gives as automations is spread last and replaces the silent listeners one by one.
 * The services are cast, so whatever a test leaves out of them is undefined.
 */
async function started(plugins: readonly TestPlugin[], services = {}, automations = {}) {
  const window = createTestPluginHost(plugins);
  const ledger = testLedger();
  const { read, publish } = ledger.ports();
  const hostApi = {
    ...window.api,
    pluginsHostActions: async () => null,
    agentTasksRead: read,
    agentTasksPublish: publish,
    onAgentLedgerChanged: silent,
    agentAutomations: { onInvoke: silent, onCancel: silent, onFinished: silent, ...automations },
  };
  const { agents } = window.host.features.join(
    composeAgents({ hostApi, ...services } as unknown as WorkbenchServices, window.host),
  );
  void window.host.passes.start();
  await window.settle();
  const { contributions } = agents;
  const rows = () => contributions.snapshot().map((row) => row.canonicalId);
  return { ...window, ledger, agents, contributions, rows };
}

test('a call to a waiting plugin starts it, and what it offers outlasts its worker', async () => {
  const { host, history, contributions, rows, settle, worker } = await started([
    { id: 'maker', manifest: offering(tool('find')), agents: { find: (_operation, input) => ({ found: input }) } },
    { id: 'user', manifest: { ...EAGER, ...offering(action('fix', 'maker/find@1')) } },
  ]);
  // Only the eager plugin has started, yet both rows are there: that of maker comes from its
  // manifest.
  expect(history).toEqual(['start user']);
  expect(rows()).toEqual(['user/fix', 'maker/find']);
  const before = contributions.admitAction('user/fix');

  // The promise is kept and not awaited at once, because maker has to start first and settle is
  // what carries that on.
  const call = contributions.invokeWithReceipt('maker/find', 'run', 'it');
  await settle();
  expect(await call).toEqual({ value: { found: 'it' }, generation: 2 });
  // This admission was taken while maker was only declared. The start gave its dependency a new
  // generation, so it no longer counts.
  expect(before.isCurrent()).toBe(false);
  expect(contributions.admitAction('user/fix').dependencyGenerations).toMatchObject([{ generation: 2 }]);
  // The plugin whose action it is has been told of each binding.
  const told = worker('user').received.filter(({ type }) => type === 'agent-contributions');
  expect(told.at(-1)?.['contributions']).toContain('"generation":2');

  // Once the worker is gone the declared row takes over again, so the action that depends on
  // maker/find stays available.
  void host.runtimes.deactivate('maker');
  await settle();
  expect(rows()).toEqual(['user/fix', 'maker/find']);
  expect(contributions.isActionAvailable('user/fix')).toBe(true);
});

test('a call outlives declarations that move while its plugin starts', async () => {
  const { api, history, contributions, settle } = await started([
    { id: 'maker', manifest: offering(tool('find')), agents: { find: () => 'found' } },
  ]);
  // Only the first preparation is refused. The call has to get past that by itself, and the
  // history must still show a single start.
  vi.spyOn(api, 'pluginsPrepareRuntime').mockRejectedValueOnce(new Error('plugin_activation_facts_fenced'));
  const call = contributions.invoke('maker/find', 'run');
  await settle();
  expect(await call).toBe('found');
  expect(history).toEqual(['start maker']);
});

test('a plugin that leaves out the handler of a contribution does not run', async () => {
  const { host, rows } = await started([{ id: 'maker', manifest: { ...EAGER, ...offering(tool('find')) } }]);
  // The manifest declares find but the plugin has no agents entry for it. The start fails, the
  // failure names the contribution, and the declared row is not offered either.
  expect(host.isActive('maker')).toBe(false);
  expect(host.getFailure('maker')).toContain('find');
  expect(rows()).toEqual([]);
});

test('tasks are stored with their project before the window leaves it', async () => {
  const { host, ledger, agents, settle } = await started([{ id: 'crew', manifest: EAGER }]);
  const registration = agents.tasks.registerConsumer(testConsumer('crew'));
  const decision = { requirementId: 'agents', canonicalId: 'a/do', ownerGeneration: 1, dependencies: [] };
  agents.tasks.create('crew', { kind: 'review' }, { idempotencyKey: 'key' }, decision);
  // The consumer is gone before the window leaves the project, so storing the task cannot depend
  // on its owner still being registered.
  registration.dispose();
  const left = host.passes.suspend();
  await settle();
  await left;
  expect(ledger.stored.text).toContain('"kind":"review"');
  // Leaving the project empties the tasks in memory, so the one found after the reload has come
  // back from the ledger.
  expect(agents.tasks.tasks.size).toBe(0);
  void host.passes.reloadAll();
  await settle();
  expect(agents.tasks.tasks.size).toBe(1);
});

test.each([
  { what: 'had failed', events: EAGER, before: 1 },
  { what: 'fails at the first try', events: {}, before: 0 },
])('an automation that falls due starts the plugin anew that runs agents and $what', async ({ events, before }) => {
  const agentContributions = [
    { id: 'tasks', kind: 'agent.task-view@1', title: 'Tasks', config: { view: 'board' } } as const,
  ];
  // Rejects the first activation only; later ones succeed. An eager plugin uses up that failure
  // while the window starts, the other one when the first automation falls due.
  const activate = vi.fn().mockRejectedValueOnce(new Error('The machine stood still'));
  const take = vi.fn((_operation, { automation }) => ({ accepted: true, id: automation.id }));
  const manifest = { ...events, capabilities: ['agent-orchestration'], contributes: { agentContributions } } as const;
  const settings = { current: { 'ai.agentPlugin': '' } };
  let run: (invocation: object) => void = () => undefined;
  // Catches the listener that the composition subscribes, so the test can deliver automations by
  // calling run.
  const onInvoke = (listener: typeof run) => {
    run = listener;
    return () => undefined;
  };
  const { host, settle } = await started(
    [{ id: 'crew', builtin: true, manifest, agents: { tasks: take }, activate }],
    { settings },
    { onInvoke },
  );
  expect([host.isActive('crew'), activate.mock.calls.length]).toEqual([false, before]);
  run({ id: 'one', ticket: 'ticket' });
  run({ id: 'two', ticket: 'ticket' });
  await settle();
  expect(take).toHaveBeenCalledTimes(2);
  // One failed start and one revival make two in both cases. A third would mean that the two
  // automations had each revived the plugin.
  expect(activate).toHaveBeenCalledTimes(2);
});
