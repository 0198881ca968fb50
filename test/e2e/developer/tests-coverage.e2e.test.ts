/*
 * Checks, with the real test runners of JavaScript, Go and Python, what coverage is used for:
 * marking source lines and finding the tests that a change concerns. The first test takes one file
 * per language through a plain run, a run with coverage and an edit, and watches the marks appear
 * and go stale. The second collects coverage once and then relies on it to choose what to run
 * after a save. Both open their project through the same opener and set the language servers for
 * themselves.
 */
import { readFileSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { installPackages, makeVenv } from '#core/main/developer/test/testing.ts';
import { projectsInTurn } from '../../driver/projects.ts';
import { startWithOurNode, testing } from '../../driver/testing.ts';
import { program } from '../../program.ts';

/**
 * The tests call depth(1), which skips the branch for negative hours. So "return -1" is the line
 * that stays uncovered, here and in the versions for Go and Python.
 */
const SCRIPT = 'export function depth(hour) {\n  if (hour < 0) {\n    return -1;\n  }\n  return hour;\n}\n';
const GO = 'package server\n\nfunc Depth(hour int) int {\n\tif hour < 0 {\n\t\treturn -1\n\t}\n\treturn hour\n}\n';

/** Below a folder that also has the link by which the project is opened. */
const PROJECT = inProject({
  // The reports name their sources as these two are named from the root.
  'src/m.js': SCRIPT,
  'm.go': GO,
  'packages/a/package.json': JSON.stringify({ devDependencies: { vitest: '*', '@vitest/coverage-v8': '*' } }),
  'packages/a/src/m.js': SCRIPT,
  'packages/a/src/a.test.js':
    "import { it } from 'vitest';\nimport { depth } from './m.js';\nit('a', () => depth(1));\n",
  'server/go.mod': 'module example.test/server\n\ngo 1.19\n',
  'server/m.go': GO,
  'server/a_test.go': 'package server\n\nimport "testing"\n\nfunc TestA(t *testing.T) {\n\tDepth(1)\n}\n',
  'sea/m.py': 'def depth(hour):\n    if hour < 0:\n        return -1\n    return hour\n',
  'tests/test_a.py': 'from sea.m import depth\n\ndef test_a():\n    depth(1)\n',
});

/**
 * A function declaration, because PROJECT above calls it while the module is still loading; a
 * constant would not be set yet.
 */
function inProject(files: Readonly<Record<string, string>>): Readonly<Record<string, string>> {
  return Object.fromEntries(Object.entries(files).map(([name, text]) => [`project/${name}`, text]));
}

const openProject = projectsInTurn((folder) => startWithOurNode(folder));

test('coverage marks the source of its own package, until that is edited', { timeout: 300_000 }, async () => {
  for (const name of ['go', 'pytest', 'pytestCov'] as const) program(name);
  const { application, folder } = await openProject(PROJECT, (parent) => {
    installPackages(join(parent, 'project/packages/a'), 'vitest', '@vitest/coverage-v8');
    makeVenv(program('systemPython'), join(parent, 'project'));
    symlinkSync(join(parent, 'project'), join(parent, 'link'));
    return join(parent, 'link');
  });
  application.changeSettings({ languageServers: [] });
  const { page, editing, summary, ...person } = testing(application);
  const marks = (kind: string) => page.locator(`.cm-coverage-status-${kind}:visible`);
  // Opens by path, since several files share the name m.js. The title of the selected tab holds
  // the full path and proves that the right one came to the front.
  async function open(path: string): Promise<void> {
    await page.keyboard.press('Control+p');
    await page.locator('.quick-pick-input').fill(path);
    await page.getByRole('listbox').getByRole('option').first().click();
    await page.locator(`[role=tab][aria-selected=true][title="${join(folder, path)}"]`).waitFor();
  }
  await person.showView();

  // Each row names a test file, the source it covers, a file of the same name that must stay
  // unmarked, if there is one, and the toolchain to choose.
  for (const [file, source, namesake, toolchain] of [
    ['packages/a/src/a.test.js', 'packages/a/src/m.js', 'src/m.js', `Node.js ${process.versions.node}`],
    ['server/a_test.go', 'server/m.go', 'm.go', /Go /],
    ['tests/test_a.py', 'sea/m.py', undefined, /\.venv/],
  ] as const) {
    await open(file);
    await editing.run('Run tests in file');
    await person.chooseToolchain(toolchain);
    await summary.getByText(new RegExp(`1 passed, 0 failed.*${file}`)).waitFor();
    await open(source);
    await person.rowAction(file, 'Run with coverage');
    // The percentage need only be in the row, not visible, so the wait is for its presence.
    await person.row(file).getByText(/\d%/).waitFor({ state: 'attached' });
    // Marks are counted only where visible, so the source has to be in front again after the run.
    await open(source);
    await marks('uncovered').first().waitFor();
    await application.takePicture(`coverage-${source.split('.')[1]}`);
    const { y, height } = (await editing.text.locator('.cm-line', { hasText: 'return -1' }).boundingBox())!;
    const boxes = await Promise.all((await marks('uncovered').all()).map((mark) => mark.boundingBox()));
    expect(boxes.some((box) => Math.abs(box!.y - y) < height / 2)).toBe(true);
    expect(await marks('covered').count()).toBeGreaterThan(0);
    if (namesake) {
      await open(namesake);
      // A path from the report that was resolved from the root, not from the package, would put
      // the marks here.
      expect(await marks('covered').count()).toBe(0);
      await open(source);
    }
    await editing.type(' ');
    await marks('stale').first().waitFor();
    // A single space is enough: no line may still claim to be covered once the text differs from
    // what was run.
    expect(await marks('covered').count()).toBe(0);
  }
});

test('the tests that a saved change concerns are run', { timeout: 300_000 }, async () => {
  const files = {
    'package.json': JSON.stringify({ devDependencies: { vitest: '*', '@vitest/coverage-v8': '*' } }),
    'm.js': SCRIPT,
    'a.test.js': "import { it } from 'vitest';\nimport { depth } from './m.js';\nit('a', () => depth(1));\n",
    'b.test.js': "import { it } from 'vitest';\nit('b', () => {});\n",
  };
  const { application, folder } = await openProject(files, (project) =>
    installPackages(project, 'vitest', '@vitest/coverage-v8'),
  );
  application.changeSettings({ languageServers: undefined });
  const { page, editing, summary, ...person } = testing(application);
  await person.showView();
  await person.rowAction('a.test.js', 'Run with coverage');
  await person.chooseToolchain(`Node.js ${process.versions.node}`);
  await person.row('a.test.js').getByText(/\d%/).waitFor({ state: 'attached' });
  await person.moreAction('Run affected tests');
  // Coverage is known by now, but nothing has been changed since, so there is no test to offer.
  await page.getByText('No test is known to concern what was changed.').waitFor();
  expect(await page.getByRole('dialog').getByRole('option').count()).toBe(1);
  await page.keyboard.press('Escape');

  await editing.open('m.js');
  await editing.text.getByText('hour < 0').click();
  await page.keyboard.press('Alt+Shift+F1');
  const why = page.getByRole('region', { name: 'Why “depth” is so' });
  await why.getByRole('button', { name: 'Covered by a.test.js', exact: true }).waitFor();
  // What is typed above the peek stays on its own line.
  await editing.text.getByText('hour < 0').click();
  await page.keyboard.press('End');
  await page.keyboard.type(' ');
  await page.keyboard.press('Control+s');
  // The space has to end up on the line of the condition, and the saved file is compared as a
  // whole to prove it.
  await expect.poll(() => readFileSync(join(folder, 'm.js'), 'utf8')).toBe(SCRIPT.replace('0) {', '0) { '));
  await page.keyboard.press('Control+Home');
  // A new first line moves all the others down by one. The link between m.js and its test has to
  // outlast that.
  await editing.type('// Deep.\n');
  await page.keyboard.press('Control+s');
  await person.moreAction('Run affected tests');
  const affected = page.getByRole('option', { name: 'Run affected tests (1)' });
  await affected.getByText('a.test.js: covers m.js').waitFor();
  await affected.click();
  await expect.poll(() => person.results.getByRole('option').count()).toBe(2);
  await summary.getByText(/1 passed, 0 failed.*a\.test\.js/).waitFor();
  // This test never loads m.js, so the run of the affected tests has to leave it out.
  expect(await person.stateOf('b.test.js')).not.toBe('passed');
});
