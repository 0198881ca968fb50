/*
 * Drives the plugins section in a real browser page, through the whole settings screen and not by
 * calling its functions. A fake source keeps values in memory and records each write, and a test
 * replaces just the answers it is about. Listing and origins come as promises, so after opening
 * the tab the tests poll until the rows or marks have settled. Two tests draw the pane again
 * midway to see what survives it.
 */
import axe from 'axe-core';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { PLUGIN_API_VERSION } from '#contracts/plugin-api/contracts/identity.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { setLanguage, t } from '#contracts/shared/i18n/translation.ts';
import { showSettings } from '../testing.ts';
import type { PluginSettingsEntry, PluginSettingsSource } from './contract.ts';

beforeEach(async () => {
  await page.viewport(1440, 900);
  setLanguage('en');
  // A source that fails to tell its origins is logged with console.error, which one test brings
  // about on purpose. The spy keeps that out of the output until afterEach puts the real method
  // back.
  vi.spyOn(console, 'error').mockImplementation(() => {});
});
afterEach(() => vi.restoreAllMocks());

/**
 * Names no scope, so its writes are expected in the 'project' layer. The word "Mends" stands in
 * the description alone, which lets the search test show that hints are searched too.
 */
const FLAG = { key: 'fix', type: 'boolean', default: false, title: 'Fix', description: 'Mends while typing' };
/**
 * One setting for each kind of control: check box, number field, select and free text. Only depth
 * has a scope of its own, 'machine'.
 */
const SETTINGS = [
  FLAG,
  { key: 'depth', type: 'number', default: 3, minimum: 1, maximum: 10, title: 'Depth', scope: 'machine' },
  { key: 'mode', type: 'string', default: 'a', title: 'Mode', options: [{ value: 'a', title: 'Quick' }] },
  { key: 'prefix', type: 'string', default: '', title: 'Prefix' },
];

/**
 * The id is the name in lower case, so 'Lint' is written to as 'lint'. The cast lets a test
 * declare settings as loose objects, and what is in more wins over the defaults, as with a
 * manifest of null.
 */
function plugin(name: string, settings: object[], more: Partial<PluginSettingsEntry> = {}): PluginSettingsEntry {
  const id = name.toLowerCase();
  const manifest = { id, name, api: PLUGIN_API_VERSION, contributes: { settings } } as unknown as PluginManifest;
  return { id, enabled: true, runtime: 'worker', manifest, ...more };
}

function show(source: Partial<PluginSettingsSource> = {}, values: Record<string, unknown> = {}) {
  const writes: unknown[][] = [];
  const screen = showSettings({
    plugins: {
      list: async () => [plugin('Lint', SETTINGS)],
      origins: async () => ({}),
      // Only null and undefined give way to the fallback; a stored false or blank text is returned
      // as it is.
      getSetting: (_id, key, fallback) => values[key] ?? fallback,
      // A test that passes its own setSetting replaces this one whole, so values and writes then
      // stay as they were.
      setSetting(id, key, value, scope, fallback) {
        values[key] = value;
        writes.push([id, key, value, scope, fallback]);
      },
      ...source,
    },
  });
  screen.find('#settings-tab-plugins').click();
  // Queries the section anew at each call, so it can be polled while rows are being replaced.
  const texts = (selector: string) =>
    [...screen.find('#settings-section-plugins').querySelectorAll(selector)].map((each) => each.textContent);
  return {
    ...screen,
    writes,
    texts,
    // The label element wraps its control, so the options of a select add to its text. The pattern
    // therefore fixes only the start.
    field: (label: string) => page.getByRole('tabpanel').getByLabelText(new RegExp(`^${label}`)),
  };
}

// The name order is that of the language: apex comes before Zip, while plain code unit order would
// put the capital first. The rejected origins cost the marks but not the rows.
test('only plugins that run and have something to show are listed, by name', async () => {
  const { texts } = show({
    list: async () => [
      plugin('Zip', [FLAG]),
      plugin('Off', [FLAG], { enabled: false }),
      plugin('Blocked', [FLAG], { runtime: 'blocked' }),
      plugin('Broken', [FLAG], { manifest: null }),
      plugin('Shy', [{ ...FLAG, hidden: true }]),
      plugin('apex', [FLAG]),
    ],
    origins: () => Promise.reject(new Error('unreadable')),
  });
  // Read before the listing promise can settle, so the loading hint is all there is.
  expect(texts('p')).toEqual([t('settings.pluginSettingsLoading')]);
  await expect.poll(() => texts('h3, .settings-label')).toEqual(['apex', 'Fix', 'Zip', 'Fix']);
});

