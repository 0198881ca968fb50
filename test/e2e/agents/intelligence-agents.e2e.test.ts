/** Code intelligence with the sample plugin that runs agents' tasks, and a scripted agent. */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startApplication } from '../../driver/application.ts';
import { Editing } from '../../driver/editing.ts';
import { linkESLint, WITH_ESLINT } from '../../driver/eslint.ts';
import { commitAll, makeFolder } from '../../driver/fixture.ts';
import { endingWith, startOnce } from '../../driver/start-once.ts';
import { bundleAgentPlugin } from '../../plugins/agent/package.ts';

/**
 * The limit of a single wait, far below the 400 seconds of a test, so a step that hangs fails by
 * its own name and not as a timeout of the whole test. The same object serves the locators and
 * expect.poll.
 */
const PATIENT = { timeout: 60_000 };

/**
 * The comment makes this text invalid for a plain JSON parser, and the spacing inside "Mine" is
 * compared literally at the end of the first test. Saving a proposal therefore has to insert into
 * the text; writing the parsed object out again would lose both.
 */
const LAUNCH =
  '{\n  // The one that I use.\n  "version": "0.2.0",\n  "configurations": [{ "name": "Mine", "type": "node" }]\n}\n';
/**
 * Each key is a kind of task; its report is what the agent answers, and its files are what the
 * agent changes. The tags in the explanation of the failure are there on purpose: the second test
 * looks for them as visible text.
 */
const SCRIPT = {
  'diagnostics.explain': { report: { explanation: 'A var is seen too early.', sources: [] } },
  'diagnostics.fix': { report: { explanation: 'It is a let now.' }, files: { 'a.js': 'export let a = 1;\n' } },
  'run.configure': {
    report: {
      proposals: [
        {
          destination: 'launch',
          id: 'one',
          name: 'Start the server',
          explanation: 'As package.json starts it.',
          configuration: { type: 'node', request: 'launch', program: 'a.js' },
          requiredFiles: ['a.js'],
          errors: [],
        },
      ],
    },
  },
  'run.explain-failure': {
    report: {
      cause: 'code',
      explanation: '<b>There are no apples.</b>',
      sources: [],
      commands: [
        {
          id: 'one',
          command: 'echo ripe > apples',
          cwd: '$request.origin.projectId',
          shell: '/bin/sh',
          explanation: 'Grow some.',
          changesEnvironment: false,
        },
      ],
      configurationFix: null,
    },
  },
};
/**
 * No file of the project is called apples, so this task fails with the message of cat that the
 * second test waits for.
 */
const HARVEST = { label: 'harvest', type: 'process', command: 'cat', args: ['apples'] };

/**
 * Both tests take their application and folder from here, and neither undoes what it did. The
 * first changes a.js and launch.json; the second needs just the harvest task and the absence of
 * apples, so it doesn't depend on the first.
 */
const running = startOnce(async () => {
  const folder = makeFolder({
    'eslint.config.mjs': "export default [{ files: ['**/*.js'], rules: { 'no-var': 'error' } }];\n",
    'a.js': 'export var a = 1;\n',
    'package.json': '{ "type": "module", "scripts": { "start": "node a.js" } }\n',
    '.gitignore': 'node_modules\n',
    '.vscode/launch.json': LAUNCH,
    '.vscode/tasks.json': JSON.stringify({ version: '2.0.0', tasks: [HARVEST] }),
    'agent-script.json': JSON.stringify(SCRIPT),
  });
  // The commit comes before ESLint is linked, so it holds the files above and nothing of the
  // linter.
  commitAll(folder);
  linkESLint(folder);
  // The plugin is built in a folder of its own, so none of its files show up in the project.
  const { folder: sample } = await bundleAgentPlugin(makeFolder());
  // The spread comes first, so the folder and the packages given here win over keys of the same
  // name.
  const application = await startApplication({ ...WITH_ESLINT, folder, builtinPackages: [sample] });
  return { application, folder, [Symbol.asyncDispose]: endingWith(application, folder) };
});

