/*
 * Runs the skeleton together with the parts that fill it: title bar, welcome screen, status bar,
 * notices and bottom panel. Every test starts from a freshly built English page, attaches a part
 * to the skeleton's elements and checks text, focus and visibility in the real document. Expected
 * strings are often several elements read as one `textContent`, so a label and its shortcut or
 * count stand there without a space.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import type { MenuAction } from '#core/shared/settings/commands.ts';
import { createTestClock, failOnLeaks } from '#core/shared/lifecycle/testing.ts';
import { applyDomTranslations } from './kit/translate-page.ts';
import './kit/styles.ts';
import { element } from './kit/element.ts';
import { closeContextMenu } from './menus/context-menu.ts';
import { BottomPanel } from './panels/bottom-panel.ts';
import { buildSkeleton, type Skeleton } from './skeleton.ts';
import { problemCountItems } from './statusbar/editor-status.ts';
import { StatusNotices } from './statusbar/notices.ts';
import { StatusBar } from './statusbar/status-bar.ts';
import type { TitleBarPorts } from './titlebar/contract.ts';
import { folderLabel } from './titlebar/folder-label.ts';
import { TitleBar } from './titlebar/title-bar.ts';
import { WelcomeScreen } from './welcome/welcome-screen.ts';

failOnLeaks();

let page: Skeleton;
beforeEach(() => {
  setLanguage('en');
  page = buildSkeleton();
});
// Empties the whole body, since `buildSkeleton` appends and a second skeleton would repeat the
// ids.
afterEach(() => document.body.replaceChildren());

const byId = (id: string) => document.getElementById(id) as HTMLElement;

/**
 * Commands outside `offered` do not exist for the part under test. `save` can be offered yet is
 * disabled, and it alone has a shortcut, so one command covers both cases.
 */
function titleBarPorts(offered: readonly MenuAction[], folder: string | null = null) {
  return {
    commands: {
      isOffered: (action) => offered.includes(action),
      isEnabled: (action) => action !== 'save',
      run: vi.fn(),
      keybinding: (action) => (action === 'save' ? 'Ctrl+S' : ''),
    },
    folders: {
      homeDir: '/home/ann',
      currentFolder: () => folder,
      recentFolders: () => Promise.resolve(['/home/ann/tideline', '/srv/notes']),
      openRecentFolder: vi.fn(),
      forgetRecentFolder: vi.fn(async () => undefined),
    },
  } satisfies TitleBarPorts;
}

test('every label of the skeleton follows the language', () => {
  const texts = () => [byId('sidebar-title').textContent, byId('titlebar-menu').title, byId('leftpanel-close').title];
  expect(texts()).toEqual(['Explorer', 'Main menu', 'Close panel']);
  setLanguage('ru');
  applyDomTranslations();
  expect(texts()).toEqual(['Проводник', 'Главное меню', 'Закрыть панель']);
  // Many buttons hold only an icon, so a tooltip or an aria label is the only name they can have.
  const unnamed = [...document.querySelectorAll('button')].filter((button) => !button.title && !button.ariaLabel);
  expect(unnamed).toEqual([]);
});

test('the main menu holds what this window can do', () => {
  const ports = titleBarPorts(['new-file', 'save', 'about']);
  const bar = new TitleBar(page.titlebar, ports);
  // One array of entry texts for each open menu, in document order; a submenu therefore shows up
  // as a second array.
  const menus = () =>
    Array.from(document.querySelectorAll('.ctx-menu'), ({ children }) =>
      Array.from(children, ({ textContent }) => textContent),
    );
  bar.openMainMenu();
  expect(menus()).toEqual([['File', 'Help']]);
  document.querySelector<HTMLElement>('.ctx-item')?.click();
  // The empty string is an entry without text between the two commands, and `SaveCtrl+S` is the
  // label followed by its shortcut.
  expect(menus()[1]).toEqual(['New file', '', 'SaveCtrl+S']);
  closeContextMenu();
  bar.dispose();
});

