/*
 * Tests the checks of refactoring plans, graphs, edits, reports and results, and the cutting down
 * of a plan once steps are applied. The fixtures build on each other: a range goes into an
 * insertion and the steps, the steps into the plan, and the plan into the results that a helper
 * makes. Many cases spread a valid fixture and change one member, so that a refusal comes from
 * that change.
 */
import { expect, test } from 'vitest';
import { IDE_REFACTORING_LIMITS as LIMITS } from './limits.ts';
import { isIdeRefactoringPlan, remainingIdeRefactoringPlan, type IdeRefactoringPlan } from './plan.ts';
import { isIdeRefactoringResult } from './result.ts';
import { graph, ideRefactoringVerified, verification, workspaceEdit } from './values.ts';

const at = (line: number) => ({ line, character: 0 });
const insertion = { range: { start: at(0), end: at(0) }, newText: 'x' };
const call = { from: 'a', to: 'a', evidence: 'a.ts:1:1' };
const before = { nodes: [{ id: 'a', label: 'a', path: 'src/a.ts' }], edges: [call] };
const after = { nodes: [], edges: [] };
const fine = { status: 'passed', summary: 'fine' } as const;
const report = { diagnostics: fine, build: fine, tests: { ...fine, passed: 0, total: 0, reasons: [] } };

const step = (id: string, ...dependsOn: string[]) => ({
  id,
  label: id,
  explanation: 'why',
  dependsOn,
  operation: { kind: 'rename', newName: 'b' } as const,
  target: { path: 'src/a.ts', symbol: 'a', range: insertion.range },
});
/**
 * Step three rests on both others, so that applying step one leaves it one dependency to keep and
 * one to drop.
 */
const plan: IdeRefactoringPlan = {
  id: 'plan',
  revision: 'git:1',
  goal: 'Tidy up',
  graphBefore: before,
  graphAfter: after,
  steps: [step('one'), step('two', 'one'), step('three', 'one', 'two')],
};
// Through JSON, as results travel: no part of one may stand in it twice.
const result = (ids: readonly string[], changes: object = {}): unknown =>
  JSON.parse(
    JSON.stringify({
      schema: 'ide.refactoring-result@1',
      plan,
      selectedSteps: ids,
      steps: ids.map((id) => ({ id, manual: false, edit: {}, verification: report })),
      edit: {},
      baselines: [{ path: 'src/new.ts', content: null }],
      verification: report,
      ...changes,
    }),
  );

// Each row gives a name, an edit and whether it fits. The limit holds over both parts together:
// 4095 insertions under changes and 2 under documentChanges make 4097, one more than the 4096
// allowed, though each list alone would pass.
test.each([
  ['nothing', {}, true],
  ['an unknown member', { edits: [] }, false],
  [
    'no version',
    { documentChanges: [{ textDocument: { uri: 'file:///a', version: null }, edits: [insertion] }] },
    true,
  ],
  ['half a version', { documentChanges: [{ textDocument: { uri: 'file:///a', version: 1.5 }, edits: [] }] }, false],
  ['a deletion of two', { documentChanges: [{ kind: 'delete', uri: 'file:///a', oldUri: 'file:///b' }] }, false],
  ['a creation', { documentChanges: [{ kind: 'create', uri: 'file:///a', options: { recursive: true } }] }, true],
  [
    'too many edits in all',
    {
      changes: { 'file:///a': Array(LIMITS.edits - 1).fill(insertion) },
      documentChanges: [{ textDocument: { uri: 'file:///b' }, edits: [insertion, insertion] }],
    },
    false,
  ],
  [
    'an end before its start',
    { changes: { 'file:///a': [{ range: { start: at(1), end: at(0) }, newText: '' }] } },
    false,
  ],
])('a workspace edit with %s', (_name, edit, fits) => expect(workspaceEdit(edit)).toBe(fits));

test('a graph names each symbol once, and joins only what it has', () => {
  expect(graph(before)).toBe(true);
  expect(graph({ ...before, edges: [{ ...call, to: 'b' }] })).toBe(false);
  expect(graph({ ...before, nodes: [...before.nodes, ...before.nodes] })).toBe(false);
  expect(graph({ nodes: [{ id: 'a', label: 'a', path: '../a.ts' }], edges: [] })).toBe(false);
});

test('a check that failed or never ran leaves a refactoring unverified', () => {
  expect(verification({ ...report, tests: { ...report.tests, passed: 3, total: 2 } })).toBe(false);
  expect(ideRefactoringVerified(report)).toBe(true);
  expect(ideRefactoringVerified({ ...report, build: { status: 'unavailable', summary: '' } })).toBe(false);
});

test('a result follows the selected steps of its own plan, in their order', () => {
  // Step two rests on step one, yet may come first: the check compares the steps with
  // selectedSteps, not with dependsOn.
  expect(isIdeRefactoringResult(result(['two', 'one']))).toBe(true);
  expect(isIdeRefactoringResult(result(['one', 'one']))).toBe(false);
  expect(isIdeRefactoringResult(result(['four']))).toBe(false);
  // The steps stay one, two while selectedSteps says two, one, so the first pair already differs.
  expect(isIdeRefactoringResult(result(['one', 'two'], { selectedSteps: ['two', 'one'] }))).toBe(false);
  // The content alone has as many characters as the whole result may have bytes, so the rest takes
  // it over the limit. The shape of a baseline sets no length for its content.
  expect(isIdeRefactoringResult(result([], { baselines: [{ path: 'a', content: 'x'.repeat(LIMITS.bytes) }] }))).toBe(
    false,
  );
});

test('what is left of a plan starts from where the applied steps led', () => {
  const rest = remainingIdeRefactoringPlan(plan, ['one'], 'git:2');
  // The applied step vanishes from the list and from both dependsOn, and the old graphAfter
  // becomes graphBefore.
  expect(rest).toEqual({ ...plan, revision: 'git:2', graphBefore: after, steps: [step('two'), step('three', 'two')] });
  expect(isIdeRefactoringPlan(rest)).toBe(true);
  // Step one is absent here but still named as a dependency, which remainingIdeRefactoringPlan
  // avoids by filtering dependsOn too.
  expect(isIdeRefactoringPlan({ ...plan, steps: [step('two', 'one')] })).toBe(false);
  expect(isIdeRefactoringPlan(remainingIdeRefactoringPlan(plan, ['one', 'two', 'three'], '3'))).toBe(true);
});
