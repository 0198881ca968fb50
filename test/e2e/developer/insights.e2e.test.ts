/*
 * Tests what the editor makes of measurements: imported coverage, CPU and heap profiles, and heap
 * snapshots. Both tests share one application, started by `running`, whose window opens the
 * project through a symbolic link while Node runs in the real folder. The second test first
 * produces its files with Node, including two that cannot be read, and then opens them one by one
 * and compares names and counts known from the programs below.
 */
import { execFileSync } from 'node:child_process';
import { readFileSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { expect, test } from 'vitest';
import { startApplication } from '../../driver/application.ts';
import { Editing } from '../../driver/editing.ts';
import { makeFolder } from '../../driver/fixture.ts';
import { patience } from '../../driver/shell-terminal.ts';
import { endingWith, startOnce } from '../../driver/start-once.ts';

/**
 * Five minutes in milliseconds; the profiles, the snapshots and the reading of them take far
 * longer than an ordinary test.
 */
const long = { timeout: 300_000 };

/**
 * The recursion gives the CPU profile deep stacks of one function, and the 300000 objects give the
 * heap profile something to sample.
 */
const BUSY = `function fibonacci(n) {
  return n < 2 ? n : fibonacci(n - 1) + fibonacci(n - 2);
}
function main() {
  return fibonacci(35) + Array.from({ length: 300000 }, (_, index) => ({ index })).length;
}
main();
`;

/**
 * Each `Keeper` holds 5000 `Leak` objects in an array. The first snapshot has one keeper and the
 * second has two, so the comparison must show 5000 more. The modules named as arguments are loaded
 * first and make the snapshots larger.
 */
const LEAKING = `const { writeHeapSnapshot } = require('node:v8');
for (const name of process.argv.slice(2)) require(name);
class Leak {}
class Keeper { leaks = Array.from({ length: 5000 }, () => new Leak()) }
globalThis.first = new Keeper();
writeHeapSnapshot('before.heapsnapshot');
globalThis.second = new Keeper();
writeHeapSnapshot('after.heapsnapshot');
`;

const running = startOnce(async () => {
  const folder = makeFolder({
    'src/m.js': 'one();\ntwo();\n// three\n',
    'lcov.info': 'SF:src/m.js\nDA:1,4\nDA:2,0\nend_of_record\n',
    'rubbish.xml': '<coverage',
    'busy.js': BUSY,
    'leaking.cjs': LEAKING,
  });
  // The profiles name their sources by the real path, the window by the link.
  const linked = makeFolder();
  const link = join(linked, 'link');
  symlinkSync(folder, link);
  const application = await startApplication({ folder: link, settings: { languageServers: [] } });
  return { application, folder, link, [Symbol.asyncDispose]: endingWith(application, folder, linked) };
});

test('an imported report marks the lines, until they are edited', long, async () => {
  const { application, link } = await running();
  const { page } = application;
  const editing = new Editing(application);
  // This returns a function so that `expect.poll` can call it repeatedly; a single count needs the
  // second pair of brackets.
  const marks = (kind: string) => () => page.locator(`.cm-coverage-status-${kind}`).count();
  await editing.open('m.js');

  await editing.run('Import coverage report');
  // The broken file comes first, so the valid import also shows that a failure does not block the
  // next one.
  await application.choose(join(link, 'rubbish.xml'));
  await page.getByText('The coverage report is not valid.').first().waitFor();
  await editing.run('Import coverage report');
  await application.choose(join(link, 'lcov.info'));
  await page.getByText('Coverage imported: 1 of 2 lines').first().waitFor();
  expect([await marks('covered')(), await marks('uncovered')()]).toEqual([1, 1]);
  await application.takePicture('coverage');

  // One letter changes the file, and both marks become stale, not just that of the edited line.
  await editing.type('x');
  await expect.poll(marks('stale'), patience).toBe(2);
});

test('profiles of Node open as graphs and tables, and lead to their source', long, async () => {
  const { application, folder } = await running();
  // The call blocks until Node has ended, so the files are complete when they are opened.
  const node = (...values: string[]) => execFileSync(process.execPath, values, { cwd: folder });
  node('--cpu-prof', '--cpu-prof-name=run.cpuprofile', 'busy.js');
  node('--heap-prof', '--heap-prof-name=run.heapprofile', '--heap-prof-interval=1024', 'busy.js');
  node('leaking.cjs', resolve('node_modules/jest'), resolve('node_modules/@playwright/test'));
  // The first 500 bytes begin like a profile but break off, so the parser has to report the JSON.
  writeFileSync(join(folder, 'cut.cpuprofile'), readFileSync(join(folder, 'run.cpuprofile')).subarray(0, 500));
  writeFileSync(join(folder, 'huge.heapsnapshot'), '');
  // Truncating to a greater length extends the file to 200 million bytes without writing them. The
  // expected message speaks of bytes, not of JSON.
  truncateSync(join(folder, 'huge.heapsnapshot'), 200_000_000);
  const { page } = application;
  const open = (name: string) => page.getByRole('treeitem', { name }).click();
  const view = page.locator('.profile-view:visible');
  const press = (name: string) => view.getByRole('button', { name, exact: true }).click();
  const row = (name: string) => view.getByRole('row').filter({ has: page.getByRole('cell', { name, exact: true }) });

  await open('huge.heapsnapshot');
  await page.locator('.profile-message', { hasText: /bytes/ }).waitFor(patience);
  await open('cut.cpuprofile');
  await page.locator('.profile-message', { hasText: /JSON/ }).waitFor(patience);

  await open('run.cpuprofile');
  // The third `fibonacci` frame exists because the function calls itself; its presence shows that
  // the graph is drawn.
  await view
    .getByRole('button', { name: /^fibonacci/ })
    .nth(2)
    .waitFor(patience);
  await application.takePicture('profile-flame');
  await view
    .getByRole('button', { name: /^fibonacci/ })
    .nth(2)
    .click();
  await press('Reset zoom');
  await press('Functions');
  // The graph has a frame for each level of the recursion, the table one row for the function.
  expect(await row('fibonacci').count()).toBe(1);
  await application.takePicture('profile-functions');
  await row('fibonacci').dblclick();
  await page.locator('.cm-profile-hot-line').first().waitFor(patience);
  await application.takePicture('profile-hot-lines');

  await open('before.heapsnapshot');
  await row('Keeper').waitFor(patience);
  await row('Leak').dblclick();
  // The last cell shows what keeps the object alive: the keeper, its `leaks` array, then the
  // object. The numbers vary, so only their form is compared.
  expect(await view.getByRole('cell').last().textContent()).toMatch(/Keeper #\d+ → Array #\d+ → Leak #\d+$/);
  await application.takePicture('profile-heap');
  await press('Comparison');
  await application.choose(join(folder, 'after.heapsnapshot'));
  await expect.poll(() => row('Leak').getByRole('cell').nth(1).textContent(), patience).toBe('5000');

  await open('run.heapprofile');
  await row('(root)').waitFor(patience);
});
