/** What the workbench keeps for plugins, and tells them: settings, notes, secrets, changed files and the theme. */
import { execFileSync } from 'node:child_process';
import { existsSync, globSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { stateKey } from '#core/main/workspace/store/state-directory.ts';
import type { Application } from '../../../driver/application.ts';
import { Editing } from '../../../driver/editing.ts';
import { commitAll, git } from '../../../driver/fixture.ts';
import { cardOf, openPanel, openPlugins, openVault } from '../../../driver/plugins.ts';
import { openProject, surroundings } from './samples.ts';

const patience = { timeout: 60_000 };
/**
 * This is the limit for a whole test, while patience is for a single poll, so several slow polls
 * fit into one test.
 */
const long = { timeout: 480_000 };
const TOKEN = 'spring-$&-tide-4711';

const docs = Array.from({ length: 1000 }, (_, index) => [`docs/${index}.md`, 'many\n'] as const);
const REPOSITORY = { 'a.txt': 'one\n', 'notes.md': 'one\n', ...Object.fromEntries(docs) };
const OTHER = { 'token.txt': `${TOKEN}\n` };

/** Its branch "many" has a thousand more files. */
function makeRepository(folder: string): void {
  commitAll(folder);
  // The branch has to be made before the docs are removed. It keeps the commit with all 1000 of
  // them, while the current branch goes on with two files, so a later checkout of "many" brings
  // 1000 files at once.
  git(folder, 'branch', 'many');
  git(folder, 'rm', '-rq', 'docs');
  git(folder, 'commit', '-qm', 'Fewer');
}

const running = () => openProject(REPOSITORY, makeRepository);

/**
 * Playwright looks a locator up anew at each use, so card, field and search stay usable while
 * screens open and close. The functions read the disk or run a command at the time of the call.
 */
function dialsOf(application: Application) {
  const { page, userData } = application;
  const run = (command: string) => new Editing(application).run(command);
  // The same label is used in the plugin's card and on the settings screen. Only the visible field
  // counts, as Playwright refuses to fill when a locator matches two elements.
  const field = (name: string) => page.getByLabel(name).filter({ visible: true });
  const search = page.getByPlaceholder(/settings/i).filter({ visible: true });
  return {
    run,
    field,
    search,
    card: cardOf(application, 'sample.dials'),
    async openSettings(): Promise<void> {
      await page.locator('#titlebar-settings').click();
      await search.fill('Dial');
      await field('Dial level').waitFor();
    },
    // The plugin answers a command with a line of text. An earlier answer may still be on the
    // screen with the same words, so the first match is enough.
    async say(text: string): Promise<void> {
      await run('Sample: Read the dials');
      await page.getByText(text).filter({ visible: true }).first().waitFor();
    },
    // Looks through the settings files under the user data for the first one with a config for
    // sample.dials, and gives undefined when there is none, hence the `?.` in the polls. The
    // returned config is a part of the returned content, so changing config and writing content
    // back edits the file.
    stored: () =>
      globSync(join(userData, '**/settings.json')).flatMap((file) => {
        const content = JSON.parse(readFileSync(file, 'utf8'));
        const config = content.plugins?.['sample.dials']?.config;
        return config ? [{ file, content, config }] : [];
      })[0],
  };
}

/** The panel as a start has left it. It can save one token. */
async function vaultOf(application: Application, shown = '') {
  const panel = await openVault(application, `Found: ${shown}`);
  const found = (await panel.getByRole('status').textContent())!.replace('Found: ', '');
  return {
    panel,
    found,
    saves: Number(/(\d+) saves/.exec(found)![1]),
    press: (name: string) => panel.getByRole('button', { name, exact: true }).click(),
    says: (text: string) => expect.poll(() => panel.getByRole('status').textContent(), patience).toContain(text),
  };
}

/** All that are stored, sealed. */
const secretsOf = ({ userData }: Application): string =>
  globSync(join(userData, '**/secrets.json'))
    .map((file) => readFileSync(file, 'utf8'))
    .join();

/** Saves in the panel; the host is killed just before it renames a file to a path that the pattern finds. */
async function saveUntilKilled(application: Application, note: string, at: string): Promise<void> {
  const { order } = await surroundings();
  const { panel, press } = await vaultOf(application);
  await panel.getByLabel('Note').fill(note);
  await panel.getByLabel('Token').fill(`${TOKEN} of ${note}`);
  // The order is given only once the fields are filled, so no earlier rename can set off the kill.
  writeFileSync(order, at);
  // The click is not awaited, since the host may die before it settles. Turning a rejection into a
  // string keeps it from surfacing as an unhandled one.
  press('Save').catch(String);
  await application.ended();
  // The order file is gone once the order has been carried out. If it were still there, the host
  // would have ended for some other reason.
  expect(existsSync(order)).toBe(false);
  await application.kill();
}

test('settings go from the screen and the card to a running plugin and back', long, async () => {
  const { application } = await running();
  const { run, card, field, openSettings, say, stored } = dialsOf(application);
  await openPlugins(application);
  await card.getByRole('button', { name: 'Settings' }).click();
  expect(await card.getByRole('button', { name: 'Uninstall' }).count()).toBe(0);
  await field('Dial label').fill('dim');
  await field('Dial label').press('Enter');
  await openSettings();
  // The value was entered in the card and is read here on the settings screen, which may take a
  // moment to follow.
  await expect.poll(() => field('Dial label').inputValue()).toBe('dim');
  // The plugin reads the label that was set earlier but has heard of no change; changes made from
  // here on are to be heard.
  await say('Dials: dim, 3, false; heard: nothing');
  await field('Dial label').fill('bright');
  await field('Dial label').press('Enter');
  await field('Dial light').check();
  // The plugin reads a level of 3 in the next line, yet the file has no level: only values that
  // were set are stored.
  await expect.poll(() => stored()?.config).toEqual({ label: 'bright', lit: true });
  await say('Dials: bright, 3, true; heard: label=bright, lit=true');

  await run('Sample: Turn a dial');
  // This time the plugin itself changes a value. The level joins the two others in the file, and
  // the open settings screen has to show it too.
  await expect.poll(() => stored()?.config).toEqual({ label: 'bright', level: 8, lit: true });
  await expect.poll(() => field('Dial level').inputValue()).toBe('8');
  await application.takePicture('plugin-settings');
});

test('a plugin hears of the files that it follows, of saves and of the theme', long, async () => {
  const { application, folder } = await running();
  const { page } = application;
  const editing = new Editing(application);
  await page.getByRole('treeitem', { name: 'a.txt' }).waitFor();
  const lines = page.getByRole('log').locator('p');
  await openPanel(page.locator('[data-panel-key="sample.soundings:soundings"]'), lines.first());
  const heard = () => lines.allInnerTexts();
  // The theme at the start may be either one, so only the beginning of its line is fixed.
  // arrayContaining allows for other lines and any order.
  const started = ['folders 1', expect.stringMatching(/^theme /)];
  await expect.poll(heard, patience).toEqual(expect.arrayContaining(started));

  // Both files are touched together, but the plugin follows only notes.md. That b.txt stayed
  // unheard is checked further down, after the theme and the save have come through, so a late
  // line would still be caught.
  execFileSync('touch', ['notes.md', 'b.txt'], { cwd: folder });
  await expect.poll(heard, patience).toContain('changed notes.md');

  await editing.run('Switch between dark and light');
  // One switch is enough for both lines: one names the theme at the start, the other the theme
  // after the switch.
  await expect.poll(heard, patience).toEqual(expect.arrayContaining(['theme dark', 'theme light']));

  await editing.open('a.txt');
  await page.keyboard.type('text');
  await page.keyboard.press('Control+S');
  await expect.poll(heard, patience).toContain('saved a.txt');
  expect(await heard()).not.toContain('changed b.txt');

  // The checkout brings in the 1000 docs, and the plugin is told "many files" for them.
  git(folder, 'checkout', '--quiet', 'many');
  await expect.poll(heard, patience).toContain('many files');
  await application.takePicture('plugin-subscriptions');
});

// Each pattern stops the commit at the rename of a different file. Whichever part was still
// missing, the next start has to show the new note, a count one higher and a token.
test.for([
  ['its note', 'today\\.txt$'],
  ['its setting', 'workspaces/[^/]*/settings\\.json$'],
  ['its secret', 'secrets\\.json$'],
] as const)('killed before it renames %s, a commit is whole after the next start', long, async ([name, at]) => {
  const { application } = await running();
  const { saves } = await vaultOf(application);
  // The panel says "a token" for the old one as well as for the new one, so only a change in the
  // sealed files shows that the new token arrived.
  const sealed = secretsOf(application);
  const note = `Killed before ${name}`;
  await saveUntilKilled(application, note, at);
  await application.start();
  await openVault(application, `Found: ${note}, ${saves + 1} saves, a token`);
  expect(secretsOf(application)).not.toBe(sealed);
});

test(
  'killed before it has a journal, a commit changes nothing; settings outlast the crash, also in a damaged file',
  long,
  async () => {
    const { application } = await running();
    const { found } = await vaultOf(application);
    const { run, stored } = dialsOf(application);
    await run('Sample: Turn a dial');
    await expect.poll(() => stored()?.config.level, patience).toBe(8);
    const sealed = secretsOf(application);
    // The pattern matches the rename of the journal itself, so the commit dies before it is
    // recorded. Nothing is owed then, and the next start has to show the old state.
    await saveUntilKilled(application, 'Low water', 'plugin-storage-journal/');
    const files = globSync(join(application.userData, '**')).filter((file) =>
      statSync(file, { throwIfNoEntry: false })?.isFile(),
    );
    // The token typed was TOKEN followed by " of Low water", so a search for TOKEN finds that one
    // too.
    expect(files.filter((file) => readFileSync(file).includes(TOKEN))).toEqual([]);
    const { file, content, config } = stored()!;
    // A label whose toString is not a function makes String() throw, and lit gets a string in
    // place of a boolean. The level of 8 stays intact in the same file.
    Object.assign(config, { label: { toString: 1 }, lit: 'yes' });
    // The host is down at this point, so it cannot write over the damaged file before it reads it
    // at the next start.
    writeFileSync(file, JSON.stringify(content));

    await application.start();
    await openVault(application, `Found: ${found}`);
    expect(secretsOf(application)).toBe(sealed);
    const { field, openSettings, say } = dialsOf(application);
    await openSettings();
    expect(await field('Dial level').inputValue()).toBe('8');
    // The two damaged values give way to "plain" and false, while the sound level of 8 beside them
    // survives.
    await say('Dials: plain, 8, false; heard: nothing');
  },
);

test(
  'a note, a setting and a typed secret are saved together; another project has none, and imports a token once the person agrees',
  long,
  async () => {
    const { application } = await running();
    let vault = await vaultOf(application);
    const { found, saves } = vault;
    await vault.panel.getByLabel('Note').fill('High water');
    await vault.press('Save');
    // The whole text found at the start is expected again, so the refused save changed neither the
    // note nor the count.
    await vault.says(`secret_empty: ${found}`);
    await vault.panel.getByLabel('Token').fill(TOKEN);
    await vault.press('Save');
    await vault.says(`Save done: High water, ${saves + 1} saves, a token`);
    expect(await vault.panel.getByLabel('Token').inputValue()).toBe('');

    const { folder: other } = await openProject(OTHER);
    // The same application now shows the other project. Its vault is empty although the first
    // project has just saved all three parts.
    vault = await vaultOf(application, 'no note, 0 saves, no token');
    await vault.press('Import');
    await application.answer('Cancel');
    await vault.says('secret_import_declined: no note, 0 saves, no token');
    await vault.press('Import');
    await application.answer('Import');
    // An import brings only the token, so the note and the count stay as they were.
    await vault.says('Import done: no note, 0 saves, a token');

    const secrets = join(application.userData, 'workspaces', stateKey(other), 'secrets.json');
    const before = readFileSync(secrets, 'utf8');
    // The text of the file changes between the imports, so the second one has a different token to
    // store and the secrets file has to differ.
    writeFileSync(join(other, 'token.txt'), 'another\n');
    await vault.press('Import as a draft');
    await application.answer('Import');
    await vault.says('Import as a draft done');
    expect(readFileSync(secrets, 'utf8')).not.toBe(before);
  },
);

test('the pane of the plugins follows the language', long, async () => {
  const { application } = await running();
  const { page } = application;
  const { card, search } = dialsOf(application);
  await openPlugins(application);
  await page.locator('#titlebar-settings').click();
  await search.fill('Language');
  await page.getByLabel('Language').first().selectOption('ru');
  await page.getByRole('tab', { name: 'Плагины' }).click();
  await card.getByRole('button', { name: 'Настройки' }).click();
  await card.getByText('Разрешения', { exact: true }).click();
  await card.getByRole('button', { name: 'Отозвать' }).waitFor();
  await application.takePicture('plugins-pane-russian');
  // The other tests find their controls by English names, so the language is set back and its
  // arrival on the page is awaited before this test ends.
  await application.applySettings({ language: 'en' });
  await page.locator('html[lang=en]').waitFor({ state: 'attached' });
});
