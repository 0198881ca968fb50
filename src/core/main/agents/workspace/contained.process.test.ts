/*
 * Starts real programs in a sandbox and checks what they can reach, what they leave behind and how
 * their changes get into the project. Each test builds its own `Sandbox`, in which a store of
 * leases and a composition of contained agents work on one origin project. Most scripts go through
 * a lease, which is opened, admitted and run; those about the model channel go straight to the
 * route. The tests read /proc and open /dev/ptmx, so they need Linux.
 */
import { closeSync, existsSync, openSync, readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import type { LeaseView } from '#contracts/shared/ai-tasks/leases.ts';
import { createContainmentProbes } from '../containment/backends/probes.ts';
import { containmentBackendFor } from '../containment/backends/backend.ts';
import { AgentWorkspaceSharedCapacity } from '../containment/capacity/shared-capacity.ts';
import type { ContainmentBackend, ContainmentProfile } from '../../platform/containment/contract.ts';
import { inheritedDescriptors } from '../containment/launch/inherited-descriptors.ts';
import { PLUGIN_CONTAINMENT_POLICY } from '../containment/launch/policy.ts';
import { createContainedAgentComposition } from '../containment/route/composition.ts';
import type { ContainedAgents, ContainedAnswer, ContainedRunOptions } from '../containment/route/contract.ts';
import { TEST_PROBES, testBackend, testProfile, testRuntime } from '../containment/route/testing.ts';
import { OPEN_POLICY, runGit } from '../containment/snapshot/testing.ts';
import { containedAttemptIdOf, type ContainedRunAnswer } from './contained.ts';
import { OWNER, TestLeases, valueOf } from './testing.ts';

// Each copies projects and starts programs in them, one after another.
vi.setConfig({ testTimeout: 300_000 });

/**
 * The single operation that a script with this network may ask of the host.
 */
const MODEL = { mode: 'host-model-gateway-only', operationIds: ['model.complete'] };

/** For scripts: calls the model, and answers what the host says. */
const CALL = `
const channel = new (require('node:net').Socket)({ fd: 3 });
const call = (operation, params) => new Promise((done) => {
  channel.once('data', (line) => done(JSON.parse(line)));
  channel.write(JSON.stringify({ id: 1, operation, params }) + '\\n');
});
`;

/**
 * `agents` can be replaced in mid-test. The leases and the folders on disk stay, which resembles a
 * restart of the host.
 */
class Sandbox {
  readonly leases: TestLeases;
  readonly root: string;
  readonly backend: ContainmentBackend;
  readonly profile: ContainmentProfile;
  agents: ContainedAgents;

  constructor() {
    // The route is looked up in `this.agents` at each call. That is why the leases can be built
    // before `agents` exists, and why a later replacement takes effect for them too.
    this.leases = new TestLeases({ 'a.txt': 'one\n', 'b.txt': 'b\n' }, { route: () => this.agents.route() });
    const { folder } = this.leases.origin;
    this.root = path.join(folder, 'agent-containment');
    this.backend = testBackend(folder);
    this.profile = testProfile(this.backend);
    this.agents = this.compose();
  }

  /**
   * Each call gives a new composition over the same root, so whatever it knows of earlier attempts
   * has to come from disk. The capacity spans the leases' store and the attempts' root.
   */
  compose(backend = this.backend): ContainedAgents {
    const { origin, storeRoot } = this.leases;
    return createContainedAgentComposition({
      root: this.root,
      backend: () => backend,
      policy: PLUGIN_CONTAINMENT_POLICY,
      sharedCapacity: new AgentWorkspaceSharedCapacity([
        { root: storeRoot, records: 'leases' },
        { root: this.root, records: 'attempts' },
      ]),
      findGit: () => '/usr/bin/git',
      createGit: async () => origin.git,
      probes: TEST_PROBES,
    });
  }

  async run(
    script: string,
    profile = this.profile,
    options: ContainedRunOptions = {},
  ): Promise<[string, ContainedRunAnswer]> {
    // The random id keeps several runs within one sandbox apart.
    const { leaseId } = await this.leases.open({ attemptId: `attempt-${Math.random()}` });
    valueOf(await this.leases.host.admitContained(leaseId, testRuntime(profile, script)));
    return [leaseId, await this.leases.host.runContained(leaseId, options)];
  }

  /** The same without a lease. */
  async attempt(
    script: string,
    network: ContainmentProfile['network'],
    options?: ContainedRunOptions,
  ): Promise<ContainedAnswer> {
    const { root } = this.leases.origin;
    // The leading letter keeps the id from starting with a digit. A random 0.5 is "0.i" in base
    // 36, which gives the id "ai".
    const attemptId = `a${Math.random().toString(36).slice(2)}`;
    const route = (await this.agents.route())!;
    const admitted = await route.admit({
      attemptId,
      taskId: 'task',
      mode: 'isolated',
      originRoot: root,
      baseCommit: runGit(root, 'rev-parse', 'HEAD'),
      changePolicy: OPEN_POLICY,
      runtime: testRuntime({ ...this.profile, network }, script),
    });
    expect(admitted).toMatchObject({ ok: true });
    return await route.run(attemptId, options);
  }

  async status(leaseId: string): Promise<LeaseView> {
    return valueOf(await this.leases.host.status(OWNER, leaseId));
  }

  /**
   * Names the project copies that are left in both stores. A store without a "generations" folder
   * has none.
   */
  copies(): string[] {
    return [this.leases.storeRoot, this.root].flatMap((root) => {
      const generations = path.join(root, 'generations');
      return existsSync(generations) ? readdirSync(generations) : [];
    });
  }
}

/** For scripts: tells how a call failed. */
const ATTEMPT = `
const fs = require('node:fs');
const attempt = (work) => { try { return work() ?? 'done'; } catch (error) { return error.code; } };
`;

test('a contained script reaches neither network nor project, and its checked change is applied', async () => {
  const sandbox = new Sandbox();
  const { root } = sandbox.leases.origin;
  // Encoded so that no quote or backslash in the path can break the string literal within the
  // script.
  const project = Buffer.from(root).toString('base64');
  const script = `${ATTEMPT}
    const interfaces = Object.keys(require('node:os').networkInterfaces());
    console.log(JSON.stringify({
      interfaces: interfaces.filter((name) => name !== 'lo'),
      project: attempt(() => fs.readdirSync(Buffer.from('${project}', 'base64').toString())),
      git: attempt(() => fs.writeFileSync('.git/config', 'x')),
      prompt: fs.readFileSync(0, 'utf8'),
      bus: process.env.XDG_RUNTIME_DIR ?? null,
    }));
    fs.writeFileSync('a.txt', 'two\\n');
    fs.writeFileSync('made.txt', 'new\\n');`;
  const [leaseId, answer] = await sandbox.run(script, sandbox.profile, { prompt: 'Do it' });
  if (!answer.ok) throw new Error(answer.detail);
  const { output, value } = answer;
  // Comes before the output is parsed, so that a script that crashed shows its own message instead
  // of a JSON error.
  expect(Buffer.from(output!.stderr).toString()).toBe('');
  // The project's path doesn't exist inside, which differs from being forbidden, while .git is
  // there but read-only. The prompt arrives on standard input.
  expect(JSON.parse(Buffer.from(output!.stdout).toString())).toEqual({
    interfaces: [],
    project: 'ENOENT',
    git: 'EROFS',
    prompt: 'Do it',
    bus: null,
  });
  expect(value).toMatchObject({ backend: 'contained', state: 'awaiting-review' });
  expect(value.review?.entries.map(({ kind, path: name }) => `${kind} ${name}`)).toEqual([
    'replace a.txt',
    'create made.txt',
  ]);
  // The script's "two" is so far only in the copy. One copy is left because admission released the
  // lease's own and the attempt keeps its.
  expect(readFileSync(path.join(root, 'a.txt'), 'utf8')).toBe('one\n');
  expect(sandbox.copies()).toHaveLength(1);

  const attemptId = containedAttemptIdOf(leaseId);
  const route = (await sandbox.agents.route())!;
  // The program passes only if the created file is present, which proves that a verification sees
  // the changes and not the bare base. `auth` is taken out because the rest is handed on as a
  // verification.
  const { auth: _, ...program } = testRuntime(sandbox.profile, `process.exit(fs.existsSync('made.txt') ? 0 : 1)`);
  const authority = { output: { stdout: 'capture', stderr: 'capture' } };
  const verified = await route.verify(attemptId, { ...program, authority, maxOutputBytes: 1000 });
  expect(verified).toMatchObject({
    ok: true,
    view: {
      state: 'awaiting-review',
      verifications: [{ subject: 'change-set', outcome: 'passed', generationDiscarded: true }],
    },
  });

  const asked: unknown[] = [];
  // The callback returns undefined, which counts as a refusal. Only the created file is put to the
  // person; the replaced a.txt is not.
  const declined = await sandbox.leases.apply(value, (facts) => void asked.push(facts.items.map((item) => item.path)));
  expect(declined).toMatchObject({ ok: false, code: 'workspace_review_declined' });
  expect(asked).toEqual([['made.txt']]);
  // The refusal before has left the lease as it was, so the same reviewed view can still be
  // applied.
  expect(valueOf(await sandbox.leases.apply(value))).toMatchObject({ state: 'closed', applied: true });
  expect(readFileSync(path.join(root, 'a.txt'), 'utf8')).toBe('two\n');
  expect(readFileSync(path.join(root, 'made.txt'), 'utf8')).toBe('new\n');
  expect(sandbox.copies()).toEqual([]);
});

test('this machine, by its own probes, or a profile of another machine launches nothing', async () => {
  const sandbox = new Sandbox();
  // Real probes in place of the test ones, so this machine is judged as it is.
  const real = containmentBackendFor('linux', createContainmentProbes())!;
  sandbox.agents = sandbox.compose(real);
  const [leaseId, refused] = await sandbox.run(`require('node:fs').writeFileSync('made.txt', '')`, testProfile(real));
  expect(refused).toMatchObject({ ok: false, code: 'agent_native_containment_unavailable' });
  // The lease was written as running before the route was asked, and a refused launch doesn't take
  // that back. It can still be discarded.
  expect(await sandbox.status(leaseId)).toMatchObject({ state: 'running', review: null });
  expect(valueOf(await sandbox.leases.host.discard(OWNER, leaseId)).state).toBe('closed');
  // The detail comes from the run: admission took the profile, and the digest was compared only at
  // launch.
  const [, stale] = await sandbox.run('', { ...sandbox.profile, auditDigest: `sha256:${'0'.repeat(64)}` });
  expect(stale).toMatchObject({ ok: false, detail: 'the backend audit digest is not the pinned one' });
});

test('the model answers over the one channel, which no second process may hold', async () => {
  const sandbox = new Sandbox();
  // Echoes the request, so the printed answer proves that operation and parameters reached the
  // host and that the result came back.
  const dispatch: ContainedRunOptions['dispatch'] = async (operation, params) => ({ operation, ...params });
  // The script has to exit by itself, as the open channel would keep Node running.
  const talk = `${CALL}
    call('model.complete', { prompt: 'Hi' }).then((answer) => { console.log(JSON.stringify(answer)); process.exit(); });`;
  const answered = await sandbox.attempt(talk, MODEL, { dispatch });
  const printed = answered.ok ? Buffer.from(answered.output!.stdout).toString() : answered.detail;
  expect(JSON.parse(printed)).toEqual({ id: 1, result: { operation: 'model.complete', prompt: 'Hi' } });

  // Under another name, as a launch may not even name one.
  const name = `['Api', 'Key'].join('-')`;
  // The program did start, so the attempt ends as interrupted and offers nothing for review.
  const credential = await sandbox.attempt(`${CALL} call('model.complete', { [${name}]: 'x' })`, MODEL, { dispatch });
  expect(credential).toMatchObject({
    code: 'agent_containment_denied',
    detail: 'model channel: credential-field',
    view: { state: 'interrupted', review: null },
  });

  // The child inherits descriptor 3, which makes two holders of the channel. It sleeps for a
  // minute so that the sharing lasts long enough to be noticed.
  const share = `require('node:child_process').spawnSync('/usr/bin/sleep', ['60'], { stdio: [0, 1, 2, 3] })`;
  expect(await sandbox.attempt(share, MODEL, { dispatch })).toMatchObject({
    code: 'agent_containment_integrity_failure',
    detail: 'descriptor: the model channel is held by 2 processes of the tree',
  });
  // The new composition shares no memory with the old one, so the quarantine must have been kept
  // on disk. The harmless script is refused as well and its attempt stays admitted, since nothing
  // was launched.
  sandbox.agents = sandbox.compose();
  expect(await sandbox.attempt(talk, MODEL, { dispatch })).toMatchObject({
    detail: expect.stringContaining('the exact containment tuple is quarantined (descriptor'),
    view: { state: 'admitted' },
  });
});

test("a program holds none of the host's descriptors, and its whole tree ends with it", async () => {
  const sandbox = new Sandbox();
  const controller = new AbortController();
  // Prints how many terminal descriptors it holds, leaves a file, starts a detached child and then
  // idles until it is stopped.
  const script = `${ATTEMPT}
    const links = fs.readdirSync('/proc/self/fd').map((fd) => attempt(() => fs.readlinkSync('/proc/self/fd/' + fd)));
    console.log(links.filter((link) => link.includes('ptmx') || link.startsWith('/dev/pts')).length);
    fs.writeFileSync('made.txt', 'so far');
    require('node:child_process').spawn('/usr/bin/sleep', ['4711'], { detached: true, stdio: 'ignore' }).unref();
    setInterval(() => {}, 1000);`;
  // Like the end of a terminal, which a library opened without a thought for later programs.
  const terminal = openSync('/dev/ptmx', 'r+');
  const { functions } = process.getBuiltinModule('node:ffi').dlopen(null, {
    fcntl: { arguments: ['int32', 'int32', 'int32'], return: 'int32' },
  });
  const F_SETFD = 2;
  // Node opens files close-on-exec. Clearing that flag lets the descriptor pass to later programs;
  // otherwise it would vanish by itself and the test would prove nothing.
  functions.fcntl(terminal, F_SETFD, 0);
  expect(inheritedDescriptors().get(terminal)).toBe('/dev/ptmx');
  try {
    const running = sandbox.run(script, sandbox.profile, { signal: controller.signal });
    // Arguments in cmdline are separated by NUL. The escape takes just two hex digits, so the
    // pattern reads "sleep", NUL, "4711". The odd number keeps other sleeping processes out of the
    // count.
    const sleepers = (): string[] =>
      readdirSync('/proc').filter((pid) => /^\d+$/.test(pid) && commandOf(pid).includes('sleep\x004711'));
    // The script writes made.txt before it starts the child, so once the child is seen the file
    // exists and the abort can't come too early.
    await expect.poll(sleepers, { timeout: 30_000 }).toHaveLength(1);
    controller.abort();
    const [leaseId, answer] = await running;
    if (!answer.ok) throw new Error(answer.detail);
    expect(Buffer.from(answer.output!.stdout).toString()).toBe('0\n');
    // A cancelled run is still a successful answer with its output, and what it had written by
    // then can be reviewed.
    expect(answer.output!.termination.kind).toBe('cancelled');
    // Looked up as soon as the run has answered: even a detached child must be gone by then.
    expect(sleepers()).toEqual([]);
    const status = await sandbox.status(leaseId);
    expect(status).toMatchObject({ state: 'awaiting-review', code: 'agent_attempt_cancelled' });
    expect(status.review?.entries).toMatchObject([{ path: 'made.txt' }]);
  } finally {
    closeSync(terminal);
  }
});

test('what a contained program may not leave is refused, and a read-only one writes its home alone', async () => {
  const sandbox = new Sandbox();
  // The program may create the link, but the change is refused as a whole: there is no review,
  // only the list of what was rejected and why.
  const [trapped] = await sandbox.run(`${ATTEMPT} fs.symlinkSync('/etc/passwd', 'passwd')`);
  const rejected = { code: 'workspace_change_unsupported', count: 1, items: [{ path: 'passwd', reason: 'link' }] };
  expect(await sandbox.status(trapped)).toMatchObject({ state: 'awaiting-review', review: null, rejected });
  expect(valueOf(await sandbox.leases.host.discard(OWNER, trapped)).state).toBe('closed');

  const { leaseId } = await sandbox.leases.open({ mode: 'read-only', attemptId: 'reader' });
  const script = `${ATTEMPT}
    const writes = ['made.txt', process.env.HOME + '/made.txt'].map((file) => attempt(() => fs.writeFileSync(file, 'x')));
    console.log(fs.readFileSync('a.txt', 'utf8').trim(), ...writes);`;
  const profile = { ...sandbox.profile, workspaceView: 'immutable-read-only' } as const;
  valueOf(await sandbox.leases.host.admitContained(leaseId, testRuntime(profile, script)));
  const answer = await sandbox.leases.host.runContained(leaseId);
  // "one" is the file it read, EROFS the write into the workspace, and "done" the write into its
  // home.
  expect(answer.ok && Buffer.from(answer.output!.stdout).toString()).toBe('one EROFS done\n');
  expect(valueOf(await sandbox.leases.host.discard(OWNER, leaseId)).state).toBe('closed');
  expect(sandbox.copies()).toEqual([]);
});

function commandOf(pid: string): string {
  // A process may end between the listing of /proc and this read. It then counts as one that
  // doesn't match.
  try {
    return readFileSync(`/proc/${pid}/cmdline`, 'utf8');
  } catch {
    return '';
  }
}
