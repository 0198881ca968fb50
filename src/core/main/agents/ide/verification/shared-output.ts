/** What a check may tell the plugin that asked for it: its verdict always, what programs have printed only if shared. */
import type { IdeVerificationAnswer } from '#contracts/plugin-api/agents/ide-tools.ts';
import type { IdeVerification } from '#contracts/shared/ai-tasks/refactoring/values.ts';

function verdictOf({ diagnostics, build, tests }: IdeVerification): IdeVerification {
  return {
    diagnostics,
    build: build.status === 'failed' ? { ...build, summary: 'The build failed' } : build,
    tests: tests.status === 'failed' ? { ...tests, reasons: [] } : tests,
  };
}

/** The same answer where it holds no output. */
export function withoutOutput(answer: IdeVerificationAnswer): IdeVerificationAnswer {
  const { refactoring, projectChecks, generatedTest } = answer;
  const steps = refactoring?.steps.map((step) => ({ ...step, verification: verdictOf(step.verification) }));
  const bare: IdeVerificationAnswer = {
    ...answer,
    ...(refactoring &&
      steps && { refactoring: { ...refactoring, steps, verification: verdictOf(refactoring.verification) } }),
    ...(projectChecks && {
      projectChecks: { ...projectChecks, verification: verdictOf(projectChecks.verification) },
    }),
    ...(generatedTest && {
      generatedTest: {
        ...generatedTest,
        reason: generatedTest.reason.replace(/^The test fails: .*$/s, 'The test fails'),
      },
    }),
  };
  return JSON.stringify(bare) === JSON.stringify(answer) ? answer : bare;
}
