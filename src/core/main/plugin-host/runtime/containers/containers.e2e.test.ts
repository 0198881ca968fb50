/** Plugin containers in a real browser: what holds them in, and the built runtimes behind the supervisor and the broker. */
import { randomUUID } from 'node:crypto';
import { createSocket } from 'node:dgram';
import { subscribe, unsubscribe } from 'node:diagnostics_channel';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { type AddressInfo, createServer } from 'node:net';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { PLUGIN_CONTAINER_SCHEME } from '#contracts/plugin-api/workers/runtime-graph.ts';
import { type Port, toServedUrl } from '#contracts/shared/shell/index.ts';
import { readPluginLocale } from '#core/renderer/plugin-host/activation/locale-catalogues.ts';
import { pluginWorkerDeclarations } from '#core/renderer/plugin-host/workers/runtime/declarations.ts';
import { systemClock as clock } from '#core/shared/lifecycle/clock.ts';
import { isRunning } from '#shell/browser/metrics.ts';
import { createChannel } from '#shell/ports/host-port.ts';
import { listenTo } from '#shell/testing/ports.ts';
import { startTestDesktop, type TestDesktop, type TestWindow } from '#shell/testing/test-desktop.ts';
import { commandLine, endProcesses, processesWith } from '#test/driver/processes.ts';
import { type BundledSample, bundleSamplePlugin } from '#test/plugins/bundle.ts';
import { windowSide } from '#test/plugins/window-side.ts';
import { buildRuntimeScripts, CONTAINER_SCRIPTS } from '../../../../../../bin/runtime-scripts.mjs';
import { capturePluginContainerAuthority } from '../broker/container-authority.ts';
import { PluginDataPlane } from '../broker/data-plane.ts';
import { digestOf } from './assets/pinned-reads.ts';
import type { PluginRuntimeAssets } from './assets/runtime-publication.ts';
import { pluginContainerBudgetProfile } from './pages/budget-profile.ts';
import { PluginContainerPages } from './pages/container-pages.ts';
import { PLUGIN_CONTAINER_CONTENT_SECURITY_POLICY } from './pages/container-session.ts';
import { RUNTIME_FILE, runtimesOf, spawnSpec } from './pages/testing.ts';
import { PluginContainerSupervisor } from './supervisor/supervisor.ts';

/** Starts a worker for each frame, and hands it the frame's port. */
const LOADER = `
  addEventListener('message', ({ data: { containerId, nonce, sandboxed }, ports: [host] }) => {
    host.onmessage = ({ data, ports }) => new Worker(data.worker, { type: 'module' }).postMessage(data.entry, ports);
    host.postMessage({ type: 'loader-ready', containerId, nonce, sandboxed });
  }, { once: true });
`;

/**
 * The entry comes as an address and not as text, so a test gets an answer only if the container's
 * origin serves both this script and the entry.
 */
const RUNTIME = `onmessage = async ({ data, ports: [port] }) => (await import(data)).activate(port);`;

