/*
 * Runs the provider layer against a real contribution registry, from the choice of plugin to the
 * answer that a caller gets. Contributions go in through `runs`, `plugins` decides which of them
 * count, and `port` is what the code under test sees. `plugins` and `chosen` are shared by the
 * whole module and are set back before each test, while the registry and the port are built anew.
 * Tests about deadlines pass a test clock and advance it by hand, so their outcome doesn't hang on
 * real time.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { PluginAgentContribution } from '#contracts/plugin-api/agents/declarations.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { createTestClock } from '#core/shared/lifecycle/testing.ts';
import type { AgentContributionInvoke } from '../contributions/contract.ts';
import { AgentContributionRegistry } from '../contributions/registry.ts';
import { publication } from '../contributions/testing.ts';
import { AgentPlugins } from './agent-plugins.ts';
import { activateAutomationDelivery, type AgentAutomationEvents } from './automation-delivery.ts';
import { createTaskExecutionDelegate } from './execution-delegate.ts';
import { AGENT_TASK_VIEW_LIMITS } from './limits.ts';
import {
  AGENT_TASK_VIEW_KIND,
  admitAgentProvider,
  admittedAgentProviders,
  callAgentProvider,
  capturedAgentProviderPort,
  type AgentProviderDescriptor,
  type AgentProviderPort,
} from './providers.ts';
import { createAgentTaskViews, normalizeAgentTaskViewTarget } from './task-views.ts';

const TASKS: PluginAgentContribution = {
  id: 'tasks',
  kind: AGENT_TASK_VIEW_KIND,
  title: 'Tasks',
  config: { view: 'board' },
};

/**
 * Builds a package that counts: built in, and with the `agent-orchestration` capability. `more` is
 * spread last, so a test can take away one condition at a time, as `packageOf('b', { builtin:
 * false })` does.
 */
const packageOf = (id: string, more: Partial<Parameters<AgentPlugins['allow']>[0][number]> = {}) => {
  const manifest = { id, capabilities: ['agent-orchestration'] } as unknown as PluginManifest;
  return { id, builtin: true, manifest, ...more };
};
let chosen = '';
/**
 * The choice is read through a closure, so assigning `chosen` changes the next `port.list()`
 * without anything being rebuilt.
 */
const plugins = new AgentPlugins(() => chosen);

let registry: AgentContributionRegistry;
let port: AgentProviderPort;
beforeEach(() => {
  chosen = '';
  plugins.allow(['a', 'b', 'c'].map((id) => packageOf(id)));
  registry = new AgentContributionRegistry();
  port = capturedAgentProviderPort(registry, plugins);
});

/**
 * Publishes the one task contribution for a plugin, under the canonical id `<pluginId>/tasks`.
 * Publishing again for the same plugin with a higher generation replaces the earlier one, which
 * the tests of replaced plugins depend on. Disposing of the result withdraws it.
 */
const runs = (pluginId: string, invoke: AgentContributionInvoke, generation = 1) =>
  registry.publish(publication(pluginId, generation, [TASKS], { invoke }));

test('only a plugin that may run agents counts, and of several the one that the person chose', () => {
  for (const id of ['a', 'b', 'c', 'd', 'e']) runs(id, () => null);
  const counting = () => port.list().map(({ pluginId }) => pluginId);
  // Each package but the first lacks one condition: b isn't built in, c has no capability and d is
  // denied agents. Plugin e is published but not in the list, so only a remains.
  plugins.allow([
    packageOf('a'),
    packageOf('b', { builtin: false }),
    packageOf('c', { manifest: { id: 'c' } as PluginManifest }),
    packageOf('d', { agentsDenied: true }),
  ]);
  expect(counting()).toEqual(['a']);
  plugins.allow([packageOf('a'), packageOf('e')]);
  expect(counting()).toEqual(['a', 'e']);
  // Plugin d doesn't count, so choosing it narrows nothing and both others stay. Choosing e below
  // does narrow the list.
  chosen = 'd';
  expect(counting()).toEqual(['a', 'e']);
  chosen = 'e';
  expect(counting()).toEqual(['e']);
});

/**
 * Passes every check of admission, so a row below that is refused owes it to its own change.
 */
const DESCRIPTOR: AgentProviderDescriptor = {
  canonicalId: 'a/tasks',
  pluginId: 'a',
  localId: 'tasks',
  kind: AGENT_TASK_VIEW_KIND,
  generation: 1,
  config: { view: 'board' },
};

