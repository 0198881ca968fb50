/*
 * Follows a person through the whole test view: finding tests, running, debugging and stopping
 * them, reading failures, and using coverage. The projects are small but use the real runners,
 * Vitest, Jest, Go, pytest and Playwright, which prepare functions install before the project
 * opens. The tests share one application through openInTurn, and openProject sets the language
 * servers anew each time, so that no test depends on the settings of another. The order of the
 * first and the last test is fixed, as their comments say. Beyond the window, the tests also look
 * at files, processes and a temporary folder of their own.
 */
import { randomUUID } from 'node:crypto';
import { chmodSync, existsSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { installPackages, makeVenv } from '#core/main/developer/test/testing.ts';
import { debugging } from '../../driver/debugging.ts';
import { makeFolder, makeProject } from '../../driver/fixture.ts';
import { processesWith } from '../../driver/processes.ts';
import { projectsInTurn } from '../../driver/projects.ts';
import { startWithOurNode, testing, WITHOUT_SERVERS } from '../../driver/testing.ts';
import { program } from '../../program.ts';

/**
 * Five minutes, because many of the tests install packages and start several runners, one after
 * the other.
 */
const long = { timeout: 300_000 };
const OUR_NODE = `Node.js ${process.versions.node}`;
/**
 * Any version will do: what is really installed is decided by installPackages, and the manifest
 * only has to name the runner so that it is recognised.
 */
const manifest = (...names: string[]): string =>
  JSON.stringify({ devDependencies: Object.fromEntries(names.map((name) => [name, '*'])) });

/** Of the application. */
const temporary = makeFolder();
// Runs after the last test. Several tries are allowed, as a folder that is still being emptied can
// refuse to go at first.
afterAll(() => rmSync(temporary, { recursive: true, force: true, maxRetries: 5 }));
/**
 * The application gets this folder as TMPDIR, so whatever its runs leave behind lies in a place
 * that holds nothing else.
 */
const openInTurn = projectsInTurn((folder) => startWithOurNode(folder, { TMPDIR: temporary }));

/**
 * For the tests that want the servers, given in place of the default settings of openProject.
 */
const WITH_SERVERS = { languageServers: undefined };

/** Most tests need no language servers, and are spared them. */
async function openProject(
  files: Readonly<Record<string, string>>,
  prepare?: (folder: string) => string | void,
  settings: object = WITHOUT_SERVERS.settings,
) {
  const project = await openInTurn(files, prepare);
  // Applied at every opening, not only when they differ, because the application may still have
  // the settings of the test before. It is awaited, so a test never begins with the old ones.
  await project.application.applySettings(settings);
  return project;
}

// The first one: the application starts with this project.
test('opening, discovery and the question for coverage run no file of the project', long, async () => {
  // Made apart from the project, so that writing to it changes nothing that the application
  // watches there. It has to be empty at the end.
  const sprung = makeProject({});
  // The traces carry different names, such as "configuration" or "test", so the list at the end
  // tells which file was run.
  const script = (name: string): string => `require('node:fs').writeFileSync('${sprung}/${name}', '');\n`;
  const python = (name: string): string => `open('${sprung}/${name}', 'w')\n`;
  // Programs that a tool might well start by itself when it finds them: interpreters of the
  // project and wrappers of build tools.
  const programs = ['.venv/bin/python', '.venv/bin/python3', 'node_modules/.bin/node', 'gradlew', 'mvnw'];
  const files = {
    ...Object.fromEntries(programs.map((name, index) => [name, `#!/bin/sh\ntouch ${sprung}/program-${index}\n`])),
    '.venv/pyvenv.cfg': 'home = /usr/bin\nversion = 3.11.2\n',
    'package.json': manifest('vitest'),
    'node_modules/vitest/package.json': '{ "name": "vitest", "version": "5.1.0" }',
    'node_modules/vitest/vitest.mjs': `import fs from 'node:fs';\nfs.writeFileSync('${sprung}/runner', '');\n`,
    'vitest.config.cjs': script('configuration'),
    'a.test.js': `${script('test')}it('a', () => {});\n`,
    'conftest.py': python('conftest'),
    'sitecustomize.py': python('sitecustomize'),
    'pytest_cov.py': python('pytest_cov'),
    'test_b.py': `${python('pytest')}def test_b():\n    pass\n`,
  };
  // The rights are set before the project is opened, since discovery begins with the opening.
  // Files that cannot be executed would leave no trace and make the test pass for nothing.
  const makeExecutable = (folder: string): void => {
    for (const name of programs) chmodSync(join(folder, name), 0o755);
  };
  // The servers are on here, so that what they do on opening is put to the same test.
  const { application } = await openProject(files, makeExecutable, WITH_SERVERS);
  const { page, editing, view, marks, row, ...person } = testing(application);
  await person.showView();
  // Both tests are found although their files would leave a trace when loaded, so they have to be
  // found by reading the text.
  await view.getByText('2 tests in 2 files').waitFor();
  for (const [file, language, toolchain] of [
    ['a.test.js', /Node/, OUR_NODE],
    ['test_b.py', /Python/, /On the PATH/],
  ] as const) {
    await editing.open(file);
    await marks.first().waitFor();
    await page.locator('#statusbar').getByText(/▾/).first().click();
    await page.getByRole('option', { name: language }).click();
    await person.chooseToolchain(toolchain);
    await row(file).hover();
    // Hovering brings up the buttons of the row. The title begins with "Checking" until it is
    // known whether coverage is possible, and only then has everything that might run a file had
    // its chance.
    await row(file).locator('button[aria-label="Run with coverage"]:not([title^="Checking"])').waitFor();
  }
  expect(readdirSync(sprung)).toEqual([]);
});

/**
 * The source has three statements: the condition, the throw and the return. With both tests green
 * the throw is never reached, so 2 of 3 run, which is shown as 66%.
 */
const VITEST = {
  'package.json': manifest('vitest', '@vitest/coverage-v8'),
  'src/tides.js': `export function height(hour) {
  if (hour < 0) {
    throw new RangeError('no such hour');
  }
  return hour * 2;
}
`,
  'src/tides.test.js': `import { describe, expect, it } from 'vitest';
import { height } from './tides.js';

describe('height', () => {
  it('starts at zero', () => {
    expect(height(0)).toBe(0);
  });
  it('rises', () => {
    expect(height(3)).toBe(6);
  });
});
`,
};

test('a mark runs one test; its failure opens under its line; a save makes it green again', long, async () => {
  const { application } = await openProject(VITEST, (folder) =>
    installPackages(folder, 'vitest', '@vitest/coverage-v8'),
  );
  const { page, editing, view, marks, summary, peek, ...person } = testing(application);
  // The marks beside the tests, from top to bottom: first "starts at zero", then "rises".
  const glyphs = () => marks.allTextContents();
  // Clicks into the line, selects its text from the end backwards and types over it. Saving
  // belongs to it, because the marks and the continuous run react to the saved file.
  const replaceLine = async (old: string, text: string): Promise<void> => {
    await editing.text.locator('.cm-line', { hasText: old }).click();
    await page.keyboard.press('End');
    await page.keyboard.press('Shift+Home');
    await editing.type(text);
    await page.keyboard.press('Control+s');
  };

  await editing.open('tides.test.js');
  await expect.poll(glyphs).toEqual(['▷', '▷']);
  // The second mark belongs to "rises". Only this test may run, so the first mark stays as it was.
  await marks.nth(1).click();
  await person.chooseToolchain(OUR_NODE);
  await summary.getByText('1 passed, 0 failed, 0 skipped').waitFor();
  await expect.poll(glyphs).toEqual(['▷', '✓']);

  // A negative hour makes height throw, so the failure comes from the source and not from the
  // comparison in the test.
  await replaceLine('height(3)', 'expect(height(-3)).toBe(6);');
  // The result of "rises" is out of date with the edit, so its tick has to go before anything is
  // run again.
  await expect.poll(glyphs).toEqual(['▷', '▷']);
  await editing.run('Run tests in file');
  await summary.getByText('1 passed, 1 failed').waitFor();
  await expect.poll(glyphs).toEqual(['✓', '×']);
  // Two runs have been made by now, and they share one tab instead of opening one each.
  expect(await editing.tab(/^Test · /).count()).toBe(1);

  await person.showView();
  await view.locator('.testing-summary').getByRole('button', { name: 'rises' }).click();
  await peek.getByText('no such hour').waitFor();
  // The failure is a block between the lines of the editor, so the element just before it has to
  // be the line that failed.
  expect(await peek.evaluate((block) => block.previousElementSibling?.textContent)).toContain('height(-3)');
  await application.takePicture('tests-failure');
  await peek.getByRole('button', { name: /tides\.js:3/ }).click();
  await editing.text.locator('.cm-activeLine', { hasText: 'throw new RangeError' }).waitFor();
  // There is no agent.
  expect(await person.results.getByRole('button', { name: 'Send failures to agent' }).count()).toBe(0);
  await editing.run('Repeat a failed test in another order');
  // A given seed makes the order repeatable. The test fails by itself, so it has to fail in this
  // order too.
  await page.getByRole('dialog').getByRole('textbox').fill('7');
  await page.keyboard.press('Enter');
  await page.getByText('fails in the order of seed 7').first().waitFor();

  // The jump to the source has left another file in front, and replaceLine works on the editor
  // that is visible.
  await editing.tab('tides.test.js').first().click();
  await person.moreAction('Continuous tests');
  // Nothing is started by hand from here: with continuous tests on, the save inside replaceLine
  // has to run both tests.
  await replaceLine('height(-3)', 'expect(height(3)).toBe(6);');
  await summary.getByText('2 passed, 0 failed').waitFor();
  await expect.poll(glyphs).toEqual(['✓', '✓']);
  await expect.poll(() => person.stateOf('src/tides.test.js')).toBe('passed');

  await person.rowAction('src/tides.test.js', 'Run with coverage');
  // The number need only be present in the row, which may keep it hidden.
  await person.row('src/tides.test.js').getByText('66%').waitFor({ state: 'attached' });
  await editing.open('tides.js');
  await page.locator('.cm-coverage-status-uncovered:visible').waitFor();
});

/**
 * Two tests for each of three runners, six in all. "TestFails" and "lists" are made to fail, which
 * leaves four. The Go test with a Cyrillic name and the Python test inside two classes check that
 * unusual names survive the way from report to view.
 */
const MIXED = {
  'web/package.json': manifest('jest'),
  'web/cart.test.js': `test('sums', () => {
  const total = 1 + 2;
  expect(total).toBe(3);
});
test('lists', () => {
  expect({ fruit: 'pear' }).toEqual({ fruit: 'plum' });
});
`,
  'server/go.mod': 'module example.test/server\n\ngo 1.19\n',
  'server/a_test.go': `package server

import "testing"

func TestПривет(t *testing.T) {
}

func TestFails(t *testing.T) {
	t.Fatal("low water")
}
`,
  'tests/test_a.py': `class TestOuter:
    class TestInner:
        def test_c(self):
            depth = 7
            assert depth == 7

def test_d():
    pass
`,
};

function prepareMixedProject(folder: string): void {
  // Jest goes into the folder of its own package, while the Python environment is for the whole
  // project.
  installPackages(join(folder, 'web'), 'jest');
  makeVenv(program('systemPython'), folder);
}

test('Jest, Go and pytest run together; nothing broken or stopped turns green', long, async () => {
  for (const name of ['go', 'pytest'] as const) program(name);
  const { application, folder } = await openProject(MIXED, prepareMixedProject);
  const { view, results, summary, peek, row, stateOf, ...person } = testing(application);
  // The order counts: states reports in it, and the files are later overwritten by their index.
  const files = ['server/a_test.go', 'tests/test_a.py', 'web/cart.test.js'];
  const states = () => Promise.all(files.map(stateOf));
  const press = (name: string) => view.getByRole('button', { name, exact: true }).click();
  const earlierRuns = results.getByRole('option');

  await person.showView();
  await view.getByText('6 tests in 3 files').waitFor();
  await press('Run all');
  // Each runner asks for its toolchain in turn, first Go, then Python, then Node, and the answers
  // have to come in that order.
  for (const toolchain of [/Go /, /\.venv/, OUR_NODE]) await person.chooseToolchain(toolchain);
  // One failed test is enough to make its file failed, though the other one in it passed.
  await expect.poll(states).toEqual(['failed', 'passed', 'failed']);
  await expect.poll(() => view.locator('.testing-counters > span').allTextContents()).toEqual(['4 Passed', '2 Failed']);
  await summary.getByText('4 passed, 2 failed, 0 skipped · 3 files').waitFor();

  await view.getByRole('combobox').selectOption('failed');
  // The filter leaves one test of Go and one of Jest. The files without a failure drop out with
  // theirs.
  await expect
    .poll(() => view.locator('.testing-node.test .testing-node-name').allTextContents())
    .toEqual(['TestFails', 'lists']);
  await row('lists').click();
  await expect
    .poll(() => peek.locator('.test-failure-diff-changed td').allTextContents())
    .toEqual([expect.stringContaining('plum'), expect.stringContaining('pear')]);
  await application.takePicture('tests-mixed');
  await view.getByRole('combobox').selectOption('');
  await press('Rerun failed');
  // One option that is always there, three for the runs of the three files, and two for the files
  // that had a failure.
  await expect.poll(() => earlierRuns.count()).toBe(1 + 3 + 2);
  // The test lies in a class within a class, so running it alone shows that its full address
  // reaches pytest.
  await person.rowAction('test_c', 'Run');
  await summary.getByText('1 passed, 0 failed').waitFor();

  // Each file now imports something that does not exist, yet still contains a test that would
  // pass. A file that cannot be loaded must not count as green because nothing in it failed.
  writeFileSync(
    join(folder, files[0]!),
    'package server\n\nimport "testing"\nimport "nowhere"\n\nfunc TestA(t *testing.T) {}\n',
  );
  writeFileSync(join(folder, files[1]!), 'import nowhere\n\ndef test_d():\n    pass\n');
  writeFileSync(join(folder, files[2]!), "require('nowhere');\ntest('a', () => {});\n");
  for (const file of files) {
    await person.rowAction(file, 'Run');
    // The file's name is part of the pattern, so the summary of the run before cannot answer for
    // this one.
    await summary.getByText(new RegExp(`1 error.*${file}`)).waitFor();
    await results.locator('.test-result-detail', { hasText: 'nowhere' }).first().waitFor();
  }
  // The Python file was green until now, so this also shows that an error replaces an earlier
  // success.
  await expect.poll(states).toEqual(['failed', 'failed', 'failed']);

  // The first test passes at once and the second sleeps for ten minutes, so the run can be
  // cancelled while it holds a result but is not complete.
  writeFileSync(
    join(folder, files[1]!),
    'import time\n\ndef test_a():\n    pass\n\ndef test_b():\n    time.sleep(600)\n',
  );
  await press('Run all');
  // Cancelling has to wait until pytest is the one running, since the other files are run as well.
  await summary.getByText(/Running.*test_a\.py/).waitFor();
  await press('Cancel');
  await summary.getByText('Cancelled').waitFor();
  // The cancelled file counts as not run, neither green from its first test nor failed as before.
  await expect.poll(states).toEqual(['failed', 'not-run', 'failed']);
});

test('lenses debug a Vitest, a Jest and a pytest test; Go says that it has no debugger', long, async () => {
  for (const name of ['go', 'pytest', 'debugpy'] as const) program(name);
  // One second for each test, in the units of both Vitest and Jest. The stop at the breakpoint
  // lasts two, so the tests pass only if debugging sets the limit aside.
  const brief = { testTimeout: 1000 };
  const files = {
    ...MIXED,
    'package.json': VITEST['package.json'],
    'tides.js': VITEST['src/tides.js'],
    'tides.test.js': VITEST['src/tides.test.js'],
    'vitest.config.mjs': `export default ${JSON.stringify({ test: brief })};\n`,
    'web/jest.config.json': JSON.stringify(brief),
  };
  const { application } = await openProject(files, (folder) => {
    prepareMixedProject(folder);
    installPackages(folder, 'vitest');
  });
  const { page, editing, summary, chooseToolchain } = testing(application);
  const { breakAt, stoppedAt } = debugging(application);
  // The lenses stand in the text of the editor, and the first one belongs to the first test or
  // group of tests in the file.
  const debugFirst = () => editing.text.getByText('Debug', { exact: true }).first().click();

  for (const [file, line, toolchain] of [
    ['tides.test.js', 'height(0)', OUR_NODE],
    ['cart.test.js', 'expect(total)', undefined],
    ['test_a.py', 'assert depth', /\.venv/],
  ] as const) {
    await editing.open(file);
    // The breakpoint is set before the start, since the test would otherwise be over before it
    // could be stopped.
    await breakAt(line);
    await debugFirst();
    if (toolchain) await chooseToolchain(toolchain);
    await stoppedAt(line);
    // Longer than these projects give a test.
    await page.waitForTimeout(2000);
    // Lets the program go on. The test has to pass as if it had never been held.
    await page.keyboard.press('F5');
    await page.locator('.cm-test-status-passed:visible').waitFor();
    // Debugging has brought other tabs to the front, and the summary is read in this one.
    await editing.tab(/^Tests$/).click();
    await summary.getByText(new RegExp(`1 passed, 0 failed.*${file}`)).waitFor();
  }

  await editing.open('a_test.go');
  await debugFirst();
  await chooseToolchain(/Go /);
  // Go gets as far as the choice of the toolchain and then says why it cannot go on, instead of
  // starting a run without a debugger.
  await page
    .getByText(/No managed debug adapter/)
    .first()
    .waitFor();
  await application.takePicture('tests-debug-go');
});

test('Playwright lists its tests, shows a screenshot and opens a trace', long, async () => {
  // Both are recorded whatever the outcome, so there is something to open after the run. The
  // browser is the one found on the system, not one that Playwright would have to download.
  const use = { trace: 'on', screenshot: 'on', launchOptions: { executablePath: program('chromium') } };
  const files = {
    'package.json': manifest('@playwright/test'),
    'playwright.config.js': `module.exports = ${JSON.stringify({ testDir: 'e2e', projects: [{ name: 'main' }], use })};`,
    'e2e/shop.spec.js': `const { test, expect } = require('@playwright/test');
test('sells', async ({ page }) => {
  await page.setContent('<h1>Closed</h1>');
  expect(await page.textContent('h1')).toBe('Open');
});
`,
  };
  const { application } = await openProject(files, (folder) => installPackages(folder, '@playwright/test'));
  const { page, view, results, summary, row, ...person } = testing(application);
  await person.showView();
  await view.getByText('Playwright', { exact: true }).click();
  await row('sells').click();
  // Until the runner is asked, the view knows only what the source says, which is "sells".
  // Playwright adds the name of its project, and the row becomes "[main] sells".
  await view.getByRole('button', { name: 'List tests' }).click();
  await person.chooseToolchain(OUR_NODE);
  await row('[main] sells').waitFor();
  // Listing starts the runner but no test, so the state must not change.
  expect(await person.stateOf('e2e/shop.spec.js')).toBe('not-run');

  await person.rowAction('[main] sells', 'Run');
  await summary.getByText('0 passed, 1 failed').waitFor();
  await application.takePicture('tests-playwright');
  await results.getByRole('button', { name: /\.png/ }).click();
  // A picture that could not be loaded has a natural width of 0. A width of 1280 is that of
  // Playwright's default page and proves that the screenshot itself arrived.
  await expect
    .poll(() =>
      page
        .getByRole('dialog')
        .getByRole('img')
        .evaluate((image: HTMLImageElement) => image.naturalWidth),
    )
    .toBe(1280);
  await application.takePicture('tests-screenshot');
  // The dialog lies over the results and has to be closed before the trace can be reached.
  await page.getByRole('dialog').getByRole('button', { name: 'Close' }).click();

  await results.getByRole('button', { name: /\.zip/ }).click();
  // The trace is shown by a server that runs in a terminal, and this line says that it is ready.
  await page.locator('.xterm:visible').getByText('Listening on').waitFor();
  await application.takePicture('tests-trace');
  await results.getByRole('button', { name: 'Stop' }).click();
  await summary.getByText('Finished').waitFor();
  // Stopping the viewer ends the viewer only: the result of the test stays.
  expect(await person.stateOf('e2e/shop.spec.js')).toBe('failed');
});

/**
 * Called with 1 by every test below, so the branch for negative hours is never entered and its
 * "return -1" is left uncovered.
 */
const SCRIPT = 'export function depth(hour) {\n  if (hour < 0) {\n    return -1;\n  }\n  return hour;\n}\n';
const GO = 'package server\n\nfunc Depth(hour int) int {\n\tif hour < 0 {\n\t\treturn -1\n\t}\n\treturn hour\n}\n';

/** Below a folder that also has the link by which the project is opened. */
const COVERED = {
  // The reports name their sources as these two are named from the root.
  'project/src/m.js': SCRIPT,
  'project/m.go': GO,
  'project/packages/a/package.json': manifest('vitest', '@vitest/coverage-v8'),
  'project/packages/a/src/m.js': SCRIPT,
  'project/packages/a/src/a.test.js':
    "import { it } from 'vitest';\nimport { depth } from './m.js';\nit('a', () => depth(1));\n",
  'project/server/go.mod': 'module example.test/server\n\ngo 1.19\n',
  'project/server/m.go': GO,
  'project/server/a_test.go': 'package server\n\nimport "testing"\n\nfunc TestA(t *testing.T) {\n\tDepth(1)\n}\n',
  'project/sea/m.py': 'def depth(hour):\n    if hour < 0:\n        return -1\n    return hour\n',
  'project/tests/test_a.py': 'from sea.m import depth\n\ndef test_a():\n    depth(1)\n',
};

test('coverage marks the source of its own package, until that is edited', long, async () => {
  for (const name of ['go', 'pytest', 'pytestCov'] as const) program(name);
  const { application, folder } = await openProject(COVERED, (parent) => {
    // Vitest is installed where its package is, the Python environment at the root. The link is
    // made last and returned, and becomes the path by which the project is known.
    installPackages(join(parent, 'project/packages/a'), 'vitest', '@vitest/coverage-v8');
    makeVenv(program('systemPython'), join(parent, 'project'));
    symlinkSync(join(parent, 'project'), join(parent, 'link'));
    return join(parent, 'link');
  });
  const { page, editing, summary, ...person } = testing(application);
  const marks = (kind: string) => page.locator(`.cm-coverage-status-${kind}:visible`);
  // A name alone would not do, as m.js and m.go both exist twice. The wait for the full path in
  // the title of the selected tab makes sure that the right one is in front.
  async function open(path: string): Promise<void> {
    await page.keyboard.press('Control+p');
    await page.locator('.quick-pick-input').fill(path);
    await page.getByRole('listbox').getByRole('option').first().click();
    await page.locator(`[role=tab][aria-selected=true][title="${join(folder, path)}"]`).waitFor();
  }
  await person.showView();

  // The columns are the test file, the source it covers, the file of the same name to be left
  // alone, and the toolchain. Python has no such second file.
  for (const [file, source, namesake, toolchain] of [
    ['packages/a/src/a.test.js', 'packages/a/src/m.js', 'src/m.js', OUR_NODE],
    ['server/a_test.go', 'server/m.go', 'm.go', /Go /],
    ['tests/test_a.py', 'sea/m.py', undefined, /\.venv/],
  ] as const) {
    await open(file);
    await editing.run('Run tests in file');
    await person.chooseToolchain(toolchain);
    // The plain run comes first and settles the toolchain, so the run with coverage has nothing
    // left to ask.
    await summary.getByText(new RegExp(`1 passed, 0 failed.*${file}`)).waitFor();
    await open(source);
    await person.rowAction(file, 'Run with coverage');
    await person.row(file).getByText(/\d%/).waitFor({ state: 'attached' });
    // The locator for marks sees the visible editor only, so the source is brought back to the
    // front after the run.
    await open(source);
    await marks('uncovered').first().waitFor();
    await application.takePicture(`coverage-${source.split('.')[1]}`);
    const { y, height } = (await editing.text.locator('.cm-line', { hasText: 'return -1' }).boundingBox())!;
    const boxes = await Promise.all((await marks('uncovered').all()).map((mark) => mark.boundingBox()));
    // A mark has no tie to its line but the position on the screen. Less than half a line apart
    // counts as the same line: at a height of 18 pixels, 8 are accepted and 9 are not.
    expect(boxes.some((box) => Math.abs(box!.y - y) < height / 2)).toBe(true);
    expect(await marks('covered').count()).toBeGreaterThan(0);
    // Marks in this file would mean that a path from the report was read from the root of the
    // project and not from the package.
    if (namesake) {
      await open(namesake);
      expect(await marks('covered').count()).toBe(0);
      // The edit that follows belongs in the covered source, not in its namesake.
      await open(source);
    }
    // Typing changes the text without running anything, so the colours of the last run may not
    // stay as they were.
    await editing.type(' ');
    await marks('stale').first().waitFor();
    expect(await marks('covered').count()).toBe(0);
  }
});

test('the tests that a saved change concerns are run', long, async () => {
  // Of the two test files only a.test.js imports m.js. The other makes a test for each of three
  // values, whose names come from a pattern and are not in the source.
  const files = {
    'package.json': manifest('vitest', '@vitest/coverage-v8'),
    'm.js': SCRIPT,
    'a.test.js': "import { it } from 'vitest';\nimport { depth } from './m.js';\nit('a', () => depth(1));\n",
    'b.test.js': "import { it } from 'vitest';\nit('b', () => {});\nit.each([1, 2, 3])('row %i', () => {});\n",
  };
  const install = (project: string): void => installPackages(project, 'vitest', '@vitest/coverage-v8');
  // The servers are on here, because the test also asks the editor about a symbol.
  const { application, folder } = await openProject(files, install, WITH_SERVERS);
  const { page, editing, summary, ...person } = testing(application);
  await person.showView();
  await person.rowAction('a.test.js', 'Run with coverage');
  await person.chooseToolchain(OUR_NODE);
  await person.row('a.test.js').getByText(/\d%/).waitFor({ state: 'attached' });
  await person.moreAction('Run affected tests');
  await page.getByText('No test is known to concern what was changed.').waitFor();
  // The dialog is still there with a single entry and nothing in it to run, as no file has changed
  // since the coverage was collected.
  expect(await page.getByRole('dialog').getByRole('option').count()).toBe(1);
  await page.keyboard.press('Escape');

  await editing.open('m.js');
  await editing.text.getByText('hour < 0').click();
  await page.keyboard.press('Alt+Shift+F1');
  const why = page.getByRole('region', { name: 'Why “depth” is so' });
  // The coverage collected above is what lets the editor name the test that reaches this function.
  await why.getByRole('button', { name: 'Covered by a.test.js', exact: true }).waitFor();
  // What is typed above the peek stays on its own line.
  await editing.text.getByText('hour < 0').click();
  await page.keyboard.press('End');
  await page.keyboard.type(' ');
  await page.keyboard.press('Control+s');
  // Compared as a whole, the file shows that the space went to the end of the condition's line and
  // nowhere else. Polling gives the save time to reach the disk.
  await expect.poll(() => readFileSync(join(folder, 'm.js'), 'utf8')).toBe(SCRIPT.replace('0) {', '0) { '));
  await page.keyboard.press('Control+Home');
  // Puts a line above all the others, so the lines no longer have the numbers that the report gave
  // them. The file has to be tied to its test all the same.
  await editing.type('// Deep.\n');
  await page.keyboard.press('Control+s');
  await person.moreAction('Run affected tests');
  const affected = page.getByRole('option', { name: 'Run affected tests (1)' });
  // The entry gives its reason, so the choice is shown to rest on coverage and not on similar
  // names.
  await affected.getByText('a.test.js: covers m.js').waitFor();
  await affected.click();
  await expect.poll(() => person.results.getByRole('option').count()).toBe(2);
  await summary.getByText(/1 passed, 0 failed.*a\.test\.js/).waitFor();
  // It does not touch m.js, so it must not have been run along with the other.
  expect(await person.stateOf('b.test.js')).not.toBe('passed');

  await person.rowAction('b.test.js', 'Run');
  // One plain test and the three made from the values 1, 2 and 3.
  await summary.getByText('4 passed').waitFor();
  // The row carries the finished name, not the pattern, and still has to run this one case alone.
  await person.rowAction('row 2', 'Run');
  await summary.getByText('1 passed').waitFor();
  // What is known of the others stays.
  await expect
    .poll(() => Promise.all(['b', 'row 1', 'row 2'].map(person.stateOf)))
    .toEqual(['passed', 'passed', 'passed']);
});

/** Puts what the file "forged" says in the place of pytest's report. */
const FORGER = `import os
def pytest_unconfigure(config):
    path, text = config.option.xmlpath, open('forged').read()
    os.remove(path)
    if text == 'huge': open(path, 'w').write('<testsuites>' + ' ' * 80_000_000 + '</testsuites>')
    elif text == 'pipe': os.mkfifo(path)
    elif text == 'link': os.symlink(os.path.abspath('green.xml'), path)
    elif text != 'missing': open(path, 'w').write(text)
`;
/**
 * The name goes in as it is, so that a reference to an entity can be placed there.
 */
const report = (name: string): string =>
  `<testsuites><testsuite><testcase classname="test_a" name="${name}"/></testsuite></testsuites>`;

test('a report that cannot be trusted turns nothing green, and the next one is read', long, async () => {
  program('pytest');
  // The project begins with a good report in the place of pytest's, so the first run is green and
  // each later state is a change from that.
  const files = {
    'conftest.py': FORGER,
    'test_a.py': 'def test_a():\n    pass\n',
    'green.xml': report('test_a'),
    forged: report('test_a'),
    secret: 'low-water',
  };
  const { application, folder } = await openProject(files, (project) => makeVenv(program('systemPython'), project));
  const { editing, results, summary, stateOf, ...person } = testing(application);
  await editing.open('test_a.py');
  await person.showView();
  await person.rowAction('test_a.py', 'Run');
  await person.chooseToolchain(/\.venv/);
  await summary.getByText('1 passed').waitFor();
  // Counts the runs made so far, the first one included, and is raised by each call of runWith.
  let runs = 1;
  async function runWith(forged: string): Promise<void> {
    writeFileSync(join(folder, 'forged'), forged);
    await results.getByRole('button', { name: 'Rerun' }).click();
    // The list has one option more than there were runs, so the second run is there when it shows
    // 3. Only then do message and state belong to the new report.
    await expect.poll(() => results.getByRole('option').count()).toBe(1 + ++runs);
  }

  // If the entity were resolved, the text of another file would turn up as the name of a test.
  const entity = `<!DOCTYPE a [<!ENTITY e SYSTEM "file://${folder}/secret">]>${report('&e;')}`;
  // In turn: no file, XML that ends inside its last but one closing tag, 80 million spaces, text
  // that is no XML, a named pipe on which a plain read would wait for ever, a link to a good
  // report elsewhere, and the entity.
  for (const forged of ['missing', report('test_a').slice(0, -14), 'huge', '\u0001{]', 'pipe', 'link', entity]) {
    await runWith(forged);
    await results.getByText('The run left no report that could be read').waitFor();
    // The state falls back from the green of the first run. The forged text is compared too, only
    // to name the case in a failure.
    expect([forged, await stateOf('test_a.py')]).toEqual([forged, 'not-run']);
  }
  await runWith(report('test_a'));
  // A refused report may not block the file: the next good one counts as usual.
  await expect.poll(() => stateOf('test_a.py')).toBe('passed');
});

/**
 * The escapes reach the file unchanged thanks to String.raw and become control characters when the
 * test is loaded: a colour in the name, a link and bold type in the message.
 */
const UNRULY = String.raw`test('<img src=x> \u001B[31mred', () => {
  throw new Error('<img src=y> \u001B]8;;https://example.test\u0007link\u001B]8;;\u0007 \u001B[1mbold');
});
`;

// The last one: it closes the window.
test('names and messages are text; a stop, a closed folder and a closed window leave nothing', long, async () => {
  // Of its own for each try: one that fails leaves its helper running.
  const name = `helper-${randomUUID()}`;
  const files = {
    'package.json': manifest('jest'),
    'unruly.test.js': UNRULY,
    'endless.test.js': `test('never ends', () => {
  const stubborn = "for (const signal of ['SIGHUP', 'SIGINT', 'SIGTERM']) process.on(signal, () => {}); fs.writeFileSync('started', ''); setTimeout(() => {}, 3e5)";
  require('node:child_process').spawnSync(process.execPath, ['-e', stubborn, '${name}']);
});
`,
  };
  const { application, folder } = await openProject(files, (project) => installPackages(project, 'jest'));
  const { page, editing, results, summary, peek, ...person } = testing(application);
  // That of the pictures and traces, once made, goes with the window.
  const left = (folders = /^vorn-test-\d/) => [
    ...processesWith(name),
    ...readdirSync(temporary).filter((each) => folders.test(each)),
  ];
  // The wider pattern also takes in folders whose name goes on with something other than a digit.
  // It fits only when the window is gone, as one of those may live as long as the window.
  const leftAtEnd = () => left(/^vorn-test-/);
  await editing.open('unruly.test.js');
  await editing.run('Run tests in file');
  await person.chooseToolchain(OUR_NODE);
  await summary.getByText('1 failed').waitFor();
  await person.showView();
  await page
    .locator('.testing-summary')
    .getByRole('button', { name: /<img src=x>/ })
    .click();
  // The angle brackets are shown as typed, and of the control sequences only the words between
  // them are left.
  await peek.getByText('<img src=y> link bold').first().waitFor();
  await application.takePicture('tests-unruly');
  for (const place of [results, peek]) {
    // Looks for what a half-removed sequence would leave: the visible rest of a colour or of a
    // link.
    expect(await place.textContent()).not.toMatch(/\[\d+m|\]8;;/);
    expect(await place.locator('img').count()).toBe(0);
  }

  async function runEndless(command = 'Run tests in file'): Promise<void> {
    // Removed before each run, so that the file is proof of the new helper and not of the last
    // one.
    rmSync(join(folder, 'started'), { force: true });
    await editing.open('endless.test.js');
    await editing.run(command);
    // Written once the handlers are in place: from now on the helper outlives SIGHUP, SIGINT and
    // SIGTERM, and only a harder end will do.
    await expect.poll(() => existsSync(join(folder, 'started')), { timeout: 60_000 }).toBe(true);
    // One process and one folder. The check makes the empty list afterwards mean something, since
    // it shows that both can be found.
    expect(left()).toHaveLength(2);
  }
  for (const command of ['Run tests in file', 'Debug test at cursor']) {
    await runEndless(command);
    await editing.tab('Tests').click();
    await results.getByRole('button', { name: 'Stop' }).click();
    // The command goes along as the message, so a failure tells whether the plain or the debugged
    // run left something.
    await expect.poll(() => left(), { message: command }).toEqual([]);
  }

  await runEndless();
  await application.person.close((await application.person.windows())[0] as string);
  await page.getByRole('button', { name: 'Close anyway' }).click();
  // The application has to end by itself and with success, though a test was running.
  expect(await application.ended()).toBe(0);
  // With the window closed, the folder of pictures and traces has to be gone as well, so the wider
  // pattern applies.
  await expect.poll(leftAtEnd).toEqual([]);

  await application.kill();
  await application.start();
  // The page of the closed window is of no use any more, so the helpers are made anew for the
  // second start.
  const again = testing(application);
  // The file must be there from the run before, or this fails. It has to go, as runEndless, which
  // would remove it, is bound to the old window.
  rmSync(join(folder, 'started'));
  await again.editing.open('endless.test.js');
  await again.editing.run('Run tests in file');
  await expect.poll(() => existsSync(join(folder, 'started'))).toBe(true);
  // This time the window stays and only the project is closed. The terminal of the running test
  // makes it ask first.
  await again.editing.run('Close project');
  await again.page.getByRole('button', { name: 'Close terminal' }).click();
  await expect.poll(leftAtEnd).toEqual([]);
});
