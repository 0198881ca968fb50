/*
 * Plays the part of a plugin author's development tool and checks how an application instance
 * follows it. The tool and the instance talk through two files in one private folder: the tool
 * replaces a session descriptor that names the latest build, and the instance answers with a
 * receipt. A build has to be written before the instance starts, because the descriptor is not on
 * the disk until then. The tests go through reloads and a refused build, a quit from outside, and
 * the death of the owning process.
 */
import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import {
  cpSync,
  existsSync,
  globSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  renameSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { pluginArtifactInventoryDigest } from '#core/main/plugin-host/development/artifacts.ts';
import { pluginPackageInventoryFromDirectory } from '#core/main/plugin-host/packages/admission/cache/content/directory-inventory.ts';
import { removePrivateTree } from '#core/main/plugin-host/packages/admission/cache/storage/private-tree.ts';
import { startDisplay } from '#shell/testing/display.ts';
import { startApplication } from '../../../driver/application.ts';
import { Editing } from '../../../driver/editing.ts';
import { makeProject } from '../../../driver/fixture.ts';
import { openPlugins } from '../../../driver/plugins.ts';
import { endProcesses, processesWith } from '../../../driver/processes.ts';
import { bundleSamplePlugin } from '../../../plugins/bundle.ts';

/** This process is the author's tool. */
function developmentSession(inspect: boolean) {
  // The temporary folder may itself be reached through a symbolic link. Resolving it first keeps
  // that link out of the paths in the descriptor and the switches.
  const directory = mkdtempSync(join(realpathSync(tmpdir()), 'vorn-plugin-dev-'));
  // Registers with the running test, so this function has to be called from inside one.
  onTestFinished(() => removePrivateTree(directory));
  const [file, userData] = [join(directory, 'session.json'), join(directory, 'profile')];
  mkdirSync(userData, { mode: 0o700 });
  // Where the driver looks for the instance.
  mkdirSync(join(directory, '.config'));
  symlinkSync(userData, join(directory, '.config/Vorn'));
  let descriptor: object = {
    schemaVersion: 1,
    sessionId: randomUUID(),
    ownerPid: process.pid,
    pluginId: 'sample.commands',
    root: directory,
    userData,
    inspect,
    status: 'ready',
  };
  // Changes add up in memory, so a later write of just a status keeps the last revision, folder
  // and digest. Writing beside the file and renaming it means that a reader finds either the old
  // descriptor or the new one, never half of it.
  function write(changes: object): void {
    descriptor = { ...descriptor, ...changes };
    writeFileSync(`${file}.new`, JSON.stringify(descriptor), { mode: 0o600 });
    renameSync(`${file}.new`, file);
  }
  // The revision shows in the version, so revision 2 is displayed as 1.0.2. The changes are spread
  // last and can override what was computed, which is how a wrong digest gets in.
  async function build(revision: number, changes: object = {}): Promise<void> {
    const builtOutput = join(directory, `revision-${revision}`);
    const sample = await bundleSamplePlugin('commands', makeProject(), { version: `1.0.${revision}` });
    cpSync(sample.folder, builtOutput, { recursive: true });
    // The inventory is taken from the copy that the descriptor names, so it has to follow the
    // copying.
    const rows = Array.from(pluginPackageInventoryFromDirectory(builtOutput).artifacts, ([path, sha256]) => ({
      path,
      sha256,
    }));
    write({ revision, builtOutput, digest: pluginArtifactInventoryDigest(rows), ...changes });
  }
  const receipt = join(directory, 'receipt.json');
  // The session switch must stay first: the OWNER script takes the descriptor's path from its
  // first switch.
  return {
    write,
    build,
    options: {
      home: directory,
      parameters: [`--vorn-plugin-dev-session=${file}`, `--vorn-plugin-dev-user-data=${userData}`],
    },
    // The receipt is absent at first and is replaced later, so it is read until it matches. The
    // comparison covers the whole object: an unexpected message fails it too.
    answered: (expected: object) =>
      expect
        .poll(() => existsSync(receipt) && JSON.parse(readFileSync(receipt, 'utf8')), { timeout: 30_000 })
        .toEqual({ schemaVersion: 1, sessionId: expect.any(String), ...expected }),
  };
}

test('an author’s builds are linked, inspected, reloaded and refused, and the closed session ends the instance', async () => {
  const session = developmentSession(true);
  await session.build(1);
  await using application = await startApplication({ folder: makeProject(), ...session.options });
  const { page } = application;
  await session.answered({ revision: 1, status: 'applied' });
  const browser = await page.context().browser()!.newBrowserCDPSession();
  // Counts the open inspector windows by their address and gives their ids, which tell a kept
  // window from a new one.
  const tools = async () =>
    (await browser.send('Target.getTargets')).targetInfos
      .filter(({ url }) => url.startsWith('devtools:'))
      .map(({ targetId }) => targetId);

  await new Editing(application).run('Sample: Greet');
  await page.getByText('Hello from the sample').filter({ visible: true }).first().waitFor();
  await expect.poll(tools, { timeout: 30_000 }).toHaveLength(1);
  const [first] = await tools();
  await openPlugins(application);
  await page.getByText('1.0.1', { exact: true }).waitFor();
  // Looking at the plugin list must neither open a second inspector nor replace the first.
  expect(await tools()).toEqual([first]);

  await session.build(2);
  await session.answered({ revision: 2, status: 'applied' });
  await page.getByText('1.0.2', { exact: true }).waitFor();
  // After the reload there is again exactly one inspector, but with another id: the old one was
  // not left open beside it.
  await expect.poll(tools, { timeout: 30_000 }).toEqual([expect.not.stringContaining(first!)]);
  // The files of this build are whole. The digest given here replaces the one computed from them,
  // so the two disagree.
  await session.build(3, { digest: `sha256:${'0'.repeat(64)}` });
  await session.answered({ revision: 3, status: 'refused', message: 'plugin_dev_artifact_digest_refused' });

  session.write({ status: 'closed' });
  // The closing receipt names revision 2, the last one applied, and not the refused revision 3.
  await session.answered({ revision: 2, status: 'closed' });
  expect(await application.ended()).toBe(0);
}, 240_000);

test('an instance that the author quits leaves its closing receipt', async () => {
  const session = developmentSession(false);
  await session.build(1);
  await using application = await startApplication({ folder: makeProject(), ...session.options });
  await session.answered({ revision: 1, status: 'applied' });
  // Collects the plugin's switch from all settings files of the profile. A file without the plugin
  // adds nothing, so [true] means that exactly one file holds it, switched on.
  const switches = () =>
    globSync(join(application.userData, '**/settings.json')).flatMap(
      (file) => JSON.parse(readFileSync(file, 'utf8')).plugins?.['sample.commands']?.enabled ?? [],
    );
  expect(switches()).toEqual([true]);
  // The descriptor still says ready, so here the signal alone makes the instance close the session
  // and switch the plugin off again.
  application.host.kill('SIGTERM');
  await session.answered({ revision: 1, status: 'closed' });
  expect(switches()).toEqual([false]);
}, 240_000);

/** Names itself the owner, and starts the instance as its child. */
const OWNER = `
  const [main, ...switches] = process.argv.slice(1);
  const file = switches[0].split('=')[1];
  fs.writeFileSync(file, JSON.stringify({ ...JSON.parse(fs.readFileSync(file, 'utf8')), ownerPid: process.pid }));
  child_process.spawn(process.execPath, [main, ...switches], { stdio: 'ignore' });
`;

test('an instance whose owner is killed quits, although no plugin runs', async () => {
  const session = developmentSession(false);
  await session.build(1);
  const { home, parameters } = session.options;
  const display = await startDisplay();
  const main = join(import.meta.dirname, '../../../../dist/host/main.js');
  const env = { ...process.env, HOME: home, DISPLAY: display.name, VORN_E2E: '1' };
  // The double dash ends Node's own options, so the script finds the main file and the switches in
  // its arguments. It needs no imports, because code run with -e has fs and child_process at hand.
  const owner = spawn(process.execPath, ['-e', OWNER, '--', main, ...parameters], { env, stdio: 'ignore' });
  try {
    await session.answered({ revision: 1, status: 'applied' });
    // Shows that the search does find the instance's processes, without which the empty list below
    // would prove nothing.
    expect(processesWith(home).length).toBeGreaterThan(2);
    // SIGKILL can't be caught, so the owner has no chance to close the session or to stop its
    // child.
    owner.kill('SIGKILL');
    await session.answered({ revision: 1, status: 'closed' });
    // The receipt may be written before the last process has gone, hence the further wait.
    await expect.poll(() => processesWith(home), { timeout: 60_000 }).toEqual([]);
  } finally {
    // A failed expectation would leave the instance running, since it is no child of this process.
    // The display goes last, as the instance draws on it.
    endProcesses(processesWith(home));
    await display.end();
  }
}, 240_000);
