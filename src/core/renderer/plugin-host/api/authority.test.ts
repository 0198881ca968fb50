/*
 * Pins down what a plugin may do through its refs, its gestures and leases, and the scopes that
 * own an invocation's effects. Apart from the tests of pure functions or of the work deadline, a
 * test builds its world with `generation`: one registry that the action contexts and the scopes
 * share, and one hand-driven clock. Time moves only when a test advances that clock, so expiry and
 * timeouts are checked at an exact millisecond. Refusals are matched by code or sentence, and
 * broken closers are counted in a shared list of leaks.
 */
import { describe, expect, test, vi } from 'vitest';
import { ACTION_CONTEXT_TTL_MS, PLUGIN_DIALOG_WAIT_TIMEOUT_MS } from '#contracts/plugin-api/contracts/action-slots.ts';
import { PLUGIN_REF_POLICY } from '#contracts/plugin-api/contracts/ref-policy.ts';
import { mintPluginRefHandle, type PluginRefKind } from '#contracts/plugin-api/contracts/refs.ts';
import { createTestClock } from '#core/shared/lifecycle/testing/clock.ts';
import { PluginActionContexts } from './action-contexts.ts';
import { isGestureEvent } from './gesture-events.ts';
import { PluginInvocationScopes } from './invocation-scopes.ts';
import { InvocationWorkDeadline } from '#core/shared/plugin-api/activation/invocation-work-deadline.ts';
import { createPluginRefApplicationBudget } from './ref-budget.ts';
import { PluginRefRegistry, type PluginRefSpec } from './ref-registry.ts';
import { RELEASE_TIMEOUT_MS } from './release-sequence.ts';

/**
 * Typed `never`, so it fits wherever a callback is wanted: as a closer, as the release of an
 * effect, or as a publisher that must not be reached.
 */
const fail = (): never => {
  throw new Error('broken');
};

/**
 * One plugin generation. Passing a budget in lets two generations compete for the same application
 * ceiling, while each keeps its own registry and clock.
 */
function generation(budget = createPluginRefApplicationBudget()) {
  const clock = createTestClock();
  const leaks: unknown[] = [];
  const refs = new PluginRefRegistry('notes', budget, (error) => leaks.push(error));
  const actions = new PluginActionContexts(refs, clock);
  // Scopes and registry report into the same `leaks`, and closing a scope also closes the refs
  // minted under its name.
  const scopes = new PluginInvocationScopes({ generation: 1, refs, clock, onLeak: (text) => leaks.push(text) });
  // `spec` is spread last, so a test can replace the null payload or add a scope, a retention or a
  // closer. Only the dto comes back, which is the part that `resolve` takes.
  const mint = (kind: PluginRefKind, spec: Partial<PluginRefSpec> = {}) =>
    refs.mint(kind, (handle, revision) => ({ dto: { handle, revision }, payload: null, ...spec })).dto;
  return { clock, leaks, budget, refs, actions, scopes, mint };
}

