/*
 * Drives the application from outside, through its windows, keys and processes, and checks where a
 * window comes back, which keys it ignores, how it takes the loss of a page, and how it starts
 * through npm. The first three tests share one application and depend on their order, because the
 * third ends it. The others start what they need in fresh folders and clean up when the test
 * finishes, even after a failure.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { rmSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { expect, onTestFinished, test, vi } from 'vitest';
import { startDisplay } from '#shell/testing/display.ts';
import { type Application, startApplication } from '../driver/application.ts';
import { makeFolder } from '../driver/fixture.ts';
import { Person } from '../driver/person.ts';
import { endProcesses, pageProcesses, processesWith } from '../driver/processes.ts';
import { startOnce } from '../driver/start-once.ts';

const root = fileURLToPath(new URL('../..', import.meta.url));
const patience = { timeout: 60_000, interval: 100 };

const running = startOnce(startApplication);

/** The host loads a lost page anew, with a document that knows nothing of the one before. */
async function losePage(application: Application): Promise<void> {
  endProcesses(pageProcesses(application.home));
}

/** Runs `npm start` as a person does in a folder. */
function npmStart(home: string, display: string | undefined, ...parameters: string[]) {
  // Node leaves out variables whose value is undefined. So INIT_CWD, which npm sets for its
  // scripts, isn't inherited from the test run, and an undefined display means no DISPLAY at all.
  const environment = { ...process.env, HOME: home, XDG_CONFIG_HOME: home, INIT_CWD: undefined, DISPLAY: display };
  const npm = spawn('npm', ['start', '--', ...parameters], { cwd: root, env: environment });
  // Registered right after the start, so that a failed expectation leaves nothing running. The
  // processes are looked up by the home folder, as npm starts others below itself.
  onTestFinished(() => endProcesses(processesWith(home)));
  let output = '';
  for (const stream of [npm.stdout, npm.stderr]) stream.on('data', (text) => (output += text));
  return { ended: once(npm, 'exit').then(([status]) => ({ status: status as number, output })) };
}

test('a window comes back where it was, however often it is closed', async () => {
  const application = await running();
  const { person } = application;
  const [first] = (await person.windows()) as [string];
  // Beyond what a small display would have room for.
  await person.place(first, { x: 500, y: 160, width: 1000, height: 700 });
  const place = await person.placeOf(first);
  // The second round closes a window that was itself restored. A small shift at each restore would
  // add up and show here.
  for (let round = 0; round < 2; round++) {
    const [window] = (await person.windows()) as [string];
    await person.close(window);
    expect(await application.ended()).toBe(0);
    await application.kill();
    await application.start();
    await vi.waitFor(async () => {
      const [again] = (await person.windows()) as [string];
      expect(await person.placeOf(again)).toEqual(place);
    }, patience);
  }
});

test('the browser’s own keys do nothing to the page', async () => {
  const application = await running();
  const { page, person } = application;
  await page.evaluate('globalThis.stays = true');
  const [window] = await person.windows();
  await person.press('F5', 'ctrl+r', 'ctrl+w', 'ctrl+n', 'ctrl+shift+i', 'ctrl+shift+j', 'F12', 'ctrl+p');
  // Nothing is expected to happen, so there is no event to wait for. A second gives a reload,
  // which would drop the mark, or a new window time to show.
  await new Promise((resolve) => setTimeout(resolve, 1_000));
  expect(await page.evaluate('globalThis.stays')).toBe(true);
  expect(await person.windows()).toEqual([window]);
});

// The last one on the shared application, which it ends.
test('a page whose process is killed comes back; the second loss in a minute ends the application in order', async () => {
  const application = await running();
  await application.page.evaluate('globalThis.stays = true');
  await losePage(application);
  await vi.waitFor(async () => {
    await application.join();
    // The mark is missing only in a new document, and #app shows that the application's own page
    // is loaded in it. Joining is part of the retry, as that page may not be there at once.
    const isNew = await application.page.evaluate('globalThis.stays === undefined && !!document.querySelector("#app")');
    expect(isNew).toBe(true);
  }, patience);

  await losePage(application);
  const [button] = await (await application.dialog()).getByRole('button').allTextContents();
  await application.answer(button as string);
  expect(await application.ended()).toBe(1);
});

test('two applications work at once on the same data', async () => {
  const home = makeFolder();
  onTestFinished(() => rmSync(home, { recursive: true, force: true, maxRetries: 5 }));
  const both = await Promise.all([startApplication({ home }), startApplication({ home })]);
  for (const application of both) {
    expect(await application.page.title()).toContain('Vorn');
    await application.person.close((await application.person.windows())[0] as string);
    expect(await application.ended()).toBe(0);
  }
  for (const application of both) await application[Symbol.asyncDispose]();
});

test('npm start opens a folder in a window without browser controls, and ends with it', async () => {
  const home = makeFolder({ 'project/a.txt': '' });
  const display = await startDisplay();
  // Vitest runs these callbacks in reverse order, so the processes that npmStart registers later
  // end before the display they draw on.
  onTestFinished(() => display.end());
  const person = new Person(display.name);
  const { ended } = npmStart(home, display.name, `${home}/project`);
  const onlyWindow = async (): Promise<string> => {
    const windows = await person.windows();
    expect(windows).toHaveLength(1);
    return windows[0] as string;
  };
  await vi.waitFor(onlyWindow, patience);
  // The page isn't there yet: these would open more windows of the browser.
  await person.press('ctrl+n', 'ctrl+shift+i');
  await person.close(await vi.waitFor(onlyWindow, patience));
  expect(await ended).toMatchObject({ status: 0 });
});

test('without a display npm start says in one sentence how to get one', async () => {
  const { status, output } = await npmStart(makeFolder(), undefined).ended;
  expect(status).toBe(1);
  // With the m flag ^ and $ match at line ends, and the dot matches no line break: npm may print
  // other lines, but the sentence has to fit one.
  expect(output).toMatch(/^Vorn needs a display .*xvfb-run.*$/m);
});
