/*
 * Drives Vitest, Jest and Playwright as real processes through a testing host, on small projects
 * written out for each test. A test installs the packages it names, selects Node and then runs,
 * debugs or stops a file. The checks cover counts, locations, compared values, coverage and what
 * is left on disk. The sources are laid out by line, so an added or removed line in them shifts
 * the numbers that are expected further down.
 */
import { existsSync, readFileSync } from 'node:fs';
import { describe, expect, test } from 'vitest';
import { processesWith } from '#test/driver/processes.ts';
import { apiOf } from '../../bootstrap/testing.ts';
import { startTestingHost } from './testing/test-host.ts';
import { installPackages } from './testing.ts';

/**
 * The version is any, and further fields such as type or jest settings are merged into the same
 * manifest.
 */
const manifest = (runner: string, rest = {}) => JSON.stringify({ devDependencies: { [runner]: '*' }, ...rest });
const MATH = `describe('math', () => {
  test('adds (1.0)', async () => {
    const sum = add(1, 2);
    await new Promise((resolve) => setTimeout(resolve, 1));
    expect(sum).toBe(3);
  });
  test('adds (1.0) badly', () => expect({ sum: add(1, 1) }).toEqual({ sum: 3 }));
  test.skip('later', () => {});
});`;

/**
 * Packages go into the real folder before Node is selected; a test that leaves out a package gets
 * a project without it.
 */
async function startWith(files: Record<string, string>, ...packages: string[]) {
  const project = await startTestingHost(files);
  installPackages(project.realFolder, ...packages);
  await project.select('node');
  return project;
}

