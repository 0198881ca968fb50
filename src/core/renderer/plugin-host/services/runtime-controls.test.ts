/*
 * Exercises the window's side of plugin services: holding gestures, opening scopes, handing over
 * documents, starting providers, publishing services and feeding subscriptions. The tests of
 * tickets go through `createWindow`, which puts real refs, actions and scopes behind one control
 * projection and replaces only the ports around it. A request names a ticket, and later requests
 * with the same ticket continue or end what it holds. Time comes from a test clock, so deadlines
 * pass only when a test advances it. The last three tests call their functions directly with small
 * fakes.
 */
import { expect, test } from 'vitest';
import { mintPluginRefHandle } from '#contracts/plugin-api/contracts/refs.ts';
import type { PluginServiceControlRequest } from '#contracts/plugin-api/services/control-requests.ts';
import {
  isPluginServiceControlResponse,
  isPluginSubscriptionSourcePacket,
} from '#contracts/plugin-api/services/control.ts';
import { MAX_FS_CHANGED_PATHS } from '#contracts/plugin-api/workers/limits.ts';
import { createTestClock } from '#core/shared/lifecycle/testing/clock.ts';
import type { PluginEventEnvelope } from '../activation/event-router.ts';
import { PluginActionContexts } from '../api/action-contexts.ts';
import { mintDocumentRef, resolveDocumentRef } from '../api/documents/document-refs.ts';
import { PluginInvocationScopes } from '../api/invocation-scopes.ts';
import { createPluginRefApplicationBudget } from '../api/ref-budget.ts';
import { PluginRefRegistry } from '../api/ref-registry.ts';
import type { PluginWorkerRecord } from '../feature.ts';
import { PluginServiceControlProjection } from './control-projection.ts';
import {
  activateApplicationServiceProviders,
  activatePluginHostServiceProviders,
  type PluginServiceUi,
} from './provider-activation.ts';
import { commitPluginWorkerServices } from './service-commit.ts';
import { bindPluginHostSubscriptions } from './subscription-sources.ts';

/**
 * Gestures, scopes and tunnels are all keyed by this one id here, so two tickets that name it
 * compete for the same gesture.
 */
const INVOCATION = 'main-service:1:1';

/**
 * Builds a window whose ports write what they are told into `state`, `proofs` and `failures`,
 * where the tests read it back.
 */
function createWindow() {
  const clock = createTestClock();
  const sessions = new Map<string, PluginServiceUi>();
  const failures: unknown[] = [];
  const proofs = new Map<string, unknown>();
  // Read through closures and a getter, so a test may change it after `open` and the next request
  // sees the new value. `active` counts for all sessions of the window at once.
  const state = {
    active: true,
    activated: [] as string[],
    closed: [] as string[],
    revisions: {} as Record<string, number>,
  };
  // Gives one plugin its own refs, action contexts and scopes, and lists them under its session
  // id, where the projection looks them up. A test revokes a session by deleting that entry. The
  // generation is a uuid without its dashes, which leaves 32 hex digits.
  const open = (pluginId: string) => {
    const refs = new PluginRefRegistry(pluginId, createPluginRefApplicationBudget(), () => undefined);
    const actions = new PluginActionContexts(refs, clock);
    const scopes = new PluginInvocationScopes({ generation: 1, refs, onLeak: () => undefined, clock });
    const session = { pluginId, sessionId: crypto.randomUUID(), generation: crypto.randomUUID().replaceAll('-', '') };
    const runtime = {
      get active() {
        return state.active;
      },
    };
    const control = { identity: () => null, commitServices: async () => true };
    sessions.set(session.sessionId, {
      runtime,
      control,
      refs,
      actions,
      scopes,
      delegatedTunnels: undefined,
      lifecycleTurn: undefined,
      activationDeadlineAt: Infinity,
    });
    return { refs, actions, scopes, session };
  };
  const projection = new PluginServiceControlProjection({
    clock,
    projection: ({ sessionId }) => sessions.get(sessionId),
    // Waits one millisecond of the test clock before it checks that the call is still current. A
    // release sent during that wait makes `assertCurrent` throw, and the providers are then not
    // recorded as activated.
    async activate(_ui, providerIds, _deadlineAt, assertCurrent) {
      await clock.advance(1);
      assertCurrent();
      state.activated.push(...providerIds);
    },
    // The proof stays listed until the returned function runs, so `proofs.has` tells whether the
    // tunnel is open.
    openTunnel(_session, invocationId, proof) {
      proofs.set(invocationId, proof);
      return () => void proofs.delete(invocationId);
    },
    documentRevision: ({ pluginId }) => state.revisions[pluginId],
    documentClosed: ({ ticket }) => state.closed.push(ticket),
    reportFailure: (error) => failures.push(error),
  });
  // Sends a request in the name of a session. The ticket is fresh unless the test passes one,
  // which it must do to reach something that an earlier request holds. The answer is null, as for
  // a release, or has to pass the contract's own check, so each call also tests the shape of the
  // answer.
  const ask = async ({ session }: ReturnType<typeof open>, request: object, ticket: string = crypto.randomUUID()) => {
    const answer = await projection.handle({ ticket, ...session, ...request } as PluginServiceControlRequest);
    expect(answer === null || isPluginServiceControlResponse(answer)).toBe(true);
    return answer;
  };
  return { clock, sessions, failures, proofs, state, open, projection, ask, soon: () => clock.now() + 1000 };
}

