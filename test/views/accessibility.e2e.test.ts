import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import type { AxeResults } from 'axe-core';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { startApplication } from '../driver/application.ts';
import { makeFolder } from '../driver/fixture.ts';
import {
  DEVELOPER_VIEWS,
  dismissPopups,
  makeTideProject,
  PLUGIN_VIEWS,
  withCode,
  withSamplePlugins,
  WORKBENCH_VIEWS,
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

const PREPARATIONS = new Map([
  [PLUGIN_VIEWS, withSamplePlugins],
  [DEVELOPER_VIEWS, withCode],
]);

test.each([
  ['the workbench', 'vorn-dark', WORKBENCH_VIEWS, EVERYTHING],
  ['the workbench', 'light-modern', WORKBENCH_VIEWS, COLOURS],
  ['a plugin', 'vorn-dark', PLUGIN_VIEWS, EVERYTHING],
  ['a plugin', 'light-modern', PLUGIN_VIEWS, COLOURS],
  ['the developer tools', 'vorn-dark', DEVELOPER_VIEWS, EVERYTHING],
  ['the developer tools', 'light-modern', DEVELOPER_VIEWS, COLOURS],
])(
  'no view of %s has a serious fault for assistive technology, with %s',
  async (_owner, theme, views, rules) => {
    const prepare = PREPARATIONS.get(views);
    const options = prepare ? await prepare() : { folder: makeTideProject() };
    const home = makeFolder({ '.config/Vorn/settings.json': JSON.stringify({ theme }) });
    await using application = await startApplication({ ...options, home });
    const { page } = application;
    await page.locator('#file-tree .tree-row').first().waitFor();
    // Colours on their way to others are no fault.
    await page.emulateMedia({ reducedMotion: 'reduce' });
    await page.evaluate(axe);
    const found: Record<string, readonly string[]> = {};
    for (const view of views) {
      await dismissPopups(page);
      await view.open(page, options.folder);
      const findings = await seriousFindings(page, rules);
      if (findings.length > 0) found[view.name] = findings;
    }
    expect(found).toEqual({});
  },
  900_000,
);
