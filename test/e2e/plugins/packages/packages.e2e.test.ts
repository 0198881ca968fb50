import { appendFileSync, globSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { PluginPackageEntry } from '#contracts/plugin-api/packages/list-entry.ts';
import { writePackage } from '#core/main/plugin-host/packages/admission/testing.ts';
import { type Application, startApplication } from '../../../driver/application.ts';
import { SAMPLE_PACKAGE_FOLDER } from '../../../plugins/sample-package.ts';

async function listed(application: Application): Promise<string[]> {
  const entries = await application.page.evaluate<PluginPackageEntry[]>('vorn.pluginsList()');
  return entries.map(({ id, attestation, error }) => `${id}: ${error ?? attestation}`);
}

async function restart(application: Application): Promise<void> {
  await application.kill();
  await application.start();
}

test('shipped and installed packages are admitted, published once, and blocked when they are changed', async () => {
  await using application = await startApplication({
    builtinPackages: [writePackage('one'), writePackage('two')],
    installedPackages: [SAMPLE_PACKAGE_FOLDER],
  });
  const published = (): number[] =>
    globSync(join(application.userData, 'plugin-package-cache/*/main.js')).map((file) => statSync(file).ctimeMs);
  const admitted = ['one: verified', 'two: verified', 'sample.notes: unattested'];
  expect(await listed(application)).toEqual(admitted);
  const first = published();
  expect(first).toHaveLength(3);

  await restart(application);
  expect(await listed(application)).toEqual(admitted);
  expect(published()).toEqual(first);

  rmSync(join(application.dist, 'builtin-plugins/package-inventory.signature.json'));
  appendFileSync(join(application.userData, 'plugins/sample.notes/main.js'), ' ');
  await restart(application);
  expect(await listed(application)).toEqual([
    expect.stringMatching(/^one: The signature/),
    expect.stringMatching(/^two: The signature/),
    expect.stringMatching(/^sample.notes: .*not those that were installed/),
  ]);
});
