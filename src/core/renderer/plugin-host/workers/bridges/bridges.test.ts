/*
 * Tests the bridges and facades between a plugin worker and the host, mostly on a test generation
 * whose host calls are replaced by small fakes. A test starts work, uses `emit` to play the host's
 * events, and reads what was posted to the worker or passed to the fakes. Many cases turn on
 * order: an event before the start is answered, an end during a second start, or a disposal with
 * work still open. Where `capacityHolds()` is compared with an empty list, finished work must no
 * longer count as held.
 */
import { describe, expect, test, vi } from 'vitest';
import { MAX_PLUGIN_HTTP_STREAMS } from '#contracts/plugin-api/http/limits.ts';
import { PLUGIN_WORKER_LIMITS } from '#contracts/plugin-api/workers/limits.ts';
import { REF } from '#contracts/plugin-api/workers/testing/sample-calls.ts';
import type { LspDiagnostic } from '#contracts/shared/lsp/records.ts';
import { GIT_OPEN_RUN_LIMIT } from '#core/shared/plugin-api/git/runs.ts';
import { DiagnosticsStore } from '../../../model/diagnostics/diagnostics-store.ts';
import { refusing } from '../../api/facades/contract.ts';
import { createPackagesFacade, createToolsFacade } from '../../api/facades/installs.ts';
import { assertServiceEnvironmentOptions, sidecarCallFor } from '../../api/facades/services.ts';
import { createGitStatusProjectionReceiver } from './git-status.ts';
import { WorkerHttpStreamBridge } from './http-stream-bridge.ts';
import { createProblemsReader } from './problems-reader.ts';
import { WorkerProcessBridge } from './process-bridge.ts';
import { WorkerRepositoryBridge } from './repository-bridge.ts';
import { createTestGeneration } from './testing.ts';

// The second publish replaces the 5000 old entries while the first read is still pending, so the
// answer must hold the new entry alone, without its `data`. One entry above `arrayLength` makes
// the read reject instead of being cut short.
test('a plugin reads the newest problems, without what a server keeps in them, and is refused too many', async () => {
  const store = new DiagnosticsStore((path) => path);
  const publish = (...diagnostics: LspDiagnostic[]): void =>
    store.replaceSource('build', [{ filePath: '/a', diagnostics }]);
  const range = { start: { line: 0, character: 0 }, end: { line: 0, character: 1 } };
  const reader = createProblemsReader(store);
  const control = { signal: undefined, current: () => undefined };
  publish(...Array.from({ length: 5000 }, () => ({ range, message: 'old' })));
  const reading = reader.all(control);
  publish({ range, message: 'new', data: 'private' } as LspDiagnostic);
  expect(await reading).toEqual([{ path: '/a', diagnostics: [{ range, message: 'new' }] }]);
  expect(await reader.for('/a', control)).toEqual([{ range, message: 'new' }]);
  publish(...Array.from({ length: PLUGIN_WORKER_LIMITS.arrayLength + 1 }, () => ({ range, message: 'flood' })));
  await expect(reader.all(control)).rejects.toThrow('problem_snapshot_too_large');
});

