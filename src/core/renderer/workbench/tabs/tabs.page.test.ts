/*
 * Exercises tabs, groups and pointer drags in a real page, because the results depend on layout,
 * focus, scroll positions and loaded frames. The tests fill groups from `openTestGroups` with tabs
 * from `testTab`, act through the managers or through dispatched events, and compare bar orders
 * written as short words such as `bac`. Steps inside a test build on each other: focus, the active
 * group and the order left by one step are where the next begins.
 */
import { afterEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import { failOnLeaks } from '#core/shared/lifecycle/testing.ts';
import { element } from '../../ui/kit/element.ts';
import type { EditorGroup, GroupManager } from './contract.ts';
import { MAX_GROUPS, MIN_COLUMN_PX } from './limits.ts';
import { openTestGroups, testTab } from './testing.ts';

failOnLeaks();
// The language is shared by all tests here, and one of them sets it to Russian while others expect
// English words.
afterEach(() => setLanguage('en'));

/**
 * One-letter ids join to a word in bar order, so `bac` means that b stands first.
 */
const ids = (group: EditorGroup): string =>
  group.tabManager
    .all()
    .map(({ id }) => id)
    .join('');
/**
 * An empty string stands for a group in which no tab is shown.
 */
const shown = (group: EditorGroup): string => group.tabManager.active?.id ?? '';

/**
 * Each letter becomes a tab of the active group. Adding also activates, so `abc` leaves c in
 * front.
 */
function withTabs(names: string, groups = openTestGroups()): GroupManager {
  for (const name of names) groups.active.tabManager.addTab(testTab(name));
  return groups;
}

// The first three rows rebuild the layout around the view, the last two give its pane another
// parent. Taking the pane out and inserting it again would reload the frame and lose the scroll
// position.
test.each<[string, (groups: GroupManager) => void]>([
  ['a split to the left', (groups) => groups.openSplit('left')],
  ['a split above', (groups) => groups.openSplit('up')],
  ['a group that closes', (groups) => groups.closeGroup(groups.split('left')!)],
  ['its move into a split', (groups) => groups.moveTab('view', groups.split('down')!)],
  [
    'its move from behind another tab',
    (groups) => {
      // Puts the view behind a, so its pane is hidden when the move begins. A pane without layout
      // would not take its scroll position along.
      groups.activateTab('a');
      groups.moveTab('view', groups.split('right')!);
    },
  ],
])('a view keeps its scroll position and its frame through %s', async (_name, change) => {
  const groups = withTabs('a');
  const view = testTab('view');
  // The height of 9000 gives the pane enough to scroll for the position of 4000 set below.
  const frame = Object.assign(document.createElement('iframe'), { srcdoc: 'text', height: '9000' });
  // The listener is in place before the frame enters the page, so the load cannot be missed.
  const loaded = new Promise((resolve) => frame.addEventListener('load', resolve, { once: true }));
  view.pane.append(frame);
  groups.active.tabManager.addTab(view);
  await loaded;
  // A frame that loads again gets a new document, so finding the same object after the change
  // proves that it did not.
  const content = frame.contentDocument;
  view.pane.scrollTop = 4_000;
  change(groups);
  expect(view.pane.scrollTop).toBe(4_000);
  expect(frame.contentDocument === content).toBe(true);
});

describe('the tabs of a group', () => {
  test('closing the shown tab shows the one used before, and an empty group says so', () => {
    const groups = withTabs('abc');
    const { tabManager, el } = groups.active;
    // After adding, the tabs were shown in the order a, b, c; these two calls make it c, b, a.
    // Closing a must therefore lead to b, although c is the last one in the bar.
    tabManager.activate('b');
    tabManager.activate('a');
    tabManager.closeTab('a');
    expect(shown(groups.active)).toBe('b');
    expect([...el.querySelectorAll('.pane:not(.hidden)')].map((pane) => pane.textContent)).toEqual(['b']);
    // Closing b brings c to the front, and closing c leaves the group empty.
    tabManager.closeTab('b');
    tabManager.closeTab('c');
    expect(el.querySelector('.group-empty')!.checkVisibility()).toBe(true);
  });

  // The second column is the kind of the tab that remains. The kind of the closed one comes from
  // the start of the row's name, so rewording a name can change what is tested.
  test.each([
    ['a file', 'file', true, 'pane'],
    ['a file that the explorer deletes', 'file', false, 'elsewhere'],
    ['a terminal before a terminal', 'terminal', true, 'pane'],
    ['a file before a terminal', 'terminal', true, 'tab'],
  ])('the keyboard after the end of %s', (name, kind, hadKeyboard, goes) => {
    const { tabManager } = openTestGroups().active;
    const withField = (id: string, tabKind: string) => {
      const pane = element('div', { class: 'pane' }, element('input'));
      // The field takes the focus only if the activation may take it, which is what tells `pane`
      // from the other two outcomes.
      return testTab(id, { kind: tabKind, pane, onActivate: (takes) => takes && pane.querySelector('input')!.focus() });
    };
    const elsewhere = document.body.appendChild(element('input'));
    // The field lies in the body, outside the groups, and has to be removed separately.
    onTestFinished(() => elsewhere.remove());
    tabManager.addTab(withField('next', kind));
    tabManager.addTab(withField('closed', name.startsWith('a terminal') ? 'terminal' : 'file'));
    // With the focus in neither the closing pane nor its tab, the manager must bring the next tab
    // forward without moving the keyboard.
    if (!hadKeyboard) elsewhere.focus();
    tabManager.closeTab('closed');
    const places = { pane: tabManager.active?.pane.firstChild, tab: tabManager.elementOf('next'), elsewhere };
    expect(Object.entries(places).find(([, place]) => place === document.activeElement)?.[0]).toBe(goes);
  });

  // A tab moved before itself stays put. Moving a before c takes a out, which leaves bc, and puts
  // it in again to give bac. An unknown or null successor means the end.
  test.each([
    ['b', 'b', 'abc'],
    ['a', 'c', 'bac'],
    ['c', 'a', 'cab'],
    ['a', 'unknown', 'bca'],
    ['a', null, 'bca'],
  ])('moving %s before %s gives %s', (id, before, order) => {
    const groups = withTabs('abc');
    groups.active.tabManager.moveTab(id, before);
    expect(ids(groups.active)).toBe(order);
    // The manager keeps its order apart from the elements in the bar, so both are compared.
    expect([...groups.active.bar.children].map((tab) => (tab as HTMLElement).dataset['tabId']).join('')).toBe(order);
  });

  test('tells its tabs when they come into view, and runs their activation every time', () => {
    const groups = openTestGroups();
    const { tabManager } = groups.active;
    const log: string[] = [];
    for (const id of ['a', 'b']) {
      const onVisibilityChanged = (visible: boolean): void => void log.push(`${id} ${visible ? 'on' : 'off'}`);
      tabManager.addTab(testTab(id, { onVisibilityChanged, onActivate: () => void log.push(`${id}!`) }), false);
    }
    // The second call changes nothing in view and adds just `a!`. The switch to b reports a as
    // hidden before b as visible, and the activation of b follows last.
    tabManager.activate('a');
    tabManager.activate('a');
    tabManager.activate('b');
    expect(log).toEqual(['a on', 'a!', 'a!', 'a off', 'b on', 'b!']);
  });

  test('titles follow the language until the person names the tab', () => {
    const groups = openTestGroups();
    const { tabManager, bar } = groups.active;
    const titleVars = { index: 1 };
    for (const id of ['a', 'b']) {
      tabManager.addTab(
        testTab(id, { titleKey: 'tabs.untitledTitle', titleVars, title: 'Untitled 1', renamable: true }),
      );
    }
    // The double click opens the rename field in b, while a keeps its title key.
    tabManager.elementOf('b')!.dispatchEvent(new MouseEvent('dblclick', { bubbles: true }));
    const field = bar.querySelector('input')!;
    // The spaces are trimmed on acceptance, so the title becomes `mine`.
    field.value = ' mine ';
    field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
    setLanguage('ru');
    // Rewrites the title of a from its key and variables. The rename removed the key from b, so
    // its title is left alone.
    groups.refreshLabels();
    expect(tabManager.all().map(({ title }) => title)).toEqual(['Без имени 1', 'mine']);
  });

  test('the disk state marks a tab in colour and in words', () => {
    const groups = withTabs('a');
    const { tabManager } = groups.active;
    const tab = tabManager.elementOf('a')!;
    // Written straight to the record, without a refresh; the folder reaches the label with the
    // next `setDiskState`.
    tabManager.active!.folder = 'src';
    tabManager.setDiskState('a', 'changed-on-disk');
    // Replaces the earlier state, so its class has to be gone from the list below.
    tabManager.setDiskState('a', 'removed-on-disk');
    tabManager.setDirty('a', true);
    expect([...tab.classList].sort()).toEqual(['active', 'dirty', 'removed-on-disk', 'tab']);
    expect(tab.getAttribute('aria-label')).toBe('a, src: no longer on disk, unsaved');
    tabManager.setDiskState('a', 'in-sync');
    expect(tab.className).toBe('tab active dirty');
  });

  test('works by keyboard alone', () => {
    const requestClose = vi.fn();
    const groups = withTabs('abc', openTestGroups({ requestClose }));
    // Sends the key to whatever has the focus, so each press depends on where the one before left
    // it.
    const press = (key: string, shiftKey = false): void =>
      void document.activeElement!.dispatchEvent(
        new KeyboardEvent('keydown', { key, shiftKey, bubbles: true, cancelable: true }),
      );
    groups.active.tabManager.elementOf('c')!.focus();
    // Home takes the focus from c to a and the right arrow to b, and Enter then shows b.
    press('Home');
    press('ArrowRight');
    press('Enter');
    expect(shown(groups.active)).toBe('b');
    // With Shift the arrow moves the tab itself: abc becomes acb, and two steps back make it bac.
    press('ArrowRight', true);
    expect(ids(groups.active)).toBe('acb');
    press('ArrowLeft', true);
    press('ArrowLeft', true);
    expect(ids(groups.active)).toBe('bac');
    press('Delete');
    // The close request is a mock that closes nothing, so b is still there for the rename below.
    expect(requestClose).toHaveBeenCalledWith(expect.objectContaining({ id: 'b' }));

    const tab = document.activeElement;
    groups.active.tabManager.startRename('b');
    expect(document.activeElement?.tagName).toBe('INPUT');
    // The title was not edited, so Enter just closes the field and gives the focus back to the
    // tab.
    press('Enter');
    expect(document.activeElement).toBe(tab);
  });

  test('a long tab bar keeps the active tab in view', () => {
    const groups = openTestGroups();
    const { tabManager, bar } = groups.active;
    // Added without activation, so the bar has not yet been scrolled to any of them on purpose.
    for (let index = 0; index < 60; index++) tabManager.addTab(testTab(`a-longer-name-${index}`), false);
    // The last tab makes the bar scroll to its right end, the first one all the way back.
    for (const id of ['a-longer-name-59', 'a-longer-name-0']) {
      tabManager.activate(id);
      const [tab, view] = [tabManager.elementOf(id)!, bar].map((each) => each.getBoundingClientRect());
      // One pixel of tolerance allows for offsets that are rounded to whole pixels.
      expect(tab!.left).toBeGreaterThanOrEqual(view!.left - 1);
      expect(tab!.right).toBeLessThanOrEqual(view!.right + 1);
    }
  });
});

describe('groups', () => {
  test('split, and the layout comes back as it was stored', () => {
    const groups = withTabs('a');
    const right = groups.split('right')!;
    const below = groups.split('down', right)!;
    expect(groups.groups).toEqual([groups.active, right, below]);
    const layout = groups.layout()!;
    // The numbers in `parts` are positions in `groups.groups`: group 0 stands beside a column of
    // groups 1 and 2.
    expect(layout).toEqual({
      direction: 'row',
      parts: [0, { direction: 'column', parts: [1, 2], sizes: [1, 1] }],
      sizes: [1, 1],
    });
    // A fresh manager gets the layout alone, without tabs, and still has to build all three
    // groups.
    const restored = openTestGroups();
    restored.restoreLayout(layout);
    expect(restored.layout()).toEqual(layout);
    expect(restored.groups).toHaveLength(3);
  });

  test('the last group takes all the space, however narrow it was', () => {
    const groups = openTestGroups();
    groups.restoreLayout({ direction: 'row', parts: [0, 1], sizes: [1.6, 0.4] });
    const [wide, narrow] = groups.groups;
    // Shares of 1.6 and 0.4 make a ratio of 4; a precision of 0 digits accepts less than 0.5
    // either way.
    expect(wide!.el.offsetWidth / narrow!.el.offsetWidth).toBeCloseTo(4, 0);
    groups.closeGroup(wide!);
    // Its share of 0.4 must not hold it to a part of the width once nothing stands beside it.
    expect(narrow!.el.offsetWidth).toBe(groups.container.clientWidth);
  });

  test('there is a most, and a group with tabs stays', () => {
    const groups = withTabs('a');
    while (groups.count < MAX_GROUPS) groups.split('right');
    expect(groups.split('down')).toBeUndefined();
    const [first, second] = groups.groups;
    // The first group holds a, so this call must leave it; the second is empty and does close.
    groups.closeGroup(first!);
    groups.setActive(second!);
    groups.closeGroup(second!);
    expect(groups.count).toBe(MAX_GROUPS - 1);
    // The closed group was the active one, so the remaining first group has to take over.
    expect(groups.active).toBe(first);
  });

  test('a group that gave its last tab away goes, and the editor keeps its element', () => {
    const groups = withTabs('a');
    const second = groups.split('right')!;
    second.tabManager.addTab(testTab('b'));
    // Fetched before the move, to show that the same element ends up visible in the other group.
    const { pane } = groups.findTab('b')!.tab;
    // The move empties the second group, which must then go by itself.
    groups.moveTab('b', groups.groups[0]!, 'a');
    expect(groups.groups.map(ids)).toEqual(['ba']);
    expect(pane.isConnected && pane.checkVisibility()).toBe(true);
  });

  test('a tab goes from group to group and takes the keyboard along', () => {
    const groups = withTabs('ab');
    const field = document.createElement('input');
    const pane = document.createElement('div');
    pane.append(field);
    groups.active.tabManager.addTab(testTab('f', { pane, onActivate: () => field.focus() }));
    groups.split('right')!.tabManager.addTab(testTab('c'));
    // From `abf` and `c`, each step sends one tab to the end of the other group: moving f gives
    // `ab` and `cf`.
    const steps = ['f', 'b', 'f', 'c'].map((id) => {
      groups.moveToNextGroup(id);
      const { activeElement } = document;
      // Tab f focuses its own field when activated; for the others the focus is expected on the
      // tab in the bar.
      const focused = activeElement === field ? 'f' : (activeElement as HTMLElement).dataset['tabId'];
      return [...groups.groups.map(ids), focused];
    });
    expect(steps).toEqual([
      ['ab', 'cf', 'f'],
      ['a', 'cfb', 'b'],
      ['af', 'cb', 'f'],
      ['afc', 'b', 'c'],
    ]);
    // From the last group the next one is the first again, and the emptied group goes.
    groups.moveToNextGroup('b');
    expect(groups.groups.map(ids)).toEqual(['afcb']);
    groups.split('right')!.tabManager.addTab(testTab('d'));
    groups.activateTab('f');
    // The first group is emptied tab by tab into the one with d. Since f goes last, its field has
    // the focus at the end.
    for (const id of ['a', 'c', 'b', 'f']) groups.moveToNextGroup(id);
    expect(groups.groups.map(ids)).toEqual(['dacbf']);
    expect(document.activeElement).toBe(field);
  });

  test('a parked tab comes back, to the active group when its own is gone', () => {
    const groups = withTabs('a');
    const second = groups.split('right')!;
    const onBackgrounded = vi.fn();
    second.tabManager.addTab(testTab('t', { closeBehavior: 'background', onBackgrounded }));
    // Tab a was not made with `closeBehavior` set to `background`, so it is refused.
    expect(groups.backgroundTab('a')).toBe(false);
    expect(groups.backgroundTab('t')).toBe(true);
    expect(onBackgrounded).toHaveBeenCalledOnce();
    groups.closeGroup(second);
    // The group that t came from is gone by now, so t joins the active group after a.
    groups.restoreBackgroundTab('t');
    expect(groups.groups.map(ids)).toEqual(['at']);
  });
});

describe('the pointer', () => {
  // Button 0 matters: a tab passes on a press of the primary button only.
  const pointer = (type: string, target: EventTarget, x: number, y: number): void =>
    void target.dispatchEvent(
      new PointerEvent(type, { clientX: x, clientY: y, pointerId: 1, button: 0, bubbles: true, cancelable: true }),
    );
  const middle = (element: Element): [number, number] => {
    const { left, top, width, height } = element.getBoundingClientRect();
    return [left + width / 2, top + height / 2];
  };
  // The press goes to the tab itself, but the move and the end go to the window. Passing
  // `pointercancel` as the end breaks the drag off.
  function drag(groups: GroupManager, id: string, x: number, y: number, end = 'pointerup'): void {
    const tab = groups.findTab(id)!.group.tabManager.elementOf(id)!;
    pointer('pointerdown', tab, ...middle(tab));
    pointer('pointermove', window, x, y);
    pointer(end, window, x, y);
  }

  test('carries a tab along the bar, to another group, and into a new one', async () => {
    const groups = withTabs('abc');
    const [first] = groups.groups;
    const box = first!.tabManager.elementOf('a')!.getBoundingClientRect();
    // Two pixels inside the left edge of a counts as before it, so abc becomes cab.
    drag(groups, 'c', box.left + 2, box.top + 5);
    expect(ids(first!)).toBe('cab');

    const content = first!.content.getBoundingClientRect();
    // Near the right edge of the content a drop opens a new group on that side.
    drag(groups, 'c', content.right - 10, content.top + 200);
    expect(groups.groups.map(ids)).toEqual(['ab', 'c']);

    // A drop in the middle of another group's content adds the tab at the end of that group.
    drag(groups, 'a', ...middle(groups.groups[1]!.content));
    expect(groups.groups.map(ids)).toEqual(['b', 'ca']);
    // The same way as the drag before, but cancelled, so the order must stay as it was.
    drag(groups, 'b', ...middle(groups.groups[1]!.content), 'pointercancel');
    expect(groups.groups.map(ids)).toEqual(['b', 'ca']);
    await new Promise((resolve) => setTimeout(resolve, 5));
    expect(document.querySelector('.tab-ghost, .tab-drop-mark')).toBeNull();
  });

  test('moves a divider until a neighbour has its least width', () => {
    const groups = withTabs('a');
    groups.split('right');
    const divider = groups.container.querySelector('.group-divider')!;
    const [x, y] = middle(divider);
    pointer('pointerdown', divider, x, y);
    // Aims at 5 pixels from the left edge of the page, far beyond what the left group may shrink
    // to.
    pointer('pointermove', divider, 5, y);
    pointer('pointerup', divider, 5, y);
    const [left, right] = groups.groups.map(({ el }) => el.getBoundingClientRect().width);
    // The few pixels on both sides of the least width leave room for the divider and for rounding.
    expect(left).toBeGreaterThan(MIN_COLUMN_PX - 6);
    expect(left).toBeLessThan(MIN_COLUMN_PX + 2);
    expect(right).toBeGreaterThan(1000);
    // Whatever class the drag puts on the body must be gone once the pointer is up.
    expect(document.body.className).toBe('');
  });
});
