/** Everything at once: a language server, a debugged program, tests, a terminal, a plugin's sidecar and an agent. */
import { existsSync, readdirSync, rmSync } from 'node:fs';
import { delimiter, dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { installPackages } from '#core/main/developer/test/testing.ts';
import { startModelServer } from '#test/agents/model-server.ts';
import { agentEnvironment, agentToolsIn, nothingBut } from '#test/agents/tools.ts';
import { type Application, startApplication } from '../driver/application.ts';
import { debugging } from '../driver/debugging.ts';
import { makeFolder } from '../driver/fixture.ts';
import { openPanel } from '../driver/plugins.ts';
import { commandLine, descendantsOf, endProcesses, type RunningProcess, stillRunning } from '../driver/processes.ts';
import { projectsInTurn } from '../driver/projects.ts';
import { startOnce } from '../driver/start-once.ts';
import { testing } from '../driver/testing.ts';
import { bundleAgentPlugin } from '../plugins/agent/package.ts';
import { SamplePanel } from '../plugins/agent/panel.ts';
import { bundleFreight } from '../plugins/freight/package.ts';

/**
 * Playwright's waits and Vitest's polls both read the key `timeout`, in milliseconds, so one
 * object serves both.
 */
const PATIENT = { timeout: 90_000 };
/**
 * Many waits of up to 90 seconds follow one another in a single case, so the case as a whole gets
 * ten minutes.
 */
const LONG = { timeout: 600_000 };

/**
 * The steps of `startEverything` feed on these files: `broken.ts` holds the one type error that is
 * waited for, `tides.ts` the line with the breakpoint, and `endless.test.js` leaves a file behind
 * before it waits for a day.
 */
const PROJECT = {
  'package.json': JSON.stringify({ devDependencies: { vitest: '*' } }),
  // The server needs to know neither a page's types nor those of the runner.
  'tsconfig.json': JSON.stringify({ compilerOptions: { lib: ['es2022'], types: [], noResolve: true, allowJs: true } }),
  'notes.txt': 'a note\n',
  'tides.ts': 'let height: number = 3;\nheight += 1;\n',
  'broken.ts': `const depth: number = 'deep';\n`,
  'endless.test.js': `import { writeFileSync } from 'node:fs';
import { it } from 'vitest';
it('never ends', { timeout: 86_400_000 }, () => {
  writeFileSync('tests-run', '');
  return new Promise((resolve) => setTimeout(resolve, 86_400_000));
});
`,
};

/** What the application finds on the machine. */
const surroundings = startOnce(async () => {
  // The server comes first because its address goes into the environment of the agents.
  const model = await startModelServer();
  // The application gets `temporary` as its TMPDIR and nothing else is put there, so the test can
  // tell what a host leaves behind.
  const [home, temporary, rest] = [makeFolder(), makeFolder(), makeFolder()];
  const own = agentEnvironment({ home, tools: agentToolsIn(join(rest, 'tools')), modelUrl: model.url });
  // The folder of the Node.js that runs the tests goes first, so a plain `node` finds the version
  // that `startEverything` picks as toolchain.
  const PATH = [dirname(process.execPath), own['PATH']].join(delimiter);
  // Nobody sends anything to the store.
  const packages = [await bundleFreight({ origin: 'http://127.0.0.1:9' }), await bundleAgentPlugin(rest)];
  return {
    model,
    temporary,
    options: {
      home,
      environment: nothingBut({ ...own, PATH, TMPDIR: temporary }),
      builtinPackages: packages.map(({ folder }) => folder),
    },
    // The model server is closed before the folders go, and the removal is retried while something
    // still holds a file.
    async [Symbol.asyncDispose]() {
      await model.close();
      for (const folder of [home, temporary, rest]) rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    },
  };
});

const openProject = projectsInTurn(async (folder) => startApplication({ folder, ...(await surroundings()).options }));

/** Answers all that runs for the window. */
async function startEverything(application: Application, folder: string): Promise<readonly RunningProcess[]> {
  // Each part has to prove that it runs before the next one starts; a process that came up late
  // would be missing from the list returned at the end.
  const { page, editing, breakAt, stoppedAt } = debugging(application);
  const { marks, chooseToolchain } = testing(application);
  const button = (name: string) => page.getByRole('button', { name, exact: true }).filter({ visible: true });
  await editing.open('broken.ts');
  await page.getByTitle(/1 error/).waitFor(PATIENT);
  await editing.open('endless.test.js');
  await marks.first().click();
  await chooseToolchain(`Node.js ${process.versions.node}`);
  // The file is written by the body of the test, so this shows that the test itself runs and not
  // merely its runner.
  await expect.poll(() => existsSync(join(folder, 'tests-run')), PATIENT).toBe(true);
  await editing.open('tides.ts');
  await breakAt('height += 1');
  await page.keyboard.press('F5');
  await stoppedAt('height += 1');
  await editing.run('New terminal');
  await page.locator('.xterm-helper-textarea').last().focus();
  // `touch` proves that the shell took the line. The odd number of seconds marks this `sleep`, so
  // that `OUTLASTS` can find it by its command line.
  await page.keyboard.type('touch terminal-runs; sleep 86399\n');
  await expect.poll(() => existsSync(join(folder, 'terminal-runs')), PATIENT).toBe(true);
  await openPanel(page.locator('[data-panel-key="freight:freight"]'), button('Connect'));
  await button('Connect').click(PATIENT);
  await page.locator('[data-plugin-view="freight"]').getByText('"open":"main"').waitFor(PATIENT);
  const agents = await new SamplePanel(page).open('New codex');
  await agents.press('New claude');
  await expect.poll(() => page.getByLabel('Session', { exact: true }).textContent(), PATIENT).toContain('awaiting');
  await page.getByLabel('Prompt', { exact: true }).fill('Talk');
  await agents.press('Send');
  // The reply was set to be endless, so from here on the agent is in the middle of an answer.
  await page.getByLabel('Talk', { exact: true }).getByText('on and on').waitFor(PATIENT);
  await editing.open('notes.txt');
  // This makes the text `unsaved a note`, which the test expects among the stored ones; it must
  // not be saved.
  await editing.type('unsaved ');
  return descendantsOf(application.host.pid!);
}

/** What stays while the application goes on: its browser, and the person's terminals, which belong to no project. */
const OUTLASTS = { page: /--user-data-dir=/, project: /--user-data-dir=|--init-file|sleep 86399/, application: /^$/ };

/**
 * The unsaved note makes the window ask before it closes, so the answer to the dialog is part of
 * quitting.
 */
async function quit(application: Application): Promise<void> {
  await application.person.close((await application.person.windows())[0]!);
  await application.page.getByRole('dialog').getByRole('button', { name: 'Close anyway' }).click(PATIENT);
  expect(await application.ended()).toBe(0);
}

/** What the person does while everything runs, and whether the application ends with it: those come last. */
const ENDINGS: Readonly<
  Record<string, { readonly ends: keyof typeof OUTLASTS; act(application: Application): Promise<void> }>
> = {
  'the project is switched': {
    ends: 'project',
    async act({ page }) {
      // A second call shows its folder in the page that is already open, which is why the new file
      // is looked for there.
      await openProject({ 'other.txt': 'other' });
      await page.getByRole('treeitem', { name: 'other.txt' }).waitFor(PATIENT);
      // Its panel was open when the project went.
      await new SamplePanel(page).open('New codex');
      expect(await page.getByText('did not start').count()).toBe(0);
    },
  },
  'the page is killed': {
    ends: 'page',
    async act(application) {
      const renderers = descendantsOf(application.host.pid!).filter(({ pid }) =>
        commandLine(pid).includes('--type=renderer'),
      );
      endProcesses(renderers.map(({ pid }) => pid));
      await application.join();
    },
  },
  'the host is killed and started again': {
    ends: 'application',
    async act(application) {
      // SIGKILL cannot be caught, so the host has no chance to end its children or remove its
      // folders itself.
      application.host.kill('SIGKILL');
      await application.ended();
      await application.release();
      await application.start();
    },
  },
  'the person quits': { ends: 'application', act: quit },
};

test.each(Object.entries(ENDINGS))('when %s, nothing of it stays and no text is lost', LONG, async (_name, ending) => {
  const { model, temporary } = await surroundings();
  // The reply has to be lined up before `startEverything` sends the prompt.
  model.next({ endless: 'on and on ' });
  const { application, folder } = await openProject({ ...PROJECT }, (project) => installPackages(project, 'vitest'));
  // Texts stored by earlier cases are still there: if one `unsaved a note` was left, two are
  // expected now.
  const texts = [...application.storedTexts(), 'unsaved a note\n'];
  const running = await startEverything(application, folder);
  // The note must have been stored before the ending strikes, or its loss would say nothing.
  await expect.poll(() => application.storedTexts()).toEqual(texts);
  // The pid is read now because a restart gives the application another host.
  const host = application.host.pid!;
  // When the project is switched, the terminal's `sleep 86399` is left out and may stay; when the
  // person quits, it has to end too.
  const doomed = running.filter(({ pid }) => !OUTLASTS[ending.ends].test(commandLine(pid)));
  const others = running.filter(({ pid }) => !OUTLASTS.page.test(commandLine(pid)));
  // Those of the browser and of TypeScript's server don't name the host.
  const folders = readdirSync(temporary).filter((name) => /^org\.chromium\.|^[\da-f]{32}$/.test(name));
  try {
    await ending.act(application);
    // Command lines instead of pids let a failure name what stayed.
    const left = () => stillRunning(doomed).map(({ pid }) => commandLine(pid));
    await expect.poll(left, PATIENT).toEqual([]);
    // With host 4321 a name holding `-4321-` counts, and the dashes keep 43210 from matching.
    const leftFolders = () =>
      readdirSync(temporary).filter((name) => name.includes(`-${host}-`) || folders.includes(name));
    // In the other cases the host lives on and may still use its folders.
    if (ending.ends === 'application') await expect.poll(leftFolders, PATIENT).toEqual([]);
    expect(application.storedTexts()).toEqual(texts);
  } finally {
    // This runs after a failure as well, so that no process of this case reaches the next; the
    // browser is spared.
    endProcesses(stillRunning(others).map(({ pid }) => pid));
  }
});
