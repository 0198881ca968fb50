/*
 * Checks debug recording from choosing a provider to reading the steps back, with real processes,
 * files and pipes where a fake would prove little. The rr case runs the longest path: a C program
 * is compiled, recorded, replayed under GDB, and its steps are read from the artifacts. Cases that
 * need Linux are skipped on other platforms. Each test that reads steps gets its own artifacts,
 * which are prepared before use and disposed of when the test finishes.
 */
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { appendFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { DEBUG_RECORDING_LIMITS } from '#contracts/shared/debug/limits.ts';
import type { DebugLaunchConfiguration } from '#contracts/shared/debug/records.ts';
import { DEFAULT_DEBUG_ADAPTERS } from '#core/shared/developer/default-debug-adapters.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { program } from '#test/program.ts';
import { writeFiles } from '#test/driver/fixture.ts';
import { temporaryFolder } from '../../../filesystem/testing/temporary-folder.ts';
import { createProcessExecution } from '../../../platform/process/process-execution.ts';
import { reserveFreeDapPort } from '../protocol/loopback.ts';
import { DebugRecordingArtifacts, directoryBytes } from './artifacts.ts';
import { debugRecordingCapability } from './capability.ts';
import { DebugRecordingOperations } from './operations.ts';
import { recordWithRr } from './rr-recording.ts';
import { releaseWaitingNode } from './waiting-node.ts';

/**
 * Only the signal is kept, so nothing can abort it. Tests about cancelling make their own.
 */
const { signal } = new AbortController();
const onLinux = test.skipIf(process.platform !== 'linux');
const PYTHON = { program: 'a.py', python: '/bin/python' };
const NATIVE = { type: 'lldb', program: 'app' };

/**
 * Disposal is registered before `prepare`, so a failed preparation is cleaned up too. It has to be
 * called while a test runs.
 */
async function artifactsFor(root: string): Promise<DebugRecordingArtifacts> {
  const artifacts = new DebugRecordingArtifacts(root);
  onTestFinished(() => artifacts.dispose());
  await artifacts.prepare();
  return artifacts;
}

// Each row gives the launch fields, the probe's answer and the expected provider or refusal. The
// two streams are told apart: GDB's name on stdout with rr's version on stderr gives `rr`, while
// both on stderr give `rr_tools_unverified`. A bare `python` is refused even though the probe says
// 3.12.
onLinux.each<[Partial<DebugLaunchConfiguration>, { stdout?: string; stderr?: string; code?: number }, string]>([
  [{ ...PYTHON, _vornTestToken: 't' }, {}, 'recording_requires_program_launch'],
  [{ program: 'a.txt' }, {}, 'recording_adapter_unavailable'],
  [{ program: 'a.go' }, {}, 'recording_adapter_unsupported'],
  [{ ...PYTHON, python: 'python' }, { stdout: '3.12' }, 'recording_runtime_not_selected'],
  [PYTHON, { code: 1 }, 'recording_runtime_unavailable'],
  [PYTHON, { stdout: '3.11\n' }, 'recording_requires_python_312'],
  [PYTHON, { stdout: '3.12\n' }, 'python-monitoring'],
  [{ program: 'a.js', runtimeExecutable: '/bin/node' }, { stdout: '26.0.0-nightly' }, 'recording_runtime_unverified'],
  [NATIVE, { stdout: 'GNU gdb', stderr: 'rr version 5' }, 'rr'],
  [NATIVE, { stderr: 'rr version 5, GNU gdb' }, 'rr_tools_unverified'],
])('%j with a probe that answers %j: %s', async (fields, probed, outcome) => {
  // Whatever tool is probed gives this same answer, a silent success unless the row overrides it.
  const execute = async () => ({ code: 0, stdout: '', stderr: '', ...probed });
  const launch = { name: '', type: '', request: 'launch', ...fields } as const;
  // The last argument resolves a name to itself, so no row fails because a tool can't be found.
  const { provider, reason } = await debugRecordingCapability(
    launch,
    '/w',
    DEFAULT_DEBUG_ADAPTERS,
    execute,
    signal,
    (name) => name,
  );
  // A provider wins over a reason, which lets one column hold both outcomes.
  expect(provider ?? reason).toBe(outcome);
});

test('work that was cancelled beforehand never starts, and a disposal waits for what runs', async () => {
  const operations = new DebugRecordingOperations();
  // Had the work started, `expect.unreachable` would reject with another message and the match on
  // `cancelled` would fail.
  await expect(
    operations.run('a', () => expect.unreachable(), AbortSignal.abort(new Error('cancelled'))),
  ).rejects.toThrow('cancelled');
  const started = Promise.withResolvers<void>();
  let hasEnded = false;
  void operations.run('b', async (own) => {
    started.resolve();
    // The work ends one turn after the abort, so a disposal that only aborted and did not wait
    // would find `hasEnded` still false.
    await new Promise((resolve) => own.addEventListener('abort', () => setImmediate(resolve)));
    hasEnded = true;
  });
  // Without this wait, the disposal might come before the work has begun, and the test would prove
  // nothing.
  await started.promise;
  await operations.dispose();
  expect(hasEnded).toBe(true);
  await expect(operations.run('c', async () => {})).rejects.toThrow('Recording is closed or already active');
});

test('a program that waits for a debugger goes on once it is released, and one that has ended is no failure', async () => {
  const port = await reserveFreeDapPort();
  // The program halts before its first statement, so exit code 7 shows that the script really ran
  // after the release.
  const waiting = spawn(process.execPath, [`--inspect-brk=${port}`, '-e', 'process.exitCode = 7']);
  onTestFinished(() => void waiting.kill('SIGKILL'));
  // Listens before the first release, since an exit that came earlier than the listener would be
  // missed.
  const ended = once(waiting, 'exit');
  const { signal } = new AbortController();
  // It may not wait yet.
  for (let status; status === undefined;) {
    await releaseWaitingNode(port, signal);
    // The pause yields undefined after 50 ms, which means another round. An exit yields the code
    // and ends the loop.
    status = await Promise.race([ended.then(([code]) => code as number), pause(50)]);
    if (status !== undefined) expect(status).toBe(7);
  }
  // The process has exited by now, so nothing answers on the port, and the call must still
  // resolve.
  await releaseWaitingNode(port, signal);
});

test('steps that were cut off, or are too many or too long, give a truncated recording within the limits', async () => {
  const artifacts = await artifactsFor('/w');
  const read = () => artifacts.read('/w', 'r', 'python-monitoring');
  await expect(read()).rejects.toThrow(t('debug.recordingEmpty'));
  const step = `${JSON.stringify({ stack: [{ name: 'f', filePath: '/w/a', line: 1 }], variables: [{ name: 'v', value: 'x'.repeat(999) }] })}\n`;
  // The second line breaks off in the middle of its JSON, as when a recorder is killed while
  // writing. The whole step before it is kept, with its value cut from 999 to 256 characters.
  writeFileSync(artifacts.stepsFile, `${step}{"stack":[{"na`);
  expect(await read()).toMatchObject({
    truncated: true,
    steps: [{ index: 0, line: 1, variables: [{ value: 'x'.repeat(256) }] }],
  });
  // Exactly as many steps as the limit allows, followed by the end mark, still count as a complete
  // recording.
  writeFileSync(artifacts.stepsFile, `${step.repeat(DEBUG_RECORDING_LIMITS.steps)}{"complete": true}\n`);
  expect((await read()).truncated).toBe(false);
  // One step more than the limit makes the recording truncated, although an end mark follows it.
  appendFileSync(artifacts.stepsFile, `${step}{"complete": true}\n`);
  expect(await read()).toMatchObject({ truncated: true, steps: { length: DEBUG_RECORDING_LIMITS.steps } });
});

onLinux('a recording’s directory may hold regular files only', async () => {
  const root = temporaryFolder();
  writeFiles(root, {
    'files/a': '123',
    'files/b/c': '45',
    'link/a': '',
    'pipe/a': '',
    [`deep/${'d/'.repeat(9)}a`]: '',
  });
  // The link points to a regular file beside it, so the refusal is due to the link itself and not
  // to a missing target.
  symlinkSync('a', join(root, 'link/b'));
  execFileSync('mkfifo', [join(root, 'pipe/b')]);
  // Rejections become their messages, so sizes and refusals can be compared in one list. `files`
  // gives 3 + 2 = 5 bytes, counted through its subdirectory.
  const outcomes = ['files', 'link', 'pipe', 'deep'].map((name) =>
    directoryBytes(join(root, name)).catch(({ message }: Error) => message),
  );
  expect(await Promise.all(outcomes)).toEqual([
    5,
    'recording_directory_budget',
    'recording_file_kind',
    'recording_directory_budget',
  ]);
});

/** rr needs counters that a virtual machine lacks. This one notes the program, and "replays" it live under GDB. */
const STAND_IN_FOR_RR = `#!/bin/sh
if [ "$1" = record ]; then
  [ -x "$4" ] || { echo "no such program" >&2; exit 1; }
  mkdir "$3" && echo "$4" > "$3/program"
else
  gdb=$3 program=$(cat "$4/program"); shift 5
  exec "$gdb" -ex starti "$@" "$program"
fi
`;

onLinux('GDB takes the steps of a replay through the project’s lines and calls', { timeout: 120_000 }, async () => {
  program('libcHeaders');
  const root = temporaryFolder();
  writeFiles(root, {
    'main.c':
      '#include <stdio.h>\nint twice(int value) {\n  return value * 2;\n}\nint main(void) {\n  int total = twice(21);\n  printf("%d\\n", total);\n  return 0;\n}\n',
  });
  execFileSync(program('gcc'), ['-g', '-o', 'app', join(root, 'main.c')], { cwd: root });
  // The script reads its arguments by position, so it depends on the order in which `recordWithRr`
  // passes them: the trace is third when recording and fourth when replaying.
  writeFileSync(join(root, 'rr'), STAND_IN_FOR_RR, { mode: 0o755 });
  const gdb = program('gdb');
  const ports = {
    execute: createProcessExecution().executeProcess,
    resolveExecutable: (name: string) => (name === 'rr' ? join(root, 'rr') : gdb),
    current() {},
  };
  // Each recording gets fresh artifacts, so the failing one can't find steps left by the first.
  const record = async (name: string) => {
    const artifacts = await artifactsFor(root);
    await recordWithRr({ name: '', type: 'lldb', request: 'launch', program: name }, artifacts, ports, signal);
    return await artifacts.read(root, 'r', 'rr');
  };
  const { steps, truncated } = await record('app');
  expect([steps.map(({ line }) => line), truncated]).toEqual([[6, 3, 4, 7, 8, 9], false]);
  expect(steps[1]).toMatchObject({
    stack: [{ name: 'twice' }, { name: 'main' }],
    variables: [{ name: 'value', value: '21' }],
  });
  await expect(record('missing')).rejects.toThrow(t('debug.recordingToolFailed', { reason: 'no such program' }));
});
