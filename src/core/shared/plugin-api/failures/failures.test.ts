/*
 * Tests how plugin failures are counted and described: the ledger of call tokens with its circuit,
 * the window of a minute, and the error that carries a class's consequences. Times and tokens are
 * passed in, so no test waits for a clock.
 */
import { expect, test } from 'vitest';
import { MinuteWindow } from './minute-window.ts';
import { PluginFailureError, type PluginFailureInput } from './policy.ts';
import { PluginCallTokenLedger } from './token-ledger.ts';

test('only calls that stay unanswered open the circuit, and it stays open', () => {
  const ledger = new PluginCallTokenLedger();
  ledger.abandon('given-up');
  // Strikes are counted by distinct token, so these four calls leave two standing, which the
  // ceiling of 2 still allows.
  for (const token of ['a', 'a', 'a', 'b']) expect(ledger.strike(token)).toBeNull();
  // A late answer is recognised once for each token, whether it was struck or given up.
  expect(['a', 'a', 'given-up', 'unknown'].map((token) => ledger.settleLate(token))).toEqual([
    true,
    false,
    true,
    false,
  ]);
  const trip = { failureClass: 'call_refusal', outstanding: 3, ceiling: 2 };
  // With `a` settled, only `b` stands: `c` makes two, `d` makes three and opens the circuit. `e`
  // gets null because only the opening call is told.
  expect(['c', 'd', 'e'].map((token) => ledger.strike(token))).toEqual([null, trip, null]);
  ledger.settleLate('c');
  ledger.clear();
  expect(ledger.trip).toEqual(trip);
  expect(new PluginCallTokenLedger().strikeProtocol('p')).toMatchObject({ outstanding: 1, ceiling: 0 });
});

test('the oldest spent token is forgotten first', () => {
  const ledger = new PluginCallTokenLedger();
  // This spends 1025 tokens, one more than are remembered, so exactly '0' drops out.
  for (let token = 0; token <= 1024; token += 1) ledger.spend(String(token));
  expect([ledger.isSpent('0'), ledger.isSpent('1')]).toEqual([false, true]);
});

test('an admission counts for a minute, a refusal not at all', () => {
  const window = new MinuteWindow(2);
  // At 60,000 the admission at 0 has expired and frees one place; the next place comes free at
  // 60,001, when the one at 1 expires.
  const admitted = [0, 1, 59_999, 60_000, 60_000, 60_001].map((now) => window.admit(now));
  expect(admitted).toEqual([true, true, false, true, false, true]);
  expect([window.count(120_000), window.isFull(120_000)]).toEqual([1, false]);
});

test("a failure carries its class's consequences, which its details can't override", () => {
  const input: PluginFailureInput = {
    failureClass: 'protocol_violation',
    code: 'plugin_broken',
    category: 'validation',
    message: 'Broken',
    namespace: 'command',
    operation: 'my plugin:_run..now',
    pluginId: 'sample',
    details: { pluginId: 'other' },
  };
  expect(new PluginFailureError(input)).toMatchObject({
    instanceFate: 'terminated',
    quarantine: true,
    envelope: { operationId: 'plugin.command.my-plugin-_run.now', details: { pluginId: 'sample' } },
  });
  expect(() => new PluginFailureError({ ...input, failureClass: 'capability_degraded' })).toThrow(TypeError);
});