// Each row passes the checks that come before its own. The reserved owner therefore changes the
// canonical id too, and the identity row pairs `a/b` with the local id `c`, where the parts would
// give `a/c`.
test.each<[string, Partial<AgentProviderDescriptor>]>([
  ['provider_kind_mismatch', { kind: 'agent.tool@1' }],
  ['provider_owner_reserved', { pluginId: 'builtin', canonicalId: 'builtin/tasks' }],
  ['provider_identity_invalid', { canonicalId: 'a/b', localId: 'c' }],
  ['provider_config_invalid', { config: {} }],
  ['provider_generation_invalid', { generation: -1 }],
])('a descriptor is refused with %s', (reasonCode, changed) => {
  expect(admitAgentProvider(DESCRIPTOR, AGENT_TASK_VIEW_KIND)).toMatchObject({ ok: true });
  const refused = admitAgentProvider({ ...DESCRIPTOR, ...changed }, AGENT_TASK_VIEW_KIND);
  expect(refused).toMatchObject({ ok: false, reasonCode });
});

test('no id is admitted twice, and no plugin beyond its share', () => {
  const many = Array.from({ length: 6 }, (_, index) => ({
    ...DESCRIPTOR,
    localId: `t${index}`,
    canonicalId: `a/t${index}`,
  }));
  // Eight rows: t0 twice, t1 to t5, and one of another kind. The first t0 is admitted and the
  // second is a duplicate; t1 to t3 fill the share of four, so t4 and t5 exceed it. The row of
  // another kind is passed over without a diagnostic.
  const list = () => [many[0]!, ...many, { ...DESCRIPTOR, kind: 'agent.tool@1' as const }];
  const { admitted, diagnostics } = admittedAgentProviders({ list }, AGENT_TASK_VIEW_KIND, AGENT_TASK_VIEW_LIMITS);
  expect(admitted).toHaveLength(4);
  expect(diagnostics.map(({ reasonCode }) => reasonCode)).toEqual([
    'provider_duplicate_id',
    'provider_plugin_limit_exceeded',
    'provider_plugin_limit_exceeded',
  ]);
});

test('a call ends with its time or its caller, and leaves no timer', async () => {
  const clock = createTestClock();
  const seen: unknown[] = [];
  // Never settles, so only the deadline or the caller can end the call. The listener records what
  // the plugin itself is told.
  runs('a', (_id, _operation, _input, { signal }) => {
    signal?.addEventListener('abort', () => seen.push((signal.reason as Error).message));
    return new Promise(() => undefined);
  });
  const call = (signal?: AbortSignal) =>
    callAgentProvider(port, 'a/tasks', 'invoke', null, { timeoutMs: 50, signal, clock });
  const late = call();
  // A running provider needs no start, so the timer was armed before `call()` returned, and 50 ms
  // is exactly its deadline.
  await clock.advance(50);
  const failed = { ok: false, reasonCode: 'provider_call_failed' };
  expect(await late).toEqual(failed);
  // A signal that was aborted beforehand fires no event, so this covers the separate look at
  // `signal.aborted`.
  expect(await call(AbortSignal.abort())).toEqual(failed);
  expect(clock.pendingTimers).toBe(0);
  expect(seen[0]).toBe('Agent contribution call was cancelled');
});

test("a plugin's start takes none of the time that the provider has to answer", async () => {
  const clock = createTestClock();
  const started = Promise.withResolvers<void>();
  const invoke = vi.fn<AgentContributionInvoke>(() => 'done');
  // The contribution is declared but its plugin isn't up yet: `start` stays pending until the test
  // resolves `started`.
  registry.publish({ ...publication('a', 1, [TASKS], { invoke }), declared: true, start: () => started.promise });
  const call = (signal?: AbortSignal) =>
    callAgentProvider(port, 'a/tasks', 'invoke', null, { timeoutMs: 50, signal, clock });
  const cancelled = new AbortController();
  const [patient, given] = [call(), call(cancelled.signal)];
  // Ten times the limit of 50 ms passes while the plugin starts, and the patient call must survive
  // it.
  await clock.advance(500);
  cancelled.abort();
  expect(await given).toEqual({ ok: false, reasonCode: 'provider_call_failed' });
  started.resolve();
  expect(await patient).toEqual({ ok: true, value: 'done', generation: 1 });
  // One invocation for two calls: the cancelled one stops after the start and never reaches the
  // plugin, nor does it leave a timer behind.
  expect([invoke.mock.calls.length, clock.pendingTimers]).toEqual([1, 0]);
});

