/*
 * Drives an AppTestWorkflow against a fake host, fake terminals and a hand-moved clock, and checks
 * what it asks for and what it shows afterwards. A run passes through `devTestPrepare`, which
 * files the request and answers its index as the token; the terminal, the report and the cleanup
 * then go by that same number. A run goes on until its terminal exits, so a test that awaits a
 * batch has to call `end` for its runs at the same time. The `world` object is read at the moment
 * of a call, so a test can change the surroundings between two steps.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import type { TestPrepareRequest } from '#contracts/shared/developer/test/requests.ts';
import type { TestRunResult, TestStatus } from '#contracts/shared/developer/test/results.ts';
import { createTestClock } from '#core/shared/lifecycle/testing/clock.ts';
import { DISCOVERY_DELAY_MS } from '../../../model/developer/test/limits.ts';
import { outcomeOfBatch } from '../../../model/developer/test/test-batch-outcome.ts';
import { runResult, testNode } from '../../../model/developer/test/testing.ts';
import { TerminalLaunchLifecycle } from '../../../workbench/terminal/launch-lifecycle.ts';
import { AppTestWorkflow } from './test-workflow.ts';

/**
 * Both lie under the root `/p`, so the workflow knows them as `a.test.js` and `b.test.js`. Their
 * first letters are what `paths` and `listed` print.
 */
const [A, B] = ['/p/a.test.js', '/p/b.test.js'];
const SOURCE = "it('short', () => f());\nit('long', () => {\n});";

/** A window with two test files, of which the first is open. */
function start() {
  const clock = createTestClock();
  const world = {
    root: '/p',
    uninstalled: '',
    names: ['a', 'b'],
    revision: 0,
    hasToolchain: true,
    prepareGate: Promise.resolve(),
  };
  // A request's index here is its run number in `terminals`, `reports` and `cleaned` too. Refused
  // requests are not filed and so take no number.
  const asked: TestPrepareRequest[] = [];
  const terminals: TerminalLaunchLifecycle[] = [];
  const reports = new Map<string, Partial<TestRunResult>>();
  const cleaned: string[] = [];
  const picker = vi.fn(async () => undefined);
  const warnWithoutCoverage = vi.fn();
  const warnRefused = vi.fn();
  const devTestSource = vi.fn(async () => ({ source: SOURCE, revision: 'disk:0' }));
  // Echoes the request's own runner, generation, revision and scope, so that a report fits its run
  // unless a test overrides a part of it.
  const identityOf = (token: string) => {
    const { runner, runGeneration: generation, revision, scope } = asked[Number(token)]!;
    return { ref: { runId: token, runner, workspaceId: 'p', generation, revision }, scope };
  };
  const workflow = new AppTestWorkflow({
    host: {
      platform: 'linux',
      devTestDiscover: async () => world.names.map((name) => ({ path: `${name}.test.js`, runner: 'vitest' })),
      devTestSource,
      devTestFacts: async () => ({ vitestDeclared: true, jestDeclared: false }),
      devTestCoverageFacts: async () => ({ available: true }),
      async devTestPrepare(request) {
        // Refuses before the request is filed. When a is uninstalled, the first token of a batch
        // therefore goes to b.
        if (request.scope.path === world.uninstalled) return { ok: false, failureCode: 'test_runner_missing' };
        if (!world.hasToolchain) return { ok: false, failureCode: 'test_runtime_missing' };
        // `push` answers the new length, so the first request gets token `0`.
        const testToken = String(asked.push(request) - 1);
        // The request is already filed while this waits, which lets a test see that preparation
        // has begun and act in the middle of it.
        await world.prepareGate;
        return { ok: true, label: 'a', testToken, environmentGeneration: 1, candidates: [], ...identityOf(testToken) };
      },
      async devTestReport(token) {
        if (!reports.has(token)) throw new Error('no report');
        // The later spreads win: identity over the plain result, and what the test supplied over
        // both.
        return { ...runResult('', []), ...identityOf(token), ...reports.get(token) };
      },
      devTestCleanup: async (token) => void cleaned.push(token),
    },
    clock,
    workspaceRoot: () => world.root,
    environment: () => null,
    onEnvironmentChanged: () => ({ dispose: () => undefined }),
    openEnvironmentPicker: picker,
    // A is the one file with an editor. Its revision follows `world.revision`, from `editor:0`
    // upwards, while text from `devTestSource` starts at `disk:0`.
    document: (filePath) =>
      filePath === A ? { filePath, source: SOURCE, revision: `editor:${world.revision}`, dirty: false } : undefined,
    launchTerminal(token) {
      const terminal = new TerminalLaunchLifecycle({ reveal: () => true, stop: async () => undefined });
      terminals[Number(token)] = terminal;
      return terminal.handle;
    },
    gutter: { show: vi.fn(), documentChanged: vi.fn(), clearWorkspace: vi.fn() },
    showResults: vi.fn(),
    warnUnsaved: vi.fn(),
    warnWithoutCoverage,
    warnRefused,
    yieldControl: async () => undefined,
    runBackground: (_label, operation) => void operation(),
  });
  onTestFinished(() => workflow.dispose());
  const launched = (run: number) => vi.waitUntil(() => terminals[run]);
  // Ends a run as its terminal would. The report is stored before the exit, because
  // `devTestReport` throws for a token without one. The exit code is 1 whatever the status, so a
  // pass has to come from the report. Returns once the host was asked to clean up the token.
  async function end(run: number, status: TestStatus, rest: Partial<TestRunResult> = {}): Promise<void> {
    const { roots, counts } = runResult('', [testNode('t', status)]);
    reports.set(String(run), { roots, counts, ...rest });
    (await launched(run)).exited(1);
    await vi.waitUntil(() => cleaned.includes(String(run)));
  }
  // One letter for each accepted request in order, such as `abb` for a, b and b again.
  const paths = () => asked.map(({ scope }) => scope.path[0]).join('');
  return {
    workflow,
    world,
    clock,
    asked,
    terminals,
    cleaned,
    picker,
    warnWithoutCoverage,
    warnRefused,
    devTestSource,
    launched,
    end,
    paths,
  };
}

