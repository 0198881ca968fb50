import {
  listOf,
  distinct,
  either,
  having,
  oneOf,
  optional,
  shape,
  textLike,
  type Tested,
} from '../../records/shapes.ts';
import { IDE_REFACTORING_LIMITS as LIMITS } from './limits.ts';
import { areIdeTextEdits, graph, ideRefactoringRange, isIdeId, isIdeText, isProjectRelativePath } from './values.ts';

/** It lasts as long as its plan, through every computation. */
export const isIdeRefactoringStepId = textLike(/^[^\p{Cc}\s](?:[^\p{Cc}]*[^\p{Cc}\s])?$/u, 128);

/** Everything but a "textEdit" is asked of the language server. */
const isOperation = either(
  shape({ kind: oneOf('textEdit'), edits: areIdeTextEdits }),
  shape({ kind: oneOf('rename'), newName: isIdeId }),
  shape({ kind: oneOf('codeAction'), actionKind: isIdeId, actionTitle: isIdeText }),
  shape({ kind: oneOf('move'), destination: isProjectRelativePath, actionTitle: isIdeText }),
  shape({ kind: oneOf('changeSignature', 'extract', 'inline'), actionTitle: isIdeText }),
);

const isStep = shape({
  id: isIdeRefactoringStepId,
  label: isIdeText,
  explanation: isIdeText,
  /** How the step is related to the code. It is shown in the place of the explanation. */
  semanticRelation: optional(isIdeText),
  dependsOn: distinct(listOf(isIdeRefactoringStepId, 0, LIMITS.steps)),
  operation: isOperation,
  target: shape({ path: isProjectRelativePath, symbol: isIdeId, range: ideRefactoringRange }),
});
export type IdeRefactoringStep = Tested<typeof isStep>;

/** What an agent proposes. A plan of which everything was applied has no steps left. */
export const isIdeRefactoringPlan = having(
  shape({
    id: isIdeId,
    /** Of the project that the plan was made for. */
    revision: isIdeId,
    goal: isIdeText,
    graphBefore: graph,
    graphAfter: graph,
    steps: distinct(listOf(isStep, 0, LIMITS.steps), ({ id }) => id),
  }),
  ({ steps }) => {
    const ids = new Set(steps.map(({ id }) => id));
    return steps.every((step) => step.dependsOn.every((id) => id !== step.id && ids.has(id)));
  },
);
export type IdeRefactoringPlan = Tested<typeof isIdeRefactoringPlan>;

interface RemainingStep {
  readonly id: string;
  readonly dependsOn: readonly string[];
}

/** What is left after some steps were applied, for the project as it is now. */
export function remainingIdeRefactoringPlan<
  Step extends RemainingStep,
  Plan extends { readonly steps: readonly Step[]; readonly graphAfter: unknown },
>(plan: Plan, applied: readonly string[], revision: string): Plan {
  const isLeft = (id: string): boolean => !applied.includes(id);
  return {
    ...plan,
    revision,
    graphBefore: plan.graphAfter,
    steps: plan.steps
      .filter(({ id }) => isLeft(id))
      .map((step) => ({ ...step, dependsOn: step.dependsOn.filter(isLeft) })),
  };
}
