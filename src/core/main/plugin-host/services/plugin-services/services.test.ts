import { afterEach, describe, expect, test } from 'vitest';
import { compileServiceWireContract } from '#contracts/plugin-api/services/wire/contract.ts';
import { serviceRefChildLedger } from '#core/shared/plugin-api/services/holdings/child-ledger.ts';
import { PluginServiceHandles } from '#core/shared/plugin-api/services/holdings/handles.ts';
import { failOnLeaks } from '#core/shared/lifecycle/testing.ts';
import { runRandomSteps } from '#core/shared/testing/random-steps.ts';
import { PLUGIN_SERVICE_EVENT_LIMITS } from './limits.ts';
import { createServiceWorld, settle, type TestPlugin } from './testing.ts';

const limits = { requestBytes: 1024, responseBytes: 1024 };
const common = { limits, timeoutMs: 30_000 };
const text = { type: 'string' };
const handle = (lifetime: string) => ({
  type: 'ref',
  kind: 'ServiceHandleRef',
  handleKind: 'page',
  delegation: 'identity-only',
  lifetime,
});
const resource = (lifetime: string) => ({
  type: 'ref',
  kind: 'ResourceRef',
  delegation: 'read',
  lifetime,
  resourceKinds: ['generated'],
});

const NOTES = compileServiceWireContract({
  schemaVersion: 1,
  name: 'sample.notes',
  consumerVersion: 1,
  operations: {
    read: { ...common, effect: 'read', request: text, response: text, errors: ['note_unknown'] },
    write: { ...common, effect: 'mutating', request: text, response: text, idempotency: 'optional-key' },
    wait: { ...common, effect: 'read', request: text, response: text, cancellation: 'cooperative' },
    open: {
      ...common,
      effect: 'read',
      request: resource('call'),
      response: {
        type: 'object',
        properties: { page: handle('receiver-scope'), copy: resource('receiver-scope') },
        required: ['page', 'copy'],
      },
      limits: { ...limits, requestRefs: { ResourceRef: 1 }, responseRefs: { ServiceHandleRef: 1, ResourceRef: 1 } },
    },
    turn: {
      ...common,
      effect: 'read',
      request: handle('call'),
      response: text,
      limits: { ...limits, requestRefs: { ServiceHandleRef: 1 } },
      events: [{ name: 'turned', schema: text, maxBytes: 64 }],
    },
  },
  handles: [
    {
      kind: 'page',
      factoryOperation: 'open',
      operations: ['turn'],
      maxPerConsumer: 4,
      maxPerProvider: 8,
      idleMs: 3_600_000,
      absoluteMs: 3_600_000,
    },
  ],
});
const REQUIRES = [{ id: 'notes', name: 'sample.notes', version: 1, contractDigest: NOTES.digest }];

failOnLeaks();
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

const refusal = async (work: Promise<unknown>): Promise<string> =>
  work.then(
    (value) => `answered ${JSON.stringify(value)}`,
    (error: { code?: string; message: string }) => error.code ?? error.message,
  );

function notes(refs: ReturnType<typeof world>['refs'], principal: () => string, more: object = {}) {
  const open = new Set<string>();
  let made = 0;
  const operations = {
    read: (word: string) => {
      if (word === 'none') throw new Error('note_unknown');
      return `read ${word}`;
    },
    write: (word: string) => `${word} ${++made}`,
    wait: (_word: string, { signal }: { signal: AbortSignal }) =>
      new Promise((resolve) => signal.addEventListener('abort', () => resolve('late'), { once: true })),
    open: () => {
      const page = { handle: `cb:${'p'.repeat(37)}${String(++made).padStart(6, '0')}`, revision: 'r'.repeat(43) };
      open.add(page.handle);
      return { page, copy: refs.give(principal()) };
    },
    turn: (page: { handle: string }) => `turned ${page.handle.slice(-2)}`,
    ...more,
  };
  return { asset: NOTES, operations, made: () => made };
}

async function pair(more: object = {}) {
  const made = world();
  const served = notes(made.refs, () => provider.principal, more);
  const provider: TestPlugin = await made.run({ id: 'provider', provides: [served] });
  const consumer = await made.run({ id: 'consumer', requires: REQUIRES });
  await settle();
  return { ...made, served, provider, consumer };
}

