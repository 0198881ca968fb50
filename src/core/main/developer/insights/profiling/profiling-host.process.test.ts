/*
 * Drives the profiling api of a testing host with small programs, most of them run under real
 * profilers. Each test that profiles starts its own host, selects a runtime where one is needed,
 * asks for a plan and spends the token of that plan on a run; the artifact is then read back
 * through the same api. Tests for tools that may be absent are skipped where they are. The last
 * test needs no host and gives text straight to the parser.
 */
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { ProfilerId, ProfileRunRequest } from '#contracts/shared/developer/profiling/plans.ts';
import type { SampledProfile } from '#core/shared/developer/insights/profile-document.ts';
import { perfCollapsed } from '#core/shared/developer/insights/profile-parser/collapsed.ts';
import { parseProfile } from '#core/shared/developer/insights/profile-parser/parse-profile.ts';
import { profileFunctions } from '#core/shared/developer/insights/profile-presentation.ts';
import { lacks, program } from '#test/program.ts';
import { writeFiles } from '#test/driver/fixture.ts';
import { PATIENCE } from '../../debug/testing/patience.ts';
import { startTestingHost } from '../../test/testing/test-host.ts';
import { BUSY, buildWithCMake, perfMayRecord } from './testing.ts';

// Two minutes for each test, since they start hosts, compilers and profilers as real processes.
vi.setConfig({ testTimeout: 120_000 });

async function startProfilingHost(files: Readonly<Record<string, string>>) {
  const started = await startTestingHost(files);
  const { api, folder: workspaceRoot, host } = started;
  const worker = new URL('profile-evidence/profile-fact.worker.ts', import.meta.url);
  // The host loads its worker from the built folder. This one-line module leads it to the worker
  // source beside this test, so the baseline tests run the current code.
  writeFiles(host.built, { 'host/workers/profile-fact.js': `import '${worker.href}';` });
  // Throws the preset's own reason when it is not available, so a test can expect that reason as a
  // rejection.
  async function plan(presetId: ProfilerId, target: string): Promise<ProfileRunRequest> {
    const { presets, workspaceId } = await api.devProfilePresets({ workspaceRoot, target });
    const preset = presets.find(({ profiler }) => profiler === presetId)!;
    if (preset.state !== 'available') throw new Error(preset.reason);
    expect(workspaceId).toBe(workspaceRoot);
    return { workspaceRoot, presetId, target, runToken: preset.runToken };
  }
  async function read() {
    const answer = await api.devProfileRead({ workspaceRoot });
    if (!answer.ok) throw new Error(answer.reason);
    return answer;
  }
  return {
    ...started,
    workspaceRoot,
    plan,
    read,
    // Asks for a new plan each time, because a token is good for one run only.
    profile: async (...asked: Parameters<typeof plan>) => api.devProfileRun(await plan(...asked)),
    async parsed() {
      const { path, bytes } = await read();
      return { file: join(workspaceRoot, path), document: (await parseProfile(path, bytes)) as SampledProfile };
    },
  };
}

test('a token runs its own plan once, and a run never shows the profile of an earlier one', async () => {
  const { api, workspaceRoot, select, plan, profile, read, at } = await startProfilingHost({
    '--eval=a.js': BUSY.js,
    'other.js': '',
  });
  // The file name looks like an option: passed bare, Node would evaluate the text `a.js` instead
  // of running the file.
  const target = '--eval=a.js';
  await expect(plan('node-cpu-prof', target)).rejects.toThrow('runtime-not-selected');
  await select('node');
  const stale = { ok: false, failureCode: 'profile_plan_stale' };
  const misused = await plan('node-cpu-prof', target);
  // A token is spent even by a refused request. It fails here for another target, and on the next
  // line for its own target too.
  expect(await api.devProfileRun({ ...misused, target: 'other.js' })).toMatchObject(stale);
  expect(await api.devProfileRun(misused)).toMatchObject(stale);
  expect(await api.devProfileReveal({ workspaceRoot })).toMatchObject({ failureCode: 'profile_reveal_unavailable' });
  // The refused requests must not have created the folder for profiles.
  expect(existsSync(at('.vorn/profiles'))).toBe(false);

  const request = await plan('node-cpu-prof', target);
  expect(await api.devProfileRun(request)).toMatchObject({ outcome: 'completed', exitCode: 0, cleanupFailed: false });
  expect(await api.devProfileRun(request)).toMatchObject(stale);
  expect(new TextDecoder().decode((await read()).bytes)).toContain('crunch');

  // The program kills its own process with SIGKILL, so Node has no chance to write a profile at
  // exit. The read below must then fail rather than fall back to the artifact of the first run.
  writeFileSync(at(target), "require('node:child_process').execSync('kill -9 ' + process.pid);");
  expect(await profile('node-cpu-prof', target)).toMatchObject({ outcome: 'failed', artifactPath: null });
  await expect(read()).rejects.toThrow('no current profile');

  // The selection changes between the plan and the run, so what the user confirmed is no longer
  // what would run.
  const confirmed = await plan('node-cpu-prof', target);
  await api.devEnvSelect(workspaceRoot, { language: 'node', candidateId: null });
  expect(await api.devProfileRun(confirmed)).toMatchObject({ reason: expect.stringContaining('plan changed') });
});

