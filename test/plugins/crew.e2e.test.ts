/** Plugins that need each other, in the whole application. */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { type Application, startApplication } from '../driver/application.ts';
import { Editing } from '../driver/editing.ts';
import { makeFolder } from '../driver/fixture.ts';
import { endingWith, startOnce } from '../driver/start-once.ts';
import { bundleSamplePlugin } from './bundle.ts';

const provides = (name: string) => ({ services: { provides: [{ name, version: 1 }] } });
const requires = (name: string, selection: 'single' | 'user') => ({
  services: { requires: [{ name, version: 1, selection }] },
});
const onDemand = { ...provides('sample.winds'), activationEvents: ['onService:sample.winds'] };

const CREW: Record<string, Partial<PluginManifest>> = {
  thrower: provides('sample.tides'),
  consumer: requires('sample.tides', 'single'),
  sleeper: {},
  spinner: {},
  other: {},
  reader: { activationEvents: ['onFileType:txt'] },
  first: onDemand,
  second: onDemand,
  sailor: {
    ...requires('sample.winds', 'user'),
    activationEvents: ['onCommand:crew.go'],
    contributes: {
      commands: [{ id: 'crew.go', title: { literal: 'Sample: Go' } }],
      statusBar: [{ id: 'go', text: { literal: 'Go' }, command: 'crew.go' }],
    },
  },
};
const TABLES = ['a.csv', 'b.csv', 'c.csv'];

const running = startOnce(async () => {
  const crew = Object.entries(CREW).map(([name, changes]) => {
    const identity = { id: `sample.${name}`, name: { literal: `The ${name}` } };
    return bundleSamplePlugin('crew', makeFolder(), { ...identity, ...changes });
  });
  const samples = await Promise.all([...crew, bundleSamplePlugin('almanac', makeFolder())]);
  const builtinPackages = samples.map((sample) => sample.folder);
  const tables = Object.fromEntries(TABLES.map((name) => [name, `In ${name},1\n`]));
  const folder = makeFolder({ 'a.txt': '', ...tables });
  const home = makeFolder();
  const start = (): Promise<Application> => startApplication({ folder, home, builtinPackages });
  const application = await start();
  return { application, startAnother: start, [Symbol.asyncDispose]: endingWith(application, folder) };
});

/** What some of the crew say in the status bar. */
const linesOf = (page: Page, names: RegExp) => async () =>
  (await page.locator('#status-plugins .status-item').allTextContents()).filter((line) => names.test(line)).toSorted();

test('a plugin that throws, hangs or spins holds up only its consumer', async () => {
  const { application } = await running();
  const { page } = application;
  const lines = linesOf(page, /^(thrower|consumer|sleeper|spinner|other|reader)/);
  await expect.poll(lines, { timeout: 60_000 }).toEqual(['other runs', 'spinner runs']);
  await page.locator('.status-notice', { hasText: 'The thrower throws' }).waitFor();
  await new Editing(application).open('a.txt');
  await expect.poll(lines, { timeout: 60_000 }).toEqual(['other runs', 'reader runs', 'spinner runs']);
  await page.locator('[data-pinned=plugins]').click();
  await page.locator('.plugin-card', { hasText: 'The thrower throws' }).waitFor();
  await application.takePicture('plugin-failed');
}, 240_000);

test('three files that are opened while their handler starts all get a tab', async () => {
  const { application } = await running();
  const { page } = application;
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
test('a consumer’s command asks which provider, then runs; a second window doesn’t ask, and closes', async () => {
  const { application, startAnother } = await running();
  const { page } = application;
  const go = (window: Page) => window.locator('#status-plugins').getByText('Go', { exact: true }).click();
  const crew = /^(Go|first|second|sailor)/;
  const ran = ['Go', 'sailor ran crew.go', 'second runs'];
  await go(page);
  await page.locator('.app-modal').getByText('The second').waitFor();
  await application.takePicture('plugin-provider-choice');
  await page.locator('.app-modal').getByText('The second').click();
  await expect.poll(linesOf(page, crew), { timeout: 60_000 }).toEqual(ran);

  await using other = await startAnother();
  const second = other.page;
  await go(second);
  await expect.poll(linesOf(second, crew), { timeout: 60_000 }).toEqual(ran);
  // One of its plugins still hangs, and one spins for ever once it is to end.
  await expect.poll(linesOf(second, /^spinner/), { timeout: 60_000 }).toEqual(['spinner runs']);
  await other.person.close((await other.person.windows())[0] as string);
  expect(await other.ended()).toBe(0);
}, 240_000);
