/** What the workbench asks of agents, with the sample plugin that runs them and a scripted agent. */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator } from 'playwright-core';
import { expect, test } from 'vitest';
import type { Application } from '../../driver/application.ts';
import { chooseAssistant } from '../../driver/assistants.ts';
import { debugging } from '../../driver/debugging.ts';
import { Editing } from '../../driver/editing.ts';
import { makeFolder } from '../../driver/fixture.ts';
import { freePort } from '../../driver/free-port.ts';
import { projectsInTurn } from '../../driver/projects.ts';
import { startWithOurNode, testing } from '../../driver/testing.ts';
import { chooseToolchain, openToolchains } from '../../driver/toolchains.ts';
import { AgentPanel, connectAgent, textOf } from '../../plugins/agent/outside.ts';
import { bundleAgentPlugin } from '../../plugins/agent/package.ts';
import { lacks } from '../../program.ts';
import {
  type AssistedProject,
  BRIEFLY_BUSY,
  CHECKED,
  COVERING,
  FIRST_PRICE,
  LINTED,
  REGRESSION,
  SCRIPT,
  SHARE_FIXED,
  SHOP,
} from './assisted-projects.ts';

const PATIENT = { timeout: 120_000 };
/**
 * The limit for a whole test, which has to leave room for several patient waits in a row.
 */
const LONG = { timeout: 500_000 };

/** Where agents from outside reach the application. */
let port: number;
/**
 * The port is chosen before the plugin is bundled, because it is built into the bundle. Tests that
 * connect from outside read it after opening a project, when it has been set.
 */
const openInTurn = projectsInTurn(async (folder) => {
  port = await freePort();
  const { folder: sample } = await bundleAgentPlugin(makeFolder(), port);
  return startWithOurNode(folder, {}, { builtinPackages: [sample], settings: CHECKED.settings });
});

/**
 * An application may serve more than one test, so each project applies its own settings after it
 * opens, whatever the application was started with.
 */
async function open({ files, prepare, settings }: AssistedProject) {
  const project = await openInTurn(files, prepare);
  await project.application.applySettings(settings);
  return project;
}

/** The shop, with what its agent is to do. */
async function openShop(script: object) {
  // The script goes into the folder once the project is open, and before the test asks the agent
  // for anything.
  const project = await open(SHOP);
  writeFileSync(join(project.folder, SCRIPT), JSON.stringify(script));
  return project;
}

/**
 * Selects the first line of the open file and asks about it. `line` must be the text of that first
 * line, or the right click would land outside the selection. The returned chat is where the answer
 * is to be looked for.
 */
async function askAboutSelection({ page }: Application, instruction: string, line = 'const a = 1;'): Promise<Locator> {
  // A function and not a step done once, so that the selection is made afresh whenever the menu is
  // opened.
  const openMenu = async (): Promise<void> => {
    await page.keyboard.press('Control+Home');
    await page.keyboard.press('Shift+End');
    await page.getByText(line).click({ button: 'right', position: { x: 20, y: 5 } });
  };
  await chooseAssistant(page, openMenu, 'Ask about the selection', PATIENT);
  const chat = page.getByRole('region', { name: 'Ask about the selection' });
  await chat.getByRole('textbox').fill(instruction);
  await page.keyboard.press('Enter');
  return chat;
}

/**
 * The button in the review only opens a dialog whose button has the same name, so the second click
 * is confined to the dialog.
 */
