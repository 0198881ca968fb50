/**
 * What a plugin meets when it uses another's service, whoever carries the call: the host process or the window. Each
 * case runs on a road of its own and answers what must be equal to `expected`.
 */
import { mintPluginRefHandle, type PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { AdmittedServiceAsset } from '#contracts/plugin-api/services/asset-admission.ts';
import { compileBuiltinServiceAsset } from '#contracts/plugin-api/services/builtin/contract.ts';
import { compileServiceWireContract } from '#contracts/plugin-api/services/wire/contract.ts';
import { BUILTIN_SERVICE_API, SERVICE_HANDLE_TOKEN } from '../holdings/handle-values.ts';
import { LEGACY_HOST_CALLBACK_TOKEN, LEGACY_WORKER_CALLBACK_TOKEN } from '../legacy-values.ts';

// A sample's own data, as in a plugin's code.
type Loose = any; // oxlint-disable-line typescript/no-explicit-any
export type RoadOperation = (request: Loose, message: Loose) => unknown;

export interface RoadPluginOptions {
  readonly id: string;
  readonly provides?: readonly {
    readonly asset: AdmittedServiceAsset;
    readonly operations: Readonly<Record<string, RoadOperation>>;
  }[];
  readonly requires?: readonly object[];
  /**
   * The cases set this on both sides when they use BOARD, a builtin asset, and leave it out for
   * the wire contracts.
   */
  readonly product?: boolean;
}

export interface RoadPlugin {
  readonly principal: string;
  /** Every message that its worker has got. */
  readonly heard: readonly Loose[];
  /**
   * Rejects when the call fails. `outcomeOf` reads the error's `code` first and its `message`
   * otherwise, so a road must put the service code in one of them.
   */
  call(method: string, args: readonly unknown[], signal?: AbortSignal): Promise<Loose>;
  send(message: object): void;
  /**
   * Calls still open must settle after this, or the cases that await them would hang: a waiting
   * read as `service_provider_unavailable`, an unanswered keyed write as `outcome_unknown`.
   */
  end(): void;
}

export interface ServiceRoad {
  /** Starts a plugin, publishes what it provides, and joins it. */
  run(options: RoadPluginOptions): Promise<RoadPlugin>;
  readonly refs: { give(principal: string): PluginRef; holds(principal: string, ref: PluginRef): boolean };
  readonly clock: { advance(ms: number): Promise<void> };
}

/**
 * `expected` is compared by structure, so a case returns plain data, or a Set where the order of
 * answers is not part of the promise.
 */
export interface ServiceRoadCase {
  readonly name: string;
  readonly expected: unknown;
  run(road: ServiceRoad): Promise<unknown>;
}

const limits = { requestBytes: 1024, responseBytes: 1024 };
/**
 * Spread first into each operation, so that `open` and `turn` can replace `limits` with a copy
 * that also counts refs. The timeout case advances the clock by exactly this `timeoutMs`.
 */
const common = { limits, timeoutMs: 30_000 };
const text = { type: 'string' };
/**
 * In these samples a handle or resource in a request lives for the `call`, and one in a response
 * for the `receiver-scope`.
 */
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

/**
 * Each operation carries one trait that a case leans on: `read` names an error, `write` takes a
 * key, `wait` can be cancelled, `open` makes the page handle that `turn` needs, and `turn`
 * declares the event. Changing a trait here changes what the cases expect.
 */
export const NOTES = compileServiceWireContract({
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
/**
 * The digest is taken from the compiled contract, so an edit to NOTES carries over to its
 * consumers here without a second change.
 */
export const REQUIRES_NOTES = [{ id: 'notes', name: 'sample.notes', version: 1, contractDigest: NOTES.digest }];

const GLOSSARY = compileServiceWireContract({
  schemaVersion: 1,
  name: 'sample.glossary',
  consumerVersion: 1,
  operations: { define: { ...common, effect: 'read', request: text, response: text } },
});

/**
 * Requests of the builtin sample are tuples of arguments, so a call without arguments needs a
 * tuple with no items.
 */
const empty = { type: 'tuple', items: [] };
/**
 * Only `open` is reached directly; `size` and `watch` are methods of the object that it returns.
 * The `argument: 0` of the event points at the function in the request tuple of `watch`, and
 * `dispose` in the response is what ends the watch.
 */
const BOARD = compileBuiltinServiceAsset({
  schemaVersion: 1,
  profile: 'builtin-v3',
  name: 'sample.board',
  providerVersion: 2,
  consumerVersion: 2,
  compatibility: { from: 1, to: 2 },
  requiredApiMethods: ['open'],
  operations: {
    open: { ...common, request: empty, response: { type: 'api', methods: ['size', 'watch'] } },
    size: { ...common, request: empty, response: { type: 'number' } },
    watch: {
      ...common,
      request: { type: 'tuple', items: [{ type: 'function' }] },
      response: { type: 'object', properties: { dispose: { type: 'function' } }, required: ['dispose'] },
      responseHandle: { close: 'dispose' },
      events: [{ argument: 0, schema: { type: 'tuple', items: [text] }, maxBytes: 64 }],
    },
  },
});

export function notesProvider(
  refs: ServiceRoad['refs'],
  principal: () => string,
  more: Readonly<Record<string, RoadOperation>> = {},
) {
  // Shared by `write` and `open`, so a write before an open also moves the number in the next page
  // handle.
  let made = 0;
  const operations: Readonly<Record<string, RoadOperation>> = {
    read: (word) => {
      if (word === 'none') throw new Error('note_unknown');
      return `read ${word}`;
    },
    write: (word) => `${word} ${++made}`,
    // Settles only on an abort that comes after the listener is added. A call that reaches its end
    // some other way leaves this promise pending, and no case expects to see `late`.
    wait: (_word, { signal }) =>
      new Promise((resolve) => signal.addEventListener('abort', () => resolve('late'), { once: true })),
    open: () => {
      // The handle is `cb:` with 43 characters after it, 37 letters and six digits. The first one
      // made ends in 000001, so `turn` answers `turned 01`.
      const page = { handle: `cb:${'p'.repeat(37)}${String(++made).padStart(6, '0')}`, revision: 'r'.repeat(43) };
      return { page, copy: refs.give(principal()) };
    },
    turn: (page) => `turned ${page.handle.slice(-2)}`,
    ...more,
  };
  return { asset: NOTES, operations, made: () => made };
}

/** Lets everything that is due run. */
export async function roadSettled(): Promise<void> {
  // Each turn waits for a message event, which comes after the promise callbacks already queued.
  // Three turns let a message, its answer and what follows from it pass. No timer is involved, so
  // the wait does not depend on the road's clock.
  for (let turn = 0; turn < 3; turn += 1) {
    const { port1, port2 } = new MessageChannel();
    await new Promise((resolve) => {
      // Assigning `onmessage` also starts the port; with `addEventListener` it would need a call
      // to `start`.
      port1.onmessage = resolve;
      port2.postMessage(null);
    });
    // An open port with a listener can keep a Node process alive.
    port1.close();
  }
}

/**
 * Never rejects on a failed call, so a case can hold the promise while it does other things and
 * compare failures as text. The value `fine` becomes `answered "fine"`, with the quotes of JSON.
 */
export async function outcomeOf(work: Promise<unknown>): Promise<string> {
  return work.then(
    (value) => `answered ${JSON.stringify(value)}`,
    (error: { readonly code?: string; readonly message: string }) => error.code ?? error.message,
  );
}

/**
 * Works for plugins started with REQUIRES_NOTES, whose requirement id is `notes`. Without a
 * control object the argument list ends after the request rather than carrying an undefined fifth
 * item.
 */
function use(plugin: RoadPlugin, operation: string, request: unknown, control?: object, signal?: AbortSignal) {
  const args = ['notes', 1, operation, [request], ...(control ? [control] : [])];
  return plugin.call('services.call', args, signal);
}

async function pair(road: ServiceRoad, more: Readonly<Record<string, RoadOperation>> = {}) {
  // The arrow reads `provider` before the line that declares it, which holds only because `open`
  // runs later. Called while the provider is still starting, it would throw a ReferenceError.
  const served = notesProvider(road.refs, () => provider.principal, more);
  const provider: RoadPlugin = await road.run({ id: 'provider', provides: [served] });
  const consumer = await road.run({ id: 'consumer', requires: REQUIRES_NOTES });
  // The provider is up before the consumer starts, and this wait lets the messages between them
  // arrive, so that the first call of a case finds its service.
  await roadSettled();
  const outcome = (...call: [operation: string, request: unknown, control?: object, signal?: AbortSignal]) =>
    outcomeOf(use(consumer, ...call));
  return { provider, consumer, served, outcome };
}

export const SERVICE_ROAD_CASES: readonly ServiceRoadCase[] = [
  {
    name: 'what a contract forbids reaches neither side',
    async run(road) {
      // Each read that reaches the provider takes one answer: 2000 characters exceed the response
      // limit of 1024, an object is not text, and the third passes. A forbidden read that got
      // through would use one up and shift the rest.
      const answers = ['x'.repeat(2000), { no: 1 }, 'fine'];
      const { provider, outcome } = await pair(road, { read: () => answers.shift() });
      const forbidden: Parameters<typeof outcome>[] = [
        ['read', 1],
        ['read', 'x'.repeat(1025)],
        ['erase', 'a'],
        ['read', 'a', { idempotencyKey: 'k' }],
        ['turn', { handle: 'h'.repeat(43), revision: 'r'.repeat(43) }],
        ['read', 'a', { parentCall: 'scall:1' }],
        ['read', 'a', { binding: 'provider/sample.notes@1:1', selectionRevision: 99 }],
      ];
      const refused = [];
      // One at a time, so that `refused` keeps the order of the rows above.
      for (const call of forbidden) refused.push(await outcome(...call));
      // Counted before the permitted reads below, which do reach the provider.
      const served = provider.heard.filter(({ type }) => type === 'invoke-service').length;
      const answered = [await outcome('read', 'a'), await outcome('read', 'a'), await outcome('read', 'a')];
      return { refused, served, answered };
    },
    expected: {
      refused: [
        'service_request_invalid',
        'service_request_limit_exceeded',
        'service_operation_undeclared',
        'service_idempotency_key_unexpected',
        'service_handle_invalid',
        'service_call_parent_invalid',
        'service_selection_stale',
      ],
      served: 0,
      answered: ['service_response_limit_exceeded', 'service_response_invalid', 'answered "fine"'],
    },
  },
  {
    name: 'only a failure that the contract names keeps its code',
    async run(road) {
      // The first is listed in the errors of `read`. The second has the form of a code but is not
      // listed, and the third is free text; the consumer must see neither of them, only a general
      // code.
      const errors = ['note_unknown', 'other_failure', 'at /home/someone'];
      const { outcome } = await pair(road, {
        read() {
          throw new Error(errors.shift());
        },
      });
      return [await outcome('read', 'a'), await outcome('read', 'a'), await outcome('read', 'a')];
    },
    expected: ['note_unknown', 'provider_protocol_error', 'service_operation_failed'],
  },
  {
    name: 'a keyed write is made once, and never after an end that nobody saw',
    async run(road) {
      const { outcome, provider } = await pair(road, {
        wait: () => 'unused',
        // The promise for `lost` never settles, so only the end of the provider can settle that
        // write.
        write: (word) => (word === 'lost' ? new Promise(() => undefined) : `wrote ${word}`),
      });
      const key = { idempotencyKey: 'k' };
      // Both go out before either is answered. They must share one invocation and one answer,
      // which is why `written` is 1.
      const twice = await Promise.all([outcome('write', 'a', key), outcome('write', 'a', key)]);
      const writes = () => provider.heard.filter(({ type }) => type === 'invoke-service').length;
      const written = writes();
      // The same key with another request is refused, not answered with the result stored for `a`.
      const other = await outcome('write', 'b', key);
      const lost = outcome('write', 'lost', { idempotencyKey: 'l' });
      // Lets the write reach the provider before it ends; the outcome is unknown only because the
      // work may have begun.
      await roadSettled();
      provider.end();
      const ends = [await lost, await outcome('write', 'lost', { idempotencyKey: 'l' })];
      return { twice, written, other, first: ends[0] };
    },
    expected: {
      twice: ['answered "wrote a"', 'answered "wrote a"'],
      written: 1,
      other: 'service_idempotency_key_reused',
      first: 'outcome_unknown',
    },
  },
  {
    name: 'a handle and a lent ref serve their consumer alone, and a handle ends with its provider',
    async run(road) {
      const { consumer, provider, outcome } = await pair(road);
      const { page, copy } = await use(consumer, 'open', road.refs.give(consumer.principal));
      // The provider gave `copy` to its own principal, so the consumer holds it only if the road
      // lent it on along with the answer.
      const isLent = road.refs.holds(consumer.principal, copy);
      const turned = await outcome('turn', page);
      // The thief has the same requirement as the consumer, so its refusals come from who owns the
      // handle and the ref, not from a service that it cannot reach.
      const thief = await road.run({ id: 'thief', requires: REQUIRES_NOTES });
      const stolen = [
        await outcomeOf(use(thief, 'turn', page)),
        await outcomeOf(thief.call('services.closeHandle', [page])),
        await outcomeOf(use(thief, 'open', copy)),
      ];
      // Closes a second page, so that the first is still open when the provider ends and can show
      // that this end alone kills it.
      const second = await use(consumer, 'open', road.refs.give(consumer.principal));
      await consumer.call('services.closeHandle', [second.page]);
      const closed = await outcome('turn', second.page);
      provider.end();
      // The same id serves again. The old page must stay dead all the same, while a plain read
      // works without a restart of the consumer.
      await road.run({ id: 'provider', provides: [notesProvider(road.refs, () => '')] });
      return { isLent, turned, stolen, closed, dead: await outcome('turn', page), next: await outcome('read', 'a') };
    },
    expected: {
      isLent: true,
      turned: 'answered "turned 01"',
      stolen: ['service_handle_invalid', 'service_handle_invalid', 'service_ref_not_delegable'],
      closed: 'service_handle_invalid',
      dead: 'service_handle_invalid',
      next: 'answered "read a"',
    },
  },
  {
    name: 'a call ends with its caller, its time or its provider',
    async run(road) {
      const { consumer, provider } = await pair(road);
      const caller = new AbortController();
      const given = outcomeOf(use(consumer, 'wait', 'a', undefined, caller.signal));
      const slow = outcomeOf(use(consumer, 'wait', 'a'));
      // Both calls must be under way before the abort. Only `given` carries the signal, so `slow`
      // goes on until its time is up.
      await roadSettled();
      caller.abort();
      const cancelled = await given;
      await road.clock.advance(30_000);
      const late = await slow;
      // Started after the clock has moved, so its own 30 seconds are untouched and the end of the
      // provider is what settles it.
      const outer = outcomeOf(use(consumer, 'wait', 'a'));
      await roadSettled();
      provider.end();
      return [cancelled, late, await outer];
    },
    expected: ['service_call_cancelled', 'service_operation_timeout', 'service_provider_unavailable'],
  },
  {
    name: 'a requirement of all gets every provider, each by its name',
    async run(road) {
      const provide = (id: string) =>
        road.run({ id, provides: [{ asset: GLOSSARY, operations: { define: (word) => `${word} by ${id}` } }] });
      await provide('first');
      await provide('second');
      const requires = [
        { id: 'every', name: 'sample.glossary', version: 1, selection: 'all', contractDigest: GLOSSARY.digest },
      ];
      const consumer = await road.run({ id: 'consumer', requires });
      await roadSettled();
      // The last message counts, since the bindings may change as providers join. Its revision
      // goes back with each call; a stale one is refused, as the first case shows with 99.
      const { bindings, selectionRevision } = consumer.heard.findLast(({ type }) => type === 'service-changed');
      const answers = (bindings as string[]).map((binding) =>
        consumer.call('services.call', ['every', 1, 'define', ['ebb'], { binding, selectionRevision }]),
      );
      // A Set, because the order of the bindings is not promised. If both bindings led to one
      // provider, the Set would have one member and the comparison would fail.
      return new Set(await Promise.all(answers));
    },
    expected: new Set(['ebb by first', 'ebb by second']),
  },
  {
    name: 'what is opened for a consumer that has ended meanwhile is closed',
    async run(road) {
      const local = { handle: `cb:${mintPluginRefHandle()}`, revision: mintPluginRefHandle() };
      // Holds the answer to `open` back, so that the consumer can end while the object is still
      // being made.
      const answer = Promise.withResolvers<unknown>();
      const operations = { open: () => answer.promise, size: () => 0, watch: () => null };
      const provider = await road.run({ id: 'provider', product: true, provides: [{ asset: BOARD, operations }] });
      const requires = [{ id: 'board', name: 'sample.board', version: 2 }];
      const consumer = await road.run({ id: 'consumer', product: true, requires });
      await roadSettled();
      const opening = outcomeOf(consumer.call('services.call', ['board', 2, 'open', []]));
      // The provider must have received `open` before the consumer ends, or there would be nothing
      // to close.
      await roadSettled();
      consumer.end();
      answer.resolve({ [BUILTIN_SERVICE_API]: local });
      await opening;
      await roadSettled();
      // The handle is minted in the case, so its length is compared: three characters of `cb:` and
      // 43 of the handle make 46. A single entry also means that the object was closed once.
      return provider.heard.filter(({ type }) => type === 'invoke-callback').map(({ callbackId }) => callbackId.length);
    },
    expected: [46],
  },
  {
    name: 'events come in order, to whoever uses their provider',
    async run(road) {
      const { consumer, provider } = await pair(road);
      const other = await road.run({ id: 'other' });
      // Sent without waiting in between, so that the order has to be kept by the road and not by
      // the pace of the sender.
      for (let count = 0; count < 40; count += 1) {
        provider.send({ type: 'service-emit', name: 'sample.notes', version: 1, event: 'turned', args: [`${count}`] });
      }
      const eventsOf = ({ heard }: RoadPlugin): string[] =>
        heard.filter(({ type }) => type === 'service-event').map(({ args }) => args[0]);
      // Stops as soon as all 40 have come, and after 20 rounds at the latest, so a lost event
      // fails the comparison instead of hanging the case.
      for (let turn = 0; turn < 20 && eventsOf(consumer).length < 40; turn += 1) await roadSettled();
      return { heard: eventsOf(consumer).join(), others: eventsOf(other) };
    },
    expected: { heard: Array.from({ length: 40 }, (_, count) => count).join(), others: [] },
  },
  {
    name: 'an object of the product’s own is called, watched with a callback, and let go',
    async run(road) {
      const local = { handle: `cb:${mintPluginRefHandle()}`, revision: mintPluginRefHandle() };
      const operations: Readonly<Record<string, RoadOperation>> = {
        open: () => ({ [BUILTIN_SERVICE_API]: local }),
        // Gives 3 only if the handle that the consumer sends is turned back into the provider's
        // own `local` handle on the way.
        size: (_request, { apiHandle }) => (apiHandle?.handle === local.handle ? 3 : -1),
        watch(listener, { apiHandle }) {
          const callbackId = listener[LEGACY_HOST_CALLBACK_TOKEN];
          // Sent before `watch` has returned, so an event raised during the call itself must still
          // reach the listener. `provider` is declared further down, but is set by the time a
          // consumer can call.
          provider.send({ type: 'service-callback', requestId: 'event', callbackId, args: ['moved'] });
          return { dispose: { [LEGACY_WORKER_CALLBACK_TOKEN]: apiHandle ? 'end-of-watch' : 'wrong' } };
        },
      };
      const provider = await road.run({ id: 'provider', product: true, provides: [{ asset: BOARD, operations }] });
      const requires = [{ id: 'board', name: 'sample.board', version: 2 }];
      const consumer = await road.run({ id: 'consumer', product: true, requires });
      await roadSettled();
      const call = (operation: string, args: readonly unknown[], control?: object) =>
        consumer.call('services.call', ['board', 2, operation, args, ...(control ? [control] : [])]);
      // `ref` is the consumer's handle for the object, and the later calls pass it as `apiHandle`
      // to say which object they mean.
      const { ref: apiHandle, methods } = (await call('open', []))[BUILTIN_SERVICE_API];
      const size = await call('size', [], { apiHandle });
      const watch = await call('watch', [{ [LEGACY_WORKER_CALLBACK_TOKEN]: 'listener' }], { apiHandle });
      await roadSettled();
      const calledBack = ({ heard }: RoadPlugin) =>
        heard.filter(({ type }) => type === 'invoke-callback').map(({ callbackId, args }) => [callbackId, ...args]);
      // The watch is closed before the object it came from, and `ended` expects the provider to
      // hear of them in that order.
      await consumer.call('services.closeHandle', [watch.dispose[SERVICE_HANDLE_TOKEN]]);
      await consumer.call('services.closeHandle', [apiHandle]);
      // The object's handle is minted in the case, so a fixed word takes its place; an id that
      // matches nothing stays as it is and shows up in the comparison.
      const ended = calledBack(provider).map(([id]) => (id === local.handle ? 'object' : id));
      return { methods, size, heard: calledBack(consumer), ended };
    },
    expected: {
      methods: ['size', 'watch'],
      size: 3,
      heard: [['listener', 'moved']],
      ended: ['end-of-watch', 'object'],
    },
  },
];
