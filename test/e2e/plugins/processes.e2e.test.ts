/** What plugins start outside the window: tunnels, sidecars and tools. */
import { execFileSync } from 'node:child_process';
import { chmodSync, cpSync, readdirSync, readFileSync, statSync, unlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { sampleNativeProfile } from '#contracts/plugin-api/native/testing.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { pluginPackageCatalogDigest } from '#core/main/language-services/packages/catalog/generations.ts';
import { tarFixture, targetOf } from '#core/main/language-services/packages/testing.ts';
import { put } from '#core/main/plugin-host/packages/removal/testing.ts';
import { isProcessAlive } from '#core/main/platform/process/process-alive.ts';
import { type Application, startApplication } from '../../driver/application.ts';
import { Editing } from '../../driver/editing.ts';
import { makeFolder } from '../../driver/fixture.ts';
import { freePort } from '../../driver/free-port.ts';
import { startLocalService } from '../../driver/local-service.ts';
import { cardOf, openPanel, openPlugins, switchPlugin } from '../../driver/plugins.ts';
import { startSecureService } from '../../driver/secure-service.ts';
import { startOnce } from '../../driver/start-once.ts';
import { bundleSamplePlugin } from '../../plugins/bundle.ts';
import { bundleDialler } from '../../plugins/dialler/package.ts';
import { HANDSHAKE, PROCESSES_FILES, PROCESSES_MANIFEST } from '../../plugins/processes/package.ts';
import { bundleSsh } from '../../plugins/ssh/package.ts';
import { startSshServer } from '../../plugins/ssh/server.ts';
import { program } from '../../program.ts';

/**
 * Starts the built application with five shipped packages and checks what they cause outside its
 * window: child processes, open ports, key files and launch folders. Tests await `running`, which
 * prepares the servers, the repository and the catalogue, imports the tunnel key and hands back
 * helpers that read the application's lines, the disk and the ports. Tests then work through
 * panels and commands, or call the host API from inside the page. They share one application, so a
 * test gives back the permissions and plugins it took away, and the test that closes the window
 * has to stay last.
 */
type AtEnd = (end: () => void) => void;

/**
 * The first bounds a single wait, the second a whole test: six waits that use their full minute
 * still fit into the 400 seconds.
 */
const SLOWLY = { timeout: 60_000 };
const LONG = { timeout: 400_000 };
const SECRET = 'correct-horse-battery';
/**
 * Joins two fixture files: it is the id of the tunnel profile and also the `sshTunnelConnectionId`
 * of the connection that asks for that tunnel.
 */
const PROFILE = 'profile-0123456789ab-0123456789ab';

/** A web server that only the other end of a tunnel is meant to reach. */
async function startHarbour(atEnd: AtEnd): Promise<number> {
  // Any path gets the same word, so reading "harbour" at some other port proves that this port
  // leads here.
  const { origin } = await startLocalService((_path, response) => response.end('harbour'), undefined, atEnd);
  return Number(new URL(origin).port);
}

/**
 * A failed connection becomes the word "nobody" and not a rejection, so one comparison serves for
 * open and closed ports, also inside a poll. Only the failure of `fetch` itself is turned into
 * that word; an answer that breaks off while its text is read still rejects.
 */
const said = (port: number): Promise<string> =>
  fetch(`http://127.0.0.1:${port}`).then(
    (answer) => answer.text(),
    () => 'nobody',
  );

/** Publishes the library "driver" over HTTPS. */
async function publishLibrary(atEnd: AtEnd) {
  const bytes = await tarFixture([{ name: 'node_modules/driver/index.js', content: 'the driver' }]);
  // The server has to run before the catalogue is put together, because the address of the archive
  // contains the port it was given.
  const { origin, certificate } = await startSecureService((_request, response) => response.end(bytes), atEnd);
  const url = `${origin}/driver.tgz`;
  const packages = { driver: { version: '1', targets: { any: targetOf(bytes, { url }) } } };
  // The digest is taken from the very object that goes into the catalogue, so a change to the
  // package entry has to be made before this line.
  const catalogDigest = pluginPackageCatalogDigest(packages);
  return {
    catalog: { schemaVersion: 1, note: '', catalogGeneration: 1, catalogDigest, catalogHistory: [], packages },
    certificate,
  };
}

function shippedPackage(): string {
  // Only the first sidecar is changed: its operations give way to a single "load" with a slot for
  // the root of a package. The slot's id, "library", is the name under which the last test passes
  // its lease and under which it finds the root in the payload.
  const [http, ...others] = PROCESSES_MANIFEST.sidecars;
  const slot = { kind: 'package-root', id: 'library', package: 'driver', subpath: 'node_modules/driver' };
  // The order of the spread matters. The shared manifest may override the plain fields above it,
  // while `sidecars` comes after it and so replaces the shared list.
  const manifest = {
    id: 'tools',
    name: 'tools',
    version: '1.0.0',
    api: 3,
    main: 'main.js',
    activationEvents: ['onCommand:run'],
    contributes: { commands: [{ id: 'run', title: 'Run' }] },
    ...PROCESSES_MANIFEST,
    sidecars: [{ ...http, operations: [{ id: 'load', mode: 'call', bindingSlots: [slot] }] }, ...others],
  };
  // The entry point does nothing on activation. The last test drives this plugin from the page,
  // using the plugin's principal.
  return makeFolder({
    ...PROCESSES_FILES,
    'plugin.json': JSON.stringify(manifest),
    'main.js': 'export function activate() {}',
  });
}

/** The package of the process tests, with git's status as a stream too, and a slot that takes a stored secret. */
function toolboxManifest(): Partial<PluginManifest> {
  // A deep copy, because the shared manifest is also read by `shippedPackage` later on, and the
  // push and the new `refKinds` below would otherwise show up there.
  const manifest = JSON.parse(JSON.stringify(PROCESSES_MANIFEST));
  const { operations } = manifest.nativeOperations;
  // Differs from the first operation in id and output mode alone, which is why the first test can
  // demand the same text from both.
  operations.push({ ...operations[0], id: 'statusStream', stdout: { mode: 'text-stream-log' } });
  manifest.sidecars[0].operations[0].bindingSlots[0].refKinds = ['SecretRef', 'SecretDraftRef'];
  return manifest;
}

/**
 * Some of these values are there to be looked for: the second test searches the panel's text for
 * parts of the two environment values and of the mount's source. Whoever changes them here has to
 * change that pattern too, or it would pass without checking anything.
 */
const INSPECTION = {
  Id: 'abc123',
  Config: { User: 'web', WorkingDir: '/srv', Env: ['DB_PASSWORD=hunter2-hunter2', 'MODE=plain-value'] },
  Mounts: [{ Type: 'bind', Source: '/home/someone/site', Destination: '/srv', Mode: 'ro', RW: false }],
  NetworkSettings: { Ports: { '80/tcp': [{ HostIp: '0.0.0.0', HostPort: '8080' }] } },
};

function dockerManifest(): Partial<PluginManifest> {
  const ids = ['container-details', 'inspect-redacted'];
  // The cast only satisfies the type; at run time this is whatever platform the tests run on.
  const platform = process.platform as 'linux';
  const output = { stdout: 'projected-data', stderr: 'discard' } as const;
  const streams = { stdin: 'none', stdout: { mode: 'text' }, stderr: { mode: 'discard' } } as const;
  const inspect = { tool: 'docker', argv: [{ literal: 'inspect' }], effect: 'read', cwd: 'none', ...streams } as const;
  // Two operation ids give three profiles: the bare `process.exec`, and one each with
  // `.container-details` and `.inspect-redacted` appended. The operations share one command line
  // and differ only in their id.
  return {
    nativeProfiles: ['process.exec', ...ids.map((id) => `process.exec.${id}`)].map((id) =>
      sampleNativeProfile({ id, platform }, { output }),
    ),
    nativeOperations: {
      tools: [{ id: 'docker', command: 'docker' }],
      operations: ids.map((id) => ({ ...inspect, id })),
    },
  };
}

/**
 * Five shipped packages in a repository with the connections of two of them. The key of the tunnels is imported, and
 * "docker" is a stand-in.
 */
const running = startOnce(async () => {
  for (const name of ['sshd', 'sshKeygen', 'lsof'] as const) program(name);
  // Collects whatever has to be ended. If a later step throws, leaving the function disposes of
  // what was registered so far, in reverse order, so the application goes before the servers it
  // talks to.
  await using ends = new AsyncDisposableStack();
  const atEnd: AtEnd = (end) => ends.defer(end);
  // The awaits run one after another. `publicPort` is merely a free number here: nothing listens
  // on it until a tunnel publishes the harbour there.
  const [server, harbour, publicPort] = [await startSshServer(), await startHarbour(atEnd), await freePort()];
  atEnd(() => server.end());
  const forward = { remoteHost: '127.0.0.1', localHost: '127.0.0.1' };
  // One forward for each direction. "in" brings the harbour's port to the near side and names no
  // local port, so `openTunnel` has to read it from the answer; "out" offers the harbour at
  // `publicPort`. Both ends are on this machine, hence the same address throughout.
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
  // The target is the harbour itself, and the profile id says through which tunnel to reach it.
  // The question put to the person later names this host and port.
  const connection = { sshTunnelConnectionId: PROFILE, host: '127.0.0.1', port: harbour, password: 'secret' };
  const folder = makeFolder({
    'profiles.json': JSON.stringify({ schemaVersion: 2, items: [item] }),
    'connections.json': JSON.stringify({ schemaVersion: 1, items: [connection] }),
    'handshake.json': JSON.stringify(HANDSHAKE),
    key: server.key,
    'src/notes.txt': '',
  });
  // Splitting at blanks is enough as no argument contains one. Only `src` is staged, so
  // `profiles.json` stays untracked until the last test adds it.
  for (const line of ['init -q', 'add src']) execFileSync(program('git'), line.split(' '), { cwd: folder });
  // Written after `git init`, which makes the `.git` folder. Files in there do not turn up in
  // git's status either.
  writeFileSync(join(folder, '.git/handshake'), JSON.stringify(HANDSHAKE));
  // The JSON stands between single quotes in a shell script, so an apostrophe in `INSPECTION`
  // would end the string too early.
  const tools = makeFolder({ docker: `#!/bin/sh\necho '${JSON.stringify([INSPECTION])}'\n` });
  // The application finds the script through `PATH` and runs it as a program, which takes the
  // execute bit.
  chmodSync(join(tools, 'docker'), 0o755);
  // Becomes the application's `TMPDIR`, a folder of its own, so `launchRoots` does not see what
  // other programs leave in the system's one.
  const temporary = makeFolder();
  const parent = makeFolder();
  const toolbox = await bundleSamplePlugin('toolbox', parent, toolboxManifest());
  // Lays the programs of the process package over the bundled sample, whose manifest refers to
  // them. This has to happen before the application reads the package.
  cpSync(makeFolder(PROCESSES_FILES), toolbox.folder, { recursive: true });
  const docker = await bundleSamplePlugin('docker', parent, dockerManifest());
  const { catalog, certificate } = await publishLibrary(atEnd);
  // The folder with the script comes first in `PATH` and so wins over an installed docker, while
  // git is still found further on. Node reads `NODE_EXTRA_CA_CERTS` when a process starts, so the
  // certificate of the library's server has to be in the environment from the beginning.
  const application = ends.use(
    await startApplication({
      folder,
      builtinPackages: [
        await bundleSsh(parent),
        await bundleDialler(parent),
        shippedPackage(),
        toolbox.folder,
        docker.folder,
      ],
      environment: {
        NODE_EXTRA_CA_CERTS: certificate,
        TMPDIR: temporary,
        PATH: `${tools}:${process.env['PATH']}`,
      },
    }),
  );
  // The copy of the build gets a catalogue of its own in place of the link to the project's.
  const scripts = join(application.dist, '../scripts');
  // Removes the link and not what it points to. Without this step the write below would follow the
  // link and change the project's own catalogue.
  unlinkSync(scripts);
  put(join(scripts, 'plugins/packages.catalog.json'), catalog);

  const editing = new Editing(application);
  // `start` goes into the pattern unescaped, so callers pass plain words. The colon and blank
  // after it keep "ferry" from matching a line that begins with "ferry open".
  const line = (start: string) =>
    application.page
      .getByText(new RegExp(`^${start}: `))
      .filter({ visible: true })
      .first();
  const run = async (command: string, answer?: string): Promise<void> => {
    await editing.run(command);
    if (answer) await application.answer(answer);
  };
  // A string has to occur somewhere in the line, and a pattern has to match it. The line is looked
  // up anew at each attempt, since it may appear or change while waiting.
  const says = (start: string, text: string | RegExp) =>
    expect.poll(() => line(start).textContent(), SLOWLY).toMatch(text);
  // The import comes before any test, because opening a tunnel needs the saved profile and its
  // key.
  await run('Ferry: Save', 'Import');
  await says('ferry save', 'done');
  // Takes the registered ends out of `ends`, which would otherwise dispose of them on return. From
  // here on they belong to the returned object.
  const started = ends.move();
  return {
    application,
    folder,
    harbour,
    publicPort,
    line,
    run,
    says,
    /** Answers the near end of a new tunnel. */
    async openTunnel(): Promise<number> {
      await run('Ferry: Open', 'Open');
      await says('ferry open', '"state":"ready"');
      // If the line holds no port this becomes NaN, `said` then gives "nobody", and the next line
      // fails.
      const port = Number(/"port":(\d+)/.exec((await line('ferry open').textContent()) ?? '')?.[1]);
      expect(await said(port)).toBe('harbour');
      return port;
    },
    // Both helpers read the disk when called and keep nothing, so a poll can repeat them until the
    // files are gone.
    keys: () => keysIn(application.userData),
    launchRoots: () => readdirSync(temporary).filter((name) => name.startsWith('vorn-native-')),
    [Symbol.asyncDispose]: () => started.disposeAsync(),
  };
});

/** Whatever a tunnel has left of a key on the disk. */
function keysIn(userData: string): string[] {
  // Looks at contents and not at names, so a key is found whatever its file is called and however
  // deep it lies.
  const files = readdirSync(join(userData, 'plugin-private-files'), { recursive: true, withFileTypes: true });
  return files
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name))
    .filter((file) => readFileSync(file, 'utf8').includes('PRIVATE KEY'));
}

