/*
 * Checks the bridge between a plugin's worker and the agents' tasks with a real ingress, real
 * action contexts and a clock that the tests move. Before each test these are built anew, and
 * `bridge` joins them with a requirement host that admits only once. Messages to the worker and
 * consumed admissions land in shared arrays, which the tests read to see what was told, spent and
 * given back. Ports for consent, gateway, views and execution are passed in only by the tests that
 * need them.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { AgentTaskConsent, AgentTaskShareAnswer } from '#contracts/plugin-api/agents/tasks/consent.ts';
import { createTestClock, type TestClock } from '#core/shared/lifecycle/testing.ts';
import { workspaceIdentifier } from '#core/shared/platform/workspace-identifier.ts';
import { PluginActionContexts } from '../../api/action-contexts.ts';
import type { AgentTaskExecutionAnswer, AgentTaskExecutionDelegate } from '../providers/execution-delegate.ts';
import type { AgentTaskViews } from '../providers/task-views.ts';
import { AgentRequirementRefusedError } from '../requirements/contract.ts';
import { AgentTaskIngress } from './ingress.ts';
import { ALL_ALLOWED, attemptRequest, testConsumer, type TestConsumer } from './testing.ts';
import { WorkerAgentTaskBridge, type WorkerAgentTaskBridgeOptions } from './worker-bridge.ts';

const DECISION = { requirementId: 'agents', canonicalId: 'a/do', ownerGeneration: 1, dependencies: [] };
const REVIEW = { kind: 'review' };

let clock: TestClock;
let ingress: AgentTaskIngress;
let consumer: TestConsumer;
let actions: PluginActionContexts;
let messages: { readonly type: string; readonly [member: string]: unknown }[];
let consumed: { readonly dispose: ReturnType<typeof vi.fn> }[];

beforeEach(() => {
  clock = createTestClock(1000);
  ingress = new AgentTaskIngress(null, clock);
  consumer = testConsumer('crew');
  actions = new PluginActionContexts(consumer.refs, clock);
  messages = [];
  consumed = [];
});

function bridge(more: Partial<WorkerAgentTaskBridgeOptions> = {}): WorkerAgentTaskBridge {
  const requirementHost = {
    decision: () => DECISION,
    // The length of `consumed` is the whole state: the first call succeeds, and a further one in
    // the same test is refused, whichever bridge makes it.
    consume() {
      if (consumed.length > 0) throw new AgentRequirementRefusedError('agent_admission_consumed');
      const attempt = { dispose: vi.fn() };
      consumed.push(attempt);
      return attempt as never;
    },
  };
  const post = (message: (typeof messages)[number]): void => void messages.push(message);
  // `more` comes after the defaults, so a test can take the requirement host away with undefined.
  // `post` comes last and replaces the consumer's own, so what arrives in `messages` is the
  // worker's form of an event.
  return new WorkerAgentTaskBridge({ ...consumer, ingress, actions, requirementHost, ...more, post });
}

test('a task costs one admission and one click, however often its creation is asked for', () => {
  const tasks = bridge();
  const pay = vi.fn();
  const task = tasks.create('ref', REVIEW, { idempotencyKey: 'k' }, pay);
  // The same key with the same intent is a replay: it returns the very same ref before the click
  // or the admission is touched.
  expect(tasks.create('ref', REVIEW, { idempotencyKey: 'k' }, pay)).toBe(task);
  expect(pay).toHaveBeenCalledTimes(1);
  // A known key with another intent is refused by the check that comes before payment.
  expect(() => tasks.create('ref', { kind: 'other' }, { idempotencyKey: 'k' })).toThrow('task_create_key_conflict');
  // A new key is a real creation, so it needs a second admission, which the host does not give.
  expect(() => tasks.create('ref', REVIEW, { idempotencyKey: 'next' })).toThrow('agent_admission_consumed');
  // A successful creation keeps its admission until the bridge is disposed.
  expect(consumed[0]!.dispose).not.toHaveBeenCalled();
  tasks.dispose();
  expect(consumed[0]!.dispose).toHaveBeenCalledTimes(1);
  // Disposal has also ended the registration, so the ingress no longer knows the plugin.
  expect(() => tasks.list()).toThrow('task_access_undeclared');
  expect(() => bridge({ requirementHost: undefined }).create('ref', REVIEW, { idempotencyKey: 'k' })).toThrow(
    'agent_admission_required',
  );
});

test('a creation that fails gives its admission back', () => {
  const tasks = bridge();
  vi.spyOn(ingress, 'create').mockImplementation(() => {
    throw new Error('full');
  });
  // The admission was consumed before the ingress threw, so the bridge has to dispose it at once
  // and not only at its own end.
  expect(() => tasks.create('ref', REVIEW, { idempotencyKey: 'k' })).toThrow('full');
  expect(consumed[0]!.dispose).toHaveBeenCalledTimes(1);
});

/**
 * A consent port whose reads stay open until a test settles them by index, so answers can arrive
 * in any order. `change` plays the host's notice and calls the listener registered last.
 */
