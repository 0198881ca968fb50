import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import type { AxeResults } from 'axe-core';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { DEFAULT_LANGUAGE_SERVERS, TYPESCRIPT_LANGUAGE_SERVER_ID } from '#core/shared/lsp/default-servers.ts';
import { type ApplicationOptions, startApplication } from '../driver/application.ts';
import { startOnce } from '../driver/start-once.ts';
import { coveredControls } from './covered-controls.ts';
import { faultsFromView, faultsThroughPluginView } from './keyboard.ts';
import { paint } from './theme.ts';
import {
  DEVELOPER_VIEWS,
  dismissPopups,
  PLUGIN_VIEWS,
  withCode,
  withSamplePlugins,
  WORKBENCH_VIEWS,
  type WorkbenchView,
} from './workbench-views.ts';

/** Only with the rules for serious faults, and without a copy of each element's markup, which nobody reads. */
const axe = `${readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8')}
axe.configure({ noHtml: true });
axe._audit.rules = axe._audit.rules.filter(({ impact }) => impact === 'serious' || impact === 'critical');`;

const EXCEPTIONS = [
  // The keyboard stays in the text and moves the choice from there.
  ['.cm-tooltip-autocomplete'],
  // A layer's colour tells its value by how strong it is.
  ['.cm-line[style*="background-color"]'],
  // What a program in a terminal writes dimmed.
  ['.xterm-dim'],
  // Code that nothing uses fades, so that the rest stands out.
  ['.cm-lsp-unused'],
];

/** All that another theme can change. */
const COLOURS = { runOnly: { type: 'rule', values: ['color-contrast', 'link-in-text-block'] } };

/**
 * Runs axe in the page. What isn't displayed is looked at in the view that displays it: until then it is empty for axe,
 * which would spend most of its time on the tabs and panels behind.
 */
const LOOK = `(async (context, options) => {
  const hidden = new Set();
  const collect = (element) => {
    if (getComputedStyle(element).display === 'none') hidden.add(element);
    else [...(element.shadowRoot?.children ?? []), ...element.children].forEach(collect);
  };
  collect(document.body);
  const filter = (element) => (hidden.has(element) ? NodeFilter.FILTER_REJECT : NodeFilter.FILTER_ACCEPT);
  for (const element of hidden) Object.defineProperty(element, 'childNodes', { value: [], configurable: true });
  document.createTreeWalker = (root, kinds) => Document.prototype.createTreeWalker.call(document, root, kinds, filter);
  try {
    return await axe.run(context, options);
  } finally {
    delete document.createTreeWalker;
    for (const element of hidden) delete element.childNodes;
  }
})`;

/** What a person who sees, hears or moves little would stumble over: one line for each element. */
async function seriousFindings(page: Page, rules = {}): Promise<readonly string[]> {
  const parameters = [{ exclude: EXCEPTIONS }, { ...rules, resultTypes: ['violations'] }];
  const results = (await page.evaluate(`${LOOK}(...${JSON.stringify(parameters)})`)) as AxeResults;
  return results.violations.flatMap(({ id, nodes }) =>
    nodes.map(({ target, failureSummary }) => `${id}: ${target.join(' ')} ${failureSummary}`),
  );
}

const themeOf = (page: Page): Promise<string | null> => page.locator('html').getAttribute('data-theme-id');

const countPopups = (page: Page): Promise<number> =>
  page.locator('[role=listbox], [role=menu], [role=dialog]').filter({ visible: true }).count();

/** One application for all views of an owner, and of those who need no more than it has. */
const showing = (
  prepare: () => Promise<ApplicationOptions & { readonly folder: string }>,
  ...servers: readonly string[]
) =>
  startOnce(async () => {
    const options = await prepare();
    const languageServers = DEFAULT_LANGUAGE_SERVERS.filter(({ id }) => servers.includes(id));
    const application = await startApplication({ ...options, settings: { theme: 'vorn-dark', languageServers } });
    const { page } = application;
    await page.locator('#file-tree .tree-row').first().waitFor();
    // Colours on their way to others are no fault.
    await page.emulateMedia({ reducedMotion: 'reduce' });
    await page.evaluate(axe);
    return Object.assign(application, { folder: options.folder });
  });
const withPlugins = showing(withSamplePlugins);

test.each([
  ['the developer tools', DEVELOPER_VIEWS, showing(withCode, TYPESCRIPT_LANGUAGE_SERVER_ID), faultsFromView],
  ['the workbench', WORKBENCH_VIEWS, withPlugins, () => []],
  ['a plugin', PLUGIN_VIEWS, withPlugins, faultsThroughPluginView],
] as const)(
  'no view of %s has a serious fault for assistive technology or the keyboard, in a dark and a light theme',
  async (_owner, views, running, keyboardFaults) => {
    const { page, folder } = await running();
    const found: Record<string, readonly string[]> = {};
    const open = (view: WorkbenchView): Promise<void> =>
      view.open(page, folder).catch((cause: unknown) => {
        throw new Error(`${view.name} doesn't open: ${String(cause)}`, { cause });
      });
    for (const view of views) {
      await dismissPopups(page);
      await open(view);
      const faults = [...(await seriousFindings(page)), ...(views === PLUGIN_VIEWS ? [] : await coveredControls(page))];
      const popups = await countPopups(page);
      // The next view begins with the theme that this one ends with.
      await paint(page, (await themeOf(page)) === 'vorn-dark' ? 'light-modern' : 'vorn-dark');
      // A list that belongs to a place in the text doesn't outlast the change.
      if ((await countPopups(page)) < popups) {
        await dismissPopups(page);
        await open(view);
      }
      const all = [...faults, ...(await seriousFindings(page, COLOURS)), ...(await keyboardFaults(page))];
      if (all.length > 0) found[view.name] = all;
    }
    expect(found).toEqual({});
  },
  1_200_000,
);
