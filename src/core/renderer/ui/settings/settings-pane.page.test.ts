/*
 * Drives the settings screen in a real browser page and checks what a person sees and what is
 * stored. `showSettings` puts up a pane and hands back helpers: `control` and `find` look elements
 * up, `patches` and `notices` collect what the pane sent out. A rebuild replaces rows, so the
 * tests look controls up again after an edit instead of holding on to old elements. Answers that
 * arrive later, such as origins, dialogs and failures, are waited for with `vi.waitFor` or
 * `vi.waitUntil`.
 */
import axe from 'axe-core';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import { ThemeCatalogue } from '#core/shared/themes/catalogue.ts';
import { LIGHT_MODERN, VORN_DARK } from '#core/shared/themes/builtin.ts';
import { themeCssVars } from '#core/shared/themes/css-variables.ts';
import { showSettings } from './testing.ts';

const FONTS = '"M PLUS 1 Code", Menlo, monospace';

beforeEach(async () => {
  await page.viewport(1440, 900);
  // The language is shared by the whole module, so a test that switched to Russian would otherwise
  // leak into the next one.
  setLanguage('en');
  // The pane also logs the failures it reports, and several tests cause them on purpose.
  vi.spyOn(console, 'error').mockImplementation(() => {});
});
afterEach(() => vi.restoreAllMocks());

describe('the search', () => {
  // The expected rows are those left visible in the section that is shown. The last case matches a
  // section's title and not its rows, which is why the whole section appears.
  test.each([
    ['two words in any order, one of them in the hint', 'outside tinted', ['Open files outside the project']],
    ['what a setting is set to', 'CASCADIA', ['Font']],
    ['a placeholder', '80, 120', ['Rulers at columns']],
    ['a section by its title', 'notific', ['Notifications of plugins', 'Show notices in the status bar for, ms']],
  ])('finds %s', async (_, query, rows) => {
    const { find, rowsShown } = showSettings();
    await userEvent.fill(find('.v-search input'), query);
    expect(rowsShown()).toEqual(rows);
  });

  // A query without hits leaves the remembered section alone, so clearing it with Escape returns
  // to the files section and not to the first one.
  test('says when nothing is found, and then brings back the section that was shown', async () => {
    const { find, rowsShown, tabsShown } = showSettings();
    find('#settings-tab-files').click();
    const before = rowsShown();
    await userEvent.fill(find('.v-search input'), 'zebra');
    expect([rowsShown(), tabsShown()]).toEqual([[], []]);
    expect(find('.v-empty').checkVisibility()).toBe(true);
    await userEvent.keyboard('{Escape}');
    expect(rowsShown()).toEqual(before);
    expect(find('.v-empty').checkVisibility()).toBe(false);
  });
});

