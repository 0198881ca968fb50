import { globSync, readdirSync, readFileSync, statSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { filesOf, versionOf } from '#core/main/plugin-host/packages/installation/testing.ts';
import { put } from '#core/main/plugin-host/packages/removal/testing.ts';
import { type Application, startApplication } from '../../../driver/application.ts';
import { Editing } from '../../../driver/editing.ts';
import { makeFolder, makeProject } from '../../../driver/fixture.ts';
import { placeInstalledPackages } from '../../../driver/plugin-packages.ts';
import { openPlugins, openVault, press, removeLastPlugin, vaultVersions, zipped } from '../../../driver/plugins.ts';
import { canMount, SmallDisk } from '../../../driver/small-disk.ts';
import { startOnce } from '../../../driver/start-once.ts';
import { bundleSamplePlugin } from '../../../plugins/bundle.ts';

const patience = { timeout: 60_000 };

function paneOf(application: Application) {
  const { page } = application;
  return {
    open: () => openPlugins(application),
    card: (text: string) => page.locator('.plugin-card').filter({ hasText: text }),
    press: (name: string) => press(application, name),
    shows: (text: string | RegExp) => page.getByText(text).filter({ visible: true }).first().waitFor(),
  };
}

/** Without any plugin, as each test that uses it leaves it. */
const bare = startOnce(async () => {
  const application = await startApplication({ folder: makeFolder() });
  await openPlugins(application);
  await paneOf(application).shows('No plugins yet');
  expect(application.output).not.toContain('plugin');
  return application;
});

test('the pane installs an archive, says why it refuses others, and exports a secret at the removal', async () => {
  const sample = await bundleSamplePlugin('commands', makeProject(), { capabilities: ['secrets'] });
  const application = await bare();
  const { userData } = application;
  const { open, card, press, shows } = paneOf(application);
  await open();

  const linked = versionOf('linked', '1.0.0');
  symlinkSync('/etc/passwd', join(linked, 'link'));
  const stray = versionOf('stray', '1.0.0');
  put(join(stray, 'extra.js'), '');
  for (const [archive, reason] of [
    [zipped(linked, '-y'), 'may not hold links'],
    [zipped(stray), 'don’t match its plugin.json'],
    [zipped(versionOf('locked', '1.0.0'), '-P', 'word'), 'holds an encrypted file'],
  ] as const) {
    await press('Install from zip');
    await application.choose(archive);
    await shows(reason);
  }
  await press('Install from zip');
  await application.choose(zipped(sample.folder));
  await application.answer('Allow');
  await card('Commands').getByRole('switch').check();
  await card('Commands').getByRole('button', { name: 'Reload' }).waitFor();
  await new Editing(application).run('Sample: Greet');
  await shows('Hello from the sample');
  expect(readdirSync(join(userData, 'plugins'))).toEqual(['sample.commands']);

  const secrets = put(join(userData, 'workspaces/other/secrets.json'), '{');
  await press('Uninstall');
  await press('Keep the plugin’s secrets');
  await press('Keep the plugin’s unsaved texts');
  await shows('A file that may hold its secrets or unsaved texts cannot be read');
  await application.takePicture('plugin-not-removed');

  put(secrets, { 'sample.commands:token': 'c2VhbGVk' });
  const exports = makeFolder();
  await press('Uninstall');
  await press('Export the plugin’s secrets');
  await press('Export the plugin’s unsaved texts');
  await application.choose(join(exports, 'secrets.json'));
  await application.choose(join(exports, 'texts.json'));
  await shows('No plugins yet');
  expect(filesOf(exports)).toEqual({ 'secrets.json': expect.stringContaining('sample.commands:token') });
  expect(statSync(join(exports, 'secrets.json')).mode & 0o777).toBe(0o600);
  expect(readFileSync(secrets, 'utf8')).not.toContain('token');
}, 240_000);

test('a version that fails to start gives way to the old one, whose permissions are to be decided again', async () => {
  const asks = { capabilities: ['secrets'] };
  const old = versionOf('notes', '1.0.0', asks);
  const application = await bare();
  const { open, card, press } = paneOf(application);
  const install = async (folder: string): Promise<void> => {
    await press('Install from folder');
    await application.choose(folder);
    await application.answer('Allow');
  };
  await open();
  await install(old);
  await card('notes').getByRole('switch').check();
  await card('notes').getByText('Running').waitFor();
  await install(versionOf('notes', '2.0.0', asks, 'export function activate() { throw new Error("no"); }'));
  const journal = join(application.userData, 'plugin-update-journal.json');
  await expect.poll(() => readFileSync(journal, 'utf8'), patience).toMatch('"rolled-back"');
  await card('1.0.0').getByText('Running').waitFor();
  const plugins = join(application.userData, 'plugins');
  await expect.poll(() => readdirSync(plugins), patience).toEqual(['notes']);
  expect(filesOf(join(plugins, 'notes'))).toEqual(filesOf(old));
  await card('notes').getByText('Permissions', { exact: true }).click();
  await card('notes').getByText('Allowed: 0 of 1').waitFor();
  await application.takePicture('plugin-rolled-back');

  await removeLastPlugin(application);
}, 240_000);

test('instances that start together all run their plugins, also under a journal that is too new to change', async () => {
  const home = makeFolder();
  const userData = join(home, '.config/Vorn');
  placeInstalledPackages(userData, [versionOf('notes', '1.0.0')]);
  const newer = '{"schemaVersion":99,"open":[]}';
  const journal = put(join(userData, 'plugin-install-journal.json'), newer);
  const builtinPackages = [versionOf('one', '1.0.0'), versionOf('two', '1.0.0')];
  await using instances = new AsyncDisposableStack();
  const starts = [1, 2, 3].map(async () => instances.use(await startApplication({ home, builtinPackages })));
  await Promise.allSettled(starts);
  const started = await Promise.all(starts);
  for (const { open, card } of started.map(paneOf)) {
    await open();
    for (const id of ['one', 'two']) await card(id).getByText('Running').waitFor();
  }
  const { card, press, shows } = paneOf(started[0]!);
  await card('notes').getByRole('switch').check();
  await card('notes').getByText('Running').waitFor();
  await press('Install from folder');
  await started[0]!.choose(versionOf('notes', '2.0.0'));
  await shows('plugin_install_journal_invalid');
  expect(readFileSync(journal, 'utf8')).toBe(newer);
  await card('1.0.0').filter({ hasText: 'notes' }).getByText('Running').waitFor();
}, 240_000);

test.runIf(canMount())(
  'an update on a full disk leaves the old version able to run',
  async () => {
    const home = makeFolder();
    const disk = new SmallDisk(join(home, '.config/Vorn'), 65_536);
    const old = versionOf('notes', '1.0.0');
    await using application = await startApplication({ home, installedPackages: [old] });
    const { open, card, press, shows } = paneOf(application);
    await open();
    await card('notes').getByRole('switch').check();
    await card('notes').getByText('Running').waitFor();
    await card('notes').getByRole('switch').uncheck();
    await card('notes').getByText('Running').waitFor({ state: 'detached' });
    await press('Install from folder');
    await application.dialog();
    disk.fill();
    await application.choose(versionOf('notes', '2.0.0'));
    await shows('There is not enough room for the plugin');
    disk.free();
    await card('notes').getByRole('switch').check();
    await card('1.0.0').getByText('Running').waitFor();
    expect(filesOf(join(application.userData, 'plugins'))).toEqual(
      Object.fromEntries(Object.entries(filesOf(old)).map(([name, text]) => [join('notes', name), text])),
    );
  },
  240_000,
);

test('what a plugin has saved outlives an update with a migration, and goes where the person says at its removal', async () => {
  const [first, second] = await vaultVersions();
  const application = await bare();
  const { userData } = application;
  const { open, card, press, shows } = paneOf(application);
  await open();
  await press('Install from folder');
  await application.choose(first);
  await application.answer('Allow');
  await card('Vault').getByRole('switch').check();
  const vault = await openVault(application);
  await vault.getByLabel('Note').fill('High water');
  await vault.getByLabel('Token').fill('spring-tide-4711');
  await press('Save');
  await shows('Save done: High water, 1 saves, a token');

  await press('Install from zip');
  await application.choose(zipped(second));
  await application.answer('Allow');
  await (await application.dialog()).getByText('The data of sample.vault is changed').waitFor();
  await application.answer('Update');
  await card('2.0.0').waitFor();
  await openVault(application, 'Found: High water!, 1 saves, a token');
  await press('Install from zip');
  await application.choose(zipped(first));
  await shows('storage_schema_newer');

  const exported = join(makeFolder(), 'secrets.json');
  await press('Uninstall');
  await press('Export the plugin’s secrets');
  await press('Keep the plugin’s unsaved texts');
  await application.choose(exported);
  // Its panel has a field for a secret.
  await application.answer('Remove anyway');
  await shows('No plugins yet');
  const textsOf = (pattern: string) => globSync(join(userData, pattern)).map((file) => readFileSync(file, 'utf8'));
  expect(readFileSync(exported, 'utf8')).toContain('sample.vault:');
  expect(textsOf('**/secrets.json').join()).not.toContain('sample.vault');
  expect(textsOf('plugin-tombstones/**/today.txt')).toEqual(['High water!']);
  // The package's cached copy is being deleted meanwhile: a listed file may be gone when it is read.
  const stored = await vi.waitFor(() => textsOf('**/*.{json,jsonl,log}').join(), 20_000);
  expect(stored + application.output).not.toContain('spring-tide');
}, 240_000);
