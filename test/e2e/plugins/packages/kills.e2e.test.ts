import { existsSync, globSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { filesOf, READY_ENTRY, versionOf } from '#core/main/plugin-host/packages/installation/testing.ts';
import { jsonOf, put } from '#core/main/plugin-host/packages/removal/testing.ts';
import { type Application, startApplication } from '../../../driver/application.ts';
import { makeFolder } from '../../../driver/fixture.ts';
import { pluginVersions, switchPlugin } from '../../../driver/plugins.ts';
import { startOnce } from '../../../driver/start-once.ts';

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

/** One for the updates, and one for each removal. */
const IDS = ['notes', 'clock', 'list', 'map'];

/** Each plugin has a note and a secret. */
const running = startOnce(async () => {
  const order = join(makeFolder(), 'order');
  const killer = put(join(makeFolder(), 'killer.cjs'), killerScript(order));
  const application = await startApplication({
    installedPackages: IDS.map((id) => versionOf(id, '1.0.0')),
    environment: { NODE_OPTIONS: `--require ${killer}` },
  });
  const secrets = join(application.userData, 'workspaces/no-folder/secrets.json');
  const dataOf = (id: string): string => join(application.userData, 'plugin-data/@no-folder', id);
  put(secrets, Object.fromEntries(IDS.map((id) => [`${id}:a`, btoa(id)])));
  for (const id of IDS) {
    put(join(dataOf(id), 'note.txt'), `milk for ${id}`);
    await switchPlugin(application, id, true);
  }
  await pluginVersions(application);
  return Object.assign(application, { order, dataOf, secrets });
});

/** The host is killed in `change`, and started again. */
async function killIn(change: (application: Application) => Promise<void>, at: string): Promise<void> {
  const application = await running();
  writeFileSync(application.order, at);
  await change(application);
  await application.ended();
  expect(existsSync(application.order)).toBe(false);
  await application.kill();
  await application.start();
}

test.each([
  ['clock', 'its secret is taken out', String.raw`/no-folder/secrets\.json$`],
  ['list', 'its data is moved', String.raw`/@no-folder/list > `],
  ['map', 'its package is deleted', String.raw`/plugins/map > `],
])(
  'killed in a removal, "%s" goes when %s, and what was to be kept is kept',
  async (id, _step, at) => {
    const exported = join(makeFolder(), 'secrets.json');
    const application = await running();
    const { userData, secrets, dataOf } = application;
    const others = (await pluginVersions(application)).filter((one) => !one.startsWith(`${id} `));
    const otherSecrets = Object.entries(jsonOf(secrets)).filter(([key]) => !key.startsWith(`${id}:`));
    await killIn(async ({ page }) => {
      page.evaluate(`vorn.pluginsUninstall('${id}', 'export', 'retain')`).catch(String);
      await application.choose(exported);
    }, at);
    expect(await pluginVersions(application)).toEqual(others);
    expect(readdirSync(join(userData, 'plugins'))).toEqual(others.map((one) => one.split(' ')[0]));
    expect(readFileSync(exported, 'utf8')).toContain(btoa(id));
    expect(Object.entries(jsonOf(secrets))).toEqual(otherSecrets);
    expect(existsSync(dataOf(id))).toBe(false);
    const kept = globSync(join(userData, 'plugin-tombstones/**/note.txt')).map((file) => readFileSync(file, 'utf8'));
    expect(kept.filter((text) => text.endsWith(id))).toEqual([`milk for ${id}`]);
  },
  240_000,
);

const MIGRATE = `export async function migrate({ storage, secrets }) {
  await storage.write('note.txt', (await storage.read('note.txt')) + '!');
  await secrets.rebind('FROM', 'TO');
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
    const application = await running();
    const state = async () => ({
      version: (await pluginVersions(application)).find((one) => one.startsWith('notes ')),
      files: filesOf(application.dataOf('notes')),
      secrets: Object.entries(jsonOf(application.secrets)).filter(([key]) => key.startsWith('notes:')),
    });
    const old = await state();
    const from = Number.parseInt(old.version!.slice('notes '.length));
    const to = from + 1;
    const [oldKey, newKey] = [old.secrets[0]![0].slice('notes:'.length), `key-${to}`];
    const migrations = [{ domain: 'storage', direction: 'forward', from, to }];
    const migrate = MIGRATE.replace('FROM', oldKey).replace('TO', newKey);
    const dataSchema = { versions: { storage: to }, migrations };
    const next = versionOf('notes', `${to}.0.0`, { dataSchema }, `${READY_ENTRY}\n${migrate}`);
    await killIn(async ({ page }) => {
      page.evaluate('vorn.pluginsInstallFolder()').catch(String);
      await application.choose(next);
      await application.answer('Update');
    }, at);
    const updated = {
      version: `notes ${to}.0.0`,
      files: { 'note.txt': `${old.files['note.txt']}!` },
      secrets: [[`notes:${newKey}`, btoa('notes')]],
    };
    await expect.poll(state, { timeout: 60_000 }).toBeOneOf([old, updated]);
  },
  240_000,
);