describe('processes', () => {
  // Service and native processes share the lists of starts and stops, so a test sees both kinds in
  // the order of their calls.
  function setUp() {
    const starts: PromiseWithResolvers<object>[] = [];
    // `push` answers the new length, so the index less one is the entry just added: the first call
    // waits on `starts[0]`, the second on `starts[1]`. A test decides when each is answered.
    const start = () => starts[starts.push(Promise.withResolvers()) - 1]!.promise;
    const stopped: unknown[] = [];
    const stop = async (what: unknown) => void stopped.push(what);
    const host = createTestGeneration({ serviceStart: start, nativeStart: start, serviceStop: stop, nativeStop: stop });
    const released: string[] = [];
    const bridge = new WorkerProcessBridge({ ...host.link, release: (handle) => released.push(handle) });
    return { ...host, starts, stopped, released, bridge };
  }

  test('what a program writes before its start is answered arrives, and its end leaves nothing', async () => {
    const { bridge, starts, emit, posted, released, stopped } = setUp();
    const starting = bridge.start('p', 'echo', []);
    // The bridge has no id from the host yet, as the start is unanswered. It must keep the events
    // of `s` until the answer claims them, and drop those of `other`.
    emit('onServiceOutput', { id: 'other', stream: 'stdout', chunk: 'not ours' });
    emit('onServiceOutput', { id: 's', stream: 'stdout', chunk: 'hello' });
    emit('onServiceExit', { id: 's', code: 1, error: 'x'.repeat(3000) });
    starts[0]!.resolve({ id: 's' });
    await starting;
    // The process has already ended, so this stop must not reach the host: `stopped` stays empty
    // below.
    await bridge.stop('p');
    // The error of 3000 characters is cut to 2000 on its way to the worker.
    expect(posted).toEqual([
      { type: 'process-output', processId: 'p', stream: 'stdout', chunk: 'hello' },
      { type: 'process-exit', processId: 'p', code: 1, error: 'x'.repeat(2000) },
    ]);
    expect([released, stopped, bridge.capacityHolds()]).toEqual([['p'], [], []]);
  });

  test('a second start of a sidecar keeps its name when the first ends; the end stops also a late start', async () => {
    const { bridge, starts, emit, stopped } = setUp();
    // All three ask for the sidecar name `db`. With the native start after them, the answers are
    // `starts[0]` to `starts[3]` in this order.
    const [first, second, late] = ['a', 'b', 'c'].map((handle) => bridge.start(handle, '', [], { sidecar: 'db' }));
    const lateNative = bridge.startNative('r', 'tool', 'run', {}, undefined);
    starts[0]!.resolve({ id: 'one' });
    starts[1]!.resolve({ id: 'two' });
    await Promise.all([first, second]);
    // The name belongs to the latest start that was answered, so the end of `one` must not take it
    // from `two`.
    emit('onServiceExit', { id: 'one', code: 0 });
    expect(bridge.sidecarHandle('db')).toBe('two');
    // Disposal begins with two starts unanswered. Their processes come up afterwards, so each must
    // be stopped on arrival while its caller gets a rejection.
    const ending = bridge.dispose();
    starts[2]!.resolve({ id: 'three' });
    starts[3]!.resolve({ process: REF, stateEvents: true });
    await Promise.all([late, lateNative].map((start) => expect(start).rejects.toThrow('no longer running')));
    await ending;
    // The order of the stops is left open by the set; the length of 3 shows that none was stopped
    // twice.
    expect([stopped.length, new Set(stopped), bridge.capacityHolds()]).toEqual([3, new Set(['two', 'three', REF]), []]);
  });

  test('a native process that ends before its start is answered is told, and not stopped', async () => {
    const stop = vi.fn<() => void>();
    const snapshot = {
      revision: 1,
      state: 'exited',
      inputState: 'closed',
      inputRevision: 0,
      exitCode: 3,
      stdout: null,
      stderr: null,
    };
    const host = createTestGeneration({
      nativeStop: stop,
      async nativeStart(...args: unknown[]) {
        // The exit is told from inside the start call, before its answer, and carries the sixth
        // argument as the id, since the caller has no process ref yet.
        host.emit('onServiceExit', { id: args[5], code: 3, nativeState: { process: REF, snapshot } });
        return { process: REF, stateEvents: true };
      },
    });
    const bridge = new WorkerProcessBridge(host.link);
    await bridge.startNative('r', 'tool', 'run', {}, undefined);
    expect(bridge.capacityHolds()).toEqual([]);
    await bridge.dispose();
    expect(host.posted).toMatchObject([{ processId: REF.handle, code: 3, nativeState: { requestId: 'r' } }]);
    // The process was known to have ended when the start was answered, so disposal has nothing
    // left to stop.
    expect(stop).not.toHaveBeenCalled();
  });

  test('a missing secret is named', async () => {
    const { bridge, starts } = setUp();
    const starting = bridge.start('p', 'db', []);
    // The host answers this failure as a value and does not reject, so the bridge has to turn it
    // into an error that names the variable.
    starts[0]!.resolve({ ok: false, code: 'secret_missing', env: 'TOKEN' });
    await expect(starting).rejects.toThrow('service not started: the secret for TOKEN is missing');
  });

  // The rows break one rule each: 65 names where 64 are allowed, a name given twice, a name that
  // begins with a digit, and an unknown scope.
  test.each([
    [{ envUnset: Array.from({ length: 65 }, () => '1') }, 'at most 64 entries'],
    [{ envUnset: ['A', 'A'] }, 'unique environment variable names'],
    [{ envSecrets: { '1A': { key: 'k' } } }, "'1A' is not a valid"],
    [{ envSecrets: { A: { key: 'k', scope: 'world' } } }, 'envSecrets.A must be'],
  ])('bad environment options %# are refused', (options, text) => {
    expect(() => assertServiceEnvironmentOptions(options)).toThrow(text);
  });

  // A call can be bound to one host lane. Secrets win over package roots and go with network
  // endpoints, while transfers go with network endpoints but are refused beside package roots or
  // secrets.
  test.each([
    ['', 'Call'],
    ['packageRoots', 'BoundCall'],
    ['networkEndpoints', 'SecretCall'],
    ['secrets packageRoots', 'SecretCall'],
    ['transfers networkEndpoints', 'TransferCall'],
    ['transfers packageRoots', 'sidecar_package_binding_invalid: one host lane per call'],
    ['transfers secrets', 'sidecar_secret_binding_invalid: one host lane per call'],
  ])('a sidecar request with "%s" ends as %s', async (lanes, outcome) => {
    const names = ['Call', 'BoundCall', 'SecretCall', 'TransferCall'];
    // Each fake host method answers its own name, so the outcome tells which one was called.
    const { api } = createTestGeneration(
      Object.fromEntries(names.map((name) => [`serviceSidecar${name}`, () => name])),
    );
    // The empty row splits into one empty name, which matches no lane and leads to the plain call.
    const bound = Object.fromEntries(lanes.split(' ').map((lane) => [lane, {}]));
    const answer = sidecarCallFor(api, 's', 'bearer')('/', { method: 'GET', timeoutMs: 1 }, 'r', bound);
    expect(await answer.catch((error: Error) => error.message)).toBe(outcome);
  });
});

