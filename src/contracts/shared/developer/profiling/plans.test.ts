/*
 * Pins down the rules for profile plans and for the messages that carry them. One valid plan
 * serves as the base; most cases spread a small change over it and expect a check, a comparison or
 * the preview to react. A change that alters the base plan therefore shifts the meaning of many
 * cases at once.
 */
import { expect, test } from 'vitest';
import {
  isDeveloperProfilerSelections,
  isPreparedProfilePresetWire,
  isProfilePlan,
  isProfileRunRequestWire,
  profileCommandPreview,
  type ProfilePlan,
  sameProfilePlan,
} from './plans.ts';

/**
 * The arguments "^$" and "" and the space in the output path are there for the preview test, which
 * expects quotes around them.
 */
const plan: ProfilePlan = {
  contractVersion: 1,
  profiler: 'go-pprof',
  label: 'go',
  command: '/bin/go',
  args: ['test', '^$', '.', ''],
  cwd: '',
  outputPath: 'out/a b.pprof',
  format: 'pprof',
};

// An empty `cwd` means the root, while "." is refused. The list of five intermediate paths is one
// over the limit.
test.each([
  [{}, true],
  [{ intermediatePaths: [] }, true],
  [{ extra: 1 }, false],
  [{ cwd: '.' }, false],
  [{ command: '' }, false],
  [{ outputPath: '../out' }, false],
  [{ format: 'speedscope' }, false],
  [{ intermediatePaths: ['a', 'a'] }, false],
  [{ intermediatePaths: [plan.outputPath] }, false],
  [{ intermediatePaths: ['a', 'b', 'c', 'd', 'e'] }, false],
  [{ postprocess: { command: 'x', args: [], cwd: '' } }, false],
])('a plan with %j is valid: %s', (change, isValid) => {
  expect(isProfilePlan({ ...plan, ...change })).toBe(isValid);
});

test('a preset and a request must hold together', () => {
  // With the profiler changed to "perf", preset and plan are each well formed but no longer agree.
  const preset = { profiler: 'go-pprof', state: 'available', plan, runToken: 't' };
  expect(
    [preset, { ...preset, profiler: 'perf' }, { ...preset, runToken: '' }].map(isPreparedProfilePresetWire),
  ).toEqual([true, false, false]);
  const request = { workspaceRoot: '/p', presetId: 'perf', target: 'a.c', runToken: 't' };
  expect([request, { ...request, target: '/a.c' }, { ...request, plan }].map(isProfileRunRequestWire)).toEqual([
    true,
    false,
    false,
  ]);
});

test('selections are absolute paths of known tools', () => {
  // The Windows path has to pass on every platform; the bare name "perf" fails because it isn't
  // absolute.
  const selections = [{}, { perfExecutable: 'C:\\perf.exe' }, { perfExecutable: 'perf' }, { other: '/bin/x' }];
  expect(selections.map(isDeveloperProfilerSelections)).toEqual([true, true, false, false]);
});

// An empty list of intermediate paths counts as none, whereas the order of arguments matters.
test.each([
  [{ intermediatePaths: [] }, true],
  [{ args: plan.args.toReversed() }, false],
  [{ targetPath: 'a.go' }, false],
  [{ postprocess: { command: 'x', args: [] } }, false],
])('a plan with %j is the same: %s', (change, isSame) => {
  expect(sameProfilePlan(plan, { ...plan, ...change })).toBe(isSame);
});

test('the preview shows every command, with quotes where a token could mislead', () => {
  // The line break in the cancel argument must come out escaped, or the preview would split into
  // six lines instead of five.
  const recorder = { command: 'wpr', startArgs: ['-start'], stopArgs: ['-stop'], cancelArgs: ['a\nb'] };
  expect(profileCommandPreview({ ...plan, recorder, postprocess: { command: 'conv', args: [] } }).split('\n')).toEqual([
    'wpr -start',
    '/bin/go test "^$" . ""',
    'wpr -stop',
    'wpr "a\\nb" (cleanup)',
    'conv → "out/a b.pprof"',
  ]);
});
