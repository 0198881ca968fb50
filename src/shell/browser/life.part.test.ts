/*
 * Takes desktops and browsers through their ends: lost pages, killed browsers, windows closed
 * early and programs that are no usable browser. The first three tests share one desktop through
 * `running` and depend on their order, since the second replaces the shared window and the third
 * ends the application. The tests after them start a browser of their own, through a test desktop
 * or directly through `Browser`. The last group needs none and puts small programs in its place,
 * watching only the exit status and what is printed.
 */
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { makeProject } from '#test/driver/fixture.ts';
import { Person } from '#test/driver/person.ts';
import { startOnce } from '#test/driver/start-once.ts';
import { Desktop } from '../desktop.ts';
import { startDisplay } from '../testing/display.ts';
import { sharedDesktop } from '../testing/shared-desktop.ts';
import { startTestDesktop, type TestDesktop } from '../testing/test-desktop.ts';
import { careForPage } from '../windows/page-care.ts';
import { Browser } from './browser.ts';
import { findBrowser } from './find-browser.ts';

const patience = { timeout: 30_000 };

/** Opens a window whose page is cared for. */
async function openCaring(application: TestDesktop) {
  const boxes: string[] = [];
  application.desktop.onWindow((window) =>
    careForPage(window, {
      // Keeps the title and answers at once, so a test can count the boxes and nothing waits for a
      // person.
      messageBox: async ({ title }) => {
        boxes.push(title);
        return 0;
      },
      giveUp: () => application.desktop.giveUp(),
    }),
  );
  // The window is opened only here, after the handler above is in place, so it is cared for from
  // its beginning. The dispose member lets a test hold the result with `await using`.
  return { application, boxes, opened: await application.open(), [Symbol.asyncDispose]: () => application.end() };
}

/** The test of a lost page ends it. */
const running = startOnce(async () => {
  const { application, opened } = await sharedDesktop();
  // The window that comes with the shared desktop was opened before the care handler existed. It
  // is closed only after a cared-for one is open, so the desktop is not left without a window in
  // between.
  const caring = await openCaring(application);
  const closed = new Promise<void>((resolve) => opened.window.on('closed', resolve));
  opened.window.close();
  await closed;
  return caring;
});

test('a page that nobody uses gives back what its document no longer needs', async () => {
  const { opened } = await running();
  // Nothing but the weak reference points at the object, so it goes as soon as the page's garbage
  // is collected. Returning 0 keeps the object itself out of the answer.
  await opened.run('globalThis.dropped = new WeakRef({ text: [] }); return 0');
  await vi.waitFor(
    async () => {
      // Each attempt tidies again, because a single pass need not have collected the object yet.
      expect(await opened.window.page.tidy()).toBe(true);
      expect(await opened.run('return globalThis.dropped.deref() === undefined')).toBe(true);
    },
    { timeout: 30_000, interval: 500 },
  );
});

test('a window asked for while the last one closes opens in a new browser', async () => {
  const shared = await running();
  const { application, opened } = shared;
  // With its last window closed the application may quit. Refusing that keeps the desktop alive
  // for the window that is opened next.
  const forbid = application.desktop.quit.on('before-quit', (quit) => quit.preventDefault());
  // The new window is asked for inside the `closed` listener, which is the moment when the old
  // browser is on its way out. Waiting any longer would test an ordinary start instead.
  const next = new Promise<typeof opened>((resolve) => opened.window.on('closed', () => resolve(application.open())));
  opened.window.close();
  // The next test takes its window from this same object, and the old one is closed by now.
  shared.opened = await next;
  expect(await shared.opened.run('return 1')).toBe(1);
  expect(application.desktop.windows).toEqual([shared.opened.window]);
  // Left in place, this listener would also refuse the quit that the next test waits for.
  forbid();
});

