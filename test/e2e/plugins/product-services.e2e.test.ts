import { execFileSync, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { isProcessAlive } from '#core/main/platform/process/process-alive.ts';
import { standInRuntime } from '#product/main/managed-runtime/testing.ts';
import { NO_ANSWER, startFakeQuorvane } from '#product/main/quorvane/testing.ts';
import { startApplication } from '../../driver/application.ts';
import { makeFolder, makeProject } from '../../driver/fixture.ts';
import { bundleCompanion } from '../../plugins/companion/package.ts';
import { openCompanion } from '../../plugins/companion/panel.ts';
import { program } from '../../program.ts';

async function start(home: string, environment: Readonly<Record<string, string>> = {}) {
  return await startApplication({
    folder: makeProject(),
    home,
    builtinPackages: [await bundleCompanion(makeFolder())],
    parameters: [`--vorn-home=${home}`],
    environment,
  });
}

test('a shipped package reads from and writes to Quorvane, until the packages are others', async () => {
  const home = makeFolder();
  const quorvane = await startFakeQuorvane(home, ({ method }) => ({ body: { answered: method } }));
  await using application = await start(home);
  const { press, says } = await openCompanion(application);
  await press('Read');
  await says(/Read: .*"answered":"GET"/);
  await press('Write');
  await says(/Write: .*"answered":"POST"/);
  expect(quorvane.requests.map(({ url }) => url)).toEqual(['/v1/notes?text=tide', '/v1/notes']);

  const now = new Date();
  utimesSync(join(application.dist, 'builtin-plugins/package-inventory.json'), now, now);
  await expect
    .poll(() => application.page.locator('.panel-body').textContent(), { timeout: 30_000 })
    .not.toMatch('Read');
  await expect(application.page.evaluate('vorn.pluginsList()')).resolves.toEqual([]);
}, 300_000);

test('a call under way ends when the person withdraws the permission', async () => {
  const home = makeFolder();
  const quorvane = await startFakeQuorvane(home, () => NO_ANSWER);
  await using application = await start(home);
  const { press } = await openCompanion(application);
  await press('Read');
  await expect.poll(() => quorvane.state.waiting, { timeout: 60_000 }).toBe(1);
  await application.page.locator('[data-pinned=plugins]').click();
  const card = application.page.locator('.plugin-card[data-plugin="sample.companion"]');
  await card.getByText('Permissions', { exact: true }).click();
  await card.locator('[data-capability=host-service]').getByRole('button', { name: 'Revoke' }).click();
  // The call itself has 20 seconds.
  await expect.poll(() => quorvane.state.waiting, { timeout: 15_000 }).toBe(0);
  await card.locator('[data-capability=host-service]').getByText('Denied').waitFor();
}, 240_000);

test('a write with one key arrives once, over a crash and after the person has said what came of it', async () => {
  const home = makeFolder();
  const quorvane = await startFakeQuorvane(home, () => NO_ANSWER);
  await using application = await start(home);
  const first = await openCompanion(application);
  await first.press('Write once');
  await expect.poll(() => quorvane.requests.length, { timeout: 60_000 }).toBe(1);
  await first.press('Write once');
  await application.kill();
  await application.start();

  const { page } = application;
  await page.getByRole('button', { name: 'Settings' }).click();
  await page.locator('#settings-tab-session').click();
  const row = page.getByRole('group', { name: /memory: write/ });
  await row.getByRole('button', { name: 'It was made' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'It was made' }).click();
  await row.waitFor({ state: 'detached' });

  const again = await openCompanion(application);
  await again.press('Write once');
  await again.says(/Write once: .*outcome-unknown/);
  expect(quorvane.requests).toHaveLength(1);
}, 240_000);

/** A home folder with one key, and an agent without any. */
async function startSshAgent(passphrase: string) {
  const home = makeFolder();
  mkdirSync(join(home, '.ssh'));
  execFileSync(program('sshKeygen'), [
    '-q',
    '-t',
    'ed25519',
    '-C',
    'boat',
    '-N',
    passphrase,
    '-f',
    join(home, '.ssh/boat'),
  ]);
  const socket = join(home, 'agent');
  const agent = spawn('ssh-agent', ['-D', '-a', socket], { stdio: ['ignore', 'pipe', 'inherit'] });
  onTestFinished(() => void agent.kill());
  await once(agent.stdout, 'data');
  const env = { SSH_AUTH_SOCK: socket, PATH: process.env['PATH'] };
  return { home, socket, keys: () => spawnSync('ssh-add', ['-l'], { env, encoding: 'utf8' }).stdout };
}

test('a key goes to the running agent once the person agrees', async () => {
  const { home, socket, keys } = await startSshAgent('');
  await using application = await start(home, { SSH_AUTH_SOCK: socket });
  const { press, says } = await openCompanion(application);
  await press('Add keys');
  await application.page.getByRole('button', { name: 'Add key', exact: true }).click();
  await says('boat: ok');
  expect(keys()).toContain('boat');
}, 240_000);

test('a key with a passphrase is finished in a terminal, where the person types it', async () => {
  const { home, socket, keys } = await startSshAgent('low tide');
  await using application = await start(home, { SSH_AUTH_SOCK: socket });
  const { page } = application;
  const { press } = await openCompanion(application);
  await press('Add keys');
  await page.getByRole('button', { name: 'Add key', exact: true }).click();
  await page.getByRole('button', { name: 'Open terminal', exact: true }).click({ timeout: 60_000 });
  const shown = () => page.locator('.xterm-rows').allTextContents();
  await expect.poll(shown, { timeout: 60_000 }).toContainEqual(expect.stringMatching(/Enter passphrase for .*boat/));
  expect(keys()).not.toContain('boat');
  await application.takePicture('ssh-passphrase');
  await page.bringToFront();
  await page.keyboard.type('low tide');
  await page.keyboard.press('Enter');
  await expect.poll(keys, { timeout: 30_000 }).toContain('boat');
  await expect.poll(shown).toContainEqual(expect.stringMatching(/Identity added/));
}, 240_000);

test("an agent's session runs in a terminal, and nothing of it outlives a killed application", async () => {
  const home = makeFolder();
  const identity = standInRuntime(home);
  const file = join(home, 'runtime.json');
  writeFileSync(file, JSON.stringify(identity));
  await using application = await start(home, { VORN_E2E_MANAGED_RUNTIME_IDENTITY: file });
  const { press, says } = await openCompanion(application);
  await press('Start');
  await says(/Start: .*"running":true/);
  await press('Models');
  await says(/Models: .*local\/small/);
  await press('Config');
  await says(/Config: .*runtime_route_refused/);
  await press('Session');
  const shown = () => application.page.locator('.xterm-rows').allTextContents();
  await expect.poll(shown, { timeout: 30_000 }).toContainEqual(expect.stringMatching(/view of http.*ses_1/));

  const listed = execFileSync(program('pgrep'), ['-f', identity.root], { encoding: 'utf8' });
  const processes = listed.trim().split('\n').map(Number);
  expect(processes.length).toBeGreaterThan(0);
  await application.kill();
  await expect.poll(() => processes.filter(isProcessAlive), { timeout: 15_000 }).toEqual([]);
}, 240_000);

test('a window that is closed while the runtime starts leaves none of it', async () => {
  const home = makeFolder();
  const identity = standInRuntime(home);
  const file = join(home, 'runtime.json');
  writeFileSync(file, JSON.stringify(identity));
  await using application = await start(home, { VORN_E2E_MANAGED_RUNTIME_IDENTITY: file });
  const { press } = await openCompanion(application);
  const runtimes = () => spawnSync(program('pgrep'), ['-f', identity.executable], { encoding: 'utf8' }).stdout;
  await press('Start without end');
  await expect.poll(runtimes, { timeout: 60_000 }).not.toBe('');
  await application.person.close((await application.person.windows())[0]!);
  expect(await application.ended()).toBe(0);
  expect(runtimes()).toBe('');
}, 240_000);
