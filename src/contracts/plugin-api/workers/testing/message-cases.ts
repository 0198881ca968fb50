/** Messages with the verdict that every process must give them. All of them survive a `MessagePort`. */
import { BROKER_RESULT_ENCODING_LIMITS, BROKER_RESULT_MAX_CHUNKS } from '../broker-results.ts';
import { PLUGIN_LANE_CODES } from '../lanes/limits.ts';
import { isPluginWorkerClientMessage, isPluginWorkerHostMessage } from '../messages/table.ts';
import { PLUGIN_RUNTIME_PROFILES } from '../runtime-profiles.ts';

/**
 * The side whose messages the case belongs to, or 'refused' for one that neither side may send.
 */
export type Verdict = 'host' | 'worker' | 'refused';
type Members = Readonly<Record<string, unknown>>;

/**
 * One message and the answer that `verdictOf` must give for it. Names can repeat, as
 * `broker-result {}` does, since two calls of `cases` start from that type; don't use them as
 * keys.
 */
export interface MessageCase {
  readonly name: string;
  readonly message: Members;
  readonly verdict: Verdict;
}

/**
 * Asks both message tests and gives a side only when exactly one of them accepts. A message that
 * both accept is 'refused', so a form that slips into the wrong table as well fails its good cases
 * instead of passing unnoticed.
 */
export function verdictOf(message: unknown): Verdict {
  if (isPluginWorkerHostMessage(message)) return isPluginWorkerClientMessage(message) ? 'refused' : 'host';
  return isPluginWorkerClientMessage(message) ? 'worker' : 'refused';
}

/** A good message, the changes that leave it good, and those that spoil it. An absent member is taken out. */
function cases(from: Verdict, type: string, members: Members, good: Members[], bad: Members[]): MessageCase[] {
  // Later spreads win, so a change can replace even `protocol`. A member set to undefined is
  // filtered out: `{ commands: undefined }` tests an init without `commands`. The filter sees the
  // top level only, so an undefined inside `args` or a snapshot stays in the message. The replacer
  // writes undefined as text, because JSON would drop the member and name that case `init {}`. NaN
  // and Infinity still both read as null in a name.
  const changed = (verdict: Verdict) => (change: Members) => ({
    name: `${type} ${JSON.stringify(change, (_key, value: unknown) => value ?? String(value)).slice(0, 80)}`,
    message: Object.fromEntries(
      Object.entries({ protocol: 3, type, ...members, ...change }).filter(([, value]) => value !== undefined),
    ),
    verdict,
  });
  // Tried on each base, so every form given to `cases` must insist on protocol 3 and refuse
  // members that it doesn't know. A form that gets a member called `extra` or `sessionId` needs
  // another example here.
  const alwaysBad = [{ protocol: 2 }, { extra: 1 }, { sessionId: 'left on' }];
  // The empty change tests the base itself. Without it, a base that is already bad would have all
  // its spoiled variants refused for the wrong reason. `activated`, with no good change and one
  // bad one, gives 1 + 3 + 1 = 5 cases.
  return [...[{}, ...good].map(changed(from)), ...[...alwaysBad, ...bad].map(changed('refused'))];
}

/**
 * Fills each place, so the list has no holes, unlike `Object.assign([], { length: 1 })` among the
 * cases.
 */
function many<T>(count: number, item: (index: number) => T): T[] {
  return Array.from({ length: count }, (_, index) => item(index));
}

/**
 * The ids differ from each other, because some lists refuse duplicates: `ids(257)` as `commands`
 * then fails by its length alone, just after `ids(256)` has passed.
 */
const ids = (count: number) => many(count, (index) => `id${index}`);
/**
 * 43 characters, as many as the revision below. Between them the two bring in `-` and `_`, the
 * signs in which URL-safe Base64 differs from the plain alphabet.
 */
const handle = `-${'a'.repeat(42)}`;
const ref = { handle, revision: '_'.repeat(43) };
const requestId = 'h:1';
/**
 * A chunk that isn't final must be nearly full: `chunkBytes - 3` bytes pass and `chunkBytes - 4`
 * don't, since a UTF-8 character of up to 4 bytes that no longer fits leaves at most 3 bytes free.
 * The limit counts bytes, not characters: `é` takes 2, so `chunkBytes / 2` of them fill a chunk
 * and `chunkBytes` of them are twice too much.
 */