test('the project switcher offers the other recent folders', async () => {
  const ports = titleBarPorts(['open-folder', 'close-project'], '/home/ann/tideline');
  const bar = new TitleBar(page.titlebar, ports);
  expect([page.titlebar.projectName.textContent, document.title]).toEqual(['tideline', 'tideline – Vorn']);
  page.titlebar.project.click();
  await vi.waitFor(() => expect(document.querySelectorAll('[role="option"]').length).toBe(3));
  // `/srv/notes` comes first although the ports list it second, after the folder that is already
  // open.
  expect(document.querySelector('[role="option"]')?.textContent).toContain('notes');
  // Sent to whatever has the focus, so this also proves that the open switcher took the focus and
  // that Enter picks its first option without an arrow key.
  document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
  await vi.waitFor(() => expect(ports.folders.openRecentFolder).toHaveBeenCalledWith('/srv/notes'));
  bar.dispose();
});

// Home is shortened only as a whole path segment: `/home/anna` begins with the letters of
// `/home/ann` but stays written out. A trailing slash is dropped, the root is its own name with no
// parent, and backslash paths keep their separators.
test.each([
  ['/home/ann/projects/tideline/', 'tideline', '~/projects'],
  ['/home/ann/notes', 'notes', '~'],
  ['/home/anna/notes', 'notes', '/home/anna'],
  ['/srv', 'srv', '/'],
  ['/', '/', ''],
  ['C:\\work\\app', 'app', 'C:\\work'],
])('the folder %s is shown as %s in %s', (path, name, parent) => {
  expect(folderLabel(path, '/home/ann')).toEqual({ name, parent });
});

test('the welcome screen stands in for the groups, and survives a failing list of folders', async () => {
  const ports = titleBarPorts(['save']);
  const failure = vi.spyOn(console, 'error').mockImplementation(() => undefined);
  // Starts with the list of the ports; the wrapper lets the test change the answer later without
  // touching them.
  const recentFolders = vi.fn(ports.folders.recentFolders);
  const welcome = new WelcomeScreen(page.welcome, page.groups, {
    ...ports,
    folders: { ...ports.folders, recentFolders },
  });
  welcome.setShown(true);
  // Two rows read as one text: `tideline` in `~`, then `notes` in `/srv`.
  await vi.waitFor(() => expect(byId('welcome-recent-list').textContent).toBe('tideline~notes/srv'));
  expect(page.groups.getBoundingClientRect().height).toBe(0);
  expect(document.querySelector('.welcome-shortcuts')?.textContent).toBe('SaveCtrl+S');
  // Set before the click, because forgetting a folder makes the screen ask for the list again.
  recentFolders.mockResolvedValue(['/srv/notes']);
  byId('welcome-recent-list').querySelector<HTMLElement>('[aria-label*=tideline]')?.click();
  await vi.waitFor(() => expect(byId('welcome-recent-list').textContent).toBe('notes/srv'));
  expect(ports.folders.forgetRecentFolder).toHaveBeenCalledWith('/home/ann/tideline');
  // The clicked row is gone by now; the focus has to land on the row that remains and not fall
  // back to the body.
  expect(document.activeElement?.textContent).toBe('notes/srv');
  // A rejected list must not reject `refresh`: the block of recent folders is hidden and the error
  // is logged once.
  recentFolders.mockRejectedValue(new Error('gone'));
  await welcome.refresh();
  expect(byId('welcome-recent').className).toBe('hidden');
  expect(failure).toHaveBeenCalledOnce();
  failure.mockRestore();
});

test('a status item that stays keeps its element and the focus', () => {
  const bar = new StatusBar(page.statusBar.slots);
  const first = vi.fn();
  const second = vi.fn();
  bar.set('left', problemCountItems({ errors: 1, warnings: 2, infos: 0, hints: 0 }, first));
  const button = page.statusBar.slots.left.querySelector('button') as HTMLButtonElement;
  expect([button.textContent, button.title]).toEqual(['●1▲2', '1 error, 2 warnings']);
  button.focus();
  // Another item now comes first, yet `problems` keeps its id and so its button. The click
  // listener was attached once and looks up the current item, which is why only `second` runs.
  bar.set('left', [
    { id: 'new', text: 'x' },
    ...problemCountItems({ errors: 2, warnings: 2, infos: 0, hints: 0 }, second),
  ]);
  expect(document.activeElement).toBe(button);
  expect(button.textContent).toBe('●2▲2');
  button.click();
  expect([first.mock.calls.length, second.mock.calls.length]).toEqual([0, 1]);
});

