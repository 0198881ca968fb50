import { execFileSync } from 'node:child_process';
import { generateKeyPairSync } from 'node:crypto';
import { appendFileSync, existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it, vi } from 'vitest';
import type {
  PluginNativeBindingSlot,
  PluginNativeOperation,
} from '#contracts/plugin-api/native/operations/vocabulary.ts';
import { QUIET_AUTHORITY } from '#contracts/plugin-api/native/testing.ts';
import { createResourceScope } from '#core/shared/lifecycle/resource-scope.ts';
import { makeFolder } from '#test/driver/fixture.ts';
import { ExternalToolBindings } from '../../../platform/process/tools/external-tool-bindings.ts';
import { createProcessExecution } from '../../../platform/process/process-execution.ts';
import { spawnDirectly } from '../../../platform/process/supervised-child.ts';
import { PluginTextStreamRegistry } from '../../resources/streams/registry.ts';
import { PluginTextStreamRoom } from '../../resources/streams/room.ts';
import type { NativeProjectorClient, NativeRunnerPorts } from './contract.ts';
import { confirmNativeEntityBindings, renderNativeEntityBindings, stampNativeEntities } from './entities/bindings.ts';
import { kubernetesContextGeneration } from './entities/generations.ts';
import { PluginNativeExecTurns } from './launch/exec-turns.ts';
import { isSignedGitIndexCommit } from './launch/git-index-commit.ts';
import { admitAgentSessionLaunch, assertAgentSessionPermit } from './launch/session-admission.ts';
import { classifySshPrivateKey } from './launch/ssh-key.ts';
import { foldForOutput, rootedNativeOutputScrubber } from './output/fold.ts';
import { routeSignedNativeOutput } from './output/routing.ts';
import { rootedStreamFold } from './output/stream-fold.ts';
import { ObjectBoundaries, signedStreamProjection } from './output/stream-projection.ts';
import { PluginProcessQuota } from './quota.ts';
import { PluginNativeOperationRunner } from './runner.ts';
import { gitProvider } from './testing.ts';

const streamRegistry = () => new PluginTextStreamRegistry(new PluginTextStreamRoom());

describe('folding', () => {
  it.each([
    ['linux', '/work/proj/', '/work/proj/src/a.c:3 in /work/proj and /work/projects/x', 'src/a.c:3 in . and <path>/x'],
    ['linux', '/work/proj', '/home/ann, /home/ann/notes/x.txt, /usr/lib/a.so', '~, <path>/x.txt, /usr/lib/a.so'],
    ['linux', '/app', '/usr/src/app/x.js /app/home/ann/x.c', '/usr/src/app/x.js home/ann/x.c'],
    ['linux', '/my work', '-I/my work/a \x1b[31m/my work/b "/my work/c\\"\\n/my work/d', '-Ia \x1b[31mb "c\\"\\nd'],
    [
      'linux',
      '/work',
      'https://host/a/b </div> a/work/b file:///opt/x/y',
      'https://host/a/b </div> a/work/b file://<path>/y',
    ],
    ['darwin', '/var/folders/p', '/private/var/folders/p/a', 'a'],
    [
      'win32',
      'C:\\Work\\Proj',
      'c:/work/proj/a "C:\\\\Work\\\\Proj\\\\s\\\\b" D:\\x\\y C:\\Program Files\\z',
      'a "s/b" <path>/y C:\\Program Files\\z',
    ],
  ] as const)('on %s under %s, whole and in any two pieces: %j', (platform, rootPath, text, folded) => {
    const fold = rootedNativeOutputScrubber({ rootPath, home: '/home/ann', platform });
    expect(fold(text)).toBe(folded);
    for (let cut = 0; cut < text.length; cut += 1) {
      const stream = rootedStreamFold(fold);
      const pieces = [text.slice(0, cut), text.slice(cut)].map((piece) => stream.push(Buffer.from(piece)));
      expect([...pieces, stream.flush()].join('')).toBe(folded);
    }
  });

  it("leaves unknown paths in a file's content, holds back little, and stops at bad bytes", () => {
    const fold = rootedNativeOutputScrubber({ rootPath: '/work', home: '/' });
    expect(foldForOutput({ mode: 'text', fold: 'known-locations' }, fold)!('/work/a /opt/b/c')).toBe('a /opt/b/c');
    const stream = rootedStreamFold(fold);
    expect(stream.push(Buffer.alloc(100_000, 'x'))!.length).toBeGreaterThan(99_000);
    expect([stream.push(Uint8Array.of(0xff)), stream.flush()]).toEqual([null, null]);
  });
});