/** The `ssh` that holds a port open. */
function programAt(port: number): number {
  // `-t` prints bare process ids, and the LISTEN filter leaves out those that are merely
  // connected. Exactly one listener is expected: two ids on two lines would become NaN. With no
  // listener lsof exits with an error and the call throws.
  return Number(execFileSync(program('lsof'), ['-t', `-iTCP:${port}`, '-sTCP:LISTEN'], { encoding: 'utf8' }).trim());
}

/** The panel of the sample "toolbox". `press` answers what the button's work has told. */
function toolboxOf({ page }: Application) {
  const panel = page.locator('[data-plugin-view="toolbox"]');
  const shown = panel.locator('p[role=status]');
  // The paragraph holds a JSON pair: a counter of finished turns and the answer of the latest one.
  const status = async () => JSON.parse((await shown.textContent())!);
  async function press(name: string) {
    await openPanel(page.locator('[data-panel-key="toolbox:toolbox"]'), shown);
    // The counter is read before the click, so an old answer is not taken for the new one: with 4
    // shown, `press` waits for exactly 5. Presses therefore have to follow each other and cannot
    // overlap.
    const [turn] = await status();
    await panel.getByRole('button', { name, exact: true }).click();
    await expect.poll(async () => (await status())[0], SLOWLY).toBe(turn + 1);
    return (await status())[1];
  }
  return { panel, press };
}