// The steps build on each other: the explanation starts from the problem's row, the fix from the
// editor's menu, and the configurations are proposed once the fix has been applied.
test('an agent explains and fixes a problem, and proposes how the project is run', { timeout: 400_000 }, async () => {
  const { application, folder } = await running();
  const { page } = application;
  const editing = new Editing(application);
  await editing.open('a.js');
  // The title holds the count, and a.js breaks the no-var rule once. Another violation in the
  // opened code would change the title, and the click would find nothing.
  await page.getByTitle('1 error').click(PATIENT);
  const problem = page.locator('.problems-entry', { hasText: 'Unexpected var' });
  // The row shows its actions to whoever points at it.
  await problem.hover(PATIENT);
  await problem.getByRole('button', { name: 'Explain' }).click(PATIENT);
  await page.getByText('A var is seen too early.').waitFor(PATIENT);
  // The scripted report names no sources, so this link to the rule can't have come from the
  // agent's answer.
  await page.getByRole('button', { name: /eslint.org.*no-var/ }).waitFor();

  // Brings the editor back to the front, for the next clicks fall on its text.
  await editing.open('a.js');
  const fix = page.getByRole('menuitem', { name: 'Fix', exact: true });
  // One try at opening the submenu. Escape first closes a menu that an earlier try left open, and
  // the short limit on the hover lets a try end soon enough to be repeated.
  const isOffered = async (): Promise<boolean> => {
    await page.keyboard.press('Escape');
    await editing.text.getByText('var').click({ button: 'right' });
    await page.getByRole('menuitem', { name: 'AI', exact: true }).hover({ timeout: 2000 });
    return await fix.isVisible();
  };
  // A try that throws, as when the menu has no AI item yet, counts as false and is made again. The
  // one that succeeds leaves the submenu open, and the next two steps rely on that.
  await expect.poll(() => isOffered().catch(() => false), PATIENT).toBe(true);
  expect(await page.getByRole('menuitem', { name: 'Why is this code so?' }).count()).toBe(1);
  await fix.click();
  await page.getByText('This change is not verified: problems, build and tests could not all').first().waitFor(PATIENT);
  await page.getByRole('button', { name: 'Apply without verification' }).click(PATIENT);
  // The first button opens a dialog whose own button has the same name, so this one is looked up
  // inside the dialog.
  await page.getByRole('dialog').getByRole('button', { name: 'Apply without verification' }).click();
  await editing.open('a.js');
  await editing.text.getByText('export let a').waitFor(PATIENT);

  await editing.run('Propose run configurations');
  await page.getByRole('checkbox', { name: 'Start the server' }).check(PATIENT);
  await application.takePicture('intelligence-proposals');
  await page.getByRole('button', { name: 'Save the chosen ones' }).click();
  // A function, so that each poll reads the file anew.
  const launch = (): string => readFileSync(join(folder, '.vscode/launch.json'), 'utf8');
  await expect.poll(launch, PATIENT).toContain('"name": "Start the server"');
  // The new entry is there by now, so these two checks show that it was added beside the person's
  // own comment and configuration.
  expect(launch()).toContain('// The one that I use.');
  expect(launch()).toContain('{ "name": "Mine", "type": "node" }');
});

test('an agent explains why a task failed, and its command runs only at a click', { timeout: 400_000 }, async () => {
  const { application, folder } = await running();
  const { page } = application;
  const editing = new Editing(application);
  const why = page.getByRole('button', { name: 'Why the run failed' });
  // Both are offered once the plugin has said what its agents can do, and the list of commands is made as it opens.
  const isOffered = async (): Promise<boolean> => {
    // The palette is opened anew in each try, since a list that is already open would not gain the
    // command.
    await page.keyboard.press('Control+Shift+P');
    await page.locator('.quick-pick-input').fill('>Propose run');
    const offered = page.getByRole('option', { name: 'Propose run configurations' });
    // A wait that runs out rejects; both outcomes become a boolean, so the poll goes on instead of
    // failing at the first try.
    const isThere = await offered.waitFor({ timeout: 2000 }).then(
      () => true,
      () => false,
    );
    // The palette is closed whether or not the command was found, so the next try, or the "Run
    // task" below, starts without it.
    await page.keyboard.press('Escape');
    return isThere;
  };
  await expect.poll(isOffered, PATIENT).toBe(true);
  await editing.run('Run task');
  await page.getByRole('option', { name: 'harvest' }).click();
  await why.click();
  const question = page.getByRole('dialog');
  // The person sees the output of cat in the dialog before anything is sent with "Send".
  await question.getByText('No such file or directory').waitFor();
  await application.takePicture('task-context');
  await question.getByRole('button', { name: 'Send' }).click();
  const report = page.locator('.run-assistant');
  // The locator matches the tags as characters. Were the explanation rendered as markup, the
  // visible text would be without them and this wait would fail.
  await report.getByText('<b>There are no apples.</b>').waitFor(PATIENT);
  await report.getByText('echo ripe > apples').waitFor();
  await application.takePicture('task-why');
  const apples = join(folder, 'apples');
  // Showing the command has not run it. The same check is repeated once "Run" has opened the
  // confirmation.
  expect(existsSync(apples)).toBe(false);
  await report.getByRole('button', { name: 'Run' }).click();
  const confirmation = await application.dialog();
  await confirmation.getByText('echo ripe > apples').waitFor();
  expect(existsSync(apples)).toBe(false);
  await application.answer('Run Task');
  // While the file is missing the left side yields false and nothing is read, so the poll never
  // throws for that reason. The shell creates the file before echo writes to it, so an empty text
  // is possible for a moment and is polled again. The line end comes from echo.
  await expect.poll(() => existsSync(apples) && readFileSync(apples, 'utf8'), PATIENT).toBe('ripe\n');
});
