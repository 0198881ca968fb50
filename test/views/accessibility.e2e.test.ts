import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import type { AxeResults } from 'axe-core';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { startApplication } from '../driver/application.ts';
import { faultsFromView, faultsThroughPluginView } from './keyboard.ts';
import { paint } from './theme.ts';
import {
  DEVELOPER_VIEWS,
  dismissPopups,
  makeTideProject,
  PLUGIN_VIEWS,
  withCode,
  withSamplePlugins,
  WORKBENCH_VIEWS,
  type WorkbenchView,
} from './workbench-views.ts';

const axe = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8');

const EXCEPTIONS = [
  // The keyboard stays in the text and moves the choice from there.
  ['.cm-tooltip-autocomplete'],
  // A layer's colour tells its value by how strong it is.
  ['.cm-line[style*="background-color"]'],
  // What a program in a terminal writes dimmed.
  ['.xterm-dim'],
];

/** The one rule that is left out takes long, and is never about a serious fault. */
const EVERYTHING = { rules: { region: { enabled: false } } };
/** All that another theme can change. */
const COLOURS = { runOnly: { type: 'rule', values: ['color-contrast', 'link-in-text-block'] } };

/** What a person who sees, hears or moves little would stumble over: one line for each element. */
async function seriousFindings(page: Page, rules: object): Promise<readonly string[]> {
  const options = JSON.stringify({ ...rules, resultTypes: ['violations'] });
  const run = `axe.run({ exclude: ${JSON.stringify(EXCEPTIONS)} }, ${options})`;
  const results = (await page.evaluate(run)) as AxeResults;
  return results.violations
    .filter(({ impact }) => impact === 'serious' || impact === 'critical')
    .flatMap(({ id, nodes }) =>
      nodes.map(({ target, failureSummary }) => `${id}: ${target.join(' ')} ${failureSummary}`),
    );
}

const countPopups = (page: Page): Promise<number> =>
  page.locator('[role=listbox], [role=menu], [role=dialog]').filter({ visible: true }).count();

/** One application shows all views of an owner, each of them in both themes. */
test.each([
  ['the workbench', WORKBENCH_VIEWS, () => ({ folder: makeTideProject() }), () => []],
  ['a plugin', PLUGIN_VIEWS, withSamplePlugins, faultsThroughPluginView],
  ['the developer tools', DEVELOPER_VIEWS, withCode, faultsFromView],
] as const)(
  'no view of %s has a serious fault for assistive technology or the keyboard, in a dark and a light theme',
  async (_owner, views, prepare, keyboardFaults) => {
    const options = await prepare();
    const themes = ['vorn-dark', 'light-modern'];
    await using application = await startApplication({ ...options, settings: { theme: themes[0] } });
    const { page } = application;
    await page.locator('#file-tree .tree-row').first().waitFor();
    // Colours on their way to others are no fault.
    await page.emulateMedia({ reducedMotion: 'reduce' });
    await page.evaluate(axe);
    const found: Record<string, readonly string[]> = {};
    const open = (view: WorkbenchView): Promise<void> =>
      view.open(page, options.folder).catch((cause: unknown) => {
        throw new Error(`${view.name} doesn't open: ${String(cause)}`, { cause });
      });
    for (const view of views) {
      await dismissPopups(page);
      await open(view);
      const faults = await seriousFindings(page, EVERYTHING);
      const popups = await countPopups(page);
      // The next view begins with the theme that this one ends with.
      await paint(page, themes.reverse()[0]!);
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
