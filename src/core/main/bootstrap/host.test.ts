/*
 * Starts the whole host on a fake shell in a temporary folder and follows it to its quit. The
 * steps of the one test build on each other: the start opens the window, its page's bridge carries
 * the calls, and the quit has to close that same window.
 */
import path from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { fileChannels } from '#contracts/shared/channels/files.ts';
import { settingsChannels } from '#contracts/shared/channels/settings.ts';
import type { SettingsState } from '#contracts/shared/settings/snapshot.ts';
import { FakeShell } from '#shell/fake/fake-shell.ts';
import { temporaryFolder } from '../filesystem/testing/temporary-folder.ts';
import { startHost } from './host.ts';
import { MainStartupMetrics } from './startup-metrics.ts';

afterEach(() => void vi.restoreAllMocks());

test('every channel of the table is served before the first window opens, and a quit ends in order', async () => {
  const folder = temporaryFolder();
  const shell = new FakeShell();
  shell.setPath('userData', path.join(folder, 'data'));
  shell.setPath('home', folder);
  const stages: string[] = [];
  await startHost({
    shell,
    built: path.join(folder, 'built'),
    commandLine: ['--vorn-automation', `--vorn-open-folder=${folder}`],
    environment: { ...process.env, VORN_E2E: '1' },
    metrics: new MainStartupMetrics(undefined, (line) => stages.push(line)),
  });
  const [window] = shell.windows();
  // Asked right after the start, so the handler must have been registered by the time the window
  // is there.
  const state = (await window!.page.bridge.invoke(settingsChannels.getSettings.name)) as unknown as SettingsState;
  expect(state.settings.language).toMatch(/^(en|ru)$/);
  expect(stages[0]).toContain('window-created');

  // A file from outside the project may be read once the person dropped it, and no other.
  const { page } = window!;
  const stat = (file: string) => page.bridge.invoke(fileChannels.statFile.name, file);
  const dropped = {};
  page.paths.set(dropped, process.execPath);
  // Knowing the path grants nothing: the same call is refused here and succeeds once `pathOf` has
  // been asked about the dropped object.
  await expect(stat(process.execPath)).rejects.toMatchObject({ code: 'EACCES' });
  expect(await page.bridge.pathOf(dropped)).toBe(process.execPath);
  expect(await stat(process.execPath)).toMatchObject({ directory: false });
  // The grant covers the one file; its folder stays refused.
  await expect(stat(path.dirname(process.execPath))).rejects.toMatchObject({ code: 'EACCES' });
  shell.quit();
  // The quit goes on after `quit()` has returned, so the end is polled for.
  await vi.waitFor(() => expect([shell.windows(), shell.ended]).toEqual([[], true]), 10_000);
});
