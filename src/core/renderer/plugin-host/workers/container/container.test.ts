/*
 * Checks the claim registry, the dispatch queue and the census with mocks and a test clock,
 * without a real container. The expected values are totals that grow through each test, so the
 * order of its steps matters.
 */
import { expect, test, vi } from 'vitest';
import { PLUGIN_CONTAINER_WINDOW_MESSAGE } from '#contracts/plugin-api/workers/container-session.ts';
import { createTestClock } from '#core/shared/lifecycle/testing.ts';
import { PluginContainerCensusReporter, pluginContainerLiveHolds } from './census.ts';
import { ClaimRegistry } from './claim-registry.ts';
import { GATE_TIMEOUT_CODE, PluginContainerDispatchQueue } from './dispatch-queue.ts';

/**
 * Lets pending microtasks run first, such as the census drain or the queue going on after a gate.
 */
const turn = () => new Promise(setImmediate);

test('ports from another frame, or one too many, are closed and leave the claim waiting', () => {
  const window = { addEventListener: vi.fn() };
  const [claim, waiter, close] = ['a'.repeat(32), vi.fn(), vi.fn()];
  new ClaimRegistry(window).wait(claim, waiter);
  const data = { type: PLUGIN_CONTAINER_WINDOW_MESSAGE, claim, sessionId: crypto.randomUUID() };
  // Calls the listener that the registry added, with ports that share one `close` mock.
  const deliver = (source: object, length: number) =>
    window.addEventListener.mock.calls[0]![1]({ data, source, ports: Array.from({ length }, () => ({ close })) });
  deliver({}, 3);
  deliver(window, 4);
  // Both deliveries are refused whole: 3 ports plus 4 make 7 closes, and the waiter isn't called.
  expect([waiter.mock.calls.length, close.mock.calls.length]).toEqual([0, 7]);
  deliver(window, 3);
  deliver(window, 3);
  // The first sound delivery uses up the claim and closes nothing. The second finds no waiter, so
  // its 3 ports raise the count from 7 to 10.
  expect([waiter.mock.calls.length, close.mock.calls.length]).toEqual([1, 10]);
});

test('a gate keeps the order, lets no cancelled command through, and has a limit', async () => {
  const clock = createTestClock();
  const [sent, fail] = [[] as unknown[], vi.fn()];
  const dispatch = ({ message }: { message: { requestId?: unknown } }) => sent.push(message.requestId);
  const queue = new PluginContainerDispatchQueue({
    limit: 2,
    live: () => true,
    dispatch,
    fail,
    clock,
    gateTimeoutMs: 50,
  });
  const gate = Promise.withResolvers<void>();
  const add = (type: string, requestId: string) => queue.enqueue({ message: { type, requestId } });
  queue.beforeDispatch(() => gate.promise);
  // The gate holds both accepted items back, and the third exceeds the limit of 2.
  expect([add('invoke-command', 'a'), add('ready', 'b'), add('ready', 'c'), sent]).toEqual([true, true, false, []]);
  queue.cancel('a');
  gate.resolve();
  await turn();
  // This gate never settles, so advancing the clock by 50 reaches its limit: `fail` is called and
  // `d` is never sent.
  queue.beforeDispatch(() => new Promise(() => {}));
  add('view-event', 'd');
  await clock.advance(50);
  expect([sent, fail.mock.calls]).toEqual([['b'], [[new Error(GATE_TIMEOUT_CODE)]]]);
});

test('the census reports a change once, in the fixed order, and again after a refusal', async () => {
  let holds: unknown;
  const report = vi.fn(async (_holds: unknown) => true).mockResolvedValueOnce(false);
  const census = new PluginContainerCensusReporter(() => holds, report);
  census.start();
  // The first report is refused, so the second empty list is sent again and the third skipped. The
  // doubled `call` is dropped and the order fixed, which makes the next list equal. The unknown
  // `busy` becomes `unreported`.
  for (holds of [[], [], [], ['call', 'view', 'call'], ['view', 'call'], ['busy']]) {
    census.changed();
    census.changed();
    await turn();
  }
  expect(report.mock.calls.flat()).toEqual([[], [], ['view', 'call'], ['unreported']]);
});

const quiet = { hasLiveCapacityHandle: false, hasPendingCapacityCall: false };
test.each([
  [{}, []],
  [{ views: undefined }, ['unreported']],
  [{ pdf: {} }, ['unreported']],
  [{ editor: { capacityHolds: () => ['provider'] }, refs: { hasLiveCapacityHandle: true } }, ['provider', 'handle']],
])('the ports %o hold %o', (ports, holds) => {
  // The spread comes last, so `{ views: undefined }` removes the quiet default and counts as
  // unreported.
  const request = { views: { capacityHolds: () => [] }, refs: quiet, scopes: quiet, ...ports };
  expect(pluginContainerLiveHolds(request, quiet)).toEqual(holds);
});
