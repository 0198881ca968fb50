/*
 * Exercises the feature registry inside a host from `startTestHost`: release and shutdown,
 * reloads, lazy loading, project changes, plugin reads and the folder picker. The tests join small
 * features whose steps record their calls or throw, act through a page's bridge or its `apiOf`
 * client, and then compare the records. Reported failures are read from `events()`, since console
 * errors are silenced before each test. Work that ends outside the awaited call is polled for.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { oneWay, request } from '#contracts/shared/channels/channel.ts';
import { text } from '#contracts/shared/channels/checks.ts';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { temporaryFolder } from '../filesystem/testing/temporary-folder.ts';
import type { HostFeature, HostServices } from './feature.ts';
import { apiOf, startTestHost } from './testing.ts';

// Vitest runs a function returned from `beforeEach` as a teardown, and a mock is a function, so
// `void` drops it.
beforeEach(() => void vi.spyOn(console, 'error').mockImplementation(() => {}));
afterEach(() => void vi.restoreAllMocks());

function fail(): never {
  throw new Error('broken');
}

/** Opens a terminal and answers the process id of its shell. */
async function openShell(api: HostApi): Promise<number> {
  const file = path.join(temporaryFolder(), 'pid');
  const { id } = await api.ptyCreate({ cols: 80, rows: 24 });
  api.ptyAttach(id);
  // `$$` is the shell's own process id, and `\r` acts as the Enter key that makes it run the line.
  api.ptyWrite(id, `echo $$ > ${file}\r`);
  // The redirection creates the file before `echo` fills it, so the pattern waits for the closing
  // newline too and never accepts an empty or half-written id.
  await expect.poll(() => existsSync(file) && readFileSync(file, 'utf8')).toMatch(/^\d+\n$/);
  return Number(readFileSync(file, 'utf8'));
}

// The check for living processes reads `/proc`, hence Linux only.
test.skipIf(process.platform !== 'linux')(
  'a release step and a shutdown owner throw: both are reported, all else ends, and no process stays',
  async () => {
    const { features, host, page, openWindow, events, quit } = await startTestHost();
    const pages = [page, openWindow()];
    const released = new Set<string>();
    const ended = vi.fn();
    // The failing feature joins first, and the next one has a step of the same name,
    // `containerSessions`. That step must still run for both windows although the one before it
    // throws.
    features.join({ release: { containerSessions: fail }, shutdown: { pluginPublication: fail } });
    features.join({
      release: { containerSessions: ({ ownerId }) => released.add(ownerId) },
      shutdown: { lifecycle: ended },
    });
    const shells = await Promise.all(pages.map((one) => openShell(apiOf(one))));
    // The rooms are fetched before the quit, because a released page no longer has one to look up.
    const rooms = pages.map((one) => host.rooms.resourcesFor(one));
    const running = () => shells.filter((pid) => existsSync(`/proc/${pid}`));
    // Without this check, shells that never started would make the empty list after the quit look
    // like a success.
    expect(running()).toHaveLength(2);

    await quit();
    // The failing release step runs for each window, so its code can be reported twice; the set
    // folds the repeats.
    expect(new Set(events().map(({ code }) => code))).toEqual(
      new Set(['window_release_failed', 'main_cleanup_failed']),
    );
    expect(released).toEqual(new Set(pages.map(host.windowOwnerId)));
    // If both windows had the same owner id, the two sets above would still be equal, with one
    // entry each. The size rules that out.
    expect(released.size).toBe(2);
    expect(rooms.map(({ disposed }) => disposed)).toEqual([true, true]);
    expect(running()).toEqual([]);
    // The shutdown runs once, and a further call answers the same promise, so `ended` still has a
    // single call.
    await features.finishMainShutdown();
    expect(ended.mock.calls).toEqual([['application-quit']]);
  },
);