// `ids` collects the host's stream ids in the order of their starts, without the `bad` one, which
// rejects before it is added.
test('HTTP streams are bounded, end once, and are cancelled with the plugin', async () => {
  const [ids, cancelled]: [string[], string[]] = [[], []];
  const { link, emit, posted } = createTestGeneration({
    netStreamStart: async (id: string, { url }: { url: string }) =>
      url === 'bad' ? Promise.reject(new Error('denied')) : ids.push(id),
    netStreamCancel: async (id: string) => cancelled.push(id),
  });
  const bridge = new WorkerHttpStreamBridge(link);
  bridge.start('0', { url: 'bad' });
  await vi.waitFor(() =>
    expect(posted).toEqual([{ type: 'http-stream', streamId: '0', event: 'error', error: 'denied' }]),
  );
  // Stream `0` failed above, so its id is free again and the loop can fill every place up to the
  // limit.
  for (let index = 0; index < MAX_PLUGIN_HTTP_STREAMS; index += 1) bridge.start(String(index), { url: 'good' });
  expect(() => bridge.start('0', { url: 'good' })).toThrow('Stream 0 is already open');
  expect(() => bridge.start('more', { url: 'good' })).toThrow('Too many HTTP streams');
  // The stream ends with `done`. The error after it must not be posted, because a stream ends
  // once.
  for (const event of [
    { kind: 'chunk', text: 'a' },
    { kind: 'done', status: 200 },
    { kind: 'error', error: 'late' },
  ]) {
    emit('onNetStream', { id: ids[0], ...event });
  }
  bridge.dispose();
  emit('onNetStream', { id: ids[1], kind: 'chunk', text: 'late' });
  expect(posted.map(({ event }) => event)).toEqual(['error', 'chunk', 'done']);
  // The first stream was already over, so disposal cancels the others only.
  expect([cancelled, bridge.capacityHolds()]).toEqual([ids.slice(1), []]);
});

