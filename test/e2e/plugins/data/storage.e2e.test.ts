import { globSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { stateKey } from '#core/main/workspace/store/state-directory.ts';
import { type Application, startApplication } from '../../../driver/application.ts';
import { makeProject } from '../../../driver/fixture.ts';
import { openVault } from '../../../driver/plugins.ts';
import { bundleSamplePlugin } from '../../../plugins/bundle.ts';

const TOKEN = 'spring-$&-tide-4711';

async function vaultOf(application: Application) {
  const panel = await openVault(application);
  return {
    panel,
    press: (name: string) => panel.getByRole('button', { name, exact: true }).click(),
    says: (text: string) =>
      expect.poll(() => panel.getByRole('status').textContent(), { timeout: 30_000 }).toContain(text),
  };
}

test('a plugin saves a note, a setting and a typed secret together, finds them after a crash, and not in another project', async () => {
  const [folder, home] = [makeProject(), makeProject()];
  const builtinPackages = [(await bundleSamplePlugin('vault', makeProject())).folder];
  await using application = await startApplication({ folder, home, builtinPackages });
  let vault = await vaultOf(application);
  await vault.says('Found: no note, 0 saves, no token');
  await vault.panel.getByLabel('Note').fill('High water');
  await vault.press('Save');
  await vault.says('secret_empty: no note, 0 saves, no token');

  await vault.panel.getByLabel('Token').fill(TOKEN);
  await vault.press('Save');
  await vault.says('Save done: High water, 1 saves, a token');
  expect(await vault.panel.getByLabel('Token').inputValue()).toBe('');

  await application.kill();
  await application.start();
  vault = await vaultOf(application);
  await vault.says('Found: High water, 1 saves, a token');

  // A commit that fails after its commit point is owed: the next start publishes the rest of it.
  const journals = join(application.userData, 'plugin-storage-journal');
  const ops = [{ path: 'notes/today.txt', text: 'Low water' }];
  const settings = [{ key: 'saves', scope: 'project', value: 2 }];
  await application.kill();
  mkdirSync(journals, { recursive: true });
  const journal = join(journals, `sample.vault@${stateKey(folder)}.json`);
  writeFileSync(journal, JSON.stringify({ schemaVersion: 1, pluginId: 'sample.vault', folder, ops, settings }));
  await application.start();
  vault = await vaultOf(application);
  await vault.says('Found: Low water, 2 saves, a token');

  await application.kill();
  const files = globSync(join(application.userData, '**')).filter((file) =>
    statSync(file, { throwIfNoEntry: false })?.isFile(),
  );
  expect(files.filter((file) => readFileSync(file).includes(TOKEN))).toEqual([]);
  await using other = await startApplication({ folder: makeProject(), home, builtinPackages });
  await (await vaultOf(other)).says('Found: no note, 0 saves, no token');
});

test('a token is imported from a file only after the person has agreed', async () => {
  const folder = makeProject();
  writeFileSync(join(folder, 'token.txt'), `${TOKEN}\n`);
  const builtinPackages = [(await bundleSamplePlugin('vault', makeProject())).folder];
  await using application = await startApplication({ folder, builtinPackages });
  const vault = await vaultOf(application);
  await vault.says('Found');

  await vault.press('Import');
  await application.answer('Cancel');
  await vault.says('secret_import_declined: no note, 0 saves, no token');
  await vault.press('Import');
  await application.answer('Import');
  await vault.says('Import done: no note, 0 saves, a token');

  const secrets = join(application.userData, 'workspaces', stateKey(folder), 'secrets.json');
  const before = readFileSync(secrets, 'utf8');
  writeFileSync(join(folder, 'token.txt'), 'another\n');
  await vault.press('Import as a draft');
  await application.answer('Import');
  await vault.says('Import as a draft done');
  expect(readFileSync(secrets, 'utf8')).not.toBe(before);
});
