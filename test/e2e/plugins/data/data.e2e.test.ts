import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import type { PluginPackageEntry } from '#contracts/plugin-api/packages/list-entry.ts';
import { filesOf, READY_ENTRY, versionOf } from '#core/main/plugin-host/packages/installation/testing.ts';
import { jsonOf, put } from '#core/main/plugin-host/packages/removal/testing.ts';
import { type Application, startApplication } from '../../../driver/application.ts';
import { makeFolder } from '../../../driver/fixture.ts';
import { switchPlugin } from '../../../driver/plugins.ts';

function migrating(version: number, body: string): string {
  const migrations = [{ domain: 'storage', direction: 'forward', from: version - 1, to: version }];
  const main = `${READY_ENTRY}\nexport async function migrate(context) { ${body} }`;
  return versionOf('notes', `${version}.0.0`, { dataSchema: { versions: { storage: version }, migrations } }, main);
}

/** Answers the version that was installed, or the failure. */
async function update(application: Application, folder: string, isWarned = true): Promise<string> {
  const outcome = application.page
    .evaluate<string>('vorn.pluginsInstallFolder().then((entry) => entry.manifest.version)')
    .catch(String);
  await application.choose(folder);
  if (isWarned) await application.answer('Update');
  return await outcome;
}

async function listed(application: Application): Promise<string[]> {
  const entries = await application.page.evaluate<PluginPackageEntry[]>('vorn.pluginsList()');
  return entries.map(({ id, manifest, error }) => `${id} ${error ?? manifest?.version}`);
}

test('data older than its package is migrated first; an update carries a note, a setting and a secret over, and a removal exports the secret and keeps the note', async () => {
  const newer = migrating(2, `await context.storage.write('note.txt', await context.storage.read('note.txt') + '!');`);
  await using application = await startApplication({ installedPackages: [newer] });
  const { page, userData } = application;
  const data = join(userData, 'plugin-data', '@no-folder', 'notes');
  const project = join(userData, 'workspaces', 'no-folder');
  const secrets = put(join(project, 'secrets.json'), { 'notes:token': 'c2VhbGVk' });
  const note = put(join(data, 'note.txt'), 'milk');
  // Of an older version: the plugin is held until they are migrated.
  await switchPlugin(application, 'notes', true);
  await expect.poll(() => listed(application), { timeout: 60_000 }).toEqual(['notes 2.0.0']);
  expect(readFileSync(note, 'utf8')).toBe('milk!');
  const before = filesOf(dirname(data));

  const failing = migrating(3, `await context.storage.remove('note.txt'); throw new Error('no');`);
  expect(await update(application, failing)).toContain('migration_failed');
  expect(await listed(application)).toEqual(['notes 2.0.0']);
  expect(filesOf(dirname(data))).toEqual(before);

  await using server = createServer((_request, response) => response.end()).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const next = migrating(
    3,
    `const note = await context.storage.read('note.txt');
    const network = await fetch('http://127.0.0.1:${(server.address() as AddressInfo).port}/', { mode: 'no-cors' }).then(() => 'reached', () => 'none');
    await context.storage.write('notes/all.json', JSON.stringify([note, context.from.storage, network]));
    await context.storage.remove('note.txt');
    await context.secrets.rebind('token', 'account:token');
    return { settings: { ...context.settings, layout: 'list' } };`,
  );
  expect(await update(application, next)).toBe('3.0.0');
  expect(await listed(application)).toEqual(['notes 3.0.0']);
  const migrated = { [join('notes', 'all.json')]: '["milk!",2,"none"]' };
  expect(filesOf(data)).toEqual(migrated);
  expect(jsonOf(secrets)).toEqual({ 'notes:account:token': 'c2VhbGVk' });
  expect(jsonOf(join(project, 'settings.json'))).toMatchObject({ plugins: { notes: { config: { layout: 'list' } } } });
  expect(await update(application, newer, false)).toContain('storage_schema_newer');

  const exported = join(makeFolder(), 'secrets.json');
  const removal = page.evaluate(`vorn.pluginsUninstall('notes', 'export', 'retain')`);
  await application.choose(exported);
  expect(await removal).toBe(true);
  expect(await listed(application)).toEqual([]);
  expect(statSync(exported).mode & 0o777).toBe(0o600);
  expect(readFileSync(exported, 'utf8')).toContain('notes:account:token');
  expect(jsonOf(secrets)).toEqual({});
  expect(readdirSync(dirname(data))).toEqual([]);
  expect(Object.values(filesOf(join(userData, 'plugin-tombstones')))).toEqual(Object.values(migrated));
  expect(existsSync(join(userData, 'plugins', 'notes'))).toBe(false);
}, 180_000);