test('git runs are bounded and cancelled; any other failure is a result', async () => {
  const runs = new Map<unknown, (result: object) => void>();
  const { api } = createTestGeneration({
    // A run with an id stays open until `execCancel` ends it with code -1; a run without one fails
    // at once.
    exec: (...args: unknown[]) =>
      args[5] ? new Promise((end) => runs.set(args[5], end)) : Promise.reject(new Error('no git')),
    execCancel: (id: string) => runs.get(id)!({ code: -1 }),
  });
  const folders: string[] = [];
  const bridge = new WorkerRepositoryBridge({
    pluginId: 'notes',
    principal: 'bearer',
    internals: { api, currentFolder: () => folders[0] },
  });
  // With no folder open the run still resolves, and tells the problem in `stderr` like a failed
  // command.
  expect(await bridge.run(['status'])).toMatchObject({ code: -1, stderr: 'No folder is open' });
  folders.push('/p');
  const running = Array.from({ length: GIT_OPEN_RUN_LIMIT }, (_, id) =>
    bridge.run([], null, String(id)).catch((error: Error) => error.message),
  );
  await expect(bridge.run([], null, 'more')).rejects.toThrow('Too many git commands');
  // A run without an id gets through although the places are full, and its failure becomes a
  // result.
  expect(await bridge.run([])).toMatchObject({ code: -1, stderr: 'no git' });
  bridge.cancel('0');
  bridge.dispose();
  // Run `0` was cancelled by name and the rest by the disposal, which leaves two different
  // messages in this order.
  expect([...new Set(await Promise.all(running))]).toEqual(['Git command was cancelled', 'The plugin was deactivated']);
});

test('a git status shows only when it is whole, inside its root, and while that is a folder of the window', async () => {
  const shown: unknown[] = [];
  const receiver = createGitStatusProjectionReceiver({
    // The handle itself serves as the location, so `/gone` resolves to a path that is not among
    // the folders.
    resolve: async ({ handle }) => handle,
    folders: () => ['/p'],
    assertCurrent() {},
    publish: ({ modified }) => shown.push(modified),
  });
  const send = (modified: string[], sequence: number, offset: number, final: boolean, handle = '/p') =>
    receiver.receive({ handle, revision: '' }, { modified, added: [] }, { sequence, offset, final });
  // The page is not final, so it is held and nothing is shown. The next call has a higher sequence
  // and starts over at offset 0.
  await send(['old'], 1, 0, false);
  await send(['a', '../out'], 2, 0, false);
  // Sequence 1 is now older than the held 2 and is ignored; `/gone` is no folder of the window.
  // Neither may publish.
  expect([await send(['older'], 1, 1, true), await send(['x'], 3, 0, true, '/gone'), shown]).toEqual([
    false,
    false,
    [],
  ]);
  // The offset is 2 because `../out` counts as a received path, though it is dropped when the
  // paths are located.
  await send(['dir/'], 2, 2, true);
  // Nothing is held for sequence 3, so its first page would have to start at 0.
  await expect(send(['b'], 3, 1, true)).rejects.toThrow('plugin_git_status_projection_order');
  receiver.dispose();
  await expect(send(['b'], 4, 0, true)).rejects.toThrow('no longer running');
  // The last, empty entry comes from the disposal, which clears the colours.
  expect(shown).toEqual([['/p/a', '/p/dir'], []]);
});

test('an install tells only its own progress, and only while it runs', async () => {
  const { api, emit } = createTestGeneration({ pkgEnsure: () => Promise.reject(new Error('offline')) });
  const told: object[] = [];
  const install = createPackagesFacade(api, 'bearer', true, refusing('')).ensure('pg', {
    onProgress: (step) => told.push(step),
  });
  // Both steps are told while the install is pending, but only that of `pg` may reach the
  // listener. The one after the failure is told to nobody.
  for (const packageId of ['pg', 'other']) emit('onPackageInstallProgress', { packageId });
  await expect(install).rejects.toThrow('offline');
  emit('onPackageInstallProgress', { packageId: 'pg' });
  expect(told).toEqual([{ packageId: 'pg' }]);
});

// Nothing happens for an installed tool. Without a command the documentation opens and nobody is
// asked; with one, it runs only after consent.
test.each([
  [{ installed: true, command: '' }, true, []],
  [{ installed: false, command: '' }, true, ['docs']],
  [{ installed: false, command: 'get jq' }, false, ['asked']],
  [{ installed: false, command: 'get jq' }, true, ['asked', 'get jq']],
])('an offer to install %o, accepted: %s', async (status, accepts, expected) => {
  const done: string[] = [];
  const { api } = createTestGeneration({ toolStatus: async () => ({ name: 'jq', docs: 'docs', ...status }) });
  const note = (what: string): void => void done.push(what);
  const tools = createToolsFacade(api, {
    async confirm() {
      note('asked');
      return accepts;
    },
    openDocumentation: note,
    runInTerminal: note,
  });
  // Only the row that ran the command has two entries, and only there does the offer answer true.
  expect([await tools.offerInstall('jq'), done]).toEqual([expected.length === 2, expected]);
});