test('a reload ends the life before it, in that window alone', async () => {
  const { features, host, page, openWindow, events } = await startTestHost();
  const lives: string[] = [];
  const allDocuments = vi.fn();
  features.join({
    release: {
      // A reload ends one life of the window's documents, so the step for that life runs and the
      // one for all documents must not.
      protectedDocumentsOfLifecycle: ({ lifecycleId }) => lives.push(lifecycleId),
      protectedDocuments: allDocuments,
    },
  });
  const other = host.rooms.resourcesFor(openWindow());
  const room = host.rooms.resourcesFor(page);
  const job = new AbortController();
  room.execJobs.set(job, {});
  room.lsp = { dispose: vi.fn() };
  // Both ids are read before the reload: `life` names the life about to end, while the owner id
  // belongs to the window and has to outlast it.
  const [life, ownerId] = [page.documentId, host.windowOwnerId(page)];

  page.reload();
  // Nothing is awaited after `reload()`, so the release step, the abort and the disposal of the
  // room must all happen synchronously. The other window's room is the control.
  expect([lives, job.signal.aborted, room.disposed, other.disposed]).toEqual([[life], true, true, false]);
  // Releasing again must not repeat anything: the language server is still disposed just once.
  await features.releasePage(page);
  expect(room.lsp.dispose).toHaveBeenCalledOnce();
  expect(allDocuments).not.toHaveBeenCalled();
  expect(host.rooms.resourcesOf(page)).toBeUndefined();
  expect(host.contexts.windowIdentity(page).ownerId).toBe(ownerId);
  expect(events()).toEqual([]);
});

describe('a lazy feature', () => {
  const family = {
    notes: {
      add: oneWay<(note: string) => void>('notes:add', [text()]),
      list: request<() => string[]>('notes:list', []),
    },
  };

  // Each note names the folder of the context it was written in. The first shows where composition
  // ran, the later ones which window called.
  function composeNotes(host: HostServices): HostFeature & { readonly notes: string[] } {
    const notes = [`began in ${host.contexts.current()?.folder}`];
    host.channels.on(family.notes.add, (_call, note) => notes.push(`${note} in ${host.contexts.current()?.folder}`));
    host.channels.handle(family.notes.list, () => [...notes]);
    return { notes, shutdown: { lifecycle: () => notes.push('ended') } };
  }

  // `code` is a gate that stands for the feature's module being read: composition waits until a
  // test resolves it.
  async function setUp() {
    const started = await startTestHost();
    const code = Promise.withResolvers<void>();
    const compose = vi.fn((host: HostServices) => code.promise.then(() => composeNotes(host)));
    return { ...started, code, compose, feature: started.features.lazy([family], compose) };
  }

  test('loads at its first call, outside any window, and then hears the live pages in order', async () => {
    const { page, openWindow, folder, code, compose } = await setUp();
    const leaving = openWindow();
    expect(compose).not.toHaveBeenCalled();
    page.bridge.send('notes:add', 'one');
    leaving.bridge.send('notes:add', 'lost');
    // The list is asked for between the two notes, so its answer holds `one` but not `two`: calls
    // made during the load are replayed in the order they came.
    const early = page.bridge.invoke('notes:list');
    page.bridge.send('notes:add', 'two');
    await expect.poll(() => compose).toHaveBeenCalled();
    // This page's life ends while its call still waits, so `lost` must reach no list.
    leaving.reload();
    code.resolve();
    expect(await early).toEqual(['began in undefined', `one in ${folder}`]);
    expect(await page.bridge.invoke('notes:list')).toEqual([
      'began in undefined',
      `one in ${folder}`,
      `two in ${folder}`,
    ]);
    expect(compose).toHaveBeenCalledOnce();
  });

  test('is tried anew after a load that failed', async () => {
    const { page, code, compose, events } = await setUp();
    code.resolve();
    // The comma expression registers the handlers and then fails, so the attempt breaks half way.
    // The next one must replace those handlers and begin a list of its own, with one note.
    compose.mockImplementationOnce(async (host) => (composeNotes(host), fail()));
    await expect(page.bridge.invoke('notes:list')).rejects.toThrow('broken');
    expect(events()).toMatchObject([{ code: 'main_feature_failed' }]);
    expect(await page.bridge.invoke('notes:list')).toHaveLength(1);
  });

  test('that is loading when the application ends is ended too, and none loads after that', async () => {
    const { features, feature, code } = await setUp();
    const loading = feature.load();
    // The shutdown first waits for loads under way. The feature thus joins before the shutdown
    // owners are collected, and its `lifecycle` step runs.
    const shutdown = features.finishMainShutdown();
    code.resolve();
    await shutdown;
    expect((await loading).notes.at(-1)).toBe('ended');
    await expect(features.lazy([], async () => ({})).load()).rejects.toThrow('ending');
  });
});

