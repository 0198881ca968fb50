/** What an agent says of causes, tests and speed counts only once the host has seen it itself. */
import { existsSync, readFileSync, realpathSync } from 'node:fs';
import { delimiter, dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { makeVenv } from '#core/main/developer/test/testing.ts';
import { type Application, startApplication } from '../driver/application.ts';
import { debugging } from '../driver/debugging.ts';
import { makeFolder, makeRepository } from '../driver/fixture.ts';
import { testing } from '../driver/testing.ts';
import { bundleAgentPlugin } from '../plugins/agent/package.ts';
import { lacks, program } from '../program.ts';

const PATIENT = { timeout: 120_000 };

/** With the sample agent, and a Python that the project's environment is made with. */
async function startWithAgent(folder: string): Promise<Application> {
  // The first match in PATH wins, so the Python and Node put in front here are found before others
  // of the same name on the machine.
  const PATH = [dirname(program('systemPython')), dirname(process.execPath), process.env['PATH']].join(delimiter);
  const { folder: sample } = await bundleAgentPlugin(makeFolder());
  return await startApplication({
    folder,
    builtinPackages: [sample],
    environment: { PATH, npm_lifecycle_event: undefined },
  });
}

/**
 * Makes a repository with a virtual environment, which the tests later choose as `.venv`. The
 * ignore rules keep the environment and Python's bytecode out of git's sight. A `.gitignore` among
 * `files` would replace them, because the spread comes last. Links in the path are resolved first,
 * so tests read and compare under the real folder.
 */
function makePythonProject(files: Readonly<Record<string, string>>): string {
  const folder = realpathSync(makeRepository({ '.gitignore': '.venv/\n__pycache__/\n', ...files }));
  makeVenv(program('systemPython'), folder);
  return folder;
}

test.skipIf(lacks('debugpy', 'pytest', 'systemPython'))(
  'an agent finds the cause of an exception, and its fix is offered once a test has proved it',
  { timeout: 500_000 },
  async () => {
    // `share(10, 0)` raises ZeroDivisionError here and gives 0 in `fixed`, while `share(10, 2)` is
    // 5 in both. So `test_nobody` fails before the fix and passes after it, and `test_known`
    // passes either way.
    const shop = 'def share(total, people):\n    return total / people\n';
    const fixed = 'def share(total, people):\n    return total / people if people else 0\n';
    // In the agent's script, `report` holds its claims and `files` the contents it writes. Its
    // hypothesis says no more than 'checking'.
    const folder = makePythonProject({
      'shop.py': shop,
      'main.py': 'from shop import share\n\nprint(share(10, 0))\n',
      'test_known.py': 'from shop import share\n\n\ndef test_known():\n    assert share(10, 2) == 5\n',
      'agent-script.json': JSON.stringify({
        'debug.investigate': {
          report: {
            identity: '$stop',
            summary: 'Nobody shares.',
            hypotheses: [
              { id: 'zero', title: 'A division by zero', status: 'checking', evidence: [{ label: 'people' }] },
            ],
            regression: { hypothesisId: 'zero', testPath: 'test_nobody.py' },
            nextSteps: [],
          },
          files: {
            'shop.py': fixed,
            'test_nobody.py': 'from shop import share\n\n\ndef test_nobody():\n    assert share(10, 0) == 0\n',
          },
        },
      }),
    });
    // `await using` ends the application when the test's function is left, also by a failed
    // expectation.
    await using application = await startWithAgent(folder);
    const { page, editing, panel, stoppedAt } = debugging(application);
    await editing.open('main.py');
    await page.locator('#statusbar').getByText('Toolchains ▾').click();
    await page.getByRole('option', { name: /Python/ }).click();
    await page.getByRole('option', { name: /\.venv/ }).click();
    // The title names `.venv` once the choice has taken effect. Starting the program earlier could
    // run it with another Python.
    await page.locator('#statusbar [title*="(.venv)"]').waitFor();
    await page.keyboard.press('F5');
    // The program starts in `main.py`, but the exception is raised by the division in `shop.py`,
    // so that is the line to wait for. No breakpoint is set.
    await stoppedAt('total / people');
    await panel.getByRole('button', { name: 'Find cause' }).click(PATIENT);
    const question = page.getByRole('dialog');
    await question.getByRole('textbox').fill('It fails');
    await question.getByRole('button', { name: 'Find cause' }).click();
    // The name of the variable has to be on view in the dialog before Send is pressed: the person
    // sees what the agent will get.
    await question.getByText('"people"').waitFor();
    await question.getByRole('button', { name: 'Send' }).click();
    // The word 'confirmed' is not in the agent's script, which says 'checking', so it can't merely
    // be the agent's own claim shown again.
    await panel.getByText('A division by zero · confirmed').waitFor(PATIENT);
    await application.takePicture('agent-cause');
    // The agent has delivered its `shop.py` by now, yet the project's file must stay as it was
    // until the person applies the fix.
    expect(readFileSync(join(folder, 'shop.py'), 'utf8')).toBe(shop);
    await panel.getByRole('button', { name: 'Show the fix and regression test' }).click();
    await page.getByRole('button', { name: 'Apply', exact: true }).click();
    await expect.poll(() => readFileSync(join(folder, 'shop.py'), 'utf8'), PATIENT).toBe(fixed);
    expect(readFileSync(join(folder, 'test_nobody.py'), 'utf8')).toContain('share(10, 0)');
  },
);

test.skipIf(lacks('pytest', 'pytestCov', 'systemPython'))(
  'an agent covers a line that no test reaches',
  { timeout: 500_000 },
  async () => {
    const source = 'from tide import depth\n\n\ndef test_ebb():\n    assert depth(-2) == -1\n';
    const generated = {
      schema: 'ide.generated-test@1',
      id: 'ebb',
      revision: '$revision',
      testPath: 'test_ebb.py',
      runner: 'pytest',
      source,
      selector: 'test_ebb',
      target: { path: 'tide.py', uncoveredLines: [3] },
      style: { referencePath: 'test_flood.py', fixtureNames: [], naming: 'test_name' },
    };
    const folder = makePythonProject({
      'tide.py': 'def depth(hour):\n    if hour < 0:\n        return -1\n    return hour\n',
      'test_flood.py': 'from tide import depth\n\n\ndef test_flood():\n    assert depth(1) == 1\n',
      'agent-script.json': JSON.stringify({
        'cover-tests': { report: { candidateJSON: { $json: generated } }, files: { 'test_ebb.py': source } },
      }),
    });
    await using application = await startWithAgent(folder);
    const { page, editing, summary, ...person } = testing(application);
    await person.showView();
    await editing.open('test_flood.py');
    await editing.run('Run tests in file');
    // No step here opens the list of toolchains: the application does so itself, because the run
    // needs one and none was chosen yet.
    await person.chooseToolchain(/\.venv/);
    await summary.getByText('1 passed, 0 failed').waitFor(PATIENT);
    // The coverage marks are looked for in the editor, so the source has to be open there, not the
    // test.
    await editing.open('tide.py');
    await person.rowAction('test_flood.py', 'Run with coverage');
    const mark = page.locator('.cm-coverage-status-uncovered:visible').first();
    await mark.waitFor(PATIENT);
    // The mark can be there before an offer is attached to it. A right click made too early would
    // not bring up the agent's test.
    await expect.poll(() => mark.getAttribute('data-offer'), PATIENT).toBe('true');
    await mark.click({ button: 'right' });
    await page.getByRole('button', { name: 'Apply', exact: true }).click(PATIENT);
    await expect.poll(() => existsSync(join(folder, 'test_ebb.py')), PATIENT).toBe(true);
    expect(readFileSync(join(folder, 'test_ebb.py'), 'utf8')).toBe(source);
  },
);

test('an agent that makes a program slower is told so', { timeout: 500_000 }, async () => {
  // The same program with a different number of rounds. The project has 1e8 and the agent's
  // "faster" version 3e8, about three times the work, so measuring can't find it quicker.
  const busy = (rounds: string): string => `function crunch() {
  let sum = 0;
  for (let i = 0; i < ${rounds}; i++) sum += Math.sqrt(i);
  return sum;
}
crunch();
`;
  const folder = realpathSync(
    makeRepository({
      '.gitignore': '.vorn/\n',
      'busy.js': busy('1e8'),
      'agent-script.json': JSON.stringify({
        'performance.optimize': { report: { explanation: 'Faster' }, files: { 'busy.js': busy('3e8') } },
      }),
    }),
  );
  await using application = await startWithAgent(folder);
  const { page, editing } = debugging(application);
  await page.locator('#statusbar').getByText('Toolchains ▾').click();
  await page.getByRole('option', { name: /Node/ }).click();
  await page.getByPlaceholder('Choose a toolchain').waitFor();
  // The Node that runs this test, by its exact version. The list may have it more than once, and a
  // click on several matches would fail, hence `first`.
  await page
    .getByRole('option', { name: `Node.js ${process.versions.node}` })
    .first()
    .click();
  await editing.open('busy.js');
  await editing.run('Profile current file');
  await page.getByText('--cpu-prof-dir').waitFor(PATIENT);
  // Without `exact` the name would match any button whose label contains "profile", in either
  // case.
  await page.getByRole('button', { name: 'Profile', exact: true }).click();
  await page.getByRole('button', { name: 'Optimize' }).click(PATIENT);
  await page.getByRole('dialog').getByRole('button', { name: 'Send' }).click();
  // This takes longer than the other waits because the verdict comes from running the program, not
  // from the agent's explanation.
  await page.getByText(/Improvement not confirmed/).waitFor({ timeout: 240_000 });
  await application.takePicture('agent-slower');
  // `count` doesn't wait, so it proves something only after the verdict is on the screen. Before
  // that there would be no button in any case.
  expect(await page.getByRole('button', { name: 'Apply', exact: true }).count()).toBe(0);
  expect(readFileSync(join(folder, 'busy.js'), 'utf8')).toBe(busy('1e8'));
});
