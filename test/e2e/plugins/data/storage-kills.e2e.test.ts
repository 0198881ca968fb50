import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { put } from '#core/main/plugin-host/packages/removal/testing.ts';
import { startApplication } from '../../../driver/application.ts';
import { makeFolder, makeProject } from '../../../driver/fixture.ts';
import { openVault } from '../../../driver/plugins.ts';
import { bundleSamplePlugin } from '../../../plugins/bundle.ts';

/** Kills the host once, just before the first rename to a path that the pattern in `order` finds. */
function killerScript(order: string): string {
  return `
    const fs = require('node:fs');
    const order = ${JSON.stringify(order)};
    function renaming(to) {
      if (!fs.existsSync(order) || !new RegExp(fs.readFileSync(order, 'utf8')).test(to)) return;
      fs.unlinkSync(order);
      process.kill(process.pid, 'SIGKILL');
    }
    const [now, later] = [fs.renameSync, fs.promises.rename];
    fs.renameSync = (from, to) => (renaming(to), now(from, to));
    fs.promises.rename = (from, to) => (renaming(to), later(from, to));
    require('node:module').syncBuiltinESMExports();`;
}

const [NONE, ALL] = ['no note, 0 saves, no token', 'High water, 1 saves, a token'];

test.for([
  ['its journal', 'plugin-storage-journal/', NONE],
  ['its note', 'today\\.txt$', ALL],
  ['its setting', '(settings|config)[^/]*\\.json$', ALL],
  ['its secret', 'secrets\\.json$', ALL],
] as const)('killed before it renames %s, a commit is whole or absent', { timeout: 240_000 }, async ([, at, found]) => {
  const tools = makeFolder();
  const order = join(tools, 'order');
  await using application = await startApplication({
    folder: makeProject(),
    builtinPackages: [(await bundleSamplePlugin('vault', makeProject())).folder],
    environment: { NODE_OPTIONS: `--require ${put(join(tools, 'killer.cjs'), killerScript(order))}` },
  });
  const panel = await openVault(application, `Found: ${NONE}`);
  await panel.getByLabel('Note').fill('High water');
  await panel.getByLabel('Token').fill('spring-tide');
  writeFileSync(order, at);
  panel.getByRole('button', { name: 'Save', exact: true }).click().catch(String);
  await application.ended();
  expect(existsSync(order)).toBe(false);
  await application.kill();
  await application.start();
  await openVault(application, `Found: ${found}`);
});