test('the line of a mark runs its own test, even after one without braces', async () => {
  const { workflow, asked } = start();
  await workflow.runCursor(A, 2);
  expect(asked[0]!.scope.selector).toBe('long');
});

test('a test that only a run has named is run alone', async () => {
  const { workflow, asked } = start();
  await workflow.runFile(A, null, { selector: 'row 1' });
  await workflow.runCursor(A, 2, null, { selector: 'row 2' });
  expect(asked.map(({ scope }) => scope.selector)).toEqual(['row 1', 'row 2']);
});

test('a waiting assistant gets its result, and is told of a newer run and of its own abort', async () => {
  const { workflow, end, launched } = start();
  const abort = new AbortController();
  const first = workflow.runFileAndWait(A, null, abort.signal);
  await end(0, 'passed');
  expect((await first).counts.passed).toBe(1);

  // The rejection is turned into text at once; left alone until the later `await`, it would count
  // as unhandled.
  const second = workflow.runFileAndWait(A, null, abort.signal).catch(String);
  // The second run must have its terminal before the third begins, so that a run under way is what
  // gets superseded.
  await launched(1);
  const third = workflow.runFileAndWait(B, null, abort.signal).catch(String);
  expect(await second).toContain('ide_test_run_superseded');
  await launched(2);
  abort.abort(new Error('enough'));
  expect(await third).toContain('enough');
  expect(workflow.snapshot()).toMatchObject({ status: 'cancelled', result: { outcome: 'cancelled' } });
});

test('a report about another scope is not believed', async () => {
  const { workflow, end } = start();
  await workflow.runFile(A);
  // The run was for a, but the report names b. Its one passed test must not be counted, while the
  // exit code of the terminal is still kept.
  await end(0, 'passed', { scope: { kind: 'file', path: 'b.test.js', selector: null } });
  await workflow.waitSettled();
  expect(workflow.snapshot().result).toMatchObject({ outcome: 'parse-limited', exitCode: 1, counts: { passed: 0 } });
});

test('a stop while the host prepares starts nothing and releases the token', async () => {
  const { workflow, world, asked, terminals, cleaned } = start();
  const gate = Promise.withResolvers<void>();
  world.prepareGate = gate.promise;
  const running = workflow.runFile(A);
  // Waits until the host has the request and stands at the gate; an earlier stop would not meet a
  // preparation under way.
  await vi.waitUntil(() => asked[0]);
  await workflow.stop();
  // The host answers after the stop. Its token `0` must still be cleaned up, although no terminal
  // was opened for it.
  gate.resolve();
  await running;
  expect([workflow.snapshot().status, terminals, cleaned]).toEqual(['cancelled', [], ['0']]);
});