describe('an edit', () => {
  // An empty list at the end means that the entry was refused and the field went back to its
  // former value. The delay accepts 200 but not 199, and no fractions, while the font size takes
  // 12.5. Rulers are sorted and freed of duplicates, so "120, 80 80" becomes 80 and 120; one bad
  // word refuses the whole entry. Font names are quoted where needed and get `monospace` at the
  // end.
  test.each([
    ['Delay, ms', '199', '1000', []],
    ['Delay, ms', '300.5', '1000', []],
    ['Delay, ms', '', '1000', []],
    ['Delay, ms', '200', '200', [{ autoSaveDelayMs: 200 }]],
    ['Stop idle language servers after, minutes', '0', '0', [{ lspIdleShutdownMinutes: 0 }]],
    ['Rulers at columns', '120, 80 80', '80, 120', [{ rulers: [80, 120] }]],
    ['Rulers at columns', '80, wide', '', []],
    ['Font size', '12.5', '12.5', [{ fontSize: 12.5 }]],
    ['Font', ' ', expect.stringContaining('Menlo'), []],
    ['Font', "M PLUS 1 Code, 'Menlo'", FONTS, [{ fontFamily: FONTS }]],
  ])('of “%s” to “%s” leaves “%s” and stores %j', async (label, entry, shown, stored) => {
    const { control, patches } = showSettings();
    const field = control(label);
    field.value = entry;
    // Setting `value` from a script fires no event, so the change has to be sent by hand.
    field.dispatchEvent(new Event('change'));
    expect(field.value).toEqual(shown);
    expect(patches).toEqual(stored);
  });

  test('that is refused is taken back and reported', async () => {
    const { control, notices } = showSettings({
      store: async () => {
        throw new Error('The disk is full');
      },
    });
    control('Wrap long lines').click();
    // Once the notice is there the checkbox can be checked without waiting: the pane reports the
    // error and drops the refused patch in the same turn.
    await vi.waitFor(() => expect(notices).toEqual(['The disk is full']));
    expect(control('Wrap long lines').checked).toBe(false);
  });

  // Only the first of two writes is answered. The second stays pending to the end, so its tick
  // must survive the settling of the first.
  test('stays while the one before it is still being stored, and so does the focus', async () => {
    const answers: PromiseWithResolvers<void>[] = [];
    const { control, find } = showSettings({
      store: () => {
        const answer = Promise.withResolvers<void>();
        answers.push(answer);
        return answer.promise;
      },
    });
    find('#settings-tab-files').click();
    control('Auto save').click();
    control('Trim trailing spaces').focus();
    await userEvent.keyboard(' ');
    answers[0]?.resolve();
    // There is no event to wait for when nothing should change; the pause gives a wrong redraw the
    // time to show itself.
    await new Promise((resolve) => setTimeout(resolve, 20));
    expect([control('Auto save').checked, control('Trim trailing spaces').checked]).toEqual([true, true]);
    expect(document.activeElement).toBe(control('Trim trailing spaces'));
  });
});

// Each patch carries the whole map, not just the pattern that changed. Space switches `dist` off,
// Tab goes to its remove button and Enter removes it. The next Enter removes `out` without another
// Tab, so the focus must have moved on to that row; after the last pattern is gone it must be in
// the field for a new one, as "tmp" is typed straight away.
test('patterns of files are added, switched and removed by keyboard', async () => {
  const { control, find, patches } = showSettings({ settings: { 'files.exclude': { dist: true, out: true } } });
  find('#settings-tab-files').click();
  control('dist').focus();
  await userEvent.keyboard(' {Tab}{Enter}');
  expect(patches).toEqual([{ 'files.exclude': { dist: false, out: true } }, { 'files.exclude': { out: true } }]);
  await userEvent.keyboard('{Enter}');
  await userEvent.keyboard('tmp{Enter}');
  expect(patches.slice(2)).toEqual([{ 'files.exclude': {} }, { 'files.exclude': { tmp: true } }]);
});

// Of the four origins only those from the project or the repository get a badge, so `machine`
// shows none. Three badges but a single promotion button are expected, as the button must be gone
// from the page after one click.
test("a project's value can be made the person's own, a permission can't", async () => {
  const { control, find, patches } = showSettings({
    origins: { formatOnSave: 'project', allowExternalFiles: 'project', defaultEol: 'repository', theme: 'machine' },
  });
  find('#settings-tab-files').click();
  // Origins are loaded after the first drawing, so the badges aren't there at once.
  const promote = await vi.waitUntil(() => document.querySelector<HTMLElement>('.settings-origin button'));
  expect([...document.querySelectorAll('.v-badge')].map((badge) => badge.textContent)).toEqual([
    'From project',
    'From repository',
    'From project',
  ]);
  promote.click();
  await vi.waitFor(() => expect(document.querySelector('.settings-origin button')).toBeNull());
  expect(control('Format on save').checked).toBe(false);
  // Promotion has a call of its own and doesn't pass through the storing of edits.
  expect(patches).toEqual([]);
});

