/** The checks that a plugin asks of the host. Each answers what it found, and never "passed" for want of a check. */
import type { IdeVerificationAnswer, IdeVerificationRequest } from '#contracts/plugin-api/agents/ide-tools.ts';
import {
  IDE_FIX_DIAGNOSTIC_ACTION,
  type IdeProjectChecksReceipt,
  isIdeProjectChecksReceipt,
} from '#contracts/shared/ai-tasks/ide/project-checks.ts';
import { ideRefactoringVerified, type IdeVerification } from '#contracts/shared/ai-tasks/refactoring/values.ts';
import { IdeToolError } from '#core/shared/ide/ide-tool-error.ts';
import { passes } from '#core/shared/lifecycle/passes.ts';
import type { ProfileRunOwner } from '../../../developer/insights/profiling/runs/run-owner.ts';
import type { TestPrepareService } from '../../../developer/test/test-prepare-service.ts';
import type { Environment } from '../../../platform/process/environment.ts';
import type { AgentWorkspaceLeases, LeaseAuthority, VerificationCopy } from '../../workspace/contract.ts';
import type { CopyServers } from '../attempt-copy.ts';
import { ideRefactoringArtifactMatches } from '../edits/artifact-match.ts';
import { IdeRefactoringError } from '../edits/errors.ts';
import { copyFiles } from '../refactoring/copy-files.ts';
import { IdeRefactoringExecutor } from '../refactoring/executor.ts';
import { runIdeSnapshotBenchmark } from './benchmark.ts';
import { checkCopy, type CopyCheckPorts } from './copy-checks.ts';
import type { ChangedText } from './copy-diagnostics.ts';
import { runIdeDebugRegression } from './debug-regression.ts';
import { verifyIdeGeneratedTest } from './generated-tests.ts';
import { type ReviewedAttempt, ReviewedCopies } from './reviewed-copies.ts';

/**
 * What the checks need from the host. Several ports are functions, so a check asks for a service
 * or the environment only when it gets that far.
 */
export interface VerifierPorts extends CopyCheckPorts {
  readonly leases: Pick<AgentWorkspaceLeases, 'preparedEdit'>;
  readonly tests: () => Promise<TestPrepareService>;
  /** Of the person's own project. */
  readonly profileOwner: () => Promise<ProfileRunOwner>;
  readonly environment: () => Promise<Environment>;
  readonly serversOf: (directory: string) => CopyServers;
}

/** `artifactDigest` of the attempt is that of the reviewed change, also where the request names none. */
export interface VerifiedAttempt extends ReviewedAttempt {
  readonly authority: LeaseAuthority;
}

/**
 * The verifier's name is left out here because verifyForIde adds it in one place, to answers and
 * to caught errors alike.
 */
type Outcome = Omit<IdeVerificationAnswer, 'verifier'>;
type RequestOf<Name extends IdeVerificationRequest['verifier']> = Extract<
  IdeVerificationRequest,
  { readonly verifier: Name }
>;

/** These say that the change is wrong. Everything else only says that it could not be checked. */
const FAILURES: readonly string[] = ['ide_debug_regression_passes_without_fix', 'ide_debug_regression_fails_with_fix'];

/**
 * A report that is not verified is split in two: one failed part makes it "failed", otherwise
 * something was merely not checked. With the code "ide_project_checks", a failed build gives
 * "ide_project_checks_failed", and a report without a failed part gives
 * "ide_project_checks_incomplete".
 */
function outcomeOf(report: IdeVerification, code: string): Outcome {
  if (ideRefactoringVerified(report)) return { outcome: 'passed', reasonCode: null };
  const isFailed = [report.diagnostics, report.build, report.tests].some(({ status }) => status === 'failed');
  return isFailed
    ? { outcome: 'failed', reasonCode: `${code}_failed` }
    : { outcome: 'unavailable', reasonCode: `${code}_incomplete` };
}

async function withServers<Value>(
  servers: CopyServers,
  work: (languages: Awaited<ReturnType<CopyServers['lend']>>) => Promise<Value>,
): Promise<Value> {
  // Lending happens inside the try, so the servers are disposed of even when they can't be lent.
  try {
    return await work(await servers.lend());
  } finally {
    await servers.dispose();
  }
}

/**
 * Computes the refactoring anew from its plan in a copy of the baseline, then compares the result
 * with the edit that was prepared. The agent's own account of the change is not used.
 */
