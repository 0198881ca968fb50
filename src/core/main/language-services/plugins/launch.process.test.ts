/*
 * Starts plugin servers and adapters as real child processes, over ports that throw or answer
 * empty except where a test fills them in. `sidecarPorts` writes a script to a temporary folder
 * and records what the supervision hears; `nativePorts` builds on it and exchanges the sidecar for
 * a native profile with catalogue rows. Two tests go through a language host and wait for
 * diagnostics in its window, while the others call the launch functions directly.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { realpathSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { sampleNativeProfile } from '#contracts/plugin-api/native/testing.ts';
import { writeBuiltinDeployment } from '#product/main/declarations/builtin-deployment.ts';
import { writeFiles } from '#test/driver/fixture.ts';
import { temporaryFolder } from '../../filesystem/testing/temporary-folder.ts';
import { writePackage } from '../../plugin-host/packages/admission/testing.ts';
import { startLanguageHost } from '../testing/language-host.ts';
import { scriptedServer } from '../testing/scripted-setting.ts';
import { NO_PLUGIN_PROCESSES } from './contract.ts';
import { launchOfPluginAdapter, launchOfPluginServer, pluginAdapters, pluginServers } from './contributions.ts';
import type { PluginLaunchPorts } from './launch.ts';
import { admitNativeDebugAdapterCatalogue, admitNativeLanguageServerCatalogue } from './native-catalogues.ts';

/**
 * One plugin `p` with a server and an adapter that share the id `s` and the same start. The
 * language is declared as `Tide` with `.TD` and `td`, while the server asks for `tide`: the
 * configuration must match them regardless of case and come out with the single extension `td`.
 */
function declaring(start: object) {
  const row = { id: 's', start, transport: 'stdio' };
  const languages = [{ id: 'Tide', extensions: ['.TD', 'td'] }];
  const contributes = { languages, languageServers: [{ ...row, languages: ['tide'] }], debugAdapters: [row] };
  return () => [{ pluginId: 'p', manifest: { contributes } }];
}

/**
 * `provides` holds just the replaced ports, for a host that has the others itself; `ports` is the
 * full set for direct calls. Both share one supervision and one `close`, so their mocks count over
 * several starts.
 */
function sidecarPorts(script: string) {
  const scriptPath = join(temporaryFolder(), 'sidecar.mjs');
  writeFiles(join(scriptPath, '..'), { 'sidecar.mjs': script });
  const supervision = { recheck: vi.fn<() => void>(), onUnexpectedExit: vi.fn<() => void>() };
  const close = vi.fn<() => void>();
  const provides = {
    enabledManifests: declaring({ sidecar: 'main' }),
    prepareSidecarLaunch: async (pluginId: string, sidecarId: string) => ({
      pluginId,
      sidecarId,
      scriptPath,
      digest: '',
    }),
    sidecarSupervision: () => supervision,
    holdSidecarScript: async () => ({ close }),
  };
  // The launcher stays null from `NO_PLUGIN_PROCESSES`, so the script runs as a plain Node process
  // on Windows too.
  const ports: PluginLaunchPorts = { ...NO_PLUGIN_PROCESSES, ...provides, environment: {}, platform: process.platform };
  return { provides, ports, supervision, close };
}

test('a plugin’s sidecar serves its files in a window, and its orderly end is no crash', async () => {
  const [server, script] = scriptedServer('', { pushes: true }).args;
  // A sidecar is started without arguments, so the script sets the server's argument itself. The
  // import is dynamic because a static one would run the server before that assignment.
  const { provides, supervision } = sidecarPorts(`process.argv[2] = '${script}'; await import('${server}');`);
  const window = await startLanguageHost([]);
  window.features.join({ provides });
  await window.api.lspOpen({ ...window.documentOf('a.td', 'ebb'), languageId: 'tide' });
  await expect.poll(() => window.events.at(-1)).toMatchObject({ serverId: 'p/s', diagnostics: [{ message: 'ebb' }] });
  await window.api.lspDispose();
  expect(supervision.onUnexpectedExit).not.toHaveBeenCalled();
});

test('an adapter’s crash is counted, and a script that changed during its start is not handed out', async () => {
  const { ports, supervision, close } = sidecarPorts('process.stdin.on("data", () => process.exit(4));');
  expect(pluginServers(ports)[0]!.extensions).toEqual(['td']);
  const adapter = (await launchOfPluginAdapter(pluginAdapters(ports)[0]!, ports))!;
  // The write leaves the input open and nobody signals the child, so its exit with code 4 counts
  // as unexpected.
  (await adapter.spawn!([])).stdin.write('x');
  await expect.poll(() => supervision.onUnexpectedExit.mock.calls).toEqual([[4]]);
  // A start rechecks twice, before the spawn and after it. The first answer passes and the second
  // throws, so the refusal meets a child that is already running.
  supervision.recheck.mockReturnValueOnce().mockImplementationOnce(() => expect.unreachable('changed'));
  await expect(adapter.spawn!([])).rejects.toThrow('changed');
  // One close for each of the two starts: the hold is released after a failure as well.
  expect(close).toHaveBeenCalledTimes(2);
});