describe('refs', () => {
  test('every bad ref gets the kind’s one refusal', () => {
    const { refs, mint, budget } = generation();
    const [own, closed] = [mint('TabRef'), mint('TabRef')];
    refs.close('TabRef', closed);
    // Shares the budget but not the registry: a ref that is live elsewhere must fail just like a
    // closed one.
    const foreign = generation(budget).mint('TabRef');
    // A live handle with another ref's revision, a dto with one key too many, and the bare handle
    // string: a ref has to match in full.
    const edited = [{ ...own, revision: closed.revision }, { ...own, more: 1 }, own.handle];
    for (const bad of [closed, foreign, mint('RootRef'), 7, null, ...edited]) {
      expect(() => refs.resolve('TabRef', bad)).toThrow(/^invalid_tab_ref: /);
    }
    // A copy with equal fields resolves, and the record answers with the original dto, so refs are
    // compared by content and not by object identity.
    expect(refs.resolve('TabRef', { ...own }).dto).toBe(own);
  });

  test('reservations count against both ceilings, and the end gives back every unit once', () => {
    const { parent, application } = PLUGIN_REF_POLICY.StorageTxRef.capacity;
    const budget = createPluginRefApplicationBudget();
    const { refs, mint } = generation(budget);
    mint('StorageTxRef');
    // One minted ref plus `parent - 1` reserved places fill the registry's own ceiling, so the
    // next mint fails although only one ref has been published.
    const open = refs.reserve('StorageTxRef', parent - 1);
    expect(() => mint('StorageTxRef')).toThrow('ref_capacity_exhausted');
    // Fills the rest of the application ceiling by hand: 1 + (parent - 1) + (application - parent)
    // = application. The fresh generation below holds nothing itself, so its refusal can only come
    // from the shared budget.
    budget.take('StorageTxRef', application! - parent);
    expect(() => generation(budget).mint('StorageTxRef')).toThrow('ref_capacity_exhausted');
    refs.dispose();
    // The closed registry must refuse before it calls the publisher; otherwise the error would be
    // "broken".
    expect(() => open.publish(fail)).toThrow('the notes ref registry is closed');
    // Disposal has already given the reserved places back. If cancelling gave them back again, the
    // live count below would fall under `application - parent`.
    open.cancel();
    expect(budget.live('StorageTxRef')).toBe(application! - parent);
  });

  test('a scope closes its own refs whatever their closers throw; a retained or released one is spared', () => {
    const { refs, mint, leaks, budget } = generation();
    const closed: string[] = [];
    const inView = (name: string) =>
      mint('ResourceRef', { scope: 'v', retention: 'view', onClose: () => closed.push(name) });
    const first = mint('ResourceRef', { scope: 'v', retention: 'view', onClose: fail });
    // Hangs on the ref whose own closer throws, to show that the failure does not keep dependents
    // from being told.
    refs.attachDependent('ResourceRef', first.handle, () => closed.push('dependent'));
    inView('second');
    expect(refs.retain('ResourceRef', inView('retained'))).toBe(true);
    refs.release('ResourceRef', inView('released'));
    // Same scope name, different retention. Such a ref can neither be retained nor moved to a
    // longer-lived scope, and closing the "view" scope passes it by.
    const inDocument = mint('ResourceRef', { scope: 'v', retention: 'document' });
    expect(() => refs.retain('ResourceRef', inDocument)).toThrow('resource_not_retainable');
    expect(() => refs.rescope('ResourceRef', inDocument.handle, 'v', 'plugin')).toThrow('cannot be held longer');
    // Of five refs the scope closes two, "first" and "second". The throwing closer costs one leak
    // and stops nothing, "retained" and "released" never reach the list of closers, and two units
    // stay live.
    expect(refs.closeRetentionScope('view', 'v')).toBe(2);
    expect([closed, leaks.length, budget.live('ResourceRef')]).toEqual([['dependent', 'second'], 1, 2]);
  });
});