test('after an edit during the run, its result reaches history and tree, but is not current', async () => {
  const { workflow, world, end } = start();
  const summary = { files: 0, instrumentedLines: 4, coveredLines: 1 };
  const report = {
    contractVersion: 1,
    format: 'lcov',
    runId: 'r',
    revision: 'r',
    files: [],
    summary,
    truncated: false,
  } as const;
  const currency: boolean[] = [];
  workflow.connectCoverage((_root, _coverage, runCurrent) => currency.push(runCurrent()));
  await workflow.runFile(A);
  // The run was asked for at `editor:0`, and the document now stands at `editor:1`.
  world.revision += 1;
  workflow.documentChanged(A);
  await end(0, 'passed', { coverage: { report, currentFiles: [] } });
  await workflow.waitSettled();
  // The coverage is still handed over, but the check that comes with it answers false.
  expect([workflow.snapshot().result, workflow.history().length, currency]).toEqual([null, 1, [false]]);
  expect(workflow.model.file('a.test.js')).toMatchObject({ coveragePercent: 25, running: false });
});

test('only a run that was asked for coverage is told to lack it', async () => {
  const { workflow, end, warnWithoutCoverage } = start();
  // `entries` pairs the run number with the flag: after run 0, without coverage, no warning is
  // expected, and after run 1 there is one.
  for (const [run, coverage] of [false, true].entries()) {
    await workflow.runFile(A, null, { coverage });
    await end(run, 'passed');
    await workflow.waitSettled();
    expect(warnWithoutCoverage).toHaveBeenCalledTimes(run);
  }
});

test('only the files that are listed are read', async () => {
  const { workflow, world, devTestSource } = start();
  // Of 600 files found, 512 are listed and read.
  world.names = Array.from({ length: 600 }, (_, index) => `t${index}`);
  await workflow.refreshDiscovery();
  expect(devTestSource).toHaveBeenCalledTimes(512);
});

test('the listed tests are those on disk, of which only the changed ones are read again', async () => {
  const { workflow, world, clock, devTestSource, end } = start();
  const changes = (paths: string[], bulk = false) => ({ path: '/p', paths, bulk });
  // Before the first discovery a changed file is not worth a read, even after the delay has
  // passed.
  workflow.filesChanged(changes([B]));
  await clock.advance(DISCOVERY_DELAY_MS);
  expect(devTestSource).not.toHaveBeenCalled();
  await workflow.refreshDiscovery();
  await Promise.all([workflow.runFile(B), end(0, 'passed')]);
  await workflow.waitSettled();
  const listed = () => workflow.model.paths().map(({ path, candidates }) => `${path[0]}${candidates.length}`);
  expect(listed()).toEqual(['a2', 'b2']);

  // From here a file read from disk holds one test instead of two, so a count of 1 shows that it
  // was read again.
  devTestSource.mockResolvedValue({ source: "it('only', () => f());", revision: 'disk:1' });
  // Each row gives the files on disk, the change reported, the reads it may cost and the list
  // afterwards. The bulk row names no paths: c is gone, and b and d are read. The last row drops d
  // without a read.
  for (const [names, change, reads, expected] of [
    ['ab', changes(['/p/x.js', '/p/.git/HEAD']), 0, ['a2', 'b2']],
    ['ab', changes([B]), 1, ['a2', 'b1']],
    ['abc', changes(['/p/c.test.js']), 1, ['a2', 'b1', 'c1']],
    ['abd', changes([], true), 2, ['a2', 'b1', 'd1']],
    ['ab', changes(['/p/d.test.js']), 0, ['a2', 'b1']],
  ] as const) {
    world.names = names.split('');
    devTestSource.mockClear();
    workflow.filesChanged(change);
    await clock.advance(DISCOVERY_DELAY_MS);
    await vi.waitFor(() => expect(listed()).toEqual(expected));
    expect(devTestSource).toHaveBeenCalledTimes(reads);
  }
  // Reading b again keeps the result of its run and marks it as edited.
  expect(workflow.model.file('b.test.js')).toMatchObject({ edited: true, result: { outcome: 'completed' } });
});