test('a lost page is loaded anew; a second loss soon after ends the application in order', async () => {
  const { application, opened, boxes } = await running();
  const losePage = async (): Promise<void> => {
    // The listener is set before the kill, so the event can't slip by between the two.
    const gone = new Promise<string>((resolve) => opened.window.page.onGone(resolve));
    process.kill((await opened.window.page.processId()) as number, 'SIGKILL');
    expect(await gone).toBe('killed');
  };
  const order: string[] = [];
  opened.window.page.on('reloaded', () => order.push('reloaded'));
  application.desktop.quit.on('will-quit', () => order.push('will-quit'));
  // Asked for before the page is lost, so that a quick reload is not missed.
  const reloaded = opened.reloaded();
  await losePage();
  await reloaded;
  expect(await opened.run('return 1 + 1')).toBe(2);
  // The first loss is mended without a word; only the second brings up a box.
  expect(boxes).toEqual([]);
  await losePage();
  expect(await application.ended).toBe(1);
  expect(boxes).toHaveLength(1);
  // A single `reloaded` shows that the second loss led to no further attempt, and `will-quit` that
  // the end still went through the usual steps.
  expect(order).toEqual(['reloaded', 'will-quit']);
});

test('a browser that dies ends the application in order with status 1', async () => {
  // This one kills the whole browser, so it has a desktop of its own. `await using` ends that
  // desktop even when an expectation fails.
  await using caring = await openCaring(await startTestDesktop());
  const { application } = caring;
  // Silences the message that is expected here and counts it at the same time.
  const said = vi.spyOn(console, 'error').mockImplementation(() => {});
  const quit = vi.fn();
  application.desktop.quit.on('will-quit', quit);
  process.kill(application.browserProcessId(), 'SIGKILL');
  expect(await application.ended).toBe(1);
  expect(quit).toHaveBeenCalledOnce();
  expect(said).toHaveBeenCalledOnce();
  said.mockRestore();
});

/**
 * Red is the colour of the window opened in advance. The tests ask for green, so the colour tells
 * whether the request reached the page.
 */
const PLACE = { title: 'Expected', background: '#ff0000', bounds: { x: 0, y: 0, width: 600, height: 400 } };

/** A browser that has started with a window, for which nobody has asked yet. */
async function startExpecting() {
  const display = await startDisplay();
  // Set before the browser is made, so that its windows appear on the display started here, where
  // `person` finds them.
  vi.stubEnv('DISPLAY', display.name);
  const told: string[] = [];
  const browser = new Browser(
    {
      executable: findBrowser({ environment: process.env, platform: process.platform })!,
      profile: join(makeProject(), 'profile'),
      applicationName: 'Test',
      automation: false,
      isRoot: process.getuid?.() === 0,
    },
    { started: () => told.push('started'), died: () => told.push('died') },
  );
  // The browser is closed before its display ends; the other way round it would lose the display
  // while still running.
  onTestFinished(async () => {
    await browser.close();
    vi.unstubAllEnvs();
    await display.end();
  });
  const titles = async (): Promise<string[]> => {
    const { targetInfos } = await browser.protocol.browser.ask('Target.getTargets');
    return (targetInfos as { title: string }[]).map(({ title }) => title);
  };
  browser.expect(PLACE);
  await expect.poll(titles, patience).toContain('Expected');
  const open = async (background: string) => {
    // Events of the window go into the same list as those of the browser, so one comparison checks
    // both and their order.
    const events = { gone: () => told.push('gone'), crashed: () => told.push('crashed') };
    const { session } = await browser.open({ ...PLACE, background }, events);
    // A page held back for a debugger runs nothing until it hears this.
    session.tell('Runtime.runIfWaitingForDebugger');
    const expression = 'getComputedStyle(document.body).backgroundColor';
    // Hands back a function and not a value, since the colour may change late and has to be
    // polled.
    return async () => (await session.ask('Runtime.evaluate', { expression }))['result'].value as string;
  };
  return { browser, told, open, person: new Person(display.name) };
}

test('a window that was opened in advance takes the colour of the one that is asked for', async () => {
  const { told, open } = await startExpecting();
  const colour = await open('#00ff00');
  await expect.poll(colour, patience).toBe('rgb(0, 255, 0)');
  // One start served both the window in advance and the one asked for.
  expect(told).toEqual(['started']);
});

test('after a crash before anybody asks, the browser starts anew', async () => {
  const { browser, told, open } = await startExpecting();
  browser.protocol.browser.tell('Browser.crash');
  // The `protocol` getter throws while no browser runs, so this waits until the crash has been
  // noticed. Asking earlier could still reach the old browser.
  await vi.waitFor(() => expect(() => browser.protocol).toThrow('runs only'), patience);
  const colour = await open('#00ff00');
  await expect.poll(colour, patience).toBe('rgb(0, 255, 0)');
  // The crash shows only as a second start: `died` is not told.
  expect(told).toEqual(['started', 'started']);
});

