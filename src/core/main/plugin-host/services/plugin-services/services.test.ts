/*
 * Drives the service layer through whole worlds of test plugins, where providers publish the notes
 * service and consumers call it by requirement key. The first tests each follow one rule from the
 * call to the outcome text or the messages a plugin heard: visibility, keyed writes, handles,
 * endings and events. The last mixes random steps and compares the application-wide tallies with a
 * model kept beside them. Messages travel asynchronously, so a test settles before it reads what
 * was heard, and time moves only when the clock is advanced.
 */
import { afterEach, describe, expect, test } from 'vitest';
import { serviceRefChildLedger } from '#core/shared/plugin-api/services/holdings/child-ledger.ts';
import { PluginServiceHandles } from '#core/shared/plugin-api/services/holdings/handles.ts';
import { failOnLeaks } from '#core/shared/lifecycle/testing.ts';
import { runRandomSteps } from '#core/shared/testing/random-steps.ts';
import { PLUGIN_SERVICE_EVENT_LIMITS } from '#core/shared/plugin-api/services/calls/limits.ts';
import { notesProvider, outcomeOf, REQUIRES_NOTES } from '#core/shared/plugin-api/services/testing/road-cases.ts';
import { createServiceWorld, settle, type TestPlugin } from './testing.ts';

failOnLeaks();
/**
 * Emptied by splice(0) after each test, so a world is disposed once and a later test never meets
 * it.
 */
const worlds: ReturnType<typeof createServiceWorld>[] = [];
afterEach(async () => {
  for (const { root } of worlds.splice(0)) root.dispose();
  await settle();
});

function world(...options: Parameters<typeof createServiceWorld>) {
  const made = createServiceWorld(...options);
  worlds.push(made);
  return made;
}

/**
 * The principal is read through a closure because the provider exists only after its service has
 * been made: notesProvider must not call it before run has returned. The type annotation on
 * provider breaks the same circle for type inference.
 */
async function pair(more: Parameters<typeof notesProvider>[2] = {}) {
  const made = world();
  const served = notesProvider(made.refs, () => provider.principal, more);
  const provider: TestPlugin = await made.run({ id: 'provider', provides: [served] });
  const consumer = await made.run({ id: 'consumer', requires: REQUIRES_NOTES });
  await settle();
  return { ...made, served, provider, consumer };
}

test('a provider is seen once it has joined, in its own window and project', async () => {
  const made = world();
  const served = notesProvider(made.refs, () => '');
  const consumer = await made.run({ id: 'consumer', requires: REQUIRES_NOTES });
  const read = (plugin: TestPlugin) => outcomeOf(plugin.use('notes', 'read', 'a'));
  // Unlike run, start leaves the plugin short of joining, so the test can publish by hand and look
  // at the gap between provide and join. In that gap the service is published but still
  // unavailable.
  const provider = made.start({ id: 'provider', provides: [served] });
  await provider.call('services.provide', ['sample.notes', 1, Object.keys(served.operations), []]);
  expect(await read(consumer)).toBe('service_provider_unavailable');
  expect(provider.join()).toBe(true);
  expect(await read(consumer)).toBe('answered "read a"');
  const elsewhere = await made.run({ id: 'consumer', requires: REQUIRES_NOTES, window: 'two' });
  // This consumer differs in window and project, the one before it in window alone; neither may
  // reach the provider.
  const otherProject = await made.run({ id: 'consumer', requires: REQUIRES_NOTES, window: 'three', project: 'other' });
  expect([await read(elsewhere), await read(otherProject)]).toEqual(Array(2).fill('service_provider_unavailable'));
  await settle();
  // Only the ends are compared, since the number of notices in between is no part of the rule: the
  // consumer started without a provider and finished with one.
  const changes = consumer.heard.filter(({ type }) => type === 'service-changed').map(({ available }) => available);
  expect([changes[0], changes.at(-1)]).toEqual([false, true]);
});

