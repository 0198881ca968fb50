/*
 * Exercises the run owner, the plan store and their neighbours against real files, mostly with
 * real shell processes. Small scripts play the profiled program, the recorder and the converter,
 * and each test then compares the reported outcome with what is left on disk. Most tests build an
 * owner over a fresh temporary folder and start runs through a helper whose last check always
 * agrees. The PowerShell test replaces the executor, and the expiry test replaces the clock.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, realpathSync, renameSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { ProfilePlan } from '#contracts/shared/developer/profiling/plans.ts';
import { temporaryFolder } from '../../../../filesystem/testing/temporary-folder.ts';
import { realPathOrParent } from '../../../../platform/paths/real-path.ts';
import { createProcessExecution } from '../../../../platform/process/process-execution.ts';
import type { ProfileRunOwnerPorts } from '../contract.ts';
import { prepareIdeSnapshotProfileExecution } from '../ide-snapshot.ts';
import { MAX_PREPARED_PROFILE_PLANS, PREPARED_PROFILE_PLAN_TTL_MS } from '../limits.ts';
import { PerformanceBaselineStore } from '../profile-evidence/baseline-store.ts';
import { openProfileArtifact, profileArtifactAction } from './artifact-actions.ts';
import { PreparedProfilePlanStore } from './prepared-plans.ts';
import { ProfileRunOwner } from './run-owner.ts';

const { executeProcess } = createProcessExecution();
/**
 * The temporary folder may itself be reached through a link, so it is resolved first: the owner
 * compares paths as they are authorised.
 */
const folder = (): string => realpathSync(temporaryFolder());

function planOf(script: string, rest: Partial<ProfilePlan> = {}): ProfilePlan {
  // The script is the whole profiled program. It has to write the artifact itself, at `out/a`, and
  // `rest` can replace any part of the plan.
  const launch = { command: '/bin/sh', args: ['-c', script], cwd: '', outputPath: 'out/a' };
  return { contractVersion: 1, profiler: 'perf', label: 'Test', format: 'perf-script', ...launch, ...rest };
}

function ownerOf(ports: Partial<ProfileRunOwnerPorts> = {}) {
  const root = folder();
  const owner = new ProfileRunOwner({
    workspaceRoot: () => root,
    authorize: realPathOrParent,
    // Only the parent is resolved. The last name stays as it is, so a link at the artifact's place
    // is seen as a link and not as the file behind it.
    authorizeEntry: (entry) => join(realPathOrParent(dirname(entry)), basename(entry)),
    exec: executeProcess,
    ...ports,
  });
  // Skips the revalidation by agreeing to it, so a test that needs a refusal calls `owner.start`
  // itself.
  const run = (...parts: Parameters<typeof planOf>) => owner.start(planOf(...parts), () => true);
  return { root, owner, run, at: (name: string): string => join(root, name) };
}

/** As perf prints one sample: more than fifty bytes for each line. */
const RECORD = `program 12 1.5: cpu-clock:${' '.repeat(30)}\n\t 1 main (/${'module/'.repeat(7)})`;
/**
 * The converter's standard output is what gets folded into stacks, and the folded text is then
 * written to `out/a`.
 */
const converting = (script: string) => ({ postprocess: { command: '/bin/sh', args: ['-c', script] } });

// Each row holds the script, changes to the plan, the expected outcome and the names left in
// `out`. The rows cover an exit code with and without an artifact, a program that prints 40
// million bytes, an empty file, a link, and a crash whose recording is converted all the same.
test.for<[string, Partial<ProfilePlan>, string, string[]]>([
  ['echo x > out/a', {}, 'completed', ['a']],
  ['head -c 40000000 /dev/zero; echo x > out/a', {}, 'completed', ['a']],
  ['true', {}, 'artifact-missing', []],
  [': > out/a', {}, 'artifact-invalid', []],
  ['ln -s /etc/passwd out/a', {}, 'artifact-invalid', []],
  ['echo x > out/a; exit 3', {}, 'failed', ['a']],
  ['echo x > out/a; exit 1', { profiler: 'py-spy' }, 'completed', ['a']],
  ['exit 1', { profiler: 'py-spy' }, 'failed', []],
  [`echo '${RECORD}' > out/raw; exit 3`, converting('cat out/raw'), 'failed', ['a', 'raw']],
  [`echo '${RECORD}' > out/raw; kill -SEGV $$`, converting('cat out/raw'), 'failed', ['a', 'raw']],
  ['exit 3', converting('cat out/raw'), 'failed', []],
  ['true', { command: '/nowhere' }, 'tool-missing', []],
  [`echo '${RECORD}' > out/raw`, { intermediatePaths: ['out/raw'], ...converting('cat out/raw') }, 'completed', ['a']],
  ['true', { intermediatePaths: ['out/raw'], ...converting('echo half; exit 1') }, 'failed', []],
])('after "%s" and an earlier run', async ([script, rest, outcome, left]) => {
  const { owner, run, at } = ownerOf();
  // Leaves an `out/a` behind, so a row that expects no artifact also proves that the earlier file
  // was removed before the launch.
  await run('echo earlier > out/a');
  const { diagnostics, artifactPath } = await run(script, rest);
  expect([diagnostics.outcome, readdirSync(at('out'))]).toEqual([outcome, left]);
  expect(artifactPath).toBe(left.length > 0 ? 'out/a' : null);
  // Only a completed run has a configuration. A failed one loses it even when its artifact was
  // found.
  expect(owner.configurationId !== null).toBe(outcome === 'completed');
});

