/*
 * Checks which launches `planContainedLaunch` accepts, what the plan then holds, and with which
 * code, detail and concerns it refuses the rest. The constants form one launch that is accepted,
 * and the two tables list small changes to it that a single parameterised test lays over them. No
 * program is started, as the backend here only rewrites a command. The last test covers the
 * refusal that reports a breach.
 */
import { expect, test } from 'vitest';
import type {
  ContainedLaunchRequest,
  ContainmentBackend,
  ContainmentProfile,
  ContainmentRefusal,
  LaunchAuthority,
} from '../../../platform/containment/contract.ts';
import { planContainedLaunch } from './plan.ts';
import { containmentIntegrityFailure } from './refusals.ts';

const DIGEST = `sha256:${'a'.repeat(64)}`;

/**
 * `auditDigest` has to equal the one that `BACKEND` attests, or the backend is refused as not the
 * pinned one.
 */
const PROFILE: ContainmentProfile = {
  backendId: 'sandbox',
  auditDigest: DIGEST,
  workspaceView: 'isolated-read-write',
  network: { mode: 'host-model-gateway-only', operationIds: ['model.complete'] },
};
/**
 * The mode and the methods change together, since a profile without network goes with a launch
 * without a channel.
 */
const OFFLINE: ContainmentProfile = { ...PROFILE, network: { mode: 'none', operationIds: [] } };

const AUTHORITY: LaunchAuthority = { output: { stdout: 'host', stderr: 'discard' } };

/**
 * These are paths of the host. The program sees the three folders as `/workspace`, `/home` and
 * `/tmp`, unless the backend gives a `view` of its own.
 */
const ENCLOSURE = {
  workspaceRoot: '/store/g/workspace',
  ephemeralHome: '/store/g/home',
  privateTemp: '/store/g/tmp',
  runtimeClosure: ['/usr'],
};

/**
 * The arguments and `PATH` use the names inside the sandbox, while `executable` is a host path
 * that has to lie in the closure or the isolated root.
 */
const REQUEST: ContainedLaunchRequest = {
  operationId: 'agent.run',
  runtimeId: 'node',
  purpose: 'attempt',
  platform: 'linux',
  osBuild: '6.1.0',
  enclosure: ENCLOSURE,
  originWorkspaceRoot: '/projects/mine',
  executable: '/usr/bin/node',
  argv: ['run.js', '/workspace/a'],
  operationEnv: { PATH: '/runtime/0/bin:/workspace/bin' },
  gateway: { channelFd: 3, operationIds: ['model.complete'] },
  stdin: 'bounded-prompt',
  deadlineMs: 1000,
};

/**
 * Has no `view`, so plans made with it use the names inside the sandbox.
 */
const BACKEND: ContainmentBackend = {
  backendId: 'sandbox',
  platform: 'linux',
  // Three proofs are enough for this launch. Resource limits are not among them, and the plan then
  // states them as `none` instead of being refused.
  attest: (osBuild) => ({ osBuild, auditDigest: DIGEST, proves: ['filesystem-view', 'network', 'process-tree'] }),
  enclose: ({ file, argv }) => ({ file: '/usr/bin/wrap', argv: ['--', file, ...argv] }),
};

test('a launch gets its own folders, variables and descriptors, and nothing of the host', () => {
  const plan = planContainedLaunch(PROFILE, AUTHORITY, REQUEST, BACKEND);
  // The two working folders are the same place: `cwd` is its name for the program and `hostCwd`
  // the one for starting the wrapper. In `stdio` the prompt and the output to the host become
  // pipes, the discarded errors become `ignore`, and the channel keeps its number.
  expect(plan).toMatchObject({
    ok: true,
    cwd: '/workspace',
    hostCwd: '/store/g/workspace',
    stdio: ['pipe', 'pipe', 'ignore', 3],
    command: { file: '/usr/bin/wrap', argv: ['--', '/usr/bin/node', 'run.js', '/workspace/a'] },
    enforcement: { network: 'operating-system', 'resource-limits': 'none', 'gateway-channel': 'host' },
  });
  // Compares the whole environment, so a variable that slips in from the host fails the test,
  // which `toMatchObject` would let pass.
  expect(plan).toHaveProperty('env', {
    LANG: 'C.UTF-8',
    LC_ALL: 'C.UTF-8',
    TMPDIR: '/tmp',
    HOME: '/home',
    PATH: '/runtime/0/bin:/workspace/bin',
  });
});