test('a change of project runs the features inside its transition, which a failure releases too', async () => {
  const { features, host, page, folder } = await startTestHost();
  const steps: string[] = [];
  const step = (name: string) => (): void => void steps.push(name);
  const revokeProjectSessions = vi.fn(step('revoke'));
  features.join({
    project: {
      beginProjectTransition: () => (steps.push('begin'), { release: step('release') }),
      revokeProjectSessions,
      syncRoots: (_window, roots) => void steps.push(`roots ${roots.join()}`),
      forgetProductRoots: step('forget'),
      onProjectActivated: step('activated'),
    },
    provides: { pathDeclarations: () => (steps.push('paths'), []), reconcileAutomations: step('automations') },
  });
  const api = apiOf(page);
  // The first call changes nothing and runs no step; the steps compared below come from the second
  // call alone.
  expect(await api.activateWorkspace(folder)).toBe(false);
  expect(await api.activateWorkspace(null)).toBe(true);
  // `splice(0)` also empties the list for the second half. Closing the project leaves no roots,
  // and joining an empty list gives `roots ` with nothing after it. The transition is released
  // before automations and activation run.
  expect(steps.splice(0)).toEqual([
    'begin',
    'revoke',
    'roots ',
    'forget',
    'paths',
    'release',
    'automations',
    'activated',
  ]);

  revokeProjectSessions.mockImplementationOnce(fail);
  await expect(api.activateWorkspace(folder)).rejects.toThrow('broken');
  // `revoke` is missing because the mock threw in its place. The roots are still synced and the
  // transition released, but nothing after that runs, and the project stays closed.
  expect(steps).toEqual(['begin', 'roots ', 'release']);
  expect(host.contexts.capture(page).folder).toBeNull();
});

test('without plugins every principal is refused, and a revocation finds nothing', async () => {
  const { host, page, folder, events } = await startTestHost();
  const api = apiOf(page);
  const calls = [
    api.readFile(path.join(folder, 'a'), {}, 'bearer'),
    api.secretGet('key', 'bearer'),
    api.diagEmit({ kind: 'a', code: 'b' }, 'bearer'),
    api.diagSnapshot('bearer'),
  ];
  expect((await Promise.allSettled(calls)).map(({ status }) => status)).toEqual(calls.map(() => 'rejected'));
  await host.revokePluginResources(page, 'git', 'uninstall');
  expect(events()).toEqual([]);
});

test("a plugin's streamed read needs its permission, and ends with it or with the plugin", async () => {
  const { features, host, page, folder } = await startTestHost();
  const file = path.join(folder, 'large.txt');
  // At five bytes a line this is 5,000,000 bytes, enough for the read to be streamed and still be
  // open when the test ends it.
  writeFileSync(file, 'line\n'.repeat(1_000_000));
  const declaration = { id: 'git', readPaths: [], writePaths: [], workspaceAccess: true };
  features.join({ provides: { resolvePluginPrincipal: () => 'git', pathDeclarations: () => [declaration] } });
  const api = apiOf(page);
  await api.setWorkspaceRoots([folder]);
  // The plugin is known and has workspace access, yet the read is refused, because no feature
  // provides `retainFilePermission` so far.
  await expect(api.readFile(file, {}, 'bearer')).rejects.toThrow('plugin_file_permission_revoked');

  const held = new Set<() => void>();
  features.join({
    provides: { retainFilePermission: (_page, _id, _path, close) => (held.add(close), () => held.delete(close)) },
  });
  const chunks: unknown[] = [];
  api.onFileChunk((chunk) => chunks.push(chunk));
  // Each round ends a fresh read in another way: by the closer kept with the permission, then by
  // revoking the plugin. Calling the closer does not empty `held`, so the read itself has to give
  // its permission back.
  for (const end of [async () => [...held][0]!(), () => host.revokePluginResources(page, 'git', 'uninstall')]) {
    const { requestId } = (await api.readFile(file, {}, 'bearer')) as { requestId: string };
    expect(held.size).toBe(1);
    await end();
    await expect.poll(() => chunks.at(-1)).toEqual({ requestId, done: true, error: expect.any(String) });
    expect(held.size).toBe(0);
  }
});

test.each([true, false])('a named folder stands in for the dialog only in an automated run: %s', async (automated) => {
  const named = temporaryFolder();
  vi.stubEnv('VORN_E2E_OPEN_FOLDER_PICK', named);
  // The `afterEach` of these tests restores mocks but not environment variables, so this test
  // removes its own.
  onTestFinished(() => void vi.unstubAllEnvs());
  const { shell, page } = await startTestHost(automated ? ['--vorn-automation'] : []);
  // The dialog answers null, as if cancelled, so a folder in the result can only come from the
  // variable.
  vi.spyOn(shell, 'openDialog').mockResolvedValue(null);
  expect(await apiOf(page).chooseFolder()).toBe(automated ? named : null);
});