async function checkRefactoring(
  ports: VerifierPorts,
  attempt: VerifiedAttempt,
  { plan, selectedSteps, artifactDigest }: RequestOf<'builtin/ide-refactoring'>,
): Promise<Outcome> {
  const { owner, leaseId, originRoot, taskId, attemptId, signal, current, authority } = attempt;
  const isCurrent = (): boolean => passes(current);
  const compute = ({ directory, report }: VerificationCopy) =>
    withServers(ports.serversOf(directory), async (languages) => {
      // The attempt offers a function that throws once it is out of date; here it is wrapped as
      // one that answers true or false.
      const copy = { originRoot, directory, taskId, attemptId, signal, isCurrent };
      return await new IdeRefactoringExecutor().compute(
        plan,
        {
          ...attempt,
          files: copyFiles(directory, authority.writePolicy),
          root: directory,
          revision: plan.revision,
          isCurrent,
          // The executor calls this as it goes, and the throw stops the work once the check is no
          // longer current.
          changed: async () => current(),
          languages: languages.loan,
          verify: (changed, isWhole) => checkCopy(ports, copy, languages, changed, report.digest, isWhole),
        },
        selectedSteps,
      );
    });
  const refactoring = await new ReviewedCopies(attempt).with('baseline', compute);
  // Without a digest in the request there is no edit to compare, and the outcome rests on the
  // recomputed checks alone.
  if (artifactDigest !== null) {
    const edit = await ports.leases.preparedEdit(owner, leaseId, artifactDigest);
    // The wait for the edit may have outlasted the check, so this is asked again before the answer
    // is used.
    current();
    if (!edit.ok) return { outcome: 'unavailable', reasonCode: edit.code };
    if (!ideRefactoringArtifactMatches(originRoot, refactoring, edit.value)) {
      return { outcome: 'failed', reasonCode: 'ide_refactoring_artifact_mismatch' };
    }
  }
  // The computed refactoring is returned with failed and incomplete outcomes too, so the caller
  // can see which part fell short.
  return { ...outcomeOf(refactoring.verification, 'ide_refactoring_checks'), refactoring };
}

async function checkPerformance(ports: VerifierPorts, attempt: VerifiedAttempt): Promise<Outcome> {
  const { configurationPlan: plan, configurationId, running } = await ports.profileOwner();
  // A profile that is still running counts as unavailable, like a missing plan or configuration:
  // nothing has been measured yet, so the change can't be called wrong.
  if (!plan || !configurationId || running)
    return { outcome: 'unavailable', reasonCode: 'ide_prepared_profile_unavailable' };
  const benchmark = await runIdeSnapshotBenchmark({
    attempt,
    plan,
    configurationId,
    environment: await ports.environment(),
    tests: await ports.tests(),
    execute: ports.execute,
  });
  const { assessment, tests } = benchmark;
  // The order decides the reason: failed tests are reported first, even if the benchmark improved.
  if (tests === 'failed') return { outcome: 'failed', reasonCode: 'ide_performance_tests_failed', benchmark };
  if (assessment.outcome !== 'improved') {
    return { outcome: 'failed', reasonCode: 'ide_performance_not_improved', benchmark };
  }
  // An improvement alone is not a pass. If the tests neither passed nor failed, the outcome is
  // "unavailable".
  return tests === 'passed'
    ? { outcome: 'passed', reasonCode: null, benchmark }
    : { outcome: 'unavailable', reasonCode: 'ide_performance_tests_unverified', benchmark };
}

async function checkProject(
  ports: VerifierPorts,
  attempt: VerifiedAttempt,
  { actionId, artifactDigest }: RequestOf<'builtin/ide-project-checks'>,
): Promise<Outcome> {
  const { owner, leaseId, originRoot, taskId, attemptId, signal, current } = attempt;
  const edit = await ports.leases.preparedEdit(owner, leaseId, artifactDigest);
  current();
  if (!edit.ok) return { outcome: 'unavailable', reasonCode: edit.code };
  // A renamed file becomes two changes. One from a.ts to b.ts with text x before and y after gives
  // a.ts going from x to null, and b.ts going from x to y, so the old path is checked as removed.
  const changed = edit.value.files.flatMap(({ path, from, before, after }): ChangedText[] =>
    from === null
      ? [{ path, before, after }]
      : [
          { path: from, before, after: null },
          { path, before, after },
        ],
  );
  // Kept in a variable because the receipt below takes the proofs that opening the copy leaves in
  // it.
  const copies = new ReviewedCopies(attempt);
  const verification = await copies.with('candidate', ({ directory, report }) =>
    withServers(ports.serversOf(directory), (languages) => {
      const copy = { originRoot, directory, taskId, attemptId, signal, isCurrent: () => passes(current) };
      return checkCopy(ports, copy, languages, changed, report.digest, true);
    }),
  );
  // Paths are made unique, since a rename can free a path that another file of the same change
  // takes over.
  const receipt: IdeProjectChecksReceipt = {
    actionId,
    files: [...new Set(changed.map(({ path }) => path))],
    diagnosticsRequired: actionId === IDE_FIX_DIAGNOSTIC_ACTION,
    verification: shortened(verification),
    changeSetDigest: artifactDigest,
    generationProofs: [...copies.proofs],
  };
  if (!isIdeProjectChecksReceipt(receipt)) return { outcome: 'unavailable', reasonCode: 'ide_project_checks_invalid' };
  // The outcome is drawn from the full report; only the receipt carries the shortened one.
  return { ...outcomeOf(verification, 'ide_project_checks'), projectChecks: receipt };
}

