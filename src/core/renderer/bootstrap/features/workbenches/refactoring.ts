/*
 * Turns an agent's report on one file into a plan that is gone through in steps. The first plan is
 * computed from the report, and changed steps are computed again under the same task id. For the
 * steps that remain after files have changed, the function calls itself, which launches a new
 * task.
 */
import { captureIdeRuntimeSource } from '#core/shared/plugin-api/evidence/runtime-capture.ts';
import { isRecord } from '#contracts/shared/records/members.ts';
import type { IdeAssistantComposition } from '../../../application/assistants/composition.ts';
import type { IdeAssistants } from '../../../model/assistants/contract.ts';
import type { CoreIdeActionTasks } from '../../../plugin-host/agents/ide-actions/core-tasks.ts';
import type { ReviewOptions, ReviewOutcome } from '../../../workbench/editor/refactoring/contract.ts';
import { IdeRefactoringReview } from '../../../workbench/editor/refactoring/plan/ide-refactoring-review.ts';

export interface RefactoringPorts {
  readonly assistants: Pick<IdeAssistants, 'launch'>;
  readonly composition: IdeAssistantComposition;
  readonly tasks: CoreIdeActionTasks;
  readonly review: { review(edit: unknown, options: ReviewOptions): Promise<ReviewOutcome> };
}

/** Has an agent plan a refactoring towards the goal, and shows the plan step by step. */
export async function planRefactoring(
  filePath: string,
  goal: string,
  captured: NonNullable<ReturnType<IdeAssistantComposition['capture']>>,
  ports: RefactoringPorts,
  remaining?: unknown,
): Promise<void> {
  const { assistants, composition, tasks } = ports;
  const { origin, target } = captured;
  // Checked before the launch, so that no agent starts without a source to work from.
  const source = captureIdeRuntimeSource('diagnostics.file', origin, { goal, target, remaining });
  if (!source) throw new Error('ide_refactoring_invalid');
  const { taskId, result } = await assistants.launch('refactoring', { origin, sources: [source], instruction: goal });
  const report = await result;
  // The report's shape is not assumed. Anything but a record gives no plan and no selected steps,
  // and step ids become strings: [1, 'b'] turns into ['1', 'b'].
  const { plan, selectedSteps } = isRecord(report) ? report : {};
  const selected = Array.isArray(selectedSteps) ? selectedSteps.map(String) : [];
  const first = await tasks.refactoringPlan(taskId, plan, selected);
  const review = new IdeRefactoringReview({
    review: ports.review,
    resolvePath: (relative) => {
      const resolved = composition.resolvePath(origin.projectId, relative);
      if (!resolved) throw new Error('ide_action_path_invalid');
      return resolved.filePath;
    },
    compute: (changed, steps) => tasks.refactoringPlan(taskId, changed, steps),
    // Stays the revision of the first plan, even after `compute` has returned later ones.
    revision: () => first.plan.revision,
    // The files are others now, so an agent looks at them anew.
    recomputeRemaining: async (rest) => {
      // `captured` describes the file before the steps were applied, so it is captured afresh. If
      // that gives nothing, the remaining steps are not planned.
      const next = composition.capture(filePath);
      if (next) await planRefactoring(filePath, goal, next, ports, rest);
    },
  });
  await review.open(first);
}