test('a provider is seen once it has joined, in its own window and project', async () => {
  const made = world();
  const served = notes(made.refs, () => '');
  const consumer = await made.run({ id: 'consumer', requires: REQUIRES });
  const read = (plugin: TestPlugin) => refusal(plugin.use('notes', 'read', 'a'));
  const provider = made.start({ id: 'provider', provides: [served] });
  await provider.call('services.provide', ['sample.notes', 1, Object.keys(served.operations), []]);
  expect(await read(consumer)).toBe('service_provider_unavailable');
  expect(provider.join()).toBe(true);
  expect(await read(consumer)).toBe('answered "read a"');
  const elsewhere = await made.run({ id: 'consumer', requires: REQUIRES, window: 'two' });
  const otherProject = await made.run({ id: 'consumer', requires: REQUIRES, window: 'three', project: 'other' });
  expect([await read(elsewhere), await read(otherProject)]).toEqual(Array(2).fill('service_provider_unavailable'));
  await settle();
  const changes = consumer.heard.filter(({ type }) => type === 'service-changed').map(({ available }) => available);
  expect([changes[0], changes.at(-1)]).toEqual([false, true]);
});

test('what a contract forbids reaches neither side', async () => {
  const answers = ['x'.repeat(2000), { no: 1 }, 'fine'];
  const { consumer, provider } = await pair({ read: () => answers.shift() });
  const served = () => provider.heard.filter(({ type }) => type === 'invoke-service').length;
  const cases: [string, unknown, object?][] = [
    ['read', 1],
    ['read', 'x'.repeat(1025)],
    ['erase', 'a'],
    ['read', 'a', { idempotencyKey: 'k' }],
    ['read', 'a', { callId: 'c', cancellable: true }],
    ['turn', { handle: 'h'.repeat(43), revision: 'r'.repeat(43) }],
    ['read', 'a', { parentCall: 'scall:1' }],
    ['read', 'a', { binding: 'provider/sample.notes@1:1', selectionRevision: 99 }],
  ];
  const outcomes = [];
  for (const [operation, request, control] of cases) {
    outcomes.push(await refusal(consumer.use('notes', operation, request, { control: control ?? {} })));
  }
  expect(outcomes).toEqual([
    'service_request_invalid',
    'service_request_limit_exceeded',
    'service_operation_undeclared',
    'service_idempotency_key_unexpected',
    'service_cancellation_invalid',
    'service_handle_invalid',
    'service_call_parent_invalid',
    'service_selection_stale',
  ]);
  expect(served()).toBe(0);
  const read = () => refusal(consumer.use('notes', 'read', 'a'));
  expect([await read(), await read()]).toEqual(['service_response_limit_exceeded', 'service_response_invalid']);
  expect(await consumer.use('notes', 'read', 'a')).toBe('fine');
});

test('only a failure that the contract names keeps its code', async () => {
  const errors = ['note_unknown', 'other_failure', 'at /home/someone'];
  const { consumer } = await pair({
    read() {
      throw new Error(errors.shift());
    },
  });
  const outcomes = [1, 2, 3].map(() => refusal(consumer.use('notes', 'read', 'a')));
  expect(await Promise.all(outcomes)).toEqual(['note_unknown', 'provider_protocol_error', 'service_operation_failed']);
});

test('a keyed write is made once, whoever retries, and never after an end that nobody saw', async () => {
  const { consumer, served, provider } = await pair();
  const write = (word: string, idempotencyKey?: string) =>
    refusal(consumer.use('notes', 'write', word, { control: { ...(idempotencyKey && { idempotencyKey }) } }));
  expect(await Promise.all([write('a', 'k'), write('a', 'k'), write('a')])).toEqual([
    'answered "a 1"',
    'answered "a 1"',
    'answered "a 2"',
  ]);
  expect([await write('b', 'k'), await write('a', 'k')]).toEqual(['service_idempotency_key_reused', 'answered "a 1"']);

  const never = await pair({ write: () => new Promise(() => undefined) });
  const lost = refusal(never.consumer.use('notes', 'write', 'a', { control: { idempotencyKey: 'k' } }));
  await settle();
  never.provider.end();
  expect(await lost).toBe('outcome_unknown');
  const again = notes(never.refs, () => '');
  await never.run({ id: 'provider', provides: [again] });
  expect(await refusal(never.consumer.use('notes', 'write', 'a', { control: { idempotencyKey: 'k' } }))).toBe(
    'outcome_unknown',
  );
  expect([again.made(), served.made(), provider.heard.length > 0]).toEqual([0, 2, true]);
});

