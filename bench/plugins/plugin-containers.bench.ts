/*
 * Weighs a plugin's container against a bare hidden page with one echoing worker, in opening time,
 * idle memory and round trips. Both kinds of page come from the same test desktop and differ in
 * the loader script; only the plugin's side goes through a supervisor and a broker. The
 * comparisons build on each other: the rounds of the first leave behind the container, its pid and
 * the bare page that the later two measure, so their order matters.
 */
import { build, type BuildOptions } from 'esbuild';
import { randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { PLUGIN_CONTAINER_SCHEME } from '#contracts/plugin-api/workers/runtime-graph.ts';
import { capturePluginContainerAuthority } from '#core/main/plugin-host/runtime/broker/container-authority.ts';
import { PluginDataPlane } from '#core/main/plugin-host/runtime/broker/data-plane.ts';
import { pluginContainerBudgetProfile } from '#core/main/plugin-host/runtime/containers/pages/budget-profile.ts';
import { PluginContainerPages } from '#core/main/plugin-host/runtime/containers/pages/container-pages.ts';
import { spawnSpec } from '#core/main/plugin-host/runtime/containers/pages/testing.ts';
import { PluginContainerSupervisor } from '#core/main/plugin-host/runtime/containers/supervisor/supervisor.ts';
import { systemClock as clock } from '#core/shared/lifecycle/clock.ts';
import { createChannel } from '#shell/ports/host-port.ts';
import { startTestDesktop } from '#shell/testing/test-desktop.ts';
import { buildRuntimeScripts, CONTAINER_SCRIPTS } from '../../bin/runtime-scripts.mjs';
import type { Bench } from '../support/harness.ts';

const ROUND_TRIPS = 200;
const PLUGIN = `import { plugin } from '#test/plugins/client.ts';
  export const activate = plugin(({ command }) => command('empty', () => null));`;
/** A page with one module worker, which sends back what the host sends. */
const BARE_LOADER = `addEventListener('message', ({ data, ports: [port] }) => {
  const echo = new Blob(['onmessage = ({ data }) => postMessage(data)'], { type: 'text/javascript' });
  const worker = new Worker(URL.createObjectURL(echo), { type: 'module' });
  port.onmessage = (event) => worker.postMessage(event.data);
  worker.onmessage = (event) => port.postMessage(event.data);
  worker.postMessage({ ...data, type: 'loader-ready' });
}, { once: true });`;

async function bundle(options: BuildOptions): Promise<string> {
  return (await build({ ...options, bundle: true, write: false })).outputFiles[0]!.text;
}

/** What a plugin's container costs beside a bare hidden page. The manager's check of the package is left out. */
const bench: Bench = async (compare) => {
  const folder = mkdtempSync(join(tmpdir(), 'vorn-bench-'));
  const runtimes = await buildRuntimeScripts(folder, CONTAINER_SCRIPTS);
  const source = await bundle({ stdin: { contents: PLUGIN, resolveDir: import.meta.dirname }, format: 'esm' });
  const application = await startTestDesktop({ schemes: [PLUGIN_CONTAINER_SCHEME] });
  const { desktop } = application;
  const { window, run } = await application.open();
  const { page } = window;
  await run(await bundle({ entryPoints: [join(import.meta.dirname, '../pages/plugin-session.ts')], format: 'iife' }));
  await page.processId();
  const pagesWith = (loader: string) =>
    new PluginContainerPages({
      shell: {
        info: { name: 'Bench', version: '1', packaged: false, engine: '', runtime: '' },
        session: (partition) => desktop.sessions.get(partition),
        createPage: (options) => desktop.createPage(options),
        channel: createChannel,
      },
      loader,
      runtimeDirectory: folder,
      runtimes,
      linkageViolation: () => null,
    });
  const [pages, barePages] = [
    pagesWith(join(folder, 'container-loader.js')),
    pagesWith(application.script('bare.js', BARE_LOADER)),
  ];
  const supervisor = new PluginContainerSupervisor({
    clock,
    profile: pluginContainerBudgetProfile(process.platform),
    spawn: (spec) => pages.spawn(spec),
    channel: createChannel,
    metrics: () => desktop.metrics(),
    // A UUID has 36 characters, four of them dashes, so the token is 32 hexadecimal digits.
    partitionToken: () => randomUUID().replaceAll('-', ''),
    randomId: randomUUID,
  });
  const placement = { product: false, packageKey: 'bench', isCurrent: () => true };
  const { createBroker } = capturePluginContainerAuthority(page, '', 'bench', { ...placement, manifest: {} } as never, {
    clock,
    dataPlane: new PluginDataPlane(() => {}),
    captureProject: () => ({ run: (effect) => effect(), assertCurrent() {} }),
    resolveIssuedPrincipal: () => 'bench',
    windowOwnerId: () => 'window',
    allowsDeclared: () => true,
    readPackageBytes: () => Promise.resolve(null),
    onFenced() {},
    reportFailure() {},
  });

  let pid = 0;
  // Answers the milliseconds from the request to the supervisor until the window's session has
  // activated the plugin. The container of the round before is closed first, outside the measured
  // time.
  async function open(): Promise<number> {
    supervisor.closeWorkbench(page.id);
    // Waits for the closed container to leave the supervisor's count, looking every 10 ms, so that
    // its end does not overlap the opening being timed.
    while (supervisor.usage().unsignedContainers > 0) await new Promise((resolve) => setTimeout(resolve, 10));
    const start = performance.now();
    const answer = await supervisor.open({
      claim: randomUUID().replaceAll('-', ''),
      placement,
      createBroker,
      pluginId: 'bench',
      workbench: {
        id: page.id,
        pid: () => page.knownProcessId,
        isDestroyed: () => false,
        deliver: (delivery, ports) => page.postMessage(delivery, ports),
      },
      features: { ids: [], readSource: () => null },
      readSource: () => Promise.resolve(source),
      readComputeSource: () => null,
    });
    if (!answer.ok) throw new Error(answer.error);
    // The session object comes from the script run in the window above; the grants go in as JSON
    // because the call is sent as source text.
    await run(`await session.activate(${JSON.stringify(answer.grants)})`);
    // Kept for the memory comparison, which needs the container of the last round.
    ({ pid } = answer);
    return performance.now() - start;
  }

  let bare = barePages.spawn(spawnSpec());
  let echoed = (): void => {};
  // Replaces the bare page and answers the milliseconds the new one took to be ready. Waiting for
  // ready before the kill and for stopped after it keeps two pages from overlapping.
  async function openBare(): Promise<number> {
    await bare.ready;
    bare.kill();
    await bare.stopped;
    const start = performance.now();
    bare = barePages.spawn(spawnSpec());
    await bare.ready;
    // Each new page gets one handler that calls whatever echoed holds at that moment, so echo
    // swaps the variable and adds no handlers. The page spawned at the start has none, and echo
    // would wait on it forever; the opening comparison has to come first.
    bare.onMessage(() => echoed());
    return performance.now() - start;
  }

  // Sends one message at a time and waits for its return before the next, then answers the mean:
  // 200 trips in 100 ms give 0.5 ms.
  async function echo(): Promise<number> {
    const start = performance.now();
    for (let sent = 0; sent < ROUND_TRIPS; sent += 1) {
      await new Promise<void>((resolve) => {
        echoed = resolve;
        bare.post(sent);
      });
    }
    return (performance.now() - start) / ROUND_TRIPS;
  }

  // Turns KiB into MiB, so 51,200 reads as 50. A process missing from the metrics gives NaN, not a
  // zero that would pass for a tiny page.
  const memoryOf = (id: number): number =>
    (desktop.metrics().find((row) => row.pid === id)?.workingSetKiB ?? NaN) / 1024;
  const name = 'a bare hidden page';
  try {
    await compare({
      name: 'opening until activated',
      run: open,
      peer: { name, run: openBare },
      atMost: { ratio: 1.5 },
    });
    await new Promise((resolve) => setTimeout(resolve, 3000));
    await compare({
      name: "an idle container's own memory",
      run: () => memoryOf(pid),
      peer: { name, run: async () => memoryOf(await bare.ready) },
      unit: 'MiB',
      atMost: { ratio: 1.5 },
    });
    await compare({
      name: 'an empty command from the window and back',
      run: async () => Number(await run(`return session.commands(${ROUND_TRIPS})`)),
      peer: { name: `an echo from the host through ${name}`, run: echo },
      atMost: { ratio: 6 },
    });
  } finally {
    // The bare page and the supervisor end before the desktop they run in, and the folder goes
    // last because it holds the built runtime scripts.
    bare.kill();
    await supervisor.dispose();
    await application.end();
    rmSync(folder, { recursive: true });
  }
};
export default bench;
