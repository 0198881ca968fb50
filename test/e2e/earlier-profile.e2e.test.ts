/** What an application from before plugins has stored, and an application without plugins. */
import { createHash } from 'node:crypto';
import { cpSync, globSync, readFileSync, realpathSync, statSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { expect, test } from 'vitest';
import { type Application, startApplication } from '../driver/application.ts';
import { Editing } from '../driver/editing.ts';
import { makeProject } from '../driver/fixture.ts';
import { storedSession } from '../driver/plugins.ts';
import { bundleSamplePlugin } from '../plugins/bundle.ts';

const PROJECT = { 'a.ts': 'const one = 1;\n', 'b.txt': 'two\n', 'sub/c.md': '# three\n' };

/** As that version left it: light, with two groups, and two unsaved texts. */
function earlierHome(folder: string): string {
  const home = makeProject();
  const userData = join(home, '.config/Vorn');
  // Folder name, a hyphen and the first 24 hex digits of the path's SHA-256. Another spelling of
  // the same path gives another key, and the session would be stored where the application doesn't
  // look.
  const key = `${basename(folder)}-${createHash('sha256').update(folder).digest('hex').slice(0, 24)}`;
  const profile = join(import.meta.dirname, 'early-profile');
  // `last.json` is matched first and goes directly under `workspaces`; names containing `settings`
  // or `window` stay at the top, and the rest go under this folder's key.
  const placeOf = (name: string): string =>
    name === 'last.json' ? `workspaces/${name}` : /settings|window/.test(name) ? name : `workspaces/${key}/${name}`;
  for (const name of globSync('**/*.{json,txt}', { cwd: profile })) {
    const target = join(userData, placeOf(name));
    // Copying also creates the missing parent folders, which the write below relies on.
    cpSync(join(profile, name), target);
    const text = readFileSync(target, 'utf8').replaceAll('{{folder}}', folder);
    // By these it knows a folder that was moved.
    const { dev, ino } = statSync(folder);
    // Each pattern replaces its first match, and a file without these fields keeps its text.
    writeFileSync(target, text.replace(/"dev": \d+/, `"dev": ${dev}`).replace(/"ino": \d+/, `"ino": ${ino}`));
  }
  return home;
}

/**
 * Runs once with plugins and once without, so it may expect nothing that comes from a plugin. Each
 * unsaved tab is clicked before its text is looked for, since the text has to be on display.
 */
async function showsSession(application: Application): Promise<void> {
  const { page } = application;
  const editing = new Editing(application);
  // The last one in its group was a terminal, which is not kept.
  await editing.tab('Untitled 1, unsaved').click();
  await page.getByText('a note').waitFor();
  expect(await page.locator('html').getAttribute('data-theme')).toBe('light');
  expect(await page.locator('.editor-group').count()).toBe(2);
  for (const name of ['b.txt', 'c.md']) await editing.tab(name).waitFor();
  await editing.tab('a.ts, unsaved').click();
  await page.getByText('unsaved const one').waitFor();
}

test(
  'a profile from before plugins opens with its session, also without plugins, when their tabs keep unsaved text',
  { timeout: 300_000 },
  async () => {
    const folder = realpathSync(makeProject(PROJECT));
    // The plugin is bundled into a folder of its own, apart from the project and the home.
    const sample = await bundleSamplePlugin('almanac', makeProject(), { capabilities: [] });
    await using application = await startApplication({
      home: earlierHome(folder),
      builtinPackages: [sample.folder],
    });
    const { person } = application;
    const editing = new Editing(application);
    // Asks for the windows on every call, because a restart replaces the window.
    const placeOfWindow = async () => person.placeOf((await person.windows())[0]!);
    // However often it is closed, the window comes back where it was.
    async function startAnew(...parameters: string[]): Promise<void> {
      // Has to be read before closing, while there is still a window to measure.
      const place = await placeOfWindow();
      expect(await application.close()).toBe(0);
      // Also holds when the run just closed had plugins disabled: the query's unsaved text must
      // survive a session that couldn't show its tab.
      expect(storedSession(application)).toContain('select tides');
      await application.kill();
      await application.start(...parameters);
      await expect.poll(placeOfWindow).toEqual(place);
    }

    await showsSession(application);
    await application.takePicture('earlier-profile');
    await editing.run('Almanac: Open query');
    await application.page.locator('.plugin-pane .cm-content').getByText('select').click();
    // The click may put the caret inside the word; from the end of the line, typing `tides` gives
    // `select tides`.
    await application.page.keyboard.press('End');
    await application.page.keyboard.type('tides');
    // Waits until the text is stored, as `startAnew` checks for it once, without polling.
    await expect.poll(() => storedSession(application)).toContain('select tides');
    // Beyond what a small display would have room for.
    await person.place((await person.windows())[0]!, { x: 500, y: 160, width: 1000, height: 700 });
    await startAnew('--disable-plugins');

    await showsSession(application);
    await editing.open('b.txt');
    await editing.type('typed ');
    // `b.txt` holds `two`, so typing at its start gives `typed two`. This adds an unsaved text
    // during the run without plugins.
    await expect.poll(() => application.storedTexts()).toContain('typed two\n');
    await application.takePicture('without-plugins');
    await startAnew();

    await editing.tab(/Query/).click();
    // With plugins enabled again, the tab must show the text typed two runs earlier.
    await application.page.locator('.plugin-pane .cm-content').getByText('select tides').waitFor();
  },
);
