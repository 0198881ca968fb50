/*
 * Follows a budget from the request through freezing to its use by a meter, and checks the
 * validators for meter operations and attempt requests. Most cases build a meter that starts at
 * time 1000, reserve a call and then debit or settle it by the returned id. Times are passed in as
 * plain numbers, so no case depends on a clock. What matters throughout is which refusals leave
 * the meter running and which stop it.
 */
import { expect, test } from 'vitest';
import {
  AGENT_TASK_BUDGET_CEILINGS as CEILINGS,
  freezeAgentTaskBudget,
  isAgentTaskAttemptRequest,
  isAgentTaskMeterOperation,
  type AgentTaskBudgetRequest,
} from './budgets.ts';
import { AgentTaskBudgetMeter } from './meter.ts';

/**
 * The call limit here is what sets maxModelCalls to 3 when a request does not mention calls.
 */
const pins = { costTier: 'low', maxCalls: 3 };
function meterOf(request: AgentTaskBudgetRequest): AgentTaskBudgetMeter {
  const frozen = freezeAgentTaskBudget(request, pins);
  // A budget that can't be frozen throws at once, so a bad request in a test shows its own code
  // and not a later, misleading failure.
  if (!frozen.ok) throw new Error(frozen.code);
  return new AgentTaskBudgetMeter(frozen.budget, 1000);
}
const reserve = { type: 'reserve', call: 'model', inputBytes: 10, maxOutputBytes: 100 } as const;

test('a budget is narrowed by what is asked and by what the attempt may cost, and never widened', () => {
  // One over the ceiling is cut back to the ceiling without an error, while the smaller token
  // limit is taken as asked.
  const frozen = freezeAgentTaskBudget({ maxDurationMs: CEILINGS.maxDurationMs + 1, maxTokens: 5 }, pins);
  expect(frozen).toMatchObject({
    budget: {
      maxDurationMs: CEILINGS.maxDurationMs,
      maxModelCalls: 3,
      maxTokens: 5,
      monetary: null,
      tokenizerDigest: null,
    },
  });
  const monetary = { currency: 'USD', maxMinorUnits: 5, priceSnapshot: '2026-01' };
  for (const [request, changed, code] of [
    [{ maxTokens: 0 }, {}, 'agent_budget_invalid'],
    [{ other: 1 }, {}, 'agent_budget_invalid'],
    [undefined, { maxCalls: 0 }, 'agent_budget_invalid'],
    [{ monetary }, { costTier: 'unknown' }, 'agent_budget_cost_unavailable'],
  ] as const) {
    expect(freezeAgentTaskBudget(request, { ...pins, ...changed })).toEqual({ ok: false, code });
  }
});

test('what a call did not use is free again', () => {
  const meter = meterOf({ maxOutputBytes: 150 });
  const first = meter.reserve(reserve, 1000);
  // The first call holds 100 of the 150 bytes, so 50 are left and another 100 do not fit, although
  // nothing has been received yet.
  expect(() => meter.reserve(reserve, 1000)).toThrow('agent_budget_output_exceeded');
  expect(meter.stopped).toBeNull();
  meter.debit({ type: 'debit', reservation: first, outputBytes: 20, events: 1 }, 1001);
  meter.settle({ type: 'settle', reservation: first, outcome: 'succeeded' });
  // The call used 20 of its 100 reserved bytes. Settling gives back 80, so 150 less 20 leaves 130.
  // The call itself stays counted, which leaves 2 of 3.
  expect(meter.remaining()).toMatchObject({ modelCalls: 2, outputBytes: 130 });
  meter.reserve(reserve, 1002);
  // Settling removes the reservation, so a second settle can't give the same bytes back twice.
  expect(() => meter.settle({ type: 'settle', reservation: first, outcome: 'succeeded' })).toThrow(
    'agent_budget_reservation_unknown',
  );
});

test('use beyond the budget ends the attempt for good', () => {
  const meter = meterOf({ maxTokens: 5 });
  const call = meter.reserve(reserve, 1000);
  const settle = { type: 'settle', reservation: call, outcome: 'succeeded', providerTokens: 6 } as const;
  // Tokens are known only when the call settles. Here 6 were used against a limit of 5, and as
  // they are already spent, the meter stops.
  expect(() => meter.settle(settle)).toThrow('agent_budget_tokens_exceeded');
  expect(meter.stopped).toBe('agent_budget_tokens_exceeded');
  expect(() => meter.reserve(reserve, 1001)).toThrow('agent_budget_tokens_exceeded');
});

test('time ends it too, whoever notices first', () => {
  const meter = meterOf({ maxDurationMs: 50 });
  expect(meter.deadlineAt).toBe(1050);
  // The deadline is 1000 plus 50. At 1049 a call may still be reserved; 1050 is already too late,
  // even for a debit of nothing.
  const call = meter.reserve(reserve, 1049);
  const debit = { type: 'debit', reservation: call, outputBytes: 0, events: 0 } as const;
  expect(() => meter.debit(debit, 1050)).toThrow('agent_budget_deadline_exceeded');
  expect(meter.stopped).toBe('agent_budget_deadline_exceeded');
});

test('money is spent by the most that a call may cost', () => {
  const meter = meterOf({ monetary: { currency: 'USD', maxMinorUnits: 5, priceSnapshot: '2026-01' } });
  // Under a ceiling on money, a model call must say the most that it may cost.
  expect(() => meter.reserve(reserve, 1000)).toThrow('agent_budget_cost_required');
  meter.reserve({ ...reserve, maxMinorUnits: 4 }, 1000);
  // Of 5 units 4 are spent, so 2 more are refused. The refusal spends nothing, which is why 1
  // remains below.
  expect(() => meter.reserve({ ...reserve, maxMinorUnits: 2 }, 1000)).toThrow('agent_budget_cost_exceeded');
  expect(meter.remaining().minorUnits).toBe(1);
});

test('an operation has exactly the members of its type', () => {
  const reservation = 'reservation-1';
  const good = [reserve, { type: 'settle', reservation, outcome: 'failed', providerTokens: 0 }];
  // In turn: a member is missing, the type is unknown, and a member belongs to another type.
  const bad = [
    { type: 'debit', reservation, outputBytes: 1 },
    { ...reserve, type: 'spend' },
    { ...reserve, events: 1 },
  ];
  expect([...good, ...bad].filter(isAgentTaskMeterOperation)).toEqual(good);
});

test('an attempt may leave its generation open', () => {
  const request = {
    schemaVersion: 1,
    task: 'task',
    attempt: 'a',
    provider: { canonicalId: 'a/b', catalogGeneration: '1' },
    runtime: { profileId: 'p' },
    costCeiling: { tier: 'low', maxCalls: 1 },
  };
  expect(isAgentTaskAttemptRequest(request)).toBe(true);
  // Leaving the generation out is valid, but 0 is refused and does not count as open.
  expect(isAgentTaskAttemptRequest({ ...request, generation: 0 })).toBe(false);
});
