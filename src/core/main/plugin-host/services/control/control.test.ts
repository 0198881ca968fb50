/*
 * Runs the control composition against a simulated window. Requests are checked against the
 * contract and recorded, then answered from a table of replies by phase, except for releases.
 * Sessions of several plugins can be opened on the same page, each with its own signals for the
 * end of the plugin and of the session. The tests drive deadlines with a test clock, and read the
 * recorded phases and `held` to see what was asked and that nothing is left over.
 */
import { expect, test, vi } from 'vitest';
import { mintPluginRefHandle } from '#contracts/plugin-api/contracts/refs.ts';
import {
  isPluginServiceControlRequest,
  type PluginServiceControlRequest,
} from '#contracts/plugin-api/services/control-requests.ts';
import { isPluginServiceControlResponse } from '#contracts/plugin-api/services/control.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { createTestClock } from '#core/shared/lifecycle/testing/clock.ts';
import { type DeriveChildRequest, ServiceRefChildSet } from '#core/shared/plugin-api/services/holdings/children.ts';
import type { PluginServiceOwner } from '../plugin-services/contract.ts';
import { createPluginServiceControlComposition } from './composition.ts';

/**
 * A record is laid over a plain positive answer, and a phase without an entry gets that plain
 * answer. `nothing` leaves the ask waiting, as the tests of deadlines and cancelling need.
 */
type Reply = Readonly<Record<string, unknown>> | 'nothing';
const isGoing = (): void => undefined;
const ref = () => ({ handle: mintPluginRefHandle(), revision: mintPluginRefHandle() });

function createWindow() {
  const clock = createTestClock();
  const page = { destroyed: false } as Page;
  const requests: PluginServiceControlRequest[] = [];
  const replies: Partial<Record<string, Reply>> = { 'document-derive': { ref: ref() } };
  const controls = createPluginServiceControlComposition({
    clock,
    send(_page, request) {
      expect(isPluginServiceControlRequest(request)).toBe(true);
      requests.push(request);
      if (request.phase !== 'release') reply(request);
    },
  });
  // `from` lets a test answer as another window, and `given` replaces the reply from the table for
  // one answer.
  function reply(request: PluginServiceControlRequest, given = replies[request.phase], from = page): void {
    if (given === 'nothing') return;
    const { ticket, pluginId, sessionId, generation, phase } = request;
    // The given members come last, so a reply can turn `ok` to false.
    const answer = { ticket, pluginId, sessionId, generation, phase, ok: true, ...given };
    // The answer comes in a microtask, after `send` has returned, as a real window couldn't answer
    // within the call. A reply that the contract doesn't allow throws instead of being ignored.
    if (isPluginServiceControlResponse(answer)) queueMicrotask(() => controls.answer(from, answer));
    else throw new Error(`the window may not answer ${JSON.stringify(answer)}`);
  }
  const open = (pluginId: string) => {
    // Two separate ends: `ending` is the plugin's own signal, `lifetime` that of the session,
    // which also takes it out of the composition.
    const [ending, lifetime] = [new AbortController(), new AbortController()];
    const identity = {
      installationId: `${pluginId}-1`,
      ownerId: 'window',
      generation: crypto.randomUUID().replaceAll('-', ''),
    };
    const owner: PluginServiceOwner = {
      ...identity,
      pluginId,
      kind: 'plugin',
      principal: pluginId,
      projectBinding: 'project',
      signal: ending.signal,
      assertCurrent: isGoing,
    };
    const session = controls.createSession({ owner, page, sessionId: crypto.randomUUID(), lifetime });
    return { session, owner, lifetime, end: () => ending.abort(new Error('ended')) };
  };
  return {
    clock,
    page,
    requests,
    get phases() {
      return requests.map(({ phase }) => phase);
    },
    replies,
    controls,
    reply,
    open,
    deadline: () => clock.now() + 1000,
  };
}

