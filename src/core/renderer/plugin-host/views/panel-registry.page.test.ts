/*
 * Checks the composed docks on a real page: views beside the editors, tabs of the bottom panel and
 * the cleanup of both. `beforeEach` builds a new skeleton and new docks over stubbed ports, and
 * the tests then drive them through `docks.panels` and `docks.sidePanels`. Each test disposes its
 * own docks, because `afterEach` clears just the page and the recorded calls.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import type { SettingsPatch } from '#contracts/shared/settings/snapshot.ts';
import { failOnLeaks } from '#core/shared/lifecycle/testing.ts';
import { DEFAULT_SETTINGS } from '#core/shared/settings/defaults.ts';
import { composeDocks, type Docks } from './compose-docks.ts';
import { element } from '../../ui/kit/element.ts';
import '../../ui/kit/styles.ts';
import { OutputStore } from '../../ui/panels/output/output-store.ts';
import { problemAt, TestProblemStore } from '../../ui/panels/problems/testing.ts';
import { buildSkeleton, type Skeleton } from '../../ui/skeleton.ts';
import { EnvironmentJournal } from '../../ui/views/environment/journal.ts';
import type { SideViewBody } from './panel-registry.ts';

failOnLeaks();

let page: Skeleton;
let docks: Docks;
let problems: TestProblemStore;
const persist = vi.fn<(patch: SettingsPatch) => void>();
const listVersions = vi.fn(() => Promise.resolve([]));
/**
 * A missing element counts as hidden, and so does one that is detached or not displayed.
 */
const isShown = (el: Element | null | undefined) => el?.checkVisibility() ?? false;

/**
 * Has no `onShow`, so opening such a side view calls `refresh` instead.
 */
function body(text: string): SideViewBody {
  return {
    el: element('div', {}, text),
    refresh: vi.fn(),
    refreshLabels: vi.fn(),
    dispose: vi.fn(),
  };
}

beforeEach(() => {
  setLanguage('en');
  page = buildSkeleton();
  problems = new TestProblemStore();
  docks = composeDocks(page, {
    settings: () => DEFAULT_SETTINGS,
    defaults: () => DEFAULT_SETTINGS,
    persist,
    sidebar: {
      show: () => page.explorer.panel.classList.remove('hidden'),
      hide: () => page.explorer.panel.classList.add('hidden'),
      hideSearchPanel: () => false,
    },
    activatePanel: vi.fn(),
    bottomChanged: vi.fn(),
    problemStore: problems,
    problems: { displayPath: (path) => path, open: vi.fn() },
    output: new OutputStore(() => 1000),
    journal: new EnvironmentJournal(),
    timeline: {
      activeFilePath: () => '/p/a.ts',
      activeContent: () => '',
      list: listVersions,
      read: () => Promise.resolve(null),
      compare: vi.fn(),
      restore: vi.fn(),
      notify: vi.fn(),
    },
  });
});
afterEach(() => {
  document.body.replaceChildren();
  // The mocks above live as long as the module, so their calls would add up from test to test.
  // Clearing keeps what they return.
  vi.clearAllMocks();
});

test('a view beside the editors has an icon, a frame of its own and the explorer’s place', () => {
  const testing = body('tests');
  const handle = docks.panels.sideView('testing', 'panels.bottom', 'flask', testing);
  // The explorer is opened first, so that `reveal` has something to push out of the place.
  docks.sidePanels.show('workbench:explorer');
  handle.reveal();
  expect([isShown(testing.el), isShown(page.explorer.panel), handle.visible()]).toEqual([true, false, true]);
  expect(testing.refresh).toHaveBeenCalledOnce();
  // A hidden element would measure 0, so this also shows that the frame is laid out. With the
  // default settings the width is 250 pixels.
  expect(handle.view.el.getBoundingClientRect().width).toBe(250);
  // The first button in the header closes the view, after which no icon in the left bar may stay
  // active.
  handle.view.el.querySelector<HTMLElement>('.side-view-header button')?.click();
  expect([handle.visible(), page.docks.left.bar.querySelector('.active')]).toEqual([false, null]);
  docks.dispose();
  // A handle may outlive the docks: these calls must neither throw nor bring the view back into
  // the page.
  handle.reveal();
  handle.toggle();
  expect([vi.mocked(testing.dispose).mock.calls.length, handle.view.el.isConnected]).toEqual([1, false]);
});

test('the tabs count what waits in them, and the timeline follows the active file while it is open', () => {
  const tabs = () => Array.from(page.bottomPanel.tabs.children, ({ textContent }) => textContent);
  // Three problems but a count of 2: the one of severity 4 is neither an error nor a warning.
  problems.set({
    '/p/a.ts': [problemAt(1, 'odd'), problemAt(2, 'unused', { severity: 2 }), problemAt(3, 'x', { severity: 4 })],
  });
  // The count follows the title directly in the tab's text. No plugin log is passed in, so there
  // is no tab for it.
  expect(tabs()).toEqual(['Problems2', 'Output', 'Timeline', 'Environment']);
  // The timeline is not open yet, so a change of the active file must not fetch any versions.
  docks.panels.activeFileChanged();
  expect(listVersions).not.toHaveBeenCalled();
  docks.panels.bottom.show('timeline');
  docks.panels.activeFileChanged();
  // Opening the tab fetched the versions once, and the change of file fetched them again.
  expect(listVersions).toHaveBeenCalledTimes(2);
  setLanguage('ru');
  // Titles change only when the labels are refreshed, and the count has to survive that.
  docks.refreshLabels();
  expect(tabs()).toEqual(['Проблемы2', 'Вывод', 'История файла', 'Окружение']);
  docks.dispose();
});

test('one view that fails to go does not keep the others', () => {
  const broken = body('broken');
  const last = body('last');
  vi.mocked(broken.dispose).mockImplementation(() => {
    throw new Error('stuck');
  });
  // Added views are disposed in the order they came, so the broken one goes first and `last` shows
  // that the cleanup carried on.
  docks.panels.addView({ id: 'broken', titleKey: 'panels.bottom', view: broken });
  docks.panels.addView({ id: 'last', titleKey: 'panels.bottom', view: last });
  // The error is thrown once the whole sequence has run, which is why the bottom panel, last in
  // line, is hidden by then.
  expect(() => docks.panels.dispose()).toThrow('Workbench panel cleanup failed');
  expect([vi.mocked(last.dispose).mock.calls.length, isShown(page.bottomPanel.panel)]).toEqual([1, false]);
  // The registry went first because its icons stand in these docks, which are released separately
  // here.
  docks.sidePanels.dispose();
});