test('one run at a time; a stop and a closed folder end it', async () => {
  const { api, workspaceRoot, select, plan, at } = await startProfilingHost({
    'endless.js': "require('node:fs').writeFileSync('started', String(process.pid)); setInterval(() => {}, 1000);",
  });
  await select('node');
  // Each call takes a fresh token, so the refusal below is due to the run in progress and not to a
  // spent token.
  const asked = () => plan('node-cpu-prof', 'endless.js');
  const running = api.devProfileRun(await asked());
  await vi.waitUntil(() => existsSync(at('started')), PATIENCE);
  expect(await api.devProfileRun(await asked())).toMatchObject({ failureCode: 'profile_busy' });
  expect(await api.devProfileStop({ workspaceRoot })).toEqual({ ok: true });
  expect(await running).toMatchObject({ outcome: 'cancelled', exitCode: null, artifactPath: null });

  // Without this the wait below would be met at once by the marker of the first process.
  rmSync(at('started'));
  const again = api.devProfileRun(await asked());
  await vi.waitUntil(() => existsSync(at('started')), PATIENCE);
  // The file can exist for a moment before its text is written. An empty string is falsy, so the
  // wait goes on until the process id is there.
  const pid = Number(await vi.waitUntil(() => readFileSync(at('started'), 'utf8'), PATIENCE));
  await api.activateWorkspace(null);
  // The closed folder may resolve or reject the run; this test only needs it to be over.
  await Promise.allSettled([again]);
  // Signal 0 sends nothing and only asks whether the process exists; ESRCH means that it is gone.
  await vi.waitFor(() => expect(() => process.kill(pid, 0)).toThrow('ESRCH'), PATIENCE);
});

test('a folder of profiles that is a link is not written to', async () => {
  const { select, profile, at } = await startProfilingHost({ 'a.js': '' });
  await select('node');
  mkdirSync(at('elsewhere'));
  symlinkSync(at('elsewhere'), at('.vorn'));
  await expect(profile('node-cpu-prof', 'a.js')).rejects.toThrow('outside its exact workspace path');
  // The refusal has to come before anything is written through the link.
  expect(readdirSync(at('elsewhere'))).toEqual([]);
});

test.skipIf(lacks('go'))("Go's weights are those of its own tool", async () => {
  const { select, profile, parsed, at } = await startProfilingHost(BUSY.go);
  await select('go');
  expect(await profile('go-pprof', 'module/work/work.go')).toMatchObject({ outcome: 'completed' });
  const { file, document } = await parsed();
  // By default pprof leaves out functions of small weight and picks its own unit; both would make
  // the lists differ.
  const top = execFileSync(program('go'), ['tool', 'pprof', '-top', '-unit=ms', '-nodefraction=0', file]).toString();
  // The columns are flat, flat%, sum%, cum, cum% and name. A row such as `120ms 60% 60% 200ms 100%
  // work.crunch` becomes `work.crunch 120 200`. The first unit is optional because a flat weight
  // of zero is printed as a bare 0.
  const rows = top.matchAll(/^ *([\d.]+)(?:ms)? +\S+% +\S+% +([\d.]+)ms +\S+% +(\S+)/gm);
  const theirs = Array.from(rows, ([, self, total, name]) => `${name} ${self} ${total}`);
  const ours = profileFunctions(document).map(({ name, self, total }) => `${name} ${self} ${total}`);
  // Sorted, since functions of equal weight may come in a different order on each side.
  expect(ours.toSorted()).toEqual(theirs.toSorted());
  expect(ours.join()).toContain('work.crunch');

  // With its test file gone the command still exits with 0 but leaves no profile, which must not
  // pass for a completed run.
  rmSync(at('module/work/work_test.go'));
  expect(await profile('go-pprof', 'module/work/work.go')).toMatchObject({ outcome: 'artifact-missing', exitCode: 0 });
});

