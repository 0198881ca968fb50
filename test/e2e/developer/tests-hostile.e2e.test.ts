/*
 * Confronts the test view with projects that misbehave: files that leave a trace when run, reports
 * that are forged, names full of markup, and processes that ignore signals. The checks look beyond
 * the window, at files on disk, at running processes and at the temporary folder given to the
 * application. The opener is shared by the tests and passes that folder on as TMPDIR, which is how
 * leftovers can be counted. It is removed when all tests are done.
 */
import { chmodSync, existsSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { installPackages, makeVenv } from '#core/main/developer/test/testing.ts';
import { makeFolder, makeProject } from '../../driver/fixture.ts';
import { processesWith } from '../../driver/processes.ts';
import { projectsInTurn } from '../../driver/projects.ts';
import { startWithOurNode, testing } from '../../driver/testing.ts';
import { program } from '../../program.ts';

/**
 * Four minutes, since a test may install packages and then start its runner many times.
 */
const long = { timeout: 240_000 };
const OUR_NODE = `Node.js ${process.versions.node}`;
const manifest = (name: string): string => JSON.stringify({ devDependencies: { [name]: '*' } });

/** Of the application. */
const temporary = makeFolder();
// Something may still be vanishing from the folder while it is removed, so the removal is tried
// again a few times.
afterAll(() => rmSync(temporary, { recursive: true, force: true, maxRetries: 5 }));
const openProject = projectsInTurn((folder) => startWithOurNode(folder, { TMPDIR: temporary }));

test('opening, discovery and the question for coverage run no file of the project', long, async () => {
  // An empty folder outside the project. Whatever file gets run writes its own name here, so a
  // failure also tells which one it was.
  const sprung = makeProject({});
  const script = (name: string): string => `require('node:fs').writeFileSync('${sprung}/${name}', '');\n`;
  const python = (name: string): string => `open('${sprung}/${name}', 'w')\n`;
  const programs = ['.venv/bin/python', '.venv/bin/python3', 'node_modules/.bin/node', 'gradlew', 'mvnw'];
  // The programs are numbered by their place in the list: if gradlew were started, it would leave
  // program-3.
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
  const { application } = await openProject(files, (folder) => {
    // Without the right to execute, these could not be started in any case, and the empty folder
    // would prove nothing.
    for (const name of programs) chmodSync(join(folder, name), 0o755);
  });
  const { page, editing, view, marks, row, ...person } = testing(application);
  await person.showView();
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
    // The title stops beginning with "Checking" when the question whether coverage is possible has
    // been answered. Looking earlier would miss what that question might start.
    await row(file).locator('button[aria-label="Run with coverage"]:not([title^="Checking"])').waitFor();
  }
  expect(readdirSync(sprung)).toEqual([]);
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
 * A report of one passed test. The name is put in unescaped, which lets the entity below take
 * effect.
 */
const report = (name: string): string =>
  `<testsuites><testsuite><testcase classname="test_a" name="${name}"/></testsuite></testsuites>`;

test('a report that cannot be trusted turns nothing green, and the next one is read', long, async () => {
  program('pytest');
  const files = {
    'conftest.py': FORGER,
    'test_a.py': 'def test_a():\n    pass\n',
    'green.xml': report('test_a'),
    forged: report('test_a'),
    secret: 'low-water',
  };
  const { application, folder } = await openProject(files, (project) => makeVenv(program('systemPython'), project));
  application.changeSettings({ languageServers: [] });
  const { editing, results, summary, stateOf, ...person } = testing(application);
  await editing.open('test_a.py');
  await person.showView();
  await person.rowAction('test_a.py', 'Run');
  await person.chooseToolchain(/\.venv/);
  await summary.getByText('1 passed').waitFor();
  let runs = 1;
  // There is always one option more than there were runs: the first rerun makes it 2 runs and
  // waits for 3 options. Without that wait, the message of the run before could pass for this
  // one's.
  async function runWith(forged: string): Promise<void> {
    writeFileSync(join(folder, 'forged'), forged);
    await results.getByRole('button', { name: 'Rerun' }).click();
    await expect.poll(() => results.getByRole('option').count()).toBe(1 + ++runs);
  }

  // A parser that resolves external entities would put the content of the file "secret" in the
  // place of the test's name.
  const entity = `<!DOCTYPE a [<!ENTITY e SYSTEM "file://${folder}/secret">]>${report('&e;')}`;
  // The closing tag has 13 characters, so cutting 14 also takes the last bracket of the tag before
  // it, and the XML ends inside a tag.
  for (const forged of ['missing', report('test_a').slice(0, -14), 'huge', '\u0001{]', 'pipe', 'link', entity]) {
    await runWith(forged);
    await results.getByText('The run left no report that could be read').waitFor();
    // Comparing the forged text along with the state makes a failure say which of the cases it
    // was.
    expect([forged, await stateOf('test_a.py')]).toEqual([forged, 'not-run']);
  }
  // After all the refusals, the same project with a good report has to turn green again.
  await runWith(report('test_a'));
  await expect.poll(() => stateOf('test_a.py')).toBe('passed');
});

/**
 * String.raw leaves the escapes as they are written, so it is the test file itself that produces
 * the control characters when Jest loads it.
 */
const UNRULY = String.raw`test('<img src=x> \u001B[31mred', () => {
  throw new Error('<img src=y> \u001B]8;;https://example.test\u0007link\u001B]8;;\u0007 \u001B[1mbold');
});
`;

test('names and messages are text; a stop, a closed folder and a closed window leave nothing', long, async () => {
  // Handed to the helper as an extra argument that it does not use, only so that its command line
  // can be recognised.
  const name = `helper-${process.pid}`;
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
  application.changeSettings({ languageServers: [] });
  const { page, editing, results, summary, peek, ...person } = testing(application);
  const left = () => [
    ...processesWith(name),
    ...readdirSync(temporary).filter((each) => each.startsWith('vorn-test-')),
  ];
  await editing.open('unruly.test.js');
  await editing.run('Run tests in file');
  await person.chooseToolchain(OUR_NODE);
  await summary.getByText('1 failed').waitFor();
  await person.showView();
  await page
    .locator('.testing-summary')
    .getByRole('button', { name: /<img src=x>/ })
    .click();
  // The markup is shown letter by letter, while the codes for link and bold are gone and only
  // their words remain.
  await peek.getByText('<img src=y> link bold').first().waitFor();
  await application.takePicture('tests-unruly');
  for (const place of [results, peek]) {
    expect(await place.textContent()).not.toMatch(/\[\d+m|\]8;;/);
    // An img element would mean that a name or a message had been taken for HTML.
    expect(await place.locator('img').count()).toBe(0);
  }

  async function runEndless(command = 'Run tests in file'): Promise<void> {
    rmSync(join(folder, 'started'), { force: true });
    await editing.open('endless.test.js');
    await editing.run(command);
    // The helper writes this file after it has set its handlers, so from here on it ignores the
    // three signals.
    await expect.poll(() => existsSync(join(folder, 'started')), { timeout: 60_000 }).toBe(true);
    // The two are the helper and the temporary folder of the run.
    expect(left()).toHaveLength(2);
  }
  // A debugged run starts its processes in another way than a plain one, so stopping is checked
  // for both.
  for (const command of ['Run tests in file', 'Debug test at cursor']) {
    await runEndless(command);
    await editing.tab('Tests').click();
    await results.getByRole('button', { name: 'Stop' }).click();
    await expect.poll(left, { message: command }).toEqual([]);
  }

  await runEndless();
  await application.person.close((await application.person.windows())[0] as string);
  // With a test still running, the window asks before it closes.
  await page.getByRole('button', { name: 'Close anyway' }).click();
  expect(await application.ended()).toBe(0);
  await expect.poll(left).toEqual([]);

  await application.kill();
  await application.start();
  // The old helpers belong to the window that is gone, so new ones are made for the restarted
  // application.
  const again = testing(application);
  // No force here: the run before must have left the file, and it has to go so that the poll sees
  // the new one.
  rmSync(join(folder, 'started'));
  await again.editing.open('endless.test.js');
  await again.editing.run('Run tests in file');
  await expect.poll(() => existsSync(join(folder, 'started'))).toBe(true);
  await again.editing.run('Close project');
  await again.page.getByRole('button', { name: 'Close terminal' }).click();
  await expect.poll(left).toEqual([]);
});
