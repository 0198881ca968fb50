/*
 * Measures how long the managed host needs to start the agent program, beside the time the same
 * program needs when it is started directly and asked for its health. The executable is looked up
 * first, and without it nothing is measured. Each round stops what it started outside the measured
 * time, so the rounds do not overlap. The host keeps its state in one folder and the bare program
 * gets another as its home.
 */
import { existsSync, realpathSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { spawnDirectly } from '#core/main/platform/process/supervised-child.ts';
import { PluginPrivateListenerSupervisor } from '#core/main/plugin-host/runtime/listeners/supervisor.ts';
import { ManagedOpencodeHost } from '#product/main/managed-runtime/host.ts';
import { MANAGED_OPENCODE_VERSION } from '#product/main/managed-runtime/limits.ts';
import { KEEPER, RUNTIME_PROFILE, startRequest } from '#product/main/managed-runtime/testing.ts';
import { makeFolder } from '#test/driver/fixture.ts';
import type { Bench } from '../support/harness.ts';

/**
 * The operator || also passes over an empty variable, so the folder .cache in the home is taken
 * then as well.
 */
const CACHE = join(process.env['XDG_CACHE_HOME'] || join(homedir(), '.cache'), 'vorn-agent-tools/programs');
const OWNER = { ownerId: 'window', pluginId: 'agents' };

/** The runtime itself, with a home of its own, from a plugin's call until it serves. */
const bench: Bench = async (compare) => {
  const program = join(process.env['VORN_AGENT_TOOLS'] ?? CACHE, 'opencode');
  if (!existsSync(program)) {
    console.log('The runtime is not there: npm run test:agents brings it.');
    return;
  }
  // The root is found two levels above the real file. From a link, the same two steps would lead
  // to another place.
  const executable = realpathSync(program);
  const root = dirname(dirname(executable));
  const target = `${process.platform}-${process.arch}`;
  const version = MANAGED_OPENCODE_VERSION;
  const identity = { alias: 'vorn-opencode', version, target, root, manifestPath: executable, executable } as const;
  const state = makeFolder();
  const host = new ManagedOpencodeHost({
    spawn: spawnDirectly,
    fetch,
    keeper: KEEPER,
    environment: { PATH: process.env['PATH'] },
    identity: () => Promise.resolve(identity),
    registry: () => null,
    nativeProfile: () => RUNTIME_PROFILE.profile.listener as never,
    privateListeners: new PluginPrivateListenerSupervisor(),
    root: () => state,
  });

  const home = makeFolder();
  const document = join(home, 'config.json');
  const { config } = startRequest();
  writeFileSync(document, JSON.stringify({ ...config, enabled_providers: ['local'] }));
  // Each name becomes a variable set to 1, such as OPENCODE_DISABLE_AUTOUPDATE=1.
  const switches = ['PROJECT_CONFIG', 'AUTOUPDATE', 'MODELS_FETCH', 'LSP_DOWNLOAD', 'DEFAULT_PLUGINS'];
  const env = {
    HOME: home,
    PATH: process.env['PATH'],
    OPENCODE_CONFIG: document,
    ...Object.fromEntries(switches.map((name) => [`OPENCODE_DISABLE_${name}`, '1'])),
  };

  async function startBare(): Promise<number> {
    const start = performance.now();
    // Port 0 lets the system choose a free one, so the address is known only from what the program
    // prints.
    const child = spawnDirectly(executable, ['serve', '--hostname', '127.0.0.1', '--port', '0', '--pure'], {
      cwd: home,
      env,
      stdio: ['ignore', 'pipe'],
    });
    const address = await new Promise<string>((resolve) => {
      let shown = '';
      child.stdout!.on('data', (chunk: Buffer) => {
        shown += chunk.toString();
        const [found] = /http:\/\/[\d.:]+/.exec(shown) ?? [];
        if (found !== undefined) resolve(found);
      });
    });
    // A refused connection counts as not healthy yet. Without the second handler the first early
    // question would end the round with an error.
    const isHealthy = () =>
      fetch(`${address}/global/health`).then(
        ({ ok }) => ok,
        () => false,
      );
    // The pause of 5 ms keeps the questions from crowding a program that is still starting, and
    // makes the measured time late by about that much at most.
    while (!(await isHealthy())) await pause(5);
    const time = performance.now() - start;
    // The listener is there before the kill, so the exit cannot be missed, and the next round
    // begins only after this process is gone.
    const ended = new Promise((resolve) => child.once('exit', resolve));
    child.kill();
    await ended;
    return time;
  }

  await compare({
    name: 'start the agent runtime until it serves',
    async run() {
      const start = performance.now();
      await host.start(OWNER, startRequest(), () => 'made-up-key');
      const time = performance.now() - start;
      // Stopping is not timed, but the next round needs it: its start has to begin with nothing
      // running for this owner.
      await host.stop(OWNER);
      return time;
    },
    peer: { name: 'bare program until its first health answer', run: startBare },
    atMost: { ratio: 1.3 },
  });
  await host.dispose();
};

export default bench;