test.skipIf(lacks('cmake', 'make', 'gcc', 'perf') || !perfMayRecord(program('perf')))(
  'a function is one frame of what perf has recorded',
  async () => {
    const { profile, parsed, realFolder } = await startProfilingHost(BUSY.c);
    buildWithCMake(program('cmake'), realFolder);
    expect(await profile('perf', 'main.c')).toMatchObject({ outcome: 'completed', cleanupFailed: false });
    const { document } = await parsed();
    const crunch = profileFunctions(document).filter(({ name }) => name.includes('crunch'));
    // The lengths must match too, so this also proves that the samples of `crunch` are not split
    // over several names.
    expect(crunch).toMatchObject([{ name: 'crunch' }]);
    expect(crunch[0]!.self).toBeGreaterThan(0);
    expect(profileFunctions(document).find(({ name }) => name === 'main')!.total).toBeGreaterThan(0);
  },
);

test.skipIf(lacks('javac'))('a Java source file leaves a flight recording', async () => {
  const { select, profile, read } = await startProfilingHost({
    'Main.java': 'class Main { public static void main(String[] args) {} }',
  });
  await select('java');
  expect(await profile('java-jfr', 'Main.java')).toMatchObject({ outcome: 'completed' });
  // A flight recording starts with these three letters, so an empty program is enough here.
  expect(new TextDecoder().decode((await read()).bytes.subarray(0, 3))).toBe('FLR');
});

test.skipIf(lacks('git'))('a baseline is found again by a later run, with the lines added since', async () => {
  const { api, workspaceRoot, select, profile, read, at } = await startProfilingHost({ 'a.js': BUSY.js });
  await select('node');
  const git = (...args: string[]): string =>
    execFileSync(program('git'), ['-c', 'user.name=A', '-c', 'user.email=a@a.test', ...args], { cwd: workspaceRoot })
      .toString()
      .trim();
  const commit = (): string => (git('add', '.'), git('commit', '-qm', 'Work'), git('rev-parse', 'HEAD'));
  // Hashes the bytes on its own, as a window would, so the host's digest is checked against an
  // independent one.
  async function record() {
    await profile('node-cpu-prof', 'a.js');
    const { bytes } = await read();
    return { workspaceRoot, artifactRevision: createHash('sha256').update(bytes).digest('hex') };
  }
  // The folder is not a git repository yet, so the run has no commit to name.
  expect(await api.devProfileMetadata(await record())).toEqual({
    ok: false,
    reason: 'Profile configuration/revision evidence is unavailable',
  });

  git('init', '-q');
  const before = commit();
  const first = await record();
  expect(await api.devProfileBaselineRead(first)).toEqual({ ok: true, baseline: null });
  expect(await api.devProfileBaselineSave(first)).toEqual({ ok: true });

  rmSync(at('a.js'));
  // The names cover both special forms in a patch header: git ends the one with a space with a
  // tab, and puts the one with quotes and Cyrillic letters in quotes with escapes.
  writeFiles(workspaceRoot, { 'a.js': `${BUSY.js}crunch();\n`, 'with space.txt': 'one\n', 'ф "q".txt': 'два\n' });
  const after = commit();
  // Both settings would alter the patch, by dropping the `b/` prefix and by adding colour codes.
  // The changes expected below hold only if the host overrides them.
  git('config', 'diff.noprefix', 'true');
  git('config', 'color.ui', 'always');
  const second = await record();
  // The first digest no longer belongs to the current artifact, so it cannot replace the baseline.
  expect(await api.devProfileBaselineSave(first)).toMatchObject({ ok: false });
  expect(await api.devProfileMetadata(second)).toMatchObject({ ok: true, gitRevision: after });
  expect(await api.devProfileBaselineRead(second)).toMatchObject({
    baseline: {
      gitRevision: before,
      artifactRevision: first.artifactRevision,
      functions: expect.arrayContaining([expect.objectContaining({ name: 'crunch' })]),
    },
  });
  expect(await api.devProfileGitChanges(second)).toEqual({
    ok: true,
    changes: [
      { commit: after, file: 'a.js', line: 7, text: 'crunch();' },
      { commit: after, file: 'with space.txt', line: 1, text: 'one' },
      { commit: after, file: 'ф "q".txt', line: 1, text: 'два' },
    ],
  });
});

test("a C++ name keeps its own parentheses in perf's text", () => {
  // The stack is listed from the innermost frame, and the collapsed form starts from the
  // outermost. The module in the last parentheses goes, although its path has a pair of its own,
  // while `(int)` and `operator()` stay.
  const text =
    'a 1 1.5: cpu-clock: \n\t 11 std::function<void (int)>::operator() (/my (old)/a)\n\t 22 main (inlined)\n';
  expect(perfCollapsed(text)).toBe('main;std::function<void (int)>::operator() 1');
});