test('themes are listed by kind and follow the catalogue', async () => {
  const themes = new ThemeCatalogue();
  const uninstall = vi.fn(async () => ({}));
  const { control, find, patches } = showSettings({
    themes,
    userThemes: { install: async () => ({ error: 'No theme in it' }), uninstall, openFolder: async () => {} },
  });
  // Comes after the screen is drawn, so the new theme can only appear if the select listens to the
  // catalogue. The text of a group is its labels run together, hence "Vorn DarkGraphite" below.
  themes.setUserThemes([{ ...LIGHT_MODERN, id: 'sea', name: 'Sea', author: 'Ann' }]);
  const field = control('Theme') as unknown as HTMLSelectElement;
  const groups = [...field.querySelectorAll('optgroup')].map((group) => [group.label, group.textContent]);
  expect(groups).toEqual([
    ['Dark', 'Vorn DarkGraphite'],
    ['Light', 'Vorn LightSea — Ann'],
  ]);
  // A function, because choosing a theme rebuilds the form and puts a new button in place of the
  // old one.
  const remove = () => find<HTMLButtonElement>('.settings-theme-actions .v-danger');
  expect(remove().disabled).toBe(true);
  await userEvent.selectOptions(field, 'sea');
  expect(patches).toEqual([{ theme: 'sea' }]);
  remove().click();
  await page.getByRole('dialog', { name: 'Remove the theme “Sea”?' }).getByRole('button', { name: 'Remove' }).click();
  await vi.waitFor(() => expect(uninstall).toHaveBeenCalledWith('sea'));
  // Before a theme is uninstalled the choice falls back to the base theme of its kind; "Sea" is a
  // copy of a light one, so that is `light-modern`.
  expect(patches.at(-1)).toEqual({ theme: 'light-modern' });
});

test('a closed screen follows the themes no more, and so can go', () => {
  const themes = new ThemeCatalogue();
  // Bound before the spy is put in place, so the replacement can still subscribe for real.
  const follow = themes.onThemesChanged.bind(themes);
  const followers = new Set<() => void>();
  vi.spyOn(themes, 'onThemesChanged').mockImplementation((listener) => {
    const stop = follow(listener);
    followers.add(listener);
    return () => {
      followers.delete(listener);
      stop();
    };
  });
  const { install, uninstall } = { install: async () => ({}), uninstall: async () => ({}) };
  const { pane } = showSettings({ themes, userThemes: { install, uninstall, openFolder: async () => {} } });
  pane.rebuild();
  // The select and the row of actions follow the catalogue once each. Had the rebuild kept the
  // listeners of the first drawing, there would be four.
  expect(followers.size).toBe(2);
  pane.dispose();
  expect(followers.size).toBe(0);
});

// The choice moves to the base theme before the removal is tried, so a failure has to bring "sea"
// back. That happens after the notice, hence the second wait.
test('a theme that could not be removed stays the chosen one', async () => {
  const themes = new ThemeCatalogue();
  themes.setUserThemes([{ ...LIGHT_MODERN, id: 'sea', name: 'Sea' }]);
  const uninstall = async () => ({ error: 'The folder is locked' });
  const { control, find, notices } = showSettings({
    themes,
    settings: { theme: 'sea' },
    userThemes: { install: async () => ({}), uninstall, openFolder: async () => {} },
  });
  find('.settings-theme-actions .v-danger').click();
  await page.getByRole('dialog').getByRole('button', { name: 'Remove' }).click();
  await vi.waitFor(() => expect(notices).toEqual(['The folder is locked']));
  await vi.waitFor(() => expect(control('Theme').value).toBe('sea'));
});

// Only two settings are offered. Sections whose form stays empty get no tab, while the keybindings
// have content that hangs on no offered setting.
test('what no part of the application follows is not shown, nor a section without anything else', () => {
  const { rowsShown, tabsShown } = showSettings({ offers: (key) => key === 'language' || key === 'search.maxResults' });
  expect(tabsShown()).toEqual(['Interface', 'Search', 'Keybindings']);
  expect(rowsShown()).toEqual(['Language']);
});