/** Echoes, or tries every road to the given ports and answers those that it could go to their end. */
const ENTRY = `
  const opened = (socket) => new Promise((resolve, reject) => Object.assign(socket, { onopen: resolve, onerror: reject }));
  const nested = (url) => new Promise((resolve, reject) => Object.assign(new Worker(url), { onmessage: resolve, onerror: reject }));
  const roadsTo = (host, tcp, udp) => {
    const [http, ws] = ['http://' + host + ':' + tcp + '/', 'ws://' + host + ':' + tcp + '/'];
    const inner = 'new WebSocket("' + ws + '").onerror = () => postMessage(0)';
    return {
      fetch: () => fetch(http, { mode: 'no-cors' }),
      xhr: () => { const request = new XMLHttpRequest(); request.open('GET', http, false); request.send(); },
      events: () => opened(new EventSource(http)),
      import: () => import(http),
      importScripts: () => importScripts(http),
      font: () => new FontFace('a', 'url(' + http + ')').load(),
      cache: async () => (await caches.open('a')).add(http),
      socket: () => opened(new WebSocket(ws)),
      stream: () => new WebSocketStream(ws).opened,
      transport: () => new WebTransport('https://' + host + ':' + udp + '/').ready,
      blobWorker: () => nested(URL.createObjectURL(new Blob([inner]))),
      dataWorker: () => nested('data:text/javascript,' + encodeURIComponent(inner)),
      peer: () => new RTCPeerConnection({ iceServers: [{ urls: 'stun:' + host + ':' + udp }] }),
      disk: async () => {
        const file = await (await navigator.storage.getDirectory()).getFileHandle('a', { create: true });
        (await file.createSyncAccessHandle()).write(new Uint8Array(1e6));
      },
    };
  };
  export function activate(port) {
    port.onmessage = async ({ data }) => {
      if (!data?.targets) return port.postMessage(data);
      const roads = data.targets.flatMap((target) => Object.entries(roadsTo(...target)));
      const ends = await Promise.allSettled(roads.map(async ([, go]) => go()));
      port.postMessage({ tried: roads.length, open: roads.filter((_, at) => ends[at].status === 'fulfilled').map(([name]) => name) });
    };
  }
`;

/**
 * Set once in `beforeAll` and shared by the tests. `pages` runs the small scripts above, while
 * `supervisor` has pages of its own with the built runtimes.
 */
let application: TestDesktop;
let opened: TestWindow;
let pages: PluginContainerPages;
let supervisor: PluginContainerSupervisor;
let folder: string;
let sample: BundledSample;
/** The local port of every connection that this process has accepted, and so of those to the host's own server. */
const accepted: number[] = [];
/**
 * Kept under a name, because `unsubscribe` needs the same function that was subscribed.
 */
const noteConnection = (event: unknown): void =>
  void accepted.push((event as { socket: { localPort: number } }).socket.localPort);

/**
 * Reads `application` and `folder` when called, so both must be set by then. The two sets of pages
 * share the browser and the folder, and differ in loader and runtimes.
 */
function pagesWith(loader: string, runtimes: PluginRuntimeAssets): PluginContainerPages {
  const { desktop } = application;
  return new PluginContainerPages({
    shell: {
      info: { name: 'Test', version: '1', packaged: false, engine: '', runtime: '' },
      session: (partition) => desktop.sessions.get(partition),
      createPage: (options) => desktop.createPage(options),
      channel: createChannel,
    },
    loader,
    runtimeDirectory: folder,
    runtimes,
    // Lets every feature through, whatever its source links to.
    linkageViolation: () => null,
  });
}

beforeAll(async () => {
  // Must come before the desktop starts, or the connection to the host's own server would be
  // missed, and the first test takes that server's port from `accepted[0]`.
  subscribe('net.server.socket', noteConnection);
  application = await startTestDesktop({ schemes: [PLUGIN_CONTAINER_SCHEME] });
  opened = await application.open();
  // The folder that holds this script becomes the runtime directory, as the records from
  // `runtimesOf` are looked up there.
  folder = dirname(application.script(RUNTIME_FILE, RUNTIME));
  pages = pagesWith(application.script('loader.js', LOADER), runtimesOf(RUNTIME));

  sample = await bundleSamplePlugin('commands', folder);
  // Builds into the same folder and gives the records of what it built, which the second set of
  // pages publishes.
  const runtimes = await buildRuntimeScripts(folder, CONTAINER_SCRIPTS);
  const builtPages = pagesWith(join(folder, 'container-loader.js'), runtimes);
  supervisor = new PluginContainerSupervisor({
    clock,
    profile: pluginContainerBudgetProfile(process.platform),
    spawn: (spec) => builtPages.spawn(spec),
    channel: createChannel,
    metrics: () => application.desktop.metrics(),
    // A UUID without its hyphens leaves 32 hexadecimal digits.
    partitionToken: () => randomUUID().replaceAll('-', ''),
    randomId: randomUUID,
    identifyWindow: () => opened.window.page.processId(),
  });
});
afterAll(async () => {
  unsubscribe('net.server.socket', noteConnection);
  // The supervisor goes first, while the browser that its containers run in is still there.
  await supervisor.dispose();
  await application.end();
});