test('a handle serves its consumer alone, and ends with its provider', async () => {
  const { run, refs, consumer, provider } = await pair();
  const { page, copy } = await consumer.use('notes', 'open', refs.give(consumer.principal));
  expect(refs.holds(consumer.principal, copy)).toBe(true);
  expect(await consumer.use('notes', 'turn', page)).toMatch(/^turned/);
  const thief = await run({ id: 'thief', requires: REQUIRES });
  expect(await refusal(thief.use('notes', 'turn', page))).toBe('service_handle_invalid');
  expect(await refusal(thief.call('services.closeHandle', [page]))).toBe('service_handle_invalid');
  expect(await refusal(thief.use('notes', 'open', copy))).toBe('service_ref_not_delegable');
  provider.end();
  const next = notes(refs, () => '');
  await run({ id: 'provider', provides: [next] });
  expect(await refusal(consumer.use('notes', 'turn', page))).toBe('service_handle_invalid');
  expect(await consumer.use('notes', 'read', 'a')).toBe('read a');
});

test('a call ends with its caller, its time, its provider or the call around it', async () => {
  const made = await pair();
  const { consumer, clock, provider, run } = made;
  const caller = new AbortController();
  const given = refusal(consumer.use('notes', 'wait', 'a', { signal: caller.signal }));
  const slow = refusal(consumer.use('notes', 'wait', 'a'));
  await settle();
  caller.abort();
  expect(await given).toBe('service_call_cancelled');
  await clock.advance(30_000);
  expect(await slow).toBe('service_operation_timeout');

  // The provider calls a third plugin inside the call that it serves.
  const third = notes(made.refs, () => '');
  await run({ id: 'third', provides: [third] });
  const outer = refusal(consumer.use('notes', 'wait', 'a'));
  await settle();
  provider.end();
  expect(await outer).toMatch(/^service_provider_(?:unavailable|ambiguous)$/);
  await settle();
  expect(provider.heard.filter(({ type }) => type === 'cancel-service')).toHaveLength(2);
});

test('a consumer that never acknowledges events costs its own queue and delays nobody', async () => {
  const { run, provider, failures, consumer } = await pair();
  const deaf = await run({ id: 'deaf', requires: REQUIRES, deaf: true });
  await settle();
  const { inFlight, queued } = PLUGIN_SERVICE_EVENT_LIMITS;
  const emit = (count: number) =>
    provider.send({ type: 'service-emit', name: 'sample.notes', version: 1, event: 'turned', args: [`${count}`] });
  for (let count = 0; count < queued + 100; count++) {
    emit(count);
    if (count % 100 === 0) await settle();
  }
  await settle();
  const eventsOf = (plugin: TestPlugin) =>
    plugin.heard.filter(({ type }) => type === 'service-event').map(({ args }) => args[0]);
  expect(eventsOf(consumer)).toEqual(Array.from({ length: queued + 100 }, (_, count) => `${count}`));
  expect(eventsOf(deaf)).toHaveLength(inFlight);
  expect(failures).toHaveLength(100);
});

describe('with random calls, ends and restarts', () => {
  const seeds = [1, 2, 3, 4, 5, 6];
  test('every tally is what the consumers still hold, and nothing at the end', async () => {
    await runRandomSteps({
      seeds,
      stepsPerRun: 120,
      async start() {
        const made = createServiceWorld();
        const answers: { resolve(value: unknown): void; reject(error: Error): void }[] = [];
        let sequence = 0;
        const startProvider = async (): Promise<TestPlugin> => {
          const served = notes(made.refs, () => provider.principal, {
            open: () => new Promise((resolve, reject) => answers.push({ resolve, reject })),
          });
          const provider: TestPlugin = await made.run({ id: 'provider', provides: [served] });
          return provider;
        };
        const startConsumer = () => made.run({ id: `consumer${++sequence}`, requires: REQUIRES });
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
          const given = random.chance(0.1) ? current.refs.give('somebody') : current.refs.give(consumer.principal);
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
          current.model.set(consumer, others);
        },
        time: async ({ clock }) => clock.advance(11_000),
        async consumerEnds(current, random) {
          if (random.chance(0.6)) return;
          const index = random.below(current.consumers.length);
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
          current.model.clear();
          await settle();
          // What was answered before can still arrive, and then holds nothing.
          for (const { consumer, value } of current.undelivered.splice(0)) consumer.undelivered(value);
          current.provider = await current.startProvider();
          await settle();
        },
      },
      check({ model, copies, undelivered, calls }) {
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
        await Promise.all(calls);
        await settle();
        const held = [PluginServiceHandles.applicationCount, PluginServiceHandles.applicationReservations];
        const lent = serviceRefChildLedger.applicationHeld('ResourceRef');
        expect([...held, lent, refs.children.size, clock.pendingTimers]).toEqual([0, 0, 0, 0, 0]);
      },
    });
  }, 60_000);
});
