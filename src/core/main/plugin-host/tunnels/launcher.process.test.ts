import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { program } from '#test/program.ts';
import { createProcessExecution } from '../../platform/process/process-execution.ts';
import { PluginPrivateFiles } from '../secrets/private-files.ts';
import { pinTunnelSecret } from './identity.ts';
import { TunnelProviderLauncher, type TunnelLaunchPlan } from './launcher.ts';
import { osListenerOwnership, socketAccepts } from './sockets.ts';
import { codecOf, SAMPLE_TUNNEL_PROVIDER } from './testing.ts';

const HERE = '127.0.0.1';
const KEY = '-----BEGIN PRIVATE KEY-----\nAAAA\n-----END PRIVATE KEY-----';
/** Chooses its port itself and prints it, as `kubectl port-forward` does. */
const FORWARDER = `#!${process.execPath}
const { readFileSync, writeFileSync } = require('node:fs');
if (process.argv[2] === 'where') { console.log(process.cwd()); process.exit(); }
writeFileSync('seen', readFileSync(process.argv[2]));
const server = require('node:net').createServer().listen(0, '${HERE}', () =>
  console.log('Forwarding from ${HERE}:' + server.address().port + ' -> 80'));
`;

function setUp() {
  program('lsof');
  const directory = mkdtempSync(join(tmpdir(), 'vorn-tunnels-'));
  onTestFinished(() => rmSync(directory, { recursive: true }));
  const tool = join(directory, 'forwarder.cjs');
  writeFileSync(tool, FORWARDER);
  chmodSync(tool, 0o755);
  const { executeProcess: execute, spawnSupervisedProcess: spawn } = createProcessExecution();
  const admitted = {
    ok: true,
    value: { tool: 'kubectl', realPath: tool, version: '1', digest: '', team: null },
  } as const;
  const readSecret = (): string => KEY;
  const launcher = new TunnelProviderLauncher({
    bindings: { ensure: async () => admitted, recheck: async () => admitted },
    execute,
    spawn,
    readSecret,
    environment: () => ({}),
    owns: osListenerOwnership(execute),
    privateFiles: new PluginPrivateFiles(join(directory, 'private')),
  });
  const slot = { id: 'keys', title: 'Keys', kind: 'utf8-text', scope: 'machine', cardinality: 'record', maxRecords: 1 };
  const manifest = { secretSlots: [{ ...slot, maxBytes: 4096 }] };
  const selection = { slotId: 'keys', recordId: 'boat', format: 'native-private-key' } as const;
  const plan = {
    provider: { ...SAMPLE_TUNNEL_PROVIDER, readiness: { channel: 'stdout', maxChars: 4096, retain: 'head' } },
    codec: codecOf((operation, { output = '' }: { output?: string }) => {
      if (operation === 'tunnel.argv') return [{ resource: 'identity' }];
      const port = /:(\d+) ->/.exec(output)?.[1];
      return { ready: port !== undefined, port: port ? Number(port) : null };
    }),
    operation: { operationId: 'forward', class: 'local-forward' } as TunnelLaunchPlan['operation'],
    route: { class: 'local-forward', bindScope: 'loopback', family: 'ipv4', localPort: null },
    selection: {
      address: HERE,
      probeAddress: HERE,
      ownedAddress: HERE,
      shownAddress: HERE,
      listenPort: 1,
      portSelection: 'native',
      readiness: 'output',
    },
    binding: null,
    identity: pinTunnelSecret('kubernetes', manifest, selection, readSecret),
    directory,
  } satisfies TunnelLaunchPlan;
  return { launcher, plan, directory };
}

const { signal } = new AbortController();

test('a program that chooses its own port is ready once that port is its own, and its key goes with it', async () => {
  const { launcher, plan, directory } = setUp();
  const launch = await launcher.launch(plan, { signal });
  const { address, port } = await launch.ready;
  expect([address, await socketAccepts(HERE, port!, 1000)]).toEqual([HERE, true]);
  // OpenSSH can't read a last line without an end.
  expect(readFileSync(join(directory, 'seen'), 'utf8')).toBe(`${KEY}\n`);
  expect(JSON.parse(readFileSync(join(directory, 'private/receipts.json'), 'utf8'))).toHaveLength(1);
  expect(await launch.stop()).toBe('closed');
  expect(await socketAccepts(HERE, port!, 1000)).toBe(false);
  expect(JSON.parse(readFileSync(join(directory, 'private/receipts.json'), 'utf8'))).toEqual([]);

  const elsewhere = { ...plan, route: { ...plan.route, localPort: port! } };
  const wrong = await launcher.launch(elsewhere, { signal });
  await expect(wrong.ready).rejects.toThrow('tunnel_readiness_invalid');
  expect(await wrong.stop()).toBe('closed');
});

test('a query runs in a folder of its own, which is gone afterwards', async () => {
  const { launcher, plan } = setUp();
  const { stdout } = await launcher.query(plan.provider, ['where'], signal);
  expect(stdout).toMatch(/vorn-tunnel-query-/);
  expect(existsSync(stdout.trim())).toBe(false);
});
