/** What becomes of a plugin's data and texts when it is updated or removed. */
import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { dataDirectory } from '#core/main/plugin-host/manager/data-locations.ts';
import { filesOf } from '#core/main/plugin-host/packages/installation/testing.ts';
import { jsonOf, put } from '#core/main/plugin-host/packages/removal/testing.ts';
import { stateKey } from '#core/main/workspace/store/state-directory.ts';
import type { Application } from '../../../driver/application.ts';
import { Editing } from '../../../driver/editing.ts';
import { makeFolder, makeProject } from '../../../driver/fixture.ts';
import { startLocalService } from '../../../driver/local-service.ts';
import { cardOf, openPlugins, pluginVersions, press, storedSession, switchPlugin } from '../../../driver/plugins.ts';
import { bundleSamplePlugin } from '../../../plugins/bundle.ts';
import { migratingNotes, openProject, secondNotes } from './samples.ts';

const patience = { timeout: 90_000 };
const long = { timeout: 240_000 };

const PROJECT = { 'plain.txt': 'text' };
const running = () => openProject(PROJECT);

/**
 * The space in the prefix belongs to the match, so an id that merely begins with "notes" is left
 * out. An empty list means that no version is there, as before the first migration ends and after
 * the removal.
 */
const versionsOfNotes = async (application: Application): Promise<string[]> =>
  (await pluginVersions(application)).filter((one) => one.startsWith('notes '));

/** Answers the version that was installed, or the failure. */
async function update(application: Application, folder: string, isWarned = true): Promise<string> {
  // The call stays pending while the folder and the question are answered below, so it must not be
  // awaited here. The catch is attached at once: a refusal becomes a text that the tests search
  // for its code, instead of an unhandled rejection.
  const outcome = application.page
    .evaluate<string>('vorn.pluginsInstallFolder().then((entry) => entry.manifest.version)')
    .catch(String);
  await application.choose(folder);
  // Pass false for an update that is refused without asking, or this waits for a question that
  // never comes.
  if (isWarned) await application.answer('Update');
  return await outcome;
}

