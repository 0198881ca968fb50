/** What the host finds when it runs an agent's work: a cause, a test and a speedup are only claims before that. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { BUSY } from '#core/main/developer/insights/profiling/testing.ts';
import { makeVenv } from '#core/main/developer/test/testing.ts';
import type { Application } from '../../driver/application.ts';
import { debugging } from '../../driver/debugging.ts';
import { Editing } from '../../driver/editing.ts';
import { commitAll, makeFolder } from '../../driver/fixture.ts';
import { endingWith, startOnce } from '../../driver/start-once.ts';
import { startWithOurNode, testing } from '../../driver/testing.ts';
import { bundleAgentPlugin } from '../../plugins/agent/package.ts';
import { lacks, program } from '../../program.ts';

const PATIENT = { timeout: 120_000 };
const LONG = { timeout: 500_000 };
const SHOP = `def share(total, count):
    if count < 0:
        return -1
    return total / count


if __name__ == "__main__":
    print(share(10, 0))
`;
const FIXED = SHOP.replace('count < 0', 'count <= 0');
const TEST = 'from shop import share\n\n\ndef test_share():\n    assert share(10, 2) == 5\n';
/**
 * Raises under `SHOP` and passes under `FIXED`, as a regression test has to.
 */
const REGRESSION = 'from shop import share\n\n\ndef test_nobody():\n    assert share(10, 0) == -1\n';

const COVERING = 'from shop import share\n\n\ndef test_debt():\n    assert share(10, -1) == -1\n';
const CANDIDATE = {
  schema: 'ide.generated-test@1',
  id: 'debt',
  revision: '$revision',
  testPath: 'test_debt.py',
  runner: 'pytest',
  source: COVERING,
  selector: 'test_debt',
  target: { path: 'shop.py', uncoveredLines: [3] },
  style: { referencePath: 'test_shop.py', fixtureNames: [], naming: 'test_*' },
};
/** What the agent does when it is asked. */
const SCRIPT = {
  'debug.investigate': {
    report: {
      identity: '$stop',
      summary: 'It divides by zero.',
      hypotheses: [{ id: 'nobody', status: 'checking', title: 'Nobody shares', evidence: [{ label: 'count is 0' }] }],
      nextSteps: [],
      regression: { hypothesisId: 'nobody', testPath: 'test_nobody.py' },
    },
    files: { 'shop.py': FIXED, 'test_nobody.py': REGRESSION },
  },
  'cover-tests': { report: { candidateJSON: { $json: CANDIDATE } }, files: { 'test_debt.py': COVERING } },
  'performance.optimize': { report: {}, files: { 'busy.js': BUSY.js.replace('300', '900') } },
};

const running = startOnce(async () => {
  const files = { 'shop.py': SHOP, 'test_shop.py': TEST, 'busy.js': BUSY.js, '.gitignore': '.venv\n' };
  const folder = commitAll(makeFolder({ ...files, 'agent-script.json': JSON.stringify(SCRIPT) }));
  // Without that Python the tests that need it are skipped, but the one about speed still uses
  // this project.
  if (!lacks('systemPython')) makeVenv(program('systemPython'), folder);
  const { folder: sample } = await bundleAgentPlugin(makeFolder());
  const application = await startWithOurNode(folder, {}, { builtinPackages: [sample] });
  return { application, folder, [Symbol.asyncDispose]: endingWith(application, folder) };
});

/**
 * Waits for the second list before choosing from it: a pattern as wide as `/./` would otherwise
 * match a language in the first one.
 */
async function selectToolchain({ page }: Application, language: RegExp, name: RegExp): Promise<void> {
  await page.locator('#statusbar').getByText('Toolchains ▾').click();
  await page.getByRole('option', { name: language }).click();
  await page.getByPlaceholder('Choose a toolchain').waitFor();
  // Other views have lists that are closed.
  await page.getByRole('option', { name }).filter({ visible: true }).first().click();
}

/** Lets the agent have what the program or its tests have shown. */
async function send({ page }: Application): Promise<void> {
  await page.getByRole('dialog').getByRole('button', { name: 'Send' }).click(PATIENT);
}