describe('projection', () => {
  const operation = { id: 'list', tool: 'docker', effect: 'read', cwd: 'none', stdout: { mode: 'text' } } as const;
  const authority = { ...QUIET_AUTHORITY, output: { stdout: 'projected-data', stderr: 'discard' } } as const;
  const projector: NativeProjectorClient = {
    async project(_descriptor, stdout) {
      const { Name: name } = JSON.parse(stdout);
      const entities = [{ kind: 'context', displayName: name, hidden: { name } }];
      return { ok: true, dto: { name }, sets: [], entities, truncated: {} };
    },
  };
  const row = {
    packageId: 'docker',
    operation: 'list',
    coordinate: 'process.exec.list',
    projectorId: 'docker.contexts@1',
  };
  const context = {
    pluginId: 'docker',
    operation,
    resolve: () => ({ ok: true, authority }),
    bundled: true,
    outputCatalogue: [row],
    projector,
  };
  const stamped = { entities: [{ hidden: { generation: expect.stringMatching(/^[0-9a-f]{64}$/) } }] };

  it.each([
    [{}, 0, { ok: true, dto: { name: 'default' }, ...stamped }],
    [{}, 2, undefined],
    [{ bundled: false }, 0, { code: 'native_output_projector_missing' }],
    [{ operation: { ...operation, profile: 'process.exec' } }, 0, { code: 'native_output_projector_missing' }],
    [
      { operation: { ...operation, stdout: { mode: 'json' as const } } },
      0,
      { code: 'native_output_route_unsupported' },
    ],
  ])('never passes the raw output on, case %#', async (change, exitCode, projection) => {
    const result = {
      terminationCode: 'exit',
      exitCode,
      stdout: '{"Name":"default","Env":"raw"}',
      stderr: 'raw',
    } as const;
    const routed = await routeSignedNativeOutput({ ...context, ...change, bindings: {}, env: {} }, result);
    expect([routed.projection]).toMatchObject([projection]);
    expect(JSON.stringify(routed)).not.toContain('raw');
  });

  it('projects a stream value by value', async () => {
    const streams = streamRegistry();
    const producer = signedStreamProjection(context, streams.open('w', 'i', { mode: 'log' }));
    if (producer === null || producer === 'refused') throw new Error('not projected');
    const answers = ['{"Name":"a}\\"","Env":"raw"', '} {"Name":"b"}'].map((piece) =>
      producer.write(Buffer.from(piece)),
    );
    await new Promise<void>((resolve) => producer.onDrain(resolve));
    producer.end();
    await vi.waitFor(() => expect(streams.snapshot('w', 'i', producer.ref).state).toBe('ended'));
    expect([answers, streams.retainedText('w', 'i', producer.ref).text]).toEqual([
      ['accepted', 'paused'],
      '{"name":"a}\\""}\n{"name":"b"}\n',
    ]);
    for (const stray of ['1', '"a"', ']'])
      expect(new ObjectBoundaries().feed(`[] ${stray}`)).toEqual({ values: ['[]'], refused: 'malformed' });
  });
});

describe('entities', () => {
  it('spells a project only while it is the one that was listed', async () => {
    const file = join(makeFolder({ 'compose.yml': '' }), 'compose.yml');
    const listed = (projector: string, kind: string, hidden: Record<string, string>, scope = {}) => ({
      entity: {
        projector,
        kind,
        hidden: stampNativeEntities(projector, [{ kind, displayName: '', hidden }], scope, {})[0]!.hidden,
      },
    });
    const slots: PluginNativeBindingSlot[] = [
      { id: 'context', kind: 'native-entity', sink: 'argv', entity: 'docker.context', required: false },
      { id: 'project', kind: 'native-entity', sink: 'argv', entity: 'docker.compose-project' },
    ];
    const context = listed('docker.contexts@1', 'context', { name: 'default' });
    const project = listed(
      'docker.compose-projects@1',
      'compose-project',
      { name: 'shop', configFiles: file },
      { 'docker.context': 'default' },
    );
    const render = (bindings: Record<string, unknown>, env = {}) => renderNativeEntityBindings(slots, bindings, env);
    expect(render({ context, project })).toEqual({
      context: ['--context=default'],
      project: [`--file=${file}`, '--project-name=shop'],
    });
    expect(() => render({ project })).toThrow('belongs to another context');
    expect(() => render({ project: context })).toThrow('accepts only a docker.compose-project');
    expect(() => render({ context, project }, { DOCKER_HOST: 'tcp://other' })).toThrow('slot context no longer names');
    await confirmNativeEntityBindings(slots, { project }, { composeConfigFiles: async () => file });
    await expect(
      confirmNativeEntityBindings(slots, { project }, { composeConfigFiles: async () => '/other' }),
    ).rejects.toThrow('stale');
    appendFileSync(file, 'x');
    expect(() => render({ context, project })).toThrow('slot project no longer names');
  });

  it("follows a cluster's server, and not its user's token", () => {
    const generation = (server: string, token: string) => {
      const config = `contexts: [{name: c, context: {cluster: k, user: u}}]\nclusters: [{name: k, cluster: {server: ${server}}}]\nusers: [{name: u, user: {token: ${token}}}]`;
      return kubernetesContextGeneration('c', { KUBECONFIG: join(makeFolder({ config }), 'config') });
    };
    expect(generation('a', '1')).toBe(generation('a', '2'));
    expect(generation('a', '1')).not.toBe(generation('b', '1'));
  });
});

