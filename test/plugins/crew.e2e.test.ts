/** Plugins that need each other, in the whole application. */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { type Application, startApplication } from '../driver/application.ts';
import { Editing } from '../driver/editing.ts';
import { makeFolder, makeProject } from '../driver/fixture.ts';
import { openPlugins } from '../driver/plugins.ts';
import { endingWith, startOnce } from '../driver/start-once.ts';
import { bundleSamplePlugin } from './bundle.ts';

/**
 * A provider and its consumer find each other by this name and version, so the 'sample.tides'
 * here, the one in requires and the one in the onService event below have to stay the same.
 */
const provides = { services: { provides: [{ name: 'sample.tides', version: 1 }] } };
/**
 * With 'single' the consumer depends on the one provider there is. With 'user' the person is
 * asked, which the last test relies on.
 */
const requires = (selection: 'single' | 'user') => ({
  services: { requires: [{ name: 'sample.tides', version: 1, selection }] },
});

/**
 * Bundles the one crew sample once for each entry, each time into a folder of its own. The key
 * becomes the id, so "thrower" gives "sample.thrower", and the plugin reads its behaviour from
 * that. The changes are spread last and can replace the id or the name. The folders come back in
 * the order of the entries.
 */
function crewOf(members: Record<string, Partial<PluginManifest>>): Promise<string[]> {
  const packages = Object.entries(members).map(async ([name, changes]) => {
    const identity = { id: `sample.${name}`, name: { literal: `The ${name}` } };
    return (await bundleSamplePlugin('crew', makeFolder(), { ...identity, ...changes })).folder;
  });
  return Promise.all(packages);
}

/**
 * Answers a function, since expect.poll has to read the page anew on each try. Sorting keeps the
 * order of the items in the bar out of the comparison.
 */
const linesOf = (page: Page) => async () =>
  (await page.locator('#status-plugins .status-item').allTextContents()).toSorted();

test('a plugin that throws, hangs or spins holds up only its consumer, and the window closes', async () => {
  // The thrower fails before it adds its item and the sleeper waits for ever before adding one.
  // The spinner starts normally and loops only when it is deactivated.
  const builtinPackages = await crewOf({
    thrower: provides,
    consumer: requires('single'),
    sleeper: {},
    spinner: {},
    other: {},
    reader: { activationEvents: ['onFileType:txt'] },
  });
  await using application = await startApplication({ folder: makeProject({ 'a.txt': '' }), builtinPackages });
  const { page } = application;
  // The consumer has no line because its provider failed, and the reader has none because no text
  // file is open yet.
  await expect.poll(linesOf(page), { timeout: 60_000 }).toEqual(['other runs', 'spinner runs']);
  await page.locator('.status-notice', { hasText: 'The thrower throws' }).waitFor();
  await new Editing(application).open('a.txt');
  // The reader can still start now, although the sleeper hasn't finished its activation.
  await expect.poll(linesOf(page), { timeout: 60_000 }).toEqual(['other runs', 'reader runs', 'spinner runs']);
  await openPlugins(application);
  await page.locator('.plugin-card', { hasText: 'The thrower throws' }).waitFor();
  await application.takePicture('plugin-failed');
  // Closing the window has the spinner deactivated, which never returns. The application must end
  // with code 0 all the same.
  await application.person.close((await application.person.windows())[0] as string);
  expect(await application.ended()).toBe(0);
}, 240_000);

const TABLES = ['a.csv', 'b.csv', 'c.csv'];

const running = startOnce(async () => {
  // Both providers wait until the service is asked for, so the one that isn't chosen adds no line
  // to the status bar.
  const provider = { ...provides, activationEvents: ['onService:sample.tides'] };
  const crew = await crewOf({
    first: provider,
    second: provider,
    consumer: {
      ...requires('user'),
      activationEvents: ['onCommand:crew.go'],
      contributes: {
        commands: [{ id: 'crew.go', title: { literal: 'Sample: Go' } }],
        statusBar: [{ id: 'go', text: { literal: 'Go' }, command: 'crew.go' }],
      },
    },
  });
  const { folder: almanac } = await bundleSamplePlugin('almanac', makeFolder());
  // Each table names its own file, as "In a.csv" does in a.csv, so the test below can tell whose
  // content a tab shows.
  const folder = makeFolder(Object.fromEntries(TABLES.map((name) => [name, `In ${name},1\n`])));
  const home = makeFolder();
  // A second instance gets the same folder and home as the first, so it can find the provider that
  // was chosen there.
  const startAnother = (): Promise<Application> =>
    startApplication({ folder, home, builtinPackages: [...crew, almanac] });
  const application = await startAnother();
  return { application, startAnother, [Symbol.asyncDispose]: endingWith(application, folder) };
});

test('three files that are opened while their handler starts all get a tab', async () => {
  const { application } = await running();
  const { page } = application;
  // The script below reaches only the rows that exist when it runs, so all three must be there
  // first.
  for (const name of TABLES) await page.getByRole('treeitem', { name }).waitFor();
  // In one turn, so that the plugin can't have started in between.
  await page.evaluate(`for (const row of document.querySelectorAll('[role=treeitem]'))
    if (row.textContent.endsWith('.csv'))
      for (const [type, detail] of [['click', 1], ['click', 2], ['dblclick', 2]])
        row.dispatchEvent(new MouseEvent(type, { bubbles: true, detail }));`);
  for (const name of TABLES) {
    await new Editing(application).tab(name).click();
    await page.locator('.plugin-file-view td', { hasText: `In ${name}` }).waitFor();
  }
}, 240_000);

// The last one, since the end of the second instance ends processes of the first as well.
test('a consumer’s command asks which provider, then runs; a second window doesn’t ask', async () => {
  const { application, startAnother } = await running();
  const { page } = application;
  const go = (window: Page) => window.locator('#status-plugins').getByText('Go', { exact: true }).click();
  // In sorted order, where capitals come before small letters. The consumer's "runs" has been
  // replaced by what it ran, and "first runs" is missing since the second provider was chosen.
  const ran = ['Go', 'consumer ran crew.go', 'second runs'];
  await go(page);
  await page.locator('.app-modal').getByText('The second').waitFor();
  await application.takePicture('plugin-provider-choice');
  await page.locator('.app-modal').getByText('The second').click();
  await expect.poll(linesOf(page), { timeout: 60_000 }).toEqual(ran);

  await using other = await startAnother();
  const second = other.page;
  await go(second);
  // Nothing is clicked in a dialog here. If the window asked for a provider, the expected lines
  // wouldn't appear and the poll would time out.
  await expect.poll(linesOf(second), { timeout: 60_000 }).toEqual(ran);
}, 240_000);
