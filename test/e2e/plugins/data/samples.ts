/** The application that all tests of plugins' data share: each part opens projects of its own. */
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { sampleNativeProfile } from '#contracts/plugin-api/native/testing.ts';
import { READY_ENTRY, versionOf } from '#core/main/plugin-host/packages/installation/testing.ts';
import { put } from '#core/main/plugin-host/packages/removal/testing.ts';
import { startApplication } from '../../../driver/application.ts';
import { makeFolder } from '../../../driver/fixture.ts';
import { freePort } from '../../../driver/free-port.ts';
import { projectsInTurn } from '../../../driver/projects.ts';
import { startOnce } from '../../../driver/start-once.ts';
import { bundleSamplePlugin } from '../../../plugins/bundle.ts';
import { bundleCourier, startCourierServer } from '../../../plugins/courier/server.ts';
import { bundleFreight } from '../../../plugins/freight/package.ts';
import { startStore } from '../../../plugins/freight/store.ts';

/** What the samples talk to. */
export const surroundings = startOnce(async () => {
  await using ends = new AsyncDisposableStack();
  const atEnd = (end: () => void): void => ends.defer(end);
  const [server, other] = [await startCourierServer(atEnd), await startCourierServer(atEnd)];
  const store = await startStore('', atEnd);
  const port = await freePort();
  const tools = makeFolder();
  atEnd(() => rmSync(tools, { recursive: true, force: true, maxRetries: 5 }));
  const started = ends.move();
  return {
    server,
    other,
    store,
    /** Where notebooks will be run. */
    port,
    tools,
    /** A pattern in this file kills the host just before it renames a file to a path that it finds. */
    order: join(tools, 'order'),
    [Symbol.asyncDispose]: () => started.disposeAsync(),
  };
});

/** Kills the host once. The programs that it starts know nothing of it. */
function killerScript(order: string): string {
  return `
    delete process.env.NODE_OPTIONS;
    const fs = require('node:fs');
    const order = ${JSON.stringify(order)};
    function renaming(to) {
      if (!fs.existsSync(order) || !new RegExp(fs.readFileSync(order, 'utf8')).test(to)) return;
      fs.unlinkSync(order);
      process.kill(process.pid, 'SIGKILL');
    }
    const [now, later] = [fs.renameSync, fs.promises.rename];
    fs.renameSync = (from, to) => (renaming(to), now(from, to));
    fs.promises.rename = (from, to) => (renaming(to), later(from, to));
    require('node:module').syncBuiltinESMExports();`;
}

/** A version of the plugin "notes" that changes what the one before has stored. */
export function migratingNotes(version: number, body: string): string {
  const migrations = [{ domain: 'storage', direction: 'forward', from: version - 1, to: version }];
  const main = `${READY_ENTRY}\nexport async function migrate(context) { ${body} }`;
  return versionOf('notes', `${version}.0.0`, { dataSchema: { versions: { storage: version }, migrations } }, main);
}

export const secondNotes = (): string =>
  migratingNotes(2, `await context.storage.write('note.txt', await context.storage.read('note.txt') + '!');`);

/** A shipped package that only the window acts for. */
function shippedPackage(id: string, members: object): string {
  const contributes = { commands: [{ id: 'run', title: 'Run' }] };
  const manifest = { id, name: id, version: '1.0.0', api: 3, main: 'main.js', activationEvents: ['onCommand:run'] };
  return makeFolder({
    'plugin.json': JSON.stringify({ ...manifest, contributes, ...members }),
    'main.js': 'export function activate() {}',
  });
}

function shippedPackages(): string[] {
  const output = { stdout: 'domain-text', stderr: 'domain-text' } as const;
  const slot = { id: 'key', title: 'Key', kind: 'utf8-text', scope: 'project', cardinality: 'single', maxBytes: 8192 };
  const operation = (id: string) => ({
    id,
    tool: id,
    argv: [{ binding: 'key' }],
    bindings: [{ id: 'key', kind: 'secret', sink: 'private-file', format: 'ssh-private-key' }],
    effect: 'read',
    cwd: 'none',
    stdin: 'none',
    stdout: { mode: 'text' },
    stderr: { mode: 'discard' },
  });
  const keys = shippedPackage('keys', {
    capabilities: ['exec', 'secrets', 'files-workspace'],
    secretSlots: [{ ...slot, importTextFormat: 'whole-text' }],
    nativeProfiles: [sampleNativeProfile({}, { output })],
    nativeOperations: {
      tools: [
        { id: 'show', command: 'ssh-keygen', argvPrefix: ['-y', '-f'] },
        { id: 'hold', command: 'node', argvPrefix: ['-e', 'setTimeout(String, 120000)'] },
      ],
      operations: [operation('show'), operation('hold')],
    },
  });
  const remote = {
    id: 'remote',
    mode: 'validated-parameter',
    parameterIds: ['remote-url'],
    targetPolicyIds: ['git-remote-url'],
  } as const;
  const network = { mode: 'declared', targets: [remote] } as const;
  const profile = sampleNativeProfile({}, { output, workingDirectory: 'bound-root', network });
  const git = shippedPackage('git', { capabilities: ['exec', 'files-workspace'], nativeProfiles: [profile] });
  return [keys, git, shippedPackage('reader', { capabilities: ['files'] })];
}

/** The courier as a part of the product, which also knows where notebooks will be run. */
async function shippedCourier(origin: string, jupyter: string): Promise<string> {
  const target = (address: string) =>
    ({ protocol: 'http:', hostname: '127.0.0.1', port: Number(new URL(address).port) }) as const;
  const placement = { type: 'header', name: 'authorization', scheme: 'raw' } as const;
  const scope = {
    id: 'jupyter',
    fixed: [jupyter],
    requestSecretSlots: [{ id: 'token', kind: 'utf8-text', placement }],
  } as const;
  const changes = {
    id: 'postman',
    capabilities: ['http', 'secrets', 'files', 'exec'],
    privateHttp: [origin, jupyter].map(target),
  } as const;
  return await bundleCourier({ origin }, { origin: jupyter }, changes, [scope]);
}

export const openProject = projectsInTurn(async (folder) => {
  const { server, other, store, port, tools, order } = await surroundings();
  const samples = await Promise.all([
    bundleSamplePlugin('vault', tools),
    bundleSamplePlugin('dials', tools, { capabilities: ['http'] }),
    bundleSamplePlugin('soundings', tools),
    bundleSamplePlugin('files', tools),
    bundleSamplePlugin('ledger', tools),
  ]);
  return startApplication({
    folder,
    builtinPackages: [
      ...samples.map((sample) => sample.folder),
      await shippedCourier(server.origin, `http://127.0.0.1:${port}`),
      ...shippedPackages(),
    ],
    // As somebody has installed them: nobody has switched them on yet.
    installedPackages: [secondNotes(), await bundleCourier(server, other), (await bundleFreight(store)).folder],
    environment: { NODE_OPTIONS: `--require ${put(join(tools, 'killer.cjs'), killerScript(order))}` },
  });
});