const { chunkBytes, bytes } = BROKER_RESULT_ENCODING_LIMITS;
const english = { tag: 'en', entries: { hello: 'Hello' } };
/**
 * Has to be one constant: `[shared, shared]` holds the same object twice, which `[{}, {}]` would
 * not. Structured cloning keeps that identity, so the receiver meets it too.
 */
const shared = {};
/**
 * `stderr` may be null, but a `stdout` of undefined is refused.
 */
const snapshot = { revision: 0, state: 'running', inputState: 'open', inputRevision: 0, stdout: ref, stderr: null };
/**
 * Belongs to the process `handle`: an exit that carries it passes under that `processId` and is
 * refused under `ref.revision`.
 */
const notice = { process: ref, snapshot, requestId };
/**
 * Changes are merged at the top level only, so a case that alters one member must spread `run`
 * into a whole new `descriptor`.
 */
const run = { scopeKey: 'project', occurrence: 'catch-up', runOrdinal: 0 };
/**
 * Good as the feature `chart` and refused as `other`, with the same address both times.
 */
const featureUrl = `vorn-plugin-container://${'0'.repeat(32)}/feature/00000000-0000-4000-8000-00000000000a/${'f'.repeat(32)}/chart.mjs`;
/**
 * Taken from the profile that also sets the upper bound in the budget's test, so this value and
 * the refused one above it move along when the profile changes.
 */
const largestLane = PLUGIN_RUNTIME_PROFILES.large.laneBytes;

/**
 * The least that an init message needs in these cases, without `protocol` and `type`, which
 * `cases` adds. A change to `plugin` has to spread `INIT.plugin`, or it would lose the id and
 * version as well.
 */
export const INIT = { plugin: { id: 'sample', version: '1.0.0' }, source: '', commands: ['sample.hello'] };

