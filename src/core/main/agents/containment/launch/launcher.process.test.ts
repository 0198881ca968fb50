/*
 * Runs the launcher against real `/bin/sh` processes and checks what it refuses beforehand and
 * what it reports afterwards, then tests the parameter check, the quarantine store and the quota
 * watch by themselves. The `launcher` helper fills the ports with permissive fakes, and a test
 * replaces just the port it is about. The policy is faked as well, so a fixed `PLAN` reaches the
 * start and planning itself plays no part here.
 */
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../../filesystem/testing/temporary-folder.ts';
import type {
  ContainedLaunchPlan,
  ContainedLaunchRequest,
  ContainmentProfile,
} from '../../../platform/containment/contract.ts';
import {
  type ContainedLaunchInput,
  type ContainedLauncherPorts,
  ContainedAgentLauncher,
  containedStdio,
} from './launcher.ts';
import { paramsIssue } from './model-channel.ts';
import { PLUGIN_CONTAINMENT_POLICY } from './policy.ts';
import { ContainmentQuarantineStore } from './quarantine.ts';
import { createQuotaWatch, measureWritable } from './quota-watch.ts';

const DIGEST = `sha256:${'a'.repeat(64)}`;
const PROFILE: ContainmentProfile = {
  backendId: 'sandbox',
  auditDigest: DIGEST,
  workspaceView: 'isolated-read-write',
  network: { mode: 'host-model-gateway-only', operationIds: ['model.complete'] },
};
const REQUEST: ContainedLaunchRequest = {
  operationId: 'agent.run',
  runtimeId: 'node',
  purpose: 'agent-run',
  platform: 'linux',
  osBuild: '6.1.0',
  enclosure: {
    workspaceRoot: '/store/w',
    ephemeralHome: '/store/h',
    privateTemp: '/store/t',
    runtimeClosure: ['/usr'],
  },
  originWorkspaceRoot: '/projects/mine',
  executable: '/usr/bin/true',
  argv: [],
  operationEnv: {},
  gateway: { channelFd: 3, operationIds: ['model.complete'] },
  stdin: 'bounded-prompt',
  deadlineMs: 1000,
};
/**
 * The cast lets the plan leave out members that these tests don't need, such as `cwd`. Its `stdio`
 * puts the channel at descriptor 3, so the child gets a pipe there beside its standard input and
 * output.
 */
const PLAN = {
  ok: true,
  backendId: 'sandbox',
  profileDigest: DIGEST,
  hostCwd: '/',
  env: {},
  stdio: ['pipe', 'pipe', 'ignore', 3],
  limits: { deadlineMs: 20_000, maxProcesses: 1, maxMemoryBytes: 1 },
  enclosure: REQUEST.enclosure,
  command: { file: '/bin/sh', argv: [] },
} as unknown as ContainedLaunchPlan;
/**
 * Ten bytes are enough for the two of `a\n` and few enough that an endless loop soon passes them.
 */
const INPUT: ContainedLaunchInput = {
  profile: PROFILE,
  authority: { output: { stdout: 'capture', stderr: 'capture' } },
  request: REQUEST,
  prompt: null,
  maxOutputBytes: 10,
  // It can't be null here: `REQUEST` has a gateway, and `preflight` denies a gateway that nobody
  // answers.
  dispatch: async () => null,
};

/**
 * The overrides are spread last and replace a port whole, so a test that passes `policy` or
 * `quarantine` has to give all its members. `handleWork` is the real one by default, because the
 * row for `win32` depends on its answer.
 */
function launcher(ports: Partial<ContainedLauncherPorts> = {}): ContainedAgentLauncher {
  return new ContainedAgentLauncher({
    policy: { plan: () => PLAN, handleWork: PLUGIN_CONTAINMENT_POLICY.handleWork },
    backend: () => null,
    quarantine: { check: () => ({ quarantined: false, reason: null }), add: async () => {} },
    tree: { survivors: async () => [] },
    descriptors: { audit: async () => null },
    platform: 'linux',
    ...ports,
  });
}

/**
 * Replaces the whole policy, hence its own `handleWork`, whose empty list lets `preflight` go on
 * to the script.
 */
const shell = (script: string): Partial<ContainedLauncherPorts> => ({
  policy: {
    plan: () => ({ ...PLAN, command: { file: '/bin/sh', argv: ['-c', script] } }),
    handleWork: () => [],
  },
});

// The rows follow the order of the checks in `preflight`, and each leaves the earlier checks
// satisfied, so the expected detail shows which check answered. The last two differ only in the
// gateway: a missing descriptor audit refuses both launches, with a different reason.
test.each<[Partial<ContainedLauncherPorts>, Partial<ContainedLaunchInput>, string, string]>([
  [
    { quarantine: { check: () => ({ quarantined: true, reason: 'open' }), add: async () => {} } },
    {},
    'agent_native_containment_unavailable',
    'the exact containment tuple is quarantined (open)',
  ],
  [
    {},
    { request: { ...REQUEST, platform: 'win32' } },
    'agent_native_containment_unavailable',
    'the backend needs handle-time job-object and token work this launcher cannot perform',
  ],
  [
    { tree: null },
    {},
    'agent_native_containment_unavailable',
    'this OS offers no way to prove the process tree joined',
  ],
  [{}, { dispatch: null }, 'agent_containment_denied', 'a model channel with no host dispatcher behind it'],
  [
    { descriptors: null },
    {},
    'agent_native_containment_unavailable',
    'the model channel cannot be audited against tool children here',
  ],
  [
    { descriptors: null },
    { request: { ...REQUEST, gateway: null } },
    'agent_native_containment_unavailable',
    'the descriptor table of the tree cannot be audited here',
  ],
])('a launch is refused before anything starts (%#)', (ports, input, code, detail) => {
  expect(launcher(ports).preflight({ ...INPUT, ...input })).toMatchObject({ ok: false, code, detail });
  // With no change the same fakes let the plan through, as the very object the policy gave, so the
  // refusal above comes from the row alone.
  expect(launcher().preflight(INPUT)).toBe(PLAN);
});