test('a gesture that is held for a call pays once; released or expired, it pays for nothing', async () => {
  const { open, ask, projection, clock } = createWindow();
  const consumer = open('consumer');
  // Begins a gesture and binds it to the invocation; `hold` finds it only through that binding.
  const click = () => {
    consumer.actions.beginGesture(['service-gesture']);
    consumer.actions.bind(INVOCATION);
  };
  const hold = (ticket: string) => ask(consumer, { phase: 'hold', invocationId: INVOCATION }, ticket);
  // Fixed tickets, the first being 11111111-0000-0000-0000-000000000000, so that a later step can
  // name the same one again.
  const [first, second, third] = ['1', '2', '3'].map((digit) => `${digit.repeat(8)}-0000-0000-0000-000000000000`) as [
    string,
    string,
    string,
  ];
  // Without a gesture the request still succeeds and only says that nothing is held. The ticket is
  // not used up by this: the same one holds the gesture after the click.
  expect(await hold(first)).toMatchObject({ ok: true, held: false });
  click();
  expect(await hold(first)).toMatchObject({ held: true, expiresAt: expect.any(Number) });
  // The first ticket has the gesture already, so a second one for the same invocation gets
  // nothing.
  expect(await hold(second)).toMatchObject({ held: false });
  expect(await ask(consumer, { phase: 'spend' }, first)).toMatchObject({ ok: true });
  // Spending is final: the second attempt on the same ticket is refused, although the ticket has
  // not been released yet.
  expect(await ask(consumer, { phase: 'spend' }, first)).toMatchObject({ ok: false, code: 'action_context_expired' });
  expect(await ask(consumer, { phase: 'release' }, first)).toBeNull();

  // Ends the old binding, so that the next click starts with a gesture that has not been spent.
  consumer.actions.end(INVOCATION);
  click();
  await hold(second);
  await ask(consumer, { phase: 'release' }, second);
  // The second ticket was released unspent, which leaves the gesture for the third to hold.
  expect(await hold(third)).toMatchObject({ held: true });
  // An hour is well past any expiry of the third hold, which nobody spends or releases. Both the
  // ticket and its timer have to be gone by then.
  await clock.advance(60 * 60_000);
  expect([projection.size, clock.pendingTimers]).toEqual([0, 0]);
});

