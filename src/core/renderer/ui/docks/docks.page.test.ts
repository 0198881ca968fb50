/*
 * Runs the composed docks on a real page skeleton in a browser, with stubs for the explorer's
 * sidebar and for the activation of plugins. Tests act through `sidePanels` or through events on
 * the elements, then read the page, the saved patches or the calls of the stub. The styles are
 * loaded because visibility and positions are measured from the layout. A change of arrangement
 * from outside takes two steps: replace `settings`, then call `applySettings`.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import type { SettingsPatch } from '#contracts/shared/settings/snapshot.ts';
import { failOnLeaks } from '#core/shared/lifecycle/testing.ts';
import { DEFAULT_SETTINGS } from '#core/shared/settings/defaults.ts';
import '../kit/styles.ts';
import { closeContextMenu } from '../menus/context-menu.ts';
import { buildSkeleton, type Skeleton } from '../skeleton.ts';
import { hostViewKey, type UnboundPanel } from './contract.ts';
import { moveKeys } from './panel-order.ts';
import { createWorkbenchDockComposition, type DockSettings, type WorkbenchDocks } from './workbench-docks.ts';

failOnLeaks();

let page: Skeleton;
let docks: WorkbenchDocks;
let settings: DockSettings;
/**
 * Patches in the order in which they were saved. They don't flow back into `settings`, so a test
 * that needs them applied has to set them itself.
 */
let persisted: SettingsPatch[];
/**
 * Not reset between tests: the stub below clears it when it is asked.
 */
let isSearching = false;
const activatePanel = vi.fn<(panel: UnboundPanel) => void>();

beforeEach(() => {
  setLanguage('en');
  page = buildSkeleton();
  settings = DEFAULT_SETTINGS;
  persisted = [];
  docks = createWorkbenchDockComposition(page, {
    // A function, so that the docks see the object a test assigns later.
    settings: () => settings,
    defaults: () => DEFAULT_SETTINGS,
    persist: (patch) => void persisted.push(patch),
    sidebar: {
      show: () => page.explorer.panel.classList.remove('hidden'),
      hide: () => page.explorer.panel.classList.add('hidden'),
      // Answers the old value and clears it: the first element is read before the second one
      // assigns. While a search is on, the array is [true, false] and the answer is true.
      hideSearchPanel: () => [isSearching, (isSearching = false)][0]!,
    },
    activatePanel,
  });
});
// The docks go before the elements they work on. Afterwards each bar must have `hidden` as its
// only class, so an icon or a state left behind shows up here.
afterEach(() => {
  closeContextMenu();
  docks.dispose();
  expect([page.docks.left.bar.className, page.docks.right.bar.className]).toEqual(['hidden', 'hidden']);
  document.body.replaceChildren();
  activatePanel.mockReset();
});

/**
 * The text is appended, not set, so a body that was drawn twice without being emptied would show
 * it twice.
 */
const panel = (id: string, text = id) => ({
  id,
  title: id,
  icon: 'database',
  render: (body: HTMLElement) => body.append(text),
});
const keys = (bar: HTMLElement) =>
  Array.from(bar.querySelectorAll<HTMLElement>('[data-panel-key]'), (icon) => icon.dataset['panelKey']);
const isShown = (element: Element) => element.checkVisibility();
/**
 * Dispatched events run their listeners at once, and the browser adds no click after a `pointerup`
 * made this way. The button is 0 unless `more` says otherwise.
 */
const pointer = (target: EventTarget, type: string, x: number, y: number, more: PointerEventInit = {}) =>
  target.dispatchEvent(new PointerEvent(type, { bubbles: true, cancelable: true, clientX: x, clientY: y, ...more }));

test('the explorer’s icon shows the tree again before it closes the explorer', () => {
  const icon = page.docks.left.bar.querySelector<HTMLElement>('[data-panel-key$=explorer]')!;
  docks.sidePanels.show(hostViewKey('explorer'));
  isSearching = true;
  // The first click finds a search: it is cleared and the explorer stays. The second finds none
  // and closes the explorer.
  for (const shown of [true, false]) {
    icon.click();
    expect([isSearching, isShown(page.explorer.panel)]).toEqual([false, shown]);
  }
});

