import { existsSync, globSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { PluginPackageEntry } from '#contracts/plugin-api/packages/list-entry.ts';
import { filesOf, READY_ENTRY, versionOf } from '#core/main/plugin-host/packages/installation/testing.ts';
import { jsonOf, put } from '#core/main/plugin-host/packages/removal/testing.ts';
import { type Application, startApplication } from '../../../driver/application.ts';
import { makeFolder } from '../../../driver/fixture.ts';

/** Kills the host once, just after the first rename ("from > to") or removal ("from > ") that the pattern in `order` finds. */
function killerScript(order: string): string {
  return `
    const fs = require('node:fs');
    const order = ${JSON.stringify(order)};
    function renamed(from, to) {
      if (!fs.existsSync(order) || !new RegExp(fs.readFileSync(order, 'utf8')).test(from + ' > ' + to)) return;
      fs.unlinkSync(order);
      process.kill(process.pid, 'SIGKILL');
    }
    const [now, later, remove] = [fs.renameSync, fs.promises.rename, fs.rmSync];
    fs.rmSync = (path, options) => (remove(path, options), renamed(path, ''));
    fs.renameSync = (from, to) => (now(from, to), renamed(from, to));
    fs.promises.rename = (from, to) => later(from, to).then(() => renamed(from, to));
    require('node:module').syncBuiltinESMExports();`;
}

async function listed(application: Application): Promise<string[]> {
  const entries = await application.page.evaluate<PluginPackageEntry[]>('vorn.pluginsList()');
  return entries.map(({ id, manifest, error }) => `${id} ${error ?? manifest?.version}`);
}

/** "notes" has a note and a secret. It is killed in `change`, and started again. */
async function afterKill(at: string, change: (application: Application) => Promise<void>) {
  const tools = makeFolder();
  const order = join(tools, 'order');
  const application = await startApplication({
    installedPackages: [versionOf('notes', '1.0.0')],
    environment: { NODE_OPTIONS: `--require ${put(join(tools, 'killer.cjs'), killerScript(order))}` },
  });
  try {
    const data = join(application.userData, 'plugin-data', '@no-folder', 'notes');
    const secrets = put(join(application.userData, 'workspaces/no-folder/secrets.json'), { 'notes:a': 'c2VhbGVk' });
    put(join(data, 'note.txt'), 'milk');
    await application.page.evaluate(`vorn.pluginsSetEnabled('notes', true)`);
    await listed(application);
    writeFileSync(order, at);
    await change(application);
    await application.ended();
    expect(existsSync(order)).toBe(false);
    await application.kill();
    await application.start();
    return Object.assign(application, { data, secrets });
  } catch (error) {
    await application[Symbol.asyncDispose]();
    throw error;
  } finally {
    rmSync(order, { force: true });
  }
}

const MIGRATE = `export async function migrate({ storage, secrets }) {
  await storage.write('note.txt', (await storage.read('note.txt')) + '!');
  await secrets.rebind('a', 'b');
}`;

test.each([
  ['the old package is put aside', String.raw`/plugins/notes > `],
  ['the new package is in place', String.raw` > .*/plugins/notes$`],
  ['the old data is put aside', String.raw`/@no-folder/notes > `],
  ['the new data is in place', String.raw` > .*/@no-folder/notes$`],
  ['the secret is rebound', String.raw`/secrets\.json$`],
])(
  'killed in an update when %s, a plugin is wholly old or wholly new',
  async (_step, at) => {
    const migrations = [{ domain: 'storage', direction: 'forward', from: 1, to: 2 }];
    const dataSchema = { versions: { storage: 2 }, migrations };
    const next = versionOf('notes', '2.0.0', { dataSchema }, `${READY_ENTRY}\n${MIGRATE}`);
    await using application = await afterKill(at, async (doomed) => {
      doomed.page.evaluate('vorn.pluginsInstallFolder()').catch(String);
      await doomed.choose(next);
      await doomed.answer('Update');
    });
    const state = async () => [await listed(application), filesOf(application.data), jsonOf(application.secrets)];
    await expect.poll(state, { timeout: 60_000 }).toBeOneOf([
      [['notes 1.0.0'], { 'note.txt': 'milk' }, { 'notes:a': 'c2VhbGVk' }],
      [['notes 2.0.0'], { 'note.txt': 'milk!' }, { 'notes:b': 'c2VhbGVk' }],
    ]);
  },
  240_000,
);

test.each([
  ['its secret is taken out', String.raw`/no-folder/secrets\.json$`],
  ['its data is moved', String.raw`/@no-folder/notes > `],
  ['its package is deleted', String.raw`/plugins/notes > `],
])(
  'killed in a removal when %s, a plugin goes, and what was to be kept is kept',
  async (_step, at) => {
    const exported = join(makeFolder(), 'secrets.json');
    await using application = await afterKill(at, async (doomed) => {
      doomed.page.evaluate(`vorn.pluginsUninstall('notes', 'export', 'retain')`).catch(String);
      await doomed.choose(exported);
    });
    const { userData } = application;
    expect(await listed(application)).toEqual([]);
    expect(readdirSync(join(userData, 'plugins'))).toEqual([]);
    expect(readFileSync(exported, 'utf8')).toContain('c2VhbGVk');
    expect(jsonOf(application.secrets)).toEqual({});
    expect(existsSync(application.data)).toBe(false);
    const kept = globSync(join(userData, 'plugin-tombstones/**/note.txt'));
    expect(kept.map((file) => readFileSync(file, 'utf8'))).toEqual(['milk']);
  },
  240_000,
);
