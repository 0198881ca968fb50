/*
 * Checks the guards around a call from one plugin to another: the read-only view of a foreign
 * object, and the steps of a single operation. The view is tested for reading through, for
 * refusing changes and for closing when access ends. For an operation the tests measure values,
 * split signal and callbacks from the payload, and then let one call end in each of several ways.
 * An `events` object is shared by the wrapped callbacks and the settling of the call, so that a
 * failed call also closes its events.
 */
import { describe, expect, it } from 'vitest';
import type { PluginServiceOperation } from '#contracts/plugin-api/services/operation.ts';
import { BoundaryCompatibilityError, type BoundaryReport } from '#contracts/shared/boundary/index.ts';
import { createTestClock } from '../../lifecycle/testing.ts';
import { PluginServiceLifetime } from './lifetime.ts';
import { createServiceObjectFacade } from './object-facade.ts';
import { boundaryBytes, requestPayload, settleAsync, signalFor, wrapEvents } from './operation-boundary.ts';

/**
 * Matches an error by the code in its envelope and leaves the message open.
 */
const coded = (code: string) => expect.objectContaining({ envelope: expect.objectContaining({ code }) });
/**
 * One operation for all cases: the signal is a property of argument 0, the event callback is
 * argument 1, and the small limits are easy to exceed.
 */
const operation: PluginServiceOperation = {
  validateRequest: () => true,
  validateResponse: (value) => value !== 'bad',
  limits: { requestBytes: 100, responseBytes: 20 },
  timeoutMs: 1000,
  cancellation: { mode: 'abort-signal-property', argument: 0, property: 'signal', required: false },
  events: [{ argument: 1, validate: (args) => (args as unknown[]).length === 1, maxBytes: 20 }],
};

describe('a view of another plugin’s object', () => {
  // The getter would give 5, so a result of "read now" shows that the view asks `read` instead.
  const source = { list: [1, 2], get now() { return 5; } }; // prettier-ignore
  const view = createServiceObjectFacade(source, (key) => `read ${String(key)}`);

  it('reads through, and can’t be changed by any path', () => {
    // Spreading goes through the keys, the descriptors and the reads of the proxy, so all three
    // have to agree.
    expect({ ...view }).toEqual({ list: 'read list', now: 'read now' });
    for (const change of [
      () => Object.assign(view, { list: [] }),
      () => Reflect.deleteProperty(view, 'list') || expect.fail(),
      () => Object.freeze(view),
      () => Object.setPrototypeOf(view, {}),
      () => Object.defineProperty(view, 'more', { value: 1 }),
    ]) {
      // A refused change may throw; what counts is the state of source and view after the loop.
      try {
        change();
      } catch (error) {
        expect(error).toBeInstanceOf(Error);
      }
    }
    expect(source.list).toEqual([1, 2]);
    // The member "more" wasn't added, and no key was lost.
    expect(Reflect.ownKeys(view)).toEqual(['list', 'now']);
  });

  it('follows a list that grows, and refuses when access ends', () => {
    const list = [1];
    let isOpen = true;
    const shown = createServiceObjectFacade(
      list,
      (key) => Reflect.get(list, key),
      () => {
        if (!isOpen) throw new Error('ended');
      },
    );
    // Grows after the view was made, so a length that was copied once would still say 1.
    list.push(2);
    expect([Array.isArray(shown), [...shown], Object.getOwnPropertyDescriptor(shown, 'length')?.value]).toEqual([
      true,
      [1, 2],
      2,
    ]);
    // The same view closes without being made again, because access is asked for at each read.
    isOpen = false;
    expect(() => shown[0]).toThrow('ended');
    expect(() => Object.keys(shown)).toThrow('ended');
  });
});