test('a launch without network holds three descriptors, and sees host names where the backend says so', () => {
  const view = { workspace: '/store/g/workspace', home: '/store/g/home', temp: '/store/g/tmp' };
  // A closed input becomes `ignore` in the plan. The gateway has to go as well, because `OFFLINE`
  // refuses a launch that carries one.
  const request = { ...REQUEST, gateway: null, stdin: 'closed', purpose: 'verification' };
  const plan = planContainedLaunch(OFFLINE, AUTHORITY, request, { ...BACKEND, view: () => view });
  expect(plan).toMatchObject({ stdio: ['ignore', 'pipe', 'ignore'], cwd: view.workspace, env: { HOME: view.home } });
});

interface Refused {
  readonly profile?: Partial<ContainmentProfile>;
  readonly request?: Partial<ContainedLaunchRequest>;
  /**
   * Null stands for a machine without a backend, and leaving it out for `BACKEND` unchanged.
   */
  readonly backend?: Partial<ContainmentBackend> | null;
  readonly detail: string;
  /**
   * Left out where the refusal is expected to have an empty list.
   */
  readonly concerns?: ContainmentRefusal['concerns'];
}

const CHANNEL = ['gateway-channel'] as const;
const VARIABLES = ['launch-environment'] as const;
const FILES = ['filesystem-view'] as const;
/**
 * `/workspaces` gets this answer although it starts with the letters of `/workspace`, so paths
 * have to be compared by whole segments. `/workspace/../etc` gets it because of where it leads,
 * and in `/workspace:/etc` the second part of the list is enough.
 */
const outside = 'names a host path outside the enclosure';

/**
 * Refusals that lie in the profile or the request, whatever the machine can do. Where a row breaks
 * two rules, its detail also fixes their order: verification without a gateway under `PROFILE`
 * would fit the row about a missing channel too, but the rule for verification answers first. The
 * row with `x` shows that the index names the offending argument, here 1, and not the first.
 */
const DENIED: readonly Refused[] = [
  { profile: { auditDigest: 'any' }, detail: 'containment admission: the profile pins no audit digest' },
  {
    request: { purpose: 'verification', gateway: null },
    detail: 'verification runs under network `none` and never holds a model channel',
    concerns: CHANNEL,
  },
  {
    profile: OFFLINE,
    detail: 'the profile declares no network and the launch carries a channel',
    concerns: CHANNEL,
  },
  {
    request: { gateway: null },
    detail: 'the profile declares a model channel and the launch carries none',
    concerns: CHANNEL,
  },
  {
    request: { gateway: { channelFd: 2, operationIds: ['model.complete'] } },
    detail: 'the gateway channel is not an inherited extra descriptor',
    concerns: CHANNEL,
  },
  {
    request: { gateway: { channelFd: 3, operationIds: [] } },
    detail: 'the gateway channel names no method',
    concerns: CHANNEL,
  },
  {
    request: { gateway: { channelFd: 3, operationIds: ['model.complete', 'files.read'] } },
    detail: 'gateway method files.read is outside the profile',
    concerns: CHANNEL,
  },
  {
    request: { argv: ['x', '--to=http://localhost'] },
    detail: 'argv[1] carries an endpoint; the model channel is an inherited descriptor',
    concerns: CHANNEL,
  },
  {
    request: { argv: [`sk-${'a1'.repeat(12)}`] },
    detail: 'argv[0] looks like a credential; credentials stay in the host broker',
    concerns: CHANNEL,
  },
  { request: { argv: ['/workspace/../etc'] }, detail: `argv[0] ${outside}`, concerns: CHANNEL },
  { request: { argv: ['/workspaces'] }, detail: `argv[0] ${outside}`, concerns: CHANNEL },
  {
    request: { operationEnv: { A: 'in /projects/mine/src' } },
    detail: 'operation env A names the origin workspace',
    concerns: VARIABLES,
  },
  {
    request: { operationEnv: { A: '/workspace:/etc' } },
    detail: `operation env A ${outside}`,
    concerns: VARIABLES,
  },
  {
    request: { operationEnv: { 'A=B': '' } },
    detail: 'operation env A=B is not a variable name',
    concerns: VARIABLES,
  },
  ...['HOME', 'LD_PRELOAD', 'XDG_RUNTIME_DIR'].map((name) => ({
    request: { operationEnv: { [name]: 'x' } },
    detail: `operation env ${name} is owned here`,
    concerns: VARIABLES,
  })),
  {
    request: { executable: '/usr/../bin/sh' },
    detail: 'the executable is not a canonical absolute path',
    concerns: FILES,
  },
  {
    request: { executable: '/usrlocal/sh' },
    detail: 'the executable is outside the read-only closure and the isolated root',
    concerns: FILES,
  },
  ...[
    { profile: { workspaceView: 'immutable-read-only' as const } },
    { request: { enclosure: { ...ENCLOSURE, readOnlyWorkspace: true } } },
  ].map((change) => ({
    ...change,
    detail: 'the enclosure does not build the workspace view the profile names',
    concerns: FILES,
  })),
];

