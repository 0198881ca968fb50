import { validateAgentActionGraph } from '#contracts/shared/ai-tasks/graph.ts';
import { ideRefactoringRange, isProjectRelativePath } from '#contracts/shared/ai-tasks/refactoring/values.ts';
import { IDE_TESTING_LIMITS as LIMITS } from '#contracts/shared/developer/test/limits.ts';
import { having, listOf, oneOf, optional, shape, text, type Tested } from '#contracts/shared/records/shapes.ts';

const isLine = text(1, 8192);

const isFact = shape({
  kind: oneOf('assertion', 'stack', 'output', 'source', 'diff'),
  path: isProjectRelativePath,
  excerpt: text(0, 16_384),
  range: optional(ideRefactoringRange),
});

const hasForm = having(
  shape({
    schema: oneOf('ide.test-failure@1'),
    runId: isLine,
    testId: isLine,
    /** Of the subject that the agent was given. */
    revision: isLine,
    classification: oneOf('code-defect', 'outdated-expectation', 'undetermined'),
    explanation: isLine,
    facts: listOf(isFact, 1, LIMITS.tests),
  }),
  // That the code was changed on purpose is nothing to be guessed.
  ({ classification, facts }) => classification !== 'outdated-expectation' || facts.some(({ kind }) => kind === 'diff'),
);
export type IdeTestFailureReport = Tested<typeof hasForm>;

/** Why a test failed, as an agent sees it, with what that rests on. */
export function isIdeTestFailureReport(value: unknown): value is IdeTestFailureReport {
  return validateAgentActionGraph(value, LIMITS.bytes) && hasForm(value);
}