/**
 * Opens a container without supervisor or broker, by the steps they would otherwise take, and
 * returns once the plugin has echoed. A test can therefore blame a later silence on what it did
 * itself.
 */
async function openContainer() {
  const spec = spawnSpec();
  const container = pages.spawn(spec);
  const pid = await container.ready;
  const session = { sessionId: crypto.randomUUID(), generation: 'a'.repeat(32), source: ENTRY };
  container.publishSession(session);
  const origin = toServedUrl(`${PLUGIN_CONTAINER_SCHEME}://${spec.host}`);
  const [own, handed] = createChannel();
  // Both addresses repeat the form under which the assets are published, with the digest of the
  // text. Should one differ, the module would not be found and the echo below would not come.
  const worker = `${origin}/runtime/worker/${digestOf(RUNTIME)}.mjs`;
  const entry = `${origin}/entry/${session.sessionId}/${session.generation}/${digestOf(ENTRY)}.mjs`;
  // The port travels with the message: the loader passes it to the new worker, and the worker to
  // `activate`.
  container.post({ worker, entry }, [handed]);
  const plugin = listenTo(own);
  // Bytes, and not just text, have to come back as they were sent.
  expect(await plugin.ask({ bytes: Uint8Array.of(1, 2) })).toEqual({ bytes: Uint8Array.of(1, 2) });
  return { spec, container, pid, plugin };
}

test('a module worker in a container echoes, finds no road to the network, and leaves no process', async () => {
  // Has to be read before `accepted` is emptied below.
  const hostPort = accepted[0] as number;
  // Dropping each socket at once does no harm to the check, since a connection is noted in
  // `accepted` as soon as it is made.
  const tcp = createServer((socket) => socket.destroy()).listen(0);
  // Bound to no address, a `udp6` socket also takes IPv4 packets where the system has both on one
  // socket, so one counter serves every target.
  const udp = createSocket({ type: 'udp6' }).bind(0);
  await Promise.all([once(tcp, 'listening'), once(udp, 'listening')]);
  let packets = 0;
  udp.on('message', () => packets++);
  const { spec, container, pid, plugin } = await openContainer();
  expect(commandLine(pid)).toContain('--type=renderer');
  // The plugin must not share a renderer with the application's window.
  expect(pid).not.toBe(await opened.window.page.processId());

  // Forgets the connections made while everything was set up, so that the comparison at the end
  // covers what the plugin tried.
  accepted.length = 0;
  const ports = [(tcp.address() as AddressInfo).port, udp.address().port];
  // By address and by name to the servers of this test, then to the host's own server, which is
  // the one known to be listening for the browser.
  const targets = [
    ['127.0.0.1', ...ports],
    ['localhost', ...ports],
    ['127.0.0.1', hostPort, ports[1]],
  ];
  // Fourteen roads to each of three targets make 42. A road also counts as closed when its
  // interface is missing or throws, so the counts at the end check from the other side that
  // nothing arrived.
  expect(await plugin.ask({ targets })).toEqual({ tried: 42, open: [] });
  // As root the expected `sandboxed` is false. Where `getuid` doesn't exist, as on Windows,
  // undefined differs from 0 and true is expected.
  expect(await pages.inspectPluginContainerContainmentForSmoke(spec.containerId)).toEqual({
    partition: spec.partition,
    sandboxed: process.getuid?.() !== 0,
    servedCsp: PLUGIN_CONTAINER_CONTENT_SECURITY_POLICY,
    fetchBlocked: true,
  });

  container.kill();
  await Promise.all([container.stopped, plugin.closed]);
  expect(isRunning(pid)).toBe(false);
  // The end of the process isn't enough: the container's browser context has to go too.
  expect((await application.desktop.protocol.browser.ask('Target.getBrowserContexts'))['browserContextIds']).toEqual(
    [],
  );
  // Compared after the container has gone, so that a connection tried late is counted as well.
  expect({ accepted, packets }).toEqual({ accepted: [], packets: 0 });
  tcp.close();
  udp.close();
});

