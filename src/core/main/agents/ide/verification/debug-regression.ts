/** Whether an agent's regression test fails without its fix, and passes with it. */
import { lstatSync, realpathSync } from 'node:fs';
import { mkdir, writeFile } from 'node:fs/promises';
import path from 'node:path';
import type { IdePreparedEdit } from '#contracts/shared/ai-tasks/changes/prepared-edit.ts';
import {
  type IdeDebugRegressionReceipt,
  isIdeDebugRegressionReceipt,
} from '#contracts/shared/ai-tasks/ide/debug-regression.ts';
import type { TestRunResult } from '#contracts/shared/developer/test/results.ts';
import { passes } from '#core/shared/lifecycle/passes.ts';
import type { TestPrepareService } from '../../../developer/test/test-prepare-service.ts';
import { isInsideFsPath, isSameFsPath } from '../../../platform/paths/comparable-path.ts';
import type { DirectoryIdentity } from '../../../platform/paths/directory-identity.ts';
import type { VerificationCopy, VerificationSubject } from '../../workspace/contract.ts';
import { runTestFile, testOutcome } from './copy-tests.ts';
import { failedOverProgram } from './own-checks.ts';
import { type ReviewedAttempt, ReviewedCopies } from './reviewed-copies.ts';

export interface DebugRegressionInputs {
  readonly attempt: ReviewedAttempt;
  /**
   * Not used in the runs; it is carried into the receipt.
   */
  readonly hypothesisId: string;
  /**
   * Relative to the root of the project and split at "/", and it has to match the path that test
   * discovery gives.
   */
  readonly testPath: string;
  readonly edit: Pick<IdePreparedEdit, 'files'>;
  readonly tests: Pick<TestPrepareService, 'forIdeSnapshot'>;
}

/** A directory as it is now, to be held against later. */
export function pinDirectory(directory: string): DirectoryIdentity {
  // Device and inode tell this directory from another one put at the same path later. They are
  // read as bigint so that large inode numbers stay exact.
  const { dev, ino } = lstatSync(directory, { bigint: true });
  return { path: directory, dev, ino };
}

/** Answers the target once nothing but the very copy holds it. What does not exist yet may be made there. */
export function authorizeInCopy(root: DirectoryIdentity, target: string, current: () => void): string {
  current();
  // A root that is gone gives undefined instead of a throw, and so ends in the same error as one
  // that was replaced.
  const status = lstatSync(root.path, { bigint: true, throwIfNoEntry: false });
  // The path must still lead to the pinned directory itself, and its real path must be the path as
  // given. The caller therefore has to pin a path that is already resolved.
  const isSame =
    status?.isDirectory() &&
    status.dev === root.dev &&
    status.ino === root.ino &&
    isSameFsPath(realpathSync.native(root.path), root.path);
  if (!isSame || !isInsideFsPath(target, root.path)) throw new Error('ide_debug_regression_copy_changed');
  // A link below the root could carry a write out of the copy, although the path looks as if it
  // were inside. For "src/a/b.test.ts" the steps checked are src, src/a and the file.
  let reached = root.path;
  for (const component of path.relative(root.path, target).split(path.sep)) {
    reached = path.join(reached, component);
    if (lstatSync(reached, { throwIfNoEntry: false })?.isSymbolicLink()) {
      throw new Error('ide_debug_regression_copy_link');
    }
  }
  return target;
}

/** Answers null when the change holds no such test, or nothing but it. */
function fixOf({ edit, testPath }: DebugRegressionInputs): { readonly test: string; readonly files: string[] } | null {
  const test = edit.files.find((file) => file.path === testPath && file.after !== null);
  // A renamed file counts under both names, old and new; a file that keeps its name or is new
  // counts once.
  const files = edit.files
    .filter((file) => file.path !== testPath)
    .flatMap(({ path: to, from }) => (from === null ? [to] : [from, to]));
  // Drops duplicates, and also the test's own path, which can come back as the old name of a
  // renamed file.
  const fixed = [...new Set(files)].filter((file) => file !== testPath);
  return test?.after != null && fixed.length > 0 ? { test: test.after, files: fixed } : null;
}

/** A test that proves nothing throws a code. */
export async function runIdeDebugRegression(inputs: DebugRegressionInputs): Promise<IdeDebugRegressionReceipt> {
  const { attempt, hypothesisId, testPath, tests } = inputs;
  const { originRoot, taskId, attemptId, artifactDigest, signal, current } = attempt;
  const fix = fixOf(inputs);
  if (!fix) throw new Error('ide_debug_regression_test_missing');
  const copies = new ReviewedCopies(attempt);
  const isCurrent = (): boolean => passes(current);

  // Runs the one test file in the given copy. The same function serves both sides, so the two
  // results differ by the copy and not by the way they were made.
  async function run({ directory, report }: VerificationCopy, subject: VerificationSubject): Promise<TestRunResult> {
    const verification = { subject, generationDigest: report.digest, artifactDigest };
    const authority = { originRoot, snapshotRoot: directory, taskId, attemptId, signal, isCurrent, verification };
    const copy = await tests.forIdeSnapshot(authority);
    try {
      // Discovery has to find the file in the copy, and it also supplies the runner for it.
      const file = (await copy.service.discover(directory)).find((each) => each.path === testPath);
      current();
      if (!file) throw new Error('ide_debug_regression_test_missing');
      return await runTestFile({ ...copy, directory, revision: report.digest, current }, file);
    } finally {
      await copy.dispose();
    }
  }

  // The baseline lacks the change and with it the new test, so the test's text is written there by
  // itself. The candidate holds it already.
  const before = await copies.with('baseline', async (copy) => {
    const root = pinDirectory(realpathSync.native(copy.directory));
    const target = authorizeInCopy(root, path.join(root.path, ...testPath.split('/')), current);
    await mkdir(path.dirname(target), { recursive: true });
    // Checked a second time because making the directories was awaited, and the root or a part of
    // the path may have changed meanwhile.
    await writeFile(authorizeInCopy(root, target, current), fix.test);
    return await run(copy, 'baseline');
  });
  // An "unverified" run is refused here too, since it doesn't show that the test fails.
  if (testOutcome(before) !== 'failed') throw new Error('ide_debug_regression_passes_without_fix');
  // A failing run alone is not enough; it must also satisfy failedOverProgram before it counts as
  // evidence.
  if (!failedOverProgram(before)) throw new Error('ide_debug_regression_checks_nothing');
  // Opened after the baseline has failed as required, so a test that proves nothing costs no
  // second copy.
  const after = await copies.with('candidate', (copy) => run(copy, 'candidate'));
  if (testOutcome(after) !== 'passed') throw new Error('ide_debug_regression_fails_with_fix');

  // The words "failed" and "passed" can be written as constants, because the checks above have
  // thrown for any other outcome. The proofs are copied after both copies were used.
  const receipt = {
    hypothesisId,
    testPath,
    beforeRunId: before.ref.runId,
    afterRunId: after.ref.runId,
    before: 'failed',
    after: 'passed',
    fixFiles: fix.files,
    changeSetDigest: artifactDigest,
    fixArtifactId: artifactDigest,
    generationProofs: [...copies.proofs],
  };
  if (!isIdeDebugRegressionReceipt(receipt)) throw new Error('ide_debug_regression_record_invalid');
  return receipt;
}