test('an error stays until it is dismissed or put aside, other notices pass', async () => {
  const clock = createTestClock();
  const slot = page.statusBar.slots.notify;
  const takeBack = vi.fn();
  const putAside = vi.fn(() => takeBack);
  // Only one answer is false. Errors that were dismissed return before asking for the focus, so it
  // is spent on `Not found` when its first wait ends.
  vi.spyOn(document, 'hasFocus').mockReturnValueOnce(false);
  const notices = new StatusNotices(slot, { clock, duration: () => 5000, putAside });
  notices.notify('Disk full', true);
  notices.notify('Saved');
  expect(slot.textContent).toBe('Saved');
  // Ends `Saved`, which stays 5000 ms. `Disk full` is an error and would need 4 × 5000 = 20,000
  // ms, so it is still there.
  await clock.advance(5000);
  notices.notify('No access', true);
  expect(slot.textContent).toBe('●No access+1');
  slot.querySelector('button')?.click();
  expect(slot.textContent).toBe('●Disk full');
  // The button is looked up again because drawing replaces the elements of the slot.
  slot.querySelector('button')?.click();
  expect(slot.textContent).toBe('');

  const withdraw = notices.notify('Not found', true);
  notices.notify('Not allowed', true, { label: 'Allow', run: vi.fn() });
  // The wait of `Not found` runs out here while the window counts as unfocused, so it starts over
  // and `+1` remains. `Not allowed` has an action and never gets such a timer.
  await clock.advance(20_000);
  expect(slot.textContent).toBe('●Not allowed+1Allow');
  // The second wait ends with the focus present: `Not found` is put aside and the count goes away.
  await clock.advance(20_000);
  expect([slot.textContent, putAside.mock.calls]).toEqual(['●Not allowedAllow', [['Not found']]]);
  // The error has left the slot already, so withdrawing it only calls what `putAside` returned.
  withdraw();
  expect(takeBack).toHaveBeenCalledOnce();
  notices.dispose();
});

test('the bottom panel shows one view at a time and gives the focus back', async () => {
  const panel = new BottomPanel(page.bottomPanel, {
    defaultHeight: () => 220,
    persistHeight: vi.fn(),
    changed: vi.fn(),
  });
  const view = (name: string) => ({
    el: element('div', {}, element('button', { type: 'button' }, name)),
    refresh: vi.fn(),
    refreshLabels: vi.fn(),
    dispose: vi.fn(),
  });
  const [problems, output] = [view('problems'), view('output')];
  panel.add({ id: 'problems', titleKey: 'problems.title', view: problems }).setCount(3);
  const outputTab = panel.add({ id: 'output', titleKey: 'statusbar.notices', view: output });
  // The element that had the focus before the panel opened, and that must get it back at the end.
  page.titlebar.menu.focus();

  panel.toggle('output');
  // The lower-case `output` is the button inside the view, not its tab: opening moves the focus
  // into the content.
  expect([panel.isShown, panel.activeTab, document.activeElement?.textContent]).toEqual([true, 'output', 'output']);
  expect(output.refresh).toHaveBeenCalledOnce();
  // A narrow window still shows the chosen tab.
  page.bottomPanel.panel.style.width = '100px';
  await expect.poll(() => page.bottomPanel.tabs.scrollLeft).toBeGreaterThan(0);
  byId('bottompanel-tab-output').focus();
  // `output` was added last, so the right arrow goes round to `problems`. The focus stays among
  // the tabs this time.
  byId('bottompanel-tab-output').dispatchEvent(new KeyboardEvent('keydown', { key: 'ArrowRight', bubbles: true }));
  expect([panel.activeTab, document.activeElement?.textContent]).toEqual(['problems', 'Problems3']);
  expect(output.el.getBoundingClientRect().height).toBe(0);

  // Toggling the view that is already shown hides the panel.
  panel.toggle('problems');
  expect([panel.isShown, document.activeElement]).toEqual([false, page.titlebar.menu]);
  outputTab.dispose();
  expect(page.bottomPanel.tabs.textContent).toBe('Problems3');
  panel.dispose();
});
