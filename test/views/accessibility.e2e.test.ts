import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import type { AxeResults } from 'axe-core';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { startApplication } from '../driver/application.ts';
import { makeFolder } from '../driver/fixture.ts';
import { walkFromView, walkThroughPluginView } from './tab-walks.ts';
import {
  DEVELOPER_VIEWS,
  dismissPopups,
  makeTideProject,
  paint,
  PLUGIN_VIEWS,
  withCode,
  withSamplePlugins,
  WORKBENCH_VIEWS,
} from './workbench-views.ts';

const axe = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8');
const THEMES = ['vorn-dark', 'light-modern'];

const EXCEPTIONS = [
  // The keyboard stays in the text and moves the choice from there.
  ['.cm-tooltip-autocomplete'],
  // A layer's colour tells its value by how strong it is.
  ['.cm-line[style*="background-color"]'],
  // What a program in a terminal writes dimmed.
  ['.xterm-dim'],
];

/** It takes long, and is never about a serious fault. */
const EVERYTHING = { rules: { region: { enabled: false } } };
const COLOURS = { runOnly: ['cat.color'] };

/** What a person who sees, hears or moves little would stumble over: one line for each element. */
async function seriousFindings(page: Page, rules: object): Promise<readonly string[]> {
  const options = { ...rules, resultTypes: ['violations'] };
  const run = `axe.run({ exclude: ${JSON.stringify(EXCEPTIONS)} }, ${JSON.stringify(options)})`;
  const results = (await page.evaluate(run)) as AxeResults;
  return results.violations
    .filter(({ impact }) => impact === 'serious' || impact === 'critical')
    .flatMap(({ id, nodes }) =>
      nodes.map(({ target, failureSummary }) => `${id}: ${target.join(' ')} ${failureSummary}`),
    );
}

test.each([
  { owner: 'the workbench', views: WORKBENCH_VIEWS, prepare: () => ({ folder: makeTideProject() }) },
  { owner: 'a plugin', views: PLUGIN_VIEWS, prepare: withSamplePlugins, walk: walkThroughPluginView },
  { owner: 'the developer tools', views: DEVELOPER_VIEWS, prepare: withCode, walk: walkFromView },
])(
  'no view of $owner has a serious fault for assistive technology in any theme, or keeps the keyboard',
  async ({ views, prepare, walk }) => {
    const options = await prepare();
    const home = makeFolder({ '.config/Vorn/settings.json': JSON.stringify({ theme: THEMES[0] }) });
    await using application = await startApplication({ ...options, home });
    const { page } = application;
    await page.locator('#file-tree .tree-row').first().waitFor();
    // Colours on their way to others are no fault.
    await page.emulateMedia({ reducedMotion: 'reduce' });
    await page.evaluate(axe);
    const found: Record<string, readonly string[]> = {};
    for (const [index, view] of views.entries()) {
      await dismissPopups(page);
      await view.open(page, options.folder);
      // The window is still painted as it was at the end of the view before.
      const [theme, other] = index % 2 === 0 ? THEMES : THEMES.toReversed();
      const findings = await seriousFindings(page, EVERYTHING);
      if (findings.length > 0) found[`${view.name}, ${theme}`] = findings;
      await paint(page, other!);
      const colours = await seriousFindings(page, COLOURS);
      if (colours.length > 0) found[`${view.name}, ${other}`] = colours;
      const faults = (await walk?.(page)) ?? [];
      if (faults.length > 0) found[`${view.name}, by Tab`] = faults;
    }
    expect(found).toEqual({});
  },
  900_000,
);
