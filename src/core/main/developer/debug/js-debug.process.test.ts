/*
 * Drives the real js-debug adapter through the host's API, with real Node programs and a browser.
 * A test usually writes a small program, sets breakpoints by line, starts a session and reads its
 * stops, output and events from the `debug` helper. It covers launching, attaching, child
 * processes, live profiles, recordings and an adapter that dies. Many tests end by checking that
 * no process is left, so a test that adds a program must also see it ended.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync, existsSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { transformSync } from 'esbuild';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { validateRecordedDebugStep } from '#contracts/shared/debug/recording.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { writeFiles } from '#test/driver/fixture.ts';
import { startLocalService } from '#test/driver/local-service.ts';
import { program } from '#test/program.ts';
import { processesWith } from '#test/driver/processes.ts';
import { reserveFreeDapPort } from './protocol/loopback.ts';
import { startDebugHost, type DebugHost } from './testing/debug-host.ts';
import { PATIENCE } from './testing/patience.ts';

const SUM = `function add(first, second) {
  const sum = first + second;
  return sum;
}
const total = add(2, 3);
process.stdout.write('total ' + total + '\\n');
`;
const TYPED_SUM = `interface Unused {}\n\n${SUM.replace('first, second', 'first: number, second: number')}`;
const BUSY = `let turns = 0;
setInterval(function work() {
  for (let step = 0; step < 1e6; step++) turns++;
}, 1);
console.log('busy');
`;

async function startBusy(debug: DebugHost): Promise<string> {
  const id = await debug.start({ program: debug.at('busy.js') });
  // Waiting for the output makes sure that the program's own code has run before a test acts on
  // it.
  await vi.waitFor(() => expect(debug.output()).toContain('busy\n'), PATIENCE);
  return id;
}

describe.skipIf(process.platform !== 'linux')('the js-debug that ships', { timeout: 120_000 }, () => {
  test('with nothing set up a script stops at a breakpoint, is stepped and asked, and runs to its end', async () => {
    const debug = await startDebugHost({ 'a.js': SUM });
    const { api, at } = debug;
    await api.debugSetBreakpoints(at('a.js'), [{ line: 2 }]);
    const id = await debug.start({ program: at('a.js') });

    expect(await debug.stop()).toMatchObject({
      filePath: at('a.js'),
      line: 2,
      stoppedReason: 'breakpoint',
      values: { first: '2' },
    });
    expect(debug.verdicts('a.js')).toMatchObject([{ line: 2, verified: true }]);
    await api.debugStepOver(id);
    const stop = await debug.stop();
    expect(stop).toMatchObject({ line: 3, values: { sum: '5' } });
    // The outermost frame belongs to Node's own loader and not to a file that could be opened.
    expect(stop.frames.at(-1)).not.toHaveProperty('filePath');
    expect(await api.debugEvaluate(id, 'sum * 2', stop.id, 'watch')).toMatchObject({ result: '10', truncated: false });
    await expect(api.debugEvaluate(id, 'nope', stop.id, 'repl')).rejects.toThrow('ReferenceError');
    // The program must not see a temporary folder that belongs to the adapter in its own
    // environment.
    expect((await api.debugEvaluate(id, 'process.env.TMPDIR', stop.id)).result).not.toContain('js-debug');
    // Columns count from 1, so 5 is the place just after the four letters of `seco`. The name
    // `second` is a parameter, found only through the frame.
    const completions = await api.debugFeatureRequest(id, {
      method: 'completions',
      args: { frameId: stop.id, text: 'seco', column: 5 },
    });
    expect(completions.targets).toContainEqual(expect.objectContaining({ label: 'second' }));

    await api.debugContinue(id);
    expect(await debug.ended(id)).not.toHaveProperty('error');
    expect(debug.output()).toContain('total 5\n');
    // Messages from the debugger and from Node's inspector must not be mixed into the program's
    // output.
    expect(debug.output()).not.toMatch(/listening|js-debug|Debugger attached|Waiting for/);
    expect(debug.events.at(-1)?.kind).toBe('ended');
    await debug.nothingLeft();
  });

  test('a TypeScript file is run itself, not its stale build; a launch of the build stops in the source', async () => {
    const built = transformSync(TYPED_SUM, { loader: 'ts', sourcemap: true, sourcefile: '../src/a.ts' });
    // Only the built file prints `built`, which shows which of the two files was run. It prints
    // the length of the secret, 7 for `hunter2`, so the env file is proved to be loaded without
    // the program itself giving the value away.
    const debug = await startDebugHost({
      'src/a.ts': TYPED_SUM,
      'dist/a.js': `${built.code}console.log('built', process.env.SECRET.length);\n//# sourceMappingURL=a.js.map\n`,
      'dist/a.js.map': built.map,
      '.env': 'SECRET=hunter2\n',
    });
    const { api, at } = debug;
    await api.debugSetBreakpoints(at('src/a.ts'), [{ line: 4 }]);
    for (const [launch, isBuilt] of [
      [{ program: at('src/a.ts') }, false],
      [{ type: 'node', program: at('dist/a.js'), envFile: at('.env') }, true],
    ] as const) {
      const id = await debug.start(launch);
      expect(await debug.stop()).toMatchObject({ filePath: at('src/a.ts'), line: 4 });
      await api.debugContinue(id);
      await debug.ended(id);
      expect(debug.output().includes('built 7')).toBe(isBuilt);
    }
    // The value from the env file may not appear in any event sent to the window.
    expect(JSON.stringify(debug.events)).not.toContain('hunter2');
  });

  test('breakpoints hit in a child process and in its worker, all in one session, and Stop leaves no process', async () => {
    const debug = await startDebugHost({
      'parent.js': `require('node:child_process').fork(require.resolve('./child.js'));`,
      'child.js': `const role = 'child';\nnew (require('node:worker_threads').Worker)(require.resolve('./worker.js'));\nsetInterval(() => {}, 1000);`,
      'worker.js': `const role = 'worker';\nsetInterval(() => {}, 1000);\nconsole.log(role);`,
    });
    const { api, at } = debug;
    await api.debugSetBreakpoints(at('child.js'), [{ line: 2 }]);
    // On our own Node: with Node 20 on a busy machine a worker's first lines run before their breakpoints are set.
    const id = await debug.start({ type: 'node', program: at('parent.js'), runtimeExecutable: process.execPath });
    expect(await debug.stop()).toMatchObject({ filePath: at('child.js'), values: { role: "'child'" } });
    // This breakpoint is set while the child stands before the line that creates the worker, so it
    // is known before the worker's code runs.
    await api.debugSetBreakpoints(at('worker.js'), [{ line: 2 }]);
    await api.debugContinue(id);
    expect(await debug.stop()).toMatchObject({ filePath: at('worker.js'), values: { role: "'worker'" } });
    expect(debug.verdicts('child.js')).toMatchObject([{ verified: true }]);
    await api.debugContinue(id);

    // Without a frame the expression is evaluated in the main thread of the child, not in the
    // worker that stopped last: its script path ends in `child.js` and `isMainThread` is true.
    const asked = await api.debugEvaluate(
      id,
      `process.argv[1] + process.getBuiltinModule('worker_threads').isMainThread`,
    );
    expect(asked.result).toContain('child.jstrue');
    expect(await api.debugSessions()).toHaveLength(1);
    await api.debugStop(id);
    expect(await debug.ended(id)).not.toHaveProperty('error');
    await debug.nothingLeft();
  });

  test('Stop at a breakpoint runs nothing more of the program', async () => {
    const debug = await startDebugHost({
      'a.js': `const ready = 1;\nrequire('node:fs').writeFileSync('after.txt', '');\n`,
    });
    await debug.api.debugSetBreakpoints(debug.at('a.js'), [{ line: 2 }]);
    const id = await debug.start({ program: debug.at('a.js') });
    await debug.stop();
    await debug.api.debugStop(id);
    await debug.nothingLeft();
    expect(existsSync(debug.at('after.txt'))).toBe(false);
  });

  test('a breakpoint hits in the program of an npm script', async () => {
    const debug = await startDebugHost({ 'a.js': SUM, 'package.json': '{ "scripts": { "dev": "node a.js" } }' });
    await debug.api.debugSetBreakpoints(debug.at('a.js'), [{ line: 2 }]);
    // Here npm is the runtime and starts `node a.js` itself, so the breakpoint has to reach a
    // process that the adapter did not launch directly.
    const id = await debug.start({ type: 'node', runtimeExecutable: 'npm', runtimeArgs: ['run', 'dev'] });
    expect(await debug.stop()).toMatchObject({ filePath: debug.at('a.js'), line: 2 });
    await debug.api.debugStop(id);
    await debug.nothingLeft();
  });

  test('a page’s script stops in the browser, in its file below the web root', async () => {
    const debug = await startDebugHost({
      'page.js': `setInterval(() => {\n  const answer = 42;\n  document.title = answer;\n}, 50);`,
    });
    // Every path but the script's gets the page, and the script is read from the folder, so the
    // served text and the file with the breakpoint are the same.
    const { origin } = await startLocalService((path, response) =>
      response.end(
        path === '/page.js' ? readFileSync(debug.at('page.js')) : '<!doctype html><script src="page.js"></script>',
      ),
    );
    await debug.api.debugSetBreakpoints(debug.at('page.js'), [{ line: 3 }]);
    // The URL of the script is mapped to a file through `webRoot`. The last switch puts the
    // folder's path on the browser's command line, by which its processes can be told from those
    // of another browser.
    const id = await debug.start({
      type: 'chrome',
      url: `${origin}/`,
      webRoot: debug.folder,
      runtimeArgs: ['--headless', '--no-sandbox', `--mark=${debug.realFolder}`],
    });
    expect(await debug.stop()).toMatchObject({ filePath: debug.at('page.js'), line: 3, values: { answer: '42' } });
    await debug.api.debugStop(id);
    expect(await debug.ended(id)).not.toHaveProperty('error');
    await debug.nothingLeft();
  });

  test('an exception filter set while the program runs reaches a process that starts later', async () => {
    // The `debugger` statement stops the parent before it forks. That leaves time to set the
    // filter while no child exists yet, so the child's stop proves that later processes get it
    // too.
    const debug = await startDebugHost({
      'parent.js': `debugger;\nrequire('node:child_process').fork(require.resolve('./child.js'));`,
      'child.js': `setTimeout(() => {\n  throw new RangeError('too far');\n});`,
    });
    const { api, at } = debug;
    const id = await debug.start({ program: at('parent.js') });
    await debug.stop();
    await api.debugFeatureRequest(id, { method: 'setExceptionBreakpoints', args: { filters: ['uncaught'] } });
    await api.debugContinue(id);
    expect(await debug.stop()).toMatchObject({ filePath: at('child.js'), line: 2, stoppedReason: 'exception' });
    const info = await api.debugFeatureRequest(id, { method: 'exceptionInfo', args: { threadId: 0 } });
    expect(info.exceptionId).toContain('too far');
  });

  test.each(['port', 'process'])(
    'attached by %s, a program stops at a breakpoint and runs on after Stop',
    async (way) => {
      program('ps');
      const debug = await startDebugHost({ 'busy.js': BUSY });
      const { api, at } = debug;
      const port = await reserveFreeDapPort();
      const run = async (...switches: string[]) => {
        const running = spawn(process.execPath, [...switches, at('busy.js')]);
        // An attached program outlives Stop, so the test has to kill it itself.
        onTestFinished(() => void running.kill('SIGKILL'));
        await once(running.stdout, 'data');
        return running;
      };
      // With `--inspect` the program listens from its start. With `--inspect-port` it only knows
      // which port to use, and the inspector is opened when the attach names its process.
      const running = await run(`--inspect${way === 'port' ? '' : '-port'}=${port}`);
      // The name depends on the Node version, as some name their main thread and `ps` then shows
      // that name.
      expect(await api.debugProcesses()).toContainEqual({
        id: running.pid,
        name: expect.stringMatching(/node|MainThread/),
      });

      await api.debugSetBreakpoints(at('busy.js'), [{ line: 3 }]);
      const id = await debug.start({
        type: 'node',
        request: 'attach',
        port,
        ...(way === 'process' && { processId: String(running.pid) }),
      });
      expect(await debug.stop()).toMatchObject({ filePath: at('busy.js'), line: 3 });
      await api.debugStop(id);
      expect(await debug.ended(id)).not.toHaveProperty('error');
      // Stop only detaches here: the same process must still be running afterwards.
      expect(processesWith(at('busy.js'))).toEqual([running.pid]);

      // The first program still listens there, and must not be taken for the second.
      debug.fetch.mockRestore();
      // Both programs are given the same port, but the first one holds it. The attach must fail
      // and name that process, or the user would debug the wrong program.
      const { pid } = await run(`--inspect-port=${port}`);
      const attach = debug.start({ type: 'node', request: 'attach', port, processId: String(pid) });
      await expect(attach).rejects.toThrow(`process ${running.pid} already waits`);
    },
  );

  test('a busy program gives live profiles and is paused; closing the window leaves no process and no folder', async () => {
    const debug = await startDebugHost({ 'busy.js': BUSY });
    const { api } = debug;
    const id = await startBusy(debug);
    await api.debugProfileStart(id, 'cpu');
    // A session has one live profile at a time, whatever its kind, so `heap` is refused until
    // `cpu` has been stopped.
    await expect(api.debugProfileStart(id, 'heap')).rejects.toThrow('A live profile is already active or unavailable');
    await api.debugEvaluate(id, 'for (let step = 0; step < 1e7; step++);');
    const { path, bytes } = await api.debugProfileStop(id);
    expect(path).toMatch(/\.cpuprofile$/);
    expect(JSON.parse(Buffer.from(bytes).toString())).toHaveProperty('nodes.0.callFrame');
    // The profile is handed over as bytes and also lies on disk, and the two must be equal.
    expect(readFileSync(path).equals(bytes)).toBe(true);
    await api.debugProfileStart(id, 'heap');
    expect((await api.debugProfileStop(id)).path).toMatch(/\.heapprofile$/);

    await api.debugPause(id);
    // The pause may be reported under either reason, so both are accepted.
    expect((await debug.stop()).stoppedReason).toMatch(/pause|step/);
    // Releasing the page stands for closing the window. It must end the program and also remove
    // the folder in which the profiles were kept.
    await debug.features.releasePage(debug.page);
    expect(existsSync(dirname(path))).toBe(false);
    await debug.nothingLeft();
  });

  test.each([
    ['runs to its end', ''],
    ['is stopped', 'setInterval(() => undefined, 1000);'],
  ])('a program that %s gives its live profile first', async (_name, more) => {
    // The program waits for a file named `go`, so the profile is surely running before it goes on.
    // Then it either has nothing left to do and ends, or is kept alive by another timer until it
    // is stopped.
    const program = `const { existsSync } = require('node:fs');
console.log('waits');
const wait = setInterval(() => {
  if (!existsSync('go')) return;
  clearInterval(wait);
  console.log('goes on');
  ${more}
}, 20);
`;
    const debug = await startDebugHost({ 'a.js': program });
    const { api, at, ofKind } = debug;
    const id = await debug.start({ program: at('a.js') });
    await vi.waitFor(() => expect(debug.output()).toContain('waits'), PATIENCE);
    await api.debugProfileStart(id, 'cpu');
    writeFiles(debug.folder, { go: '' });
    await vi.waitFor(() => expect(debug.output()).toContain('goes on'), PATIENCE);
    // Stop is not awaited yet, because the profile is to be fetched while the session is ending.
    // The `ending` event says when to fetch it, and only then does the test wait for Stop.
    const stopped = more === '' ? undefined : api.debugStop(id);
    await vi.waitFor(() => expect(ofKind('ending')).toMatchObject([{ sessionId: id }]), PATIENCE);
    const { bytes } = await api.debugProfileStop(id);
    expect(JSON.parse(Buffer.from(bytes).toString())).toHaveProperty('nodes.0.callFrame');
    await stopped;
    await debug.ended(id);
    await debug.nothingLeft();
  });

  test('an adapter that is killed fails its session once, takes its program along, and the next start works', async () => {
    const debug = await startDebugHost({ 'busy.js': BUSY, 'a.js': SUM });
    const id = await startBusy(debug);
    // Only the adapter is killed. The program must be ended by the host, since the adapter can no
    // longer do it.
    for (const adapter of processesWith(join(debug.host.built, 'js-debug/main.cjs'))) process.kill(adapter, 'SIGKILL');
    expect((await debug.ended(id)).error).toBe(t('debug.adapterEnded'));
    await debug.nothingLeft();
    await debug.ended(await debug.start({ program: debug.at('a.js') }));
    expect(debug.output()).toContain('total 5');
  });

  test('statements are recorded from a stop, and from the start of a launch whatever its breakpoints', async () => {
    const debug = await startDebugHost({ 'a.js': SUM });
    const { api, at } = debug;
    await api.debugSetBreakpoints(at('a.js'), [{ line: 2 }]);
    const id = await debug.start({ program: at('a.js') });
    await debug.stop();
    const fromStop = await api.debugRecordStatements(id, 'first', 'r1');
    expect(fromStop).toMatchObject({ provider: 'js-debug', projectId: debug.folder, revision: 'r1', truncated: false });
    expect(fromStop.steps.every(validateRecordedDebugStep)).toBe(true);
    expect(fromStop.steps[1]).toMatchObject({ index: 1, filePath: at('a.js'), line: 3 });
    expect(fromStop.steps[1]?.variables).toContainEqual({ name: 'sum', value: '5' });

    const launch = debug.launchOf({ program: at('a.js') });
    expect(await api.debugRecordingCapability(launch, debug.folder)).toEqual({
      available: true,
      provider: 'js-debug',
      reason: null,
    });
    const { steps, truncated } = await api.debugRecordLaunch(launch, await debug.admitted(), 'second', 'r2');
    expect([steps.slice(0, 2).map(({ line }) => line), truncated]).toEqual([[5, 6], false]);
    await debug.nothingLeft();
  });

  test('a Node that crashes over its first stop is started once more for a recording', async () => {
    const debug = await startDebugHost({
      'a.js': SUM,
      node: `#!/bin/sh
case "$1" in --inspect-brk*)
  echo start >> "\${0%/*}/starts"
  if [ "$(wc -l < "\${0%/*}/starts")" = 1 ]; then echo '# Fatal error in , line 0' >&2; kill -TRAP $$; fi
esac
exec '${process.execPath}' "$@"
`,
    });
    // Without the execute permission the script could not be started as a runtime.
    chmodSync(debug.at('node'), 0o755);
    const launch = debug.launchOf({ type: 'node', program: debug.at('a.js'), runtimeExecutable: debug.at('node') });
    const { steps } = await debug.api.debugRecordLaunch(launch, await debug.admitted(), 'first', '');
    expect(steps[0]?.line).toBe(5);
    // Two lines mean one crash and exactly one further start.
    expect(readFileSync(debug.at('starts'), 'utf8')).toBe('start\nstart\n');
    await debug.nothingLeft();
  });

  test('a recording that is cancelled ends its program, and a second one is refused meanwhile', async () => {
    const debug = await startDebugHost({ 'busy.js': BUSY });
    const { api } = debug;
    const record = async (id: string) =>
      api.debugRecordLaunch(debug.launchOf({ program: debug.at('busy.js') }), await debug.admitted(), id, '');
    // The handler is attached at once, so that the rejection is kept as a message and does not go
    // unhandled while the test does other things.
    const first = record('first').catch((error: Error) => error.message);
    // The output shows that the first recording has started its program. Without this wait the
    // second request might come before the first is active.
    await vi.waitFor(() => expect(debug.output()).toContain('busy\n'), PATIENCE);
    await expect(record('second')).rejects.toThrow('Recording is closed or already active');
    await api.debugCancelRecording('first');
    expect(await first).toMatch(/abort/);
    // Cancelling must end the program too, as its timer would keep it running for ever.
    await debug.nothingLeft();
  });
});