const permission = (application: Application) => cardOf(application, 'ssh').locator('[data-capability=network-tunnel]');

async function withdraw(application: Application): Promise<void> {
  await openPlugins(application);
  await cardOf(application, 'ssh').getByText('Permissions', { exact: true }).click();
  await permission(application).getByRole('button', { name: 'Revoke' }).click();
}

/**
 * Relies on `withdraw` having opened the plugins page and unfolded the permissions of this card.
 */
async function allowAgain(application: Application): Promise<void> {
  await permission(application).getByRole('button', { name: 'Allow' }).click();
  await application.answer('Allow');
  await permission(application).getByText('Allowed').waitFor();
}

test(
  'a tool runs in the project; it and a sidecar get a typed secret that their plugin never hears',
  LONG,
  async () => {
    const { application, folder, launchRoots } = await running();
    const { panel, press } = toolboxOf(application);
    const { once, streamed, paths } = await press('Status');
    // Comparing `streamed` with `once` itself demands that the streamed run gives the same text as
    // the collected one.
    expect([once, streamed]).toEqual([expect.stringMatching(/\ssrc\/notes\.txt/), once]);
    expect(paths).toEqual(Array(2).fill('src/a.c and . and <path>/b.c\n'));

    // The sidecar has to be up before "Bind". The token is then typed key by key, as a person
    // would do it.
    await press('Start');
    await panel.getByLabel('Token').pressSequentially(SECRET);
    // Whoever answers with the reversed text must have held the secret: "abc" would come back as
    // "cba". Output that repeats it unreversed is expected to end as `secret_echo_detected`.
    const backwards = SECRET.split('').toReversed().join('');
    expect(await press('Bind')).toEqual({
      typed: backwards,
      stored: backwards,
      length: SECRET.length,
      echoed: expect.stringContaining('secret_echo_detected'),
      streamed: expect.stringMatching(/^(token )?secret_echo_detected$/),
      printed: 'starting\n<[redacted]>\n',
    });

    await press('Tell');
    const heard = readFileSync(join(folder, '.git/heard'), 'utf8');
    expect(heard).toContain('Bearer [redacted]');
    // A file may vanish between the listing and the look at it, so a missing entry is skipped and
    // does not throw. Latin-1 turns each byte into one character, which lets binary files be
    // searched as well.
    const stored = readdirSync(application.userData, { recursive: true, encoding: 'utf8' })
      .map((name) => join(application.userData, name))
      .filter((file) => statSync(file, { throwIfNoEntry: false })?.isFile() && !file.includes('/browser/'))
      .map((file) => readFileSync(file, 'latin1'));
    // Pieces of 10 and 11 characters also find a secret that was cut in two or stored in part. The
    // check lists the pieces that were found, so an empty list means neither turned up.
    const halves = [SECRET.slice(0, 10), SECRET.slice(10)];
    const texts = [heard, application.output, ...stored];
    expect(halves.filter((half) => texts.some((text) => text.includes(half)))).toEqual([]);
    await press('Stop');
    // Waiting for the launch folder to go matters for the sidecar test below, which expects to
    // count exactly one.
    await expect.poll(launchRoots, SLOWLY).toEqual([]);
  },
);

