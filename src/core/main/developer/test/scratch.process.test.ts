/*
 * Runs real vitest, jest and playwright over sources full of awkward test names, to see whether
 * each test found by javascriptTests can be run alone by its selector. Each test builds a source
 * from shared pieces, starts a host with that project, installs the runner and hands over to
 * marks. There the file is run once as a whole and then once per found test. The verdicts go to a
 * text file in /tmp rather than into assertions, so that file has to be read after the run.
 */
import { test } from 'vitest';
import { writeFileSync } from 'node:fs';
import { javascriptTests } from '#core/shared/developer/test/javascript-tests.ts';
import { startTestingHost } from './testing/test-host.ts';
import { installPackages } from './testing.ts';
/**
 * Adds one JSON line per call; the file is not emptied between runs.
 */
const say = (x: unknown) => writeFileSync('/tmp/dbg-marks.txt', JSON.stringify(x) + '\n', { flag: 'a' });
const manifest = (runner: string, rest = {}) => JSON.stringify({ devDependencies: { [runner]: '*' }, ...rest });
/**
 * Names that break careless matching: quotes, regular expression signs, double and trailing
 * blanks. Some differ only in where the suite ends, such as 'a' holding 'b' beside a plain 'a b',
 * and 'a b' is also the start of 'a b c'. A selector that matches loosely runs more than one of
 * them.
 */
const ODD = (test = 'test', describe = 'describe') => `
class Cart {}
const TITLE = 'from a name';
const rows = [['a', 1], ['b', 2]];
${describe}("user's cart", () => {
  ${test}("doesn't fail", () => {});
  ${test}('costs $5.00 (incl. 10% off)', () => {});
  ${test}('a+b|c [x] {y} ^z$', () => {});
  ${test}(\`in backquotes \${TITLE}\`, () => {});
  ${describe}(\`nested \${1 + 1}\`, () => {
    ${test}('a b', () => {});
  });
});
${describe}('user', () => { ${test}("s cart doesn't fail", () => {}); });
${describe}('a', () => { ${test}('b', () => {}); });
${test}('a b', () => {});
${test}('a b c', () => {});
${test}('trailing blank ', () => {});
${test}('two  blanks', () => {});
${test}('ünï ☂ 日本', () => {});
${test}('quote " and \\' and \\\\ back', () => {});
${test}(TITLE, () => {});
${test}('x' + ' joined', () => {});
`;
/**
 * Uses Cart and rows, which ODD declares, so it must be joined to a source that holds ODD.
 */
const MORE = `
describe(Cart, () => { test('by class', () => {}); });
describe(Cart.name, () => { test('by class name', () => {}); });
test.each(rows)('row %s is %d', (a, b) => {});
test.each\`
  a | b
  \${1} | \${2}
\`('table $a and $b', ({ a, b }) => {});
describe.each([1, 2])('suite %i', (n) => { test('in each', () => {}); test.each(['p', 'q'])('deep %s', () => {}); });
test('row a', () => {});
test.todo('later');
test.skip('skipped', () => {});
it('100% $& $1 %s', () => {});
`;
/**
 * The body under test.fails throws on purpose: vitest counts such a test as passed because it
 * fails.
 */
const VITEST_ONLY = `
describe.concurrent('side by side', () => { test('c', () => {}); });
test.for([['a', 1]])('for %s', () => {});
test.extend({})('extended', () => {});
test('with options', { timeout: 5000 }, () => {});
describe('fails', () => { test.fails('as expected', () => { throw new Error('x'); }); });
`;
const JEST_ONLY = `
test.concurrent('side by side', async () => {});
test.failing('as expected', () => { throw new Error('x'); });
fit.name;
xtest('not now', () => {});
`;
/**
 * The candidates are the same list in the whole run and in each single run; only the selector
 * changes, from null to that of one test.
 */
async function marks(project: any, runner: string, file: string, source: string) {
  const all = javascriptTests(source);
  const whole = await project.run(runner, file, null, {
    candidates: all.map(({ startLine, selector }) => ({ line: startLine, selector })),
  });
  say([runner, 'whole', whole.counts, 'marks', all.length]);
  for (const [name, node] of Object.entries(whole.tests) as any)
    if (node.status !== 'passed') say(['  ', name, node.status, node.message?.slice(0, 200)]);
  for (const one of all) {
    const candidates = all.map(({ startLine, selector }) => ({ line: startLine, selector }));
    const result = await project
      .run(runner, file, one.selector, { candidates })
      .catch((e: Error) => ({ counts: e.message, tests: {} }));
    const names = Object.keys(result.tests);
    const c = result.counts;
    // Exactly one test must have passed. A selector that reaches two rows of a table gives passed
    // 2 and is marked ODD.
    const good = c.passed === 1 && !c.failed && !c.errored;
    say([
      good ? 'ok ' : 'ODD',
      runner,
      one.name,
      names.length === 1 && names[0] === one.name ? '' : names.slice(0, 4),
      good ? '' : c,
      good ? '' : (Object.values(result.tests)[0] as any)?.message?.slice(0, 200),
    ]);
  }
}
/**
 * 900 000 ms is 15 minutes for each runner, since packages are installed and the runner is started
 * once for every found test.
 */
const LONG = 900_000;
test(
  'vitest',
  async () => {
    const source = `import { describe, expect, it, test } from 'vitest';${ODD()}${MORE}${VITEST_ONLY}`;
    const project = await startTestingHost({
      'package.json': manifest('vitest', { type: 'module' }),
      'a.test.js': source,
    });
    installPackages(project.realFolder, 'vitest');
    await project.select('node');
    await marks(project, 'vitest', 'a.test.js', source);
  },
  LONG,
);
test(
  'jest',
  async () => {
    // Jest provides describe and test as globals, so no import is put in front.
    const source = `${ODD()}${MORE}${JEST_ONLY}`;
    const project = await startTestingHost({ 'package.json': manifest('jest'), 'a.test.js': source });
    installPackages(project.realFolder, 'jest');
    await project.select('node');
    await marks(project, 'jest', 'a.test.js', source);
  },
  LONG,
);
test(
  'playwright',
  async () => {
    // Only test is taken from the package, so suites are written as test.describe. The shared MORE
    // cases are left out here.
    const source = `const { test } = require('@playwright/test');${ODD('test', 'test.describe')}`;
    const project = await startTestingHost({ 'package.json': manifest('@playwright/test'), 'a.spec.js': source });
    installPackages(project.realFolder, '@playwright/test');
    await project.select('node');
    await marks(project, 'playwright', 'a.spec.js', source);
  },
  LONG,
);
