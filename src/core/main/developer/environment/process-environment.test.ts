/*
 * Checks how a dotenv text is parsed, how layers of variables are merged, and how a launch finds
 * or refuses its file. The parser and the merge are tested on plain strings and objects. The last
 * test builds real project folders and goes the whole way from a file name to the merged
 * environment.
 */
import { symlinkSync } from 'node:fs';
import { expect, test } from 'vitest';
import { testProject } from '../run/testing.ts';
import { parseDotenv } from './dotenv.ts';
import { MAX_DOTENV_FILE_BYTES, MAX_DOTENV_KEYS, MAX_TOTAL_ENV_BYTES } from './limits.ts';
import { composeProcessEnvironment, resolveProcessEnvironmentPlan } from './process-environment.ts';

test('a dotenv file is read line by line', () => {
  const lines = [
    '\uFEFF# note',
    ' ',
    'export  A = a#b',
    'B=a #b',
    'C= #c',
    String.raw`D="x\n# \\n"`,
    String.raw`E='x\n'`,
    'F=1',
    'F==2',
    '__proto__=p',
  ];
  const parsed = parseDotenv(lines.join('\r\n'));
  // Comparing entries shows "__proto__" as an own key, and the order too. The later F wins, and
  // only its first equals sign separates, which leaves "=2".
  expect(parsed.ok && Object.entries(parsed.entries)).toEqual([
    ['A', 'a#b'],
    ['B', 'a'],
    ['C', '#c'],
    ['D', 'x\n# \\n'],
    ['E', 'x\\n'],
    ['F', '=2'],
    ['__proto__', 'p'],
  ]);
});

// Lines count from 1 and empty ones count too, hence 2 for the key after a line break. The long
// value has 30,000 characters, below that limit, but takes 90,000 bytes in UTF-8, above the 65,536
// allowed.
test.each([
  ['invalid-line', '=1', 1],
  ['invalid-line', 'A=\0', 1],
  ['invalid-key', '\nexport\tA=1', 2],
  ['unterminated-quote', 'A="1" # note', 1],
  ['value-too-long', `A=${'界'.repeat(30_000)}`, 1],
  [
    'too-many-keys',
    Array.from({ length: MAX_DOTENV_KEYS + 1 }, (_, index) => `K${index}=`).join('\n'),
    MAX_DOTENV_KEYS + 1,
  ],
])('a dotenv file is refused for %s', (failure, text, line) => {
  expect(parseDotenv(text)).toEqual({ ok: false, failure, line });
});

test('on Windows a later layer replaces a name in any spelling', () => {
  // The layers are inherited, file and explicit, in this order. The undefined variable is not
  // counted as inherited.
  const layers = [{ Path: 'old', unset: undefined }, { path: 'new' }, {}] as const;
  expect(composeProcessEnvironment(...layers, true)).toMatchObject({
    facts: { inheritedKeyCount: 1, overriddenByEnvFile: 1 },
  });
  expect(composeProcessEnvironment(...layers, true)?.env).toEqual({ path: 'new' });
  expect(composeProcessEnvironment(...layers)?.env).toEqual({ Path: 'old', path: 'new' });
  // The value alone is as long as the whole limit, so its name takes the total over it.
  expect(composeProcessEnvironment({}, {}, { A: 'x'.repeat(MAX_TOTAL_ENV_BYTES) })).toBeNull();
});

test('a launch takes its file from inside the root only, and a failure names the file but none of its text', async () => {
  const outside = testProject({ '.env': 'A=1' });
  const { root, at, authorize } = testProject({
    '.env': 'B=file\nC=file',
    'sub/bad': 'A=1\n\nsecret!=1',
    big: '#'.repeat(MAX_DOTENV_FILE_BYTES + 1),
  });
  // The link lies inside the root and its target outside, so a check of the written path alone
  // would accept it.
  symlinkSync(outside.at('.env'), at('link'));
  const plan = (envFile: string) =>
    resolveProcessEnvironmentPlan({
      workspaceRoot: root,
      envFile,
      inheritedEnv: { A: 'host', B: 'host' },
      explicitEnv: { C: 'own' },
      authorize,
    });
  // B shows that the file beats the inherited value, C that an explicit one beats the file.
  for (const file of ['.env', at('.env')]) expect((await plan(file)).env).toEqual({ A: 'host', B: 'file', C: 'own' });

  const refusals = {
    '../.env': 'UNAUTHORIZED',
    [outside.at('.env')]: 'UNAUTHORIZED',
    link: 'UNAUTHORIZED',
    sub: 'MISSING',
    none: 'MISSING',
    big: 'TOO_LARGE',
  };
  for (const [file, code] of Object.entries(refusals))
    await expect(plan(file), file).rejects.toMatchObject({ code: `VORN_ENV_FILE_${code}` });
  // The pattern is anchored at both ends, so the message can't carry any of the refused line.
  await expect(plan('sub/bad')).rejects.toThrow(/^Env file is invalid \(invalid-key at line 3\): sub\/bad$/);
});