describe('Vitest', { timeout: 120_000 }, () => {
  const IMPORT = `import { describe, expect, test } from 'vitest';`;
  // Several files are traps. The one below x ends in the same path as the main test file and has a
  // test of the same full name that fails. The name of -import.test.js looks like an option. The
  // endless test has a time limit of 0, which turns the limit off, so it has to be stopped.
  const FILES = {
    'packages/a/package.json': manifest('vitest', { type: 'module' }),
    'packages/a/vitest.config.js':
      'export default { test: { testTimeout: 1500, coverage: { thresholds: { autoUpdate: true, lines: 100, functions: 1, "src/*.js": { lines: 100 } } } } };',
    'packages/a/src/m.js':
      'export function add(a, b) {\n  return a + b;\n}\nexport function never() {\n  return 0;\n}\n',
    'packages/a/tests/m.test.js': `${IMPORT} import { add } from '../src/m.js';\n${MATH}`,
    'packages/a/x/tests/m.test.js': `${IMPORT} test('math adds (1.0)', () => expect(1).toBe(2));`,
    'packages/a/-import.test.js': `import './missing.js';`,
    'packages/a/reject.test.js': `${IMPORT} test('ok', async () => { Promise.reject(new Error('nobody caught me')); await new Promise((r) => setTimeout(r, 50)); });`,
    'packages/a/endless.test.js': `${IMPORT} test('waits', async () => { console.log('waiting'); await new Promise(() => {}); }, 0);`,
    'packages/a/values.test.js': `${IMPORT}
test('kinds', () => expect(1).toBe('1'));
test('texts', () => expect('low water').toBe('high water'));
test('long lists', () => expect(Array(40).fill(0)).toEqual([...Array(39).fill(0), 7]));
test('nothing', () => { throw new Error('- Expected'); });`,
    'packages/a/twins.test.js': `${IMPORT}
test('twin', () => expect(1).toBe(2));
test.each([1, 2])('twin', () => {});
const extended = test.extend({});
extended('hidden', () => expect(1).toBe(2));
test.each([
  [1],
])(String('told late'), () => {});`,
    'src/m.js': 'export {};',
  };
  const FILE = 'packages/a/tests/m.test.js';

  test('finds files, runs one test and its file, and covers the source of its own package', async () => {
    const { api, folder, at, run, reportFolders } = await startWith(FILES, 'vitest', '@vitest/coverage-v8');
    const found = await api.devTestDiscover(folder);
    // Seven test files lie below packages/a; the plain sources are not among them.
    expect(found).toHaveLength(7);
    expect(found).toContainEqual({ path: FILE, runner: 'vitest' });

    const one = await run('vitest', FILE, 'math adds (1.0)', {
      candidates: [{ line: 3, selector: 'math adds (1.0)' }],
      coverage: true,
    });
    // No failure means that neither the longer title "adds (1.0) badly" nor the test of the same
    // name below x was run. The tests left out are not reported as skipped either.
    expect(one.counts).toEqual({ passed: 1, failed: 0, skipped: 0, errored: 0 });
    expect(one.tests['math > adds (1.0)']?.location).toEqual({ path: FILE, line: 3 });

    const all = await run('vitest', FILE, null, { coverage: true, repeat: { seed: 7, parallelism: 2 } });
    expect(all.counts).toEqual({ passed: 1, failed: 1, skipped: 1, errored: 0 });
    // The id must stay the same whether a test runs alone or with its file.
    expect(all.tests['math > adds (1.0)']?.id).toBe(one.tests['math > adds (1.0)']?.id);
    const bad = all.tests['math > adds (1.0) badly'];
    expect(bad?.stack?.[0]?.location).toEqual({ path: FILE, line: 8 });
    expect(bad?.assertion).toEqual({ expected: '{\n  "sum": 3,\n}', actual: '{\n  "sum": 2,\n}' });
    // One file is expected, so src/m.js at the root stays out although it has the same name below
    // its folder. The 0 is an index into the files of the report.
    expect(all.coverage).toMatchObject({ currentFiles: [0], report: { files: [{ path: 'packages/a/src/m.js' }] } });
    expect(all.coverage?.report.files[0]?.lines).toContainEqual({ line: 5, hits: 0 });
    const settings = 'packages/a/vitest.config.js';
    // Half of the functions are covered against a threshold of 1, and autoUpdate would make Vitest
    // write the higher figure into this file. The settings of the project must come through
    // unchanged.
    expect(readFileSync(at(settings), 'utf8')).toBe(FILES[settings]);
    expect(reportFolders()).toEqual([]);
  });

  test('a bad import and an unhandled rejection are errors; coverage needs its provider', async () => {
    const { run, prepare } = await startWith(FILES, 'vitest');
    const broken = await run('vitest', 'packages/a/-import.test.js');
    // The file has no test to blame, so the error stands under the name of the file.
    expect(broken.tests['-import.test.js']).toMatchObject({
      status: 'errored',
      message: expect.stringContaining('missing.js'),
    });
    const rejected = await run('vitest', 'packages/a/reject.test.js');
    // The test itself passes, and the rejection that nobody handled counts separately as an error
    // of the file.
    expect(rejected.counts).toMatchObject({ passed: 1, errored: 1 });
    expect(rejected.tests['reject.test.js']?.message).toContain('nobody caught me');
    // JSON writes an escape character as this text, so its absence shows that no colour codes got
    // into the result.
    expect(JSON.stringify(rejected)).not.toContain('\\u001b');
    // This project was started without the coverage package, so the request fails at prepare,
    // before anything runs.
    await expect(prepare('vitest', FILE, null, { coverage: true })).rejects.toThrow('test_coverage_unavailable');
  });

  test('a failure has the values that were compared', async () => {
    const { run } = await startWith(FILES, 'vitest');
    const { tests } = await run('vitest', 'packages/a/values.test.js');
    // Strings keep their quotes; otherwise "1" and 1 would look equal.
    expect(tests['kinds']?.assertion).toEqual({ expected: '"1"', actual: '1' });
    expect(tests['texts']?.assertion).toEqual({ expected: '"high water"', actual: '"low water"' });
    // The long list is cut at its start, so the last element, which is the one that differs,
    // remains visible.
    expect(tests['long lists']?.assertion?.expected).toMatch(/^…\n {2}0,\n.* {2}7,\n\]$/s);
    // The message looks like a line of a diff, but the error was thrown by hand and must not yield
    // compared values.
    expect(tests['nothing']).toMatchObject({ status: 'failed', message: 'Error: - Expected' });
    expect(tests['nothing']?.assertion).toBeUndefined();
    // Only their lines tell these apart.
    const second = await run('vitest', 'packages/a/twins.test.js', 'twin (2)');
    // The two passes are the two rows of the second twin. The first twin would have failed.
    expect(second.counts).toEqual({ passed: 2, failed: 0, skipped: 0, errored: 0 });
    // The title is an expression and not a literal, so the selector is its source text.
    const late = await run('vitest', 'packages/a/twins.test.js', "String('told late')");
    expect(late.counts).toEqual({ passed: 1, failed: 0, skipped: 0, errored: 0 });
  });

  test('a token serves its page once; stop, cleanup and quit leave nothing', async () => {
    const project = await startWith(FILES, 'vitest');
    const { api, folder, prepare, launch, finish, reportFolders } = project;
    // Waiting for the output makes sure that the test is running before a step below stops it.
    const start = async () => {
      const token = await prepare('vitest', 'packages/a/endless.test.js');
      const terminal = await launch(token);
      await terminal.prints('waiting');
      return { token, terminal };
    };
    const runToken = await prepare('vitest', FILE);
    const other = apiOf(project.openWindow(folder));
    // The token was prepared for the first window, so a second one cannot start it, even on the
    // same folder.
    await expect(other.ptyCreate({ cols: 80, rows: 24, launch: { runToken } })).rejects.toBeDefined();
    // This run was never launched, so it is dropped by hand to leave no report folder behind.
    await api.devTestCleanup(runToken);

    const stopped = await start();
    // The first launch used the token up.
    await expect(launch(stopped.token)).rejects.toBeDefined();
    api.ptyKill(stopped.terminal.id);
    // A killed terminal has no exit code, and a cancelled run reports no tests.
    expect(await finish(stopped.token, null, 'cancelled')).toMatchObject({ outcome: 'cancelled', roots: [] });

    const dropped = await start();
    // Cleanup of a live run must also end its process, which the wait for the exit below confirms.
    await api.devTestCleanup(dropped.token);
    await dropped.terminal.exit();
    expect(reportFolders()).toEqual([]);

    // The third run is left going on purpose, so that quitting has a process to end.
    await start();
    await project.quit();
    await project.nothingLeft();
    expect(reportFolders()).toEqual([]);
  });

  test('a test that waits at a breakpoint beyond its time limit passes', async () => {
    const { debug } = await startWith(FILES, 'vitest');
    const { stop, result } = await debug('vitest', FILE, 'math adds (1.0)', 5, 2000);
    expect(stop).toMatchObject({ line: 5, values: { sum: '3' } });
    expect(result.counts).toEqual({ passed: 1, failed: 0, skipped: 0, errored: 0 });
  });
});

