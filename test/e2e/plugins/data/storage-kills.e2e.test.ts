import { existsSync, globSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { put } from '#core/main/plugin-host/packages/removal/testing.ts';
import { startApplication } from '../../../driver/application.ts';
import { makeFolder } from '../../../driver/fixture.ts';
import { openVault } from '../../../driver/plugins.ts';
import { startOnce } from '../../../driver/start-once.ts';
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

/** The plugin with the panel in which a note, a setting and a secret are saved together. */
const running = startOnce(async () => {
  const tools = makeFolder();
  const order = join(tools, 'order');
  const application = await startApplication({
    folder: makeFolder(),
    builtinPackages: [(await bundleSamplePlugin('vault', makeFolder())).folder],
    environment: { NODE_OPTIONS: `--require ${put(join(tools, 'killer.cjs'), killerScript(order))}` },
  });
  return Object.assign(application, { order });
});

test.for([
  ['its journal', 'plugin-storage-journal/', 'absent'],
  ['its note', 'today\\.txt$', 'whole'],
  ['its setting', 'workspaces/[^/]*/settings\\.json$', 'whole'],
  ['its secret', 'secrets\\.json$', 'whole'],
] as const)(
  'killed before it renames %s, a commit is whole or absent',
  { timeout: 480_000 },
  async ([name, at, outcome]) => {
    const application = await running();
    const secrets = (): string =>
      globSync(join(application.userData, '**/secrets.json'))
        .map((file) => readFileSync(file, 'utf8'))
        .join();
    const panel = await openVault(application, 'Found: ');
    const found = (await panel.getByRole('status').textContent())!;
    const [sealed, saves] = [secrets(), Number(/(\d+) saves/.exec(found)![1])];
    const note = `Killed before ${name}`;
    await panel.getByLabel('Note').fill(note);
    await panel.getByLabel('Token').fill(`spring tide ${saves}`);
    writeFileSync(application.order, at);
    panel.getByRole('button', { name: 'Save', exact: true }).click().catch(String);
    await application.ended();
    expect(existsSync(application.order)).toBe(false);
    await application.kill();
    await application.start();
    await openVault(application, outcome === 'whole' ? `Found: ${note}, ${saves + 1} saves, a token` : found);
    expect(secrets() === sealed).toBe(outcome === 'absent');
  },
);