test(
  'data older than its package is migrated first; an update carries a note, a setting and a secret over, and a removal exports the secret and keeps the note',
  long,
  async () => {
    const { application, folder } = await running();
    const { page, userData } = application;
    // Data, settings and secrets are all filed under the key of the project folder, so these paths
    // hold for this project alone.
    const data = dataDirectory(userData, 'notes', stateKey(folder));
    const project = join(userData, 'workspaces', stateKey(folder));
    // Written straight into the file, under the plugin's id and the secret's name. The test only
    // follows the value from key to key and never needs to open it.
    const secrets = put(join(project, 'secrets.json'), { 'notes:token': 'c2VhbGVk' });
    const note = put(join(data, 'note.txt'), 'milk');
    // Of an older version: the plugin is held until they are migrated.
    await switchPlugin(application, 'notes', true);
    // The version is listed only once the migration is through, so the note may be read right
    // after this wait.
    await expect.poll(() => versionsOfNotes(application), { timeout: 60_000 }).toEqual(['notes 2.0.0']);
    expect(readFileSync(note, 'utf8')).toBe('milk!');
    // Taken one level above the data, so that the comparison after the failed update would also
    // notice anything left beside the directory.
    const before = filesOf(dirname(data));

    // It removes the note before it throws: the files can only be equal afterwards if a failed
    // migration leaves the stored data as it was.
    const failing = migratingNotes(3, `await context.storage.remove('note.txt'); throw new Error('no');`);
    expect(await update(application, failing)).toContain('migration_failed');
    expect(await versionsOfNotes(application)).toEqual(['notes 2.0.0']);
    expect(filesOf(dirname(data))).toEqual(before);

    const { origin } = await startLocalService();
    // The service really listens, and with no-cors even an opaque answer would count as "reached".
    // So "none" means that the request itself was refused during the migration, not that nobody
    // answered or a header was missing.
    const next = migratingNotes(
      3,
      `const note = await context.storage.read('note.txt');
    const network = await fetch('${origin}/', { mode: 'no-cors' }).then(() => 'reached', () => 'none');
    await context.storage.write('notes/all.json', JSON.stringify([note, context.from.storage, network]));
    await context.storage.remove('note.txt');
    await context.secrets.rebind('token', 'account:token');
    return { settings: { ...context.settings, layout: 'list' } };`,
    );
    expect(await update(application, next)).toBe('3.0.0');
    expect(await versionsOfNotes(application)).toEqual(['notes 3.0.0']);
    // The note as the first migration left it, the storage version it came from, and the failed
    // request. As note.txt was removed, this is the whole content of the directory.
    const migrated = { [join('notes', 'all.json')]: '["milk!",2,"none"]' };
    expect(filesOf(data)).toEqual(migrated);
    // The rebinding moves the entry: token becomes account:token with the same value, and the old
    // key is gone.
    expect(jsonOf(secrets)).toEqual({ 'notes:account:token': 'c2VhbGVk' });
    expect(jsonOf(join(project, 'settings.json'))).toMatchObject({
      plugins: { notes: { config: { layout: 'list' } } },
    });
    // The data now has the schema of version 3, so a package with an older one is turned down
    // before any question.
    expect(await update(application, secondNotes(), false)).toContain('storage_schema_newer');

    const exported = join(makeFolder(), 'secrets.json');
    // Started without awaiting, since it needs the file chosen on the next line before it can
    // finish.
    const removal = page.evaluate(`vorn.pluginsUninstall('notes', 'export', 'retain')`);
    await application.choose(exported);
    expect(await removal).toBe(true);
    expect(await versionsOfNotes(application)).toEqual([]);
    // The mask drops the file type bits; what remains lets only the owner read and write.
    expect(statSync(exported).mode & 0o777).toBe(0o600);
    expect(readFileSync(exported, 'utf8')).toContain('notes:account:token');
    expect(jsonOf(secrets)).toEqual({});
    expect(readdirSync(dirname(data))).toEqual([]);
    // Only the contents are compared, as the test does not fix the paths under which retained data
    // is filed.
    expect(Object.values(filesOf(join(userData, 'plugin-tombstones')))).toEqual(Object.values(migrated));
    expect(existsSync(join(userData, 'plugins', 'notes'))).toBe(false);
  },
);

const keptTexts = ({ page }: Application) => page.locator('.plugin-retained-row');
const card = (application: Application) => cardOf(application, 'sample.almanac');
const query = ({ page }: Application) => page.locator('.plugin-pane .cm-content');

/** Installs the sample, leaves "select tides" unsaved in its tab, and goes back to the plugins. */
async function typeIntoSample(application: Application) {
  // Returns the manifest, from which a test can derive a later version of the same plugin.
  const sample = await bundleSamplePlugin('almanac', makeProject(), { capabilities: [] });
  const { page } = application;
  await openPlugins(application);
  await press(application, 'Install from folder');
  await application.choose(sample.folder);
  await switchOn(application);
  await new Editing(application).run('Almanac: Open query');
  // The click puts the caret into the text and End moves it behind what is already there, so
  // typing "tides" gives "select tides".
  await query(application).getByText('select').click();
  await page.keyboard.press('End');
  await page.keyboard.type('tides');
  // The text must have reached the stored session before the caller goes on, because what follows
  // switches the plugin off, removes it or kills the application.
  await expect.poll(() => storedSession(application), patience).toContain('select tides');
  await openPlugins(application);
  return sample.manifest;
}

async function switchOn(application: Application): Promise<void> {
  // The locator matches only a switch that is off, so a wrong starting state ends in a timeout
  // rather than in a toggle the wrong way. The Reload button is the sign that the plugin runs;
  // switchOff waits for it to go.
  await card(application).getByRole('switch', { checked: false }).click();
  await card(application).getByRole('button', { name: 'Reload' }).waitFor();
}

async function switchOff(application: Application): Promise<void> {
  await card(application).getByRole('switch', { checked: true }).click();
  await card(application).getByRole('button', { name: 'Reload' }).waitFor({ state: 'detached' });
}