test('a provider may ask its window while its scope is open, and opens locations and tunnels only then', async () => {
  const { open, ask, projection, proofs, soon } = createWindow();
  const provider = open('provider');
  const ticket = crypto.randomUUID();
  const tunnel = { invocationId: INVOCATION };
  const scope = {
    phase: 'scope-open',
    invocationId: INVOCATION,
    deadlineAt: soon(),
    permission: 'open-location',
    tunnel,
  };
  // Reads the three rights that an open scope grants, in the order callable, location opener,
  // tunnel. They must come and go together.
  const rights = () => {
    let isCallable = true;
    try {
      // Throws when the scope is not open, so the exception is turned into false.
      provider.scopes.assertCallable(INVOCATION, undefined);
    } catch {
      isCallable = false;
    }
    return [isCallable, provider.actions.isLocationOpener(INVOCATION), proofs.has(INVOCATION)];
  };
  expect(await ask(provider, scope, ticket)).toMatchObject({ ok: true });
  expect(rights()).toEqual([true, true, true]);
  expect(await ask(provider, { phase: 'scope-close' }, ticket)).toMatchObject({ ok: true });
  expect([rights(), projection.size]).toEqual([[false, false, false], 0]);

  // Opens the scope once more under the ticket that was just closed, this time to end it by a
  // release without `scope-close`. Both ways must take back all three rights.
  await ask(provider, scope, ticket);
  await ask(provider, { phase: 'release' }, ticket);
  expect(rights()).toEqual([false, false, false]);
});

test('a document that is handed over ends with its ticket, and one that nobody adopts in time ends by itself', async () => {
  const { open, ask, soon, clock, sessions, state } = createWindow();
  const [source, receiver] = [open('source'), open('receiver')];
  // The two plugins count the revisions of the same document separately, so the numbers differ on
  // purpose.
  state.revisions = { source: 1, receiver: 0 };
  const ref = mintDocumentRef(source.refs, '/p/a', 1).dto;
  // The deadline is worked out once, so both documents derived from it below share the same
  // moment, 1000 ms after the start.
  const derive = { phase: 'document-derive', receiver: receiver.session, ref, mode: 'read', deadlineAt: soon() };
  // Resolves the child in the receiver's registry, since a derived ref belongs to the receiver and
  // not to the source. A throw of any kind counts as closed.
  const isOpen = (child: unknown) => {
    try {
      return resolveDocumentRef(receiver.refs, child, () => state.revisions['receiver'], 'read') === '/p/a';
    } catch {
      return false;
    }
  };
  const [adopted, forgotten] = [crypto.randomUUID(), crypto.randomUUID()];
  const child = (await ask(source, derive, adopted)) as { ref?: unknown };
  const other = (await ask(source, derive, forgotten)) as { ref?: unknown };
  await ask(source, { phase: 'document-adopt' }, adopted);
  // Reaches the shared deadline exactly. The adopted document outlives it, and the other one is
  // closed by it.
  await clock.advance(1000);
  expect([isOpen(child.ref), isOpen(other.ref)]).toEqual([true, false]);
  // The ticket belongs to the session that derived the document. The receiver cannot close through
  // it, even though the ref is its own.
  expect(await ask(receiver, { phase: 'document-close' }, adopted)).toMatchObject({ code: 'service_scope_refused' });
  await ask(source, { phase: 'document-close' }, adopted);
  expect(isOpen(child.ref)).toBe(false);

  const kept = crypto.randomUUID();
  const third = (await ask(source, derive, kept)) as { ref?: unknown };
  // Here the receiver closes its own ref instead. Only this way of ending reaches
  // `documentClosed`: the earlier ends by ticket and by deadline are absent from the list.
  receiver.refs.close('DocumentRef', third.ref);
  expect(state.closed).toEqual([kept]);

  // Fresh handles that the source's registry has not issued, so there is nothing to derive from.
  const foreign = { ...derive, ref: { handle: mintPluginRefHandle(), revision: mintPluginRefHandle() } };
  expect(await ask(source, foreign)).toMatchObject({ ok: false, code: 'invalid_document_ref' });
  // The request comes from the source, which still runs, but a receiver that has gone is enough to
  // refuse it.
  sessions.delete(receiver.session.sessionId);
  expect(await ask(source, derive)).toMatchObject({ ok: false, code: 'plugin_revoked' });
});

