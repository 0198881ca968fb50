/*
 * Drives the slots of host-service calls with a test clock, against the ceilings in `LIMITS`.
 * Calls are asked without waiting for them, and a log then tells which were answered and in what
 * order. Each test has its own owner and so its own slots and queue. The runtime budget is shared
 * by the whole module, so the binding made in the last test stays in force after it.
 */
import { expect, it } from 'vitest';
import { createTestClock } from '#core/shared/lifecycle/testing/clock.ts';
import {
  acquireHostServiceCallFlight,
  bindHostServiceRuntimeBudget,
  revokeHostServiceCallFlights,
  type HostServiceFlight,
  type HostServiceFlightSubject,
} from './call-flights.ts';
import { HOST_SERVICE_CALL_FLIGHT_LIMITS as LIMITS } from './limits.ts';

function createOwner() {
  const clock = createTestClock();
  const flights = new Map<string, HostServiceFlight>();
  const log: string[] = [];
  const owner = {
    clock,
    flights,
    // Does not await the answer, since a call that finds no slot stays unanswered until one is
    // freed or its deadline passes.
    ask(name: string, subject: Partial<HostServiceFlightSubject> = {}) {
      const asked = { installationId: 'one', effect: false, timeoutMs: 1000, ...subject };
      void acquireHostServiceCallFlight(owner, asked, clock).then((answer) => {
        if (answer.ok) flights.set(name, answer);
        log.push(answer.ok ? name : `${name} ${answer.code}`);
      });
    },
    /** The answers since the last look. */
    async answers(afterMs = 0) {
      await clock.advance(afterMs);
      return log.splice(0);
    },
    // Takes the free slots of installation "one" and drops the answers from the log.
    async fill() {
      for (let index = 0; index < LIMITS.installation; index += 1) owner.ask(`held ${index}`);
      await owner.answers();
    },
  };
  return owner;
}

it('starts foreground calls first, one for each freed slot, and holds up no other installation', async () => {
  const owner = createOwner();
  await owner.fill();
  owner.ask('background', { background: true });
  owner.ask('foreground');
  owner.ask('other', { installationId: 'two' });
  expect(await owner.answers(300)).toEqual(['other']);
  owner.flights.get('held 0')!.release();
  // The second release does nothing; otherwise it could let "background" start too.
  owner.flights.get('held 0')!.release();
  expect(await owner.answers()).toEqual(['foreground']);
  // Waiting counts: 1000 ms less the 300 spent in the queue.
  expect(owner.flights.get('foreground')!.remainingMs()).toBe(700);
  // At 1200 ms in all, "background" has passed its deadline of 1000. The running call is not ended
  // by its own deadline and just reads 0.
  expect(await owner.answers(900)).toEqual(['background deadline_exceeded']);
  expect([owner.flights.get('foreground')!.remainingMs(), owner.clock.pendingTimers]).toEqual([0, 0]);
});

it('lets no call overtake one of its own key', async () => {
  const owner = createOwner();
  owner.ask('write', { effect: true });
  owner.ask('second write', { effect: true, timeoutMs: 10 });
  // A read would have room, but it shares its key with the second write and waits behind it. The
  // scope gives the next read another key.
  owner.ask('read');
  owner.ask('scoped read', { scopeKey: 'scope' });
  expect(await owner.answers()).toEqual(['write', 'scoped read']);
  expect(await owner.answers(10)).toEqual(['second write deadline_exceeded', 'read']);
});

it('bounds the queue, and revokes a scope or a whole installation', async () => {
  const owner = createOwner();
  owner.ask('scoped', { scopeKey: 'scope' });
  await owner.fill();
  for (let index = 1; index <= LIMITS.queuedInstallation; index += 1) owner.ask(`waiting ${index}`);
  // "scoped" holds one slot, so the last "held" call already waits and the final "waiting" call
  // finds the queue full.
  expect(await owner.answers()).toEqual([`waiting ${LIMITS.queuedInstallation} host_service_queue_capacity`]);
  expect(revokeHostServiceCallFlights(owner, 'one', 'scope')).toBe(1);
  expect(['scoped', 'held 0'].map((name) => owner.flights.get(name)!.signal.reason)).toEqual([
    'host-service-revoked',
    undefined,
  ]);
  // The scoped call was aborted before and is not counted twice.
  expect(revokeHostServiceCallFlights(owner, 'one')).toBe(LIMITS.installation - 1 + LIMITS.queuedInstallation);
  expect(await owner.answers()).toHaveLength(LIMITS.queuedInstallation);
  expect(owner.clock.pendingTimers).toBe(0);
});

it('holds background calls to the budget, and starts none without one that was bound', async () => {
  const owner = createOwner();
  // The listener is dropped, so only binding a budget wakes the queue here.
  const budget = (serviceBackground: number) => ({
    subscribe: () => () => {},
    snapshot: () => ({ serviceBackground }),
  });
  const unbind = bindHostServiceRuntimeBudget(budget(1));
  owner.ask('first', { background: true });
  owner.ask('second', { background: true });
  expect(await owner.answers()).toEqual(['first']);
  unbind();
  owner.flights.get('first')!.release();
  owner.ask('foreground');
  // "second" stays waiting although a slot is free, since a budget that was unbound admits no
  // background call.
  expect(await owner.answers()).toEqual(['foreground']);
  bindHostServiceRuntimeBudget(budget(2));
  expect(await owner.answers()).toEqual(['second']);
});
