/** The IDE's tools and checks, as the plugin that runs agents asks for them on behalf of one attempt of a task. */
import type { IdeBenchmarkVerification } from '../../shared/ai-tasks/ide/benchmark.ts';
import type { IdeDebugRegressionReceipt } from '../../shared/ai-tasks/ide/debug-regression.ts';
import type { IdeProjectChecksReceipt } from '../../shared/ai-tasks/ide/project-checks.ts';
import { isIdeToolName, type IdeToolCategory, type IdeToolName } from '../../shared/ai-tasks/ide/tools.ts';
import { isIdeRefactoringPlan, isIdeRefactoringStepId } from '../../shared/ai-tasks/refactoring/plan.ts';
import type { IdeRefactoringResult } from '../../shared/ai-tasks/refactoring/result.ts';
import { IDE_REFACTORING_LIMITS } from '../../shared/ai-tasks/refactoring/limits.ts';
import { isProjectRelativePath } from '../../shared/ai-tasks/refactoring/values.ts';
import {
  isAgentSourceId,
  isAgentTaskId,
  isAgentToken,
  isSha256Digest,
  isShortText,
} from '../../shared/ai-tasks/values.ts';
import { isIdeGeneratedTest, type IdeGeneratedTestEvidence } from '../../shared/developer/test/generated-test.ts';
import { isRecord } from '../../shared/records/members.ts';
import {
  distinct,
  either,
  listOf,
  nullable,
  oneOf,
  shape,
  text,
  wholeNumber,
  type Tested,
} from '../../shared/records/shapes.ts';
import { IDE_ASSISTANT_VERIFIERS } from './ide-assistants.ts';

const ATTEMPT = { taskId: isAgentTaskId, attemptId: isAgentToken, generation: wholeNumber(1) };

/** One attempt of a task of the calling plugin, which the window has admitted. */
export const isIdeToolAttempt = shape(ATTEMPT);
export type IdeToolAttempt = Tested<typeof isIdeToolAttempt>;

/** What an attempt may call. */
export interface IdeToolRow {
  readonly name: IdeToolName;
  /** By which the ledger's effects name it. */
  readonly wireName: string;
  readonly category: IdeToolCategory;
  readonly inputSchema: object;
}

/**
 * One call of an agent. Before it, the plugin records the call in its ledger as an effect of the attempt: with an
 * idempotency key that begins with "gateway:", the status "executing", and as facts the tool's wire name as
 * `operation`, the `argsDigest`, the `taskGeneration` and the `workspaceId`.
 */
export const isIdeToolCall = shape({
  ...ATTEMPT,
  tool: isIdeToolName,
  args: isRecord,
  /** The task's `workspaceId`. */
  projectId: isAgentSourceId,
  /** Of the subject that the task works on. */
  revision: isAgentSourceId,
});
export type IdeToolCall = Tested<typeof isIdeToolCall>;

/** Names a call while it runs, so that it can be cancelled. */
export const isIdeCallId = text(1, 128);

export const IDE_GENERATED_TEST_VERIFIER = 'builtin/ide-generated-test';
export const IDE_PROJECT_CHECKS_VERIFIER = 'builtin/ide-project-checks';

const REVIEWED = { ...ATTEMPT, artifactDigest: isSha256Digest };

/** A check that the host makes itself, on fresh copies of what the attempt has left for review. */
export const isIdeVerificationRequest = either(
  shape({
    ...ATTEMPT,
    verifier: oneOf(IDE_ASSISTANT_VERIFIERS.refactoring),
    plan: isIdeRefactoringPlan,
    selectedSteps: distinct(listOf(isIdeRefactoringStepId, 0, IDE_REFACTORING_LIMITS.steps)),
    /** The reviewed change must be what the plan does. Null to compute other steps than those. */
    artifactDigest: nullable(isSha256Digest),
  }),
  shape({ ...REVIEWED, verifier: oneOf(IDE_ASSISTANT_VERIFIERS.performance) }),
  shape({
    ...REVIEWED,
    verifier: oneOf(IDE_ASSISTANT_VERIFIERS.debugRegression),
    hypothesisId: isAgentSourceId,
    /** Of the reviewed change; it fails without the rest of it. */
    testPath: isProjectRelativePath,
  }),
  shape({ ...ATTEMPT, verifier: oneOf(IDE_GENERATED_TEST_VERIFIER), test: isIdeGeneratedTest }),
  shape({ ...REVIEWED, verifier: oneOf(IDE_PROJECT_CHECKS_VERIFIER), actionId: isShortText }),
);
export type IdeVerificationRequest = Tested<typeof isIdeVerificationRequest>;

/**
 * What a check found. A task's verification report takes the outcome, the reason and the proof as they stand. Only
 * "passed" has passed: a check that could not be made is "unavailable", and says why.
 */
export interface IdeVerificationAnswer {
  readonly verifier: IdeVerificationRequest['verifier'];
  readonly outcome: 'passed' | 'failed' | 'unavailable';
  readonly reasonCode: string | null;
  readonly refactoring?: IdeRefactoringResult;
  readonly benchmark?: IdeBenchmarkVerification;
  readonly debugRegression?: IdeDebugRegressionReceipt;
  readonly generatedTest?: IdeGeneratedTestEvidence;
  readonly projectChecks?: IdeProjectChecksReceipt;
}
