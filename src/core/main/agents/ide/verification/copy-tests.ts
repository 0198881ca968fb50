/** The project's tests on a copy of it. */
import type { TestResultNode, TestRunResult } from '#contracts/shared/developer/test/results.ts';
import type { DiscoveredTestFile } from '#contracts/shared/developer/test/requests.ts';
import type { IdeTestSnapshot } from '../../../developer/test/ide/snapshots.ts';
import type { TestPrepareService } from '../../../developer/test/test-prepare-service.ts';
import { MAX_CHECKED_TEST_FILES } from '../limits.ts';
import type { CopyTaskAuthority } from './copy-task.ts';

export interface CopyTests extends Pick<IdeTestSnapshot, 'service' | 'signal'> {
  readonly directory: string;
  /**
   * Marks the state of the copy that is tested; the same value goes into the preparation and the
   * run.
   */
  readonly revision: string;
  /** Throws once the copy or its attempt is another. */
  readonly current: () => void;
}

/**
 * Passes the authority on with its directory under the name snapshotRoot, which the test service
 * takes.
 */
export function prepareCopyTests(
  tests: TestPrepareService,
  { directory, ...authority }: CopyTaskAuthority,
): Promise<IdeTestSnapshot> {
  return tests.forIdeSnapshot({ ...authority, snapshotRoot: directory });
}

export type TestOutcome = 'passed' | 'failed' | 'unverified';

export interface CheckedTests {
  readonly outcome: TestOutcome;
  readonly passed: number;
  readonly total: number;
  /** Why it is not "passed". */
  readonly reasons: readonly string[];
  readonly runs: readonly TestRunResult[];
}

/** Throws the code of a preparation that was refused. */
export async function runTestFile(
  { service, signal, directory, revision, current }: CopyTests,
  { path, runner }: DiscoveredTestFile,
  coverage = false,
): Promise<TestRunResult> {
  const prepared = await service.prepare({
    workspaceRoot: directory,
    runner,
    scope: { kind: 'file', path, selector: null },
    candidates: [],
    runGeneration: 1,
    revision,
    ...(coverage && { coverage }),
  });
  // The attempt can lapse during either wait, so it is checked after both. A lapse is thrown ahead
  // of a refused preparation, and a result that came too late is not returned.
  current();
  if (!prepared.ok) throw new Error(prepared.failureCode);
  const result = await service.runForIde(prepared.testToken, directory, revision, signal);
  current();
  return result;
}

/**
 * Any failure or a nonzero exit code wins over everything else. To pass, a run must have completed
 * with code 0, at least one test passed and none skipped. So 5 passed and 1 skipped with code 0 is
 * "unverified", and so is a run that ended without an exit code and without failures.
 */
export function testOutcome({ counts, exitCode, outcome }: TestRunResult): TestOutcome {
  if (counts.failed > 0 || counts.errored > 0 || (exitCode !== null && exitCode !== 0)) return 'failed';
  return outcome === 'completed' && exitCode === 0 && counts.passed > 0 && counts.skipped === 0
    ? 'passed'
    : 'unverified';
}

/** The names of failed tests with what they said. */
export function failuresOf(roots: readonly TestResultNode[]): { readonly name: string; readonly message: string }[] {
  // Walks the whole tree depth first. A group that is marked as failed is not named itself; the
  // failed tests inside it are.
  return roots.flatMap((node) => {
    const isFailed = node.kind === 'test' && (node.status === 'failed' || node.status === 'errored');
    return [...(isFailed ? [{ name: node.name, message: node.message ?? '' }] : []), ...failuresOf(node.children)];
  });
}

/** Runs one file after another, up to the first that did not pass. */
export async function runCopyTests(tests: CopyTests): Promise<CheckedTests> {
  const files = await tests.service.discover(tests.directory);
  tests.current();
  const runs: TestRunResult[] = [];
  // Sums the runs gathered up to the moment of the call. A file with 3 passed, 1 failed and 2
  // skipped adds 3 to passed and 6 to the total.
  const answer = (outcome: TestOutcome, ...reasons: string[]): CheckedTests => {
    const passed = runs.reduce((sum, { counts }) => sum + counts.passed, 0);
    const total = runs.reduce((sum, { counts }) => sum + Object.values(counts).reduce((all, one) => all + one, 0), 0);
    return { outcome, passed, total, reasons, runs };
  };
  if (files.length === 0) return answer('unverified', 'The project has no tests');
  // Above the limit no file runs at all, since a part of the tests could not vouch for the whole.
  if (files.length > MAX_CHECKED_TEST_FILES) {
    return answer('unverified', `The project has more than ${MAX_CHECKED_TEST_FILES} test files`);
  }
  for (const file of files) {
    let result: TestRunResult;
    try {
      result = await runTestFile(tests, file);
    } catch (error) {
      // A lapsed attempt throws here and is not reported as an unverified file.
      tests.current();
      return answer('unverified', `${file.path}: ${(error as Error).message}`);
    }
    // Added before it is judged, so that the counts include the file that ends the loop.
    runs.push(result);
    const outcome = testOutcome(result);
    if (outcome === 'failed') {
      // The first failed test stands for the file. There may be none, as when the runner exits
      // with a nonzero code without a failed test, and then a general text is used.
      const [first] = failuresOf(result.roots);
      return answer('failed', `${file.path}: ${first ? `${first.name}: ${first.message}` : 'the tests failed'}`);
    }
    if (outcome === 'unverified') return answer('unverified', `${file.path}: not every test ran`);
  }
  return answer('passed');
}