test('a keyed write is made once, whoever retries, and never after an end that nobody saw', async () => {
  const { consumer, served, provider } = await pair();
  const write = (word: string, idempotencyKey?: string) =>
    outcomeOf(consumer.use('notes', 'write', word, { control: { ...(idempotencyKey && { idempotencyKey }) } }));
  // The two writes with key k run at the same time and share one execution, so both answer "a 1".
  // The write without a key is a call of its own and moves the provider's counter to 2.
  expect(await Promise.all([write('a', 'k'), write('a', 'k'), write('a')])).toEqual([
    'answered "a 1"',
    'answered "a 1"',
    'answered "a 2"',
  ]);
  // A key belongs to the arguments it was first used with. Another word is refused, and that
  // refusal does not disturb the stored answer: the first word still gets "a 1", not "a 3".
  expect([await write('b', 'k'), await write('a', 'k')]).toEqual(['service_idempotency_key_reused', 'answered "a 1"']);

  // A second world whose write never answers, so that the provider can end while the write is in
  // flight and nobody knows whether it took effect.
  const never = await pair({ write: () => new Promise(() => undefined) });
  const lost = outcomeOf(never.consumer.use('notes', 'write', 'a', { control: { idempotencyKey: 'k' } }));
  await settle();
  never.provider.end();
  expect(await lost).toBe('outcome_unknown');
  // The replacement could serve the write, yet the retry must repeat outcome_unknown: running it
  // again might do the work twice. The count of 0 below shows that the call never reached it.
  const again = notesProvider(never.refs, () => '');
  await never.run({ id: 'provider', provides: [again] });
  expect(await outcomeOf(never.consumer.use('notes', 'write', 'a', { control: { idempotencyKey: 'k' } }))).toBe(
    'outcome_unknown',
  );
  // The 2 belongs to the first world: one keyed write for "a", one without a key, and nothing for
  // the retries or the refused word.
  expect([again.made(), served.made(), provider.heard.length > 0]).toEqual([0, 2, true]);
});

test('a handle serves its consumer alone, and ends with its provider', async () => {
  const { run, refs, consumer, provider } = await pair();
  // The consumer lends a ref that it holds and gets back two things of different lifetimes: a page
  // handle tied to this provider, and a ref of its own.
  const { page, copy } = await consumer.use('notes', 'open', refs.give(consumer.principal));
  expect(refs.holds(consumer.principal, copy)).toBe(true);
  expect(await consumer.use('notes', 'turn', page)).toMatch(/^turned/);
  const thief = await run({ id: 'thief', requires: REQUIRES_NOTES });
  // Knowing the handle's value is not enough. Another consumer can neither use it nor close it, so
  // the owner cannot lose it that way.
  expect(await outcomeOf(thief.use('notes', 'turn', page))).toBe('service_handle_invalid');
  expect(await outcomeOf(thief.call('services.closeHandle', [page]))).toBe('service_handle_invalid');
  expect(await outcomeOf(thief.use('notes', 'open', copy))).toBe('service_ref_not_delegable');
  provider.end();
  // The new provider has the same plugin id, but a handle does not carry over to it. The read at
  // the end shows that only the handle is dead, not the requirement.
  const next = notesProvider(refs, () => '');
  await run({ id: 'provider', provides: [next] });
  expect(await outcomeOf(consumer.use('notes', 'turn', page))).toBe('service_handle_invalid');
  expect(await consumer.use('notes', 'read', 'a')).toBe('read a');
});