test("the product's plugin gets the projection of a container's inspection, and no value of it", LONG, async () => {
  const { application } = await running();
  await application.page.locator('[data-panel-key="docker:details"]').click();
  const panel = application.page.locator('[data-plugin-view="docker"]');
  const text = (await panel.locator('p[role=status]').textContent(SLOWLY))!;
  await application.takePicture('plugin-projection');
  // Tested on the raw text before it is parsed, so it covers all fields, error messages included.
  expect(text).not.toMatch(/hunter2|plain-value|someone/);
  const { details, redacted, byExec, withoutView, unnamed } = JSON.parse(text);
  for (const { projection } of [details, byExec]) {
    // `toMatchObject` lets an entry have further fields, but a list must have the expected length.
    // A value beside an environment name would thus pass here; the search above is what rules it
    // out.
    expect(projection.dto).toMatchObject({
      id: 'abc123',
      ports: [{ container: '80/tcp', host: '0.0.0.0:8080' }],
      mounts: [{ destination: '/srv', readOnly: true }],
      environment: [{ name: 'DB_PASSWORD' }, { name: 'MODE' }],
    });
  }
  // The redacted view keeps the variable's name in front of the equals sign.
  expect(redacted.projection.dto.Config.Env[0]).toMatch(/^DB_PASSWORD=/);
  expect(withoutView).toContain('sensitive_text_view_required');
  expect(unnamed).toEqual({ code: 0, stdout: '', stderr: '' });
});

