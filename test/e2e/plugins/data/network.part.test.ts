/** What plugins fetch, send and sign in with, and what is left of it after a crash. */
import { execFileSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { existsSync, globSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { pressLast } from '#shell/testing/press-last.ts';
import type { Application } from '../../../driver/application.ts';
import { commitAll, makeProject } from '../../../driver/fixture.ts';
import { callerFor } from '../../../driver/plugins.ts';
import { processesWith } from '../../../driver/processes.ts';
import { LARGE_BYTES } from '../../../plugins/courier/server.ts';
import { StatusPanel } from '../../../plugins/status-panel.ts';
import { program } from '../../../program.ts';
import { openProject, surroundings } from './samples.ts';

const SLOWLY = { timeout: 60_000 };
const LONG = 480_000;
const SECRET = 'correct-horse-battery';

/** Picks a place to save, where a file is already. */
async function replace(application: Application, path: string): Promise<void> {
  const dialog = await application.dialog();
  const closed = dialog.waitForEvent('close');
  await dialog.getByRole('textbox').last().fill(path);
  await dialog.locator('.v-primary').click();
  await pressLast(dialog.getByRole('button', { name: 'Replace', exact: true }));
  await closed;
}

const unfinished = (folder: string): string[] => readdirSync(folder).filter((name) => name.endsWith('.part'));

/** No secret was printed or is in a file of the profile, apart from the browser's own. */
function expectNoSecret({ userData }: Application, ...printed: string[]): void {
  const stored = readdirSync(userData, { recursive: true, encoding: 'utf8' })
    .map((name) => join(userData, name))
    .filter((path) => !path.includes('/browser/') && existsSync(path) && statSync(path).isFile())
    .map((path) => readFileSync(path, 'latin1'));
  const told = [...printed, ...stored];
  expect([SECRET, 'session-token-1'].filter((secret) => told.some((text) => text.includes(secret)))).toEqual([]);
}

const PROJECT = { 'origin/a.txt': 'text' };

function makeKeyAndRepository(folder: string): void {
  execFileSync(program('sshKeygen'), ['-q', '-t', 'ed25519', '-N', '', '-C', 'tide', '-f', join(folder, 'id')]);
  commitAll(join(folder, 'origin'));
}

async function running() {
  const { application, folder } = await openProject(PROJECT, makeKeyAndRepository);
  return {
    ...(await surroundings()),
    application,
    folder,
    courier: new StatusPanel(application, 'courier'),
    freight: new StatusPanel(application, 'freight'),
  };
}

test(
  'an installed plugin reaches the server that it declares, and no other address on this machine',
  async () => {
    const { application, courier, server, other } = await running();
    await courier.allow('http');

    const { answer, cancelled } = (await courier.press('Request')) as Record<string, Record<string, unknown>>;
    expect(answer).toMatchObject({ status: 200, ok: true, body: 'heard hello' });
    expect([JSON.stringify(answer).includes('hidden'), cancelled]).toEqual([false, expect.any(String)]);
    expect(await courier.press('Stream')).toEqual({ heard: ['open', 'first', 'done'], long: ['open', 'first'] });
    const refused = (await courier.press('Forbidden')) as Record<string, string>;
    expect(Object.values(refused).map((text) => /127\.0\.0\.1|169\.254\.169\.254/.exec(text)?.[0])).toEqual([
      '127.0.0.1',
      '169.254.169.254',
      '127.0.0.1',
      '169.254.169.254',
    ]);
    expect(other.heard).toEqual([]);
    expect(await courier.press('Product')).toBe('plugin_broker_refused');
    await application.takePicture('plugin-network');
    await courier.press('Listen');
    expect(server.listeners()).toBe(1);
    await courier.revoke('http');
    await expect.poll(() => server.listeners(), SLOWLY).toBe(0);
    expect(await courier.press('Request')).toContain('does not have the permission “http”');
  },
  LONG,
);

test(
  'a plugin asks for an origin, and logs in with a secret that it never sees',
  async () => {
    const { application, courier, server } = await running();
    await courier.allow('http');
    expect(await courier.press('Use')).toContain('http_origin_not_granted');
    const dismissed = async (): Promise<void> => {
      const dialog = await application.dialog();
      await dialog.getByRole('button', { name: 'Cancel' }).waitFor();
      // A box that has only just come up takes no key.
      const press = () => dialog.keyboard.press('Escape').catch(() => {});
      await expect.poll(async () => dialog.isClosed() || (await press(), dialog.isClosed()), SLOWLY).toBe(true);
    };
    expect(await courier.press('Ask', dismissed)).toEqual({ outcome: 'declined', origin: server.origin });
    expect(await courier.press('Use')).toContain('http_origin_not_granted');

    await courier.panel.getByLabel('Token').pressSequentially(SECRET);
    expect(await courier.press('Try typed')).toEqual({
      status: 200,
      ok: true,
      capture: { ok: true, captured: { '/name': 'Ada' } },
    });
    expect(server.heard.at(-1)).toMatchObject({ authorization: `Bearer ${SECRET}` });
    await courier.press('Keep');
    expect(await courier.press('Log in')).toEqual({ body: '{"user":"ada"}', cookies: [], status: 200 });
    expect(server.heard.at(-2)!.body).toBe(`{"user":"ada","password":"${SECRET}"}`);
    expect(server.heard.at(-1)!.authorization).toBe('Bearer session-token-1');
    expect(await courier.press('Echo')).toContain('secret_echo_detected');
    expect(await courier.press('Download')).toBe('heard ');
    expectNoSecret(application, application.output);
  },
  LONG,
);

test(
  'a sidecar sends and fetches a file',
  async () => {
    const { application, freight } = await running();
    const place = makeProject();
    const [source, fetched] = [join(place, 'crate.bin'), join(place, 'fetched.bin')];
    writeFileSync(source, randomBytes(3 * 1024 * 1024 + 1));
    await freight.allow('service', 'files-picked', 'secrets');
    expect(await freight.press('Connect')).toEqual({ open: 'main' });
    expect(await freight.press('Upload', async () => application.choose(source))).toMatchObject({ state: 'succeeded' });
    expect(await freight.press('Download', async () => application.choose(fetched))).toMatchObject({
      state: 'succeeded',
      location: { handle: expect.any(String) },
    });
    execFileSync('cmp', [source, fetched]);
    expect(readdirSync(place).toSorted()).toEqual(['crate.bin', 'fetched.bin']);
  },
  LONG,
);

test(
  'the shipped "git" clones a local repository, and is refused an address with a password',
  async () => {
    const { application, folder } = await running();
    const clone = (from: string, to: string) =>
      callerFor(application, 'git')('exec', 'git', ['clone', from, to], folder, null, 'PRINCIPAL');

    expect(await clone(join(folder, 'origin'), 'copy')).toMatchObject({ code: 0 });
    expect(readFileSync(join(folder, 'copy/a.txt'), 'utf8')).toBe('text');
    const { refused } = await clone('https://me:hunter2@127.0.0.1:9/a.git', 'other');
    expect(refused).toContain('userinfo_forbidden');
    expect(refused).not.toContain('hunter2');
    expect(existsSync(join(folder, 'other'))).toBe(false);
  },
  LONG,
);

/** An imported key, which ssh-keygen gets as a private file. Answers the private files that there are. */
async function importKey(application: Application, folder: string): Promise<() => string[]> {
  const call = callerFor(application, 'keys');
  const { root } = await call('locateInRoots', folder, 'PRINCIPAL');
  const importing = async (answer: string) => {
    const resource = await call('snapshotResource', root, 'id', 'PRINCIPAL');
    const outcome = call('pluginSecretImportResource', 'PRINCIPAL', resource, 'key', { root }, 'absent');
    await application.answer(answer);
    return outcome;
  };
  const run = (id: string) =>
    call('nativeRun', id, id, {}, { bindings: { key: { secret: { key: 'key' } } } }, 'PRINCIPAL');
  const privateRoot = join(application.userData, 'plugin-private-files');
  const keyFiles = () =>
    globSync(join(privateRoot, '**')).filter(
      (file) => statSync(file, { throwIfNoEntry: false })?.isFile() && !file.includes('receipts'),
    );

  expect(await importing('Cancel')).toEqual({ refused: expect.stringContaining('secret_import_declined') });
  expect(await run('show')).toHaveProperty('refused');
  expect(await importing('Import')).not.toHaveProperty('refused');
  expect(await run('show')).toMatchObject({ stdout: readFileSync(join(folder, 'id.pub'), 'utf8') });
  expect(keyFiles()).toEqual([]);

  run('hold').catch(String);
  await expect.poll(() => processesWith(privateRoot), SLOWLY).not.toEqual([]);
  return keyFiles;
}

test(
  'a crash leaves neither a private key nor half a file; a staged upload is settled in the settings',
  async () => {
    const { application, folder, server, store, courier, freight } = await running();
    const [place, yard] = [makeProject({ 'saved.bin': 'old' }), makeProject()];
    const [saved, crate] = [join(place, 'saved.bin'), join(yard, 'crate.bin')];
    writeFileSync(crate, randomBytes(3 * 1024 * 1024 + 1));
    const keyFiles = await importKey(application, folder);

    await freight.allow('service', 'files-picked', 'secrets');
    await freight.press('Connect');
    const stored = store.objects.get('/yard/crate.bin');
    const release = store.hold((method, query) => method === 'PUT' && query.get('partNumber') === '3');
    expect(await freight.press('Begin', async () => application.choose(crate))).toBe('queued');
    await expect.poll(() => [...store.uploads.values()][0]?.parts.size, SLOWLY).toBe(2);

    await courier.allow('http');
    const agree = async () => application.answer('Allow');
    expect(await courier.press('Ask', agree)).toEqual({ outcome: 'granted', origin: server.origin });
    expect(await courier.press('Use')).toBe(200);
    const choose = async () => replace(application, saved);
    expect(await courier.press('Begin saving', choose)).toBe('running');
    expect(unfinished(place)).toHaveLength(1);
    expect(await courier.press('Stop saving')).toMatchObject({ state: 'cancelled' });
    expect([unfinished(place), readFileSync(saved, 'utf8')]).toEqual([[], 'old']);
    expect(await courier.press('Begin saving', choose)).toBe('running');

    await application.kill();
    release();
    const { output } = application;
    expect(unfinished(place)).toHaveLength(1);
    expect(keyFiles().map((file) => statSync(file).mode & 0o777)).toEqual([0o600]);
    await application.start();
    await expect.poll(keyFiles, SLOWLY).toEqual([]);

    await courier.show();
    await expect.poll(() => unfinished(place), SLOWLY).toEqual([]);
    expect(readFileSync(saved, 'utf8')).toBe('old');
    expect(await courier.press('Use')).toBe(200);
    expect(await courier.press('Give up')).toEqual({ outcome: 'revoked' });
    expect(await courier.press('Use')).toContain('http_origin_not_granted');
    server.finish();
    expect(await courier.press('Save', choose)).toMatchObject({
      state: 'succeeded',
      receivedBytes: LARGE_BYTES,
      location: { handle: expect.any(String) },
    });
    expect(statSync(saved).size).toBe(LARGE_BYTES);
    expectNoSecret(application, output, application.output);

    const { page } = application;
    await page.locator('#titlebar-settings').click();
    await page.locator('#settings-tab-session').click();
    const row = page.getByRole('group', { name: /yard\/crate\.bin/ });
    await row.waitFor(SLOWLY);
    await row.getByRole('button', { name: 'Clean up' }).hover();
    await application.takePicture('remote-staging');
    const removal = `vorn.pluginsUninstall('freight', 'discard', 'discard').catch(({ message }) => message)`;
    expect(await page.evaluate(removal)).toContain('staging_cleanup_pending');
    await row.getByRole('button', { name: 'Clean up' }).click();
    await row.waitFor({ state: 'detached', ...SLOWLY });
    expect(store.uploads.size).toBe(0);
    expect(await page.evaluate(removal)).toBe(true);
    expect(store.objects.get('/yard/crate.bin')).toBe(stored);
    expect(readdirSync(yard)).toEqual(['crate.bin']);
  },
  LONG,
);