test('a stalled container answers no ping while another works on, and can be ended', async () => {
  // Both containers have echoed before one is stalled, so a silence later comes from the stall.
  const [stalled, other] = await Promise.all([openContainer(), openContainer()]);
  expect(pages.stallPluginContainerForSmoke(stalled.spec.containerId)).toBe(true);
  // True for an answer, false for a refused ping or 500 ms of silence; the last argument of
  // `setTimeout` is what `resolve` receives.
  const isAnswered = (): Promise<unknown> =>
    Promise.race([
      stalled.container.ping()?.then(
        () => true,
        () => false,
      ),
      new Promise((resolve) => setTimeout(resolve, 500, false)),
    ]);
  // Polled, since a ping may still be answered before the stall takes hold.
  await expect.poll(isAnswered).toBe(false);
  // Needs no time limit of its own: if this ping got no answer, the test would run out of time.
  await other.container.ping();
  stalled.container.kill();
  await stalled.container.stopped;
  expect(isRunning(stalled.pid)).toBe(false);
  // Asked after the other container was ended, which shows that neither the stall nor the end
  // reached this one.
  expect(await other.plugin.ask('lives')).toBe('lives');
  other.container.kill();
  await other.container.stopped;
});

/**
 * Usable only after `beforeAll`, which sets `sample`.
 */
const read = (path: string): string => readFileSync(join(sample.folder, path), 'utf8');
const localeFor = (language: string) =>
  readPluginLocale(sample.manifest, language, { read: async (path) => read(path) });

/** Like a page's port, it starts when it gets a handler. */
function asPagePort(port: Port) {
  let handler: ((event: { data: unknown }) => void) | null = null;
  // Registered once, and looks the handler up at each message, so a handler set later takes over
  // without a second registration.
  port.onMessage((data) => handler?.({ data }));
  return {
    set onmessage(given: typeof handler) {
      // Stored before the port starts: a message that found no handler would be dropped. Setting
      // null later doesn't stop the port, and what arrives then is dropped too.
      handler = given;
      if (given) port.start();
    },
    postMessage: (message: unknown) => port.post(message),
    close: () => port.close(),
  };
}

/**
 * Runs the sample with the real supervisor and broker, and with simple answers for the rest of the
 * application. `changes` override the options, as a test does to shorten the command timeout.
 */
async function startSample(changes: { commandTimeoutMs?: number } = {}) {
  const { manifest } = sample;
  const { page } = opened.window;
  const placement = { product: false, packageKey: randomUUID(), isCurrent: () => true };
  const subject = { ...placement, manifest, installationId: 'installation' };
  // The surroundings put up no resistance: everything declared is allowed, and an effect on the
  // project simply runs. `as never` passes partial objects where the types ask for more.
  const { createBroker } = capturePluginContainerAuthority(page, 'principal', manifest.id, subject as never, {
    clock,
    dataPlane: new PluginDataPlane(() => {}),
    captureProject: () => ({ run: (effect: () => unknown) => effect(), assertCurrent() {} }) as never,
    resolveIssuedPrincipal: () => manifest.id,
    windowOwnerId: () => 'window',
    allowsDeclared: () => true,
    readPackageBytes: async () => null,
    onFenced() {},
    reportFailure() {},
  });
  async function open(claim: string) {
    // Filled by `deliver` while `supervisor.open` is under way and read after its answer, so the
    // ports must have been delivered by then.
    let delivered: readonly Port[] = [];
    const answer = await supervisor.open({
      claim,
      placement,
      createBroker,
      pluginId: manifest.id,
      workbench: {
        id: page.id,
        pid: () => page.knownProcessId,
        isDestroyed: () => false,
        deliver: (_delivery, ports) => (delivered = ports),
      },
      features: { ids: ['shout'], readSource: () => read('features/shout.js') },
      readSource: async () => read('main.js'),
      readComputeSource: async (name) => read(`workers/${name}.js`),
    });
    // A refusal becomes a thrown error, so that a failed start shows the supervisor's own reason.
    if (!answer.ok) throw new Error(answer.error);
    return { ...answer, ports: delivered.map(asPagePort) };
  }
  const options = {
    plugin: manifest,
    ...pluginWorkerDeclarations(manifest),
    language: 'ru',
    locale: await localeFor('ru'),
  };
  const side = windowSide(open, { ...options, ...changes }, manifest);
  // Registered before the activation, so that the runtime is finished even when activating fails.
  onTestFinished(() => side.runtime.finish());
  await side.runtime.activate();
  return side;
}