// oxfmt-ignore
export const MESSAGE_CASES: readonly MessageCase[] = [
  ...['constructor', '__proto__', 'toString', 'no-such-type', 3].map((type): MessageCase => (
    { name: `type ${type}`, message: { protocol: 3, type }, verdict: 'refused' })),

  ...cases('host', 'init', INIT,
    [{ commands: [] }, { commands: ids(256) }, { devicePixelRatio: 8 }, { platform: 'win32' }, { features: { chart: featureUrl } },
      { hostVersion: '2.3.0', served: ['ui.pick', '$a._b'] }, { locale: english },
      { locale: { tag: 'ru', entries: {}, fallbacks: [english] } },
      { language: 'ru', settings: { depth: 2 }, folders: ['/p'], homeDir: '/h', userDataDir: '/u', hidden: true, theme: null }],
    [{ commands: undefined }, { commands: ids(257) }, { commands: ['a', 'a'] }, { platform: '' }, { platform: 'Linux' },
      ...[0, -1, 8.0001, NaN, Infinity].map((devicePixelRatio) => ({ devicePixelRatio })),
      { hostVersion: '2.3.0' }, { served: [] },
      ...[['a', 'a'], ['a..b'], ['a.constructor'], ['a'.repeat(257)], ids(2049)].map((served) => ({ hostVersion: '1', served })),
      { plugin: { ...INIT.plugin, tier: 'product' } }, { source: 'x'.repeat(5_242_881) }, { settings: [] },
      { features: { other: featureUrl } }, { folders: ['a\0'] },
      { locale: { ...english, fallbacks: [] } }, { locale: { ...english, fallbacks: [{ tag: 'EN', entries: {} }] } },
      { locale: { tag: 'en', entries: { nested: {} } } }]),
  ...cases('worker', 'activated', {}, [], [{ requestId }]),
  ...cases('worker', 'activation-failed', { error: '' }, [{ error: 'x'.repeat(2000) }], [{ error: 'x'.repeat(2001) }]),
  ...cases('worker', 'ready-result', { requestId, ok: true }, [{ ok: false, error: 'no' }],
    [{ error: 'no' }, { ok: false }, { ok: 'true' }, { requestId: '' }, { requestId: '#init' }]),
  ...cases('host', 'runtime-budget', { revision: 1, backgroundSlots: 2, observerSlots: 1 },
    [{ laneBytes: 2 ** 19 }, { laneBytes: largestLane }],
    [{ revision: 0 }, { revision: 1.5 }, { observerSlots: 3 }, { observerSlots: -0 }, { laneBytes: 2 ** 19 - 1 }, { laneBytes: largestLane + 1 }]),
  ...cases('host', 'setting-changed', { key: 'depth', value: null }, [{ value: undefined, removed: true }],
    [{ removed: true }, { value: undefined }]),
  ...cases('host', 'language-changed', { language: 'en' }, [{ locale: english, epoch: 0, seq: 1 }], [{ language: 'English' }]),
  ...cases('worker', 'log', { level: 'warn', text: 'careful' }, [], [{ level: 'fatal' }]),

  ...cases('worker', 'broker-call', { requestId: handle, method: 'ui.confirm', args: ['Sure?'] },
    // The broker answers these with a failure; they don't end the plugin.
    [{ method: 'future.method' }, { args: [] }, { invocationId: 'scall:1' }],
    [{ args: undefined }, { args: { length: 0 } }, { args: [undefined] }, { args: [new Uint8Array(1)] }, { args: [shared, shared] },
      { args: [new Date(0)] }, { args: [JSON.parse('{"__proto__":null}')] }, { method: { toString: 1 } }, { invocationId: null }]),
  ...cases('host', 'broker-result', { requestId, ok: true, value: null }, [{ value: -0 }], [{ value: undefined }, { value: NaN }, { error: 'no' }]),
  ...cases('host', 'broker-result', { requestId, ok: false, error: 'no' },
    [{ code: 'method_unsupported' }, { code: 'plugin_broker_timeout' }], [{ error: undefined }, { code: 'ENOENT' }]),
  ...cases('host', 'broker-result-chunk', { requestId, index: 0, text: 'x', final: true },
    [{ final: false, text: 'x'.repeat(chunkBytes - 3) }, { text: 'é'.repeat(chunkBytes / 2) }],
    [{ index: -0 }, { index: BROKER_RESULT_MAX_CHUNKS }, { text: '' }, { final: false, text: 'x'.repeat(chunkBytes - 4) },
      { text: 'é'.repeat(chunkBytes) }]),
  ...cases('host', 'broker-result-complete', { requestId, chunks: 1, bytes }, [], [{ chunks: 0 }, { bytes: bytes + 1 }]),

  ...cases('host', 'invoke-command', { requestId, command: 'sample.hello', deadlineMs: 1 }, [], [{ deadlineMs: 0 }]),
  ...cases('worker', 'command-result', { requestId, ok: true, value: null }, [], [{ value: undefined }, { ok: false }]),
  ...cases('host', 'invoke-schedule', { requestId, task: 'sync', descriptor: run, deadlineMs: 1 },
    [{ descriptor: { ...run, rootId: 'r', scheduledForMs: -1 } }],
    [{ scopeKey: '' }, { runOrdinal: -1 }, { runOrdinal: 1.5 }, { occurrence: 'manual' }, { token: 't' }]
      .map((change) => ({ descriptor: { ...run, ...change } }))),
  ...cases('host', 'invoke-service', { requestId, name: 'acme.spell', version: 1, operation: 'check', args: [] },
    [{ version: 1000, maxHandles: 16, consumerVersion: 1, caller: 'sample', apiHandle: ref, args: ids(16) }],
    [{ version: 0 }, { version: 1001 }, { maxHandles: 17 }, { consumerVersion: 1.5 }, { args: ids(17) }, { args: [NaN] },
      { apiHandle: { handle, revision: 'a b' } }, { operation: 'constructor' }, { name: 'a b' }]),
  ...cases('host', 'service-changed', { name: 'spell', available: true, operations: ['check'] },
    [{ events: ['found', 'found'], contract: '{}', version: 1, reason: null, selectionRevision: 1, availabilityRevision: 0,
      revisionCursor: { selectionRevision: 1, availabilityRevision: 0, token: handle } }, { bindings: [] }],
    [{ operations: ['check', 'check'] }, { name: '' }, { revisionCursor: {} }, { selectionRevision: -1 }]),
  ...cases('host', 'service-event', { name: 'spell', event: 'found', args: [1] }, [{ eventId: 'e', selectionRevision: 1 }],
    [{ args: ids(17) }, { event: 'constructor' }]),
  ...cases('worker', 'service-event-ack', { eventId: 'e' }, [], [{ eventId: '' }]),
  ...cases('worker', 'service-emit', { name: 'acme.spell', version: 1, event: 'found', args: [{}] }, [], [{ version: 0 }, { args: [NaN] }]),
  ...cases('worker', 'service-mirror', { name: 'acme.spell', version: 1, values: { state: null } }, [],
    [{ values: JSON.parse('{"__proto__":1}') }, { values: [] }]),
  ...cases('host', 'service-handle-adopt', { ref }, [{ ref: { ...ref, handle: `cb:${handle}` } }], [{ ref: { handle } }]),

  ...cases('worker', 'subscription-control', { kind: 'fs', revision: 1, entries: [{ id: 'a', filter: { root: ref, include: ids(16) } }] },
    [{ kind: 'fileSave' }, { kind: 'editorDoc', entries: ids(64).map((id) => ({ id })) }],
    [{ kind: 'theme' }, { revision: 0 }, { entries: ids(65).map((id) => ({ id })) }, { entries: [{ id: 'a' }, { id: 'a' }] },
      { entries: Object.assign([], { length: 1 }) },
      ...[{ include: ids(17) }, { exclude: ['../x'] }, { root: { ...ref, kind: 'RootRef' } }].map((filter) => ({ entries: [{ id: 'a', filter }] }))]),
  ...cases('host', 'theme-changed', { theme: {} }, [{ seq: 2 ** 32, initial: true, subscriptionRevision: 1 }],
    [{ seq: 2 ** 32 + 1 }, { epoch: -1 }, { initial: false }, { subscriptionRevision: 1, subscriptionId: 'a' }]),
  ...cases('host', 'fs-changed', { paths: [], bulk: true }, [{ subscriptionRevision: 1, subscriptionId: 'a', paths: ['a.md'] }],
    [{ subscriptionRevision: 1 }, { subscriptionId: 'a' }, { bulk: undefined }]),
  ...cases('host', 'file-saved', { path: 'a.md' }, [], [{ subscriptionRevision: 1 }, { path: '' }]),
  ...cases('host', 'workspace-changed', { folders: ['/p'] }, [{ initial: true }], [{ subscriptionId: 'a' }]),

  ...cases('host', 'editor-doc', { truncated: false, text: '' }, [{ subscriptionRevision: 1, revision: 1 }],
    [{ revision: 1 }, { subscriptionRevision: 1 }, { truncated: undefined }]),
  ...cases('host', 'editor-doc', { truncated: false, subscriptionRevision: 1, revision: 2, baseRevision: 1, from: 1, to: 1, insert: 'x' }, [],
    [{ revision: 3 }, { from: 2 }, { text: 'x' }]),
  ...cases('host', 'process-output', { processId: handle, stream: 'stderr', chunk: '' }, [], [{ stream: 'stdin' }, { processId: '1' }]),
  ...cases('host', 'process-exit', { processId: handle, code: -1 }, [{ nativeState: notice }],
    [{ code: NaN }, { processId: ref.revision, nativeState: notice },
      { nativeState: { ...notice, snapshot: { ...snapshot, stdout: undefined } } }]),

  ...cases('worker', 'lane-credit', { messages: 1 }, [], [{ messages: 0 }, { messages: 1.5 }]),
  ...cases('worker', 'lane-fault', { code: PLUGIN_LANE_CODES.brokerResultRefused }, [], [{ code: PLUGIN_LANE_CODES.queueExhausted }]),
  ...cases('worker', 'view-event-ack', { requestId, ok: true }, [{ inlineDiffOutcome: 'deferred' }], [{ ok: undefined }, { inlineDiffOutcome: 1 }]),
  ...cases('worker', 'lifecycle-ack', { requestId, stage: 'fence', outcome: 'ok' },
    [{ outcome: 'failed', code: 'plugin_deactivate_failed' }], [{ code: 'plugin_deactivate_failed' }, { outcome: 'failed' }]),
];