async function applyUnverified({ page }: Application): Promise<void> {
  await page.getByRole('button', { name: 'Apply without verification' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Apply without verification' }).click();
}

/** What an agent reports that wants to rename a symbol. */
function renaming(target: { readonly symbol: string }, newName: string, revision: string, explanation: string) {
  const step = {
    id: 'rename',
    label: `Rename ${target.symbol} to ${newName}`,
    explanation,
    dependsOn: [],
    operation: { kind: 'rename', newName },
    target,
  };
  const graph = { nodes: [], edges: [] };
  const plan = { id: 'plan', revision, goal: `Say ${newName}`, graphBefore: graph, graphAfter: graph, steps: [step] };
  return { plan, selectedSteps: [step.id] };
}

/** Lets the agent have what the program or its tests have shown. */
async function send({ page }: Application): Promise<void> {
  // The long limit is for the dialog to appear, since what it shows may have to be gathered first.
  await page.getByRole('dialog').getByRole('button', { name: 'Send' }).click(PATIENT);
}

test('an agent explains a stop once the person has seen what it gets', LONG, async () => {
  const { application } = await open(CHECKED);
  const { page, editing, breakAt, stoppedAt, panel } = debugging(application);
  await editing.open('main.js');
  await breakAt('return total');
  await page.keyboard.press('F5');
  await stoppedAt('return total');
  await panel.getByRole('button', { name: 'Explain stop' }).click(PATIENT);
  const question = page.getByRole('dialog');
  // The question lists the values at the stop, here the variable `total`, before anything is sent.
  await question.getByText('"name": "total"').waitFor();
  // Cancelling must not use up the offer: the same button asks again, and only the second question
  // is answered with Send.
  await question.getByRole('button', { name: 'Cancel' }).click();
  await panel.getByRole('button', { name: 'Explain stop' }).click();
  await question.getByRole('button', { name: 'Send' }).click();
  await panel.getByText('The count is negative.').waitFor(PATIENT);
  // A step moves the program on to another stop. The explanation stays visible but has to be
  // marked as belonging to the one before.
  await page.keyboard.press('F10');
  await panel.getByText('For the previous stop').waitFor();
  // Lets the program run to its end. The highlighted line vanishes once it is no longer stopped.
  await page.keyboard.press('F5');
  await editing.text.locator('.cm-debug-line').waitFor({ state: 'detached', ...PATIENT });
});

test.skipIf(lacks('debugpy', 'pytest', 'systemPython'))('an agent finds why a program fails', LONG, async () => {
  const { application, folder } = await open(CHECKED);
  const { page, editing, panel, stoppedAt } = debugging(application);
  await editing.open('share.py');
  await openToolchains(application, /Python/);
  // The project's own environment is chosen before the start, since the debugged program runs with
  // the selected Python.
  await chooseToolchain(application, /\.venv/);
  await editing.text.focus();
  await page.keyboard.press('F5');
  // No breakpoint is set in this test, so the stop at the division comes from the error itself.
  await stoppedAt('return total / count');
  await panel.getByRole('button', { name: 'Find cause' }).click(PATIENT);
  await page.getByRole('dialog').getByRole('textbox').fill('It fails');
  await page.getByRole('dialog').getByRole('button', { name: 'Find cause' }).click();
  await send(application);
  await panel.getByText('Nobody shares · confirmed').waitFor(PATIENT);
  // The regression test counts as evidence only if it fails on the unfixed program, and the panel
  // says that it did.
  await panel.getByText('test_nobody.py: fails before the fix').waitFor();
  await application.takePicture('agent-cause');
  await panel.getByRole('button', { name: 'Show the fix and regression test' }).click();
  await page.getByRole('button', { name: 'Apply', exact: true }).click(PATIENT);
  // test_nobody.py isn't open in an editor, so applying writes it to disk directly, unlike
  // share.py below.
  await expect.poll(() => readFileSync(join(folder, 'test_nobody.py'), 'utf8'), PATIENT).toBe(REGRESSION);
  // An open file is left for the person to save.
  await editing.text.getByText('count <= 0').waitFor();
  await editing.text.focus();
  await page.keyboard.press('Control+s');
  await expect.poll(() => readFileSync(join(folder, 'share.py'), 'utf8'), PATIENT).toBe(SHARE_FIXED);
  // The program is still held at its error, so the session is ended by hand.
  await page.keyboard.press('Shift+F5');
  await editing.text.locator('.cm-debug-line').waitFor({ state: 'detached', ...PATIENT });
});

test.skipIf(lacks('pytest', 'pytestCov', 'systemPython'))('an agent covers a line', LONG, async () => {
  const { application, folder } = await open(CHECKED);
  const { page, editing, summary, ...person } = testing(application);
  await editing.open('share.py');
  await openToolchains(application, /Python/);
  await chooseToolchain(application, /\.venv/);
  await person.showView();
  await person.rowAction('test_share.py', 'Run with coverage');
  // A percentage in the row means that the coverage has arrived. Being attached is enough, as it
  // needn't be visible for the marks to be there.
  await person
    .row('test_share.py')
    .getByText(/\d%/)
    .waitFor({ state: 'attached', ...PATIENT });
  await editing.tab(/^share\.py/).click();
  // `:visible` leaves out marks that are in the page but not shown, which `first()` might
  // otherwise pick.
  const mark = page.locator('.cm-coverage-status-uncovered:visible').first();
  await mark.waitFor(PATIENT);
  // It becomes an offer as soon as the agents' plugin runs.
  await page.locator('.cm-coverage-status-uncovered[data-offer]:visible').first().waitFor(PATIENT);
  await application.takePicture('agent-coverage');
  // The click on the mark is itself the request: no menu entry is chosen and no question answered
  // before the change is ready to apply.
  await mark.click({ button: 'right' });
  await page.getByRole('button', { name: 'Apply', exact: true }).click(PATIENT);
  await expect.poll(() => readFileSync(join(folder, 'test_debt.py'), 'utf8'), PATIENT).toBe(COVERING);
  // The new test runs after the change is applied without the person starting it, and its result
  // reaches the summary.
  await summary.getByText(/1 passed, 0 failed.*test_debt\.py/).waitFor(PATIENT);
});

test('a change that makes a program slower is not offered as a speedup', LONG, async () => {
  const { application, folder } = await open(CHECKED);
  const { page } = application;
  const editing = new Editing(application);
  await editing.open('busy.js');
  await openToolchains(application, /Node/);
  await chooseToolchain(application);
  await editing.run('Profile current file');
  // The command line is shown before the profile starts, so the person can see how the program
  // will be run.
  await page.getByText('--cpu-prof-dir').waitFor(PATIENT);
  await page.getByRole('button', { name: 'Profile', exact: true }).click();
  await page.getByRole('button', { name: 'Optimize' }).click(PATIENT);
  await send(application);
  // Fourteen runs of the program.
  await page.getByRole('status').getByText('Improvement not confirmed').waitFor({ timeout: 180_000 });
  await application.takePicture('agent-speedup');
  // The pattern is open at its end, so it covers both "Apply" and "Apply without verification":
  // neither may be offered for a change that didn't help.
  expect(await page.getByRole('button', { name: /^Apply/ }).count()).toBe(0);
  expect(readFileSync(join(folder, 'busy.js'), 'utf8')).toBe(BRIEFLY_BUSY);
});

test('an agent explains and fixes a problem, and proposes how the project is run', LONG, async () => {
  const { application, folder } = await open(LINTED);
  const { page } = application;
  const editing = new Editing(application);
  await editing.open('a.js');
  await openToolchains(application, /Node/);
  await chooseToolchain(application);
  // The count of problems is a button too, and opens the list that holds the row.
  await page.getByTitle('1 error').click(PATIENT);
  const problem = page.locator('.problems-entry', { hasText: 'Unexpected var' });
  // The row shows its actions to whoever points at it.
  await problem.hover(PATIENT);
  await problem.getByRole('button', { name: 'Explain' }).click(PATIENT);
  await page.getByText('A var is seen too early.').waitFor(PATIENT);
  await page.getByRole('button', { name: /eslint.org.*no-var/ }).waitFor();

  await editing.open('a.js');
  const fix = page.getByRole('menuitem', { name: 'Fix', exact: true });
  // A menu that is already open doesn't gain entries later, so each attempt closes the last one
  // and opens it anew. If the "AI" entry is missing, the hover gives up after two seconds and
  // throws.
  const isOffered = async (): Promise<boolean> => {
    await page.keyboard.press('Escape');
    await editing.text.getByText('var').click({ button: 'right' });
    await page.getByRole('menuitem', { name: 'AI', exact: true }).hover({ timeout: 2000 });
    return await fix.isVisible();
  };
  // The catch turns such a failed attempt into `false`, so polling goes on. The successful attempt
  // leaves the menu open, which the next two steps rely on.
  await expect.poll(() => isOffered().catch(() => false), PATIENT).toBe(true);
  expect(await page.getByRole('menuitem', { name: 'Why is this code so?' }).count()).toBe(1);
  await fix.click();
  // The build and Vitest had the project's packages.
  await page.getByRole('button', { name: 'Apply', exact: true }).click(PATIENT);
  // The review has taken the editor's place, so the file is brought back to see `var` replaced by
  // `let` and to save it.
  await editing.open('a.js');
  await editing.text.getByText('export let a').waitFor(PATIENT);
  await editing.text.focus();
  await page.keyboard.press('Control+s');

  await editing.run('Propose run configurations');
  // Only ticked proposals are saved, and the box appears once the agent has answered.
  await page.getByRole('checkbox', { name: 'Start the server' }).check(PATIENT);
  await application.takePicture('intelligence-proposals');
  await page.getByRole('button', { name: 'Save the chosen ones' }).click();
  const launch = (): string => readFileSync(join(folder, '.vscode/launch.json'), 'utf8');
  await expect.poll(launch, PATIENT).toContain('"name": "Start the server"');
  // The file had a comment and an entry of the person's own. Both must survive letter for letter,
  // which they wouldn't if it were parsed and written out again as plain JSON.
  expect(launch()).toContain('// The one that I use.');
  expect(launch()).toContain('{ "name": "Mine", "type": "node" }');
});

test('an agent explains why a task failed, and its command runs only at a click', LONG, async () => {
  const { application, folder } = await open(LINTED);
  const { page } = application;
  const editing = new Editing(application);
  const why = page.getByRole('button', { name: 'Why the run failed' });
  // Both are offered once the plugin has said what its agents can do, and the list of commands is made as it opens.
  const isOffered = async (): Promise<boolean> => {
    await page.keyboard.press('Control+Shift+P');
    await page.locator('.quick-pick-input').fill('>Propose run');
    const offered = page.getByRole('option', { name: 'Propose run configurations' });
    // Both outcomes become a value instead of an error, so the Escape below is reached either way
    // and the next attempt starts with the list closed.
    const isThere = await offered.waitFor({ timeout: 2000 }).then(
      () => true,
      () => false,
    );
    await page.keyboard.press('Escape');
    return isThere;
  };
  await expect.poll(isOffered, PATIENT).toBe(true);
  await editing.run('Run task');
  await page.getByRole('option', { name: 'harvest' }).click();
  await why.click();
  const question = page.getByRole('dialog');
  // The output of the failed task is part of the question, so the person sees it before the agent
  // does.
  await question.getByText('No such file or directory').waitFor();
  await application.takePicture('task-context');
  await question.getByRole('button', { name: 'Send' }).click();
  const report = page.locator('.run-assistant');
  // The tags are looked for as text: markup in an agent's answer is shown as it was written and
  // not turned into bold type.
  await report.getByText('<b>There are no apples.</b>').waitFor(PATIENT);
  await report.getByText('echo ripe > apples').waitFor();
  await application.takePicture('task-why');
  const apples = join(folder, 'apples');
  // Checked twice, here after the command is shown and again while the confirmation is open,
  // because neither may run it.
  expect(existsSync(apples)).toBe(false);
  // This click only leads to a confirmation that repeats the command. The answer "Run Task" is
  // what starts it.
  await report.getByRole('button', { name: 'Run' }).click();
  const confirmation = await application.dialog();
  await confirmation.getByText('echo ripe > apples').waitFor();
  expect(existsSync(apples)).toBe(false);
  await application.answer('Run Task');
  // Gives `false` until the file exists, then its text. `echo` adds the line break that is
  // expected after "ripe".
  await expect.poll(() => existsSync(apples) && readFileSync(apples, 'utf8'), PATIENT).toBe('ripe\n');
});

test('test failures go to an agent only once the person has seen them', LONG, async () => {
  const { application, folder } = await open(LINTED);
  const { page, editing, summary, results, ...person } = testing(application);
  const panel = await new AgentPanel(page).open();
  // Puts a known text under "Last", so that the check after Cancel can show that nothing new
  // reached the agent.
  await panel.press('Take context');
  await panel.says('Last', 'Take context: done');
  // One and one is 2 and not 3, which gives the message "expected 2 to be 3" that is looked for in
  // the question and at the agent.
  const failing = "import { expect, it } from 'vitest';\nit('adds', () => expect(1 + 1).toBe(3));\n";
  writeFileSync(join(folder, 'a.test.js'), failing);
  await editing.open('a.test.js');
  // Another test may have chosen one in this application.
  await openToolchains(application, /Node/);
  // The version of the Node that runs this test, so the entry exists on whatever machine it runs.
  await person.chooseToolchain(`Node.js ${process.versions.node}`);
  await editing.run('Run tests in file');
  await summary.getByText('0 passed, 1 failed').waitFor(PATIENT);
  // Within this test the name hides the function `send` above: here it is the button that opens
  // the question, which is answered separately.
  const send = results.getByRole('button', { name: 'Send failures to agent' });
  await send.click();
  const question = page.getByRole('dialog');
  await question.getByText('expected 2 to be 3').waitFor();
  await application.takePicture('failures-question');
  await question.getByRole('button', { name: 'Cancel' }).click();
  await results.getByText('You did not agree to share them.').waitFor();
  // Still the text from before, so the cancelled question has sent nothing.
  await panel.says('Last', 'Take context: done');
  await send.click();
  await question.getByRole('button', { name: 'Send' }).click();
  await panel.says('Last', 'Took: AssertionError: expected 2 to be 3');
});

const PAGE = SHOP.files['page.txt'];

test('an agent changes the selected text of a file, and the person applies it', LONG, async () => {
  // `replacement` is the new text for the selection, and `files` holds the whole page with the
  // same change. `replace` with a string changes only the first "1", so the rest of the page stays
  // equal.
  const { application, folder } = await openShop({
    'inline-chat': {
      report: {
        schema: 'ide.inline-chat@1',
        revision: '$request.origin.revision',
        explanation: 'It is two now.',
        replacement: '<p>2 tea</p>',
      },
      files: { 'page.txt': PAGE.replace('1', '2') },
    },
  });
  const { page } = application;
  const editing = new Editing(application);
  await editing.open('page.txt');
  const chat = await askAboutSelection(application, 'Make it two', '<p>1 tea</p>');
  await chat.getByText('It is two now.').waitFor(PATIENT);
  await chat.getByRole('button', { name: 'Review the change' }).click();
  await page.getByRole('button', { name: 'Apply without verification' }).waitFor();
  // Opening the review must leave the file alone. It changes only after the change is applied and
  // saved.
  expect(readFileSync(join(folder, 'page.txt'), 'utf8')).toBe(PAGE);
  await applyUnverified(application);
  await editing.text.getByText('<p>2 tea</p>').waitFor(PATIENT);
  await page.keyboard.press('Control+s');
  await expect.poll(() => readFileSync(join(folder, 'page.txt'), 'utf8'), PATIENT).toBe(PAGE.replace('1', '2'));
});

test('a plugin that is switched off in mid-task ends it with one notice', LONG, async () => {
  // The delay is longer than any single patient wait here, so the task is still running when the
  // plugin is switched off.
  const { application } = await openShop({ 'inline-chat': { report: {}, delayMs: 200_000 } });
  const { page } = application;
  const editing = new Editing(application);
  await editing.open('a.txt');
  const chat = await askAboutSelection(application, 'Make it two');
  const progress = page.locator('.ide-assistant-progress');
  // The Cancel button shows that the task has really begun. Switching off any earlier would test
  // something else.
  await progress.getByRole('button', { name: 'Cancel' }).waitFor(PATIENT);
  await page.locator('[data-pinned=plugins]').click();
  await page.locator('.plugin-card').getByRole('switch').uncheck();
  const notice = page.getByText('The plugin that runs the agents’ tasks is off or doesn’t answer');
  await notice.waitFor(PATIENT);
  // The chat and its running task both lose the plugin, but the person is told once.
  expect(await notice.count()).toBe(1);
  await progress.getByRole('button').first().waitFor({ state: 'detached' });
  await editing.tab('a.txt').click();
  await editing.text.getByText('const a = 1;').waitFor();
  await application.takePicture('assistants-off');
  // A chat that nothing can answer any more is taken away, while the file's text stays in its tab.
  expect(await chat.count()).toBe(0);
  await notice.click();
  await notice.waitFor({ state: 'detached' });
  await page.getByText('const a = 1;').click({ button: 'right', position: { x: 20, y: 5 } });
  // Waits until the menu has entries. Otherwise the count of zero below would also hold for a menu
  // that hasn't opened.
  await page.getByRole('menuitem').first().waitFor();
  expect(await page.getByRole('menuitem', { name: 'AI', exact: true }).count()).toBe(0);
  await page.keyboard.press('Escape');
  await page.locator('[data-pinned=plugins]').click();
  // Switched on again at the end, since a later test may get the same application.
  await page.locator('.plugin-card').getByRole('switch').check();
});

test('an agent renames a symbol across files, and the person applies the plan', LONG, async () => {
  const { 'fee.ts': fee, 'bill.ts': bill } = SHOP.files;
  // `fee` has three letters and follows the 16 characters of `export function `, so it lies from
  // 16 to 19.
  const range = { start: { line: 0, character: 16 }, end: { line: 0, character: 19 } };
  const place = { path: 'fee.ts', position: range.start };
  const target = { path: 'fee.ts', symbol: 'fee', range };
  // The agent asks both tools from the start of the name, then reports a plan and carries out its
  // one step.
  const { application, folder } = await openShop({
    refactoring: {
      tools: [
        ['ide.references', place],
        ['ide.callHierarchy', { ...place, direction: 'outgoing' }],
      ],
      report: renaming(target, 'charge', '$revision', '$tools'),
      refactor: ['rename'],
    },
  });
  const { page } = application;
  const editing = new Editing(application);
  const textIn = (name: string): string => readFileSync(join(folder, name), 'utf8');

  await editing.open('fee.ts');
  await page.keyboard.press('Control+Home');
  const word = editing.text.locator('.cm-line', { hasText: 'function fee' }).getByText('fee', { exact: true });
  await chooseAssistant(page, () => word.click({ button: 'right' }), 'Plan a refactoring…', PATIENT);
  await page.getByRole('dialog').getByRole('textbox').fill('Say charge');
  await page.getByRole('dialog').getByRole('button', { name: 'Plan a refactoring…' }).click();

  const steps = page.locator('.review-plan');
  await steps.getByText('Rename fee to charge').waitFor(PATIENT);
  await application.takePicture('agent-refactoring');
  const found = await steps.locator('.review-plan-step p').first().textContent();
  // The references lead to the other file, and the outgoing calls to `base`, which `fee` calls.
  // Both answers stand in the step's explanation.
  expect(found).toContain('bill.ts');
  expect(found).toContain('"name":"base"');
  expect([textIn('fee.ts'), textIn('bill.ts')]).toEqual([fee, bill]);

  writeFileSync(join(folder, 'bill.ts'), `${bill}// Mine\n`);
  await applyUnverified(application);
  const refusal = page.getByRole('dialog').filter({ hasText: '1 of 2 files changed meanwhile' });
  await refusal.waitFor(PATIENT);
  // One stale file blocks the whole plan: fee.ts isn't renamed on its own, and the person's added
  // line is kept.
  expect([textIn('fee.ts'), textIn('bill.ts')]).toEqual([fee, `${bill}// Mine\n`]);
  writeFileSync(join(folder, 'bill.ts'), bill);
  await refusal.getByRole('button', { name: 'Back to the review' }).click();
  await applyUnverified(application);
  // Only the call and the import are expected to change, so any other mention of the name in
  // bill.ts has to stay.
  await expect
    .poll(() => textIn('bill.ts'), PATIENT)
    .toBe(bill.replaceAll('fee(', 'charge(').replace('{ fee', '{ charge'));
  // An open file is left for the person to save.
  await editing.text.getByText('charge', { exact: true }).first().waitFor();
  await editing.text.focus();
  await page.keyboard.press('Control+s');
  await expect.poll(() => textIn('fee.ts'), PATIENT).toBe(fee.replace('fee', 'charge'));
});

test('an agent from outside works on a task with the tools of the workbench', LONG, async () => {
  const { 'price.ts': price, 'shop.ts': shop } = SHOP.files;
  // The scripted agent is kept waiting for almost six minutes, so the task stays open for the one
  // from outside to take over.
  const { application, folder } = await openShop({ 'inline-chat': { report: {}, delayMs: 350_000 } });
  const { page } = application;
  const editing = new Editing(application);
  const panel = await new AgentPanel(page).open();
  await panel.press('Start gateway');
  await panel.says('Gateway', 'leader bind-complete serving');

  await editing.open('price.ts');
  await askAboutSelection(application, 'Call it cost', FIRST_PRICE);
  await page.getByRole('button', { name: 'Connect an external agent' }).click(PATIENT);
  await application.answer('Open the route');
  await page.getByText('An external agent can work on the task now').waitFor(PATIENT);
  await application.takePicture('outside-agent');
  // Opening the route has put the connection's settings on the clipboard as JSON. The token is
  // what follows "Bearer " in the Authorization header.
  const { headers } = JSON.parse(await page.evaluate<string>('vorn.clipboardReadText()'));
  const token = headers.Authorization.replace('Bearer ', '');
  const agent = await connectAgent(port, token);
  // Tools answer with JSON as text, which is parsed here. Calls go through the task's own
  // connection unless another client is passed.
  const call = async (name: string, given: Record<string, unknown>, client = agent) =>
    JSON.parse(textOf(await client.callTool({ name, arguments: given }, undefined, PATIENT)));
  const { tools } = await agent.listTools();
  // Sorted first, so the order in which the server lists them doesn't matter.
  expect(tools.map(({ name }) => name).sort()).toEqual(['ide_applyRefactoring', 'ide_references', 'ide_symbols']);
  // The window has more tools for whoever has its own token.
  const everything = await connectAgent(port, await panel.token('full'));
  const echo = { name: 'echo', arguments: { text: 'tea' } };
  expect(textOf(await everything.callTool(echo))).toBe('echo: tea');
  // The refusal comes back as the text of a normal result. The call doesn't throw, so the agent
  // can read why.
  expect(textOf(await agent.callTool(echo))).toContain('This route carries only its three IDE tools');

  // This `price` is a constant: `export const ` is 13 characters long, which puts the name from 13
  // to 18.
  const range = { start: { line: 0, character: 13 }, end: { line: 0, character: 18 } };
  const found = await call('ide_references', { path: 'price.ts', position: range.start });
  expect(JSON.stringify(found.outcome)).toContain('shop.ts');
  // What lies outside of the project is left out, and the answer says so.
  const outgoing = { path: 'price.ts', position: range.start, direction: 'outgoing' };
  // Asked with the window's token, as the task's route doesn't carry this tool.
  expect(await call('ide_callHierarchy', outgoing, everything)).toMatchObject({
    truncated: true,
    outcome: { ok: true, data: [{ to: { name: 'tax', path: 'price.ts' } }] },
  });
  const target = { path: 'price.ts', symbol: 'price', range };
  // The plan carries the revision that the references were answered for, which ties it to the
  // state of the project that the agent has seen.
  const answer = await call('ide_applyRefactoring', renaming(target, 'cost', found.revision, 'As you said'));
  // An accepted call only brings the plan before the person. The check below shows that both files
  // are still as they were.
  expect(answer.outcome).toMatchObject({ ok: true });
  await page.locator('.review-plan').getByText('Rename price to cost').waitFor(PATIENT);
  await application.takePicture('outside-refactoring');
  const textIn = (name: string): string => readFileSync(join(folder, name), 'utf8');
  expect([textIn('price.ts'), textIn('shop.ts')]).toEqual([price, shop]);
  writeFileSync(join(folder, 'shop.ts'), `${shop}// Written meanwhile\n`);
  await applyUnverified(application);
  await page.getByRole('dialog').getByText('1 of 2 files changed meanwhile').waitFor(PATIENT);
  expect([textIn('price.ts'), textIn('shop.ts')]).toEqual([price, `${shop}// Written meanwhile\n`]);
  writeFileSync(join(folder, 'shop.ts'), shop);
  await page.getByRole('dialog').getByRole('button', { name: 'Back to the review' }).click();
  await applyUnverified(application);
  // Only shop.ts is compared, since price.ts is open in the editor and isn't saved here. The
  // import's `price }` and the factor in `* price` change, and the module path stays.
  await expect
    .poll(() => textIn('shop.ts'), PATIENT)
    .toBe(shop.replaceAll('price }', 'cost }').replace('* price', '* cost'));

  await page.getByRole('button', { name: 'Disconnect the external agent' }).click();
  await page.getByText('The external agent is disconnected', { exact: true }).first().waitFor(PATIENT);
  // Disconnecting has to end the token as well: a new connection with it is turned down with 401,
  // the HTTP status for missing or invalid credentials.
  await expect(connectAgent(port, token)).rejects.toMatchObject({ code: 401 });
  // Checked last, so it covers what the application has printed during the whole test, the refused
  // connection included.
  expect(application.output).not.toContain(token);
});
