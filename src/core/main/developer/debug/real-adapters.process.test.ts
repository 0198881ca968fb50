/*
 * Runs real debug adapters on small Python, Go and C programs and checks what the debug host
 * reports. Each test writes sources into a host's folder, sets breakpoints, starts or attaches,
 * then reads the stop. The launch tests share `debugSum`, which follows one run to its end, and
 * some go on to `expectStopEndsProgram`, which needs the breakpoints cleared first. The attach
 * tests own their process, so they can check that it outlives the session.
 */
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync, readFileSync } from 'node:fs';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import type { ConfiguredDebugAdapter } from '#contracts/shared/settings/snapshot.ts';
import { DEFAULT_DEBUG_ADAPTERS } from '#core/shared/developer/default-debug-adapters.ts';
import { program } from '#test/program.ts';
import { reserveFreeDapPort } from './protocol/loopback.ts';
import { startDebugHost, type DebugHost } from './testing/debug-host.ts';
import { PATIENCE } from './testing/patience.ts';

const PYTHON = `import os, sys, time
def add(first, second):
    total = first + second
    return total
print("total", add(2, 3), flush=True)
while len(sys.argv) > 1: time.sleep(0.1)
os._exit(3)
`;
const GO = `package main

import "fmt"

func main() {
	first := 2
	total := first + three
	fmt.Println("total", total)
}
`;
const C = `#include <stdio.h>
#include <unistd.h>
int main(int count, char **words) {
  int first = 2;
  int total = first + 3;
  printf("total %d\\n", total);
  fflush(stdout);
  while (count > 1)
    sleep(1);
  return 3;
}
`;

function debugpy(): ConfiguredDebugAdapter {
  program('debugpy');
  return { ...DEFAULT_DEBUG_ADAPTERS.find(({ id }) => id === 'debugpy')!, command: program('systemPython') };
}

function lldbDap(): ConfiguredDebugAdapter {
  return {
    id: 'lldb-dap',
    label: 'lldb-dap',
    command: program('lldbDap'),
    args: [],
    transport: 'stdio',
    extensions: [],
    enabled: true,
  };
}

async function startWithC(adapters: ConfiguredDebugAdapter[] = []): Promise<DebugHost> {
  program('libcHeaders');
  const debug = await startDebugHost({ 'main.c': C }, adapters);
  // The sources must already be in the folder. `-g` adds the line table and variables, and the
  // absolute source path is what the debug information records, so a reported stop can be compared
  // with the host's path.
  execFileSync(program('gcc'), ['-g', '-o', 'app', `${debug.realFolder}/main.c`], { cwd: debug.realFolder });
  return debug;
}

/** Stops on the line that works out `total`, steps over it, and lets the program end. */
async function debugSum(debug: DebugHost, file: string, line: number, launch: Parameters<DebugHost['start']>[0]) {
  const { api, at } = debug;
  // Set before the start, since a program this short could be over before a later breakpoint
  // reached it.
  await api.debugSetBreakpoints(at(file), [{ line }]);
  const id = await debug.start(launch);
  expect(await debug.stop()).toMatchObject({ filePath: at(file), line, values: { first: '2' } });
  expect(debug.verdicts(file)).toMatchObject([{ line, verified: true }]);
  await api.debugStepOver(id);
  const stop = await debug.stop();
  expect(stop).toMatchObject({ line: line + 1, values: { total: '5' } });
  // A watch names no context, and must not be taken for a command of the adapter's.
  expect((await api.debugEvaluate(id, 'total + first', stop.id)).result).toBe('7');
  // In the `repl` context an adapter may put its own text before the value, so only the end of the
  // answer is compared.
  expect((await api.debugEvaluate(id, 'total + first', stop.id, 'repl')).result).toMatch(/7$/);
  await api.debugContinue(id);
  const ended = await debug.ended(id);
  expect(ended).not.toHaveProperty('error');
  expect(debug.output()).toMatch(/total 5\r?\n/);
  await debug.nothingLeft();
  return ended;
}

async function expectStopEndsProgram(debug: DebugHost, launch: Parameters<DebugHost['start']>[0]): Promise<void> {
  // Emptied in place, so that output and pauses of an earlier run do not satisfy the waits below.
  debug.events.length = 0;
  const id = await debug.start({ ...launch, args: ['for-ever'] });
  await vi.waitFor(() => expect(debug.output()).toContain('total 5'), PATIENCE);
  // Pausing and continuing first shows that the session still controls the program, and Stop then
  // meets a running program rather than a halted one.
  await debug.api.debugPause(id);
  const reasons = () => debug.ofKind('state').map(({ state }) => state.stoppedReason);
  await vi.waitFor(() => expect(reasons()).toContain('pause'), PATIENCE);
  await debug.api.debugContinue(id);
  await debug.api.debugStop(id);
  expect(await debug.ended(id)).not.toHaveProperty('error');
  await debug.nothingLeft();
}

