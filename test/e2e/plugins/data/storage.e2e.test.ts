/*
 * Takes the sample vault plugin through saving, a crash and a second project, reading the outcome
 * from the status text of its panel. vaultOf wraps that panel in press and says, and it is called
 * again after a restart or for another application, because the old panel belongs to a page that
 * is gone. The steps build on each other: the first save gives the count of 1 that the handwritten
 * journal raises to 2, and the second application reuses the same home, so only the project folder
 * separates its data from the first.
 */
import { globSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { stateKey } from '#core/main/workspace/store/state-directory.ts';
import { type Application, startApplication } from '../../../driver/application.ts';
import { makeProject } from '../../../driver/fixture.ts';
import { openVault } from '../../../driver/plugins.ts';
import { bundleSamplePlugin } from '../../../plugins/bundle.ts';

/**
 * In a replacement string of String.replace, `$&` stands for the matched text, so a token passed
 * through such a call would come out changed.
 */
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

test('a plugin saves a note, a setting and a typed secret together and finds them after a crash; another project has none, and imports a token once the person agrees', async () => {
  const [folder, home] = [makeProject(), makeProject()];
  const builtinPackages = [(await bundleSamplePlugin('vault', makeProject())).folder];
  await using application = await startApplication({ folder, home, builtinPackages });
  let vault = await vaultOf(application);
  await vault.says('Found: no note, 0 saves, no token');
  await vault.panel.getByLabel('Note').fill('High water');
  await vault.press('Save');
  // The note was filled in but the token was not. The refusal leaves both the note and the count
  // as they were, so nothing is saved by halves.
  await vault.says('secret_empty: no note, 0 saves, no token');

  await vault.panel.getByLabel('Token').fill(TOKEN);
  await vault.press('Save');
  await vault.says('Save done: High water, 1 saves, a token');
  expect(await vault.panel.getByLabel('Token').inputValue()).toBe('');

  // A commit that fails after its commit point is owed: the next start publishes the rest of it.
  await application.kill();
  const journals = join(application.userData, 'plugin-storage-journal');
  const ops = [{ path: 'notes/tomorrow.txt', text: 'Low water' }];
  const settings = [{ key: 'saves', scope: 'project', value: 2 }];
  mkdirSync(journals, { recursive: true });
  const journal = join(journals, `sample.vault@${stateKey(folder)}.json`);
  // The journal is written while the application is down, under the state key of the folder, so
  // that the next start finds it. It holds a new note file and a count of 2, but no secret.
  writeFileSync(journal, JSON.stringify({ schemaVersion: 1, pluginId: 'sample.vault', folder, ops, settings }));
  await application.start();
  vault = await vaultOf(application);
  // Save succeeded only once, so the 2 comes from the journal. The first note and the token stay,
  // as the journal does not mention them.
  await vault.says('Found: High water, 2 saves, a token');
  const [tomorrow] = globSync(join(application.userData, 'plugin-data/**/notes/tomorrow.txt'));
  expect(readFileSync(tomorrow!, 'utf8')).toBe('Low water');

  await application.kill();
  // A file that vanishes between the glob and the stat gives undefined and is dropped, as are
  // directories, which readFileSync could not read.
  const files = globSync(join(application.userData, '**')).filter((file) =>
    statSync(file, { throwIfNoEntry: false })?.isFile(),
  );
  // Without an encoding, readFileSync returns a Buffer, so the search for the token also works in
  // binary files.
  expect(files.filter((file) => readFileSync(file).includes(TOKEN))).toEqual([]);

  const other = makeProject({ 'token.txt': `${TOKEN}\n` });
  await using elsewhere = await startApplication({ folder: other, home, builtinPackages });
  vault = await vaultOf(elsewhere);
  await vault.says('Found: no note, 0 saves, no token');
  await vault.press('Import');
  await elsewhere.answer('Cancel');
  await vault.says('secret_import_declined: no note, 0 saves, no token');
  await vault.press('Import');
  await elsewhere.answer('Import');
  await vault.says('Import done: no note, 0 saves, a token');

  const secrets = join(elsewhere.userData, 'workspaces', stateKey(other), 'secrets.json');
  // The status text cannot show which token is stored, so the whole file is compared before and
  // after the second import.
  const before = readFileSync(secrets, 'utf8');
  writeFileSync(join(other, 'token.txt'), 'another\n');
  await vault.press('Import as a draft');
  await elsewhere.answer('Import');
  await vault.says('Import as a draft done');
  expect(readFileSync(secrets, 'utf8')).not.toBe(before);
}, 300_000);