test('a gesture is held for one exact call and pays once, while the first payment still waits', async () => {
  const window = createWindow();
  const { session, owner } = window.open('consumer');
  window.replies['hold'] = { held: true, expiresAt: window.clock.now() + 100 };
  // Equal in content but two objects: a gesture belongs to the very object it was prepared with,
  // so `other` has none.
  const [actor, other] = [{ ...owner }, { ...owner }];
  const lease = await session.prepare(actor, window.deadline());
  await expect(session.prepare(actor, window.deadline())).rejects.toMatchObject({ code: 'service_scope_refused' });
  expect(() => session.assertGesture(other)).toThrow('action_context_required');
  // Not awaited: the lease is marked as spent before the window answers, so the second payment has
  // to fail while this one still waits.
  const spending = session.spend(actor, window.deadline());
  await expect(session.spend(actor, window.deadline())).rejects.toMatchObject({ code: 'action_context_consumed' });
  await spending;
  lease.close();
  // One `hold` and one `spend` show that the refused second preparation and second payment never
  // reached the window.
  expect([window.phases, session.held]).toEqual([['hold', 'spend', 'release'], 0]);

  await session.prepare(other, window.deadline());
  // The clock has stood still since the reply was set, so this lands exactly on `expiresAt`, which
  // already counts as expired.
  await window.clock.advance(100);
  expect(() => session.assertGesture(other)).toThrow('action_context_expired');
  // The preparation succeeds without a gesture; only the spending fails.
  window.replies['hold'] = { held: false };
  const third = { ...owner };
  await session.prepare(third, window.deadline());
  await expect(session.spend(third, window.deadline())).rejects.toMatchObject({ code: 'action_context_required' });
  expect(await session.prepare({ ...owner }, window.deadline(), false)).toBeDefined();
});

test('an ask ends with its deadline, its caller, its session or the answer of the window that was asked', async () => {
  const window = createWindow();
  const { session, owner, lifetime, end } = window.open('consumer');
  window.replies['activate'] = 'nothing';
  const call = new AbortController();
  const ensure = (signal = owner.signal) => session.ensure({ ...owner, signal }, 'notes', window.deadline(), ['notes']);
  // Both rejections are caught at once and turned into values, so that neither is left unhandled
  // while the other is awaited. The first has the owner's signal and lives on when `call` aborts.
  const [late, cancelled] = [ensure(), ensure(call.signal)].map((asked) => asked.catch((error: unknown) => error));
  call.abort();
  expect(await cancelled).toMatchObject({ code: 'service_call_cancelled' });
  // Exactly the length of the deadline, which is 1000 after the clock's time at the ask.
  await window.clock.advance(1000);
  expect(await late).toMatchObject({ code: 'service_call_timeout' });

  window.replies['activate'] = { ok: false, code: 'plugin_activation_timeout' };
  await expect(ensure()).rejects.toMatchObject({ code: 'plugin_activation_timeout' });
  window.replies['activate'] = 'nothing';
  const foreign = ensure().catch((error: unknown) => error);
  end();
  expect(await foreign).toMatchObject({ code: 'service_call_cancelled' });
  lifetime.abort(new Error('closed'));
  // The plugin has ended by now as well; the session's own reason still comes through, because the
  // lifetime is checked first.
  await expect(ensure()).rejects.toThrow('closed');
  // No timer may be left behind, whichever way an ask ended.
  expect([session.held, window.clock.pendingTimers]).toEqual([0, 0]);
});

test('only the window that was asked can answer', async () => {
  const window = createWindow();
  const { session, owner } = window.open('consumer');
  window.replies['activate'] = 'nothing';
  let isSettled = false;
  const asked = session.ensure(owner, 'notes', window.deadline(), ['notes']).then(() => (isSettled = true));
  // The request is already there without waiting, since `ensure` runs through to `send` before it
  // first yields.
  const [request] = window.requests;
  // A window with the same contents but another object: pages are compared by identity.
  window.reply(request!, {}, { destroyed: false } as Page);
  // Comes from the right window with a well-formed generation that isn't the session's, so only
  // the comparison of identities can turn it away.
  window.reply({ ...request!, generation: 'f'.repeat(32) }, {});
  // Gives the two wrong answers time to arrive while staying far below the deadline of 1000.
  await window.clock.advance(1);
  expect(isSettled).toBe(false);
  window.reply(request!, {});
  await asked;
});

