/*
 * Starts the host on a `FakeShell`, or through `startTestHost`, and checks behaviour that spans
 * several features: channels served at start, access to files outside the project, folder watching
 * and the removal of unfinished downloads. Each start keeps its data below the given folder, so
 * two starts with the same folder act as two runs of one installation. Tests call channels through
 * the page's bridge and wait for the quit to complete before they go on or end.
 */
import { existsSync, mkdirSync, renameSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { fileChannels } from '#contracts/shared/channels/files.ts';
import { sessionChannels } from '#contracts/shared/channels/session.ts';
import { settingsChannels } from '#contracts/shared/channels/settings.ts';
import { workspaceChannels } from '#contracts/shared/channels/workspace.ts';
import type { SettingsState } from '#contracts/shared/settings/snapshot.ts';
import { FakeShell } from '#shell/fake/fake-shell.ts';
import { temporaryFolder } from '../filesystem/testing/temporary-folder.ts';
import { startHost } from './host.ts';
import { MainStartupMetrics } from './start/startup-metrics.ts';
import { apiOf, startTestHost } from './testing.ts';

afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
});

/**
 * `stages` receives the startup metrics line by line, so a caller that passes its own array can
 * check what was measured first.
 */
async function startIn(folder: string, commandLine: readonly string[] = [], stages: string[] = []): Promise<FakeShell> {
  const shell = new FakeShell();
  shell.setPath('userData', path.join(folder, 'data'));
  shell.setPath('home', folder);
  await startHost({
    shell,
    built: path.join(folder, 'built'),
    commandLine,
    environment: { ...process.env, VORN_E2E: '1' },
    metrics: new MainStartupMetrics(undefined, (line) => stages.push(line)),
  });
  return shell;
}

/** A file that no window may read. The temporary folder is open to all of them, so another one takes its place. */
function fileOutside(): string {
  const file = path.join(temporaryFolder(), 'outside.txt');
  writeFileSync(file, '');
  vi.stubEnv('TMPDIR', temporaryFolder());
  return file;
}

/**
 * `quit()` only begins the ending, so this waits until no window is left and the shell has ended.
 * A second start on the same folder depends on that.
 */
async function quit(shell: FakeShell): Promise<void> {
  shell.quit();
  await vi.waitFor(() => expect([shell.windows(), shell.ended]).toEqual([[], true]), 10_000);
}

test('every channel of the table is served before the first window opens, and a quit ends in order', async () => {
  const folder = temporaryFolder();
  const outside = fileOutside();
  const stages: string[] = [];
  // The spy lets the output through and only counts it: a single console error up to the check
  // below fails the test.
  const logged = vi.spyOn(console, 'error');
  const shell = await startIn(folder, ['--vorn-automation', `--vorn-open-folder=${folder}`], stages);
  const [window] = shell.windows();
  const state = (await window!.page.bridge.invoke(settingsChannels.getSettings.name)) as unknown as SettingsState;
  expect(state.settings.language).toMatch(/^(en|ru)$/);
  expect(stages[0]).toContain('window-created');
  expect(logged.mock.calls).toEqual([]);

  // A file from outside the project may be read once the person dropped it, and no other.
  const { page } = window!;
  const stat = (file: string) => page.bridge.invoke(fileChannels.statFile.name, file);
  const dropped = {};
  page.paths.set(dropped, outside);
  // The refusal before the drop shows that the later success comes from `pathOf` and not from
  // access the window already had.
  await expect(stat(outside)).rejects.toMatchObject({ code: 'EACCES' });
  expect(await page.bridge.pathOf(dropped)).toBe(outside);
  expect(await stat(outside)).toMatchObject({ directory: false });
  // The grant covers the dropped file alone, so its parent folder stays closed.
  await expect(stat(path.dirname(outside))).rejects.toMatchObject({ code: 'EACCES' });
  await quit(shell);
});