describe('runner', () => {
  const streams = {
    effect: 'read',
    cwd: 'none',
    stdin: 'none',
    stdout: { mode: 'text' },
    stderr: { mode: 'discard' },
  } as const;
  const names = { ownerId: 'w', installationId: 'i', pluginId: 'p', toolId: 'tool', operationId: 'run' };
  const request = { ...names, params: {}, resolveCwd: () => undefined, signal: new AbortController().signal };

  function runnerOf(operation: Partial<PluginNativeOperation>, more: Partial<NativeRunnerPorts> = {}) {
    const quota = new PluginProcessQuota();
    const nativeOperations = {
      tools: [{ id: 'tool', command: 'wc' }],
      operations: [{ id: 'run', tool: 'tool', ...streams, ...operation }],
    };
    const runner = new PluginNativeOperationRunner({
      manifestFor: () => ({ nativeOperations }),
      quota,
      spawn: spawnDirectly,
      environment: (_derived, literal) => ({ ...process.env, ...literal }),
      commandOf: async (_owner, { command }) => command,
      admitNetwork() {},
      textStreams: streamRegistry(),
      privateFiles: { materialize: vi.fn() },
      resources: { read: vi.fn(), seal: vi.fn(), close() {} },
      resolveSecret: () => 'the secret text',
      sessionAdmission: { assert: assertAgentSessionPermit },
      now: Date.now,
      ...more,
    });
    return { runner, quota };
  }

  it('removes a private file after a run and after a failure, and says when it could not', async () => {
    const path = join(makeFolder({}), 'key');
    const remove = vi.fn(async (): Promise<'removed' | 'uncertain'> => 'removed');
    const materialize = async (bytes: Buffer) => (writeFileSync(path, bytes), { path, remove });
    const { runner, quota } = runnerOf(
      {
        argv: [{ literal: '-c' }, { binding: 'key' }],
        bindings: [{ id: 'key', kind: 'secret', sink: 'private-file' }],
      },
      { privateFiles: { materialize } },
    );
    const bound = { ...request, bindings: { key: { secret: { key: 'k' } } } };
    const failing = { ...bound, beforeDispatch: () => Promise.reject(new Error('refused')) };
    expect((await runner.run(bound)).stdout).toContain(`15 ${path}`);
    await expect(runner.run(failing)).rejects.toThrow('refused');
    remove.mockResolvedValue('uncertain');
    vi.spyOn(console, 'error').mockImplementationOnce(() => undefined);
    await expect(runner.run(failing)).rejects.toThrow('private_file_cleanup_uncertain');
    expect([remove.mock.calls.length, quota.used]).toEqual([3, 0]);
  });

  it("prepares an agent's session only under a live permit, with the gateway's own token", async () => {
    const { runner, quota } = runnerOf({
      bindings: [{ id: 'gatewayToken', kind: 'secret', sink: 'env', env: 'VORN_TASK_GATEWAY_TOKEN' }],
    });
    const scope = createResourceScope('main:session');
    let registry: Record<string, string> = { VORN_MCP_0123456789ABCDEF_TOKEN: 'registry' };
    const permit = await admitAgentSessionLaunch({
      identity: { ownerId: 'w', projectKey: 'k', taskId: 't', attemptId: 'a', windowId: 1, generation: 1 },
      operationId: 'run',
      scope,
      permissionEndpoint: { assertCurrent() {} },
      assertCurrent() {},
      assertOwned: async () => undefined,
      registryEnvironment: () => registry,
    });
    const authority = {
      ...QUIET_AUTHORITY,
      sessionProtocol: 'AgentSessionEvent@1',
      launchEnvironment: 'interactive-user-profile',
      workingDirectory: 'bound-root',
      output: { stdout: 'projected-data', stderr: 'discard' },
    } as const;
    const session = {
      permit,
      resolution: { ok: true, surface: 'agent-session', authority },
      assertExecutable() {},
      readGatewayToken: () => Buffer.from('gateway'),
    };
    const bindings = { gatewayToken: { secret: { key: 'vorn-session-gateway' } } };
    const prepare = (change = {}) =>
      runner.prepareSession({ ...request, bindings, resolveCwd: () => '/work' }, { ...session, ...change });
    const prepared = await prepare();
    expect(prepared).toMatchObject({
      secrets: ['gateway', 'registry'],
      launch: { cwd: '/work', env: { ...registry, VORN_TASK_GATEWAY_TOKEN: 'gateway' } },
    });
    await prepared.cleanup();
    await expect(prepare({ permit: { ...permit } })).rejects.toThrow('agent_session_admission_required');
    await expect(prepare({ resolution: { ok: true, surface: 'tool', authority } })).rejects.toThrow(
      'agent_session_profile_refused',
    );
    registry = { OPENAI_BASE_URL: 'x' };
    await expect(prepare()).rejects.toThrow('mcp_registry_runtime_environment_invalid');
    await scope.dispose();
    await expect(prepare()).rejects.toThrow('agent_session_admission_required');
    expect(quota.used).toBe(0);
  });

  it('admits one run at a time, and none whose time went by in the queue', async () => {
    let now = 0;
    const turns = new PluginNativeExecTurns();
    const wait = (deadlineMs: number) => turns.wait(request.signal, deadlineMs, () => now);
    const first = await wait(Infinity);
    const late = expect(wait(60_000)).rejects.toThrow('timeout');
    const [second, admitted] = [wait(Infinity), vi.fn()];
    void wait(Infinity).then(admitted);
    now = 60_000;
    first.release();
    await late;
    const held = await second;
    first.release();
    await new Promise((resolve) => setImmediate(() => setImmediate(resolve)));
    expect(admitted).not.toHaveBeenCalled();
    held.release();
    await vi.waitFor(() => expect(admitted).toHaveBeenCalled());
  });

  it.each([
    [{}, true],
    [{ profile: 'process.exec' }, false],
    [{ params: [{ name: 'extra', type: 'text' }] }, false],
  ])('knows a commit of the index: %j', (change, expected) => {
    expect(isSignedGitIndexCommit(gitProvider(change), 'git', 'git', 'commit')).toBe(expected);
  });
});