const PROFILE = { ok: true, authority: { output: { stdout: 'domain-text' } } } as const;
/**
 * The id field is left out because the two catalogues name it differently, and a row with a key
 * too many is refused.
 */
const ROW = { packageId: 'p', command: 'tool', argvPrefix: ['--stdio'] };

/**
 * `change` lies last, so a case can break a single step of an otherwise admitted launch. Preparing
 * and spawning still throw unless a test supplies them.
 */
function nativePorts(change: Partial<PluginLaunchPorts> = {}): PluginLaunchPorts {
  return {
    ...sidecarPorts('').ports,
    enabledManifests: declaring({ nativeProfile: 'tool' }),
    nativeLanguageServerCatalogue: () => admitNativeLanguageServerCatalogue([{ ...ROW, serverId: 's' }]),
    nativeDebugAdapterCatalogue: () => admitNativeDebugAdapterCatalogue([{ ...ROW, adapterId: 's' }]),
    resolveNativeProfile: () => PROFILE,
    admitServiceNativeProfile: () => ({}),
    ...change,
  };
}

// The title of a case is also the part of the message that it expects. A launch that slipped past
// the checks would reach `prepareServiceNativeLaunch`, whose error reads differently, so the case
// would still fail. The last row is refused for its extra `env` key, before any profile is
// resolved.
test.each<[string, Partial<PluginLaunchPorts>]>([
  ['s of p names no product language-server catalogue row', { nativeLanguageServerCatalogue: () => [] }],
  ['s of p: code — detail', { resolveNativeProfile: () => ({ ok: false, code: 'code', detail: 'detail' }) }],
  ['requires a signed profile', { resolveNativeProfile: () => ({ ...PROFILE, requiresSignature: true }) }],
  ['MAIN, got host-log', { resolveNativeProfile: () => ({ ok: true, authority: { output: { stdout: 'host-log' } } }) }],
  [
    'native profile: why',
    { admitServiceNativeProfile: () => ({ refusal: { code: 'no', boundary: { code: 'why' } } }) },
  ],
  [
    'server_catalogue_row',
    { nativeLanguageServerCatalogue: () => admitNativeLanguageServerCatalogue([{ ...ROW, serverId: 's', env: {} }]) },
  ],
])('a native server is refused: %s', async (message, change) => {
  const ports = nativePorts(change);
  await expect(launchOfPluginServer(pluginServers(ports)[0]!, '/w', ports)).rejects.toThrow(message);
});

test('only a native server gets the root, and a prepared launch ends with its process', async () => {
  const started: unknown[] = [];
  const dispose = vi.fn<() => Promise<void>>(async () => {});
  const ports = nativePorts({
    prepareServiceNativeLaunch: async () => ({ env: {}, dispose }),
    // Records the command that was asked for and runs `node -v` instead, a real process that soon
    // ends by itself.
    spawnServiceProcess: async ({ command, args }) => (
      started.push([command, ...args]),
      spawn(process.execPath, ['-v'])
    ),
  });
  // `/elsewhere` must leave no trace: the root was fixed as an argument when the launch was
  // resolved, and the native `spawn` takes no directory.
  const server = await (await launchOfPluginServer(pluginServers(ports)[0]!, '/w', ports)).spawn!('/elsewhere');
  // Unread output would hold back the `end` event, hence the `resume`.
  await once(server.stdout.resume(), 'end');
  await (await launchOfPluginAdapter(pluginAdapters(ports)[0]!, ports))!.spawn!([]);
  expect(started).toEqual([
    ['tool', '--stdio', '/w'],
    ['tool', '--stdio'],
  ]);
  // Disposal follows the exit of a process, which may come after the checks above. One call
  // belongs to the server and one to the adapter.
  await expect.poll(() => dispose.mock.calls.length).toBe(2);
});

test('a shipped plugin’s server is the program that the product names for it', async () => {
  const built = join(realpathSync(temporaryFolder()), 'dist');
  const start = { nativeProfile: 'service.start.tide' };
  const contributes = {
    languages: [{ id: 'tide', name: 'Tide', extensions: ['td'] }],
    languageServers: [{ id: 'native', languages: ['tide'], start, transport: 'stdio' }],
  };
  const platform = process.platform as 'linux';
  // The id must equal the `nativeProfile` of the start, and the platform the one on which the test
  // runs.
  const nativeProfiles = [sampleNativeProfile({ id: 'service.start.tide', surface: 'sidecar', platform })];
  writeBuiltinDeployment(built, [writePackage('tide', { capabilities: ['service'], contributes, nativeProfiles })]);
  const { command, args } = scriptedServer('', { pushes: true });
  // The row is found by plugin and declared server id together, `tide` and `native`. The plugin
  // itself names no command.
  const row = { packageId: 'tide', serverId: 'native', command, argvPrefix: args };
  const window = await startLanguageHost([], [], { pluginHost: { nativeLanguageServerCatalogue: [row] } }, built);
  await window.api.pluginsRuntimeList();
  const document = { ...window.documentOf('a.td', 'ebb'), languageId: 'tide' };
  await window.api.lspOpen(document);
  await expect
    .poll(() => window.events.at(-1))
    .toMatchObject({ serverId: 'tide/native', diagnostics: [{ message: 'ebb' }] });
});