test('a document that is handed over is current for its receiver until the next edit, however each counts', async () => {
  const { open, ask, soon, state } = createWindow();
  const [source, receiver] = [open('source'), open('receiver')];
  const ref = mintDocumentRef(source.refs, '/p/a', 3).dto;
  // Returns a function instead of the path, so that the same child can be resolved again after an
  // edit.
  const derive = async () => {
    const request = { phase: 'document-derive', receiver: receiver.session, ref, mode: 'write', deadlineAt: soon() };
    const { ref: child } = (await ask(source, request)) as { ref?: unknown };
    return () => resolveDocumentRef(receiver.refs, child, () => state.revisions['receiver']);
  };
  state.revisions = { source: 3, receiver: 0 };
  // The ref was minted at the source's revision 3, which is current. The child is therefore tied
  // to the receiver's own count, 0, and resolves.
  const resolve = await derive();
  expect(resolve()).toBe('/p/a');
  // One edit moves both counts, 3 to 4 and 0 to 1, which makes the earlier child stale.
  state.revisions = { source: 4, receiver: 1 };
  expect(resolve).toThrow('document_revision_stale');
  // The source's ref still stands at 3 while the document is at 4. A child derived from it now is
  // stale from the start, so handing over does not renew an old ref.
  expect(await derive()).toThrow('document_revision_stale');
});

test('the host has a waiting provider started, unless the call has ended meanwhile', async () => {
  const { open, ask, soon, state, failures } = createWindow();
  const consumer = open('consumer');
  const activate = { phase: 'activate', service: 'notes', providerIds: ['notes'], deadlineAt: soon() };
  expect(await ask(consumer, activate)).toMatchObject({ ok: true });
  const ticket = crypto.randomUUID();
  // Not awaited, so that the release below arrives while the activation is waiting for the clock.
  const asked = ask(consumer, activate, ticket);
  await ask(consumer, { phase: 'release' }, ticket);
  expect(await asked).toMatchObject({ ok: false, code: 'service_call_cancelled' });
  // Only the first request got as far as starting `notes`. The cancelled one is answered with a
  // code and is not reported as a failure.
  expect([state.activated, failures]).toEqual([['notes'], []]);
  state.active = false;
  expect(await ask(consumer, activate)).toMatchObject({ code: 'plugin_revoked' });
});

test('providers start one after another, and the first that fails ends it', async () => {
  const clock = createTestClock();
  const started: [string, number][] = [];
  const deferred = {
    async activateSelected(id: string, _turn: unknown, deadlineAt: number) {
      started.push([id, deadlineAt]);
      if (id === 'b') throw new Error('broken');
    },
  };
  // The plugin's own activation ends 5 ms from now and the call's deadline is 10 ms away. The
  // earlier one is passed on, which is why `deadlineAt - 5` is expected below.
  const ui = { runtime: { active: true }, activationDeadlineAt: clock.now() + 5 } as PluginServiceUi;
  const providers = ['a', 'b', 'c'];
  const deadlineAt = clock.now() + 10;
  const lifecycle = { isDisposed: false };
  await expect(
    activatePluginHostServiceProviders(lifecycle, deferred, ui, providers, deadlineAt, () => {}, clock),
  ).rejects.toThrow('broken');
  // `c` is missing because `b` threw before its turn came.
  expect(started).toEqual([
    ['a', deadlineAt - 5],
    ['b', deadlineAt - 5],
  ]);
  // The clock now stands exactly at the deadline, which already counts as expired.
  await clock.advance(10);
  await expect(activateApplicationServiceProviders(deferred, ['a'], deadlineAt, () => {}, clock)).rejects.toThrow(
    'Application service activation expired',
  );
});