function consentPort() {
  const reads: PromiseWithResolvers<AgentTaskConsent>[] = [];
  let changed = (): void => undefined;
  const port = {
    read() {
      reads.push(Promise.withResolvers());
      return reads.at(-1)!.promise;
    },
    review: vi.fn(async () => ({ schemaVersion: 1, sharedProfile: true, changed: true }) as const),
    reviewShare: vi.fn(async (): Promise<AgentTaskShareAnswer> => 'viewer'),
    onChanged(listener: () => void) {
      changed = listener;
      return { dispose: () => void (changed = () => undefined) };
    },
  };
  return { port, reads, change: () => changed() };
}

test('while the host is asked again nothing is allowed, and only its last answer counts', async () => {
  const { port, reads, change } = consentPort();
  const tasks = bridge({ consentPort: port });
  tasks.watch(true);
  // The notice withdraws the consent synchronously and starts the first read. The watch still
  // counts as held, though listing is refused.
  change();
  expect(tasks.capacityHolds()).toEqual(['subscription']);
  expect(() => tasks.list()).toThrow('consent_missing');
  // A second notice before the first answer starts read 1 and makes read 0 out of date.
  change();
  reads[1]!.resolve({ ...ALL_ALLOWED, generation: 2 });
  await clock.advance(0);
  expect(tasks.list().tasks).toEqual([]);
  // The late answer allows no operation. Were it taken, the creation below would be refused.
  reads[0]!.resolve({ ...ALL_ALLOWED, operations: [] });
  await clock.advance(0);
  tasks.create('ref', REVIEW, { idempotencyKey: 'k' });
  // The watch that was open is open again.
  tasks.command(tasks.getCreated('k'), { type: 'start', expectedRevision: 0 });
  expect(messages).toMatchObject([{ type: 'agent-task-changed', summary: { state: 'running' } }]);
  change();
  // A read that fails counts as no consent; the earlier permission does not come back.
  reads[2]!.reject(new Error('lost'));
  await clock.advance(0);
  expect(() => tasks.list()).toThrow('consent_missing');
});

test('the person decides about the profile, for a plugin that declares it', async () => {
  const { port, reads } = consentPort();
  // The default scope is `own`, so the request ends before the person is asked.
  await expect(bridge({ consentPort: port }).reviewAccess()).rejects.toThrow('agent_task_review_unavailable');
  expect(port.review).not.toHaveBeenCalled();
  consumer = testConsumer('crew', 'shared-profile');
  const tasks = bridge({ consentPort: port });
  const review = tasks.reviewAccess();
  // The answer of the port has to be handled first; only then does the bridge read the consent and
  // `reads[0]` exist.
  await clock.advance(0);
  // The call resolves only after this read, so the plugin's next call already meets the new
  // consent.
  reads[0]!.resolve({ ...ALL_ALLOWED, sharedProfile: true });
  expect(await review).toEqual({ schemaVersion: 1, sharedProfile: true, changed: true });
  port.review.mockRejectedValueOnce(new Error('closed'));
  await expect(tasks.reviewAccess()).rejects.toThrow('agent_task_operation_failed');
});