test('a provider gets its scope for its own requests, and gives it back however the request ends', async () => {
  const window = createWindow();
  const { session, owner } = window.open('provider');
  const request = (requestId: string) =>
    ({ type: 'invoke-service', requestId, deadlineAt: window.deadline() }) as const;
  const id = `main-service:${owner.generation}:1`;
  const [ended, aborted] = [new AbortController(), new AbortController()];
  // Refused before anything is sent, so this request leaves no trace in the phases checked at the
  // end.
  await expect(session.prepareDispatch(request('main-service:other:1'), ended.signal)).rejects.toMatchObject({
    code: 'service_scope_refused',
  });
  const proof = { ticket: ref().handle, invocationId: id };
  const lease = await session.prepareDispatch(request(id), ended.signal, 'open-location', proof);
  await lease.close();
  // A second closing finds the scope gone and sends nothing.
  await lease.close();
  const second = await session.prepareDispatch(request(id), aborted.signal);
  aborted.abort();
  await second.close();
  // The first request is closed in the regular way. The second was aborted, so its `scope-close`
  // is left out and only the release follows.
  expect(window.phases).toEqual(['scope-open', 'scope-close', 'release', 'scope-open', 'release']);
  expect(session.held).toBe(0);
});

test('a document reaches another plugin of the window as a child, which ends with either of them', async () => {
  const window = createWindow();
  const [source, receiver] = [window.open('source'), window.open('receiver')];
  // Answers a plain string, so that a reference which went to the native port can be told from a
  // derived document.
  const native = { deriveChild: async () => 'native', closeChild: async () => 'native' };
  const port = window.controls.refs(window.page, native);
  const original = ref();
  const give = (more: Partial<DeriveChildRequest> = {}) => {
    window.replies['document-derive'] ??= { ref: ref() };
    const parties = { source: 'source', receiver: 'receiver', ref: original } as const;
    return port.deriveChild({ ...parties, kind: 'DocumentRef', mode: 'read', lifetime: 'call', ...more });
  };
  const child = (await give()) as typeof original;
  // The reply is still the one from before, so the window offers the same child twice.
  await expect(give()).rejects.toThrow('The document child was replayed');
  const named = { receiver: 'receiver', kind: 'DocumentRef', ref: child } as const;
  await Promise.all([port.closeChild(named), port.closeChild(named)]);
  const closes = () => window.phases.filter((phase) => phase === 'document-close').length;
  expect([closes(), source.session.held]).toEqual([2, 0]);

  window.replies['document-derive'] = { ref: ref() };
  const releaseSlot = vi.fn();
  const held = new ServiceRefChildSet(port);
  held.add({ ...named, ref: (await give()) as typeof original, lifetime: 'receiver-scope', releaseSlot });
  // The latest adoption is the one wanted, as the child closed above had been adopted too. Its
  // ticket is what the window names when it closes the document.
  const { ticket } = window.requests.findLast(({ phase }) => phase === 'document-adopt')!;
  const { pluginId, generation } = source.owner;
  const { sessionId } = source.session.documents;
  window.controls.documentClosed(window.page, { ticket, pluginId, sessionId, generation });
  // The count covers the whole test and stays at 2: a closing that the window reports itself isn't
  // asked of it again. The holder's slot is given back once.
  expect([closes(), source.session.held, held.size, releaseSlot.mock.calls.length]).toEqual([2, 0, 0, 1]);

  // The window hands back the original in place of a new child, which must be refused.
  window.replies['document-derive'] = { ref: original };
  await expect(give()).rejects.toThrow('did not derive');
  await expect(give({ receiver: 'elsewhere' })).rejects.toThrow('outside this window/project');
  // Only documents go through the window; another kind of reference is passed to the native port.
  expect(await give({ kind: 'RootRef' })).toBe('native');

  window.replies['document-derive'] = { ref: ref() };
  await give();
  // This time the receiver ends, not the source, and the source's session must still let go of the
  // child and have the window close it, which brings the count to 3.
  receiver.end();
  await window.clock.advance(1);
  expect([closes(), source.session.held]).toEqual([3, 0]);
});