describe('keys and tools', () => {
  it.runIf(existsSync('/usr/bin/ssh-keygen'))(
    'tells a key of ssh-keygen that needs a person',
    { timeout: 60_000 },
    () => {
      const made = (passPhrase: string): Buffer => {
        const file = join(makeFolder({}), 'key');
        execFileSync('/usr/bin/ssh-keygen', ['-q', '-t', 'ed25519', '-N', passPhrase, '-f', file]);
        return readFileSync(file);
      };
      expect([made(''), made('phrase'), made('').subarray(0, 200)].map(classifySshPrivateKey)).toEqual([
        'unencrypted',
        'encrypted',
        'invalid',
      ]);
    },
  );

  it('tells the other forms of keys', () => {
    const { privateKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });
    const locks = [{}, { cipher: 'aes-128-cbc', passphrase: 'phrase' }];
    const pems = (['pkcs8', 'sec1'] as const).flatMap((type) =>
      locks.map((lock) => privateKey.export({ type, format: 'pem', ...lock })),
    );
    const keys = [...pems, 'PuTTY-User-Key-File-3: x\r\nEncryption: none\r\n', 'PuTTY-User-Key-File-3: x\n'];
    expect(keys.map((key) => classifySshPrivateKey(Buffer.from(key)))).toEqual(
      Array(3).fill(['unencrypted', 'encrypted']).flat(),
    );
  });

  it.runIf(process.platform !== 'win32')('admits a tool by its version, and notices another in its place', async () => {
    const file = join(makeFolder({}), 'tool');
    const tools = new ExternalToolBindings({
      locate: async () => file,
      execute: createProcessExecution().executeProcess,
      searchEnvironment: () => ({}),
    });
    const spec = { tool: 'tool', versionArgs: ['--version'], versionPattern: /(\d+\.\d+)/ };
    expect(await tools.ensure(spec)).toEqual({ ok: false, code: 'tool_not_installed' });
    writeFileSync(file, '#!/bin/sh\necho tool 2.5', { mode: 0o700 });
    const answer = await tools.ensure(spec);
    expect(answer).toMatchObject({ value: { version: '2.5', realPath: file } });
    expect(await tools.ensure({ ...spec, minimumMajor: 3 })).toEqual({ ok: false, code: 'tool_version_unsupported' });
    appendFileSync(file, '1');
    expect(answer.ok && (await tools.recheck(answer.value))).toEqual({ ok: false, code: 'tool_binding_changed' });
    expect(await tools.ensure(spec)).toMatchObject({ value: { version: '2.51' } });
  });
});