test('a recording is read however much it prints, and kept where it can not be read', async () => {
  const { owner, run, at } = ownerOf();
  const reading = (script: string) =>
    run('echo recorded > out/raw', { intermediatePaths: ['out/raw'], ...converting(script) });
  // A record is two lines of 57 and 62 bytes, so 800000 lines are 400000 samples and about 47.6
  // million bytes, all folded into the single stack `main`.
  expect((await reading(`yes '${RECORD}' | head -n 800000`)).diagnostics.outcome).toBe('completed');
  expect(String((await owner.read())?.bytes)).toBe('main 400000');
  for (const [script, reason] of [
    ['echo "no symbols" >&2; exit 1', 'no symbols'],
    ['echo rubbish', 'Invalid or oversized profile: invalid perf-script record'],
  ] as const) {
    // The first script fails by its exit code and is explained by its stderr. The second exits
    // with 0, but its output can not be parsed. Both must keep the raw recording, which is removed
    // after a successful conversion.
    const { diagnostics } = await reading(script);
    expect(diagnostics).toMatchObject({ outcome: 'failed', unread: { reason, recording: 'out/raw' } });
    expect(readFileSync(at('out/raw'), 'utf8')).toBe('recorded\n');
  }
});

test('a conversion is not written through a link that the program has left', async () => {
  // The failed write is logged as a warning, which is expected here and kept out of the test
  // output.
  vi.spyOn(console, 'warn').mockImplementationOnce(() => {});
  const { run, at } = ownerOf();
  writeFileSync(at('mine'), 'mine');
  // The program replaces its artifact by a link to a file outside `out`. The conversion has to
  // refuse that target, and the link is not accepted as an artifact either.
  expect(await run('ln -s ../mine out/a', converting(`echo '${RECORD}'`))).toMatchObject({ artifactPath: null });
  expect(readFileSync(at('mine'), 'utf8')).toBe('mine');
});

test('a run that takes too long is ended', async () => {
  // The limit of 50 ms replaces the default one. A program that was ended has no exit code of its
  // own, hence null.
  const { diagnostics } = await ownerOf({ timeoutMs: 50 }).run('sleep 600');
  expect(diagnostics).toEqual({ outcome: 'timed-out', exitCode: null, cleanupFailed: false });
});

test('a refused last check launches nothing, and keeps the earlier profile without claiming it', async () => {
  const { owner, run } = ownerOf();
  await run('echo earlier > out/a');
  // Old outputs are cleared only after the last check agrees, so the earlier file and the evidence
  // of it both survive the refusal.
  const refused = await owner.start(planOf('echo later > out/a'), () => false);
  expect(refused).toMatchObject({ failureCode: 'profile_plan_stale', artifactPath: null });
  expect(String((await owner.read())?.bytes)).toBe('earlier\n');
});