test('the person shares one task, and the plugin learns only how it stands', async () => {
  const { port } = consentPort();
  const tasks = bridge({ consentPort: port });
  tasks.create('ref', { ...REVIEW, title: 'Look here' }, { idempotencyKey: 'k' });
  const share = () => tasks.share('k', REVIEW);
  // The first answer turns no role into viewer, which is a change. The cancelled one after it
  // reports the role that stands and changes nothing.
  expect(await share()).toEqual({ schemaVersion: 1, shared: true, role: 'viewer', changed: true });
  port.reviewShare.mockResolvedValueOnce('cancel');
  expect(await share()).toEqual({ schemaVersion: 1, shared: true, role: 'viewer', changed: false });
  expect(port.reviewShare.mock.calls).toEqual([
    [{ title: 'Look here', current: null }],
    [{ title: 'Look here', current: 'viewer' }],
  ]);
  port.reviewShare.mockResolvedValueOnce('unshare');
  expect(await share()).toEqual({ schemaVersion: 1, shared: false, role: null, changed: true });
  // The key is looked up before the person is asked, so an unknown task opens no question.
  await expect(tasks.share('none', REVIEW)).rejects.toThrow('task_not_found');
});

const AUTOMATION = { ttlMs: 5000, target: 'tool/run', effect: 'task-start' };

test('an automated attempt pays for its task’s commands until it ends', async () => {
  const tasks = bridge();
  const task = tasks.create('ref', REVIEW, { idempotencyKey: 'k' });
  const request = attemptRequest('k', 'one', { automation: AUTOMATION });
  const answer = await tasks.admitAttempt(request);
  // The clock stands at 1000 and the attempt may run for 5000, so its automated rights end at
  // 6000.
  expect(answer).toMatchObject({ automated: true, expiresAt: 6000 });
  // Admitting the same attempt again gives an equal answer, and the count below shows that no
  // second lease was made.
  expect(await tasks.admitAttempt(request)).toEqual(answer);
  expect(tasks.capacityHolds()).toEqual(['handle']);
  expect(consumer.refs.count('AgentAutomationLeaseRef')).toBe(1);
  // The lease covers a start but never a deletion, even though the revision fits.
  expect(() => tasks.command(task, { type: 'delete', expectedRevision: 0 })).toThrow('never automated');
  tasks.command(task, { type: 'start', expectedRevision: 0 });
  await tasks.releaseAttempt(answer.admission);
  expect(actions.automated).toBe(false);

  const refused = attemptRequest('k', 'two', { automation: { ...AUTOMATION, effect: 'push' } });
  // Thrown at once and not as a rejected promise, because `admitAttempt` is not async and nothing
  // has been bound yet.
  expect(() => tasks.admitAttempt(refused)).toThrow('automation_not_permitted');
  expect(() => tasks.admitAttempt(attemptRequest('unknown', 'one', { automation: AUTOMATION }))).toThrow(
    'automation_not_permitted',
  );
  // Both refusals came after the ingress had admitted the attempt, so an empty list proves that it
  // was given back.
  expect(ingress.attempts.values()).toEqual([]);
});

test('an attempt that is taken back has lost its start before the plugin hears of it', async () => {
  const tasks = bridge();
  tasks.create('ref', REVIEW, { idempotencyKey: 'k' });
  const start = { target: 'tool/run' };
  const { admission, task } = await tasks.admitAttempt(attemptRequest('k', 'one', { start }));
  // The expectation runs at the moment of the release: if the message had been posted first,
  // `messages` would not be empty here.
  const released = vi.spyOn(actions, 'releaseStartLaunch').mockImplementation(() => expect(messages).toEqual([]));
  ingress.attempts.revokeWhere(() => true, 'budget_exhausted');
  expect(released).toHaveBeenCalledWith(task?.handle);
  expect(messages).toEqual([{ type: 'agent-attempt-revoked', admission, reason: 'budget_exhausted' }]);
});

test('an attempt that the gateway does not take leaves nothing behind', async () => {
  // A gateway that answers false without throwing. The refusal still has to reach the plugin as a
  // rejection.
  const gatewayAttempt = { bind: async () => false, revoke: async () => undefined };
  const tasks = bridge({ gatewayAttempt });
  tasks.create('ref', REVIEW, { idempotencyKey: 'k' });
  const attempt = tasks.admitAttempt(attemptRequest('k', 'one', { automation: AUTOMATION }));
  await expect(attempt).rejects.toThrow('gateway_attempt_refused');
  // Checks both sides: the ingress has no attempt left, and the actions have no lease.
  expect([ingress.attempts.values(), actions.automated]).toEqual([[], false]);
});