test('services are published only after the host has accepted them in time', async () => {
  const clock = createTestClock();
  // Passing undefined for `isCurrent` selects its default, so a test can change `ms` alone. With
  // `ms` 0 the deadline equals the present time and is too late.
  const commit = (commitServices: (() => Promise<boolean>) | undefined, isCurrent = () => true, ms = 10) => {
    const ui = { runtime: { active: true }, control: { commitServices } } as unknown as PluginServiceUi;
    return commitPluginWorkerServices(ui, isCurrent, clock.now() + ms, () => 'published', clock);
  };
  expect(await commit(async () => true)).toBe('published');
  await expect(commit(async () => false)).rejects.toThrow('plugin_service_commit_refused');
  await expect(commit(undefined)).rejects.toThrow('plugin_service_control_unavailable');
  await expect(commit(async () => true, undefined, 0)).rejects.toThrow('plugin_activation_timeout');
  // The check for currency passes the first time and fails the second. This shows that it is
  // repeated after the host has accepted, and that acceptance alone does not publish.
  let asked = 0;
  await expect(
    commit(
      async () => true,
      () => asked++ === 0,
    ),
  ).rejects.toThrow('invocation_generation_fenced');
  // The expectation is attached before the clock moves, so the rejection has a handler when the
  // timer fires. The host's promise never settles here, and only the deadline can end the wait.
  const late = expect(commit(() => new Promise(() => {}))).rejects.toThrow('plugin_activation_timeout');
  await clock.advance(10);
  await late;
  // Whatever the outcome was, the commit must have cancelled its timer.
  expect(clock.pendingTimers).toBe(0);
});

test('the host gets the events of the kinds that it asks for, and the present state with each newer demand', () => {
  // Takes both packets and failures, so an unexpected failure breaks the comparisons below.
  const sent: unknown[] = [];
  const listeners = new Map<string, (event: PluginEventEnvelope) => void>();
  const owned: (() => void)[] = [];
  let ask: (request: never) => void = () => {};
  // Only `scope.own` is offered. The collected callbacks stand for the end of the worker and are
  // run by hand.
  const worker = { scope: { own: (end: () => void) => owned.push(end) } } as unknown as PluginWorkerRecord;
  const binding = bindPluginHostSubscriptions({
    api: {
      onPluginSubscriptionSource(listener) {
        ask = listener as never;
        return () => void (ask = () => {});
      },
      pluginSubscriptionSourceEvent(packet) {
        expect(isPluginSubscriptionSourcePacket(packet)).toBe(true);
        const { kind, revision, seq, event } = packet;
        sent.push([kind, revision, seq, 'paths' in event ? event.paths.length : event.type]);
      },
    },
    current: ({ pluginId }) => (pluginId === 'notes' ? worker : undefined),
    subscribe(_pluginId, kind, callback) {
      listeners.set(kind, callback);
      return { dispose: () => void listeners.delete(kind) };
    },
    theme: () => 'dark',
    folders: () => ['/p'],
    reportFailure: (error) => sent.push(error),
  });
  const session = { sessionId: crypto.randomUUID(), generation: 'a'.repeat(32) };
  const want = (kind: string, revision: number, more: object = { pluginId: 'notes' }) =>
    ask({ ...session, kind, revision, ...more } as never);
  const event = (payload: unknown): PluginEventEnvelope => ({
    kind: 'fsChanged',
    partition: '',
    partitionEpoch: 1,
    seq: 1,
    payload,
    dropped: 0,
  });
  // The first demand subscribes and sends the present theme as number 1. The second keeps the
  // subscription, sends the theme again as number 2 and carries revision 2.
  want('theme', 1);
  want('theme', 2);
  // File changes have no present state, so nothing is sent until an event comes.
  want('fs', 1);
  // `current` knows no worker for `other`, so this demand neither subscribes nor sends.
  want('fs', 1, { pluginId: 'other', sessionId: crypto.randomUUID() });
  // One path more than the limit, so that the packet has to be cut to exactly
  // `MAX_FS_CHANGED_PATHS`.
  listeners.get('fsChanged')!(event({ path: '/p', paths: Array(MAX_FS_CHANGED_PATHS + 1).fill('/p/a'), bulk: false }));
  expect(sent.splice(0)).toEqual([
    ['theme', 1, 1, 'theme-changed'],
    ['theme', 2, 2, 'theme-changed'],
    ['fs', 1, 1, MAX_FS_CHANGED_PATHS],
  ]);
  // Revision 0 ends the subscription to file changes and leaves the theme alone.
  want('fs', 0);
  expect([...listeners.keys()]).toEqual(['theme']);
  // The worker's end closes the theme too. Ending `fs` a second time and disposing the empty
  // binding must do no harm.
  owned.forEach((end) => end());
  binding.dispose();
  expect([listeners.size, sent]).toEqual([0, []]);
});
