/** Whether a test that an agent wrote covers what nothing covered, and notices a fault there. */
import { realpathSync } from 'node:fs';
import { mkdir, writeFile } from 'node:fs/promises';
import path from 'node:path';
import {
  type IdeGeneratedTest,
  type IdeGeneratedTestEvidence,
  isIdeGeneratedTestEvidence,
} from '#contracts/shared/developer/test/generated-test.ts';
import type { TestRunResult } from '#contracts/shared/developer/test/results.ts';
import { passes } from '#core/shared/lifecycle/passes.ts';
import { TestTimeoutError } from '../../../developer/test/ide/ide-runs.ts';
import { ideTestStyleMatches } from '../../../developer/test/ide-test-style.ts';
import type { TestPrepareService } from '../../../developer/test/test-prepare-service.ts';
import { IDE_TOOL_LIMITS } from '#contracts/shared/ai-tasks/ide/tools.ts';
import { readLeaseFile, LeaseFileError } from '../../workspace/lease-files.ts';
import { MAX_TRIED_MUTATIONS } from '../limits.ts';
import { type CopyTests, failuresOf, runTestFile, testOutcome } from './copy-tests.ts';
import { authorizeInCopy, pinDirectory } from './debug-regression.ts';
import { mutationsOf } from './mutations.ts';
import { failedAtOwnCheck } from './own-checks.ts';
import { type ReviewedAttempt, ReviewedCopies } from './reviewed-copies.ts';

/** The lines of a file that a run covered. Fails with a code when the run can't tell. */
export function covered({ coverage }: Pick<TestRunResult, 'coverage'>, target: string): ReadonlySet<number> {
  // A missing report throws instead of giving an empty set, since an empty set would read as "no
  // line was covered" and blame the test for what the run failed to measure.
  if (!coverage) throw new Error('ide_test_coverage_unavailable');
  const { report, currentFiles } = coverage;
  const index = report.files.findIndex(({ path: file }) => file === target);
  // A file that the report names but does not list among its current files counts as stale,
  // because its line numbers need not fit the text that is judged now.
  if (index < 0 || !currentFiles.includes(index)) throw new Error('ide_test_coverage_stale');
  return new Set(report.files[index]!.lines.filter(({ hits }) => hits > 0).map(({ line }) => line));
}

/**
 * The three optional fields stay absent where judging stopped before they had a value; the
 * evidence then records an empty list and zeros.
 */
interface Verdict {
  readonly accepted: boolean;
  readonly reason: string;
  readonly coveredLinesAdded?: readonly number[];
  readonly mutationsCaught?: number;
  readonly mutationsTotal?: number;
}

/**
 * Null stands for a missing file only. Other read errors go on to the caller, so that an
 * unreadable file is not taken for one that was never there.
 */
async function textOf(directory: string, file: string): Promise<string | null> {
  try {
    return (await readLeaseFile(directory, file, IDE_TOOL_LIMITS.documentBytes)).toString('utf8');
  } catch (error) {
    if (error instanceof LeaseFileError && error.code === 'workspace_file_missing') return null;
    throw error;
  }
}

