/*
 * Tests the application channels through a started test host: clipboard writes, word of a screen
 * reader and the menu's popup. The last tests call plain functions for a recent folder's label and
 * for the home of an end-to-end run.
 */
import { readFileSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import { selectE2EHomeDirectory } from '../../bootstrap/start/automation-run.ts';
import { apiOf, startTestHost } from '../../bootstrap/testing.ts';
import { temporaryFolder } from '../../filesystem/testing/temporary-folder.ts';
import { recentProjectLabel } from '../../windows/menu/recent-project-label.ts';

const png = new Uint8Array(readFileSync(new URL('../../../../../resources/readme/workbench.png', import.meta.url)));

test('a plugin writes to the clipboard only under a principal that holds, and that counts as its effect', async () => {
  const { page, shell, host } = await startTestHost();
  const api = apiOf(page);
  await expect(api.clipboardWriteText('text', 'forged')).rejects.toThrow(/plugin/i);
  await expect(api.clipboardWriteImage(png, 'forged')).rejects.toThrow(/plugin/i);
  // A cut tail, one flipped bit and three bare bytes. The principal is forged as well, yet the PNG
  // error comes out, which fixes the order: image first, principal second.
  for (const damaged of [png.slice(0, -20), png.with(999, png[999]! ^ 1), new Uint8Array(3)]) {
    await expect(api.clipboardWriteImage(damaged, 'forged')).rejects.toThrow('Clipboard image is not a valid PNG');
  }
  // None of the refused writes may have reached the clipboard.
  expect([await shell.clipboard.readText(), await api.clipboardHasImage()]).toEqual(['', false]);

  const plugins = { resolvePluginPrincipal: () => 'painter', onDispatchedEffect: vi.fn() };
  // From here on any principal resolves to `painter`, and effects are recorded.
  Object.assign(host.plugins, plugins);
  await api.clipboardWriteImage(png, 'issued');
  expect(await api.clipboardHasImage()).toBe(true);
  await api.clipboardWriteText('the window’s own');
  // One entry for two writes: the image came with a principal, while the text came without one and
  // counts for no plugin.
  expect(plugins.onDispatchedEffect.mock.calls).toEqual([['painter']]);
});

test('every window hears when a screen reader starts, and the menu pops up over the asking one', async () => {
  const { page, shell, openWindow } = await startTestHost();
  const [api, other] = [apiOf(page), apiOf(openWindow())];
  const heard = vi.fn();
  other.onScreenReaderChanged(heard);
  expect(await api.hasScreenReader()).toBe(false);
  vi.spyOn(shell, 'hasScreenReader').mockResolvedValue(true);
  await api.hasScreenReader();
  // The answers run false, true, true. Only the step from false to true is a change, so the other
  // window hears once.
  await api.hasScreenReader();
  const popup = vi.spyOn(shell, 'popupMenu');
  await other.popupMenu(10.4, 20);
  expect(heard.mock.calls).toEqual([[true]]);
  // 10.4 is rounded to 10, and the second window is the one that asked.
  expect(popup).toHaveBeenCalledExactlyOnceWith(shell.windows()[1], 10, 20);
});

test.each([
  ['/home/user/work/site/', '/home/user/', 'site  —  ~/work'],
  ['/home/user2/site', '/home/user', 'site  —  /home/user2'],
  ['/srv', '', 'srv'],
  ['C:\\proj', '', 'proj  —  C:'],
])('the recent folder %s with the home %s reads "%s"', (folder, home, label) => {
  // The home is shortened only as a whole folder: `/home/user2` does not lie in `/home/user`. A
  // folder directly under the root shows no parent.
  expect(recentProjectLabel(folder, home)).toBe(label);
});

test('only an end-to-end run moves the home, and only to a folder that is there', () => {
  const home = temporaryFolder();
  const select = (directory: string, VORN_E2E = '1') =>
    selectE2EHomeDirectory([`--vorn-home=${directory}`], { VORN_E2E });
  // Only the first call moves the home. `true` instead of `1`, the relative `.` and a missing
  // folder each select nothing.
  expect([select(home), select(home, 'true'), select('.'), select(`${home}/missing`)]).toEqual([home, '', '', '']);
});