test.skipIf(lacks('debugpy', 'pytest', 'systemPython'))('an agent finds why a program fails', LONG, async () => {
  const { application, folder } = await running();
  const { page, editing, panel, stoppedAt } = debugging(application);
  await editing.open('shop.py');
  await selectToolchain(application, /Python/, /\.venv/);
  // Keys go to whatever has the focus, which the list of toolchains had taken from the editor.
  await editing.text.focus();
  await page.keyboard.press('F5');
  await stoppedAt('return total / count');
  await panel.getByRole('button', { name: 'Find cause' }).click(PATIENT);
  await page.getByRole('dialog').getByRole('textbox').fill('It fails');
  await page.getByRole('dialog').getByRole('button', { name: 'Find cause' }).click();
  await send(application);
  await panel.getByText('Nobody shares · confirmed').waitFor(PATIENT);
  // The regression test was run against the unfixed program too. One that passed there would prove
  // nothing about the cause.
  await panel.getByText('test_nobody.py: fails before the fix').waitFor();
  await application.takePicture('agent-cause');
  await panel.getByRole('button', { name: 'Show the fix and regression test' }).click();
  await page.getByRole('button', { name: 'Apply', exact: true }).click(PATIENT);
  // The new test is in no editor, so applying writes it straight to the disk.
  await expect.poll(() => readFileSync(join(folder, 'test_nobody.py'), 'utf8'), PATIENT).toBe(REGRESSION);
  // An open file is left for the person to save.
  await editing.text.getByText('count <= 0').waitFor();
  await editing.text.focus();
  await page.keyboard.press('Control+s');
  await expect.poll(() => readFileSync(join(folder, 'shop.py'), 'utf8'), PATIENT).toBe(FIXED);
  // The program is still held at its exception. The session is ended here because the next test
  // gets the same application.
  await page.keyboard.press('Shift+F5');
  await editing.text.locator('.cm-debug-line').waitFor({ state: 'detached', ...PATIENT });
});

test.skipIf(lacks('pytest', 'pytestCov', 'systemPython'))('an agent covers a line', LONG, async () => {
  const { application, folder } = await running();
  const { page, editing, summary, ...person } = testing(application);
  await editing.open('shop.py');
  // Chosen again, since this test may run alone, or in a new application after a failure.
  await selectToolchain(application, /Python/, /\.venv/);
  await person.showView();
  await person.rowAction('test_shop.py', 'Run with coverage');
  // The percentage shows that coverage has arrived. 'attached' is enough, as the text may be in
  // the page without being visible.
  await person
    .row('test_shop.py')
    .getByText(/\d%/)
    .waitFor({ state: 'attached', ...PATIENT });
  await editing.tab('shop.py').first().click();
  // A locator is looked up anew at each use, so the click further down finds the mark even if it
  // was redrawn as an offer.
  const mark = page.locator('.cm-coverage-status-uncovered:visible').first();
  await mark.waitFor(PATIENT);
  // It becomes an offer as soon as the agents' plugin runs.
  await page.locator('.cm-coverage-status-uncovered[data-offer]:visible').first().waitFor(PATIENT);
  await application.takePicture('agent-coverage');
  await mark.click({ button: 'right' });
  await page.getByRole('button', { name: 'Apply', exact: true }).click(PATIENT);
  await expect.poll(() => readFileSync(join(folder, 'test_debt.py'), 'utf8'), PATIENT).toBe(COVERING);
  // The run of `test_shop.py` also ends with 1 passed, so the file's name is what shows that the
  // applied test has been run.
  await summary.getByText(/1 passed, 0 failed.*test_debt\.py/).waitFor(PATIENT);
});

test('a change that makes a program slower is not offered as a speedup', LONG, async () => {
  const { application, folder } = await running();
  const { page } = application;
  const editing = new Editing(application);
  await editing.open('busy.js');
  await selectToolchain(application, /Node/, /./);
  await editing.run('Profile current file');
  await page.getByText('--cpu-prof-dir').waitFor(PATIENT);
  await page.getByRole('button', { name: 'Profile', exact: true }).click();
  await page.getByRole('button', { name: 'Optimize' }).click(PATIENT);
  await send(application);
  // Fourteen runs of the program.
  await page.getByRole('status').getByText('Improvement not confirmed').waitFor({ timeout: 180_000 });
  await application.takePicture('agent-speedup');
  // Asked only after the verdict, because `count` doesn't wait. The pattern also catches longer
  // labels that begin with "Apply".
  expect(await page.getByRole('button', { name: /^Apply/ }).count()).toBe(0);
  // The agent's version has 900 in place of 300, so any trace of it in the project would show
  // here.
  expect(readFileSync(join(folder, 'busy.js'), 'utf8')).toBe(BUSY.js);
});