/** Tries the test in a copy of the project as it was before the agent worked. */
async function judge(copy: CopyTests, test: IdeGeneratedTest, before: string | null): Promise<Verdict> {
  const { directory, current } = copy;
  const { testPath, runner, source, target, style } = test;
  const refused = (reason: string): Verdict => ({ accepted: false, reason });
  const root = pinDirectory(realpathSync.native(directory));
  // The place is authorized once before its directories are made and once more right before the
  // write, because the awaited step in between leaves time for the tree to change.
  const write = async (file: string, text: string): Promise<void> => {
    const place = path.join(root.path, ...file.split('/'));
    await mkdir(path.dirname(authorizeInCopy(root, place, current)), { recursive: true });
    await writeFile(authorizeInCopy(root, place, current), text);
  };
  // The style is compared before anything runs, so a test that is refused for its form costs no
  // test run.
  const reference = await textOf(directory, style.referencePath);
  if (reference === null || !ideTestStyleMatches(test, reference)) {
    return refused("The test is not written as the project's own tests are");
  }
  // Each fault is later put into this text as first read, so faults never add up from one try to
  // the next.
  const program = await textOf(directory, target.path);
  if (program === null) return refused(`${target.path} does not exist`);

  const file = { path: testPath, runner };
  const known = new Set<number>();
  // A test file that was there before is run first, while its old text is still in place: the
  // write below replaces it, and lines it already covered must not be credited to the new test.
  if (before !== null) {
    const earlier = await runTestFile(copy, file, true);
    for (const line of earlier.coverage ? covered(earlier, target.path) : []) known.add(line);
  }
  await write(testPath, source);
  const run = await runTestFile(copy, file, true);
  // The test has to pass on the unchanged program, or a later failure would say nothing about the
  // fault. The opening words "The test fails: " matter, since withoutOutput cuts the reason after
  // them.
  if (testOutcome(run) !== 'passed') {
    const [first] = failuresOf(run.roots);
    return refused(first ? `The test fails: ${first.name}: ${first.message}` : 'The test did not pass');
  }
  const reached = covered(run, target.path);
  const added = target.uncoveredLines.filter((line) => reached.has(line) && !known.has(line));
  if (added.length === 0) return refused('The test covers none of the lines');

  let tried = 0;
  let survived = 0;
  for (const mutated of mutationsOf(program, added)) {
    if (tried >= MAX_TRIED_MUTATIONS) break;
    tried += 1;
    await write(target.path, mutated);
    // No coverage is asked for here, as only the way the test fails counts. Errors other than a
    // timeout end the judging.
    const faulty = await runTestFile(copy, file).catch((error: unknown) => {
      // A faulty program that never ends proves nothing of the test.
      if (error instanceof TestTimeoutError) return null;
      throw error;
    });
    // One noticed fault is enough and ends the loop, so a test that catches the third fault is
    // recorded with 1 caught of 3 tried, not of all that were possible.
    if (faulty && failedAtOwnCheck(faulty)) {
      return {
        accepted: true,
        reason: 'The test covers new lines and notices a fault there',
        coveredLinesAdded: added,
        mutationsCaught: 1,
        mutationsTotal: tried,
      };
    }
    // A run that crashes or times out is counted neither as caught nor as survived. If every fault
    // ends that way, or the lines offer no fault at all, survived stays 0 and the reason below
    // blames the lines, not the test.
    if (faulty && testOutcome(faulty) === 'passed') survived += 1;
  }
  return {
    ...refused(survived === 0 ? 'Nothing in the covered lines can be tested by a fault' : 'The test notices no fault'),
    coveredLinesAdded: added,
    mutationsTotal: tried,
  };
}

export async function verifyIdeGeneratedTest(
  attempt: ReviewedAttempt,
  test: IdeGeneratedTest,
  tests: Pick<TestPrepareService, 'forIdeSnapshot'>,
): Promise<IdeGeneratedTestEvidence> {
  const { originRoot, taskId, attemptId, signal, current } = attempt;
  const isCurrent = (): boolean => passes(current);
  return await new ReviewedCopies(attempt).with('baseline', async ({ directory, report }) => {
    // This has to be read before judging, which writes the new test to the same path.
    const before = await textOf(directory, test.testPath);
    const authority = { originRoot, snapshotRoot: directory, taskId, attemptId, signal, isCurrent };
    const copy = await tests.forIdeSnapshot(authority);
    let verdict: Verdict;
    try {
      verdict = await judge({ ...copy, directory, revision: report.digest, current }, test, before);
    } catch (error) {
      // A check that is no longer current throws here and leaves no verdict. Any other error while
      // judging becomes a refusal with its message as the reason.
      current();
      verdict = { accepted: false, reason: (error as Error).message };
    } finally {
      await copy.dispose();
    }
    const { accepted, reason, coveredLinesAdded = [], mutationsCaught = 0, mutationsTotal = 0 } = verdict;
    const evidence = {
      schema: 'ide.generated-test-evidence@1',
      id: test.id,
      accepted,
      reason: reason.slice(0, 8192),
      coveredLinesAdded: [...coveredLinesAdded],
      mutationsCaught,
      mutationsTotal,
      revision: test.revision,
      testPath: test.testPath,
      before,
      after: accepted ? test.source : null,
    };
    if (!isIdeGeneratedTestEvidence(evidence)) throw new Error('ide_generated_test_record_invalid');
    return evidence;
  });
}