test('a file that the person picked outside the project can be used again at the next start', async () => {
  const folder = temporaryFolder();
  const picked = fileOutside();
  const tabs = [{ kind: 'file', path: picked, title: 'outside.txt', group: 0, active: true }];
  const snapshot = { version: 1, savedAt: 0, folders: [], tabs, activeGroup: 0 };
  const first = await startIn(folder);
  first.answers.openDialog = () => [picked];
  const { bridge } = first.windows()[0]!.page;
  expect(await bridge.invoke(workspaceChannels.chooseFile.name)).toBe(picked);
  // The picked path is saved in a tab of the session, which is how the next start learns of it.
  await bridge.invoke(sessionChannels.saveSession.name, snapshot);
  await quit(first);

  // The same folder means the same user data, so this start finds the saved session.
  const next = await startIn(folder);
  const page = next.windows()[0]!.page;
  const stat = () => page.bridge.invoke(fileChannels.statFile.name, picked);
  // A new start does not grant the file by itself. Access returns once `loadSession` has restored
  // the tab that names it.
  await expect(stat()).rejects.toMatchObject({ code: 'EACCES' });
  expect(await page.bridge.invoke(sessionChannels.loadSession.name, null, null)).toMatchObject({ tabs });
  expect(await stat()).toMatchObject({ directory: false });
  await quit(next);
});

test('a folder is followed on when the project beside it is closed', async () => {
  const [staying, elsewhere] = [temporaryFolder(), temporaryFolder()];
  // Every window may read the temporary folder.
  vi.stubEnv('TMPDIR', temporaryFolder());
  const { page, folder, host } = await startTestHost();
  const api = apiOf(page);
  // With `TMPDIR` moved, `staying` is no longer readable as part of the temporary folder, so it is
  // allowed by name.
  host.access.allowFolder(staying);
  await api.activateWorkspace(folder);
  await api.setWorkspaceRoots([folder, staying]);
  await api.watchFolders([folder, staying]);
  // Both folders were watched under the first project. Now `staying` becomes the project and is
  // watched alone, and dropping the other watch must not end this one.
  await api.activateWorkspace(staying);
  await api.watchFolders([staying]);
  const changed: string[] = [];
  const unavailable: unknown[] = [];
  api.onFoldersChanged(({ paths, bulk }) => changed.push(...(bulk ? ['all'] : paths)));
  api.onWatchUnavailable((failure) => unavailable.push(failure));
  // What comes with folders in it is followed anew.
  mkdirSync(path.join(elsewhere, 'new', 'deep'), { recursive: true });
  // The tree is built elsewhere and moved in with one rename, so the folders inside it are not
  // created under the watch.
  renameSync(path.join(elsewhere, 'new'), path.join(staying, 'new'));
  // The move is reported as a bulk change. Waiting for it keeps the next write from coming before
  // the new folders are followed.
  await vi.waitFor(() => expect(changed).toContain('all'), 20_000);
  const file = path.join(staying, 'new', 'deep', 'a');
  writeFileSync(file, '');
  await vi.waitFor(() => expect(changed).toContain(file), 20_000);
  // Following the moved folders must not have cost any watch on the way.
  expect(unavailable).toEqual([]);
});

test('a start without plugins removes the unfinished download that a killed one left', async () => {
  const folder = temporaryFolder();
  const file = path.join(folder, `.download.${'a'.repeat(48)}.part`);
  writeFileSync(file, 'half');
  mkdirSync(path.join(folder, 'data'));
  // The journal ties the file to the instance `gone`, which is not running, so the download counts
  // as left behind.
  const journal = JSON.stringify({ version: 1, temps: [{ file, instance: 'gone' }] });
  writeFileSync(path.join(folder, 'data/plugin-http-transfers.json'), journal);
  const shell = await startIn(folder);
  // The removal may finish after `startHost` has resolved, so the test polls for it.
  await vi.waitFor(() => expect(existsSync(file)).toBe(false), 10_000);
  await quit(shell);
});
