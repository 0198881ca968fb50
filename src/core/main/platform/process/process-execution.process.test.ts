/*
 * Runs real programs through `createProcessExecution` and checks their code, output and what they
 * leave running. The main block runs twice, with the address of the execution thread's script and
 * without it, and both ways of starting must give the same answers. The tests of one round share
 * an execution, whose disposal at the end must report no survivor. The last block makes an
 * execution of its own, because it disposes it halfway and then goes on using it.
 */
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { failOnHostLeaks } from '#core/shared/lifecycle/testing/host.ts';
import { PROCESS_EXEC_MAX_BUFFER_BYTES } from './limits.ts';
import { createProcessExecution, type ProcessExecution } from './process-execution.ts';
import { posixProcessGroupExists } from './process-group.ts';
import { survivingProcesses } from './surviving-processes.ts';

const node = process.execPath;
let folder: string;

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'process-execution-'));
});
afterAll(() => rm(folder, { recursive: true }));

describe.each([
  ['the execution thread', new URL('thread/process-exec.worker.ts', import.meta.url)],
  ['the host itself', undefined],
])('started by %s', (_, address) => {
  let execution: ProcessExecution;
  beforeAll(() => {
    execution = createProcessExecution(address);
  });
  afterAll(async () => {
    expect(await execution.disposeProcessExecThread()).toEqual([]);
  });
  const run = (script: string, options = {}): ReturnType<ProcessExecution['executeProcess']> =>
    execution.executeProcess(node, ['-e', script], options);

  test('a program gets its input, folder and environment, and answers its code and output', async () => {
    // The program sets its code only on the `end` of its input, so code 3 also shows that the
    // input was closed. Setting `exitCode` rather than calling `exit` lets pending output be
    // written first.
    const script = `
      process.stdin.on('data', (text) => process.stdout.write(process.cwd() + process.env.WORD + text));
      process.stdin.on('end', () => { console.error('warned'); process.exitCode = 3; });`;
    expect(await run(script, { cwd: folder, env: { WORD: ' привет ' }, stdin: 'мир' })).toEqual({
      code: 3,
      stdout: `${folder} привет мир`,
      stderr: 'warned\n',
    });
  });

  test('many programs end in any order of their streams, and none is lost', async () => {
    const runs = Array.from({ length: 40 }, async (_, index) => {
      // Even indexes close stdout before they write to stderr, odd ones keep both open until they
      // exit. Index 8, for example, prints 8, closes stdout early, writes e and exits with 8 % 7 =
      // 1.
      const script = `printf ${index}; [ $((${index} % 2)) = 0 ] && exec >&-; printf e >&2; exit ${index % 7}`;
      const result = await execution.executeProcess('/bin/sh', ['-c', script]);
      expect(result).toEqual({ code: index % 7, stdout: String(index), stderr: 'e' });
    });
    await Promise.all(runs);
  });

  test('all of a large output arrives in order', async () => {
    const script = 'for (let i = 0; i < 400000; i += 1) process.stdout.write(i + "\\n")';
    const { stdout } = await run(script);
    // The output ends with a newline, so the split leaves an empty string at index 400000, the
    // first entry that differs from its index. A lost or misplaced line would give a smaller
    // number.
    expect(stdout.split('\n').findIndex((line, index) => line !== String(index))).toBe(400_000);
  });

  test('what can not be started, or dies by a signal, says so', async () => {
    const missing = await execution.executeProcess(join(folder, 'missing'), []);
    expect(missing).toMatchObject({ code: -1, stdout: '', stderr: expect.stringContaining('ENOENT') });
    // A death by signal has no exit code of its own: the answer is -1, and the reason follows what
    // the program had written itself.
    expect(await run('console.error("last words"); process.kill(process.pid, "SIGKILL")')).toEqual({
      code: -1,
      stdout: '',
      stderr: 'last words\nProcess terminated by SIGKILL',
    });
  });

  test('too much output stops a program, at the end of a character', async () => {
    // Each 'я' takes two bytes, and the single '.' before them moves every character to an odd
    // offset. The limit is an even number of bytes, so it falls inside a character; that half is
    // dropped, which leaves one byte less than the limit. `more` writes again after each write, so
    // the program never ends by itself.
    const script = `const text = 'я'.repeat(1 << 20); const more = () => process.stdout.write(text, more); process.stdout.write('.', more)`;
    const { code, stdout, stderr } = await run(script);
    expect([code, stderr]).toEqual([-1, `stdout maxBuffer exceeded (${PROCESS_EXEC_MAX_BUFFER_BYTES} bytes)`]);
    expect(Buffer.byteLength(stdout)).toBe(PROCESS_EXEC_MAX_BUFFER_BYTES - 1);
    expect(stdout.endsWith('я')).toBe(true);
  });

  test('a program that ignores the soft end is killed, with its descendants', async () => {
    // The name differs between the two rounds, so the second can't read the group id that the
    // first one left in the shared folder.
    const file = join(folder, `group-${address ? 'thread' : 'host'}`);
    const stubborn = 'process.on("SIGTERM", () => {}); setInterval(() => {}, 1000);';
    // Both the program and its child ignore SIGTERM, so only a forced end of the whole group can
    // empty it. The program leads that group, as it is started detached, and its own id in the
    // file is therefore the id to look for.
    const script = `
      require('node:child_process').spawn(process.execPath, ['-e', ${JSON.stringify(stubborn)}], { stdio: 'ignore' });
      require('node:fs').writeFileSync(${JSON.stringify(file)}, String(process.pid)); ${stubborn}`;
    const result = await run(script, { timeoutMs: 3000 });
    expect(result).toMatchObject({ code: -1, stderr: expect.stringContaining('timed out after 3000 ms') });
    const group = Number(await readFile(file, 'utf8'));
    expect(posixProcessGroupExists(group)).toBe(false);
    expect(survivingProcesses()).toEqual([]);
  });

  test('an abort stops a program, and prevents one that has not begun', async () => {
    const controller = new AbortController();
    const running = run('setInterval(() => {}, 1000)', { signal: controller.signal });
    await wait(50);
    controller.abort();
    const aborted = { code: -1, stdout: '', stderr: 'Process aborted' };
    expect(await running).toEqual(aborted);
    // The signal is already aborted here, so `executeProcess` answers before it starts anything.
    expect(await run('', { signal: controller.signal })).toEqual(aborted);
  });

  test('a stopped program takes with it what it started in a process group of its own', async () => {
    const file = join(folder, `stray-${address ? 'thread' : 'host'}`);
    const controller = new AbortController();
    // `setsid` puts the inner shell into a new group, which a signal to the program's group
    // doesn't reach. The single quotes leave `$$` to that inner shell, so the file holds the id of
    // the new group.
    const script = `setsid sh -c 'echo $$ > ${file}; sleep 1000' & wait`;
    const running = execution.executeProcess('/bin/sh', ['-c', script], {
      signal: controller.signal,
      stdio: 'ignore',
    });
    // A file that is missing or still empty gives 0, and the poll goes on until a real id is
    // there.
    const stray = async () => Number(await readFile(file, 'utf8').catch(() => ''));
    await expect.poll(stray, { timeout: 30_000 }).toBeGreaterThan(0);
    controller.abort();
    await running;
    const group = await stray();
    await expect.poll(() => posixProcessGroupExists(group)).toBe(false);
  });

  test('a program that leaves another one with its output running has ended', async () => {
    // `sleep` inherits stdout and holds it open for 300 seconds, longer than the time limit. Code
    // 3 instead of -1 shows that the exit of the shell is enough. The printed id lets the test end
    // the sleeper itself.
    const result = await execution.executeProcess('/bin/sh', ['-c', 'sleep 300 & echo $!; exit 3'], {
      timeoutMs: 50_000,
    });
    expect(result).toMatchObject({ code: 3, stderr: '' });
    process.kill(Number(result.stdout), 'SIGKILL');
  });

  test('a physical close waits for descendants that outlive the program', async () => {
    const marker = join(folder, `marker-${address ? 'thread' : 'host'}`);
    await writeFile(marker, '');
    const late = `setTimeout(() => require('node:fs').writeFileSync(${JSON.stringify(marker)}, 'done'), 300)`;
    // The descendant holds no pipe and is unreferenced, so the program exits well before the 300
    // ms are over. Only `requirePhysicalClose` can delay the answer until 'done' is in the file.
    const script = `require('node:child_process').spawn(process.execPath, ['-e', ${JSON.stringify(late)}], { stdio: 'ignore' }).unref()`;
    expect(await run(script, { requirePhysicalClose: true })).toEqual({ code: 0, stdout: '', stderr: '' });
    expect(await readFile(marker, 'utf8')).toBe('done');
  });
});

describe('the end of the execution thread', () => {
  failOnHostLeaks();

  test('takes its children with it, and later programs are started by the host', async () => {
    const execution = createProcessExecution(new URL('thread/process-exec.worker.ts', import.meta.url));
    const child = execution.spawnSupervisedProcess(node, ['-e', 'setInterval(() => {}, 1000)'], { detached: true });
    await child.started;
    const { pid } = child;
    // A missing id becomes 0, for which the answer is false, so this check would fail instead of
    // letting the later one pass without a process.
    expect(posixProcessGroupExists(pid ?? 0)).toBe(true);
    expect(await execution.disposeProcessExecThread()).toEqual([]);
    expect(posixProcessGroupExists(pid ?? 0)).toBe(false);
    expect(await execution.executeProcess(node, ['-p', '1'])).toMatchObject({ code: 0, stdout: '1\n' });
  });
});