test('a sample calls, logs in the language of the moment, loads a feature and uses a compute worker', async () => {
  const { runtime, seen, ended } = await startSample();
  await runtime.ready(30_000);
  // The sample starts in Russian. The switch to English comes after this call, so the notice and
  // first log line checked below stay Russian while the feature answers in English.
  expect(await runtime.invoke('commands.greet')).toBe('Привет от примера');
  runtime.setLanguage('en', undefined, await localeFor('en'));
  expect(await runtime.invoke('commands.feature')).toBe('HELLO FROM THE SAMPLE');
  // The second call shows that the compute worker still answers after it has been used once.
  expect([await runtime.invoke('commands.sum'), await runtime.invoke('commands.sum')]).toEqual([42, 42]);
  await expect(runtime.invoke('commands.fail')).rejects.toThrow('The sample fails on purpose');
  expect(seen.notices).toEqual(['Привет от примера']);
  expect(seen.logs[0]).toBe('info: Привет от примера');
  await runtime.deactivateOnce();
  // An orderly end carries no reason, unlike those in the next two tests.
  expect(await ended).toBeUndefined();
});

test('an uncaught error puts the plugin in quarantine', async () => {
  const { runtime, ended } = await startSample();
  // How the command itself ends doesn't matter here; the verdict is what `ended` carries.
  await runtime.invoke('commands.crash').catch(() => null);
  expect(await ended).toMatchObject({ quarantine: true, message: expect.stringContaining('crashes on purpose') });
});

test('three commands that never answer close the plugin, and leave no container', async () => {
  const { runtime, ended } = await startSample({ commandTimeoutMs: 200 });
  // One after the other, so that three commands fail in a row. The 200 ms given above appear in
  // the message as 0.2s.
  for (let count = 0; count < 3; count++) await expect(runtime.invoke('commands.hang')).rejects.toThrow('within 0.2s');
  // Unlike the uncaught error, commands that hang close the plugin without quarantine.
  expect(await ended).toMatchObject({ quarantine: false, envelope: { code: 'plugin_circuit_open' } });
  // Polled, since the container may go a little after the plugin is closed. The snapshot covers
  // the whole supervisor, so containers left by earlier tests would show here too.
  await expect.poll(() => supervisor.snapshot()).toEqual([]);
});

// The last one, since it takes a process from the browser that all need.
test('when the network process dies a container ends and says so, the window’s ports go on, and a new one starts', async () => {
  const { container, pid, plugin } = await openContainer();
  // Makes the window echo on the port it is sent, as the plugin does on its own.
  await opened.run(
    `addEventListener('message', ({ ports: [port] }) => (port.onmessage = ({ data }) => port.postMessage(data)))`,
  );
  const [own, handed] = createChannel();
  opened.window.page.postMessage(null, [handed]);
  const window = listenTo(own);
  // Proves the echo works beforehand, so that the same question after the loss means something.
  await window.ask('before');
  // Registered before the process is ended, so that the reason can't be missed.
  const gone = new Promise((resolve) => container.onGone(resolve));
  // The search starts from this run's folder, to leave the network process of another browser
  // alone.
  endProcesses(processesWith(folder).filter((one) => commandLine(one).includes('NetworkService')));
  expect(await window.ask('after')).toBe('after');
  expect(await gone).toBe('disconnected');
  await Promise.all([container.stopped, plugin.closed]);
  expect(isRunning(pid)).toBe(false);
  // Needs no further expectation, because `openContainer` itself waits for an echo.
  await openContainer();
});
