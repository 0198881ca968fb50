import { writeFileSync } from 'node:fs';
import type { Reporter, TestCase, TestModule } from 'vitest/node';

/** With its first failure, which nothing else shows of a test that passed in the end. */
function describeTest(test: TestCase): string {
  const [error] = test.result().errors ?? [];
  const place = error?.stacks?.find(({ file }) => file === test.module.moduleId);
  const reason = error?.message.split('\n')[0];
  return `${test.module.relativeModuleId}:${place?.line ?? ''} > ${test.fullName} (${reason})`;
}

/** Hands `npm test` the counts of a run, and the tests that passed only when they ran once more. */
export default class SummaryReporter implements Reporter {
  onTestRunEnd(modules: readonly TestModule[]): void {
    const tests = modules.flatMap((module) => [...module.children.allTests()]);
    const inState = (state: string) => tests.filter((test) => test.result().state === state);
    const summary = {
      passed: inState('passed').length,
      skipped: inState('skipped').length,
      failed: inState('failed').map(describeTest),
      unsteady: tests.filter((test) => test.diagnostic()?.flaky).map(describeTest),
    };
    writeFileSync(process.env['VORN_TEST_SUMMARY']!, JSON.stringify(summary));
  }
}