describe.skipIf(process.platform !== 'linux')('real adapters', { timeout: 180_000 }, () => {
  test('debugpy debugs a Python file, and Stop ends it', async () => {
    const debug = await startDebugHost({ 'a.py': PYTHON }, [debugpy()]);
    const launch = { program: debug.at('a.py'), python: program('systemPython') };
    expect((await debugSum(debug, 'a.py', 3, launch)).exitCode).toBe(3);
    await debug.api.debugSetBreakpoints(debug.at('a.py'), []);
    await expectStopEndsProgram(debug, launch);
  });

  test('a Python file runs in the selected venv, whose debugpy is found too', async () => {
    program('debugpy');
    const debug = await startDebugHost({
      'a.py': 'import sys\nopen(__file__ + ".prefix", "w").write(sys.prefix)\ndone = 1\n',
    });
    const { api, realFolder } = debug;
    const venv = `${realFolder}/.venv`;
    // `--system-site-packages` lets the venv import packages installed for the system's Python, so
    // nothing has to be installed into it.
    execFileSync(program('systemPython'), ['-m', 'venv', '--without-pip', '--system-site-packages', venv]);
    const { languages } = await api.devEnvRefresh(realFolder);
    const { id } = languages.flatMap(({ candidates }) => candidates).find(({ source }) => source === 'project-venv')!;
    await api.devEnvSelect(realFolder, { language: 'python', candidateId: id });
    await api.debugSetBreakpoints(debug.at('a.py'), [{ line: 3 }]);
    await debug.start({ program: debug.at('a.py') });
    await debug.stop();
    expect(readFileSync(`${realFolder}/a.py.prefix`, 'utf8')).toBe(venv);
  });

  test('a Python program that listens is attached to, and runs on after Stop', async () => {
    const port = await reserveFreeDapPort();
    const waiting = `import debugpy, time\ndebugpy.listen(${port})\nprint("ready", flush=True)\nwhile True:\n    time.sleep(0.05)\n`;
    const debug = await startDebugHost({ 'a.py': waiting }, [debugpy()]);
    const running = spawn(program('systemPython'), [`${debug.realFolder}/a.py`]);
    onTestFinished(() => void running.kill('SIGKILL'));
    // `ready` is printed after `debugpy.listen`, so the port accepts connections once the first
    // output arrives.
    await once(running.stdout, 'data');
    await debug.api.debugSetBreakpoints(debug.at('a.py'), [{ line: 5 }]);
    const id = await debug.start({ type: 'python', request: 'attach', connect: { host: '127.0.0.1', port } });
    expect(await debug.stop()).toMatchObject({ filePath: debug.at('a.py'), line: 5 });
    await debug.api.debugStop(id);
    // Node sets one of these when a child exits or is killed by a signal; both being null means
    // that it still runs.
    expect([running.exitCode, running.signalCode]).toEqual([null, null]);
  });

  test('delve builds and debugs a package of a module below the root, and leaves no build behind', async () => {
    program('dlv');
    program('go');
    const debug = await startDebugHost({
      'tool/go.mod': 'module tool\n\ngo 1.19\n',
      'tool/cmd/main.go': GO,
      'tool/cmd/three.go': 'package main\n\nconst three = 3\n',
    });
    await debugSum(debug, 'tool/cmd/main.go', 7, { type: 'go', program: debug.at('tool/cmd') });
    // The listing has to match what the test wrote, so a binary left beside `go.mod` would fail
    // it.
    expect(readdirSync(debug.at('tool'))).toEqual(['cmd', 'go.mod']);
    // As the active file, it is debugged with the rest of its package.
    await debug.start({ program: debug.at('tool/cmd/main.go') });
    expect(await debug.stop()).toMatchObject({ line: 7 });
  });

  test.skipIf(process.arch !== 'x64')('the codelldb that ships debugs a C program, and Stop ends it', async () => {
    const debug = await startWithC();
    const launch = { type: 'lldb', program: debug.at('app') };
    expect((await debugSum(debug, 'main.c', 5, launch)).exitCode).toBe(3);
    await debug.api.debugSetBreakpoints(debug.at('main.c'), []);
    await expectStopEndsProgram(debug, launch);
  });

  test.skipIf(process.arch !== 'x64')('a C program that runs is attached to, and runs on after Stop', async () => {
    const debug = await startWithC();
    const running = spawn(debug.at('app'), ['for-ever']);
    onTestFinished(() => void running.kill('SIGKILL'));
    await once(running.stdout, 'data');
    await debug.api.debugSetBreakpoints(debug.at('main.c'), [{ line: 9 }]);
    const id = await debug.start({ type: 'lldb', request: 'attach', processId: running.pid });
    expect(await debug.stop()).toMatchObject({ filePath: debug.at('main.c'), line: 9 });
    await debug.api.debugStop(id);
    expect([running.exitCode, running.signalCode]).toEqual([null, null]);
  });

  test.skipIf(process.arch !== 'x64')('a C file is debugged as the program that CMake has built from it', async () => {
    // The empty `codemodel-v2` file is a query of CMake's file API: its presence makes the
    // configure step write a description of the targets under `build`.
    const debug = await startDebugHost({
      'main.c': C,
      'CMakeLists.txt': 'cmake_minimum_required(VERSION 3.20)\nproject(sum C)\nadd_executable(sum main.c)\n',
      'build/.cmake/api/v1/query/codemodel-v2': '',
    });
    const launch = { program: debug.at('main.c') };
    // Nothing is configured or built yet, so the same launch that succeeds below has to be refused
    // here.
    await expect(debug.start(launch)).rejects.toThrow('Build the CMake executable first');
    (['gcc', 'libcHeaders', 'make'] as const).forEach(program);
    execFileSync(program('cmake'), ['-B', 'build', '-DCMAKE_BUILD_TYPE=Debug'], { cwd: debug.realFolder });
    execFileSync(program('cmake'), ['--build', 'build'], { cwd: debug.realFolder });
    await debugSum(debug, 'main.c', 5, launch);
  });

  test('lldb-dap works as a record of the person’s own', async () => {
    const debug = await startWithC([lldbDap()]);
    // The type equals the `id` of the record from `lldbDap`, whose empty `extensions` tie it to no
    // kind of file.
    const launch = { type: 'lldb-dap', program: debug.at('app') };
    expect((await debugSum(debug, 'main.c', 5, launch)).exitCode).toBe(3);
    await debug.api.debugSetBreakpoints(debug.at('main.c'), []);
    await expectStopEndsProgram(debug, launch);
  });
});
