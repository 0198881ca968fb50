import { appendFileSync, globSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import type { PluginPackageEntry } from '#contracts/plugin-api/packages/list-entry.ts';
import { PLUGIN_PACKAGE_CACHE_DIRECTORY } from '#core/main/plugin-host/packages/admission/cache/storage/layout.ts';
import { removePrivateTree } from '#core/main/plugin-host/packages/admission/cache/storage/private-tree.ts';
import { versionOf } from '#core/main/plugin-host/packages/installation/testing.ts';
import { type Application, startApplication } from '../../../driver/application.ts';
import { openPlugins } from '../../../driver/plugins.ts';
import { SAMPLE_PACKAGE_FOLDER } from '../../../plugins/sample-package.ts';

async function listed(application: Application): Promise<string[]> {
  const entries = await application.page.evaluate<PluginPackageEntry[]>('vorn.pluginsList()');
  return entries.map(({ id, attestation, error }) => `${id}: ${error ?? attestation}`);
}

test('shipped and installed packages are admitted, published once, and blocked when they are changed', async () => {
  await using application = await startApplication({
    builtinPackages: [versionOf('one', '1.0.0'), versionOf('two', '1.0.0')],
    installedPackages: [SAMPLE_PACKAGE_FOLDER],
  });
  const card = (id: string) => application.page.locator(`.plugin-card[data-plugin=${id}]`);
  const published = () =>
    Object.fromEntries(
      globSync(join(application.userData, PLUGIN_PACKAGE_CACHE_DIRECTORY, '*/main.js')).map((file) => [
        dirname(file),
        statSync(file).ctimeMs,
      ]),
    );
  expect(await listed(application)).toEqual(['one: verified', 'two: verified', 'sample.notes: unattested']);
  await openPlugins(application);
  for (const id of ['one', 'two']) await card(id).getByText('Running').waitFor();
  const first = published();
  expect(Object.keys(first)).toHaveLength(3);
  await application.kill();

  // Its published copy would hide the change.
  const entry = join(application.dist, 'builtin-plugins/two/main.js');
  const changed = Object.keys(first).find((folder) =>
    readFileSync(join(folder, 'plugin.json'), 'utf8').includes('"two"'),
  )!;
  writeFileSync(entry, readFileSync(entry, 'utf8').replace('// 1.0.0', '// 1.0.1'));
  removePrivateTree(changed);
  await application.start();
  await openPlugins(application);
  await card('two').getByText('files are damaged').waitFor();
  await card('one').getByText('Running').waitFor();
  await application.takePicture('plugin-changed');
  expect({ ...published(), [changed]: first[changed] }).toEqual(first);
  await application.kill();

  rmSync(join(application.dist, 'builtin-plugins/package-inventory.signature.json'));
  appendFileSync(join(application.userData, 'plugins/sample.notes/main.js'), ' ');
  await application.start();
  expect(await listed(application)).toEqual([
    expect.stringMatching(/^one: The signature/),
    expect.stringMatching(/^two: The signature/),
    expect.stringMatching(/^sample.notes: .*not those that were installed/),
  ]);
}, 240_000);