describe('a side', () => {
  test('shows one view at a time, and its icon closes it again', () => {
    const { sidePanels } = docks;
    const { bar, panel: dockPanel, title, close } = page.docks.right;
    sidePanels.register('data', panel('tables'));
    sidePanels.register('chat', panel('talk', 'hello'));
    expect(isShown(bar)).toBe(true);
    const [tables, talk] = bar.querySelectorAll('button');
    talk?.click();
    tables?.click();
    talk?.click();
    // "hello" stands there once although its panel was opened twice: the body is kept between
    // openings, and the body of the other panel is merely hidden.
    expect([title.textContent, dockPanel.innerText.trim(), tables?.className, talk?.className]).toEqual([
      'talk',
      'talk\nhello',
      'activity-btn',
      'activity-btn active',
    ]);
    // Focus inside the panel would be lost when the panel is hidden, so the dock hands it to the
    // icon of the closed view. Without this line there would be nothing to hand over.
    close.focus();
    close.click();
    expect([isShown(dockPanel), document.activeElement]).toEqual([false, talk]);
  });

  test('gives the place of a workbench view to a panel and back', () => {
    // Puts both views on the left, where they compete for the same place.
    settings = { ...settings, leftPanelOrder: ['workbench:explorer', 'data:tables'] };
    docks.applySettings();
    docks.sidePanels.register('data', panel('tables'));
    docks.sidePanels.show('workbench:explorer');
    expect([isShown(page.explorer.panel), isShown(page.docks.left.panel)]).toEqual([true, false]);
    docks.sidePanels.show('data:tables');
    expect([isShown(page.explorer.panel), isShown(page.docks.left.panel)]).toEqual([false, true]);
    // The explorer comes on screen without the dock being asked, and `setShown` reports it
    // afterwards. The dock must then give up its own panel and count the explorer as open.
    page.explorer.panel.classList.remove('hidden');
    docks.explorerView.setShown(true);
    expect([docks.sidePanels.activeKey('left'), isShown(page.docks.left.panel)]).toEqual(['workbench:explorer', false]);
  });
});

describe('while folders open', () => {
  const explorer = 'workbench:explorer';
  const declared = { pluginId: 'data', panels: [{ id: 'tables', title: 'Tables', icon: 'table' }], actions: [] };

  test('what the person has opened or closed since they asked for them stays so', () => {
    const { sidePanels } = docks;
    const open = () => [sidePanels.activeKey('left'), sidePanels.activeKey('right')];
    settings = { ...settings, leftPanelOrder: [explorer, 'data:list'] };
    docks.applySettings();
    sidePanels.register('data', panel('list'));
    sidePanels.register('data', panel('tables'));
    sidePanels.toggle('data:list');
    // Marks the moment from which the person's choices count. The list was opened before it, so
    // the explorer may still take its place.
    sidePanels.foldersAsked();
    expect([sidePanels.showForFolders(explorer), ...open()]).toEqual([true, explorer, undefined]);
    // This choice falls on the right side, so it doesn't keep the explorer from the left.
    sidePanels.toggle('data:tables');
    expect(sidePanels.showForFolders(explorer)).toBe(true);
    // The project has its icons elsewhere.
    settings = { ...settings, leftPanelOrder: [], panelOrder: [explorer] };
    docks.applySettings();
    // The explorer moved to a side that already has an open view, and that view stays.
    expect(open()).toEqual([undefined, 'data:tables']);
    page.docks.right.close.click();
    // The person closed the right side after the folders were asked for, and the explorer now
    // belongs there, so it is refused and nothing opens.
    expect([sidePanels.showForFolders(explorer), ...open()]).toEqual([false, undefined, undefined]);
  });

  test('a panel that the person has just opened comes back with its plugin, unless they opened another', () => {
    const { sidePanels } = docks;
    // Takes the plugin's declaration away and brings it back, with room for an act of the person
    // in between. It needs the panel or nothing to be open on the right, since the side must be
    // empty after the first step.
    const afterChange = (meanwhile?: () => void): string | undefined => {
      sidePanels.syncDeclared([], true);
      expect(sidePanels.activeKey('right')).toBeUndefined();
      meanwhile?.();
      sidePanels.syncDeclared([declared]);
      return sidePanels.activeKey('right');
    };
    sidePanels.register('chat', panel('talk'));
    sidePanels.syncDeclared([declared]);
    sidePanels.toggle('data:tables');
    expect(afterChange()).toBe('data:tables');
    expect(afterChange(() => sidePanels.toggle('chat:talk'))).toBe('chat:talk');
    sidePanels.toggle('data:tables');
    // What was opened before this call no longer counts as just opened, so the panel doesn't
    // return with its plugin.
    sidePanels.foldersAsked();
    expect(afterChange()).toBeUndefined();
  });
});

