/*
 * Opens SSH tunnels from a plugin and ends them in several ways, checking each time that the port
 * falls silent and that no key file is left. setUp starts an SSH server and a small web server,
 * the harbour, and writes the profile and the connection that the two plugins read. The test gives
 * commands through run, follows the plugins' lines of text with says, and uses said to find out
 * who answers at a port: "harbour" through a live tunnel, "nobody" without one.
 */
import { execFileSync } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { type Application, startApplication } from '../../../driver/application.ts';
import { Editing } from '../../../driver/editing.ts';
import { makeFolder } from '../../../driver/fixture.ts';
import { freePort } from '../../../driver/free-port.ts';
import { openPlugins } from '../../../driver/plugins.ts';
import { bundleDialler } from '../../../plugins/dialler/package.ts';
import { HANDSHAKE } from '../../../plugins/processes/package.ts';
import { bundleSsh } from '../../../plugins/ssh/package.ts';
import { startSshServer } from '../../../plugins/ssh/server.ts';
import { program } from '../../../program.ts';

const SLOWLY = { timeout: 60_000 };
/**
 * The SSH profile has this id and the dialler's connection refers to it, which is how the
 * connection names the tunnel it goes through.
 */
const PROFILE = 'profile-0123456789ab-0123456789ab';

/** A web server that only the other end of a tunnel is meant to reach. */
async function startHarbour(): Promise<number> {
  // Port 0 lets the system pick a free port. The number is known only after the "listening" event,
  // which is why that is awaited before the address is read.
  const server = createServer((_request, response) => response.end('harbour')).listen(0, '127.0.0.1');
  onTestFinished(() => void server.close());
  await new Promise((resolve) => server.once('listening', resolve));
  return (server.address() as AddressInfo).port;
}

/**
 * A refused connection becomes "nobody" and does not throw, so a closed port can be compared and
 * polled like an open one.
 */
const said = (port: number): Promise<string> =>
  fetch(`http://127.0.0.1:${port}`).then(
    (answer) => answer.text(),
    () => 'nobody',
  );

async function setUp() {
  for (const name of ['sshd', 'sshKeygen', 'lsof'] as const) program(name);
  const [server, harbour, publicPort] = [await startSshServer(), await startHarbour(), await freePort()];
  onTestFinished(() => server.end());
  // "in" leads from a local port to the harbour; it names no local port, so the test reads that
  // from the plugin's line. "out" goes the other way: whoever connects to publicPort at the
  // server's end reaches the harbour here.
  const forward = { remoteHost: '127.0.0.1', localHost: '127.0.0.1' };
  const item = {
    id: PROFILE,
    host: '127.0.0.1',
    port: server.port,
    user: server.user,
    identity: 'boat',
    forwards: [
      { ...forward, id: 'in', kind: 'local', remotePort: harbour },
      { ...forward, id: 'out', kind: 'remote', remotePort: publicPort, localPort: harbour },
    ],
  };
  const connection = { sshTunnelConnectionId: PROFILE, host: '127.0.0.1', port: harbour, password: 'secret' };
  const folder = makeFolder({
    'profiles.json': JSON.stringify({ schemaVersion: 2, items: [item] }),
    'connections.json': JSON.stringify({ schemaVersion: 1, items: [connection] }),
    'handshake.json': JSON.stringify(HANDSHAKE),
    key: server.key,
  });
  const parent = makeFolder();
  const builtinPackages = [await bundleSsh(parent), await bundleDialler(parent)];
  const application = await startApplication({ folder, builtinPackages });
  const { userData } = application;
  const editing = new Editing(application);
  const line = (start: string) =>
    application.page
      .getByText(new RegExp(`^${start}: `))
      .filter({ visible: true })
      .first();
  return {
    application,
    harbour,
    publicPort,
    line,
    run: async (command: string, answer?: string) => {
      await editing.run(command);
      if (answer) await application.answer(answer);
    },
    says: (start: string, text: string | RegExp) => expect.poll(() => line(start).textContent(), SLOWLY).toMatch(text),
    /** Where the tunnel stands, as the plugin has heard it. */
    portOf: async (start: string) => Number(/"port":(\d+)/.exec((await line(start).textContent()) ?? '')?.[1]),
    keys: () => keysIn(userData),
  };
}

/** Whatever a tunnel has left of a key on the disk. */
function keysIn(userData: string): string[] {
  // Keys are recognised by their content and not by file name, so a copy under any name in this
  // directory counts. readdirSync throws if the directory does not exist.
  const files = readdirSync(join(userData, 'plugin-private-files'), { recursive: true, withFileTypes: true });
  return files
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name))
    .filter((file) => readFileSync(file, 'utf8').includes('PRIVATE KEY'));
}

/** The `ssh` that holds a port open. */
function programAt(port: number): number {
  // With -t, lsof prints bare process ids. The result is a number only while one process listens
  // at the port, as two ids on two lines would make NaN.
  return Number(execFileSync(program('lsof'), ['-t', `-iTCP:${port}`, '-sTCP:LISTEN'], { encoding: 'utf8' }).trim());
}