/**
 * Answers the two questions in the order they come, secrets first and then texts. It does not wait
 * for the card to go, since a removal can also be refused.
 */
async function uninstall(application: Application, texts: 'Keep' | 'Delete'): Promise<void> {
  await card(application).getByRole('button', { name: 'Uninstall', exact: true }).click();
  await press(application, 'Keep the plugin’s secrets');
  await press(application, `${texts} the plugin’s unsaved texts`);
}

/** The removal has left nothing in the session that would keep it from being stored. */
async function expectSavableSession(application: Application): Promise<void> {
  await card(application).waitFor({ state: 'detached' });
  await keptTexts(application).waitFor({ state: 'detached' });
  const editing = new Editing(application);
  await editing.open('plain.txt');
  // Opening and closing a file forces two new saves. Once plain.txt shows up, the session was
  // written after the removal, so the plain check for the old text below needs no polling.
  await expect.poll(() => storedSession(application), patience).toContain('plain.txt');
  expect(storedSession(application)).not.toContain('select tides');
  expect(await application.page.getByText('document_recovery').count()).toBe(0);
  await application.page.keyboard.press('Control+W');
  await editing.tab('plain.txt').waitFor({ state: 'detached' });
  await expect.poll(() => storedSession(application), patience).not.toContain('plain.txt');
}

test('a text outlives the switch of its plugin, and its removal, after which it can be exported', long, async () => {
  const { application } = await running();
  await typeIntoSample(application);
  // Refused while the tab is open: the card stays and the switch still works in the steps after
  // it.
  await uninstall(application, 'Keep');
  await application.page.getByText('One of its tabs has an unsaved text').first().waitFor();
  await switchOff(application);
  await query(application).waitFor({ state: 'detached' });
  await switchOn(application);
  await new Editing(application).run('Almanac: Open query');
  await expect.poll(() => query(application).textContent(), patience).toBe('select tides');

  await openPlugins(application);
  await switchOff(application);
  await uninstall(application, 'Keep');
  await card(application).waitFor({ state: 'detached' });
  await keptTexts(application).waitFor();
  await application.takePicture('plugin-kept-text');

  // Killed rather than closed, so only what was already on disk can come back after the start.
  await application.kill();
  await application.start();
  await openPlugins(application);
  await keptTexts(application).getByRole('button', { name: 'Export' }).click();
  const exported = join(makeProject(), 'kept.txt');
  await application.choose(exported);
  // The read throws until the export exists, and poll takes that as one more failed try.
  await expect.poll(() => readFileSync(exported, 'utf8'), patience).toBe('select tides');
  // The first press is on the row, the second confirms in the dialog. The wait after it leaves the
  // shared application without this text for the next test.
  await keptTexts(application).getByRole('button', { name: 'Discard' }).click();
  await application.page.getByRole('dialog').getByRole('button', { name: 'Discard' }).click();
  await expect.poll(() => storedSession(application), patience).not.toContain('select tides');
});

test(
  'an update that cannot open a text asks first; the kept text goes with the plugin when the person says so',
  long,
  async () => {
    const { application } = await running();
    const { contributes } = await typeIntoSample(application);
    // Renaming each document slot leaves the stored text with a slot that version 2.0.0 does not
    // declare, which is what makes the update ask.
    const views = contributes!.views!.map((view) => ({
      ...view,
      documentSlots: view.documentSlots!.map((slot) => ({ ...slot, id: 'other' })),
    }));
    const next = await bundleSamplePlugin('almanac', makeProject(), {
      version: '2.0.0',
      capabilities: [],
      contributes: { ...contributes, views },
    });
    await press(application, 'Install from folder');
    await application.choose(next.folder);
    await press(application, 'Retain for recovery');
    await card(application).getByText('2.0.0', { exact: true }).waitFor();
    // The text has moved from the tab to the kept rows, so the removal below has to delete it from
    // there.
    await keptTexts(application).waitFor();

    await switchOff(application);
    await uninstall(application, 'Delete');
    await expectSavableSession(application);
  },
);
