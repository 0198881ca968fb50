/*
 * Drives the project model through its public methods: candidates and results go in, and the tree
 * or the failed tests come back out of its generators. Each test starts from a new model with the
 * files a and b under /p. The order of discovery, runs, edits and saves is what the cases are
 * about, and one test halts a walk between two steps to change the model meanwhile.
 */
import { expect, test } from 'vitest';
import type { TestStatus } from '#contracts/shared/developer/test/results.ts';
import type { TestTitle } from '#core/shared/developer/test/candidates.ts';
import { finishSteps } from '#core/shared/lifecycle/steps.ts';
import { TestProjectModel } from './project-model.ts';
import { runResult, testNode } from './testing.ts';

function project() {
  const model = new TestProjectModel();
  model.setProject('/p', [
    { path: 'a', runner: 'vitest' },
    { path: 'b', runner: 'vitest' },
  ]);
  // Finishes a new walk on each call, so it shows the model as it is then. The single root is the
  // project node, whose children stand in the order given to setProject.
  return { model, file: (index = 0) => finishSteps(model.treeSteps())[0]!.children[index]! };
}

// An errored test makes its file failed, while a run that did not complete leaves it not-run, even
// with a passed test in it.
test.each([
  ['completed', ['passed', 'skipped'], 'passed'],
  ['completed', ['passed', 'errored'], 'failed'],
  ['completed', ['skipped'], 'skipped'],
  ['completed', [], 'not-run'],
  ['cancelled', ['passed'], 'not-run'],
  ['parse-limited', [], 'not-run'],
  ['start-failed', [], 'not-run'],
] as const)('a file whose run is %s with %j is %s', (outcome, statuses, state) => {
  const { model, file } = project();
  model.accept(
    runResult(
      'a',
      statuses.map((status) => testNode(status, status)),
      { outcome },
    ),
  );
  expect(file().state).toBe(state);
});

// Each word is a status and a revision, accepted in turn; "save" empties the recent runs, so the
// failure before it finds no pass to pair with.
test.each<[string, boolean]>([
  ['failed@1 passed@1', true],
  ['failed@1 passed@2', false],
  ['errored@1 passed@1', false],
  ['failed@1 passed@1 passed@2', false],
  ['failed@1 save passed@1', false],
])('after %s a test is flaky: %s', (runs, flaky) => {
  const { model, file } = project();
  for (const run of runs.split(' ')) {
    if (run === 'save') {
      model.sourceSaved();
      continue;
    }
    const [status, revision] = run.split('@') as [TestStatus, string];
    const result = runResult('a', [testNode('t', status)]);
    model.accept({ ...result, ref: { ...result.ref, revision } });
  }
  expect(file().children[0]!.flaky).toBe(flaky);
});

test('a change during a walk is not hidden by its cache, and another root ends the walk', () => {
  const { model, file } = project();
  const untouched = file(1);
  model.accept(runResult('a', [testNode('t', 'failed')]));
  const walk = model.treeSteps();
  // Halts after the first step, so the next result arrives in mid-walk. The version has moved by
  // the end, and the walk's list is not kept for the call below.
  walk.next();
  model.accept(runResult('a', [testNode('t', 'passed')]));
  finishSteps(walk);
  expect(file().state).toBe('passed');
  // Compared by identity: the entry of b was never replaced, so its node is used again.
  expect(file(1)).toBe(untouched);

  // Drops the kept list. Without this the next walk would return at once, with nothing left to
  // interrupt.
  model.coverage('a', 50);
  const late = model.treeSteps();
  late.next();
  model.setProject('/other', []);
  expect(finishSteps(late)).toEqual([]);
});

test('a run of one test leaves the others in the tree, and an edit gives them their new lines', () => {
  const { model, file } = project();
  const at = (name: string, line: number) => ({ name, selector: name, startLine: line, endLine: line });
  const rows = () => file().children.map(({ name, state, line }) => [name, state, line]);
  model.discovered('a', [at('one', 1), at('two', 2)]);
  const scope = { kind: 'node', path: 'a', selector: 'two' } as const;
  model.accept(runResult('a', [testNode('two', 'failed', { location: { path: 'a', line: 2 } })], { scope }));
  model.invalidate('a');
  model.discovered('a', [at('one', 2), at('two', 3)]);
  expect(rows()).toEqual([
    ['two', 'failed', 3],
    ['one', 'not-run', 2],
  ]);
});