test('a recording is cancelled whenever it was not stopped', async () => {
  vi.spyOn(console, 'warn').mockImplementationOnce(() => {});
  const { owner, run, at } = ownerOf();
  // The start script truncates the log and the others append to it, so the log shows the recorder
  // calls of the latest run only, in their order.
  const recording = (stop: string, cancel: string) => ({
    recorder: {
      command: '/bin/sh',
      startArgs: ['-c', 'echo start > log'],
      stopArgs: ['-c', `echo stop >> log; ${stop}`],
      cancelArgs: ['-c', `echo cancel >> log; ${cancel}`],
    },
  });
  const log = (): string => readFileSync(at('log'), 'utf8').trim().replaceAll('\n', ' ');
  expect((await run('true', recording('echo x > out/a', ''))).diagnostics.outcome).toBe('completed');
  expect(log()).toBe('start stop');
  // The failed stop decides the result, so its code 4 is the exit code. The recording still counts
  // as running and is cancelled, which succeeds here.
  expect((await run('true', recording('exit 4', ''))).diagnostics).toMatchObject({ exitCode: 4, cleanupFailed: false });
  expect(log()).toBe('start stop cancel');
  const running = run('touch started; sleep 600', recording('', 'exit 1'));
  // The stop must arrive while the program runs, after the recorder was started. An earlier one
  // could end the run with no recording to cancel.
  await vi.waitUntil(() => existsSync(at('started')), 30_000);
  await owner.stop();
  expect((await running).diagnostics).toMatchObject({ outcome: 'cancelled', cleanupFailed: true });
  // No stop is logged, because an aborted run goes straight to the cancel command.
  expect(log()).toBe('start cancel');
});

test('only the file that the run left is read or handed to the system, which may never answer', async () => {
  const { owner, run, at, root } = ownerOf({
    revealPath: async () => {},
    // Never settles, so only the timeout of 10 ms can end the action.
    openPath: () => new Promise(() => {}),
    artifactActionTimeoutMs: 10,
  });
  const ports = { workspaceRoot: () => root, profilesFor: () => owner };
  await run('echo x > out/a');
  // Writing in place keeps the inode but changes the size. Reading then refuses the file, while
  // revealing and opening still accept it.
  writeFileSync(at('out/a'), 'longer');
  await expect(owner.read()).rejects.toThrow('Profile artifact changed');
  expect(await profileArtifactAction(ports, root, 'reveal')).toEqual({ ok: true });
  expect(await profileArtifactAction(ports, root, 'open')).toMatchObject({ failureCode: 'profile_open_timeout' });
  writeFileSync(at('copy'), 'x\n');
  // The renamed file has the content of the original run but another inode, so it is a different
  // file and is not opened.
  renameSync(at('copy'), at('out/a'));
  expect(await profileArtifactAction(ports, root, 'open')).toMatchObject({ failureCode: 'profile_open_unavailable' });
});

test("on Windows only the system's PowerShell opens a profile, whose path is on no command line", async () => {
  const exec = vi.fn<typeof executeProcess>(async () => ({ code: 0, stdout: '', stderr: '' }));
  const open = (SystemRoot: string, resolveExecutable = async (path: string) => path.toUpperCase()) =>
    openProfileArtifact('C:\\a&b.etl', {
      platform: 'win32',
      env: { SystemRoot },
      exec,
      resolveExecutable,
      // Present so that a fallback to the ordinary opener would succeed, and the refusals below
      // could not pass unnoticed.
      openPath: async () => '',
    });
  // A system root that is not absolute is refused, and so is an executable that resolves to
  // somewhere else. Neither attempt may reach `exec`, which the single call below confirms.
  await expect(open('Windows')).rejects.toThrow('No safe default application');
  await expect(open('C:\\Windows', async () => 'C:\\project\\powershell.exe')).rejects.toThrow('No safe default');
  await open('C:\\Windows');
  expect(exec).toHaveBeenCalledOnce();
  const [, args, options] = exec.mock.calls[0]!;
  // The last argument is a script encoded as base64 over UTF-16LE, so it is decoded before looking
  // for the path. The path travels in the environment, where its `&` can not be read as syntax.
  expect(Buffer.from(args.at(-1)!, 'base64').toString('utf16le')).not.toContain('a&b');
  expect(Object.values(options!.env!)).toContain('C:\\a&b.etl');
});

test('a prepared plan expires, and gives way to newer ones', () => {
  let now = 0;
  const plans = new PreparedProfilePlanStore(() => now);
  const prepared = { workspaceRoot: '/w', target: 'a.c', profiler: 'perf', plan: planOf(''), attachment: {} } as const;
  // One plan more than the store holds, so storing the last one pushes out the first.
  const [first, second, third] = Array.from({ length: MAX_PREPARED_PROFILE_PLANS + 1 }, () => plans.store(prepared));
  now = PREPARED_PROFILE_PLAN_TTL_MS - 1;
  // One millisecond before the end of its lifetime the second plan is still served. The third is
  // refused one millisecond later, at exactly the lifetime.
  expect([plans.consume(first!), plans.consume(second!)]).toEqual([null, prepared]);
  now += 1;
  expect(plans.consume(third!)).toBeNull();
});