test('a plugin opens its own tasks, and never learns where', async () => {
  const open = vi.fn<AgentTaskViews['open']>(async () => ({ ok: true }));
  const openAssociation = vi.fn<AgentTaskViews['openAssociation']>(async () => ({ ok: false, reasonCode: 'gone' }));
  const tasks = bridge({ views: { open, openAssociation, available: () => [] } });
  const task = tasks.create('ref', REVIEW, { idempotencyKey: 'k' });
  expect(await tasks.open(task)).toEqual({ schemaVersion: 1, opened: true });
  // The last argument is false because no click of the person is in progress, so the view may not
  // take the focus.
  expect(open.mock.calls[0]).toEqual([{ taskId: expect.any(String), ownerPlugin: 'crew' }, false]);
  await expect(tasks.openAssociation({ schemaVersion: 1, kind: 'issue', id: '1' })).rejects.toThrow('gone');
  // The namespace is the plugin's own id, added by the bridge; the request has no say in it.
  expect(openAssociation.mock.calls[0]![0]).toEqual({ namespace: 'crew', kind: 'issue', id: '1' });
});

/**
 * Builds a bridge whose delegate records each request as it arrives after the workspace was
 * replaced. It also asks for a start grant where one is offered, and passes it to the test's
 * answer.
 */
function executing(answer: (start: string | undefined) => AgentTaskExecutionAnswer) {
  const requests: unknown[] = [];
  const execution: AgentTaskExecutionDelegate = {
    identity: () => null,
    available: () => true,
    async execute(_caller, _operation, request, _signal, startGrant) {
      requests.push(request);
      return answer(startGrant?.('agents'));
    },
  };
  // One root is known. Any other gives an empty path, which stands for a folder that was not
  // found.
  const locateRoot = async (root: unknown): Promise<string> => (root === 'root' ? '/project' : '');
  return { requests, tasks: bridge({ execution, locateRoot, platform: 'linux' }) };
}

test('a request names its workspace by a root, and goes on with its identity', async () => {
  const { requests, tasks } = executing(() => ({ ok: true, value: { a: 1 } }));
  const workspaceId = workspaceIdentifier('/project', 'linux');
  const workspace = { kind: 'root', root: 'root' };
  expect(await tasks.execute('create', { spec: { ownerPlugin: 'crew', workspace } })).toBe('{"a":1}');
  await tasks.execute('admitAction', { request: { id: 1, workspace } });
  await tasks.execute('admitAction', { request: { workspace: { kind: 'workspace', workspaceId: 'w' } } });
  // A creation gets the bare identity in its spec, while an action gets a workspace object with a
  // null base revision. A workspace that is already named by identity passes unchanged.
  expect(requests).toEqual([
    { spec: { ownerPlugin: 'crew', workspaceId } },
    { request: { id: 1, workspace: { kind: 'workspace', workspaceId, baseRevision: null } } },
    { request: { workspace: { kind: 'workspace', workspaceId: 'w' } } },
  ]);
  const unknown = { spec: { ownerPlugin: 'crew', workspace: { kind: 'root', root: 'other' } } };
  await expect(tasks.execute('create', unknown)).rejects.toThrow('workspace_root_invalid');
  await expect(tasks.execute('create', { spec: { ownerPlugin: 'x' } })).rejects.toThrow('task_owner_forbidden');
  await expect(tasks.execute('steal', {})).rejects.toThrow('task_execution_operation_unknown');
});

test('a start that is refused, or whose plugin lost its access, leaves no grant', async () => {
  const grants: (string | undefined)[] = [];
  let isRefused = true;
  const { tasks } = executing((start) => {
    grants.push(start);
    if (isRefused) return { ok: false, reasonCode: 'no_agent' };
    // Takes the access away while the delegate is still at work, so its success comes too late to
    // be delivered.
    ingress.setConsent('crew', null);
    return { ok: true, value: {} };
  });
  await expect(tasks.execute('admitAction', {})).rejects.toThrow('no_agent');
  isRefused = false;
  await expect(tasks.execute('admitAction', {})).rejects.toThrow('consent_missing');
  // A grant that was still alive would be redeemed and yield true. Requiring a defined grant keeps
  // the check from passing with nothing issued.
  expect(grants.every((grant) => grant !== undefined && !ingress.starts.redeem('agents', grant))).toBe(true);
  await expect(bridge().execute('get', {})).rejects.toThrow('task_execution_unavailable');
});
