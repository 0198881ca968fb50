/*
 * Measures how long a tunnel takes to open through the plugin host's broker, beside a bare `ssh`
 * process with the same kind of forward. Both talk to one local SSH server that lives as long as
 * the bench. `composeTunnels` wires the broker up once, with stubs for the window, the plugin
 * registry and the person, and hands back a function that opens and closes one tunnel per round.
 * `openBare` starts and ends a process of its own each time.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { createProcessExecution } from '#core/main/platform/process/process-execution.ts';
import {
  capturePluginUtilityCodec,
  createPluginHostSourceParser,
  forkUtilityWorker,
} from '#core/main/plugin-host/runtime/workers/pools.ts';
import { PluginPrivateFiles } from '#core/main/plugin-host/secrets/private-files.ts';
import { createNativeUsageToolBindings } from '#core/main/plugin-host/services/usage/tools.ts';
import { createTunnelEffects } from '#core/main/plugin-host/tunnels/broker-ports.ts';
import { PluginTunnelBroker } from '#core/main/plugin-host/tunnels/broker.ts';
import { compileTunnelCatalogue } from '#core/main/plugin-host/tunnels/catalogue.ts';
import { minimalTunnelEnvironment, TunnelProviderLauncher } from '#core/main/plugin-host/tunnels/launcher.ts';
import { osListenerOwnership } from '#core/main/plugin-host/tunnels/sockets.ts';
import { PRODUCT_TUNNEL_PROVIDER_ASSETS } from '#product/shared/tunnel-providers.ts';
import { forkUtilityProcess } from '#shell/services/utility-process.ts';
import { makeFolder } from '#test/driver/fixture.ts';
import { freePort } from '#test/driver/free-port.ts';
import { bundleSsh, SSH_TUNNEL_ASSETS } from '#test/plugins/ssh/package.ts';
import { accepts, startSshServer, type SshServer } from '#test/plugins/ssh/server.ts';
import type { Bench } from '../support/harness.ts';

/**
 * Names the one saved profile. The profile's `id` and the request's `sourceId` must both be this
 * value, or the request would point at nothing in `profiles.json`.
 */
const SOURCE = 'profile-0123456789ab-0123456789ab';

const bench: Bench = async (compare) => {
  const folder = makeFolder();
  const server = await startSshServer();
  try {
    // Bundling the package and wiring up the broker happen here, before the rounds, and so cost
    // the measurement nothing.
    const openTunnel = await composeTunnels(folder, server);
    await compare({
      name: 'from “Open” to the route of a tunnel',
      run: openTunnel,
      peer: { name: 'ssh -N -L until its port accepts', run: () => openBare(folder, server) },
      rounds: 11,
      atMost: { ratio: 5 },
    });
  } finally {
    server.end();
    rmSync(folder, { recursive: true });
  }
};
export default bench;

/**
 * Counts from the start of the process until the forwarded port accepts a connection. Choosing a
 * free port and ending the process stay outside the figure.
 */
async function openBare(folder: string, { port, user, keyFile }: SshServer): Promise<number> {
  const local = await freePort();
  // No option may wait for a person: `BatchMode` turns prompts off, and `accept-new` stores the
  // unknown host key in the bench's own folder at the first connection and checks against it
  // later.
  const options = ['BatchMode=yes', 'StrictHostKeyChecking=accept-new', `UserKnownHostsFile=${folder}/known`];
  // `-F /dev/null` keeps the user's own configuration from changing what is measured, and `-N`
  // asks for a forward without a remote command.
  const argv = ['-N', '-F', '/dev/null', '-p', String(port), '-i', keyFile, ...options.flatMap((one) => ['-o', one])];
  const start = performance.now();
  const ssh = spawn('ssh', [...argv, '-L', `127.0.0.1:${local}:127.0.0.1:${port}`, `${user}@127.0.0.1`]);
  // The port is tried again after 5 ms, so the figure can be late by about that much.
  while (!(await accepts(local))) await new Promise((resolve) => setTimeout(resolve, 5));
  const took = performance.now() - start;
  ssh.kill();
  // Waits for the end, so that a dying process does not run into the next round.
  await once(ssh, 'exit');
  return took;
}