const permission = ({ page }: Application) =>
  page.locator('.plugin-card[data-plugin=ssh] [data-capability=network-tunnel]');

/**
 * Leaves the permissions of the card open. allowAgain relies on that, as it goes straight to the
 * Allow button.
 */
async function withdraw(application: Application): Promise<void> {
  const { page } = application;
  await openPlugins(application);
  await page.locator('.plugin-card[data-plugin=ssh]').getByText('Permissions', { exact: true }).click();
  await permission(application).getByRole('button', { name: 'Revoke' }).click();
}

async function allowAgain(application: Application): Promise<void> {
  await permission(application).getByRole('button', { name: 'Allow' }).click();
  await application.answer('Allow');
  await permission(application).getByText('Allowed').waitFor();
}

test('a plugin opens a tunnel with an imported key, also for another plugin, and nothing that ends it leaves the key or the port', async () => {
  const { application, harbour, run, says, line, portOf, publicPort, keys } = await setUp();
  // setUp hands the application out, so the test has to take over its disposal, also for the case
  // that a check fails.
  await using _application = application;
  await run('Ferry: Save', 'Import');
  await says('ferry save', 'done');

  await run('Ferry: Open', 'Cancel');
  // Declining comes first, while no tunnel is open yet, so the ready state below can only come
  // from the second request.
  await says('ferry open', 'tunnel_declined');
  await run('Ferry: Open', 'Open');
  await says('ferry open', '"state":"ready"');
  let port = await portOf('ferry open');
  // While the tunnel is open, exactly one key file exists. The later checks for an empty list mean
  // something only because of this.
  expect([await said(port), keys().length]).toEqual(['harbour', 1]);

  // Whoever gets the port next must not be taken for the tunnel.
  process.kill(programAt(port), 'SIGKILL');
  // Nobody asked for the tunnel to close; the plugin has to be told that its ssh died.
  await says('ferry open', '"state":"closed"');
  expect([await said(port), keys()]).toEqual(['nobody', []]);

  await run('Ferry: Publish', 'Open');
  // The listening end is at the server, so there is no local address or port to report. The test
  // knows publicPort from setUp.
  await says('ferry publish', '"state":"ready","class":"remote-forward","address":null,"port":null');
  await expect.poll(() => said(publicPort)).toBe('harbour');
  await run('Ferry: Close');
  await says('ferry close', 'done');
  expect([await said(publicPort), keys()]).toEqual(['nobody', []]);

  // Only the sidecar of the other plugin learns where its tunnel stands.
  await run('Dialler: Connect');
  const question = (await application.dialog()).getByText('through a tunnel?');
  // The space after the port makes the match exact: without it, 4100 would also be found in 41000.
  expect(await question.textContent()).toContain(`reach 127.0.0.1:${harbour} `);
  await application.answer('Open');
  await says('dialler', 'tunnelEndpoint');
  // The line reads "dialler: " followed by JSON, so the prefix is cut off before parsing.
  const dialled = JSON.parse((await line('dialler').textContent())!.replace('dialler: ', '')).tunnelEndpoint.port;
  expect(await said(dialled)).toBe('harbour');
  await run('Dialler: Hang up');
  await says('dialler', 'hung up');
  await expect.poll(() => said(dialled), SLOWLY).toBe('nobody');
  await expect.poll(keys).toEqual([]);

  async function reload({ page }: Application): Promise<void> {
    // The timer lets evaluate return before the page goes away; a direct reload could break off
    // the call. `void` keeps the timer's id from being returned.
    await page.evaluate('void setTimeout(() => location.reload())');
    // The port has to fall silent before the test joins the new page, so the reload alone must end
    // the tunnel.
    await expect.poll(() => said(port), SLOWLY).toBe('nobody');
    await application.join();
  }
  async function closeWindow({ person }: Application): Promise<void> {
    await person.close((await person.windows())[0]!);
    expect(await application.ended()).toBe(0);
    // There is no polling here: once the application has exited with 0, the port and the key must
    // already be gone.
    expect([await said(port), keys()]).toEqual(['nobody', []]);
  }
  // The order matters. closeWindow comes last because it ends the application, and after withdraw
  // the permission has to be given back before the next tunnel can open. reload and closeWindow
  // read the shared `port`, which is set anew in each round before the tunnel is ended.
  for (const end of [reload, withdraw, closeWindow]) {
    await run('Ferry: Open', 'Open');
    await says('ferry open', '"state":"ready"');
    port = await portOf('ferry open');
    expect(await said(port)).toBe('harbour');
    await end(application);
    await expect.poll(() => said(port), SLOWLY).toBe('nobody');
    await expect.poll(keys).toEqual([]);
    if (end === withdraw) await allowAgain(application);
  }
}, 400_000);
