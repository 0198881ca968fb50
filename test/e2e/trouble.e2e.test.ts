import { globSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { type Application, startApplication } from '../driver/application.ts';
import { Editing } from '../driver/editing.ts';
import { makeFolder, makeProject } from '../driver/fixture.ts';
import { commandLine, endProcesses, processesWith, processorTimeOf } from '../driver/processes.ts';
import { canMount, SmallDisk } from '../driver/small-disk.ts';
import { startOnce } from '../driver/start-once.ts';

const mounts = canMount();
const HOSTILE_NAMES = ['\u202egnp.exe', 'two\nlines.txt', '<img src=x onerror=alert(1)>.txt', 'back\\slash.txt', '-rf'];

/** Each test has files of its own in the project, and leaves the application running. */
const running = startOnce(async () => {
  const folder = join(
    makeFolder({
      'project/sub/moved.txt': 'one\n',
      'project/kept.txt': 'two\n',
      'project/damaged.txt': 'one\n',
      ...Object.fromEntries(HOSTILE_NAMES.map((name) => [`project/${name}`, 'x'])),
    }),
    'project',
  );
  mkdirSync(join(folder, 'dir\nwith \u202ebreak'));
  const application = await startApplication({ folder });
  return Object.assign(application, { folder, editing: new Editing(application) });
});

const pageProcesses = ({ home }: Application): number[] =>
  processesWith(home).filter((one) => commandLine(one).includes('--type=renderer'));

test('damaged files of its own cost the application no text and no start', async () => {
  const application = await running();
  const { page, editing } = application;
  await editing.open('damaged.txt');
  await editing.type('unsaved ');
  await page.keyboard.press('Control+,');
  await page.getByLabel('Theme').selectOption('light-modern');
  await page.keyboard.press('Control+w');
  const [window] = await application.person.windows();
  await application.person.close(window as string);
  await application.ended();
  await application.kill();

  const stores = globSync(join(application.userData, '{*,workspaces/*,workspaces/*/*,history/*/*}.json'));
  expect(stores.length).toBeGreaterThanOrEqual(5);
  for (const store of stores) writeFileSync(store, '{ "version": 1, dama');
  await application.start();
  await editing.tab('Untitled 1, unsaved').waitFor();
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
    const ownDisk = new SmallDisk(join(home, '.config/Vorn/workspaces'), 400);
    await using application = await startApplication({ home, folder: disk.folder });
    const { page, person } = application;
    const editing = new Editing(application);
    await editing.open('a.txt');
    await editing.type('kept ');
    disk.fill();
    await page.keyboard.press('Control+s');
    await page.getByText('The disk is full').waitFor();
    expect(readFileSync(file, 'utf8')).toBe('one\n');
    disk.free();
    disk.setReadOnly(true);
    await page.keyboard.press('Control+s');
    await page.getByText('a disk that can only be read').waitFor();
    disk.setReadOnly(false);
    await page.keyboard.press('Control+s');
    await expect.poll(() => readFileSync(file, 'utf8')).toBe('kept one\n');

    // The window asks before it closes over unsaved text that no disk takes.
    ownDisk.fill();
    await editing.type('twice ');
    await page.getByText('can not be kept safe').waitFor();
    const [window] = (await person.windows()) as [string];
    await person.close(window);
    await page.getByRole('dialog').getByRole('button', { name: 'Stay' }).click();
    ownDisk.free();
    await expect
      .poll(() => globSync(join(ownDisk.folder, '*/drafts/*.txt')).map((draft) => readFileSync(draft, 'utf8')))
      .toEqual(['kept twice one\n']);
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
  writeFileSync(join(folder, 'new.txt'), '');
  await page.getByRole('treeitem', { name: 'new.txt' }).waitFor();
  await page.keyboard.press('Control+s');
  await expect.poll(() => readFileSync(join(folder, 'sub/moved.txt'), 'utf8')).toBe('kept one\n');
});

test('files with hostile names show what they are, and are opened and saved under exactly their names', async () => {
  const { page, folder, editing } = await running();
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
  expect(globSync('*', { cwd: folder })).toHaveLength(count);
});

test('a page that hangs is closed by the person, and one that dies comes back; both with the unsaved text', async () => {
  const application = await running();
  const { editing } = application;
  await editing.open('kept.txt');
  await editing.type('kept ');
  await expect.poll(() => application.storedTexts()).toContain('kept two\n');
  application.page.evaluate('for (;;);').catch(() => {});
  const spinning = pageProcesses(application)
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
  await expect.poll(() => application.storedTexts()).toContain('twice kept two\n');
  endProcesses(pageProcesses(application));
  await expect
    .poll(
      async () => {
        await application.join();
        return await application.page.getByText('twice kept two').count();
      },
      { timeout: 90_000 },
    )
    .toBe(1);
});
