/*
 * Starts a whole host on a project of given files and lets a spec walk a test run through it. A
 * run has three steps in fixed order: `prepare` yields a token, `launch` spends it on a terminal,
 * and `finish` reports the exit and cleans up. `run` chains them, while `debug` replaces the
 * terminal with a debug session and ends in the same `finish`. Terminal output and exit codes are
 * kept per terminal id by listeners that exist before the first terminal does.
 */
import { existsSync, readdirSync } from 'node:fs';
import { delimiter, dirname, join } from 'node:path';
import { expect, onTestFinished, vi } from 'vitest';
import { TEST_TOKEN_FIELD } from '#contracts/shared/debug/records.ts';
import type { EnvironmentLanguage } from '#contracts/shared/developer/environment.ts';
import type { TestCompletion, TestPrepareRequest } from '#contracts/shared/developer/test/requests.ts';
import { testRunResultValidation } from '#contracts/shared/developer/test/result-validation.ts';
import type { TestResultNode } from '#contracts/shared/developer/test/results.ts';
import type { TestRunnerId } from '#contracts/shared/developer/test/runs.ts';
import { finishSteps } from '#core/shared/lifecycle/steps.ts';
import { bundled } from '#test/bundled.ts';
import { writeFiles } from '#test/driver/fixture.ts';
import { temporaryFolder } from '../../../filesystem/testing/temporary-folder.ts';
import { startDebugHost } from '../../debug/testing/debug-host.ts';
import { PATIENCE } from '../../debug/testing/patience.ts';

/**
 * Keys become file names under `host/workers`; values are module paths relative to this file.
 */
const WORKERS = {
  'test-report-parser': '../parsers/test-report-parser.worker.ts',
  'coverage-parser': '../coverage/coverage-parser.worker.ts',
};

/** The tests of a result, by their full names. */
function testsOf(nodes: readonly TestResultNode[], above = ''): Record<string, TestResultNode> {
  // Only tests get an entry: a test `adds` inside `math` is found as `math > adds`. If two tests
  // share a full name, the later one wins.
  return Object.fromEntries(
    nodes.flatMap((node) =>
      node.kind === 'test'
        ? [[above + node.name, node]]
        : Object.entries(testsOf(node.children, `${above}${node.name} > `)),
    ),
  );
}

/** The whole host with a window on a project of these files, driven as the window drives it. */
export async function startTestingHost(files: Readonly<Record<string, string>>) {
  // The runners need a newer Node than the machine may have: here the person's Node is ours, also under "npm test".
  vi.stubEnv('npm_lifecycle_event', undefined);
  // Must come before the host starts, so that whatever reads PATH during the start already finds
  // this Node first.
  vi.stubEnv('PATH', [dirname(process.execPath), process.env['PATH']].join(delimiter));
  const started = await startDebugHost(files);
  const { api, folder, host } = started;
  // On POSIX systems `os.tmpdir()` reads TMPDIR at each call, so the stub below takes effect
  // although the host already runs.
  const reports = temporaryFolder();
  vi.stubEnv('TMPDIR', reports);
  onTestFinished(() => void vi.unstubAllEnvs());
  for (const [name, source] of Object.entries(WORKERS))
    writeFiles(host.built, {
      [`host/workers/${name}.js`]: `import '${bundled(new URL(source, import.meta.url)).href}';`,
    });
  // Chunks are joined per terminal, so a text that arrives split in two can still be matched.
  const printed = new Map<string, string>();
  const exits = new Map<string, number>();
  api.onPtyData(({ id, data }) => {
    printed.set(id, (printed.get(id) ?? '') + data);
    api.ptyAck(id, data.length);
  });
  api.onPtyExit(({ id, exitCode }) => exits.set(id, exitCode));

  // Without a selector the scope is the whole file, otherwise one node. `rest` is spread last and
  // can replace any default, even the scope.
  const request = (
    runner: TestRunnerId,
    path: string,
    selector: string | null = null,
    rest: Partial<TestPrepareRequest> = {},
  ): TestPrepareRequest => ({
    workspaceRoot: folder,
    runGeneration: 1,
    revision: 'editor:1',
    runner,
    scope: selector === null ? { kind: 'file', path, selector } : { kind: 'node', path, selector },
    candidates: [],
    ...rest,
  });
  // A refusal becomes an error whose message is the failure code, so a spec can expect that code.
  async function prepare(...asked: Parameters<typeof request>): Promise<string> {
    const prepared = await api.devTestPrepare(request(...asked));
    if (!prepared.ok) throw new Error(prepared.failureCode);
    return prepared.testToken;
  }
  async function launch(runToken: string) {
    const { id } = await api.ptyCreate({ cols: 80, rows: 24, launch: { runToken } });
    api.ptyAttach(id);
    return {
      id,
      prints: (text: string) => vi.waitFor(() => expect(printed.get(id)).toContain(text), PATIENCE),
      // Waits for the key and not for the value, because exit code 0 is falsy and would never end
      // the wait.
      exit: () => vi.waitUntil(() => exits.has(id), PATIENCE).then(() => exits.get(id)!),
    };
  }
  // Cleans up before it checks the result, so a result that fails validation leaves no prepared
  // run behind.
  async function finish(token: string, exitCode: number | null, outcome: TestCompletion['outcome'] = 'exited') {
    const result = await api.devTestReport(token, { exitCode, durationMs: 1, outcome });
    await api.devTestCleanup(token);
    expect(finishSteps(testRunResultValidation(result, true))).toBe(true);
    return { ...result, tests: testsOf(result.roots) };
  }

  return {
    ...started,
    request,
    prepare,
    launch,
    finish,
    reportFolders: (): string[] =>
      existsSync(reports) ? readdirSync(reports).filter((name) => name.startsWith('vorn-test-')) : [],
    /** The project's own toolchain, else the first that was found. */
    async select(language: EnvironmentLanguage): Promise<void> {
      // Throws if the language is missing or has no candidate, so a machine without the toolchain
      // fails here.
      const { candidates } = (await api.devEnvSnapshot(folder)).languages.find((each) => each.language === language)!;
      const { id } = candidates.find(({ source }) => source === 'project-venv') ?? candidates[0]!;
      await api.devEnvSelect(folder, { language, candidateId: id });
    },
    async run(...asked: Parameters<typeof request>) {
      const token = await prepare(...asked);
      return await finish(token, await (await launch(token)).exit());
    },
    /** Debugs a test up to a breakpoint in its file, waits there, and lets it end. */
    async debug(runner: TestRunnerId, path: string, selector: string, line: number, waitMs = 0) {
      const token = await prepare(runner, path, selector);
      // Set before the session starts, so the program cannot run past the line first. `prepare`
      // takes the path relative to the project, this call the joined one.
      await api.debugSetBreakpoints(join(folder, path), [{ line }]);
      const sessionId = await started.start({ [TEST_TOKEN_FIELD]: token });
      const stop = await started.stop();
      await new Promise((resolve) => setTimeout(resolve, waitMs));
      // The latest stop names the thread to continue; earlier state events may describe other
      // phases.
      const { stoppedThreadId } = started.ofKind('state').findLast(({ state }) => state.status === 'stopped')!.state;
      await api.debugContinue(sessionId, stoppedThreadId!);
      return { stop, result: await finish(token, (await started.ended(sessionId)).exitCode ?? null) };
    },
  };
}