describe('gestures', () => {
  test('a dispatch spends only its own gesture, and none takes that of an earlier click', async () => {
    const { actions } = generation();
    actions.beginGesture(['picker']);
    // One microtask turn is enough for the click to be out of reach of `bind`, so a dispatch that
    // comes later cannot claim it.
    await Promise.resolve();
    expect(actions.bind('scroll')).toBe(false);
    actions.beginGesture(['clipboard']);
    actions.bind('command');
    // "scroll" has no gesture bound, hence `consent_required`. "command" has one, but it carries
    // only a clipboard slot, hence `action_context_consumed`; it does not fall back on the picker
    // of the earlier click. The unbound call likewise cannot reach the clipboard of "command".
    expect(() => actions.consume('picker', { invocation: 'scroll' })).toThrow('consent_required');
    expect(() => actions.consume('picker', { invocation: 'command' })).toThrow('action_context_consumed');
    expect(() => actions.consume('clipboard')).toThrow('action_context_consumed');
    actions.consume('picker');
    actions.consume('clipboard', { invocation: 'command' });
    expect(actions.acting()).toBe(false);
  });

  test('expired clicks and the oldest bound gesture make room for a new action', async () => {
    const { actions, clock } = generation();
    for (let click = 0; click < 8; click += 1) actions.beginGesture([]);
    await clock.advance(ACTION_CONTEXT_TTL_MS);
    // Nine invocations, one per character, each with its own gesture. The ninth pushes out the one
    // bound to "1", while "2" can still pay.
    for (const invocation of '123456789') {
      actions.beginGesture(['picker']);
      actions.bind(invocation);
    }
    expect(() => actions.consume('picker', { invocation: '1' })).toThrow('consent_required');
    actions.consume('picker', { invocation: '2' });
    // Advancing by exactly the lifetime suffices, because a gesture counts as expired once
    // `expiresAt <= now`.
    await clock.advance(ACTION_CONTEXT_TTL_MS);
    expect(() => actions.consume('picker', { invocation: '9' })).toThrow('this gesture expired');
  });

  test.each([
    ['lend nothing', []],
    ['the plugin makes nothing of', undefined],
  ])('clicks that %s leave room for a command that asks, and for one that runs', (_name, slots) => {
    const { actions } = generation();
    actions.beginGesture(['picker']);
    actions.bind('running');
    // Twelve clicks are more than the nine gestures that cost the oldest its place in the test
    // above. As these lend nothing, the one bound to "running" has to survive them.
    for (let click = 0; click < 12; click += 1) actions.beginGesture(slots);
    actions.consume('picker', { invocation: 'running' });
    actions.beginGesture(['dialog']);
    actions.bind('command');
    actions.consume('dialog', { invocation: 'command' });
  });

  test('a dispatch hears once that the person is asked, by however many questions, and once that none is left', async () => {
    const { actions, clock } = generation();
    const heard: unknown[] = [];
    actions.observeDialogWaits((...wait) => heard.push(wait));
    const [file, forgotten] = [Promise.withResolvers<string>(), new Promise(() => {})];
    const picked = actions.whileHostAsks('command', () => file.promise);
    // This question never settles, so it is not awaited. It overlaps the first one, which is why
    // answering the file question does not yet report the end of the wait.
    void actions.whileHostAsks('command', () => forgotten);
    file.resolve('file');
    expect(await picked).toBe('file');
    expect(heard).toEqual([['command', true]]);
    // The timeout ends the forgotten question in the person's stead. Only then is `false` heard,
    // and no timer may stay behind.
    await clock.advance(PLUGIN_DIALOG_WAIT_TIMEOUT_MS);
    expect([heard, clock.pendingTimers]).toEqual([
      [
        ['command', true],
        ['command', false],
      ],
      0,
    ]);
  });

  test('a held slot is its holder’s alone until it is given back', () => {
    const { actions } = generation();
    actions.beginGesture(['picker']);
    // The hold moves the slot from `open` to `held`. The gesture has no other slot, so the held
    // one is what keeps it from being closed as empty, and `release` can put the slot back.
    const hold = actions.hold('picker')!;
    expect(actions.hold('picker')).toBeNull();
    hold.release();
    expect(() => hold.spend()).toThrow('this hold is settled');
    actions.consume('picker');
  });

  test.each([
    ['answered', 'command', true],
    ['declined', 'command', false],
    ['answered', undefined, false],
  ] as const)('a dialog that is %s in %s continues the action: %s', (end, invocation, continues) => {
    const { actions, clock } = generation();
    actions.beginGesture(['dialog']);
    if (invocation) actions.bind(invocation);
    // A dialog has to be paid for first: without a spent "dialog" slot there is nothing to
    // continue.
    expect(() => actions.beginDialogContinuation(invocation)).toThrow('consent_required');
    actions.consume('dialog', { invocation });
    const finish = actions.beginDialogContinuation(invocation);
    if (end === 'answered') finish(true, { type: 'boolean' });
    else actions.cancelDialogContinuation(invocation);
    // The click lent only a dialog, so a clipboard slot can come from nowhere but the
    // continuation. That needs both an answer and an invocation to bind it to; an answer outside
    // of one leaves nothing.
    expect(actions.hold('clipboard', { invocation }) !== null).toBe(continues);
    expect([actions.hasOpenDialog, clock.pendingTimers]).toEqual([false, 0]);
  });

  test('a lease pays for its own target so many times, a start launch once, and neither for a deletion', () => {
    const { actions, clock } = generation();
    const task = { handle: mintPluginRefHandle(), aclRevision: mintPluginRefHandle() };
    // Returns a thunk, so that the same call can be checked for its result or for its refusal.
    const launch = (target: string) => () => actions.authorizeTerminalLaunchLease(task, target);
    expect(launch('tool')()).toBe(false);
    const pinned = { catalogGeneration: '1', profileId: 'p', consentGeneration: 0, expiresAt: clock.now() + 1 };
    actions.attachAutomationLease({
      ...pinned,
      taskHandle: task.handle,
      target: 'tool',
      effect: 'terminal-launch',
      maxCalls: 1,
    });
    // While a start launch is attached it is consulted before the lease. A wrong target is refused
    // without using it up, the right one removes it, and the repeated "start" then meets the
    // lease, whose target is "tool".
    actions.attachStartLaunch(task.handle, 'start', clock.now() + 1);
    expect(launch('tool')).toThrow('agent_start_target_mismatch');
    expect(launch('start')()).toBe(true);
    expect(launch('start')).toThrow('this lease is for another target');
    const command = (type: string) => () => actions.authorizeTaskCommand(task, { type, expectedRevision: 0 });
    // Both refusals happen before the call is counted, so the lease with `maxCalls: 1` can still
    // pay for the launch below.
    expect(command('delete')).toThrow('delete is never automated');
    expect(command('cancel')).toThrow('this lease is for another effect');
    expect(launch('tool')()).toBe(true);
    // The used-up lease stays attached to its task, so the answer is a refusal and not `false`,
    // which would send the caller to a slot of the person's gesture.
    expect(launch('tool')).toThrow('invalid_agent_automation_lease_ref');
  });

  // Plain typing is no action, but the same key with a modifier such as Meta is. Enter counts
  // once: neither its auto-repeat nor Enter with Alt does.
  test.each([
    ['click', undefined, true],
    ['scroll', undefined, false],
    ['keydown', { key: 'a' }, false],
    ['keydown', { key: 'a', metaKey: true }, true],
    ['keydown', { key: 'Enter' }, true],
    ['keydown', { key: 'Enter', repeat: true }, false],
    ['keydown', { key: 'Enter', altKey: true }, false],
  ])('%s %j is an action: %s', (event, data, expected) => expect(isGestureEvent(event, data)).toBe(expected));

  test('a dialog stops the work time, but not for ever', async () => {
    const clock = createTestClock();
    const expire = vi.fn<() => void>();
    const deadline = new InvocationWorkDeadline(100, expire, clock);
    await clock.advance(40);
    // Two waits overlap and the clock stays stopped until both have ended. Of 100 ms, 40 were used
    // before them, so 60 remain after 5000 ms of dialog.
    const [first, second] = [deadline.waitForDialog(), deadline.waitForDialog()];
    first();
    await clock.advance(5000);
    second();
    expect(deadline.remainingMs()).toBe(60);
    // This wait is never ended, so the ceiling on waiting must make the deadline expire, and only
    // once.
    deadline.waitForDialog();
    await clock.advance(PLUGIN_DIALOG_WAIT_TIMEOUT_MS);
    expect(expire).toHaveBeenCalledOnce();
  });
});