test(
  'a sidecar is stopped, helped by a child, and killed into quarantine, which ends with its plugin',
  LONG,
  async () => {
    const { application, launchRoots } = await running();
    const { press } = toolboxOf(application);
    const stopped = await press('Start');
    expect([isProcessAlive(stopped), launchRoots().length]).toEqual([true, 1]);
    await press('Stop');
    // Process and folder are polled as one pair, as they need not disappear at the same moment.
    await expect.poll(() => [isProcessAlive(stopped), launchRoots()], SLOWLY).toEqual([false, []]);
    expect(await press('Framed')).toEqual({
      code: 0,
      answer: expect.objectContaining({
        ok: true,
        correlationId: 'c1',
        value: { pid: expect.any(Number), token: '[redacted]' },
      }),
    });

    // These two are started before the crashes and stay up, to show later that quarantine refuses
    // new starts but does not end what already runs.
    const left = [await press('Start'), await press('Grandchild')];
    for (let crash = 0; crash < 5; crash++) {
      const pid = await press('Start');
      // Guards the kill below: an id of 0 or less would address a whole group of processes.
      expect(pid).toBeGreaterThan(1);
      process.kill(pid, 'SIGKILL');
      // Waits until the plugin has heard of the end before the next start. -1 is the code reported
      // for a sidecar killed by a signal.
      expect(await press('Await end')).toBe(-1);
    }
    expect(await press('Start')).toContain('quarantined');

    expect(left.map(isProcessAlive)).toEqual([true, true]);
    // Switching off ends the two that were left. Switching on again gives the last test a toolbox
    // that can start sidecars.
    for (const isOn of [false, true]) await switchPlugin(application, 'toolbox', isOn);
    await expect.poll(() => [left.filter(isProcessAlive), launchRoots()], SLOWLY).toEqual([[], []]);
  },
);

