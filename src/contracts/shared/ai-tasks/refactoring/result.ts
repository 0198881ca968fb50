import { distinct, having, listOf, nullable, oneOf, shape, type Test, type Tested } from '../../records/shapes.ts';
import { validateAgentActionGraph } from '../graph.ts';
import { IDE_REFACTORING_LIMITS as LIMITS } from './limits.ts';
import { isIdeRefactoringPlan, isIdeRefactoringStepId } from './plan.ts';
import { isProjectRelativePath, verification, workspaceEdit } from './values.ts';

export const IDE_REFACTORING_RESULT_SCHEMA = 'ide.refactoring-result@1';

const hasResultForm = shape({
  schema: oneOf(IDE_REFACTORING_RESULT_SCHEMA),
  plan: isIdeRefactoringPlan,
  /** In the order of computation. */
  selectedSteps: distinct(listOf(isIdeRefactoringStepId, 0, LIMITS.steps)),
  steps: listOf(
    shape({
      id: isIdeRefactoringStepId,
      manual: (value: unknown): value is boolean => typeof value === 'boolean',
      edit: workspaceEdit,
      verification,
    }),
    0,
    LIMITS.steps,
  ),
  /** Of all selected steps together. */
  edit: workspaceEdit,
  /** Each file as it was before; null for one that did not exist. */
  baselines: listOf(
    shape({
      path: isProjectRelativePath,
      content: nullable((value: unknown): value is string => typeof value === 'string'),
    }),
    0,
    LIMITS.files,
  ),
  verification,
});
export type IdeRefactoringResult = Tested<typeof hasResultForm>;

const areStepsSelected: Test<IdeRefactoringResult> = having(hasResultForm, ({ plan, selectedSteps, steps }) => {
  const planned = new Set(plan.steps.map(({ id }) => id));
  return (
    steps.length === selectedSteps.length &&
    selectedSteps.every((id, index) => planned.has(id) && steps[index]?.id === id)
  );
});

/** What the host computed of an agent's plan. Its size is tested before anything deep. */
export function isIdeRefactoringResult(value: unknown): value is IdeRefactoringResult {
  return validateAgentActionGraph(value, LIMITS.bytes) && areStepsSelected(value);
}