describe('invocation scopes', () => {
  test('effects end newest first and operations last, one at a time, whatever they do', async () => {
    const { scopes, clock, leaks, mint, refs } = generation();
    const order: string[] = [];
    scopes.open('call');
    mint('TransferSourceRef', { scope: 'call' });
    scopes.own('call', 'operation', () => order.push('operation'));
    scopes.own('call', 'handle', () => order.push('handle'));
    scopes.own('call', 'handle', fail);
    // The executor runs at once, so "hangs" is noted when the release starts, although its promise
    // never settles.
    scopes.own('call', 'subscription', () => new Promise(() => order.push('hangs')));
    const closed = scopes.close('call');
    // One millisecond before the timeout the hanging release still blocks the others. The last
    // millisecond lets the queue go on to the failing handle, the good handle and the operation;
    // the hanging and the failing one make up the "2 threw".
    await clock.advance(RELEASE_TIMEOUT_MS - 1);
    expect(order).toEqual(['hangs']);
    await Promise.all([clock.advance(1), closed]);
    expect([order, refs.count('TransferSourceRef')]).toEqual([['hangs', 'handle', 'operation'], 0]);
    expect(leaks).toEqual(['invocation call: invocation_scope_cleanup_failed (4 of 4 released, 2 threw)']);
  });

  test('a detached child outlives its call, within its limits', async () => {
    const { scopes, clock } = generation();
    const detach = (parent: string | undefined, child: string) => () =>
      scopes.detach(parent, child, { detachable: true });
    scopes.open('call');
    scopes.open('ready', { entrypoint: 'lifecycle' });
    expect(detach(undefined, 'a')).toThrow('invocation_detach_not_available');
    expect(detach('ready', 'a')).toThrow('invocation_detach_not_available');
    expect(detach('call', 'ready')).toThrow('invocation_effect_already_owned');
    // Eight children, "a" to "h", fill the limit, so "i" is turned away until one of them is
    // closed.
    const [{ deadlineAt }] = ['a', ...'bcdefgh'.split('')].map((child) => detach('call', child)()) as [
      { deadlineAt: number; id: string },
    ];
    expect(detach('call', 'i')).toThrow('invocation_detach_capacity_exceeded');
    // "call" is not a detached child, so this leaves it open: it can still detach "i" once closing
    // "h" has made room.
    await scopes.closeDetached('call');
    await scopes.closeDetached('h');
    detach('call', 'i')();
    await scopes.close('call');
    // The child is still callable after its parent closed, but only for a call that declares
    // itself detachable, and until its own deadline.
    scopes.assertCallable('a', { detachable: true });
    expect(() => scopes.assertCallable('a', {})).toThrow('invocation_detach_not_declared');
    for (const id of ['a', 'ready'])
      expect(() => scopes.assertInteractionWait(id)).toThrow('interaction_wait_not_available');
    await clock.advance(deadlineAt - clock.now());
    expect(() => scopes.assertCallable('a', { detachable: true })).toThrow('invocation_proxy_foreign');
  });

  test('an adopted effect ends with the generation, and a late one at once', async () => {
    const { scopes } = generation();
    const released: string[] = [];
    // The second adoption under the same kind and key takes the place of the first, whose release
    // is not run: only "kept" shows up at the end.
    for (const name of ['replaced', 'kept']) scopes.adopt('subscription', 'watch', () => released.push(name));
    scopes.open('call');
    // The claim works once per call: the first taker gets `true`, a second one `false`.
    const claim = scopes.terminalWorkClaim('call')!;
    expect([claim(), claim()]).toEqual([true, false]);
    await scopes.dispose();
    // Nothing is left to end this effect later, so it must be released right away. One microtask
    // turn is allowed for that.
    scopes.adopt('handle', 'late', () => released.push('late'));
    await Promise.resolve();
    expect(released).toEqual(['kept', 'late']);
  });
});