test('batches run file after file, rerun only what failed, and end with a stop or another project', async () => {
  const { workflow, world, end, launched, paths } = start();
  // The second `end` is chained to the first, as b gets its terminal after a has settled.
  await Promise.all([workflow.runAll(), end(0, 'passed').then(() => end(1, 'failed'))]);
  await Promise.all([workflow.rerunFailed(), end(2, 'passed')]);
  await Promise.all([workflow.runAll(), launched(3).then(() => workflow.stop())]);
  const batch = workflow.runAll();
  await launched(4);
  world.root = '/other';
  await Promise.all([workflow.projectChanged(), batch]);
  // The first batch gives `ab` and the rerun `b`. The stopped batch and the one cut off by the
  // project change each get as far as `a`.
  expect(paths()).toBe('abbaa');
  expect(workflow.snapshot()).toMatchObject({ status: 'idle', result: null });
  expect(workflow.model.file('a.test.js')?.result).toBeNull();
});

test('a run of all is as good as all of its files; a run of one file is not part of it', async () => {
  const { workflow, world, end } = start();
  const outcome = () => {
    const batch = workflow.batch();
    return batch && { ...outcomeOfBatch(batch), files: batch.size };
  };
  await Promise.all([workflow.runAll(), end(0, 'failed').then(() => end(1, 'passed'))]);
  const counts = { passed: 1, failed: 1, skipped: 0, errored: 0 };
  expect(outcome()).toEqual({ outcome: 'completed', counts, files: 2 });
  // The snapshot speaks of b, the last file, while the batch adds up both.
  expect(workflow.snapshot().result?.counts).toMatchObject({ passed: 1, failed: 0 });

  await Promise.all([workflow.rerunFailed(), end(2, 'passed')]);
  expect(outcome()).toMatchObject({ files: 1, counts: { passed: 1, failed: 0 } });
  await Promise.all([workflow.runFile(A), end(3, 'passed')]);
  expect(outcome()).toBeUndefined();

  world.uninstalled = 'a.test.js';
  await Promise.all([workflow.runAll(), end(4, 'passed')]);
  // The refused file takes no run number, so b is run 4. It still counts as one of the two files,
  // without an outcome, and that limits the whole.
  expect(outcome()).toMatchObject({ outcome: 'parse-limited', files: 2, counts: { passed: 1 } });
});

test('a run of all tells of the files that it could not run', async () => {
  const { workflow, world, end, warnRefused } = start();
  world.uninstalled = 'a.test.js';
  await Promise.all([workflow.runAll(), end(0, 'passed')]);
  expect(warnRefused.mock.calls).toEqual([[[{ path: 'a.test.js', failureCode: 'test_runner_missing' }]]]);
  // With the runner back nothing is refused, and an empty list must not raise a second warning.
  world.uninstalled = '';
  await Promise.all([workflow.runAll(), end(1, 'passed').then(() => end(2, 'passed'))]);
  expect(warnRefused).toHaveBeenCalledOnce();
});

test('a burst of saves in the project gives one continuous run', async () => {
  const { workflow, clock, launched, paths } = start();
  workflow.enableContinuous(A);
  // The save outside the project starts nothing even after 400 ms. The next two are each followed
  // by another save after 200 ms, which puts the run off; the last pause of 300 ms lets it start.
  for (const [file, pause] of [
    ['/elsewhere/x.js', 400],
    ['/p/x.js', 200],
    [A, 200],
    ['/p/x.js', 300],
  ] as const) {
    workflow.documentSaved(file);
    await clock.advance(pause);
  }
  await launched(0);
  workflow.documentSaved(A);
  // Switching off drops the save that is still waiting, so the clock finds nothing to start.
  workflow.disableContinuous();
  await clock.advance(400);
  expect(paths()).toBe('a');
});

test('the picker is offered once, and again only after a run has started', async () => {
  const { workflow, world, picker } = start();
  const offers: number[] = [];
  for (const hasToolchain of [false, false, true, false]) {
    world.hasToolchain = hasToolchain;
    await workflow.runFile(A);
    offers.push(picker.mock.calls.length);
  }
  // The second refusal offers nothing new. The third run starts, which allows the fourth to offer
  // again.
  expect(offers).toEqual([1, 1, 1, 2]);
});
