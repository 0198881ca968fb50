import { writeFileSync } from 'node:fs';
import type { Reporter, TestModule } from 'vitest/node';

/** Hands `npm test` the counts of a run, and the tests that passed only when they ran once more. */
export default class SummaryReporter implements Reporter {
  onTestRunEnd(modules: readonly TestModule[]): void {
    const tests = modules.flatMap((module) => [...module.children.allTests()]);
    const named = (wanted: typeof tests) => wanted.map((test) => `${test.module.relativeModuleId} > ${test.fullName}`);
    const inState = (state: string) => tests.filter((test) => test.result().state === state);
    const summary = {
      passed: inState('passed').length,
      skipped: inState('skipped').length,
      failed: named(inState('failed')),
      unsteady: named(tests.filter((test) => test.diagnostic()?.flaky)),
    };
    writeFileSync(process.env['VORN_TEST_SUMMARY']!, JSON.stringify(summary));
  }
}
