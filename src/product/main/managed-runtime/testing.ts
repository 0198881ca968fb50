/** A stand-in for the runtime's program, which listens, answers and starts commands as that one does. */
import { execFileSync } from 'node:child_process';
import { chmodSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { onTestFinished } from 'vitest';
import { sampleNativeProfile } from '#contracts/plugin-api/native/testing.ts';
import { MANAGED_OPENCODE_NATIVE_PROFILE_ID } from '#contracts/plugin-api/native/profile-vocabulary.ts';
import { MANAGED_AGENT_RUNTIME_HOST_SERVICE_CONTRACT_DIGEST } from '#contracts/plugin-api/services/host-contracts.ts';
import { temporaryFolder } from '#core/main/filesystem/testing/temporary-folder.ts';
import { targetOf } from '#core/main/language-services/packages/testing.ts';
import { spawnDirectly } from '#core/main/platform/process/supervised-child.ts';
import { PluginPrivateListenerSupervisor } from '#core/main/plugin-host/runtime/listeners/supervisor.ts';
import { bundled } from '#test/bundled.ts';
import { MANAGED_RUNTIME_RELEASE } from './catalog.ts';
import { ManagedOpencodeHost, type ManagedOpencodeHostPorts } from './host.ts';
import { MANAGED_OPENCODE_VERSION } from './limits.ts';

/**
 * The text is a template, so the version is filled in here, while the doubled backslashes reach
 * the written program as single ones. A config whose `username` is `silent` keeps the process
 * alive without ever listening or printing its address, which lets a test see a start that never
 * becomes ready. A `/message` call first writes the files that the model's tool calls name, then
 * leaves a detached child running and answers its pid and the whole environment, so a test can
 * look at both.
 */
const PROGRAM = `
import { spawn } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { resolve } from 'node:path';
const version = '${MANAGED_OPENCODE_VERSION}';
const [, , command] = process.argv;
if (command === '--version') { console.log(version); process.exit(0); }
if (command === 'attach') { console.log('view of ' + process.argv.slice(3).join(' ')); process.exit(0); }
const fill = (text) => text.replace(/\\{env:([^}]+)\\}/g, (_, name) => process.env[name] || '');
const config = JSON.parse(fill(readFileSync(process.env.OPENCODE_CONFIG, 'utf8')));
// Writes what the model tells it to.
async function work(directory) {
  const [provider] = Object.values(config.provider ?? {});
  const request = { method: 'POST', body: JSON.stringify({ tools: [{}] }) };
  const said = await fetch(provider?.options?.baseURL + '/chat/completions', request).then((reply) => reply.text(), () => '');
  const chunks = said.split('\\n').filter((line) => line.startsWith('data: {')).map((line) => JSON.parse(line.slice(6)));
  for (const call of chunks.flatMap(({ choices }) => choices[0]?.delta.tool_calls ?? [])) {
    const { filePath, content } = JSON.parse(call.function.arguments);
    writeFileSync(resolve(directory, filePath), content);
  }
}
const authorization = 'Basic ' + Buffer.from('opencode:' + process.env.OPENCODE_SERVER_PASSWORD).toString('base64');
if (config.username === 'silent') setInterval(() => {}, 1000);
else createServer(async (request, response) => {
  const answer = (status, value) => response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(value));
  if (request.headers.authorization !== authorization) return answer(401, {});
  const url = new URL(request.url, 'http://here');
  let body = '';
  for await (const chunk of request) body += chunk;
  if (url.pathname === '/global/health') return answer(200, { healthy: true, version });
  if (url.pathname === '/provider') return answer(200, { all: Object.entries(config.provider ?? {}).map(([id, row]) => ({ id, key: row.options?.apiKey, ...row })) });
  if (url.pathname.endsWith('/message')) {
    await work(url.searchParams.get('directory') ?? '.');
    const child = spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)'], { detached: true, stdio: 'ignore' });
    return answer(200, { pid: child.pid, directory: url.searchParams.get('directory'), environment: process.env });
  }
  answer(200, { id: 'ses_1', directory: url.searchParams.get('directory') });
}).listen(0, '127.0.0.1', function () {
  console.log('opencode server listening on http://127.0.0.1:' + this.address().port);
});
`;

/**
 * Names under `.invalid` are reserved and never resolve, so a download that is not redirected to a
 * local registry fails instead of reaching a real one.
 */
export const RUNTIME_RELEASE = { ...MANAGED_RUNTIME_RELEASE, registryOrigin: 'https://packages.invalid' } as const;

/** A catalogue that has the same archive for every kind of machine. */
export function runtimeCatalogue(
  archive: Buffer,
  version: string,
  unpacked: { readonly size: number; readonly files: number },
  registryOrigin: string = RUNTIME_RELEASE.registryOrigin,
) {
  // Each platform gets a target built from the same bytes, so a test's archive matches whichever
  // machine runs it. Only the package name, the address and the executable's path differ.
  const targets = Object.entries(RUNTIME_RELEASE.platformPackages).map(([name, platformPackage]) => {
    // Only the Windows entry asks for the `.exe` path. An archive from `packRuntime` holds
    // `bin/opencode` alone, so it does not meet that entry's `requiredPaths`.
    const executable = name === 'win32-x64' ? 'bin/opencode.exe' : 'bin/opencode';
    // One leading folder is stripped on unpacking, so `package/bin/opencode` in the archive
    // becomes the `bin/opencode` that `requiredPaths` looks for. The size and file count serve
    // both as ceilings and as the manifest's upstream figures, and so stay equal.
    const target = targetOf(archive, {
      url: `${registryOrigin}/${platformPackage}/-/${platformPackage}-${version}.tgz`,
      stripComponents: 1,
      maxUnpackedSize: unpacked.size,
      maxEntries: unpacked.files,
      requiredPaths: [executable, 'package.json'],
      runtimeManifest: {
        kind: 'managed-executable',
        alias: 'vorn-opencode',
        wrapperPackage: 'opencode-ai',
        wrapperVersion: version,
        platformPackage,
        platformVersion: version,
        license: 'MIT',
        executable,
        registryIntegrity: 'sha512-abc+/==',
        registryShasum: 'a'.repeat(40),
        upstreamUnpackedSize: unpacked.size,
        upstreamFileCount: unpacked.files,
      },
    });
    return [name, target];
  });
  return {
    schemaVersion: 1,
    release: `opencode-ai@${version}`,
    servers: { 'vorn-opencode': { packageId: 'vorn-opencode' } },
    packages: { 'vorn-opencode': { version, targets: Object.fromEntries(targets) as Record<string, object> } },
  };
}

/** Packs an installed runtime as the registry has it. Answers its file and its catalogue. */
export function packRuntime(installed: string, registryOrigin?: string) {
  const file = join(temporaryFolder(), 'opencode.tgz');
  // The transform puts `package/` before each name, which is the folder that `stripComponents: 1`
  // takes off again. It is an option of GNU tar, so another tar may refuse it. Compression is at
  // its fastest level, since the executable can be large.
  const packing = ['-C', installed, '--use-compress-program=gzip -1', '--transform=s,^,package/,'];
  execFileSync('tar', [...packing, '-cf', file, 'package.json', 'bin/opencode']);
  // `files` matches the two names packed above and has to rise with them. `size` is a ceiling of
  // 209,715,200 bytes and not a measurement, so a larger executable needs a larger figure.
  const unpacked = { size: 200 * 1024 * 1024, files: 2 };
  return { file, catalogue: runtimeCatalogue(readFileSync(file), MANAGED_OPENCODE_VERSION, unpacked, registryOrigin) };
}

/** In a folder of its own, or in `parent`. */
export function standInRuntime(parent?: string) {
  // With a `parent` the folder is always `runtime` below it, so a second call with the same parent
  // writes over the first one's files.
  const root = parent === undefined ? temporaryFolder() : join(parent, 'runtime');
  const executable = join(root, 'bin/opencode');
  mkdirSync(join(root, 'bin'), { recursive: true });
  // The `.mjs` ending makes Node read the text as an ES module, which its `import` lines and its
  // top-level code need.
  writeFileSync(join(root, 'bin/main.mjs'), PROGRAM);
  // `exec` puts Node in the place of the shell, so the pid that the host spawned is the program
  // itself and a signal reaches it directly. `"$@"` hands on the arguments unsplit, which makes
  // the first of them `process.argv[2]`, the `command` that the program reads.
  writeFileSync(executable, `#!/bin/sh\nexec "${process.execPath}" "${join(root, 'bin/main.mjs')}" "$@"\n`);
  // A newly written file is not executable, and spawning it would fail without this.
  chmodSync(executable, 0o755);
  const manifestPath = join(root, 'manifest.json');
  writeFileSync(manifestPath, '{}');
  writeFileSync(join(root, 'package.json'), '{}');
  // Node's own names joined, such as `linux-x64` or `darwin-arm64`.
  const target = `${process.platform}-${process.arch}`;
  return { alias: 'vorn-opencode', version: MANAGED_OPENCODE_VERSION, target, root, manifestPath, executable };
}

/** Under which a plugin may ask for the runtime. */
export const RUNTIME_PROFILE = sampleNativeProfile(
  { id: MANAGED_OPENCODE_NATIVE_PROFILE_ID, surface: 'process' },
  {
    catalogueContractDigest: MANAGED_AGENT_RUNTIME_HOST_SERVICE_CONTRACT_DIGEST,
    network: {
      mode: 'declared',
      targets: [
        {
          id: 'model',
          mode: 'validated-parameter',
          parameterIds: ['config'],
          targetPolicyIds: ['managed-opencode-http'],
        },
      ],
    },
    listener: {
      mode: 'private-service',
      bind: 'numeric-loopback',
      exposure: 'main-proxy-only',
      authentication: 'per-launch-secret',
      readiness: 'authenticated-health',
      lifetime: 'process',
      ownerScope: 'plugin-generation',
      protocolContractDigest: MANAGED_AGENT_RUNTIME_HOST_SERVICE_CONTRACT_DIGEST,
      port: { mode: 'auto', min: 1024, max: 65_535, acquisition: 'tool-auto-reported' },
    },
  },
);

/**
 * Command and script, in the order in which they are spawned: the running Node, then the keeper's
 * bundled entry.
 */
export const KEEPER = [
  process.execPath,
  fileURLToPath(bundled(new URL('../../../runtime/agent-keeper/process/main.ts', import.meta.url))),
] as const;

export function startRuntimeHost(ports: Partial<ManagedOpencodeHostPorts> = {}) {
  const root = temporaryFolder();
  const identity = standInRuntime();
  const privateListeners = new PluginPrivateListenerSupervisor();
  const host = new ManagedOpencodeHost({
    spawn: spawnDirectly,
    fetch,
    keeper: KEEPER,
    environment: { PATH: process.env['PATH'], SECRET_OF_MINE: 'mine' },
    identity: () => Promise.resolve(identity),
    registry: () => null,
    nativeProfile: () => RUNTIME_PROFILE.profile.listener as never,
    privateListeners,
    root: () => root,
    ...ports,
  });
  // Runs even when the test fails, so the host is disposed of in either case. A test that has
  // disposed of it already causes a second call.
  onTestFinished(() => host.dispose());
  return { host, root, identity, privateListeners };
}

/**
 * `attempt` has to be there as null, since the owner check refuses a workspace scope that lacks
 * the member.
 */
export const WORKSPACE_OWNER = { instanceId: 'one', scope: 'workspace', attempt: null } as const;

export function startRequest(change: object = {}) {
  return {
    configurationId: 'first',
    owner: WORKSPACE_OWNER,
    profileId: 'default',
    config: {
      provider: {
        local: {
          npm: '@ai-sdk/openai-compatible',
          options: { baseURL: 'http://127.0.0.1:9/v1', apiKey: '{env:VORN_MODEL_API_KEY}' },
          models: { small: { name: 'Small' } },
        },
      },
    },
    instructions: 'Be kind.',
    secrets: { VORN_MODEL_API_KEY: { key: 'model' } },
    ...change,
  };
}