describe('a declared panel', () => {
  const declared = { pluginId: 'data', pluginName: 'Data', panels: [{ id: 'tables', title: 'Tables', icon: 'table' }] };

  test('waits for its plugin when it is opened first, and is drawn in place', () => {
    docks.sidePanels.syncDeclared([{ ...declared, actions: [] }]);
    docks.sidePanels.toggle('data:tables');
    // Kept for the whole test: `isWaiting` is asked again after the registration, and the same
    // body must receive each drawing.
    const waiting = activatePanel.mock.lastCall?.[0];
    expect(waiting).toMatchObject({ pluginId: 'data', viewId: 'tables', interactive: true });
    expect(waiting?.isWaiting()).toBe(true);
    waiting?.body.append('Starting…');
    const registration = docks.sidePanels.register('data', { ...panel('tables', 'rows'), title: 'Other' });
    // The plugin's drawing replaces the "Starting…" text, because a body is emptied before it is
    // rendered into.
    expect([waiting?.isWaiting(), waiting?.body.textContent]).toEqual([false, 'rows']);
    // The title from the manifest wins over the "Other" that the registration brought.
    expect([keys(page.docks.right.bar), page.docks.right.title.textContent]).toEqual([['data:tables'], 'Tables']);
    expect(() => docks.sidePanels.register('data', panel('tables'))).toThrow('The panel tables is registered already');
    // Frees the key, so that the same panel can be registered again and drawn into the body that
    // is still open.
    registration.dispose();
    docks.sidePanels.register('data', panel('tables', 'again'));
    expect(waiting?.body.textContent).toBe('again');
  });

  test('that asks for it is prepared out of sight, one after another and only a few', async () => {
    // Four of the five ask to be prepared; "a" doesn't.
    const panels = ['a', 'b', 'c', 'd', 'e'].map((id) => ({ id, title: id, icon: 'table', prewarm: id !== 'a' }));
    // An activation that the person caused would put `true` in the list, so comparing it with
    // plain ids also proves that none was interactive.
    const prepared = () => activatePanel.mock.calls.map(([{ viewId, interactive }]) => interactive || viewId);
    docks.sidePanels.syncDeclared([{ ...declared, panels, actions: [] }]);
    // Three is the limit, so "e" is left out. Each may wait up to 5 seconds for an idle moment, 15
    // in all, which the timeout has to exceed.
    await expect.poll(prepared, { timeout: 20_000 }).toEqual(['b', 'c', 'd']);
    const { body } = activatePanel.mock.calls[0]![0];
    const registration = docks.sidePanels.register('data', panel('b', 'drawn'));
    expect([body.textContent, isShown(body)]).toEqual(['drawn', false]);
    docks.sidePanels.show('data:b');
    // The count stays at three: showing a panel that is already bound activates nothing.
    expect([isShown(body), prepared().length]).toEqual([true, 3]);
    registration.dispose();
    // Here the plugin lets go of a panel that is open, so it is asked for again, marked as
    // abandoned.
    expect(activatePanel.mock.lastCall?.[0]).toMatchObject({ viewId: 'b', isAbandoned: true });
  });

  test('goes when the manifest no longer has it, and actions run in place of opening', () => {
    const onClick = vi.fn();
    const action = { id: 'run', title: 'Run', icon: 'play', placement: 'bottom-left', onClick };
    docks.sidePanels.syncDeclared([{ ...declared, actions: [action] }]);
    // Opened so that the removal below has both a bar and an open panel to hide.
    docks.sidePanels.toggle('data:tables');
    expect(keys(page.docks.left.bar)).toEqual(['workbench:explorer', 'data:run']);
    page.docks.left.bar.querySelector<HTMLElement>('.activity-footer button')?.click();
    expect(onClick).toHaveBeenCalledOnce();
    docks.sidePanels.syncDeclared([{ pluginId: 'data', panels: [], actions: [action] }]);
    expect([isShown(page.docks.right.bar), isShown(page.docks.right.panel)]).toEqual([false, false]);
  });
});