test('a failure stays until its test has run again or is gone from the text', () => {
  const { model, file } = project();
  const at = (name: string, line: number, titles: readonly TestTitle[] = [[name]]) => ({
    name,
    selector: name,
    startLine: line,
    endLine: line,
    titles,
  });
  // Fixed text and a placeholder, so that "sum 1" and "sum 2" both lead to this one declaration.
  const sums = [['sum ', { source: '%i' }]];
  const testAt = (name: string, line: number, status: TestStatus) =>
    testNode(name, status, { location: { path: 'a', line } });
  const rows = () => file().children.map(({ name, state, line }) => `${name} ${state} ${line}`);
  // The node scope makes the model merge these with the earlier result instead of replacing it.
  const runOne = (...nodes: ReturnType<typeof testNode>[]) =>
    model.accept(runResult('a', nodes, { scope: { kind: 'node', path: 'a', selector: nodes[0]?.name ?? 'one' } }));

  model.discovered('a', [at('one', 1), at('two', 2), at('sum %i', 3, sums)]);
  const all = [testAt('one', 1, 'failed'), testAt('two', 2, 'failed')];
  model.accept(runResult('a', [...all, testAt('sum 1', 3, 'failed'), testAt('sum 2', 3, 'passed')]));
  runOne(testAt('one', 1, 'passed'));
  // Only "one" ran again. The text is unchanged, so the others keep their outcome, the pass of
  // "sum 2" included.
  expect(rows()).toEqual(['one passed 1', 'two failed 2', 'sum 1 failed 3', 'sum 2 passed 3']);
  expect([file().state, finishSteps(model.failedSteps()).length]).toEqual(['failed', 2]);

  // A run that was stopped tells nothing.
  model.accept(runResult('a', [], { outcome: 'cancelled' }));
  // The stopped run was of the whole file, so earlier passes go and failures stay. "one" is back
  // as a mere candidate.
  expect(rows()).toEqual(['two failed 2', 'sum 1 failed 3', 'one not-run 1']);

  model.invalidate('a');
  model.discovered('a', [at('one', 2), at('sum %i', 4, sums)]);
  runOne(testAt('one', 2, 'passed'));
  expect(rows()).toEqual(['sum 1 failed 4', 'one passed 2']);
  runOne(testAt('sum 1', 4, 'passed'));
  expect(file().state).toBe('passed');
});

test('a file that could not be loaded has no fault any more once one of its tests ran', () => {
  const { model, file } = project();
  model.accept(runResult('a', [testNode('a', 'errored', { location: { path: 'a', line: null } })]));
  model.accept(runResult('a', [testNode('t', 'passed')], { scope: { kind: 'node', path: 'a', selector: 't' } }));
  expect(file().state).toBe('passed');

  // It was changed on the disk, and the next run was stopped.
  const of = (revision: string) => ({ ref: { ...runResult('b', []).ref, revision } });
  // Both revisions begin with "disk", so they can be compared: 1 and 2 differ, which counts as an
  // edit and ends the load fault.
  model.accept(runResult('b', [testNode('b', 'errored', { location: { path: 'b', line: null } })], of('disk:1')));
  model.accept(runResult('b', [], { ...of('disk:2'), outcome: 'cancelled' }));
  expect(file(1).state).toBe('not-run');
});

test('in a project with more files than are listed, the one that somebody opens or runs gets a place', () => {
  const { model } = project();
  const files = Array.from({ length: 600 }, (_, index) => ({ path: `${1000 + index}`, runner: 'vitest' as const }));
  const opened = files[599]!;
  model.setProject('/p', files);
  // Of 1000 to 1599 the first 512 stay, up to 1511, and 88 are left out.
  expect([model.paths().length, model.filesLeftOut, model.paths().at(-1)?.path]).toEqual([512, 88, '1511']);
  for (const { path } of model.paths()) model.accept(runResult(path, [testNode('t', 'passed')]));
  model.include('/p', opened);
  // One listed file makes room and joins those left out as the opened one leaves them: 88 + 1 - 1.
  expect(model.filesLeftOut).toBe(88);
  model.accept(runResult(opened.path, [testNode('t', 'failed')]));
  model.setProject('/p', files);
  // A failure is worth more than a pass, so the opened file now keeps its place although it is
  // last in the list.
  expect([model.paths().length, model.file(opened.path)?.result?.counts.failed]).toEqual([512, 1]);
  model.include('/p', { path: 'new', runner: 'vitest' });
  // This path was not among those left out, so the file that yields its place adds one.
  expect(model.filesLeftOut).toBe(89);
});
