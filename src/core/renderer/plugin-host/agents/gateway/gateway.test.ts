/*
 * Exercises the binding of attempts and the port for routes against a real AgentTaskIngress, while
 * small fakes stand in for the host and write down every call they get. Tests admit an attempt for
 * the plugin `crew`, bind it or open a route on it, then end the attempt, the plugin's principal
 * or the clock's time under it. They check both what the caller is told and the exact calls that
 * reached the host. Clock and ingress are shared by the helpers and made anew before each test.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { GatewayRouteView } from '#contracts/shared/channels/agents/gateway.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import { createTestClock, type TestClock } from '#core/shared/lifecycle/testing.ts';
import { AgentTaskIngress } from '../tasks/ingress.ts';
import { attemptRequest, testConsumer } from '../tasks/testing.ts';
import { AgentGatewayAttemptBinding } from './attempt-binding.ts';
import { agentGatewayRoutePort } from './routes.ts';

/**
 * The table rows below name these two inside callbacks, which run only after `beforeEach` has set
 * them.
 */
let clock: TestClock;
let ingress: AgentTaskIngress;
beforeEach(() => {
  clock = createTestClock(1000);
  ingress = new AgentTaskIngress(null, clock);
  ingress.registerConsumer(testConsumer('crew'));
});

/**
 * Answers only the handle, which the binding and the routes call the admission; `one` is the
 * attempt's own token.
 */
const admit = (task = 'task') => ingress.admitAttempt('crew', attemptRequest(task, 'one')).admission.handle;

/**
 * A function as `answer` runs in the middle of the host's bind, so a test can change the ingress
 * between the two looks that the binding takes at it.
 */
function binding(answer: boolean | Error | (() => boolean)) {
  const calls: unknown[] = [];
  const port = {
    async bind(...attempt: unknown[]) {
      calls.push(attempt);
      if (answer instanceof Error) throw answer;
      return typeof answer === 'function' ? answer() : answer;
    },
    // `void` drops the new length that `push` answers, so the promise resolves to nothing, as the
    // port demands.
    revoke: async (admission: string) => void calls.push(`revoke ${admission}`),
  };
  return { calls, fence: new AgentGatewayAttemptBinding(port, ingress, 'crew') };
}

test('the plugin hears of an attempt once the gateway has it, and the gateway of its end', async () => {
  const { calls, fence } = binding(true);
  const dto = { admission: admit() };
  expect(await fence.bind(dto, () => false)).toBe(dto);
  // An admission that was not bound is ignored, so the host gets no revoke for it.
  fence.revoked('another');
  // The deadline is the clock's start of 1,000 plus 86,400,000 ms, which is one day.
  expect(calls).toEqual([[dto.admission, 'task', 'one', 0, 86_401_000]]);
  fence.revoked(dto.admission);
  // `revoked` has already taken the admission out of the bound set, so `dispose` finds nothing and
  // the host hears of the end once.
  fence.dispose();
  expect(calls.slice(1)).toEqual([`revoke ${dto.admission}`]);
  await expect(fence.bind({ admission: 'none' }, () => false)).rejects.toThrow('agent_attempt_unknown');
});

// In the last row the host does agree, but the attempt has ended meanwhile, so the ingress no
// longer answers the same object and the binding refuses.
test.each<[string, boolean | Error | (() => boolean), boolean]>([
  ['refuses', false, false],
  ['fails', new Error('lost'), false],
  ['binds while the plugin stops', true, true],
  ['binds an attempt that has ended', () => (ingress.attempts.revokeWhere(() => true, 'x'), true), false],
])('an attempt is over when the host %s', async (_when, answer, isDisposed) => {
  const { calls, fence } = binding(answer);
  const admission = admit();
  await expect(fence.bind({ admission }, () => isDisposed)).rejects.toThrow('gateway_attempt_refused');
  expect([ingress.attempt('crew', admission), fence.has(admission)]).toEqual([null, false]);
  // The revoke goes out after a refusal or an error too, not only after a bind that came too late.
  expect(calls.at(-1)).toBe(`revoke ${admission}`);
});

function routes() {
  const calls: string[] = [];
  const view = { routeId: 'r', state: 'open', reason: null, revision: 1, calls: 0, preview: null } as const;
  // Tests change these two members after the port was made; the port reads the principal anew at
  // each check.
  const state = { principal: 'first' as PluginPrincipal | null, view: view as GatewayRouteView | Error };
  const api = {
    agentGatewayRouteOpen: async (principal: PluginPrincipal) => {
      calls.push(`open ${principal}`);
      return { routeId: 'r', tools: ['ide.references'] };
    },
    async agentGatewayRouteNext() {
      if (state.view instanceof Error) throw state.view;
      return state.view;
    },
    // `push` answers the new length, which is at least 1, so this close answers true.
    agentGatewayRouteClose: async (principal: PluginPrincipal) => calls.push(`close ${principal}`) > 0,
  };
  return { calls, state, view, port: agentGatewayRoutePort(api, ingress, () => state.principal, clock) };
}

// The host sees three opens but two closes: the first route ends by a closed view, which is only
// forgotten, the second is closed because `next` failed, and the third by the caller.
test('a route is followed until it closes', async () => {
  const { calls, state, view, port } = routes();
  await expect(port.open('task')).rejects.toThrow('route_attempt_unknown');
  admit();
  expect(await port.open('task')).toEqual({ routeId: 'r', tools: ['ide.references'] });
  expect(await port.next('r', 0, 10)).toBe(view);
  state.view = { ...view, state: 'closed' };
  expect(await port.next('r', 1, 10)).toBe(state.view);
  // The closed view has removed the route, so neither call gets as far as the host.
  expect([await port.next('r', 1, 10), await port.close('r')]).toEqual([null, false]);
  await port.open('task');
  state.view = new Error('lost');
  await expect(port.next('r', 1, 10)).rejects.toThrow('lost');
  await port.open('task');
  expect(await port.close('r')).toBe(true);
  expect(calls).toEqual(['open first', 'open first', 'close first', 'open first', 'close first']);
});

// The second row moves the clock from 1,000 to 86,401,000, exactly the deadline; a route is
// current only while the clock is below it.
test.each<[string, (state: { principal: PluginPrincipal | null }) => unknown]>([
  ['its attempt is over', () => ingress.attempts.revokeWhere(() => true, 'x')],
  ['its time is up', () => clock.advance(86_400_000)],
  ['its plugin has started anew', (state) => (state.principal = 'second')],
])('a route is gone once %s', async (_when, end) => {
  const { calls, state, port } = routes();
  admit();
  await port.open('task');
  await end(state);
  expect([await port.next('r', 0, 1), await port.close('r')]).toEqual([null, false]);
  // A route that has outlived its attempt or its principal is dropped from the map without a close
  // to the host.
  expect(calls).toEqual(['open first']);
});

test('a route that opens too late is closed', async () => {
  const { calls, state, port } = routes();
  admit();
  const opening = port.open('task');
  // `open` has already run up to its call to the host with `first` as owner, so the change is seen
  // only when that call answers.
  state.principal = 'second';
  await expect(opening).rejects.toThrow('route_attempt_unknown');
  // The close is sent without being awaited by `open`, and in the name of the owner that opened
  // the route.
  await vi.waitFor(() => expect(calls).toEqual(['open first', 'close first']));
  state.principal = null;
  await expect(port.open('task')).rejects.toThrow('route_gateway_unavailable');
});
