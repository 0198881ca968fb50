/*
 * Checks how a session treats what its adapter sends: feature answers are bounded or refused,
 * stack frames and evaluations are normalized, and profile files are taken only under strict
 * conditions. The profile tests share a helper that plays the adapter and announces a file in the
 * owner's private directory as soon as a profile is started. The files themselves are written by
 * the tests, which decide whether a stop succeeds.
 */
import { mkdirSync, renameSync, existsSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { MAX_DEBUG_EVALUATE_RESULT_CHARS, MAX_DEBUG_FEATURE_ITEMS } from '#contracts/shared/debug/limits.ts';
import { boundDebugFeatureResult } from './feature-requests.ts';
import { readEvaluation, readStackTrace } from './inspection.ts';
import { DapProfileOwner } from './profile-owner.ts';

/**
 * One object used under two keys, for the row that refuses a repeated reference.
 */
const shared = {};
/**
 * Exactly at the limit for one text, so a single added character exceeds it.
 */
const longest = 'x'.repeat(MAX_DEBUG_EVALUATE_RESULT_CHARS);

// The row with nine texts holds none that is too long by itself; they are refused for their sum.
// The deep value nests 13 records.
test.each<[string, unknown, string]>([
  ['a list as its root', [], 'response root'],
  ['too deep a value', JSON.parse(`${'{"a":'.repeat(13)}1${'}'.repeat(13)}`), 'structural limits'],
  ['too long a text', { text: `${longest}x` }, 'byte limits'],
  ['too many texts', { texts: Array.from({ length: 9 }, () => longest) }, 'byte limits'],
  ['too long a list', { list: Array.from({ length: MAX_DEBUG_FEATURE_ITEMS + 1 }, () => 0) }, 'item limits'],
  ['one record twice', { first: shared, second: shared }, 'Invalid DAP feature response'],
  ['too long a key', { ['k'.repeat(257)]: 1 }, 'response key'],
])('a feature’s answer with %s is refused', (_name, answer, message) => {
  expect(() => boundDebugFeatureResult(answer)).toThrow(message);
});

test('an adapter’s answers are read with suspicion', async () => {
  // It has to be parsed from text: `JSON.parse` makes `__proto__` an ordinary own key, whereas an
  // object literal would set the prototype.
  const hostile = '{"__proto__":{"polluted":true},"list":[1,null]}';
  expect(JSON.stringify(boundDebugFeatureResult(JSON.parse(hostile)))).toBe(hostile);
  // The null and the frame without an id are dropped, while id 0 counts as valid. A name or line
  // of the wrong type becomes an empty text or 0. Only an absolute path with no source reference
  // becomes `filePath`; the others are kept as `source`.
  const stackFrames = [
    null,
    { name: 'without id' },
    { id: 0, name: 'a', line: 2, source: { path: '/w/a.js', sourceReference: 0 } },
    { id: 1, name: 7, line: 'x', source: { path: '/w/b.js', name: 'b.js', sourceReference: 9 } },
    { id: 2, source: { path: 'libc/start.c' } },
  ];
  expect(await readStackTrace(async () => ({ stackFrames }), 0)).toEqual([
    { id: 0, name: 'a', line: 2, column: 0, filePath: '/w/a.js' },
    { id: 1, name: '', line: 0, column: 0, source: 'b.js', sourceReference: 9 },
    { id: 2, name: '', line: 0, column: 0, source: 'libc/start.c' },
  ]);
  // One character over the limit is cut off and the result marked as truncated, where a feature's
  // answer would be refused.
  const evaluated = await readEvaluation(async () => ({ result: `${longest}x` }), 'x', undefined, 'repl');
  expect([evaluated.result.length, evaluated.truncated]).toEqual([longest.length, true]);
});

const NAME = 'vscode-js-profile-0123abcd';

/** An owner whose adapter announces this for every profile. */
async function announcing(name = NAME, type = 'cpu') {
  // Holds the commands sent to the adapter, except `evaluate`.
  const sent: string[] = [];
  // The callback uses `directory`, which is assigned further down. That works because no profile
  // is started before the helper returns.
  const owner = new DapProfileOwner({
    current: () => true,
    ending: () => undefined,
    async request(command) {
      if (command !== 'evaluate') sent.push(command);
      if (command === 'startProfile') owner.event('profileStarted', { file: join(directory, name), type });
    },
  });
  onTestFinished(() => owner.dispose());
  const directory = (await owner.environment()).TMPDIR!;
  return { owner, sent, directory, file: join(directory, name) };
}

// The rows leave the directory, add a ninth digit, use upper case, or announce a heap profile
// where a CPU profile was asked for.
test.each([[`../${NAME}`], [`${NAME}0`], [NAME.toUpperCase()], [NAME, 'heap']])(
  'a profile announced as %s is not taken',
  async (...announced) => {
    const { owner, sent } = await announcing(...announced);
    await expect(owner.start('cpu')).rejects.toThrow('did not announce an authorized profile artifact');
    // A refused profile is still stopped, so the adapter doesn't go on collecting it.
    expect(sent).toEqual(['startProfile', 'stopProfile']);
  },
);

test('a profile is published only when it is a whole file of its own, and a stop may be tried again', async () => {
  const { owner, sent, directory, file } = await announcing();
  await owner.start('cpu');
  // The adapter reports that the profiler has ended by itself, which is why no `stopProfile`
  // appears among the sent commands below.
  owner.event('profilerStateUpdate', { running: false });
  writeFileSync(join(directory, 'other'), '{}');
  // The target holds valid JSON in the same directory, so only the link can be the reason for the
  // refusal.
  symlinkSync('other', file);
  await expect(owner.stop()).rejects.toThrow('not a regular owned file');
  rmSync(file);
  writeFileSync(file, '{"nodes":');
  await expect(owner.stop()).rejects.toThrow(SyntaxError);
  writeFileSync(file, '{"nodes":[]}');
  // Two failed stops have not used up the profile: the third finds a whole file and publishes it
  // with its extension added.
  expect(await owner.stop()).toMatchObject({ kind: 'cpu', path: `${file}.cpuprofile` });
  expect(sent).toEqual(['startProfile']);
});

test('another directory in the place of the private one is neither read nor removed', async () => {
  const { owner, directory, file } = await announcing();
  // The path stays the same but now names another directory, so comparing paths alone would not
  // notice the swap.
  renameSync(directory, `${directory}.moved`);
  mkdirSync(directory);
  // The owner leaves the replacement alone, so the test has to remove both directories itself.
  onTestFinished(() => [directory, `${directory}.moved`].forEach((each) => rmSync(each, { recursive: true })));
  expect(() => owner.authorize(file)).toThrow('Profile directory identity changed');
  await owner.dispose();
  expect(existsSync(directory)).toBe(true);
});