/** The host's own way, with a person who answers at once. */
async function composeTunnels(folder: string, server: SshServer): Promise<() => Promise<number>> {
  const packageFolder = await bundleSsh(folder);
  const entry = join(packageFolder, 'codec.mjs');
  // The forward leads back to the SSH server's own port, as the peer's `-L` does, so no further
  // service has to run.
  const forward = { kind: 'local', remoteHost: '127.0.0.1', remotePort: server.port };
  const item = { id: SOURCE, host: '127.0.0.1', port: server.port, user: server.user, identity: 'boat' };
  const items = [{ ...item, forwards: [forward] }];
  writeFileSync(join(folder, 'profiles.json'), JSON.stringify({ schemaVersion: 2, items }));
  const slot = { id: 'keys', title: 'Keys', kind: 'utf8-text', scope: 'machine', cardinality: 'record', maxRecords: 1 };
  const manifest = { name: 'Ferry', secretSlots: [{ ...slot, maxBytes: 4096 }] } as unknown as PluginManifest;
  // All lifecycle hooks are empty, and each `acquire` returns this same object: the bundled codec
  // stays unchanged in its folder until the bench removes it.
  const launch = { entry, assertCurrent() {}, afterSpawn() {}, close() {} };
  const operations = ['tunnel.resolve', 'tunnel.argv', 'tunnel.readiness'];
  const packages = {
    bindProductConfigCodecFor() {},
    captureHostCodec: () => ({ entry, operations, assertCurrent() {}, acquire: () => launch }),
  };
  // The worker script comes from `dist`, so a build has to exist before this bench can run.
  const pool = createPluginHostSourceParser(packages, {
    script: join(import.meta.dirname, '../../dist/runtime/utility-worker.mjs'),
    spawn: forkUtilityWorker({ fork: forkUtilityProcess }),
  });
  const { executeProcess: execute, spawnSupervisedProcess } = createProcessExecution();
  // Returns the server's key whatever is asked for. The effects and the launcher both read it.
  const readSecret = (): string => server.key;
  const subject = { packageId: 'ssh', installationId: 'i', packageDigest: 'd', generation: 1, windowId: 1 };
  // Shared by `show`, which sets it, and the returned function, which reads it after `start`. It
  // is right just because `start` asks the person in each round; without a question, the time
  // would count from an older answer.
  let answeredAt = 0;
  const effects = createTunnelEffects({
    catalogue: compileTunnelCatalogue({
      tunnelOperationAssets: SSH_TUNNEL_ASSETS,
      tunnelProviderAssets: PRODUCT_TUNNEL_PROVIDER_ASSETS,
    }),
    plugins: {
      admittedManifest: () => manifest,
      localizedManifest: () => manifest,
      isBuiltin: () => true,
      allows: () => true,
      // Digest, identity and generation repeat the values in `subject`, so that the owner of the
      // request and the installed plugin agree. Change them together.
      packageDigest: () => 'd',
      installationIdentity: () => 'i',
      installGeneration: () => 1,
      pluginDataDir: () => folder,
    },
    codec: (id) => capturePluginUtilityCodec(pool, packages, id, 'tunnel-provider'),
    readSecret,
    launcher: new TunnelProviderLauncher({
      bindings: createNativeUsageToolBindings({ execute }),
      execute,
      spawn: spawnSupervisedProcess,
      readSecret,
      environment: () => minimalTunnelEnvironment(process.env),
      owns: osListenerOwnership(execute),
      privateFiles: new PluginPrivateFiles(join(folder, 'private')),
    }),
    onDispatchedEffect() {},
    pageOf: () => ({ destroyed: false }) as never,
    windowFor: () => ({}) as never,
    // Stands for the person: notes the moment and answers with 0 at once, so no time to think gets
    // into the figure.
    show() {
      answeredAt = performance.now();
      return Promise.resolve(0);
    },
  });
  const broker = new PluginTunnelBroker({ ...effects, isOwnerCurrent: () => true });
  const owner = { ...subject, principalId: 'p' };
  const request = { localToolId: 'ssh', operationId: 'ssh.open', targetId: 'saved', params: { sourceId: SOURCE } };
  // Opens one tunnel and returns the time from the answer to the resolved `start`. What the broker
  // does before its question is not counted.
  return async () => {
    const { tunnel } = await broker.start(owner, request);
    const took = performance.now() - answeredAt;
    // Closes after the time is taken, and before the next round asks for the same profile again.
    await broker.close(owner, tunnel);
    return took;
  };
}
