/** What a person does with packages of plugins, in one window and in two instances on the same profile. */
import { existsSync, globSync, readdirSync, readFileSync, statSync, symlinkSync } from 'node:fs';
import { extname, join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import type { PluginContainerCapacityReport } from '#contracts/plugin-api/workers/container-reports.ts';
import { removePrivateTree } from '#core/main/plugin-host/packages/admission/cache/storage/private-tree.ts';
import { filesOf, versionOf } from '#core/main/plugin-host/packages/installation/testing.ts';
import { put } from '#core/main/plugin-host/packages/removal/testing.ts';
import { type Application, startApplication } from '../../../driver/application.ts';
import { Editing } from '../../../driver/editing.ts';
import { makeFolder, makeProject } from '../../../driver/fixture.ts';
import {
  openPlugins,
  openVault,
  pluginVersions,
  press,
  removeLastPlugin,
  storedSession,
  switchPlugin,
  vaultVersions,
  zipped,
} from '../../../driver/plugins.ts';
import { canMount, SmallDisk } from '../../../driver/small-disk.ts';
import { startOnce } from '../../../driver/start-once.ts';
import { bundleSamplePlugin } from '../../../plugins/bundle.ts';

/**
 * One wait may take this long. The same object serves as locator and poll options, and its number
 * becomes the default timeout of both windows.
 */
const PATIENT = { timeout: 90_000 };
/**
 * A limit for a whole test, which has to hold several patient waits one after another.
 */
const LONG = { timeout: 300_000 };
/**
 * One capability means one question per install, so a single button answers it, and the list of
 * permitted rows is either `['secrets']` or empty.
 */
const ASKS = { capabilities: ['secrets'] };

/**
 * The handles keep no state: each locator looks the page up again when used, so they stay valid
 * after a card is redrawn or a plugin is replaced.
 */
function paneOf(application: Application) {
  const { page } = application;
  return {
    open: () => openPlugins(application),
    card: (text: string) => page.locator('.plugin-card').filter({ hasText: text }),
    press: (name: string) => press(application, name),
    /** Installs a folder or an archive; `answers` are the buttons of the questions that come then. */
    async install(picked: string, ...answers: string[]): Promise<void> {
      // The ending of the path alone picks the button, so an archive has to be named `.zip`. The
      // file is chosen before the questions are answered, in the order in which they come.
      await press(application, picked.endsWith('.zip') ? 'Install from zip' : 'Install from folder');
      await application.choose(picked);
      for (const button of answers) await application.answer(button);
    },
    shows: (text: string | RegExp) => page.getByText(text).filter({ visible: true }).first().waitFor(),
  };
}

/**
 * Worked out while the file loads, because `test.runIf` needs the answer when the tests are
 * declared, before `bare` has run.
 */
const canFill = canMount();

/** Without any plugin, as each test leaves it. Its profile lies on a small disk, if one can be had. */
const bare = startOnce(async () => {
  const home = makeFolder();
  // Whatever fails before the end of this function undoes the steps already taken. The stack
  // unwinds in reverse: the application ends first, then the disk, and the home folder goes last,
  // when nothing uses it.
  await using ends = new AsyncDisposableStack();
  ends.defer(() => removePrivateTree(home));
  // The disk is set up at the profile's path before the application starts, so the profile is
  // written onto it from the beginning. Where no disk can be mounted this is `false`, and the
  // profile is an ordinary folder.
  const disk = canFill && new SmallDisk(join(home, '.config/Vorn'), 262_144, (end) => ends.defer(end));
  const application = ends.use(await startApplication({ folder: makeFolder(), home }));
  application.page.setDefaultTimeout(PATIENT.timeout);
  await openPlugins(application);
  await paneOf(application).shows('No plugins yet');
  // A start without plugins must not even mention them in its output.
  expect(application.output).not.toContain('plugin');
  // Moving the entries to a new stack leaves `ends` empty, so returning does not tear down what
  // was just started. From here on the caller's disposal does it.
  const started = ends.move();
  return { application, disk, [Symbol.asyncDispose]: () => started.disposeAsync() };
});

/** A second instance on the profile of the first one, with a project of its own. */
const startSecond = startOnce(async () => {
  // The second instance needs the first one running, since it is started from it and shares its
  // profile. Only the project folder is new.
  const { application } = await bare();
  const another = await application.startAnother(makeFolder());
  another.page.setDefaultTimeout(PATIENT.timeout);
  return another;
});

/** Without a question, and with all that they kept. */
async function removePlugins({ page }: Application, ...ids: string[]): Promise<void> {
  // One after another, in the order given, and each must report success. A consumer therefore has
  // to be named before its provider, as `sample.reader` is before `sample.lexicon`. The ids go
  // into the script as they are, so they must not hold quotes.
  for (const id of ids) expect(await page.evaluate(`vorn.pluginsUninstall('${id}', 'discard', 'discard')`)).toBe(true);
}

test(
  'a plugin is installed from an archive, granted, revoked, stopped and removed with its secrets exported',
  LONG,
  async () => {
    // The required and the optional capability are each asked about at the install: `http` gets
    // "Allow" and `secrets` gets "Deny". That is why `secrets` can be allowed later on the card,
    // and `http` revoked.
    const sample = await bundleSamplePlugin('commands', makeProject(), {
      capabilities: ['http'],
      optionalCapabilities: ['secrets'],
    });
    const { application } = await bare();
    const { page, userData } = application;
    const { open, press, install, shows } = paneOf(application);
    const card = page.locator('.plugin-card');
    const permission = (name: string) => card.locator(`[data-capability=${name}]`);
    await open();

    // Three packages, each wrong in one way, so that each refusal shows its own reason. For zip,
    // `-y` stores the link itself instead of the file it points to, and `-P` encrypts with a
    // password.
    const linked = versionOf('linked', '1.0.0');
    symlinkSync('/etc/passwd', join(linked, 'link'));
    const stray = versionOf('stray', '1.0.0');
    put(join(stray, 'extra.js'), '');
    for (const [archive, reason] of [
      [zipped(linked, '-y'), 'may not hold links'],
      [zipped(stray), 'don’t match its plugin.json'],
      [zipped(versionOf('locked', '1.0.0'), '-P', 'word'), 'holds an encrypted file'],
    ] as const) {
      // No answers are passed: the archive is refused without a question about permissions having
      // been answered.
      await install(archive);
      await shows(reason);
    }
    await install(zipped(sample.folder), 'Allow', 'Deny');
    await shows('Commands is installed');
    await card.getByRole('switch').check();
    await card.getByRole('button', { name: 'Reload' }).waitFor();
    await new Editing(application).run('Sample: Greet');
    await shows('Hello from the sample');
    // The exact list also shows that the three refused archives have left no folder here.
    expect(readdirSync(join(userData, 'plugins'))).toEqual(['sample.commands']);

    await card.getByText('Permissions', { exact: true }).click();
    // Allowing a permission later takes a second "Allow" in a question of its own, while revoking
    // takes effect from the button alone.
    await permission('secrets').getByRole('button', { name: 'Allow' }).click();
    await application.answer('Allow');
    await permission('secrets').getByText('Allowed').waitFor();
    await permission('http').getByRole('button', { name: 'Revoke' }).click();
    await permission('http').getByText('Denied').waitFor();
    await card.getByText('Running').waitFor();
    await application.takePicture('plugins-pane');

    await press('Capacity');
    // The first numeric cell of the table holds the process id. It is checked against `/proc`,
    // which ties this test to Linux.
    const processId = Number(await page.locator('.plugin-capacity td.v-num').first().textContent());
    expect(existsSync(`/proc/${processId}`)).toBe(true);
    await application.takePicture('plugin-capacity');
    await press('Stop');
    // The button of the pane and that of the question are both called "Stop", so the second is
    // looked for inside the dialog only.
    await page.getByRole('dialog').getByRole('button', { name: 'Stop' }).click();
    await page.getByText('No plugin is running.').waitFor();
    // The pane may say that nothing runs before the process has left the system, hence the poll.
    await expect.poll(() => existsSync(`/proc/${processId}`), { timeout: 20_000 }).toBe(false);

    await page.keyboard.press('Control+Shift+X');
    // Stopping the process by hand counts as a failure on the card, and "Reload" has to clear that
    // state before the removal is tried.
    await card.getByText('Failed').waitFor();
    await application.takePicture('plugin-stopped');
    await press('Reload');
    await card.getByText('Failed').waitFor({ state: 'detached' });

    // Cancelling at the second question, after the first has been answered, must change nothing:
    // the next "Uninstall" starts again with the question about secrets.
    await press('Uninstall');
    await press('Keep the plugin’s secrets');
    await press('Cancel');
    // A lone brace is not valid JSON, and it lies in another workspace's folder. The removal has
    // to look there too, and must stop when it cannot tell whether the plugin has secrets in that
    // file.
    const secrets = put(join(userData, 'workspaces/other/secrets.json'), '{');
    await press('Uninstall');
    await press('Keep the plugin’s secrets');
    await press('Keep the plugin’s unsaved texts');
    await shows('A file that may hold its secrets or unsaved texts cannot be read');
    await application.takePicture('plugin-not-removed');

    // The same file, now readable and with one entry whose key starts with the plugin's id. It
    // gives the export something to write and the removal something to take out.
    put(secrets, { 'sample.commands:token': 'c2VhbGVk' });
    const exports = makeFolder();
    await press('Uninstall');
    await press('Export the plugin’s secrets');
    await press('Export the plugin’s unsaved texts');
    await application.choose(join(exports, 'secrets.json'));
    await application.choose(join(exports, 'texts.json'));
    await shows('No plugins yet');
    // A path was chosen for the texts as well, but the folder holds only `secrets.json`: with no
    // unsaved texts, no second file is written.
    expect(filesOf(exports)).toEqual({ 'secrets.json': expect.stringContaining('sample.commands:token') });
    // The mask drops the bits for the file type, leaving the permissions: only the owner may read
    // and write the exported secrets.
    expect(statSync(join(exports, 'secrets.json')).mode & 0o777).toBe(0o600);
    expect(readFileSync(secrets, 'utf8')).not.toContain('token');
    expect(existsSync(join(userData, 'plugins/sample.commands'))).toBe(false);
  },
);

/** The plugin that `docs/plugins.md` writes, run as the page tells it. */
test('the guide’s plugin is installed, counts by its command and in its panel', LONG, async () => {
  const guide = readFileSync(join(import.meta.dirname, '../../../../docs/plugins.md'), 'utf8');
  // Takes the fenced `json` and `js` blocks in the order of the page. The first has to be the
  // manifest and the second the code; later blocks are ignored. The `s` flag lets a block span
  // lines, and the lazy match ends it at the first closing fence.
  const [manifest, main] = [...guide.matchAll(/^```js(?:on)?\n(.*?)^```$/gms)].map(([, text]) => text!);
  const folder = makeFolder({ 'plugin.json': manifest!, 'main.js': main! });
  const { application } = await bare();
  const { page } = application;
  const button = (name: string) => page.getByRole('button', { name, exact: true }).filter({ visible: true });

  await button('Plugins').first().click();
  await button('Install from folder').last().click();
  await application.choose(folder);
  const card = page.locator('.plugin-card', { hasText: 'Tally' });
  await card.getByRole('switch').check();

  // The palette lists the commands that are there when it opens.
  await button('Tally').first().waitFor();
  const editing = new Editing(application);
  // Looking once could be too early, so each round opens the palette afresh and closes it with
  // Escape. Without the Escape the next round would type into the palette of the last one.
  await expect
    .poll(async () => {
      await page.keyboard.press('Control+Shift+P');
      await page.locator('.quick-pick-input').pressSequentially('Tally: Add one');
      const isListed = await page.getByRole('option', { name: 'Tally: Add one' }).first().isVisible();
      await page.keyboard.press('Escape');
      return isListed;
    })
    .toBe(true);
  await editing.run('Tally: Add one');
  await page.locator('.status-notice', { hasText: 'Counted 1' }).waitFor();
  await button('Tally').first().click();
  const panel = page.locator('.panel-body', { hasText: 'Counted' });
  await panel.getByRole('button', { name: 'Add one' }).click();
  // The command has counted to 1 and the button in the panel goes on to 2, so both work on the
  // same count.
  await expect.poll(() => panel.textContent()).toContain('Counted 2');
  await application.takePicture('plugin-guide');

  await button('Plugins').first().click();
  await removeLastPlugin(application);
});

test(
  'a version that fails to start gives way to the old one, whose permissions are to be decided again',
  async () => {
    // Both versions ask for the same, so the permission lost at the end is due to the return to
    // the old version, not to a changed request.
    const asks = { capabilities: ['secrets'] };
    const old = versionOf('notes', '1.0.0', asks);
    const { application } = await bare();
    const { open, card, install } = paneOf(application);
    await open();
    await install(old, 'Allow');
    await card('notes').getByRole('switch').check();
    await card('notes').getByText('Running').waitFor();
    // The package itself is in order and is installed; it throws only when activated. That makes
    // the failure come after the new version has taken the old one's place.
    await install(versionOf('notes', '2.0.0', asks, 'export function activate() { throw new Error("no"); }'), 'Allow');
    const journal = join(application.userData, 'plugin-update-journal.json');
    await expect.poll(() => readFileSync(journal, 'utf8'), PATIENT).toMatch('"rolled-back"');
    await card('1.0.0').getByText('Running').waitFor();
    const plugins = join(application.userData, 'plugins');
    // Waits until no other folder lies beside the package, then compares the files with those of
    // 1.0.0, so that nothing of 2.0.0 can have stayed.
    await expect.poll(() => readdirSync(plugins), PATIENT).toEqual(['notes']);
    expect(filesOf(join(plugins, 'notes'))).toEqual(filesOf(old));
    await card('notes').getByText('Permissions', { exact: true }).click();
    // "Allow" was answered for both versions, yet none of the one permission is granted after the
    // rollback.
    await card('notes').getByText('Allowed: 0 of 1').waitFor();
    await application.takePicture('plugin-rolled-back');

    await removeLastPlugin(application);
  },
  LONG.timeout,
);

// Skipped where no disk can be mounted. Where it runs, `canFill` was true for `bare` as well, so
// `disk` is a `SmallDisk` and the casts below hold.
test.runIf(canFill)(
  'an update on a full disk leaves the old version able to run',
  async () => {
    const old = versionOf('notes', '1.0.0');
    const { application, disk } = await bare();
    const { open, card, press, install, shows } = paneOf(application);
    await open();
    await install(old);
    await card('notes').getByRole('switch').check();
    await card('notes').getByText('Running').waitFor();
    await card('notes').getByRole('switch').uncheck();
    await card('notes').getByText('Running').waitFor({ state: 'detached' });
    // These are the steps of `install`, taken apart: the disk has to be filled when the dialog is
    // already open and before the folder is chosen, so that the copying is what runs out of room.
    await press('Install from folder');
    await application.dialog();
    (disk as SmallDisk).fill();
    await application.choose(versionOf('notes', '2.0.0'));
    await shows('There is not enough room for the plugin');
    (disk as SmallDisk).free();
    await card('notes').getByRole('switch').check();
    await card('1.0.0').getByText('Running').waitFor();
    // The paths get the package's folder in front, so `plugin.json` is expected as
    // `notes/plugin.json`. Comparing the whole `plugins` folder also shows that no half-written
    // copy of 2.0.0 is left.
    expect(filesOf(join(application.userData, 'plugins'))).toEqual(
      Object.fromEntries(Object.entries(filesOf(old)).map(([name, text]) => [join('notes', name), text])),
    );
    await removeLastPlugin(application);
  },
  LONG.timeout,
);

test(
  'what a plugin has saved outlives an update with a migration, and goes where the person says at its removal',
  async () => {
    const [first, second] = await vaultVersions();
    const { application } = await bare();
    const { userData } = application;
    const { open, card, press, install, shows } = paneOf(application);
    await open();
    await install(first, 'Allow');
    await card('Vault').getByRole('switch').check();
    const vault = await openVault(application);
    await vault.getByLabel('Note').fill('High water');
    await vault.getByLabel('Token').fill('spring-tide-4711');
    await press('Save');
    await shows('Save done: High water, 1 saves, a token');

    // The update asks twice: `install` answers the permissions, and the change of the saved data
    // is left to the next lines.
    await install(zipped(second), 'Allow');
    await (await application.dialog()).getByText('The data of sample.vault is changed').waitFor();
    await application.answer('Update');
    await card('2.0.0').waitFor();
    // The second version finds "High water" as "High water!", which shows that the migration ran
    // once, while the number of saves and the token came through unchanged.
    await openVault(application, 'Found: High water!, 1 saves, a token');
    // The way back is refused, because the data now has a newer schema than the first version
    // knows.
    await install(zipped(first));
    await shows('storage_schema_newer');

    const exported = join(makeFolder(), 'secrets.json');
    await press('Uninstall');
    // Both questions are answered first, then the file for the export is chosen, and only then
    // comes the last warning. Another order would leave a dialog waiting.
    await press('Export the plugin’s secrets');
    await press('Keep the plugin’s unsaved texts');
    await application.choose(exported);
    // Its panel has a field for a secret.
    await application.answer('Remove anyway');
    await shows('No plugins yet');
    const textsOf = (pattern: string) => globSync(join(userData, pattern)).map((file) => readFileSync(file, 'utf8'));
    expect(readFileSync(exported, 'utf8')).toContain('sample.vault:');
    // The secrets now exist only in the exported file, and the kept text lies among the tombstones
    // in its migrated form.
    expect(textsOf('**/secrets.json').join()).not.toContain('sample.vault');
    expect(textsOf('plugin-tombstones/**/today.txt')).toEqual(['High water!']);
    // The package's cached copy is being deleted meanwhile: a listed file may be gone when it is read.
    const stored = await vi.waitFor(() => textsOf('**/*.{json,jsonl,log}').join(), 20_000);
    // The token was typed in plain text, so no part of it may turn up in stored JSON, in logs or
    // in what the application printed.
    expect(stored + application.output).not.toContain('spring-tide');
  },
  LONG.timeout,
);

/**
 * Spread into both requirements of the patron, so that they ask for one and the same service and
 * differ only in how a provider is selected.
 */
const GLOSSARY = { name: 'sample.glossary', version: 1, contractDigest: '{{service ../lexicon/glossary.json}}' };

/**
 * Each call bundles into a project of its own, so two versions of one sample can lie side by side.
 * `changes` alters the manifest, which is how an update is made from the same source.
 */
async function folderOf(name: string, changes: Partial<PluginManifest> = {}): Promise<string> {
  return (await bundleSamplePlugin(name, makeProject(), changes)).folder;
}

test('an update of a provider restarts its consumer, and is refused when it drops the service', LONG, async () => {
  const { application } = await bare();
  const { page } = application;
  const { open, card, install, shows } = paneOf(application);
  await open();
  await install(await folderOf('lexicon'));
  await card('Lexicon').getByRole('switch').check();
  await install(await folderOf('reader'), 'Allow');
  await card('Reader').getByRole('switch').check();
  await shows('reader activated: {"text"');
  await new Editing(application).run('Reader: Read an entry');
  await shows('reader entry: "the tide coming in"');

  await install(await folderOf('lexicon', { version: '1.1.0' }));
  // What the command has shown goes with the plugin that ran it.
  await page.getByText('reader entry:').first().waitFor({ state: 'detached' });
  // This text was already shown at the first activation. It proves a restart only because the wait
  // above has seen the old output go.
  await shows('reader activated: {"text"');

  // Without its services the new version would leave the reader without a provider. The refusal
  // names the reader, and the card must still show 1.1.0.
  await install(await folderOf('lexicon', { version: '2.0.0', services: {}, activationEvents: ['onStartup'] }));
  await shows(/takes away what these plugins require: .*reader/);
  await card('Lexicon').filter({ hasText: '1.1.0' }).waitFor();
  await removePlugins(application, 'sample.reader', 'sample.lexicon');
});

test(
  'installed plugins offer one service: a person picks, and picks again when an update asks for something else',
  LONG,
  async () => {
    // `chosen` is spread last and only into the first requirement. With `{}` both ask for the
    // same; for 2.0.0 `delegatedEffects` changes the one a person picks for, and the other stays
    // as it was.
    const patron = (version: string, chosen: object) => {
      const requires = [
        { id: 'chosen', selection: 'user', ...GLOSSARY, ...chosen },
        { id: 'every', selection: 'all', ...GLOSSARY },
      ];
      const changes = { version, capabilities: ['service'], services: { requires } };
      return folderOf('patron', changes as Partial<PluginManifest>);
    };
    const { application } = await bare();
    const { page } = application;
    const { open, card, install, shows } = paneOf(application);
    const editing = new Editing(application);
    await open();
    await install(await folderOf('lexicon'));
    await card('Lexicon').getByRole('switch').check();
    // The same sample under another id and name, which makes a second provider of the same
    // service.
    await install(await folderOf('lexicon', { id: 'sample.thesaurus', name: { literal: 'Thesaurus' } }));
    await card('Thesaurus').getByRole('switch').check();
    await install(await patron('1.0.0', {}), 'Allow');
    await card('Patron').getByRole('switch').check();

    const pick = (name: string) => page.locator('.app-modal').getByText(name).click();
    await editing.run('Patron: Ask the chosen one');
    await pick('Thesaurus');
    await shows('chosen 1.0.0: "the tide going out (sample.thesaurus)"');
    await editing.run('Patron: Ask everyone');
    // The requirement with `all` gets an answer from each provider and needs no pick.
    await shows('"the tide going out (sample.lexicon)"');
    await shows('"the tide going out (sample.thesaurus)"');

    await install(await patron('2.0.0', { delegatedEffects: ['network-tunnel'] }), 'Allow');
    // Until then the old one answers, and asks nobody.
    await card('Patron').filter({ hasText: '2.0.0' }).waitFor();
    // The pick of Thesaurus was made for the old request, so the changed one asks again. Picking
    // the other provider this time shows that the answer follows the new pick.
    await editing.run('Patron: Ask the chosen one');
    await pick('Lexicon');
    await shows('chosen 2.0.0: "the tide going out (sample.lexicon)"');
    expect(await page.locator('.app-modal').count()).toBe(0);
    await removePlugins(application, 'sample.patron', 'sample.thesaurus', 'sample.lexicon');
  },
);

/** Returns when the package is picked. `outcome` is the version that was installed, or the failure. */
async function pick(application: Application, picked: string): Promise<{ outcome: Promise<string> }> {
  const call = picked.endsWith('.zip') ? 'pluginsInstallZip' : 'pluginsInstallFolder';
  // Calls the application directly instead of pressing a button, since the result is wanted: the
  // version, or `declined` when there is no entry. It stays pending while questions are open, so
  // it must not be awaited before they are answered.
  const outcome = application.page.evaluate<string>(
    `vorn.${call}().then((entry) => entry?.manifest.version ?? 'declined')`,
  );
  // The handler is attached before the next wait, so a failure that comes meanwhile is not an
  // unhandled rejection. It turns the error into its text, which a test can compare like a
  // version.
  const settled = outcome.catch(String);
  await application.choose(picked);
  // The promise is wrapped in an object because an async function would otherwise wait for it, and
  // the caller could never answer the dialog.
  return { outcome: settled };
}

function permitted({ page }: Application): Promise<string[]> {
  return page.evaluate(
    `vorn.pluginsPermissions('notes').then(({ rows }) => rows.filter((row) => row.permitted).map((row) => row.capability))`,
  );
}

/**
 * The digest and the generation are read just before and handed back, so a decision names the
 * state of the package it was made for. A grant waits for a person's answer; a denial returns
 * without one.
 */
function decide({ page }: Application, decision: 'grant' | 'deny'): Promise<string> {
  return page.evaluate(`vorn.pluginsPermissions('notes').then(({ packageDigest, generation }) =>
    vorn.pluginsPermissionDecide('notes', 'secrets', '${decision}', packageDigest, generation))`);
}

test(
  'plugins are installed and updated from archives and folders, and decided on, in two instances',
  LONG,
  async () => {
    const { application } = await bare();
    const install = async (picked: string, button: string): Promise<string> => {
      const { outcome } = await pick(application, picked);
      await application.answer(button);
      return await outcome;
    };
    expect(await install(zipped(versionOf('notes', '1.0.0', ASKS)), 'Allow')).toBe('1.0.0');
    expect(await install(versionOf('clock', '1.0.0', ASKS), 'Allow')).toBe('1.0.0');
    expect(await install(versionOf('third', '1.0.0', ASKS), 'Cancel')).toBe('declined');
    // A name with an extension is cut down to the extension and one without is kept: `notes` stays
    // `notes`, `notes.tmp` would be `.tmp`. The cancelled `third` must have left nothing.
    const folders = readdirSync(join(application.userData, 'plugins')).map((name) => extname(name) || name);
    expect(folders).toEqual(['clock', 'notes']);
    await switchPlugin(application, 'notes', true);
    expect(await install(versionOf('clock', '2.0.0', ASKS), 'Allow')).toBe('2.0.0');

    // There is a step from 1 to 2 but none back, so the update tells its impact first. Cancelling
    // there makes the call fail, unlike the `declined` of a cancelled install.
    const migrations = [{ domain: 'storage', direction: 'forward', from: 1, to: 2 }];
    const irreversible = versionOf('clock', '3.0.0', { dataSchema: { versions: { storage: 2 }, migrations } });
    const declined = await pick(application, irreversible);
    await application.takePicture('plugin-update-impact', await application.dialog());
    await application.answer('Cancel');
    expect(await declined.outcome).toContain('The update was cancelled');

    // The question is left open while the second instance starts. It must see the old version
    // until "Allow", and after that both must see the new one.
    const { outcome } = await pick(application, zipped(versionOf('notes', '2.0.0', ASKS)));
    await application.dialog();
    const other = await startSecond();
    expect(await pluginVersions(other)).toEqual(['clock 2.0.0', 'notes 1.0.0']);
    await application.answer('Allow');
    expect(await outcome).toBe('2.0.0');
    for (const instance of [application, other])
      expect(await pluginVersions(instance)).toEqual(['clock 2.0.0', 'notes 2.0.0']);

    // Each project has its own switch.
    await switchPlugin(other, 'notes', true);
    await expect.poll(() => permitted(other), PATIENT).toEqual(['secrets']);
    expect(await decide(application, 'deny')).toBe('saved');
    await expect.poll(() => permitted(other), PATIENT).toEqual([]);
    // Not awaited yet: the call ends only when the question in the second window is answered. The
    // first window then sees the grant too, as the second saw the denial.
    const grant = decide(other, 'grant');
    await other.takePicture('plugin-grant', await other.dialog());
    await other.answer('Allow');
    expect(await grant).toBe('saved');
    await expect.poll(() => permitted(application), PATIENT).toEqual(['secrets']);

    await removePlugins(application, 'clock', 'notes');
  },
);

/** What somebody does with the plugin. */
function personAt(application: Application) {
  const { page } = application;
  const editing = new Editing(application);
  const panel = page.locator('.panel-body').filter({ has: page.getByLabel('Token') });
  const card = page.locator('.plugin-card');
  return {
    page,
    editing,
    panel,
    card,
    letter: page.locator('.plugin-pane .cm-content'),
    openPlugins: () => openPlugins(application),
    press: (name: string) => press(application, name),
    openLetter: () => editing.run('Vault: Open letter'),
    // Answers only the question about permissions. An update with a migration asks once more,
    // which is left to the caller.
    async install(archive: string) {
      await openPlugins(application);
      await paneOf(application).install(archive, 'Allow');
    },
    async switchOn() {
      await card.getByRole('switch').check(PATIENT);
      await card.getByRole('button', { name: 'Reload' }).waitFor(PATIENT);
    },
    openVault: (shown: string) => openVault(application, shown),
    async save(note: string) {
      await panel.getByLabel('Note').fill(note);
      await panel.getByLabel('Token').fill('spring-tide-4711');
      await panel.getByRole('button', { name: 'Save' }).click();
      await panel.getByText(`Save done: ${note}`).waitFor(PATIENT);
    },
    /** Of the container in which the plugin runs. */
    async processId() {
      const { containers } = await page.evaluate<PluginContainerCapacityReport>('vorn.pluginContainerCapacity()');
      // Takes the first container that has a plugin in it, and throws when none has, so the plugin
      // must be running.
      return containers.find(({ plugins }) => plugins.length > 0)!.pid!;
    },
  };
}

/** The last one: at its end the person closes both windows. */
test(
  'a plugin is installed, used, updated, killed and removed, while a second instance uses it too',
  LONG,
  async () => {
    const [first, second] = (await vaultVersions()).map((folder) => zipped(folder));
    const { application } = await bare();
    const other = await startSecond();
    const ada = personAt(application);
    const ben = personAt(other);
    // A function, so that the poll reads what is stored anew in each round.
    const session = () => storedSession(application);

    await ada.install(first!);
    await ada.switchOn();
    await ada.openVault('Found: no note');
    await ada.save('High water');
    await ada.openLetter();
    await ada.letter.click();
    await ada.page.keyboard.type('Dear tide');
    // The text has to be stored before the process is killed further down; otherwise its return
    // would depend on timing.
    await expect.poll(session, PATIENT).toContain('Dear tide');
    // Each project has its own switch and data.
    await ben.openPlugins();
    await ben.switchOn();
    await ben.openVault('Found: no note');
    await ben.save('Ebb');

    await ada.openPlugins();
    await ada.install(second!);
    await application.takePicture('plugin-life-update', await application.dialog());
    await application.answer('Update');
    // One person's "Update" moves both windows to 2.0.0, and each finds its own note migrated:
    // "High water!" for one and "Ebb!" for the other.
    for (const [person, note] of [
      [ada, 'High water!'],
      [ben, 'Ebb!'],
    ] as const) {
      await person.card.getByText('2.0.0', { exact: true }).waitFor(PATIENT);
      await person.openVault(`Found: ${note}, 1 saves, a token`);
    }
    await ada.editing.tab(/Letter/).click();
    await ada.letter.getByText('Dear tide').waitFor(PATIENT);

    // SIGKILL cannot be caught, so the plugin has no chance to save on its way out. The letter has
    // to come back from what the application has stored.
    process.kill(await ada.processId(), 'SIGKILL');
    await ada.openPlugins();
    await ada.card.getByText('The plugin’s process has ended').waitFor(PATIENT);
    await application.takePicture('plugin-life-killed');
    expect(session()).toContain('Dear tide');
    await ada.openLetter();
    await ada.letter.getByText('Dear tide').waitFor(PATIENT);
    await ada.save('Low water');
    // The kill hit only the first window's plugin, so the second can save without reopening
    // anything.
    await ben.save('Flood');

    await ada.openPlugins();
    await ada.card.getByRole('switch').uncheck();
    await ada.card.getByRole('button', { name: 'Reload' }).waitFor({ state: 'detached', ...PATIENT });
    for (const name of ['Uninstall', 'Delete the plugin’s secrets', 'Keep the plugin’s unsaved texts'])
      await ada.press(name);
    // Because the unsaved texts were kept, a row for them stays in the pane after the plugin has
    // gone.
    await ada.page.locator('.plugin-retained-row').waitFor(PATIENT);
    await application.takePicture('plugin-life-removed');
    // Removed in one window, the plugin must also vanish from the other, with its card and its
    // open panel.
    await ben.page.getByText('No plugins yet').waitFor(PATIENT);
    for (const { card, panel } of [ada, ben])
      await expect.poll(async () => [await card.count(), await panel.count()], PATIENT).toEqual([0, 0]);
    expect(readdirSync(join(application.userData, 'plugins'))).toEqual([]);
    for (const one of [other, application]) {
      expect(await one.close()).toBe(0);
    }
  },
);