describe('Jest', { timeout: 120_000 }, () => {
  // The settings ask for coverage and demand 100 percent of lines, which m.js cannot reach because
  // never is not called.
  const FILES = {
    'web/package.json': manifest('jest', {
      jest: { testTimeout: 1500, collectCoverage: true, coverageThreshold: { global: { lines: 100 } } },
    }),
    'web/m.js': 'exports.add = (a, b) => a + b;\nexports.never = () => {\n  return 0;\n};\n',
    'web/m.test.js': `const { add } = require('./m.js');\n${MATH}`,
    'web/-import.test.js': `require('./missing.js');`,
  };

  test('runs with lines, compared values and coverage; a bad import is an error', async () => {
    const { run } = await startWith(FILES, 'jest');
    // The settings collect coverage in any case, so the counts have to be right whether or not the
    // run asks for it.
    for (const coverage of [true, false]) {
      const one = await run('jest', 'web/m.test.js', 'math adds (1.0)', { coverage });
      expect(one.counts).toEqual({ passed: 1, failed: 0, skipped: 0, errored: 0 });
    }
    const all = await run('jest', 'web/m.test.js', null, { coverage: true });
    expect(all.counts).toEqual({ passed: 1, failed: 1, skipped: 1, errored: 0 });
    // Jest prints objects without quotes and trailing commas, unlike the Vitest values above.
    expect(all.tests['math > adds (1.0) badly']).toMatchObject({
      location: { path: 'web/m.test.js', line: 8 },
      assertion: { expected: '{\n  sum: 3\n}', actual: '{\n  sum: 2\n}' },
    });
    expect(JSON.stringify(all)).not.toContain('\\u001b');
    // The test file itself is not listed as covered source.
    expect(all.coverage?.report.files.map(({ path }) => path)).toEqual(['web/m.js']);
    expect((await run('jest', 'web/-import.test.js')).tests['-import.test.js']?.message).toContain('missing.js');
  });

  test('debugs one test, which outlasts its time limit', async () => {
    const { debug } = await startWith(FILES, 'jest');
    // As with Vitest, 2000 is beyond the limit of 1500 in the settings.
    const { stop, result } = await debug('jest', 'web/m.test.js', 'math adds (1.0)', 5, 2000);
    expect(stop).toMatchObject({ line: 5, values: { sum: '3' } });
    expect(result.counts).toEqual({ passed: 1, failed: 0, skipped: 0, errored: 0 });
  });
});