test('the icons of one plugin share one, which shows the open view', () => {
  docks.sidePanels.register('data', panel('tables'), 'Data');
  docks.sidePanels.register('chat', panel('talk'));
  docks.sidePanels.register('data', panel('queries'));
  const [main] = page.docks.right.bar.querySelectorAll<HTMLElement>('.activity-group-btn');
  // Three icons make two children: "queries" joins "tables" at the place of the first, although
  // "chat" was registered between them.
  expect([main?.title, page.docks.right.bar.children.length]).toEqual(['Data (2)', 2]);
  main?.focus();
  const flyout = page.docks.right.bar.querySelector<HTMLElement>('.activity-flyout') as HTMLElement;
  expect(isShown(flyout)).toBe(true);
  // The bar is at the right edge, so the flyout opens to the left of it and ends 6 px before the
  // button.
  expect(Math.round(flyout.getBoundingClientRect().right)).toBe(
    Math.round((main?.getBoundingClientRect().left ?? 0) - 6),
  );
  flyout.querySelectorAll<HTMLElement>('.activity-flyout-item')[1]?.click();
  expect([main?.title, isShown(flyout)]).toEqual(['Data: queries', false]);
});

describe('the arrangement of icons', () => {
  test('follows a drag to the other side, with the open view', async () => {
    docks.sidePanels.register('data', panel('tables'));
    docks.sidePanels.show('workbench:explorer');
    const icon = page.docks.left.bar.querySelector('button') as HTMLElement;
    const { x, y } = icon.getBoundingClientRect();
    pointer(icon, 'pointerdown', x + 4, y + 4);
    // The point lies in the right half of the window and above the middle of the "tables" icon, so
    // the drop goes before that icon.
    pointer(window, 'pointermove', 1420, 45);
    pointer(window, 'pointerup', 1420, 45);
    expect(keys(page.docks.right.bar)).toEqual(['workbench:explorer', 'data:tables']);
    expect(isShown(page.docks.left.bar)).toBe(false);
    expect([docks.explorerView.side(), docks.sidePanels.activeKey('right')]).toEqual(['right', 'workbench:explorer']);
    expect(page.explorer.panel.getBoundingClientRect().left).toBeGreaterThan(720);
    // The left list still names views that have no icon here: a move keeps saved keys that are not
    // shown. Both sides go into one patch.
    expect(persisted).toEqual([
      {
        leftPanelOrder: ['workbench:run-and-debug', 'workbench:testing', 'workbench:references'],
        panelOrder: ['workbench:explorer', 'data:tables'],
      },
    ]);
    // `settings` still holds the defaults, as the patch was only gathered. Applying the same
    // settings again must not take the drag back.
    docks.applySettings();
    expect(docks.explorerView.side()).toBe('right');
    // The release of a drag belongs to a click that opens nothing; the next one counts again.
    await new Promise((resolve) => setTimeout(resolve));
  });

  test('changes from the icon menu too', () => {
    docks.sidePanels.register('data', panel('tables'));
    docks.sidePanels.register('chat', panel('talk'));
    const icon = page.docks.right.bar.querySelector('button');
    icon?.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true }));
    const move = [...document.querySelectorAll<HTMLElement>('.ctx-item')].find(
      (item) => item.innerText === 'Move down',
    );
    move?.click();
    // With two icons, moving the first one down puts it at the end.
    expect(keys(page.docks.right.bar)).toEqual(['chat:talk', 'data:tables']);
    expect(persisted).toEqual([{ panelOrder: ['chat:talk', 'data:tables'] }]);
  });

  test('of another project moves the icons, and keeps what a panel drew', () => {
    docks.sidePanels.register('data', panel('tables', 'rows'));
    docks.sidePanels.register('chat', panel('talk', 'hello'));
    docks.sidePanels.show('data:tables');
    settings = { ...settings, leftPanelOrder: ['data:tables', 'workbench:explorer'] };
    docks.applySettings();
    expect(keys(page.docks.left.bar)).toEqual(['data:tables', 'workbench:explorer']);
    // The body moved along with the icon, so "rows" is there without a new drawing, and the side
    // it left is closed.
    expect([page.docks.left.content.innerText, isShown(page.docks.right.panel)]).toEqual(['rows', false]);
    docks.sidePanels.hide('left');
    docks.sidePanels.show('chat:talk');
    settings = DEFAULT_SETTINGS;
    docks.applySettings();
    // The body of "tables" came back to this side too, but hidden, and `innerText` leaves hidden
    // text out.
    expect(page.docks.right.content.innerText).toBe('hello');
  });

  // "gone" is saved but has no icon. It follows the key saved before it: with "b" put before "a",
  // the icons are b, a and "gone" goes after "a". Once "a" has left for the right, that neighbour
  // is missing and "gone" comes first. In the last case "c" goes to the end, and "gone" stays
  // between "a" and "b".
  test.each([
    [['b'], 'left', 'a', ['b', 'a', 'gone'], ['c']],
    [['a'], 'right', 'c', ['gone', 'b'], ['a', 'c']],
    [['c'], 'left', null, ['a', 'gone', 'b', 'c'], []],
  ] as const)('moving %j to the %s before %s gives %j and %j', (moved, side, before, left, right) => {
    const saved = { left: ['a', 'gone', 'b'], right: ['c'] };
    expect(moveKeys(saved, { left: ['a', 'b'], right: ['c'] }, moved, side, before)).toEqual({ left, right });
  });
});