describe('one call of an operation', () => {
  it('measures whatever a value holds', () => {
    const child = {};
    // `child` is no cycle but stands here twice; the second time it is measured as "[circular]" as
    // well. The bigint counts as quoted text, where plain JSON would throw.
    const cycle: Record<string, unknown> = { a: child, b: child, run: () => 1, big: 12n };
    cycle['self'] = cycle;
    // Counts as 4 bytes, not as zero.
    expect(boundaryBytes(undefined, 'service.a', 'request')).toBe(4);
    expect(boundaryBytes(cycle, 'service.a', 'request')).toBe(
      '{"a":{},"b":"[circular]","run":"[function]","big":"12","self":"[circular]"}'.length,
    );
    const thrower = { toJSON() { throw new Error('no'); } }; // prettier-ignore
    expect(() => boundaryBytes(thrower, 'service.a', 'request')).toThrow(coded('service_request_measurement_failed'));
  });

  it('keeps signal and callbacks out of the request', () => {
    const { signal } = new AbortController();
    const given = { text: 'a', signal };
    // The callback at index 1 is taken out and not replaced by a gap, so "more" moves up from
    // index 2.
    expect(requestPayload([given, () => 1, 'more'], operation)).toEqual([{ text: 'a' }, 'more']);
    // The signal leaves a copy only; the caller's own object keeps it.
    expect(given.signal).toBe(signal);
    expect(signalFor([given], operation, 'service.a')).toBe(signal);
    // The signal is optional here, so a missing one gives null, while a property that is present
    // but null is refused below.
    expect(signalFor([{}], operation, 'service.a')).toBeNull();
    expect(() => signalFor([{ signal: null }], operation, 'service.a')).toThrow(
      coded('service_cancellation_signal_invalid'),
    );
    // A signal that is already aborted is refused before any call is made.
    expect(() => signalFor([{ signal: AbortSignal.abort() }], operation, 'service.a')).toThrow(
      coded('service_operation_cancelled'),
    );
  });

  // Each row holds the name of the end, the provider's answer and the expected code. Without an
  // answer the provider's promise stays pending, so only the named event can end the call. The 30
  // characters exceed the response limit of 20 bytes.
  it.each([
    ['answer', 'good', undefined],
    ['refused answer', 'bad', 'service_response_invalid'],
    ['too large answer', 'x'.repeat(30), 'service_response_limit_exceeded'],
    ['abort', undefined, 'service_operation_cancelled'],
    ['end of the provider', undefined, 'service_provider_unavailable'],
    ['time-out', undefined, 'service_operation_timeout'],
  ])('ends by its %s, and then only a good answer leaves its events open', async (end, answer, code) => {
    const clock = createTestClock();
    const lifetime = new PluginServiceLifetime();
    const controller = new AbortController();
    // Passed to both `wrapEvents` and `settleAsync`: the second switches it off after a failure,
    // and the first heeds that at each event.
    const events = { active: true };
    const reports: BoundaryReport[] = [];
    const ports = { clock, lifetime, diagnostic: (report: BoundaryReport) => void reports.push(report) };
    const heard: unknown[] = [];
    const consumer = (value: unknown): void => {
      if (value === 'fail') throw new Error('consumer');
      heard.push(value);
    };
    // The arguments come back with a wrapper in place of the callback at index 1.
    const [, emit] = wrapEvents([{}, consumer], operation, 'service.a', ports, controller.signal, events) as [
      unknown,
      (...args: unknown[]) => unknown,
    ];
    // Events may arrive while the call still runs, so 1 is heard in every case.
    emit(1);
    const pending = Promise.withResolvers();
    // Started before the end is brought about, so that abort, revocation and time-out meet a call
    // that is already waiting.
    const settled = settleAsync(pending.promise, operation, 'service.a', controller.signal, ports, events);
    if (answer !== undefined) pending.resolve(answer);
    if (end === 'abort') controller.abort();
    if (end === 'end of the provider') lifetime.revoke();
    // Exactly the timeoutMs of the operation; the test clock moves only when told to.
    if (end === 'time-out') void clock.advance(1000);
    if (code) await expect(settled).rejects.toThrow(coded(code));
    else expect(await settled).toBe(answer);
    expect(events.active).toBe(!code);
    if (!code) emit(2);
    else expect(() => emit(2)).toThrow(BoundaryCompatibilityError);
    // After a failure the 2 never reaches the consumer, because the wrapper throws first.
    expect(heard).toEqual(code ? [1] : [1, 2]);
    if (code) return;
    // The consumer's own error comes back under a code, while its message goes to the diagnostic
    // port, as the last check shows.
    expect(() => emit('fail')).toThrow(coded('service_operation_failed'));
    // The operation's validator accepts events with exactly one argument.
    expect(() => emit(1, 2)).toThrow(coded('service_event_invalid'));
    expect(reports[0]?.diagnostic?.cause.message).toBe('consumer');
  });
});