describe('Playwright', { timeout: 120_000 }, () => {
  const IMPORT = `const { test, expect } = require('@playwright/test');`;
  // The failing test attaches one file from its output folder and one from outside it. The second
  // spec file has a path that ends like the first.
  const FILES = {
    'package.json': manifest('@playwright/test'),
    'playwright.config.js': `module.exports = { testDir: 'e2e', use: { trace: 'on' }, projects: [{ name: 'main' }] };`,
    'e2e/a.spec.js': `${IMPORT}
test.describe('shop', () => {
  test('opens', () => {
    const price = 3;
    expect(price).toBe(3);
  });
  test('opens twice', () => {});
  test('sells', async ({}, info) => {
    require('node:fs').writeFileSync(info.outputPath('shot.png'), 'picture');
    info.attachments.push({ name: 'shot', path: info.outputPath('shot.png'), contentType: 'image/png' });
    info.attachments.push({ name: 'outside', path: require.resolve('../package.json'), contentType: 'text/plain' });
    expect(1).toBe(2);
  });
});`,
    'e2e/x/e2e/a.spec.js': `${IMPORT}\ntest('other', () => {});`,
  };

  test('lists, runs, keeps what a failure attached, and opens its trace', async () => {
    const { api, folder, run, prepare, launch, finish, reportFolders, quit } = await startWith(
      FILES,
      '@playwright/test',
    );
    const listed = await run('playwright', 'e2e/a.spec.js', null, { playwright: { mode: 'list' } });
    expect(listed.note).toMatch(/^Collected/);
    // Listing covers the whole project although one file was named, so the test in the nested file
    // appears too.
    expect(listed.roots.map(({ name, location }) => [name, location?.path, location?.line])).toEqual([
      ['[main] shop > opens', 'e2e/a.spec.js', 3],
      ['[main] shop > opens twice', 'e2e/a.spec.js', 7],
      ['[main] shop > sells', 'e2e/a.spec.js', 8],
      ['[main] other', 'e2e/x/e2e/a.spec.js', 2],
    ]);

    const { counts, tests, artifacts = [] } = await run('playwright', 'e2e/a.spec.js');
    // Three tests ran, so the nested file with the similar path was left out this time.
    expect(counts).toEqual({ passed: 2, failed: 1, skipped: 0, errored: 0 });
    expect(tests['shop > [main] sells']?.assertion).toEqual({ expected: '2', actual: '1' });
    // Artifacts carry the name of their file, so the attachment called outside would show up as
    // package.json.
    expect(artifacts.map(({ name }) => name)).not.toContain('package.json');
    const shot = await api.devTestArtifact(folder, artifacts.find(({ kind }) => kind === 'image')!.id);
    // The content is plain text, so the kind cannot come from the bytes.
    expect(shot).toEqual({ kind: 'image', name: 'shot.png', base64: btoa('picture') });

    // The settings record a trace for each test, so the run above has left one to open.
    const traceRef = artifacts.find(({ kind }) => kind === 'trace')!.id;
    const token = await prepare('playwright', 'e2e/a.spec.js', null, { playwright: { mode: 'trace', traceRef } });
    const viewer = await launch(token);
    await viewer.prints('Listening on http://127.0.0.1:');
    api.ptyKill(viewer.id);
    // The viewer serves until it is killed, so for a trace the kill counts as completed and not as
    // cancelled.
    expect(await finish(token, null, 'cancelled')).toMatchObject({
      outcome: 'completed',
      note: expect.stringMatching(/^Trace/),
    });
    // Killing the terminal must also end processes that still have this trace on their command
    // line.
    expect(processesWith(traceRef)).toEqual([]);
    await quit();
    expect(reportFolders()).toEqual([]);
    // Output must not go to the default folder of Playwright inside the project.
    expect(existsSync(`${folder}/test-results`)).toBe(false);
  });

  test('debugs one test', async () => {
    const { debug } = await startWith(FILES, '@playwright/test');
    const { stop, result } = await debug('playwright', 'e2e/a.spec.js', 'shop opens', 5);
    expect(stop).toMatchObject({ line: 5, values: { price: '3' } });
    expect(result.counts).toEqual({ passed: 1, failed: 0, skipped: 0, errored: 0 });
  });
});

// The root names both runners and has no settings for them. Each test needs a global from the
// config of its own package, so it passes only if that config is found from the test file.
test('a package that takes its runner from above has settings of its own', { timeout: 120_000 }, async () => {
  const { run } = await startWith(
    {
      'package.json': JSON.stringify({ devDependencies: { vitest: '*', jest: '*' } }),
      'packages/v/package.json': '{"type":"module"}',
      'packages/v/vitest.config.js': 'export default { test: { globals: true } };',
      'packages/v/a.test.js': `test('has globals', () => {});`,
      'packages/j/package.json': '{}',
      'packages/j/jest.config.js': 'module.exports = { globals: { ours: 1 } };',
      'packages/j/src/a.test.js': `test('has ours', () => expect(ours).toBe(1));`,
    },
    'vitest',
    'jest',
  );
  expect((await run('vitest', 'packages/v/a.test.js')).counts).toMatchObject({ passed: 1, errored: 0 });
  expect((await run('jest', 'packages/j/src/a.test.js')).counts).toMatchObject({ passed: 1, failed: 0 });
});