describe('the edge of a panel', () => {
  const width = () => page.explorer.panel.getBoundingClientRect().width;
  // The move goes only half the way, so the final width has to come from the position of the last
  // event.
  const drag = (from: number, to: number, end = 'pointerup', button = 0) => {
    const { resizer } = page.explorer;
    pointer(resizer, 'pointerdown', from, 200, { button });
    pointer(resizer, 'pointermove', (from + to) / 2, 200);
    pointer(resizer, end, to, 200);
  };
  // A hidden panel would measure 0.
  beforeEach(() => docks.sidePanels.show('workbench:explorer'));

  test('moves with the pointer, within bounds', () => {
    // 60 px to the right turn the default 250 into 310.
    drag(300, 360);
    expect(width()).toBe(310);
    // A cancelled pointer keeps and saves the width it reached, here the upper bound.
    drag(300, 5000, 'pointercancel');
    expect(width()).toBe(720);
    drag(300, -5000);
    expect(width()).toBe(180);
    // Another button than the main one neither resizes nor saves, which is why the list below has
    // four widths for five gestures.
    drag(300, 400, 'pointerup', 1);
    expect(width()).toBe(180);
    page.explorer.resizer.dispatchEvent(new MouseEvent('dblclick'));
    expect(persisted).toEqual([310, 720, 180, 250].map((sidebarWidth) => ({ sidebarWidth })));
    expect(document.body.className).toBe('');
  });

  test('of a panel at the right grows it to the left', () => {
    settings = { ...settings, sidebarWidth: 300, leftPanelOrder: [], panelOrder: ['workbench:explorer'] };
    docks.applySettings();
    // 100 px to the left add to the saved 300.
    drag(1000, 900);
    expect(width()).toBe(400);
  });
});