test(
  'a plugin opens a tunnel with an imported key, also for another plugin, and nothing that ends it leaves the key or the port',
  LONG,
  async () => {
    const { application, harbour, run, says, line, openTunnel, publicPort, keys } = await running();
    // Refusing comes first, while no tunnel is open, so the answer can only stem from this
    // question.
    await run('Ferry: Open', 'Cancel');
    await says('ferry open', 'tunnel_declined');
    let port = await openTunnel();
    expect(keys()).toHaveLength(1);

    // Whoever gets the port next must not be taken for the tunnel.
    process.kill(programAt(port), 'SIGKILL');
    await says('ferry open', '"state":"closed"');
    expect([await said(port), keys()]).toEqual(['nobody', []]);

    await run('Ferry: Publish', 'Open');
    // The plugin hears that its remote forward is ready, but address and port are null. The test
    // knows the port from the fixture.
    await says('ferry publish', '"state":"ready","class":"remote-forward","address":null,"port":null');
    await expect.poll(() => said(publicPort)).toBe('harbour');
    await run('Ferry: Close');
    await says('ferry close', 'done');
    expect([await said(publicPort), keys()]).toEqual(['nobody', []]);

    // Only the sidecar of the other plugin learns where its tunnel stands.
    await run('Dialler: Connect');
    const question = (await application.dialog()).getByText('through a tunnel?');
    // The blank at the end matters: without it port 4000 would also match 40001. The question is
    // read before it is answered, while the dialog still stands.
    expect(await question.textContent()).toContain(`reach 127.0.0.1:${harbour} `);
    await application.answer('Open');
    await says('dialler', 'tunnelEndpoint');
    const dialled = JSON.parse((await line('dialler').textContent())!.replace('dialler: ', '')).tunnelEndpoint.port;
    expect(await said(dialled)).toBe('harbour');
    await run('Dialler: Hang up');
    await says('dialler', 'hung up');
    await expect.poll(() => said(dialled), SLOWLY).toBe('nobody');
    await expect.poll(keys).toEqual([]);

    // The timer lets `evaluate` return before the page goes away. `port` is the outer variable,
    // which the loop sets before calling this. The driver joins the new page only after the old
    // tunnel has ended.
    async function reload({ page }: Application): Promise<void> {
      await page.evaluate('void setTimeout(() => location.reload())');
      await expect.poll(() => said(port), SLOWLY).toBe('nobody');
      await application.join();
    }
    for (const end of [reload, withdraw]) {
      port = await openTunnel();
      await end(application);
      await expect.poll(() => said(port), SLOWLY).toBe('nobody');
      await expect.poll(keys).toEqual([]);
      // Gives the permission back, since the last test opens a tunnel too.
      if (end === withdraw) await allowAgain(application);
    }
  },
);

