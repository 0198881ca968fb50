/*
 * Checks how tasks files are parsed, how dependency circles are found and how variable references
 * are replaced, with literal texts and records as input. The task cases go through one helper that
 * writes a task into a whole file and parses it for Linux, so a row crosses the JSON reader, the
 * overlays and the field readers together. Warnings are compared in order, so moving a reader's
 * call can change an expected list.
 */
import { expect, test } from 'vitest';
import { findTaskDependencyCycle } from './dependency-cycle.ts';
import { parseTasksFile } from './task-document.ts';
import { resolveTaskVariables, type TaskVariableContext } from './task-variables.ts';

/**
 * A row that sets a member to `undefined` removes the default, because `JSON.stringify` leaves
 * such members out. The line before the JSON makes these calls cover comments too.
 */
function read(task: object, document: object = {}) {
  const tasks = [{ label: 'a', command: 'x', ...task }];
  const parsed = parseTasksFile(`// by hand\n${JSON.stringify({ version: '2.0.0', tasks, ...document })}`, 'linux');
  // Narrows the result, so a refused file or a task dropped for its label fails here and not in a
  // later comparison.
  if (parsed.kind !== 'ok' || !parsed.tasks[0]) throw new Error('the task was not read');
  return { ...parsed.tasks[0], warned: parsed.tasks[0].warnings.map(({ code, field }) => `${code} ${field}`) };
}

// The last member of a row is matched in part, but the warnings must match in full, so an empty
// list claims that nothing was warned of. `osx: 1` stays silent because only the Linux member is
// looked up.
test.each<[object, string[], object]>([
  [{ dependsOn: 'b' }, [], { dependsOn: ['b'], isInvalid: false }],
  [{ dependsOn: ['b', 'c', 'b'], command: undefined }, [], { dependsOn: ['b', 'c'], isInvalid: false }],
  [{ dependsOn: [''] }, ['invalid-field dependsOn'], { isInvalid: true }],
  [{ command: undefined }, ['invalid-field command'], { isInvalid: true }],
  [{ command: 'x'.repeat(9000) }, ['field-too-long command'], { isInvalid: true }],
  [{ type: 'gulp' }, ['invalid-field type'], { isInvalid: true }],
  [{ args: [{ value: 'a', quoting: 'weak', b: 1 }] }, ['unknown-field args.0.b'], { args: [{ quoting: 'weak' }] }],
  [{ args: [{ value: 'a', quoting: 'soft' }] }, ['invalid-field args.0.quoting'], { isInvalid: true }],
  [{ options: { env: { 'A B': '' } } }, ['invalid-field options.env.A B'], { isInvalid: true }],
  [
    { group: { kind: 'build', isDefault: '*.ts' } },
    ['ignored-field group.isDefault'],
    { group: 'build', isDefault: false },
  ],
  [
    { presentation: { reveal: 'often', focus: 'yes', panel: 'new' }, detail: '', colour: 1 },
    [
      'ignored-field presentation.panel',
      'invalid-field presentation.reveal',
      'ignored-field detail',
      'unknown-field colour',
    ],
    { presentation: { reveal: 'always', focus: false }, isInvalid: false },
  ],
  [{ problemMatcher: ['$tsc', 3] }, ['invalid-field problemMatcher'], { problemMatchers: [], isInvalid: false }],
  [
    { options: { cwd: 'c', env: { A: '1', B: '2' } }, linux: { command: 'y', options: { env: { B: '3' } } }, osx: 1 },
    [],
    { command: { value: 'y' }, cwd: 'c', env: { A: '1', B: '3' } },
  ],
  [
    { label: undefined, command: undefined, type: 'npm', script: 'dev', path: 'web' },
    [],
    { label: 'npm: dev', args: [{ value: 'run' }, { value: 'dev' }], cwd: 'web' },
  ],
])('the task %j warns of %j', (task, warned, expected) => {
  expect(read(task)).toMatchObject({ ...expected, warned });
});

// `run` has no type and so is read as a command input; `pick` is dropped for its numeric option
// and so counts as unknown; `ok` stands only in an environment value.
test('a task warns of the inputs that cannot be asked for', () => {
  const inputs = [{ id: 'run' }, { id: 'pick', type: 'pickString', options: [1] }, { id: 'ok', type: 'promptString' }];
  const task = read({ command: '${input:run} ${input:pick}', options: { env: { A: '${input:ok}' } } }, { inputs });
  expect(task.inputIds).toEqual(['run', 'pick', 'ok']);
  expect(task.warned).toEqual(['unsupported-input-type run', 'unknown-input pick']);
});

// In the last row the number has no label, the first `a` is kept and the second is the duplicate.
test.each([
  ['{', { kind: 'invalid', reason: 'malformed-json' }],
  ['{"tasks": {}}', { kind: 'invalid', reason: 'schema' }],
  ['{"version": "0.1.0"}', { kind: 'invalid', reason: 'unsupported-version' }],
  ['{"tasks": [1, {"label": "a"}, {"label": "a"}]}', { kind: 'ok', faults: ['unlabelled-task', 'duplicate-label'] }],
])('the file %s says what is wrong with it', (text, expected) => {
  expect(parseTasksFile(text, 'linux')).toMatchObject(expected);
});

// From `in` the path is in, a, b when `a` comes up again, so the answer starts at `a` and leaves
// `in` out.
test('a circle of dependencies is found from outside it, and a shared dependency is none', () => {
  const graph: Record<string, string[]> = { top: ['l', 'r'], l: ['base'], r: ['base'], in: ['a'], a: ['b'], b: ['a'] };
  expect(findTaskDependencyCycle('top', (label) => graph[label])).toBeNull();
  expect(findTaskDependencyCycle('in', (label) => graph[label])).toEqual(['a', 'b', 'a']);
});

/**
 * The value of `name` looks like a reference, to show that inserted text is not resolved again.
 */
const context: TaskVariableContext = {
  workspaceFolder: 'C:\\work',
  file: 'C:\\work\\src\\a.test.ts',
  relativeFile: 'src\\a.test.ts',
  pathSeparator: '\\',
  env: { Path: 'bin' },
  envCaseInsensitive: true,
  inputs: { name: '${file}' },
};

// `constructor` and `toString` are inherited by plain objects and must not count as set. In the
// last row the first failing reference is the one reported.
test.each<[string, Partial<TaskVariableContext>, object]>([
  ['${relativeFileDirname}${/}${fileBasenameNoExtension} ${fileExtname}', {}, { value: 'src\\a.test .ts' }],
  ['${workspaceFolderBasename} ${fileDirname}', {}, { value: 'work C:\\work\\src' }],
  ['${env:PATH}${env:constructor} ${input:name}', {}, { value: 'bin ${file}' }],
  ['${env:PATH}', { envCaseInsensitive: false }, { value: '' }],
  ['${file}', { relativeFile: null }, { reason: 'file-unavailable', variable: 'file' }],
  ['${input:toString}', {}, { reason: 'input-missing' }],
  ['${config:a} ${input:gone}', {}, { reason: 'unsupported', variable: 'config:a' }],
])('%s with %j gives %j', (text, changes, expected) => {
  expect(resolveTaskVariables(text, { ...context, ...changes })).toMatchObject(expected);
});