/**
 * Here the request is fine and the machine falls short, which has a code of its own. In the last
 * row the backend proves the network alone, so the detail and the concerns name the two proofs
 * that are missing.
 */
const UNAVAILABLE: readonly Refused[] = [
  {
    backend: null,
    detail: 'no containment backend on linux; it needs systemd user scopes, bubblewrap and control groups',
  },
  { backend: { backendId: 'other' }, detail: 'the backend is not the one the profile pins' },
  { backend: { attest: () => null }, detail: 'the backend audit is missing or stale' },
  {
    profile: { auditDigest: `sha256:${'b'.repeat(64)}` },
    detail: 'the backend audit digest is not the pinned one',
  },
  {
    backend: { attest: (osBuild) => ({ osBuild, auditDigest: DIGEST, proves: ['network'] }) },
    detail: 'declared and not enforced on linux: filesystem-view, process-tree',
    concerns: ['filesystem-view', 'process-tree'],
  },
];

// The code is added per table, so a row moved to the other one expects a different code.
test.each([
  ...DENIED.map((refused) => ({ ...refused, code: 'agent_containment_denied' })),
  ...UNAVAILABLE.map((refused) => ({ ...refused, code: 'agent_native_containment_unavailable' })),
])('refused: $detail', ({ profile, request, backend, detail, concerns = [], code }) => {
  // Null has to be kept apart, because spreading it would add nothing and leave a complete
  // `BACKEND`.
  const machine = backend === null ? null : { ...BACKEND, ...backend };
  // The changes are laid over one level deep. A row that alters `enclosure` or `gateway` therefore
  // gives the whole object, as the one with `readOnlyWorkspace` does by spreading `ENCLOSURE`.
  const answer = planContainedLaunch({ ...PROFILE, ...profile }, AUTHORITY, { ...REQUEST, ...request }, machine);
  // Compares the whole answer, so a refusal with a further concern or member fails.
  expect(answer).toEqual({ ok: false, code, detail, concerns });
});

test('a breach names the launches that are alike', () => {
  const breach = { kind: 'descriptor', detail: 'a socket too many' };
  // The kind and the detail of the breach are joined into one text. The key takes the backend and
  // the digest from the first argument and its other three members from the request, which are the
  // five that the quarantine store is asked with.
  expect(containmentIntegrityFailure({ backendId: 'sandbox', profileDigest: DIGEST }, REQUEST, breach)).toMatchObject({
    code: 'agent_containment_integrity_failure',
    detail: 'descriptor: a socket too many',
    key: {
      backendId: 'sandbox',
      osBuild: '6.1.0',
      runtimeId: 'node',
      operationId: 'agent.run',
      profileDigest: DIGEST,
    },
  });
});