/** A receipt has room for the last lines of each check. */
const RECEIPT_SUMMARY_CHARS = 2048;

/**
 * Keeps the end of each text: of 5000 characters, those from index 2952 on remain, and a text of
 * up to 2048 stays whole. Of the reasons for failed tests only the first is kept, cut the same
 * way.
 */
function shortened({ diagnostics, build, tests }: IdeVerification): IdeVerification {
  const cut = (text: string): string => text.slice(-RECEIPT_SUMMARY_CHARS);
  return {
    diagnostics: { ...diagnostics, summary: cut(diagnostics.summary) },
    build: { ...build, summary: cut(build.summary) },
    tests: { ...tests, summary: cut(tests.summary), reasons: tests.reasons.slice(0, 1).map(cut) },
  };
}

async function check(
  ports: VerifierPorts,
  attempt: VerifiedAttempt,
  request: IdeVerificationRequest,
): Promise<Outcome> {
  // There is no default case, so under strict null checks a verifier that is added to the request
  // type without a case here fails to compile.
  switch (request.verifier) {
    case 'builtin/ide-refactoring':
      return await checkRefactoring(ports, attempt, request);
    case 'builtin/ide-performance':
      return await checkPerformance(ports, attempt);
    case 'builtin/ide-debug-regression': {
      const { owner, leaseId } = attempt;
      const edit = await ports.leases.preparedEdit(owner, leaseId, request.artifactDigest);
      if (!edit.ok) return { outcome: 'unavailable', reasonCode: edit.code };
      const { hypothesisId, testPath } = request;
      const tests = await ports.tests();
      // A normal return is a pass. A regression test that does not prove the fix arrives as a
      // thrown code instead, which verifyForIde looks up in FAILURES.
      const debugRegression = await runIdeDebugRegression({ attempt, hypothesisId, testPath, edit: edit.value, tests });
      return { outcome: 'passed', reasonCode: null, debugRegression };
    }
    case 'builtin/ide-generated-test': {
      const { owner, leaseId, artifactDigest, current } = attempt;
      // The digest comes from the attempt, not from the request. Without one there is no edit to
      // compare the test with.
      if (artifactDigest === null) return { outcome: 'unavailable', reasonCode: 'ide_verification_lease_unavailable' };
      const edit = await ports.leases.preparedEdit(owner, leaseId, artifactDigest);
      current();
      if (!edit.ok) return { outcome: 'unavailable', reasonCode: edit.code };
      const { testPath, source } = request.test;
      // The verdict is about the test alone, and must not speak for anything else that is applied with it.
      const isTestAlone = edit.value.files.every(({ path, from, after }) => {
        return path === testPath && from === null && after === source;
      });
      if (!isTestAlone) return { outcome: 'failed', reasonCode: 'ide_generated_test_artifact_mismatch' };
      const generatedTest = await verifyIdeGeneratedTest(attempt, request.test, await ports.tests());
      return generatedTest.accepted
        ? { outcome: 'passed', reasonCode: null, generatedTest }
        : { outcome: 'failed', reasonCode: 'ide_generated_test_refused', generatedTest };
    }
    case 'builtin/ide-project-checks':
      return await checkProject(ports, attempt, request);
  }
}

/** Rejects only when the check was cancelled, or the review is another by now. */
export async function verifyForIde(
  ports: VerifierPorts,
  attempt: VerifiedAttempt,
  request: IdeVerificationRequest,
): Promise<IdeVerificationAnswer> {
  const { verifier } = request;
  try {
    return { verifier, ...(await check(ports, attempt, request)) };
  } catch (error) {
    // This comes first, so that a check that was cancelled or overtaken rejects and is not
    // answered as a result.
    attempt.current();
    const isCoded = error instanceof IdeToolError || error instanceof IdeRefactoringError;
    const { message } = error as Error;
    const code = isCoded ? error.code : message;
    // A message that isn't shaped like a code is logged here, because the plugin is only told
    // "ide_verification_failed" in its place.
    if (!/^[a-z][a-z0-9_]*$/.test(code)) console.warn('[agents] a check of a change failed', error);
    const reasonCode = /^[a-z][a-z0-9_]{0,127}$/.test(code) ? code : 'ide_verification_failed';
    // So "ide_debug_regression_fails_with_fix" gives "failed", while
    // "ide_performance_review_changed" gives "unavailable".
    return { verifier, outcome: FAILURES.includes(code) ? 'failed' : 'unavailable', reasonCode };
  }
}
