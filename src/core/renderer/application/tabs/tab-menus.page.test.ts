/*
 * Runs a tab's context menu in a real page, with the real menu in place of the window's mock. The
 * test opens it once with a single group and once after a split, then follows the moved tab into
 * the other group.
 */
import { afterEach, expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { failOnLeaks } from '#core/shared/lifecycle/testing.ts';
import { showContextMenu } from '../../ui/menus/context-menu.ts';
import { closeTestWindows, openTestWindow } from './testing.ts';

failOnLeaks();
// Vitest runs these hooks in reverse order by default, so the windows close ahead of hooks
// registered before this one.
afterEach(closeTestWindows);

test('a tab moves to another group by its menu, where there is one', async () => {
  const { editorTabs, groups } = openTestWindow({ ports: { showMenu: showContextMenu } });
  editorTabs.newFile();
  const id = editorTabs.newFile();
  const openMenu = (): string => {
    const tab = groups.findTab(id)!.group.tabManager.elementOf(id)!;
    tab.focus();
    tab.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true }));
    return document.querySelector('.ctx-menu')!.textContent;
  };
  expect(openMenu()).not.toContain('Move to next group');
  // The helper reads the first menu in the document, so the old one has to go before the next
  // opens.
  await userEvent.keyboard('{Escape}');
  groups.split('right');
  expect(openMenu()).toContain('Move to next group');
  await userEvent.click(page.getByText('Move to next group'));
  expect(groups.groups.map(({ tabManager }) => tabManager.all().map(({ title }) => title))).toEqual([
    ['Untitled 1'],
    ['Untitled 2'],
  ]);
  // Typing without a click first shows that the moved tab's editor has the keyboard.
  await userEvent.keyboard('here');
  expect(editorTabs.statusOf(groups.activeTab)?.tabId).toBe(id);
  expect(groups.activeTab!.pane.querySelector('.cm-content')!.textContent).toBe('here');
});
