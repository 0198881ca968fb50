/*
 * Runs the IDE's test tools and verifiers against a small Go module, with the real toolchain. Each
 * test starts its tools on a project, writes into the attempt's copy, and compares the answers
 * with what the two states of the code must give. The verifiers work on a scanned change, so the
 * writes come before the scan, and the digest it yields is passed along where a verifier asks for
 * one.
 */
import { expect, test, vi } from 'vitest';
import { startIdeTools } from './testing.ts';

vi.setConfig({ testTimeout: 240_000 });

const GO = {
  'go.mod': 'module example.org/sample\n\ngo 1.21\n',
  'sign.go': [
    'package sample',
    '',
    'func Sign(n int) int {',
    '\tif n < 0 {',
    '\t\treturn -1',
    '\t}',
    '\treturn 1',
    '}',
    '',
  ].join('\n'),
  'sign_test.go': [
    'package sample',
    '',
    'import "testing"',
    '',
    'func TestSign(t *testing.T) {',
    '\tif Sign(5) != 1 {',
    '\t\tt.Fatal("positive")',
    '\t}',
    '}',
    '',
  ].join('\n'),
};
/**
 * The condition describes the failure: the generated test fails when it is true. Callers therefore
 * pass the negation of what they expect, such as Sign(-5) != -1.
 */
const testFile = (name: string, condition: string) =>
  `package sample\n\nimport "testing"\n\nfunc ${name}(t *testing.T) {\n\tif ${condition} {\n\t\tt.Fatal("wrong")\n\t}\n}\n`;

test('agents run the tests of their copy, and get no output that the person keeps', async () => {
  const ide = await startIdeTools(GO);
  await ide.chooseToolchain('go');
  expect(await ide.data('ide.runTests', { planId: 'project-tests' })).toMatchObject({ outcome: 'passed', passed: 1 });
  // Only the last return matches, because "return -1" does not contain "return 1". Sign(5) then
  // gives 2 and TestSign fails.
  await ide.write('sign.go', GO['sign.go'].replace('return 1', 'return 2'));
  const failed = await ide.data('ide.runTests', { planId: 'project-tests' });
  expect(failed).toMatchObject({ outcome: 'failed', failures: [{ name: 'TestSign' }] });
  await expect(ide.data('ide.runTask', { planId: 'none' })).rejects.toThrow('ide_prepared_plan_unavailable');
  await expect(ide.data('ide.profile.run', { planId: 'active-profile' })).rejects.toThrow(
    'Complete a canonical profile',
  );
  // Nobody debugs in this window, so there is no launch that the agent could borrow.
  await expect(ide.data('ide.debug.start', { planId: 'active-debug' })).rejects.toThrow('Start debugging');

  // The same plan ran above, so the refusal comes from this setting alone.
  await ide.api.patchSettings({ 'ai.runtimeContext': 'never' });
  const refused = ide.data('ide.runTests', { planId: 'project-tests' });
  await expect(refused).rejects.toThrow('ide_runtime_context_denied');
});

test('a fix is proved by a test that fails without it', async () => {
  // The project starts with the fault: Sign(-5) gives 1. The copy gets the right file below, where
  // it gives -1.
  const ide = await startIdeTools({ ...GO, 'sign.go': GO['sign.go'].replace('return -1', 'return 1') });
  await ide.chooseToolchain('go');
  await ide.write('sign.go', GO['sign.go']);
  await ide.write('negative_test.go', testFile('TestNegative', 'Sign(-5) != -1'));
  // Zero does not enter the negative branch, so this test passes with the fault as well as without
  // it.
  await ide.write('zero_test.go', testFile('TestZero', 'Sign(0) != 1'));
  await ide.write('new.go', 'package sample\n\nconst New = 1\n');
  await ide.write('new_test.go', testFile('TestNew', 'New != 1'));
  const { review } = await ide.scan();
  const { changeSetDigest: artifactDigest } = review!;
  const check = (testPath: string) =>
    ide.verify({ verifier: 'builtin/ide-debug-regression', artifactDigest, hypothesisId: 'sign', testPath } as never);
  // The test under check is left out of the fix files, while the other written tests count among
  // them.
  expect(await check('negative_test.go')).toMatchObject({
    outcome: 'passed',
    debugRegression: {
      before: 'failed',
      after: 'passed',
      fixFiles: ['new.go', 'new_test.go', 'sign.go', 'zero_test.go'],
    },
  });
  expect(await check('zero_test.go')).toMatchObject({
    outcome: 'failed',
    reasonCode: 'ide_debug_regression_passes_without_fix',
  });
  // It does not compile without the rest of the change.
  expect(await check('new_test.go')).toMatchObject({
    outcome: 'unavailable',
    reasonCode: 'ide_debug_regression_checks_nothing',
  });
  // This test belongs to the project from the start and was not written in the copy, so the change
  // does not contain it.
  expect(await check('sign_test.go')).toMatchObject({
    outcome: 'unavailable',
    reasonCode: 'ide_debug_regression_test_missing',
  });

  const checks = await ide.verify({
    verifier: 'builtin/ide-project-checks',
    artifactDigest,
    actionId: 'builtin/ide-fix-diagnostic',
  } as never);
  // The files are the five that were written. The four passes are TestSign, TestNegative, TestZero
  // and TestNew.
  expect(checks.projectChecks).toMatchObject({
    files: ['negative_test.go', 'new.go', 'new_test.go', 'sign.go', 'zero_test.go'],
    diagnosticsRequired: true,
    verification: { tests: { status: 'passed', passed: 4 } },
  });
});

const GOOD_TEST = testFile('TestNegative', 'Sign(-5) != -1');

test.each<[string, string, object, string?]>([
  [
    'covers a line and notices a fault there',
    GOOD_TEST,
    { accepted: true, coveredLinesAdded: [5], mutationsCaught: 1, before: null, after: GOOD_TEST },
  ],
  [
    'notices no fault',
    testFile('TestNegative', 'Sign(-5) == 7'),
    { accepted: false, reason: 'The test notices no fault', after: null },
    // Only its second fault compiles.
    'return int(int8(-128)) + 0',
  ],
  [
    'covers no new line',
    testFile('TestNegative', 'Sign(5) != 1'),
    { accepted: false, reason: 'The test covers none of the lines' },
  ],
])('a generated test that %s', async (_name, source, generatedTest, line = 'return -1') => {
  const ide = await startIdeTools({ ...GO, 'sign.go': GO['sign.go'].replace('return -1', line) });
  await ide.chooseToolchain('go');
  await ide.write('negative_test.go', source);
  await ide.scan();
  const generated = {
    schema: 'ide.generated-test@1',
    id: 'one',
    revision: '1',
    testPath: 'negative_test.go',
    runner: 'go-test',
    source,
    selector: 'TestNegative',
    target: { path: 'sign.go', uncoveredLines: [5] },
    style: { referencePath: 'sign_test.go', fixtureNames: [], naming: 'TestName' },
  };
  const check = (change: object = {}) =>
    ide.verify({ verifier: 'builtin/ide-generated-test', test: { ...generated, ...change } } as never);
  expect((await check()).generatedTest).toMatchObject(generatedTest);
  // One more newline makes the source differ from the file in the scanned copy, which is enough to
  // refuse it.
  expect(await check({ source: `${source}\n` })).toMatchObject({
    outcome: 'failed',
    reasonCode: 'ide_generated_test_artifact_mismatch',
  });
});
