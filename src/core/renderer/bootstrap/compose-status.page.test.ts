/*
 * Drives a real status bar in the browser page against a window over an in-memory disk. One test
 * clicks through line ending, encoding and indentation in turn. The first two are checked in the
 * tab and in what reaches the disk, the last by the row the picker preselects and by where focus
 * lies afterwards.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { failOnLeaks } from '#core/shared/lifecycle/testing.ts';
import { DEFAULT_SETTINGS } from '#core/shared/settings/defaults.ts';
import { closeTestWindows, openTestWindow, TestDisk } from '../application/tabs/testing.ts';
import { element } from '../ui/kit/element.ts';
import { composeStatus } from './compose-status.ts';

failOnLeaks();
afterEach(closeTestWindows);

const slot = () => element('div');

test('a click on the form of a document changes it, and the file follows', async () => {
  const disk = new TestDisk();
  disk.files.set('/p/a', 'x\ny');
  // `status` is declared further down, so this arrow must not run before `composeStatus` has
  // returned; reading the constant earlier would throw.
  const window = openTestWindow({ disk, ports: { updateStatus: () => status.update() } });
  const slots = { left: slot(), plugins: slot(), update: slot(), notify: slot(), right: slot() };
  const bar = element('div', {}, ...Object.values(slots));
  document.body.append(bar);
  const status = composeStatus({
    slots,
    settings: () => DEFAULT_SETTINGS,
    tabs: () => window,
    problemCounts: () => ({ errors: 0, warnings: 0 }),
    showProblems: vi.fn(),
    unseenNotices: () => 0,
    showNotices: vi.fn(),
    putAside: vi.fn(),
    goToLine: vi.fn(),
    runBackground: (_label, operation) => void operation(),
  });
  await window.editorTabs.openFilePath('/p/a');
  const choose = async (item: string, ...rows: string[]): Promise<void> => {
    await page.getByRole('button', { name: item, exact: true }).click();
    for (const row of rows) await page.getByText(row, { exact: true }).click();
  };
  // Set up after the fixture file was stored and opened, so the counts below start at the first
  // save. The spy still writes through to the map.
  const write = vi.spyOn(disk.files, 'set');

  await choose('LF', 'CRLF');
  await vi.waitFor(() => expect(slots.right.textContent).toContain('CRLF'));
  // The editor's text keeps its bare `\n`; the chosen ending shows up in the file once the tab is
  // saved.
  expect(window.texts()).toEqual({ 'a*': 'x\ny' });

  await window.saveTab(window.groups.activeTab!);
  expect(write).toHaveBeenLastCalledWith('/p/a', 'x\r\ny');
  window.answers.push('replace');
  await choose('UTF-8', 'Save with encoding…', 'Windows-1251');
  await vi.waitFor(() => expect(window.groups.activeTab!.encoding).toBe('windows1251'));
  await vi.waitFor(() => expect(write).toHaveBeenCalledTimes(2));

  // Focus starts in the editor, so the final check can tell that closing the picker does not leave
  // it in the bar.
  window.sessions.getEditor(window.groups.activeTab!.id)!.focus();
  await page.getByRole('button', { name: 'Spaces: 4', exact: true }).click();
  await vi.waitFor(() => expect(document.querySelector('.quick-pick-item.selected')?.textContent).toBe('Spaces: 4'));
  await userEvent.keyboard('{Escape}');
  expect(bar.contains(document.activeElement)).toBe(false);
  status.dispose();
  bar.remove();
});