test('an operation goes to the one plugin that runs tasks', async () => {
  const tasks = createTaskExecutionDelegate(port);
  const get = () => tasks.execute('notes', 'get', { taskId: 't' });
  expect(await get()).toEqual({ ok: false, reasonCode: 'task_execution_unavailable' });
  const asked: unknown[] = [];
  // Answers with JSON text, which the delegate parses before it hands the value on.
  const first = runs('a', (_id, operation, input) => {
    asked.push([operation, input]);
    return '{"ok":true}';
  });
  expect(await get()).toEqual({ ok: true, value: { ok: true } });
  // The delegate calls this with the id of the plugin that is to serve, here `a`, and sends the
  // result along as `start`.
  const start = (owner: string): string => `for ${owner}`;
  await tasks.execute('notes', 'admitAction', {}, undefined, start);
  expect(asked).toEqual([
    ['invoke', { schemaVersion: 1, execution: { caller: 'notes', operation: 'get', request: { taskId: 't' } } }],
    [
      'invoke',
      { schemaVersion: 1, execution: { caller: 'notes', operation: 'admitAction', request: {}, start: 'for a' } },
    ],
  ]);
  // With a second provider the delegate refuses at once, and there is no identity to name.
  const second = runs('b', () => null);
  expect([await get(), tasks.available(), tasks.identity()]).toEqual([
    { ok: false, reasonCode: 'task_execution_ambiguous' },
    false,
    null,
  ]);
  // Only b is left. Its answer of null is no valid result, yet it is still the one provider, named
  // by canonical id and generation.
  first.dispose();
  expect([await get(), tasks.identity()]).toEqual([
    { ok: false, reasonCode: 'task_execution_result_invalid' },
    'b/tasks:1',
  ]);
  second.dispose();
});

test('an answer counts only while the contribution that gave it stands', async () => {
  const tasks = createTaskExecutionDelegate({
    ...port,
    // Claims that generation 1 served the call, while the registry lists generation 2 from the
    // line below.
    invokeWithReceipt: async () => ({ value: {}, generation: 1 }),
  });
  runs('a', () => null, 2);
  expect(await tasks.execute('notes', 'get', {})).toEqual({ ok: false, reasonCode: 'provider_generation_stale' });
});

// The rows follow the order of the checks: a missing and an extra member, a view that the config
// doesn't name, then values that can't be parameters. The last text has 1025 characters, one over
// the limit.
test.each<[string, unknown]>([
  ['task_view_result_invalid', { schemaVersion: 1, view: 'board' }],
  ['task_view_result_invalid', { schemaVersion: 1, view: 'board', params: {}, more: 1 }],
  ['task_view_target_foreign', { schemaVersion: 1, view: 'other', params: {} }],
  ['task_view_params_invalid', { schemaVersion: 1, view: 'board', params: { a: [] } }],
  ['task_view_params_invalid', { schemaVersion: 1, view: 'board', params: { a: Number.NaN } }],
  ['task_view_params_invalid', { schemaVersion: 1, view: 'board', params: { a: 'x'.repeat(1025) } }],
])('a view target is refused with %s', (reasonCode, target) => {
  const refused = normalizeAgentTaskViewTarget(target, { view: 'board' }, AGENT_TASK_VIEW_LIMITS);
  expect(refused).toEqual({ ok: false, reasonCode });
});

test('a task opens in the tab that its plugin names', async () => {
  const opened: unknown[] = [];
  // `push` answers the new length, which is above zero, so this opener reports success each time.
  const views = createAgentTaskViews(port, async (...view) => opened.push(view) > 0);
  const target = { taskId: 't', ownerPlugin: 'notes' };
  expect(await views.open(target)).toEqual({ ok: false, reasonCode: 'task_view_unavailable' });
  // Sends its input back as a parameter, so the assertion on `opened` shows what the plugin was
  // asked as well as what was opened.
  runs('a', (_id, _operation, input) => ({
    schemaVersion: 1,
    view: 'board',
    params: { asked: JSON.stringify(input) },
  }));
  expect(await views.open(target, true)).toEqual({ ok: true });
  await views.openAssociation({ namespace: 'notes', kind: 'issue', id: '1' });
  expect(opened).toEqual([
    ['a', 'board', { asked: '{"schemaVersion":1,"open":{"taskId":"t","ownerPlugin":"notes"}}' }, true],
    [
      'a',
      'board',
      { asked: '{"schemaVersion":1,"openAssociated":{"namespace":"notes","kind":"issue","id":"1"}}' },
      false,
    ],
  ]);
});