test("a snapshot replays the person's last profile on its own files, once, while that profile is the last", async () => {
  const { owner, run, root, at } = ownerOf();
  const snapshot = folder();
  const { signal } = new AbortController();
  const context = { rootPath: root, projectId: 'p', taskId: 't', attemptId: 'a', signal, isCurrent: () => true };
  const request = { tool: 'ide.profile.run', args: { planId: 'active-profile' } };
  const prepare = (copy = snapshot) =>
    prepareIdeSnapshotProfileExecution(request, context, copy, owner, executeProcess, process.env);
  // Nothing has been profiled yet, so there is no last profile to replay.
  await expect(prepare()).rejects.toMatchObject({ code: 'ide_prepared_profile_unavailable' });
  writeFileSync(at('source'), 'origin');
  writeFileSync(join(snapshot, 'source'), 'copy');
  // The argument is an absolute path into the person's own project. The replay can print `copy`
  // only if that path is moved to the snapshot.
  const profile = () => run('', { args: ['-c', 'cat "$0" > out/a', at('source')] });
  await profile();
  await expect(prepare(root)).rejects.toThrow('ide_profile_snapshot_is_origin');

  const prepared = await prepare();
  expect(await prepared.execute(signal)).toMatchObject({ hasArtifact: true, configurationId: owner.configurationId });
  // The replay writes its artifact into the snapshot and leaves the one of the original project as
  // it was.
  expect([root, snapshot].map((each) => readFileSync(join(each, 'out/a'), 'utf8'))).toEqual(['origin', 'copy']);
  await expect(prepared.execute(signal)).rejects.toMatchObject({ code: 'ide_prepared_plan_consumed' });
  // Prepared before another run of the same plan. The newer run makes it useless, although the
  // command has not changed.
  const overtaken = await prepare();
  await profile();
  await expect(overtaken.execute(signal)).rejects.toMatchObject({ code: 'ide_prepared_plan_consumed' });

  const linked = folder();
  // The output folder of this snapshot is a link into the original project, so writing there would
  // change the person's files.
  await executeProcess('ln', ['-s', at('out'), join(linked, 'out')]);
  await expect((await prepare(linked)).execute(signal)).rejects.toThrow('ide_profile_snapshot_link');
  const exchanged = await prepare();
  // Another directory now stands at the same path, so the snapshot has to be recognised by more
  // than its name.
  renameSync(snapshot, at('moved'));
  mkdirSync(snapshot);
  await expect(exchanged.execute(signal)).rejects.toThrow('ide_profile_snapshot_changed');
});

test('a baseline is not lost to a racing save, nor written over when it is damaged, nor kept in its project', async () => {
  const directory = folder();
  const store = new PerformanceBaselineStore(directory);
  const [configurationId, artifactRevision, gitRevision] = ['a'.repeat(64), 'b'.repeat(64), 'c'.repeat(40)];
  const origin = { projectId: '/project', configurationId, gitRevision, artifactRevision };
  const fact = { schemaVersion: 1, ...origin, unit: 'ms', total: 1, truncated: false, functions: [] } as const;
  // Both saves start before either is awaited. One must win and the other must fail openly instead
  // of being overwritten in silence.
  const saves = await Promise.allSettled([1, 2].map((total) => store.save({ ...fact, total }, () => {})));
  const lost = saves.flatMap((save) => (save.status === 'rejected' ? [(save.reason as Error).message] : []));
  expect(lost).toEqual(['document_concurrent_owner']);
  const file = join(
    directory,
    readdirSync(directory).find((name) => name.endsWith('.json'))!,
  );
  // The document is valid JSON, but names another configuration than the one it is stored for.
  // Reading calls it damaged, and saving refuses to replace it.
  writeFileSync(file, JSON.stringify({ ...fact, configurationId: artifactRevision }));
  expect(() => store.read('/project', configurationId)).toThrow('damaged');
  await expect(store.save(fact, () => {})).rejects.toThrow('document_unreadable');
  // Here the parent of the store's directory is given as the project, which would put the
  // baselines inside it.
  expect(() => store.read(dirname(directory), configurationId)).toThrow('must remain outside the project');
});