// The last column holds the notices: an empty list is no error and tells nothing, a failed one
// passes on the text of its error.
test.each([
  ['settings.pluginSettingsEmpty', async () => [], []],
  ['settings.pluginSettingsUnavailable', () => Promise.reject(new Error('no catalogue')), ['no catalogue']],
] as const)('without rows it says %s', async (key, list, told) => {
  const { texts, notices } = show({ list });
  await expect.poll(() => texts('p')).toEqual([t(key)]);
  expect(notices).toEqual(told);
});

test('each kind of setting shows what is stored and writes to its own layer', async () => {
  // Neither value fits its setting. The text 'true' is not the boolean true, so the box is
  // unchecked, and 'retired' is not offered, so it is added as a second option.
  const { field, writes, texts, find } = show({}, { fix: 'true', mode: 'retired' });
  await expect.element(field('Fix')).not.toBeChecked();
  await expect.element(field('Mode')).toHaveValue('retired');
  expect(texts('option')).toEqual(['Quick', 'retired']);
  const { violations } = await axe.run(find('#settings-section-plugins'), {
    rules: { 'color-contrast': { enabled: false } },
  });
  expect(violations).toEqual([]);

  await page.getByText('Fix', { exact: true }).click();
  await field('Mode').selectOptions('a');
  // With bounds of 1 and 10, only 2.5 is taken. 0 is too low, 11 too high and a blank is no
  // number; each time the field goes back to 2.5, and writes holds a single entry for depth.
  for (const entry of ['2.5', '0', '11', '']) {
    await field('Depth').fill(entry);
    await userEvent.tab();
    await expect.element(field('Depth')).toHaveValue(2.5);
  }
  await field('Prefix').fill(' > ');
  await userEvent.tab();
  expect(writes).toEqual([
    ['lint', 'fix', true, 'project', false],
    ['lint', 'mode', 'a', 'project', 'a'],
    ['lint', 'depth', 2.5, 'machine', 3],
    ['lint', 'prefix', ' > ', 'project', ''],
  ]);
});

// Both values come from 'machine', but that is the layer depth is written to, so only Fix is
// marked.
test('a value from another layer is marked until it is set, and the repaint keeps the focus', async () => {
  let origin: 'machine' | 'project' = 'machine';
  const { field, texts, find, pane } = show({ origins: async () => ({ fix: origin, depth: 'machine' }) });
  await expect.poll(() => texts('[data-origin]')).toEqual(['Fix']);
  expect(find('[data-origin=machine]').title).toBe(t('plugins.settingFrom.machine'));
  await field('Fix').click();
  origin = 'project';
  pane.rebuild();
  // The focus is checked twice: here on the rows drawn from the last listing, and below once the
  // new listing, whose origins differ, has replaced them.
  expect(document.activeElement).toBe(field('Fix').element());
  await expect.poll(() => texts('[data-origin]')).toEqual([]);
  expect(document.activeElement).toBe(field('Fix').element());
  await expect.element(field('Fix')).toBeChecked();
});

test('the mark goes as soon as the person sets the value, and its control stays', async () => {
  let origin: 'repository' | 'project' = 'repository';
  const { field, texts } = show({
    origins: async () => ({ fix: origin, prefix: 'repository' }),
    // Changes the origin before the section asks for it again, so that answer already says
    // 'project'. Prefix keeps its mark, since its origin is still 'repository'.
    setSetting: () => void (origin = 'project'),
  });
  await expect.poll(() => texts('[data-origin]')).toEqual(['Fix', 'Prefix']);
  const control = field('Fix').element();
  await field('Fix').click();
  await expect.poll(() => texts('[data-origin][title]')).toEqual(['Prefix']);
  // The same element, not an equal one: after a write only the marks change.
  expect(field('Fix').element()).toBe(control);
});

test('a value that could not be stored gives way to the stored one', async () => {
  const { field, pane } = show({ setSetting: () => undefined }, { prefix: 'old' });
  await field('Prefix').fill('refused');
  await userEvent.tab();
  // The write was dropped, so 'refused' stands only in the field. Drawing again reads 'old' from
  // the source.
  pane.repaint();
  await expect.element(field('Prefix')).toHaveValue('old');
});

test('a query that was typed before the rows came finds them', async () => {
  // Held open by hand, so the query is surely typed while there are no rows to match.
  const listing = Promise.withResolvers<PluginSettingsEntry[]>();
  const { find, rowsShown } = show({ list: () => listing.promise });
  await userEvent.fill(find('.v-search input'), 'mends');
  expect(rowsShown()).toEqual([]);
  listing.resolve([plugin('Lint', SETTINGS)]);
  await expect.poll(rowsShown).toEqual(['Fix']);
});