/**
 * Stands in for the host's events with one listener slot for each name. Unsubscribing empties the
 * slot, and telling an event to an empty slot does nothing. Refusals are collected as `id code` in
 * the order in which they arrive.
 */
function automations() {
  const listeners: Partial<Record<keyof AgentAutomationEvents, (event: never) => void>> = {};
  const on = (name: keyof AgentAutomationEvents) => (listener: (event: never) => void) => {
    listeners[name] = listener;
    return () => delete listeners[name];
  };
  const events = { onInvoke: on('onInvoke'), onCancel: on('onCancel'), onFinished: on('onFinished') };
  const refused: string[] = [];
  const delivery = activateAutomationDelivery(events as unknown as AgentAutomationEvents, port, (id, code) =>
    refused.push(`${id} ${code}`),
  );
  const tell = (name: keyof AgentAutomationEvents, event: unknown) => listeners[name]?.(event as never);
  return { refused, tell, delivery, run: (id: string) => tell('onInvoke', { id, ticket: `ticket ${id}` }) };
}

test('an automated run goes to the one plugin that takes it, or back to the host', async () => {
  const { refused, run, delivery } = automations();
  run('none');
  // Accepts every run, but answers `wrong` with the id `other`. An acceptance counts only when it
  // repeats the id that was asked.
  const accepting = vi.fn<AgentContributionInvoke>((_id, _operation, input) => ({
    accepted: true,
    id: (input as { automation: { id: string } }).automation.id.replace('wrong', 'other'),
  }));
  const registration = runs('a', accepting);
  run('taken');
  // The same run told twice reaches the plugin once: the two calls counted below are for `taken`
  // and `wrong`.
  run('taken');
  run('wrong');
  await vi.waitFor(() => expect(refused).toHaveLength(2));
  runs('b', accepting);
  run('several');
  expect(refused).toEqual([
    'none automation_provider_unavailable',
    'wrong automation_invocation_refused',
    'several automation_provider_ambiguous',
  ]);
  expect(accepting).toHaveBeenCalledTimes(2);
  registration.dispose();
  delivery.dispose();
  run('late');
  expect(refused).toHaveLength(3);
});

test('the run may be what starts the plugin, but a plugin that is replaced has not taken it', async () => {
  const { refused, run } = automations();
  const answer: AgentContributionInvoke = (_id, _operation, input) => ({
    accepted: true,
    id: (input as { automation: { id: string } }).automation.id,
  });
  // Acts like a plugin that its first call starts: while it is being invoked, it publishes itself
  // at generation 7 and then accepts. The run must count as taken although the generation went
  // from 1 to 7.
  const declared = registry.publish({
    ...publication('a', 1, [TASKS]),
    declared: true,
    invoke(...call) {
      runs('a', answer, 7);
      return answer(...call);
    },
  });
  run('starts');
  // This clock drives nothing here; awaiting it lets pending promises go on before the check that
  // nothing was refused.
  await createTestClock().advance(0);
  expect([registry.snapshot()[0]?.generation, refused]).toEqual([7, []]);
  // This time the plugin runs already, at generation 8, and publishes 9 before it answers. The
  // acceptance comes from a contribution that no longer stands, so the run goes back as stale.
  runs(
    'a',
    async (...call) => {
      runs('a', answer, 9);
      return answer(...call);
    },
    8,
  );
  run('replaced');
  await vi.waitFor(() => expect(refused).toEqual(['replaced automation_provider_stale']));
  declared.dispose();
});

test('a cancelled run is cancelled at its plugin, and refused no more', async () => {
  const { refused, run, tell } = automations();
  const inputs: unknown[] = [];
  runs('a', (_id, _operation, input) => {
    inputs.push(input);
    // Leaves the run unanswered, so it is still pending when the cancellation comes.
    return new Promise(() => undefined);
  });
  run('one');
  tell('onCancel', 'one');
  // A repeated cancellation adds nothing: the two inputs are the run and one cancel.
  tell('onCancel', 'one');
  await vi.waitFor(() => expect(inputs).toHaveLength(2));
  expect(inputs[1]).toEqual({ schemaVersion: 1, automationCancel: { id: 'one' } });
  expect(refused).toEqual([]);
});