test('all history is only deleted after a question, and a failure is told', async () => {
  const clearAll = vi.fn(async () => {
    throw new Error('locked');
  });
  // 524288 bytes are 512 × 1024, half a megabyte, which the row shows as "0.5 MB".
  const { find, notices } = showSettings({
    localHistory: { usage: async () => ({ files: 2, bytes: 524_288 }), clearAll },
  });
  find('#settings-tab-session').click();
  await vi.waitFor(() => expect(find('#settings-section-session').textContent).toContain('2 files, 0.5 MB'));
  const button = page.getByRole('button', { name: 'Delete all' });
  await button.click();
  await page.getByRole('button', { name: 'Cancel' }).click();
  expect(clearAll).not.toHaveBeenCalled();
  await button.click();
  // The button in the pane and the one in the dialog have the same name, so the search is limited
  // to the dialog.
  await page.getByRole('dialog').getByRole('button', { name: 'Delete all' }).click();
  await vi.waitFor(() => expect(notices).toEqual(['locked']));
});

// The section is remembered by its id, which no translation touches, so files stays open through
// the change of language.
test('the whole screen follows the language', () => {
  const { pane, tabsShown, find } = showSettings();
  find('#settings-tab-files').click();
  setLanguage('ru');
  pane.rebuild();
  expect(tabsShown()).toContain('Сочетания клавиш');
  expect(find('#settings-section-files h2').textContent).toBe('Файлы');
  expect(find('#settings-section-files').checkVisibility()).toBe(true);
});

describe.each([
  [900, 'ru', VORN_DARK],
  [900, 'en', LIGHT_MODERN],
  [1440, 'ru', LIGHT_MODERN],
  [500, 'ru', VORN_DARK],
] as const)('%d px wide, in %s', (width, language, theme) => {
  test('every section is whole, readable and open to all', async () => {
    await page.viewport(width, 700);
    setLanguage(language);
    document.documentElement.lang = language;
    document.title = 'Vorn';
    for (const [variable, color] of themeCssVars(theme)) document.documentElement.style.setProperty(variable, color);
    // The optional ports, a granted agent and foreign origins are supplied so that the rows and
    // badges depending on them are drawn and measured too.
    const { pane } = showSettings({
      origins: { autoSave: 'project', defaultEol: 'repository' },
      importKeybindings: async () => null,
      localHistory: { usage: async () => ({ files: 2, bytes: 1 }), clearAll: async () => {} },
      clearHistory: async () => 1,
      userThemes: { install: async () => ({}), uninstall: async () => ({}), openFolder: async () => {} },
      settings: { terminalAgentAutoRunGrants: ['helper'], developerEnvironments: { node: '/usr/bin/node' } },
    });
    await vi.waitUntil(() => document.querySelector('.settings-origin'));
    for (const tab of pane.el.querySelectorAll<HTMLElement>('[role=tab]')) {
      tab.click();
      const main = pane.el.querySelector<HTMLElement>('.settings-main')!;
      const texts = main.querySelectorAll<HTMLElement>('.settings-label, button, .v-badge');
      // A text counts as cut when its content is over 1 px wider than its box, or when its right
      // edge lies beyond the main area. The spare pixel absorbs rounding: 101 in a box of 100
      // passes, 102 doesn't.
      const cut = [...texts].filter(
        (text) =>
          text.checkVisibility() &&
          (text.scrollWidth > text.clientWidth + 1 ||
            text.getBoundingClientRect().right > main.getBoundingClientRect().right),
      );
      // The tab's name stands on both sides so that a failure tells which section it was.
      expect([tab.textContent, cut.map((text) => text.textContent)]).toEqual([tab.textContent, []]);
    }
    // The `region` rule wants content inside landmarks, which is a matter of the page around the
    // pane.
    const { violations } = await axe.run(pane.el, { rules: { region: { enabled: false } } });
    expect(violations.map(({ id, nodes }) => [id, nodes[0]?.html, nodes[0]?.failureSummary])).toEqual([]);
  });
});
