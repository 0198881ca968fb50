import { expect, test } from 'vitest';
import type { TestStatus } from '#contracts/shared/developer/test/results.ts';
import { finishSteps } from '#core/shared/lifecycle/steps.ts';
import { TestProjectModel } from './project-model.ts';
import { runResult, testNode } from './testing.ts';

function project() {
  const model = new TestProjectModel();
  model.setProject('/p', [
    { path: 'a', runner: 'vitest' },
    { path: 'b', runner: 'vitest' },
  ]);
  return { model, file: (index = 0) => finishSteps(model.treeSteps())[0]!.children[index]! };
}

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
  walk.next();
  model.accept(runResult('a', [testNode('t', 'passed')]));
  finishSteps(walk);
  expect(file().state).toBe('passed');
  expect(file(1)).toBe(untouched);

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

test('a run of one row of a table leaves the other rows in the tree, until the text changes', () => {
  const { model, file } = project();
  const rows = () => file().children.map(({ name, state, selector }) => [name, state, selector]);
  const table = (...names: string[]) => [
    testNode('sums', 'failed', { kind: 'suite', children: names.map((name) => testNode(name, 'failed')) }),
  ];
  model.discovered('a', [{ name: 'one', selector: 'one', startLine: 1, endLine: 1 }]);
  model.accept(runResult('a', [testNode('one', 'passed'), ...table('1 + 1', '1 + 2')]));
  const scope = { kind: 'node', path: 'a', selector: 'sums 1 + 1' } as const;
  const single = runResult('a', table('1 + 1'), { scope });
  model.accept(single);
  expect(file().children[0]!.children[0]!.selector).toBe('sums 1 + 1');
  expect(rows().slice(1)).toEqual([
    ['one', 'not-run', undefined],
    ['sums > 1 + 2', 'not-run', 'sums 1 + 2'],
  ]);
  model.invalidate('a');
  expect(file().children[0]!.children[0]!.selector).toBeUndefined();
  model.accept(single);
  expect(rows()).toHaveLength(2);
  // The file itself could not be run.
  model.accept(runResult('a', [testNode('a', 'errored')]));
  expect(rows()).toEqual([['a', 'errored', undefined]]);
});

test('in a project with more files than are listed, the one that somebody opens or runs gets a place', () => {
  const { model } = project();
  const files = Array.from({ length: 600 }, (_, index) => ({ path: `${1000 + index}`, runner: 'vitest' as const }));
  const opened = files[599]!;
  model.setProject('/p', files);
  expect([model.paths().length, model.filesLeftOut, model.paths().at(-1)?.path]).toEqual([512, 88, '1511']);
  for (const { path } of model.paths()) model.accept(runResult(path, [testNode('t', 'passed')]));
  model.include('/p', opened);
  expect(model.filesLeftOut).toBe(88);
  model.accept(runResult(opened.path, [testNode('t', 'failed')]));
  model.setProject('/p', files);
  expect([model.paths().length, model.file(opened.path)?.result?.counts.failed]).toEqual([512, 1]);
  model.include('/p', { path: 'new', runner: 'vitest' });
  expect(model.filesLeftOut).toBe(89);
});