test('the descriptor table holds the channel at its number, and nothing between', () => {
  // Slots 3 and 4 are filled with `ignore` so that the last pipe lands at index 5, which is its
  // descriptor number in the child.
  expect(containedStdio(['pipe', 'ignore', 'pipe', 5])).toEqual(['pipe', 'ignore', 'pipe', 'ignore', 'ignore', 'pipe']);
});

test('whatever becomes of the program is an outcome', async () => {
  // An exception from the start has to come back as a refusal, since callers of `run` expect no
  // rejection.
  const fails = launcher({
    spawn() {
      throw new Error('no room');
    },
  });
  expect(await fails.run(INPUT)).toMatchObject({
    kind: 'refused',
    refusal: { detail: 'spawn failed: Error: no room' },
  });
  const ended = await launcher(shell('echo a; exit 3')).run(INPUT);
  expect(ended).toMatchObject({
    kind: 'ended',
    exitCode: 3,
    termination: { kind: 'exited' },
    stdout: Buffer.from('a\n'),
  });
  // The script never ends by itself, so only the limit can stop it. The output is kept up to
  // exactly 10 bytes, which is two lines of five, and the run still counts as `ended`.
  const loud = await launcher(shell('while :; do echo line; done')).run(INPUT);
  expect(loud).toMatchObject({ kind: 'ended', termination: { kind: 'output-limit' }, stdout: { length: 10 } });
  const keys: unknown[] = [];
  // The probe reports a survivor however often it is asked, so the tree never counts as joined.
  // The short monitor times keep the test from waiting long for that.
  const open = launcher({
    ...shell('exit 0'),
    tree: { survivors: async () => [-1] },
    quarantine: { check: () => ({ quarantined: false, reason: null }), add: async (key) => void keys.push(key) },
    monitor: { firstAuditMs: 10, auditIntervalMs: 10, joinMs: 20, joinCheckMs: 5, drainMs: 100 },
  });
  expect(await open.run(INPUT)).toMatchObject({
    kind: 'integrity-failure',
    refusal: { detail: 'process-tree: a process of the run outlived it' },
  });
  // A breach puts its launch into quarantine once, not once for each check that saw it.
  expect(keys).toHaveLength(1);
});

test('a credential counts at the top of a frame only, and depth is bounded', () => {
  // `token` lies below the top and passes, and `max_tokens` folds to `maxtokens`, which is not a
  // forbidden name.
  expect(paramsIssue({ messages: [{ token: 'x' }], max_tokens: 5 }, 0, 8)).toBeNull();
  expect(paramsIssue({ api_key: 'x' }, 0, 8)).toBe('credential-field');
  // The innermost array is at depth 2, past the limit of 1.
  expect(paramsIssue([[[]]], 0, 1)).toBe('malformed-frame');
});

test('a quarantine outlasts the host, and one that cannot be read holds everything', async () => {
  const file = join(temporaryFolder(), 'store', 'quarantine.json');
  const key = { backendId: 'b', osBuild: '6', runtimeId: 'r', operationId: 'o', profileDigest: DIGEST };
  await new ContainmentQuarantineStore(file).add(key, 'open');
  // A second store on the same path stands for a restarted host: it knows only what the first one
  // wrote.
  const next = new ContainmentQuarantineStore(file);
  expect(next.check(key)).toEqual({ quarantined: true, reason: 'open' });
  expect(next.check({ ...key, osBuild: '7' }).quarantined).toBe(false);
  // The same store answered false for this key a moment ago, so `check` has to notice the broken
  // file instead of relying on what it read before.
  writeFileSync(file, '{');
  expect(next.check({ ...key, osBuild: '7' }).quarantined).toBe(true);
});

test('the quota counts what came since, entries before bytes before the volume', async () => {
  const root = temporaryFolder();
  // Written before the watch exists, so its 100 bytes belong to the baseline and not to the
  // growth.
  writeFileSync(join(root, 'old'), 'x'.repeat(100));
  let free = 10;
  const quota = { intervalMs: 1, newEntries: 2, growthBytes: 10, freeBytesReserve: 5 };
  const watch = await createQuotaWatch([root], quota, async () => {
    if (free < 0) throw new Error('no volume');
    return { bavail: free, bsize: 1 };
  });
  // Two new entries and 10 new bytes sit exactly on both limits, which still passes.
  writeFileSync(join(root, 'a'), 'x'.repeat(10));
  mkdirSync(join(root, 'b'));
  expect(await watch.check()).toBeNull();
  free = 4;
  expect(await watch.check()).toBe('the volume is below its free-space reserve');
  free = -1;
  expect(await watch.check()).toBe('the free space of the volume cannot be read');
  // The volume still can't be read here, yet 11 bytes of growth are reported, so bytes are judged
  // first. The third entry below then comes before the bytes in the same way.
  writeFileSync(join(root, 'a'), 'x'.repeat(11));
  expect(await watch.check()).toBe('more than 10 bytes of growth');
  writeFileSync(join(root, 'b/c'), '');
  expect(await watch.check()).toBe('more than 2 new entries');
  // The folder holds four entries by now, but counting stops as soon as it is past the given limit
  // of 1.
  expect((await measureWritable([root], 1)).entries).toBe(2);
  // A folder that is gone measures as empty and doesn't throw.
  rmSync(root, { recursive: true });
  expect(await measureWritable([root])).toEqual({ entries: 0, bytes: 0 });
});