test.each([
  ['before its browser has ended', false],
  ['after its browser has ended', true],
])('a window that is closed before anybody asks does not come back, %s', async (_, isOver) => {
  const { browser, told, open, person } = await startExpecting();
  // 'Test' is the application name given to the browser, while the page's title is 'Expected'. The
  // window may reach the display later than the target list, hence the wait.
  const [window] = await vi.waitFor(async () => {
    const windows = await person.windows('Test');
    expect(windows).toHaveLength(1);
    return windows;
  }, patience);
  await person.close(window!);
  // Either waits for the browser's end, or only for the window to vanish from the display, when
  // the browser may still be running.
  if (isOver) await vi.waitFor(() => expect(() => browser.protocol).toThrow('runs only'), patience);
  else await expect.poll(() => person.windows('Test'), patience).toEqual([]);
  // Closing the window counts as the answer to the request that comes later: it is refused, and
  // `gone` is told although the caller never had the window.
  await expect(open('#00ff00')).rejects.toThrow('closed');
  expect(told).toEqual(['started', 'gone']);
});

describe('without a browser', () => {
  let folder: string;
  let said: string[];

  beforeEach(() => {
    folder = mkdtempSync(join(tmpdir(), 'shell-start-'));
    for (const name of ['main-world.js', 'own-world.js', 'dialog.js']) writeFileSync(join(folder, name), '');
    said = [];
    // Each call becomes one string, so the length of `said` is the number of messages.
    vi.spyOn(console, 'error').mockImplementation((...words) => void said.push(words.join(' ')));
    vi.stubEnv('DISPLAY', ':0');
  });
  afterEach(() => {
    vi.restoreAllMocks();
    vi.unstubAllEnvs();
    rmSync(folder, { recursive: true, force: true });
  });

  /** Starts with a program in place of the browser; answers the status with which the application ends. */
  async function statusWith(browser: string): Promise<number> {
    // The exit function only settles this promise, so the status can be read while the test
    // process lives on.
    const ended = Promise.withResolvers<number>();
    const desktop = new Desktop({
      name: 'Test',
      version: '1',
      packaged: false,
      app: folder,
      resources: folder,
      pageScripts: folder,
      browser,
      automation: false,
      exit: ended.resolve,
    });
    // Keeps the profile data in the temporary folder, which is removed after each test.
    desktop.paths.set('userData', folder);
    try {
      await desktop.ready();
      const bounds = { x: 0, y: 0, width: 500, height: 400 };
      desktop.createWindow({ bounds, minimum: bounds, background: '#000000', title: 'Test', page: {} }).show();
    } catch {
      // The status tells.
    }
    return ended.promise;
  }

  function program(text: string): string {
    const path = join(folder, 'program');
    writeFileSync(path, text);
    // A newly written file has no execute permission, and without it the program could not be
    // started.
    chmodSync(path, 0o755);
    return path;
  }

  /** Answers every command of the protocol with the version of a browser. */
  const ANCIENT = `#!${process.execPath}
  const { createReadStream, createWriteStream } = require('node:fs');
  const output = createWriteStream('', { fd: 4 });
  createReadStream('', { fd: 3 }).on('data', (chunk) => {
    for (const text of chunk.toString().split('\\0').filter(Boolean)) {
      output.write(JSON.stringify({ id: JSON.parse(text).id, result: { product: 'Chrome/99.0.1' } }) + '\\0');
    }
  }).on('end', () => process.exit());
  `;

  // The programs are given as functions because the table is built before `beforeEach` has made
  // the folder they are written to.
  test.each([
    ['is missing', () => join(folder, 'none'), /none/],
    [
      'dies at its start',
      () => program('#!/bin/sh\necho "first" >&2\necho "no room left" >&2\nexit 3\n'),
      /no room left/,
    ],
    ['is too old', () => program(ANCIENT), /Chrome\/99/],
  ])('a browser that %s gives one sentence and status 1', async (_, browser, sentence) => {
    expect(await statusWith(browser())).toBe(1);
    // The array has one element, so a second message would fail the test as well.
    expect(said).toEqual([expect.stringMatching(sentence)]);
  });

  test('no display gives one sentence and status 1', async () => {
    vi.stubEnv('DISPLAY', '');
    vi.stubEnv('WAYLAND_DISPLAY', '');
    expect(await statusWith(program('#!/bin/sh\n'))).toBe(1);
    expect(said).toHaveLength(1);
  });
});
