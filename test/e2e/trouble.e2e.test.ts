/*
 * Brings trouble upon a running application and checks that unsaved text outlives it: damaged
 * stores, full and read-only disks, a folder that moves away, odd file names, and browser
 * processes that die or hang. Most tests share the one application that `running` starts, so their
 * order matters: terminals left running would hold up a quit, and the last test ends the
 * application. Each of them works on files of its own. The test with the small disks starts a
 * separate application, because its disks have to be mounted before the start.
 */
import { existsSync, globSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { type Application, startApplication } from '../driver/application.ts';
import { Editing } from '../driver/editing.ts';
import { makeFolder, makeProject } from '../driver/fixture.ts';
import { commandLine, endProcesses, pageProcesses, processesWith, processorTimeOf } from '../driver/processes.ts';
import { canMount, SmallDisk } from '../driver/small-disk.ts';
import { startOnce } from '../driver/start-once.ts';

const mounts = canMount();
/**
 * The first holds a sign that turns the direction of writing, so that it would read "exe.png". The
 * others hold a line break, markup, a separator of other systems, and what looks like a switch.
 */
const HOSTILE_NAMES = ['\u202egnp.exe', 'two\nlines.txt', '<img src=x onerror=alert(1)>.txt', 'back\\slash.txt', '-rf'];

/** Each test has files of its own in the project, and leaves the application running. */
const running = startOnce(async () => {
  // The project lies one level down, so that a test can rename it to a neighbour within the same
  // made folder.
  const folder = join(
    makeFolder({
      'project/sub/moved.txt': 'one\n',
      'project/kept.txt': 'two\n',
      'project/damaged.txt': 'one\n',
      'project/rounds.txt': '',
      'project/title.toml': '# Title',
      ...Object.fromEntries(HOSTILE_NAMES.map((name) => [`project/${name}`, 'x'])),
    }),
    'project',
  );
  mkdirSync(join(folder, 'dir\nwith \u202ebreak'));
  const application = await startApplication({ folder });
  // Adds to the application itself and not to a copy, so tests that read `application.page` after
  // a restart get the current page.
  return Object.assign(application, { folder, editing: new Editing(application) });
});

/** Starts a command in a new terminal, and waits until it says that it is ready. */
async function runInTerminal(application: Application, command: string): Promise<void> {
  const { page } = application;
  await new Editing(application).run('New terminal');
  await page.locator('.terminal-pane.running:visible .xterm textarea').focus();
  // The shell prints `ready` for `re""ady`, while the typed line shows the quotes. So the text is
  // found only once the command has run, not as soon as it is typed.
  await page.keyboard.type(`${command.replace('READY', 'echo re""ady')}\n`);
  await page.locator('.xterm-rows:visible').getByText('ready').waitFor();
}

// Before those that leave a program in a terminal, which would hold up its quitting.
test('damaged files of its own cost the application no text and no start', async () => {
  const application = await running();
  const { page, editing } = application;
  await editing.open('damaged.txt');
  await editing.type('unsaved ');
  await page.keyboard.press('Control+,');
  // Changes a setting so that there is a settings file to damage.
  await page.getByLabel('Theme').selectOption('light-modern');
  await page.keyboard.press('Control+w');
  await application.close();
  // The processes must be gone before the files are overwritten, or they could still write good
  // ones over the damage.
  await application.kill();

  const stores = globSync(join(application.userData, '{*,workspaces/*,workspaces/*/*,history/*/*}.json'));
  // Guards the pattern: if it matched nothing, the loop below would damage nothing and the test
  // would pass for no reason.
  expect(stores.length).toBeGreaterThanOrEqual(5);
  for (const store of stores) writeFileSync(store, '{ "version": 1, dama');
  await application.start();
  // The pattern takes JSON files only, so the text itself is unharmed. What is lost is which file
  // it belonged to, hence a tab without a file name.
  await editing.tab('Untitled 1, unsaved').waitFor();
  // `page` was taken before the restart and belongs to the ended run, so from here on the page is
  // asked of `application`.
  await application.page.getByText('unsaved one').waitFor();
  await application.page.getByRole('button', { name: 'Notices' }).click();
  await application.page.getByText('settings.json can’t be read').first().waitFor();
  await application.takePicture('damaged-stores');
  await application.page.keyboard.press('Escape');
});

test.skipIf(!mounts)(
  'full disks and a read-only one are told of, and what was typed stays, also at the end',
  async () => {
    const disk = new SmallDisk(join(makeProject(), 'project'), 200);
    const file = join(disk.folder, 'a.txt');
    writeFileSync(file, 'one\n');
    const home = makeProject();
    // A second disk, just for the application's own store of workspaces. Each can be filled alone:
    // first saving fails, later the keeping of unsaved text.
    const ownDisk = new SmallDisk(join(home, '.config/Vorn/workspaces'), 400);
    await using application = await startApplication({ home, folder: disk.folder });
    const { page, person } = application;
    const editing = new Editing(application);
    await editing.open('a.txt');
    await editing.type('kept ');
    disk.fill();
    await page.keyboard.press('Control+s');
    await page.getByText('The disk is full').waitFor();
    // The failed saving must leave the old content whole, not a shortened file.
    expect(readFileSync(file, 'utf8')).toBe('one\n');
    disk.free();
    disk.setReadOnly(true);
    await page.keyboard.press('Control+s');
    await page.getByText('a disk that can only be read').waitFor();
    disk.setReadOnly(false);
    await page.keyboard.press('Control+s');
    // The same text is saved at the third try, with nothing typed again.
    await expect.poll(() => readFileSync(file, 'utf8')).toBe('kept one\n');

    // The window asks before it closes over unsaved text that no disk takes.
    ownDisk.fill();
    await editing.type('twice ');
    // Closing before the application has noticed the failure would not test the question.
    await page.getByText('can not be kept safe').waitFor();
    const [window] = (await person.windows()) as [string];
    await person.close(window);
    await page.getByRole('dialog').getByRole('button', { name: 'Stay' }).click();
    ownDisk.free();
    // Nothing is typed after the room is back, so the draft must be written by a new try of the
    // application's own. The list also shows that there is only one draft.
    await expect
      .poll(() => globSync(join(ownDisk.folder, '*/drafts/*.txt')).map((draft) => readFileSync(draft, 'utf8')))
      .toEqual(['kept twice one\n']);
    // Now the text is kept, so the same closing goes through without an answer and ends with 0.
    await person.close(window);
    expect(await application.ended()).toBe(0);
  },
);

test('a folder that goes under the window leaves its texts there, and is followed again when it is back', async () => {
  const { page, folder, editing } = await running();
  await editing.open('moved.txt');
  await editing.type('kept ');
  renameSync(folder, `${folder}-elsewhere`);
  await editing.tab('moved.txt: no longer on disk, unsaved').waitFor();
  await page.getByText('kept one').waitFor();
  renameSync(`${folder}-elsewhere`, folder);
  await editing.tab('moved.txt, unsaved').waitFor();
  // A file made by another program shows that the folder is watched again, not just found again.
  writeFileSync(join(folder, 'new.txt'), '');
  await page.getByRole('treeitem', { name: 'new.txt' }).waitFor();
  await page.keyboard.press('Control+s');
  await expect.poll(() => readFileSync(join(folder, 'sub/moved.txt'), 'utf8')).toBe('kept one\n');
});

test('files with hostile names show what they are, and are opened and saved under exactly their names', async () => {
  const { page, folder, editing } = await running();
  // Counted here and not taken from the list, since other tests add files to the shared project.
  const count = globSync('*', { cwd: folder }).length;
  for (const name of HOSTILE_NAMES) {
    // eslint-disable-next-line no-control-regex
    const shown = name.replaceAll(/[\u202e\n]/g, '\ufffd');
    await page.getByRole('treeitem', { name: shown, exact: true }).dblclick();
    await page.getByRole('tab', { name: shown, exact: true, selected: true }).waitFor();
    await editing.type('saved ');
    await page.keyboard.press('Control+s');
    await expect.poll(() => readFileSync(join(folder, name), 'utf8')).toBe('saved x');
  }
  // Saving under an altered name would have left an additional file.
  expect(globSync('*', { cwd: folder })).toHaveLength(count);
});

test('when the browser’s network process dies, saving goes on and nothing is lost', async () => {
  const application = await running();
  const { page, folder, editing } = application;
  // The command waits for a 3 in the saved file, which comes with the third round, and then makes
  // `lives`. So it must outlast all three losses.
  await runInTerminal(application, 'READY; until grep -q 3 rounds.txt; do sleep 0.1; done; touch lives');
  await page.getByRole('treeitem', { name: 'rounds.txt' }).dblclick();
  await editing.tab('rounds.txt').and(page.locator('[aria-selected=true]')).waitFor();
  // A reload would make a new document without this mark; it is looked for at the end.
  await page.evaluate('globalThis.isSameDocument = true');

  let typed = '';
  for (const round of [1, 2, 3]) {
    await editing.type(`before ${round}\n`);
    const network = processesWith(application.home).filter((one) => commandLine(one).includes('NetworkService'));
    // Exactly one in each round: after a loss the browser must have started the service anew
    // before it is ended again.
    expect(network).toHaveLength(1);
    endProcesses(network);
    await editing.type(`after ${round}\n`);
    await page.keyboard.press('Control+s');
    typed += `before ${round}\nafter ${round}\n`;
    await expect.poll(() => readFileSync(join(folder, 'rounds.txt'), 'utf8')).toBe(typed);
  }

  await expect.poll(() => existsSync(join(folder, 'lives'))).toBe(true);
  // Code that is loaded at its first use still comes.
  await editing.open('title.toml');
  await editing.text.locator('span').first().waitFor();
  expect(await page.evaluate('globalThis.isSameDocument')).toBe(true);
});

test('a program in the terminal gets the keys with which a browser reloads, unless a command has them', async () => {
  const application = await running();
  const { page, person, folder } = application;
  // In raw mode the terminal hands control characters on as bytes, so `cat` writes them to the
  // file.
  await runInTerminal(application, 'stty raw; READY; cat > keys');
  const keys = join(folder, 'keys');
  // Presses the keys at each call, so the file can hold the pair several times. The check
  // therefore asks whether it is contained.
  async function pressed(): Promise<string> {
    // On a busy machine the driver joins before the window has the keyboard, and the window then believes to have it.
    await page.bringToFront();
    // Not F5, which starts debugging.
    await person.press('ctrl+r', 'ctrl+slash');
    return existsSync(keys) ? readFileSync(keys, 'utf8') : '';
  }
  // Ctrl with the 18th letter gives 0x12, and Ctrl with the slash arrives as 0x1F.
  await expect.poll(pressed, { timeout: 30_000, interval: 500 }).toContain('\u0012\u001F');
  // The program would keep the keys of the next test.
  await page.locator('#file-tree').focus();
});

// The last one: it ends the application.
test('a page that hangs is closed by the person, and one that dies comes back, both with the unsaved text; not twice', async () => {
  const application = await running();
  const { editing } = application;
  await editing.open('kept.txt');
  await editing.type('kept ');
  // Once the loop runs, the page can't pass on any text, so it has to be stored before.
  await expect.poll(() => application.storedTexts()).toContain('kept two\n');
  // Not awaited, as the loop never returns. The call fails when the page is gone, and the empty
  // `catch` keeps that from counting as an unhandled rejection.
  application.page.evaluate('for (;;);').catch(() => {});
  // Takes the page process that has used the most processor time; the poll below makes sure that
  // its time is still growing.
  const spinning = pageProcesses(application.home)
    .toSorted((one, other) => processorTimeOf(one) - processorTimeOf(other))
    .at(-1)!;
  const before = processorTimeOf(spinning);
  await expect.poll(() => processorTimeOf(spinning) - before).toBeGreaterThan(30);
  // Until the question comes, the loop would only take a processor from the tests beside this one.
  process.kill(spinning, 'SIGSTOP');
  await application.dialog();
  process.kill(spinning, 'SIGCONT');
  await application.answer('Close');
  await application.ended();
  await application.kill();

  await application.start();
  await application.page.getByText('kept two').waitFor();
  await editing.type('twice ');
  await expect.poll(() => application.storedTexts()).toContain('kept twice two\n');
  endProcesses(pageProcesses(application.home));
  await expect
    .poll(
      async () => {
        // The connection is lost with the page's process, so each try joins again before it looks
        // for the text.
        await application.join();
        return await application.page.getByText('kept twice two').count();
      },
      { timeout: 90_000 },
    )
    .toBe(1);

  // The second loss in a minute is the last one.
  endProcesses(pageProcesses(application.home));
  // Takes the first button, whatever it says, and the application then ends with 1 instead of
  // loading the page again.
  const [button] = await (await application.dialog()).getByRole('button').allTextContents();
  await application.answer(button as string);
  expect(await application.ended()).toBe(1);
});