test('a handle outlives the loss of its provider by another requirement of its consumer', async () => {
  const { run, refs } = world();
  const provider: TestPlugin = await run({
    id: 'provider',
    provides: [notesProvider(refs, () => provider.principal)],
  });
  const [any] = REQUIRES_NOTES;
  // Both rows ask for the same service. The first leaves the provider open and the second pins it,
  // so one can become ambiguous while the other keeps its selection.
  const requires = [any!, { ...any!, id: 'own', providerId: 'provider' }];
  const consumer = await run({ id: 'consumer', requires });
  await settle();
  const { page } = await consumer.use('own', 'open', refs.give(consumer.principal));

  // With two to choose from, the requirement that names none has neither.
  await run({ id: 'other', provides: [notesProvider(refs, () => '')] });
  await settle();
  expect(await outcomeOf(consumer.use('notes', 'read', 'a'))).toBe('service_provider_ambiguous');
  expect(await outcomeOf(consumer.use('own', 'turn', page))).toMatch(/^answered "turned/);
});

test('a service that is required twice is known by its name where the row has no id', async () => {
  const { run, refs } = world();
  await run({ id: 'provider', provides: [notesProvider(refs, () => '')] });
  // Takes the id out of the row instead of setting it to undefined; the service name then serves
  // as the key for use.
  const { id: _id, ...unnamed } = REQUIRES_NOTES[0]!;
  const consumer = await run({ id: 'consumer', requires: [{ ...unnamed, id: 'own' }, unnamed] });
  await settle();
  const read = (key: string) => consumer.use(key, 'read', 'a');
  expect([await read('own'), await read('sample.notes')]).toEqual(['read a', 'read a']);
});

test('a call ends with its caller, its time, its provider or the call around it', async () => {
  const made = await pair();
  const { consumer, clock, provider, run } = made;
  const caller = new AbortController();
  // Two waits with different ends: the first has a signal to abort, the second can only run out of
  // time.
  const given = outcomeOf(consumer.use('notes', 'wait', 'a', { signal: caller.signal }));
  const slow = outcomeOf(consumer.use('notes', 'wait', 'a'));
  await settle();
  // Aborting one call must leave the other pending, which is why the timeout is provoked only
  // afterwards.
  caller.abort();
  expect(await given).toBe('service_call_cancelled');
  await clock.advance(30_000);
  expect(await slow).toBe('service_operation_timeout');

  // The provider calls a third plugin inside the call that it serves.
  const third = notesProvider(made.refs, () => '');
  await run({ id: 'third', provides: [third] });
  const outer = outcomeOf(consumer.use('notes', 'wait', 'a'));
  await settle();
  provider.end();
  expect(await outer).toMatch(/^service_provider_(?:unavailable|ambiguous)$/);
  await settle();
  // Three waits were asked for, but only two cancels may reach the provider; the wait that ended
  // around its own end adds none.
  expect(provider.heard.filter(({ type }) => type === 'cancel-service')).toHaveLength(2);
});

test('a consumer that never acknowledges events costs its own queue and delays nobody', async () => {
  const { run, provider, failures, consumer } = await pair();
  const deaf = await run({ id: 'deaf', requires: REQUIRES_NOTES, deaf: true });
  await settle();
  const { inFlight, queued } = PLUGIN_SERVICE_EVENT_LIMITS;
  const emit = (count: number) =>
    provider.send({ type: 'service-emit', name: 'sample.notes', version: 1, event: 'turned', args: [`${count}`] });
  for (let count = 0; count < queued + 100; count++) {
    emit(count);
    // Settling after each hundred lets the healthy consumer acknowledge and drain its queue.
    // Without these pauses it would fall behind like the deaf one and the full list below could
    // not be expected.
    if (count % 100 === 0) await settle();
  }
  await settle();
  const eventsOf = (plugin: TestPlugin) =>
    plugin.heard.filter(({ type }) => type === 'service-event').map(({ args }) => args[0]);
  expect(eventsOf(consumer)).toEqual(Array.from({ length: queued + 100 }, (_, count) => `${count}`));
  // The deaf consumer receives only what may be in flight without an acknowledgement. The rest
  // waits up to the queue limit, which counts those in flight too: queued + 100 events less queued
  // accepted leaves the 100 failures.
  expect(eventsOf(deaf)).toHaveLength(inFlight);
  expect(failures).toHaveLength(100);
});

test('a plugin that is just starting hears no event before its worker is there to take it', async () => {
  const { start, provider } = await pair();
  const late = start({ id: 'late', requires: REQUIRES_NOTES });
  const emit = async (word: string): Promise<unknown[]> => {
    provider.send({ type: 'service-emit', name: 'sample.notes', version: 1, event: 'turned', args: [word] });
    await settle();
    // Returns everything heard so far, not just the latest word. The last expectation therefore
    // also proves that the early event was dropped and not kept for delivery after initialization.
    return late.heard.filter(({ type }) => type === 'service-event').map(({ args }) => args[0]);
  };
  expect(await emit('early')).toEqual([]);
  late.binding.initialized!();
  await settle();
  expect(await emit('in time')).toEqual(['in time']);
});

describe('with random calls, ends and restarts', () => {
  const seeds = [1, 2, 3, 4, 5, 6];
  test('every tally is what the consumers still hold, and nothing at the end', async () => {
    await runRandomSteps({
      seeds,
      stepsPerRun: 120,
      async start() {
        const made = createServiceWorld();
        // Open calls wait here, oldest first, until the answer step settles them. That leaves room
        // for aborts, timeouts and restarts between a call and its answer.
        const answers: { resolve(value: unknown): void; reject(error: Error): void }[] = [];
        let sequence = 0;
        const startProvider = async (): Promise<TestPlugin> => {
          const served = notesProvider(made.refs, () => provider.principal, {
            open: () => new Promise((resolve, reject) => answers.push({ resolve, reject })),
          });
          const provider: TestPlugin = await made.run({ id: 'provider', provides: [served] });
          return provider;
        };
        // The sequence number gives a replacement consumer a new plugin id, so it is never a
        // restart of the one that ended.
        const startConsumer = () => made.run({ id: `consumer${++sequence}`, requires: REQUIRES_NOTES });
        const consumers = [await startConsumer(), await startConsumer()];
        return {
          ...made,
          answers,
          startProvider,
          startConsumer,
          provider: await startProvider(),
          consumers,
          /** The handles that each consumer should hold. */
          model: new Map<TestPlugin, { page: object; copy: object }[]>(),
          /** How many refs each has been lent: those outlast their provider. */
          copies: new Map<TestPlugin, number>(),
          calls: new Set<Promise<unknown>>(),
          undelivered: [] as { consumer: TestPlugin; value: { page: object; copy: object } }[],
          pages: 0,
        };
      },
      steps: {
        async call(current, random) {
          const consumer = random.pick(current.consumers);
          const caller = new AbortController();
          // One call in ten lends a ref that belongs to somebody else. Its failure is swallowed
          // below, and what matters is that it leaves nothing in the tallies.
          const given = random.chance(0.1) ? current.refs.give('somebody') : current.refs.give(consumer.principal);
          // With deliver off, an answer is parked in undelivered until the arrive step decides its
          // fate. The finally callback runs later than the add below, so a finished call does not
          // stay in the set.
          const call = consumer
            .use('notes', 'open', given, { signal: caller.signal, deliver: false })
            .then((value) => void current.undelivered.push({ consumer, value }))
            .catch(() => undefined)
            .finally(() => current.calls.delete(call));
          current.calls.add(call);
          await settle();
          if (random.chance(0.2)) caller.abort();
          await settle();
        },
        async answer(current, random) {
          const answer = current.answers.shift();
          const page = {
            handle: `cb:${'p'.repeat(37)}${String(++current.pages).padStart(6, '0')}`,
            revision: 'r'.repeat(43),
          };
          const copy = current.refs.give(current.provider.principal);
          // The chances apply in turn: 60% answer properly, 12% put a page where the ref belongs,
          // 14% return a ref of somebody else and 14% reject. With no call waiting, the step
          // settles nothing.
          if (random.chance(0.6)) answer?.resolve({ page, copy });
          else if (random.chance(0.3)) answer?.resolve({ page, copy: page });
          else if (random.chance(0.5)) answer?.resolve({ page, copy: current.refs.give('somebody') });
          else answer?.reject(new Error('note_unknown'));
          await settle();
        },
        async arrive(current, random) {
          const [last] = current.undelivered.splice(0, 1);
          if (!last) return;
          const { consumer, value } = last;
          if (random.chance(0.7)) {
            consumer.delivered(value);
            // A consumer may have ended while its answer was under way. It then holds nothing, so
            // the model counts the value only for one that is still listed.
            if (current.consumers.includes(consumer)) {
              current.model.set(consumer, [...(current.model.get(consumer) ?? []), value]);
              current.copies.set(consumer, (current.copies.get(consumer) ?? 0) + 1);
            }
          } else consumer.undelivered(value);
          await settle();
        },
        async close(current, random) {
          const consumer = random.pick(current.consumers);
          const [first, ...others] = current.model.get(consumer) ?? [];
          if (!first) return;
          await consumer.call('services.closeHandle', [first.page]).catch(() => undefined);
          // Only the page leaves the model. The ref that came with it is a separate loan, so
          // copies keeps its count.
          current.model.set(consumer, others);
        },
        time: async ({ clock }) => clock.advance(11_000),
        async consumerEnds(current, random) {
          if (random.chance(0.6)) return;
          const index = random.below(current.consumers.length);
          // The replacement takes the same place in the list, so there are two consumers to pick
          // from after the step as before it.
          const [old] = current.consumers.splice(index, 1, await current.startConsumer());
          old!.end();
          current.model.delete(old!);
          current.copies.delete(old!);
          await settle();
        },
        async providerEnds(current, random) {
          if (random.chance(0.7)) return;
          current.provider.end();
          current.answers.length = 0;
          // Handles die with their provider, so the model is emptied, while copies is left alone
          // because lent refs go on.
          current.model.clear();
          await settle();
          // What was answered before can still arrive, and then holds nothing.
          for (const { consumer, value } of current.undelivered.splice(0)) consumer.undelivered(value);
          current.provider = await current.startProvider();
          await settle();
        },
      },
      check({ model, copies, undelivered, calls }) {
        // Calls under way and answers not yet delivered may hold reservations that the model does
        // not know, so the tallies are compared only when both are empty.
        if (calls.size > 0 || undelivered.length > 0) return;
        const lent = [...copies.values()].reduce((sum, count) => sum + count, 0);
        expect([PluginServiceHandles.applicationCount, PluginServiceHandles.applicationReservations]).toEqual([
          [...model.values()].flat().length,
          0,
        ]);
        expect(serviceRefChildLedger.applicationHeld('ResourceRef')).toBe(lent);
      },
      async end({ root, refs, clock, consumers, provider, calls }) {
        for (const plugin of [...consumers, provider]) plugin.end();
        root.dispose();
        // Ending the plugins and the root must settle each pending call; one that hung would hold
        // the run here until the test's time is up.
        await Promise.all(calls);
        await settle();
        const held = [PluginServiceHandles.applicationCount, PluginServiceHandles.applicationReservations];
        const lent = serviceRefChildLedger.applicationHeld('ResourceRef');
        // These tallies cover the whole application, so a leftover from one run would also spoil
        // the counts of the next.
        expect([...held, lent, refs.children.size, clock.pendingTimers]).toEqual([0, 0, 0, 0, 0]);
      },
    });
  }, 60_000);
});
