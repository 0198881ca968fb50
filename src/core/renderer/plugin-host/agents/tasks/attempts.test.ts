/*
 * Drives the attempt admissions and the start grants on a test clock that begins at 1000, so
 * deadlines and grant lifetimes pass only when a test advances it. Posted revocations are
 * collected in `told` and compared as a whole list, so their order counts and an extra one fails
 * the test.
 */
import { beforeEach, expect, test } from 'vitest';
import type { AgentTaskAttemptRequest } from '#contracts/plugin-api/agents/tasks/budgets.ts';
import { createTestClock, type TestClock } from '#core/shared/lifecycle/testing.ts';
import { AgentTaskAttemptAdmissions } from './attempts.ts';
import { AGENT_TASK_ATTEMPT_LIMITS, AGENT_TASK_START_LIMITS } from './limits.ts';
import { AgentTaskStartGrants } from './start-grants.ts';
import { attemptRequest } from './testing.ts';

let clock: TestClock;
let told: unknown[];
let attempts: AgentTaskAttemptAdmissions;

beforeEach(() => {
  clock = createTestClock(1000);
  told = [];
  attempts = new AgentTaskAttemptAdmissions(clock, (consumer, event) => {
    if (event.type === 'attempt-revoked') told.push([consumer, event.admission, event.reason]);
  });
});

const code = (expected: string) => expect.objectContaining({ code: expected }) as Error;

function admit(task: string, attempt: string, budget: AgentTaskAttemptRequest['budget'] = {}) {
  const request = attemptRequest(task, attempt, { budget });
  const input = { taskKey: task, attempt, request, taskId: null, automated: false, consentGeneration: 1 };
  return attempts.admit({ ...input, now: clock.now(), consumer: 'crew' });
}

test('an attempt is admitted once, and the next one for its task takes its place also at the limit', () => {
  const first = admit('task-0', 'one');
  // `toBe` asks for the very same object, so a repeat mints no second handle.
  expect(admit('task-0', 'one')).toBe(first);
  expect(() => admit('task-0', 'one', { maxTokens: 1 })).toThrow(code('task_attempt_conflict'));
  // Starts at 1 because `task-0` already holds a place; the loop then fills the limit exactly.
  for (let index = 1; index < AGENT_TASK_ATTEMPT_LIMITS.perConsumer; index += 1) admit(`task-${index}`, 'one');
  expect(() => admit('another', 'one')).toThrow(code('task_attempt_capacity_exceeded'));
  admit('task-0', 'two');
  expect(told).toEqual([['crew', first.handle, 'attempt_superseded']]);
});

test('an attempt ends with its budget and with its time, and its plugin is told', async () => {
  const { handle } = admit('spent', 'one', { maxQueuedEvents: 1 });
  const call = { type: 'reserve', call: 'model', inputBytes: 1, maxOutputBytes: 10 } as const;
  const { reservation, remaining } = attempts.meter('crew', handle, call, clock.now());
  expect(remaining.modelCalls).toBe(9);
  // Two events against a budget of one queued event, so this debit overspends.
  const debit = { type: 'debit', reservation: reservation!, outputBytes: 1, events: 2 } as const;
  // Another plugin's try is refused before it reaches the meter, so the attempt is still there for
  // the next line.
  expect(() => attempts.meter('other', handle, debit, clock.now())).toThrow(code('agent_attempt_unknown'));
  expect(() => attempts.meter('crew', handle, debit, clock.now())).toThrow(code('agent_budget_events_exceeded'));
  // The refused debit has already revoked the attempt, so its handle is now unknown.
  expect(() => attempts.meter('crew', handle, debit, clock.now())).toThrow(code('agent_attempt_unknown'));
  const late = admit('late', 'one', { maxDurationMs: 50 });
  // The second attempt began at 1000 with 50 ms, so 1050 is its deadline.
  await clock.advance(50);
  expect(told).toEqual([
    ['crew', handle, 'budget_exhausted'],
    ['crew', late.handle, 'deadline_exceeded'],
  ]);
});

test('a click pays for one start, of the provider that it was meant for', async () => {
  const grants = new AgentTaskStartGrants(() => clock.now());
  const grant = grants.issue('crew', 'maker');
  // Elements are evaluated from left to right: the wrong provider leaves the grant intact, the
  // right one spends it, and the repeat finds it spent.
  expect([grants.redeem('other', grant), grants.redeem('maker', grant), grants.redeem('maker', grant)]).toEqual([
    false,
    true,
    false,
  ]);
  const late = grants.issue('crew', 'maker');
  await clock.advance(AGENT_TASK_START_LIMITS.grantTtlMs);
  expect([grants.redeem('maker', late), grants.size]).toEqual([false, 0]);
});
