/*
 * Exercises profiling through the real user interface: programs are run under a profiler, and what
 * comes back is checked as flame graphs, tables, marked source lines and files on disk. Each test
 * calls begin, which opens a project, clears the tabs and the .vorn folder, and hands out the
 * helpers of personAt. The usual path is then ask, which names the file, confirm, which checks the
 * command and starts it, and box or openSource, which look at the result. The tests share one
 * opener, so a test that changes a setting of the application puts it back. The last test closes
 * the application.
 */
import { execFileSync } from 'node:child_process';
import {
  cpSync,
  existsSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { join, resolve } from 'node:path';
import { expect, test } from 'vitest';
import { BUSY, buildWithCMake, perfMayRecord, writePySpy } from '#core/main/developer/insights/profiling/testing.ts';
import type { Application } from '../../driver/application.ts';
import { Editing } from '../../driver/editing.ts';
import { commitAll, makeFolder } from '../../driver/fixture.ts';
import { commandLine, processesWith } from '../../driver/processes.ts';
import { projectsInTurn } from '../../driver/projects.ts';
import { startWithOurNode, WITHOUT_SERVERS } from '../../driver/testing.ts';
import { chooseToolchain, openToolchains } from '../../driver/toolchains.ts';
import { lacks, program } from '../../program.ts';

/**
 * Sixty seconds, for waits that last as long as a program under a profiler or the reading of a
 * large file. Waits without it keep their default limit.
 */
const patience = { timeout: 60_000 };
/** Its helper takes no hint. */
const ENDLESS = `const helper = "process.on('SIGTERM', () => {}); fs.writeFileSync('started', ''); setTimeout(() => {}, 2e5)";
require('node:child_process').spawn(process.execPath, ['-e', helper, __filename], { stdio: 'ignore' });
for (;;);
`;

/**
 * The recursion burns enough time to be sampled and stacks fibonacci upon itself, so one name
 * fills many boxes of the graph but has to be a single row in the table. The 300000 objects give
 * the heap profile something to record.
 */
const CALLS = `function fibonacci(n) {
  return n < 2 ? n : fibonacci(n - 1) + fibonacci(n - 2);
}
function main() {
  return fibonacci(35) + Array.from({ length: 300000 }, (_, index) => ({ index })).length;
}
main();
`;
/**
 * Each Keeper holds 5000 Leak objects, and globalThis keeps both from being collected. The first
 * snapshot therefore has 5000 of them and the second 10000, which makes the difference 5000.
 */
const LEAKING = `const { writeHeapSnapshot } = require('node:v8');
class Leak {}
class Keeper { leaks = Array.from({ length: 5000 }, () => new Leak()) }
globalThis.first = new Keeper();
writeHeapSnapshot('before.heapsnapshot');
globalThis.second = new Keeper();
writeHeapSnapshot('after.heapsnapshot');
`;

const openProject = projectsInTurn((folder) => startWithOurNode(folder, {}, WITHOUT_SERVERS));

/**
 * Locators are looked up anew at each use, so box and hotLines follow whichever tab is visible and
 * need not be made again after a tab changes.
 */
function personAt(application: Application) {
  const { page } = application;
  const editing = new Editing(application);
  // A string matches any part of a button's name, so the label may say more than the function.
  // Several boxes can match, and first() keeps a click from failing for that.
  const box = (name: string | RegExp) => page.locator('.profile-flame:visible').getByRole('button', { name }).first();
  return {
    page,
    editing,
    box,
    hotLines: page.locator('.cm-profile-hot-line:visible'),
    // Settling the toolchain beforehand lets a later ask lead straight to the confirmation.
    async selectToolchain(language: RegExp) {
      await openToolchains(application, language);
      await chooseToolchain(application);
    },
    // The command works on the current file, so the file has to be opened first. Nothing runs yet:
    // the command line is still to be confirmed.
    async ask(file: string) {
      await editing.open(file);
      await editing.run('Profile current file');
    },
    // Waiting for a part of the command line makes each call a check of what is about to run. The
    // exact name keeps the click off other buttons that merely contain the word.
    async confirm(commandPart: string) {
      await page.getByText(commandPart).waitFor(patience);
      await page.getByRole('button', { name: 'Profile', exact: true }).click();
    },
    // With Shift a click on a box leads to the source, while a plain click zooms. The jump counts
    // as done when the active line holds the expected text.
    async openSource(name: string, lineText: string | RegExp) {
      await box(name).waitFor(patience);
      await box(name).click({ modifiers: ['Shift'] });
      await page.locator('.cm-activeLine:visible', { hasText: lineText }).waitFor();
    },
  };
}

/** One project with programs in all languages, and with what other tools write. */
const PROGRAMS = Object.fromEntries(
  Object.entries({
    'busy.js': `// Works hard.\n${BUSY.js}`,
    'typed.ts': BUSY.ts,
    'brief.js': BUSY.js,
    'busy.py': BUSY.python,
    ...BUSY.go,
    ...BUSY.c,
    'module/work.test': 'mine',
    'calls.js': CALLS,
    'leaking.cjs': LEAKING,
    'src/m.js': 'one();\ntwo();\n// three\n',
    'lcov.info': 'SF:src/m.js\nDA:1,4\nDA:2,0\nend_of_record\n',
    'rubbish.xml': '<coverage',
  }).map(([name, text]) => [`project/${name}`, text]),
);

/** Opens it through a link: profiles name their sources by the real path. */
function linkPrograms(parent: string): string {
  const packages = join(parent, 'project/node_modules');
  // The copy comes first because it creates node_modules, without which the link to esbuild could
  // not be made. Node resolves modules from their real path, so the copied tsx looks for esbuild
  // in this folder.
  cpSync(resolve('node_modules/tsx'), join(packages, 'tsx'), { recursive: true });
  symlinkSync(resolve('node_modules/esbuild'), join(packages, 'esbuild'));
  symlinkSync(join(parent, 'project'), join(parent, 'link'));
  return join(parent, 'link');
}

/** Without the tabs and profiles of the test before. */
async function begin(files = PROGRAMS, prepare: (folder: string) => string | void = linkPrograms) {
  const { application, folder } = await openProject(files, prepare);
  const person = personAt(application);
  const tabs = person.page.locator('.editor-group').getByRole('tab');
  if ((await tabs.count()) > 0) await person.editing.run('Close all tabs');
  // Closing takes a moment. Going on only when no tab is left keeps a profile of the test before
  // from satisfying a wait of the next one.
  await expect.poll(() => tabs.count()).toBe(0);
  // With force, a project that has no .vorn folder yet is no error.
  rmSync(join(folder, '.vorn'), { recursive: true, force: true });
  return { application, folder, ...person };
}

test('a script is profiled after confirming, its flame graph zooms, and its source shows hot lines', async () => {
  const { application, folder, page, box, hotLines, ask, confirm, openSource } = await begin();

  await ask('busy.js');
  await chooseToolchain(application);
  await page.getByText('--cpu-prof-dir').waitFor();
  await application.takePicture('profile-confirm');
  await confirm('--cpu-prof-dir .vorn/profiles');
  await box('crunch').waitFor(patience);
  await application.takePicture('profile-node');
  await box('crunch').click();
  // Zooming into crunch leaves out what lies below it in the stack, so the box of the whole run
  // has to disappear.
  await box(/^all /).waitFor({ state: 'detached' });
  await openSource('crunch', 'function crunch');
  await hotLines.first().waitFor();
  // The pattern ignores everything in the folder, itself included, so profiles do not turn up as
  // changes in git.
  expect(readFileSync(join(folder, '.vorn/profiles/.gitignore'), 'utf8')).toBe('*\n');

  await ask('typed.ts');
  await confirm('--import file:');
  // For the typed program the jump is expected at the line with "type Unused", and no line may be
  // marked as hot.
  await openSource('crunch', 'type Unused');
  expect(await hotLines.count()).toBe(0);
});

test('a profile is held against the saved baseline of its configuration, in either language', async () => {
  const { application, folder, page, editing, box, selectToolchain, ask, confirm } = await begin(
    { 'busy.js': BUSY.js },
    commitAll,
  );
  const button = (name: string) => page.locator('.profile-assistant-actions:visible').getByRole('button', { name });
  // Used before and after the change, so that both runs go through the same command and differ in
  // the program alone.
  const profile = async (): Promise<void> => {
    await ask('busy.js');
    await confirm('--cpu-prof');
    await box('crunch').waitFor(patience);
  };
  await selectToolchain(/Node/);
  await profile();
  // Asked before anything was saved, the comparison has to say so. Once this very profile is the
  // baseline, it is compared with itself and nothing can be slower.
  await button('Compare with baseline').click(patience);
  await page.getByText('No baseline is saved for this configuration yet').waitFor();
  await button('Save baseline').click(patience);
  await page.getByText('The baseline is saved').first().waitFor();
  await button('Compare with baseline').click();
  await page.getByText('Nothing is slower than in the baseline').waitFor();
  expect(await page.locator('.ide-assistant-entry').count()).toBe(0);
  await page.keyboard.press('Control+w');
  // With the old tab gone, the buttons and the tab looked for later can only belong to the second
  // run.
  await editing.tab(/cpuprofile/).waitFor({ state: 'detached' });

  // Four times the number makes crunch work longer, and the pattern below wants at least two
  // digits, so 9% more would not do.
  writeFileSync(join(folder, 'busy.js'), BUSY.js.replace('300', '1200'));
  // The file was changed on disk, behind the editor's back. The run waits until the editor shows
  // the new text.
  await editing.text.getByText('1200').waitFor();
  await profile();
  await button('Compare with baseline').click(patience);
  await page.getByText(/^crunch · \d{2,}% more$/).waitFor();
  await application.takePicture('profile-baseline');

  await page.keyboard.press('Control+,');
  await page.getByLabel('Language', { exact: true }).selectOption('ru');
  // The profile that is already open has to change its language too, including the space that
  // Russian puts before the percent sign.
  await editing.tab(/cpuprofile/).click();
  await page.getByText(/^crunch · на \d{2,} % больше$/).waitFor();
  await button('Сохранить как базовый').click();
  await page.getByText('Базовый профиль сохранён').first().waitFor();
  // The next test looks for English labels, so the language is put back and the page is given time
  // to take it up.
  application.changeSettings({ language: 'en' });
  await page.locator('html[lang=en]').waitFor({ state: 'attached' });
});

test('a run that records nothing does not show the profile of the run before', async () => {
  const { folder, page, editing, box, selectToolchain, ask, confirm } = await begin();
  await selectToolchain(/Node/);
  await ask('brief.js');
  await confirm('--cpu-prof');
  await box('crunch').waitFor(patience);
  await page.keyboard.press('Control+w');
  // The closed tab is what gives the final count its meaning: a tab found then could only have
  // been opened by the run without a profile.
  await editing.tab(/cpuprofile/).waitFor({ state: 'detached' });

  // It ends well, but before Node has written anything.
  writeFileSync(join(folder, 'brief.js'), "process.execve('/bin/true', ['true']);\n");
  await editing.text.getByText('execve').waitFor();
  const nothing = page.getByText('The program ended without writing a profile.').first();
  const failure = page.getByText('Profiling failed.').first();
  for (let hasEnded = false; !hasEnded;) {
    await ask('brief.js');
    await confirm('--cpu-prof');
    // Either message ends the wait. A failure is clicked away before the next round, since
    // otherwise it would still be there and answer for that round.
    await nothing.or(failure).waitFor(patience);
    hasEnded = await nothing.isVisible();
    // Now and then a signal of Node's profiler is still on its way, and ends the other program.
    if (!hasEnded) await failure.click();
  }
  expect(await editing.tab(/cpuprofile/).count()).toBe(0);
  // The profile of the first run has to be gone from the folder as well, not just from the tabs.
  expect(readdirSync(join(folder, '.vorn/profiles'))).toEqual(['.gitignore']);
});

test.skipIf(lacks('systemPython'))('a missing py-spy is asked for once, and then records', async () => {
  const pySpy = writePySpy(makeFolder());
  const { application, box, hotLines, selectToolchain, ask, confirm, openSource } = await begin();
  await selectToolchain(/Python/);
  await ask('busy.py');
  // Answers the question for the program with a path outside the project.
  await application.choose(pySpy);
  await confirm('py-spy record --format speedscope');
  await openSource('crunch', 'return sum');
  await hotLines.first().waitFor();
  // The second run has no choice to make: if the path were asked for again, the wait for the
  // command would run out.
  await ask('busy.py');
  await confirm('py-spy record --format speedscope');
  await box('crunch').waitFor(patience);
});

test.skipIf(lacks('go'))("a Go file is profiled through its package's benchmarks", async () => {
  const { folder, hotLines, selectToolchain, ask, confirm, openSource } = await begin();
  await selectToolchain(/^Go/);
  await ask('work.go');
  // The path climbs one level because the command runs in the folder of the module, while profiles
  // belong to the project.
  await confirm('-cpuprofile ../.vorn/profiles/');
  // Before Go 1.20 a profile names no function's first line, only those that were sampled.
  await openSource('work.crunch', /crunch|for i|sum/);
  await hotLines.first().waitFor();
  // With -cpuprofile, go test leaves the test binary beside the package, by default as work.test.
  // The user's file of that name has to survive.
  expect(readFileSync(join(folder, 'module/work.test'), 'utf8')).toBe('mine');
  expect(readdirSync(join(folder, '.vorn/profiles'))).toEqual(['.gitignore', expect.stringMatching(/\.pprof$/)]);
});

// The order matters: perf is looked up and tried only after all four programs are known to be
// there.
test.skipIf(lacks('cmake', 'make', 'gcc', 'perf') || !perfMayRecord(program('perf')))(
  'a C file is profiled as the program that CMake has built from it',
  async () => {
    const { application, folder, box, ask, confirm } = await begin();
    // The folder from begin is the link, so the build is given the real path, which is then the
    // one in the debug information.
    buildWithCMake(program('cmake'), realpathSync(folder));
    await ask('main.c');
    await confirm('record -F 499 -g');
    await box('crunch').waitFor(patience);
    await application.takePicture('profile-perf');
    // Just the folded stacks stay in the folder; perf's own recording is not kept beside them.
    expect(readdirSync(join(folder, '.vorn/profiles'))).toEqual([
      '.gitignore',
      expect.stringMatching(/\.perf\.folded$/),
    ]);
  },
);

test('an imported coverage report marks the lines, until they are edited', async () => {
  const { application, folder, page, editing } = await begin();
  // Returns a function, so that it can be handed to poll as it is. That is why a direct count
  // needs the second pair of parentheses.
  const marks = (kind: string) => () => page.locator(`.cm-coverage-status-${kind}:visible`).count();
  await editing.open('m.js');

  await editing.run('Import coverage report');
  await application.choose(join(folder, 'rubbish.xml'));
  // The broken report comes first, to show that a refusal does not stand in the way of the next
  // import.
  await page.getByText('The coverage report is not valid.').first().waitFor();
  await editing.run('Import coverage report');
  await application.choose(join(folder, 'lcov.info'));
  await page.getByText('Coverage imported: 1 of 2 lines').first().waitFor();
  await expect.poll(async () => [await marks('covered')(), await marks('uncovered')()]).toEqual([1, 1]);
  await application.takePicture('coverage');

  await editing.type('x');
  // One edit makes both marks stale, the covered and the uncovered, not only that of the line
  // typed into.
  await expect.poll(marks('stale'), patience).toBe(2);
  // An unsaved tab would ask before the next test may close it.
  await page.keyboard.press('Control+s');
  await expect.poll(() => readFileSync(join(folder, 'src/m.js'), 'utf8')).toContain('x');
});

test('profiles of Node open as graphs and tables, and lead to their source', async () => {
  const { application, folder, page, hotLines } = await begin();
  const cwd = realpathSync(folder);
  // Runs the programs without the application and waits for each to end, so the files are complete
  // before they are opened.
  const node = (...values: string[]) => execFileSync(process.execPath, values, { cwd });
  node('--cpu-prof', '--cpu-prof-name=run.cpuprofile', 'calls.js');
  // Sampling about every 1024 bytes, far more often than by default, makes sure that even this
  // small program leaves samples.
  node('--heap-prof', '--heap-prof-name=run.heapprofile', '--heap-prof-interval=1024', 'calls.js');
  node('leaking.cjs');
  // The first 500 bytes of a good profile are JSON that breaks off in the middle.
  writeFileSync(join(cwd, 'cut.cpuprofile'), readFileSync(join(cwd, 'run.cpuprofile')).subarray(0, 500));
  writeFileSync(join(cwd, 'huge.heapsnapshot'), '');
  // Truncating to a greater length extends the file, so 200,000,000 bytes appear without being
  // written. The file must exist already, hence the empty write before.
  truncateSync(join(cwd, 'huge.heapsnapshot'), 200_000_000);
  const open = (name: string) => page.getByRole('treeitem', { name }).click();
  const view = page.locator('.profile-view:visible');
  const press = (name: string) => view.getByRole('button', { name, exact: true }).click();
  // A row is found by a cell with exactly this name. A looser match for Leak could also find rows
  // that only mention it.
  const row = (name: string) => view.getByRole('row').filter({ has: page.getByRole('cell', { name, exact: true }) });

  await open('huge.heapsnapshot');
  await page.locator('.profile-message:visible', { hasText: /bytes/ }).waitFor(patience);
  await open('cut.cpuprofile');
  await page.locator('.profile-message:visible', { hasText: /JSON/ }).waitFor(patience);

  await open('run.cpuprofile');
  // Counting starts at 0, so this is the third box of fibonacci, a call inside other calls.
  const third = view.getByRole('button', { name: /^fibonacci/ }).nth(2);
  await third.waitFor(patience);
  await application.takePicture('profile-flame');
  await third.click();
  await press('Reset zoom');
  await press('Functions');
  // However deep the recursion went, the table sums it up in one row.
  expect(await row('fibonacci').count()).toBe(1);
  await application.takePicture('profile-functions');
  await row('fibonacci').dblclick();
  await hotLines.first().waitFor(patience);
  await application.takePicture('profile-hot-lines');

  await open('before.heapsnapshot');
  await row('Keeper').waitFor(patience);
  await row('Leak').dblclick();
  // The last cell tells what keeps the object alive, from the owner down: a Keeper, its array,
  // then the Leak itself.
  expect(await view.getByRole('cell').last().textContent()).toMatch(/Keeper #\d+ → Array #\d+ → Leak #\d+$/);
  await application.takePicture('profile-heap');
  await press('Comparison');
  await application.choose(join(folder, 'after.heapsnapshot'));
  await expect.poll(() => row('Leak').getByRole('cell').nth(1).textContent(), patience).toBe('5000');

  await open('run.heapprofile');
  await row('(root)').waitFor(patience);
});

test('an endless program is stopped from the status bar, and by closing the window', async () => {
  // The process id makes the name unique, so that a search through command lines finds only what
  // this run has started.
  const name = `endless-${process.pid}.js`;
  const { application, folder, page, selectToolchain, ask, confirm } = await begin({ [name]: ENDLESS }, () => {});
  // The application asks git about the file, too. A git that has just ended has no command line any more.
  const running = () => processesWith(name).filter((pid) => commandLine(pid).includes('/node '));
  const runs = async () => {
    await ask(name);
    // Removed before the run is confirmed, so that the file can only come from the helper of this
    // run.
    rmSync(join(folder, 'started'), { force: true });
    await confirm('--cpu-prof');
    // The helper writes the file after it has set its handler for SIGTERM. From then on a polite
    // signal no longer ends it.
    await expect.poll(() => existsSync(join(folder, 'started')), patience).toBe(true);
    // The program and its helper: the script hands its own path on as an argument, so the name is
    // in both command lines.
    expect(running()).toHaveLength(2);
  };
  await selectToolchain(/Node/);
  await runs();
  await page.locator('#statusbar').getByText('◉ Profiling').click();
  await page.getByText('Profiling was stopped.').first().waitFor();
  // There is no poll here: by the time the message shows, both processes have to be gone.
  expect(running()).toEqual([]);

  await runs();
  expect(await application.close()).toBe(0);
  expect(running()).toEqual([]);
});