// The last one: it closes the window.
test(
  'a sidecar gets the root of a leased library, rests while it keeps dying, and leaves as little behind as a tunnel',
  LONG,
  async () => {
    const { application, folder, openTunnel, keys, launchRoots } = await running();
    const { page } = application;
    // The list lives in the page and the handle refers to it, so the listener keeps filling it and
    // `jsonValue` reads its present state. A plain `evaluate` would hand over one early copy.
    const exits = await page.evaluateHandle(() => {
      const codes: number[] = [];
      (globalThis as unknown as { vorn: HostApi }).vorn.onServiceExit(({ code }) => codes.push(code));
      return codes;
    });
    const load = () =>
      page.evaluate(async (sidecarHandshake) => {
        const { vorn } = globalThis as unknown as { vorn: HostApi };
        // Looked up at each call, so a load after the plugin was switched off and on uses its
        // current principal.
        const principal = (await vorn.pluginsRuntimeList()).find(({ id }) => id === 'tools')!.principal!;
        const lease = await vorn.pkgEnsure('driver', principal);
        const started = await vorn.serviceStart('', [], { sidecar: 'http', sidecarHandshake }, principal);
        // A refused start comes back as a value without an id. Throwing it as text lets the test
        // look for "quarantined".
        if (!('id' in started)) throw new Error(JSON.stringify(started));
        const request = { method: 'POST', body: '{"operation":"load","payload":{}}', timeoutMs: 30_000 } as const;
        const roots = { library: { lease } };
        const answer = await vorn.serviceSidecarBoundCall(started.id, '/echo', request, 'r', roots, principal);
        // Parsed twice: the sidecar answers with its pid and the request body it received, itself
        // JSON text. The request was sent with an empty payload, so the root found in it was
        // filled in from the lease.
        const { pid, body } = JSON.parse(answer.body);
        return { pid: pid as number, root: JSON.parse(body).payload.library as string };
      }, HANDSHAKE);

    for (let crash = 1; crash <= 5; crash += 1) {
      const { pid, root } = await load();
      expect(readFileSync(join(root, 'index.js'), 'utf8')).toBe('the driver');
      process.kill(pid, 'SIGKILL');
      // Each exit has to be counted before the next start, so that the five crashes follow one
      // another.
      await vi.waitFor(async () => expect(await exits.jsonValue()).toHaveLength(crash), SLOWLY);
    }
    await expect(load()).rejects.toThrow('quarantined');
    for (const isOn of [false, true]) await switchPlugin(application, 'tools', isOn);
    // Repeated because the plugin may not be listed yet just after it was switched on, in which
    // case `load` throws.
    const { pid } = await vi.waitFor(load, SLOWLY);

    // This function runs in the page and cannot see variables of the test, so the handshake and
    // the folder are passed in.
    const seen = await page.evaluateHandle(
      async ([sidecarHandshake, project]) => {
        const { vorn } = globalThis as unknown as { vorn: HostApi };
        const principal = (await vorn.pluginsRuntimeList()).find(({ id }) => id === 'tools')!.principal!;
        const exits: number[] = [];
        vorn.onServiceExit(({ code }) => exits.push(code));
        const pidBehind = async (path: string): Promise<number> => {
          const { id } = (await vorn.serviceStart('', [], { sidecar: 'http', sidecarHandshake }, principal)) as {
            id: string;
          };
          const { body } = await vorn.serviceSidecarCall(
            id,
            path,
            { method: 'GET', timeoutMs: 30_000 },
            'r',
            principal,
          );
          return JSON.parse(body).pid;
        };
        const cwd = { root: (await vorn.locateInRoots(project, principal))!.root, relativePath: '' };
        // Staging puts the file into the status as an entry with a label and a colon, the form
        // that the pattern below looks for.
        await vorn.exec('git', ['add', 'profiles.json'], project, null, principal);
        const { stdout: status } = await vorn.nativeRun('git', 'status', {}, { cwd }, principal);
        return {
          status,
          exits,
          pids: [await pidBehind('/echo'), await pidBehind('/echo'), await pidBehind('/stubborn')],
        };
      },
      [HANDSHAKE, folder] as const,
    );
    const { status, pids } = await seen.jsonValue();
    expect(status).toMatch(/: +profiles\.json/);
    // One of the three is killed. Exactly one -1 in the list then shows that the others did not
    // end with it.
    process.kill(pids[0]!, 'SIGKILL');
    await vi.waitFor(async () => expect((await seen.jsonValue()).exits).toEqual([-1]), SLOWLY);
    const { press } = toolboxOf(application);
    // Five processes: the one from `load`, two from the page and two from the toolbox, matching
    // the five values expected next.
    const left = [pid, ...pids.slice(1), await press('Start'), await press('Grandchild')];
    expect(left.map(isProcessAlive)).toEqual(Array(5).fill(true));
    const port = await openTunnel();
    expect(await application.close()).toBe(0);
    // Checked once and without waiting: port and key must be gone by the time the application has
    // exited. The sidecars below are given time.
    expect([await said(port), keys()]).toEqual(['nobody', []]);
    await vi.waitFor(() => expect([left.filter(isProcessAlive), launchRoots()]).toEqual([[], []]), SLOWLY);
  },
);
