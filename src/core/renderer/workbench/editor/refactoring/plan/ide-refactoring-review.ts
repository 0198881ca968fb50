import { remainingIdeRefactoringPlan, type IdeRefactoringPlan } from '#contracts/shared/ai-tasks/refactoring/plan.ts';
import { isIdeRefactoringResult, type IdeRefactoringResult } from '#contracts/shared/ai-tasks/refactoring/result.ts';
import { ideRefactoringVerified, type IdeVerification } from '#contracts/shared/ai-tasks/refactoring/values.ts';
import { editorText } from '#core/shared/text/line-endings.ts';
import type { ReviewOptions, ReviewOutcome } from '../contract.ts';
import type { IdePlanComputation } from './contract.ts';

export interface IdeRefactoringReviewPorts {
  /** The window's review of edits. */
  readonly review: { review(edit: unknown, options: ReviewOptions): Promise<ReviewOutcome> };
  resolvePath(relativePath: string): string;
  /** Answers a result for some steps of a plan, unchecked. */
  compute(plan: IdeRefactoringPlan, selected: readonly string[]): Promise<unknown>;
  readonly fixStep?:
    | ((plan: IdeRefactoringPlan, id: string, selectedSteps: readonly string[]) => Promise<unknown>)
    | undefined;
  /** The project's revision, against which the steps that are left are planned. */
  revision(): string | Promise<string>;
  recomputeRemaining(remaining: IdeRefactoringPlan): unknown;
  /** For results whose checks nobody here has run: stands in the place of every report. */
  readonly unverified?: string | undefined;
}

/** Shows an agent's refactoring as a plan whose steps the person selects, and hands back the steps that were left out. */
export class IdeRefactoringReview {
  readonly #ports: IdeRefactoringReviewPorts;

  constructor(ports: IdeRefactoringReviewPorts) {
    this.#ports = ports;
  }

  /** Answers once the review is over. Rejects for a value that is no result. */
  async open(result: unknown): Promise<ReviewOutcome> {
    const ports = this.#ports;
    const { fixStep, unverified } = ports;
    let latest = checked(result);
    const computationOf = (value: IdeRefactoringResult): IdePlanComputation => ({
      ...ideRefactoringReviewComputation(value, (path) => ports.resolvePath(path)),
      ...(unverified !== undefined && { verification: { status: 'unverified', summary: unverified } }),
      adopted: () => (latest = value),
    });
    const take = async (answer: Promise<unknown>): Promise<IdePlanComputation> => computationOf(checked(await answer));
    const { edit, baselines, verification, groups, graphBefore, graphAfter } = computationOf(latest);
    const outcome = await ports.review.review(edit, {
      label: latest.plan.goal,
      forcePreview: true,
      source: 'refactor',
      verification,
      computedBaselines: baselines,
      idePlan: {
        groups,
        graphBefore,
        graphAfter,
        compute: (selected) => take(ports.compute(latest.plan, selected)),
        fixStep: fixStep && ((id) => take(fixStep(latest.plan, id, latest.selectedSteps))),
      },
    });
    if (outcome !== 'applied') return outcome;
    const remaining = remainingIdeRefactoringPlan(latest.plan, latest.selectedSteps, await ports.revision());
    if (remaining.steps.length > 0) await ports.recomputeRemaining(remaining);
    return outcome;
  }
}

function checked(value: unknown): IdeRefactoringResult {
  if (!isIdeRefactoringResult(value)) throw new Error('Unsupported or invalid IDE refactoring result');
  return value;
}

/** A result in the terms of the review. */
export function ideRefactoringReviewComputation(
  { plan, selectedSteps, steps, edit, baselines, verification }: IdeRefactoringResult,
  resolvePath: (relativePath: string) => string,
): IdePlanComputation {
  const hasFailed = checksOf(verification).some(({ status }) => status === 'failed');
  return {
    edit,
    baselines: baselines.map(({ path, content }) => ({
      filePath: resolvePath(path),
      content: content === null ? null : editorText(content),
    })),
    verification: {
      status: ideRefactoringVerified(verification) ? 'passed' : hasFailed ? 'failed' : 'unverified',
      summary: summaryOf(verification),
    },
    groups: plan.steps.map(({ id, label, explanation, semanticRelation, operation }) => {
      const reports = steps.filter((step) => step.id === id).map((step) => step.verification);
      return {
        id,
        label,
        explanation: semanticRelation || explanation,
        checked: selectedSteps.includes(id),
        manual: operation.kind === 'textEdit',
        semantic: Boolean(semanticRelation),
        failed: !reports.every((report) => ideRefactoringVerified(report)),
        verificationSummary: reports.map(summaryOf).join('\n'),
      };
    }),
    graphBefore: plan.graphBefore,
    graphAfter: plan.graphAfter,
  };
}

function checksOf({ diagnostics, build, tests }: IdeVerification): IdeVerification['build'][] {
  return [diagnostics, build, tests];
}

function summaryOf(report: IdeVerification): string {
  // Checks that were left out say so in the same words.
  return [...new Set(checksOf(report).map(({ summary }) => summary))].join(' · ');
}
