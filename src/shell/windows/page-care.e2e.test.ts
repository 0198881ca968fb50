/*
 * Runs `careForPage` in a real browser whose processes are killed from outside. The hook in
 * `beforeEach` puts each window in its care, with a message box that notes its title and answers
 * at once. A lost page, a lost browser and the clearing of memory are then judged by what the
 * application does.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { startTestDesktop, type TestDesktop, type TestWindow } from '../testing/test-desktop.ts';
import { careForPage } from './page-care.ts';

let application: TestDesktop;
let opened: TestWindow;
let boxes: string[];

beforeEach(async () => {
  boxes = [];
  application = await startTestDesktop();
  // Registered before the window is opened, so that this window is cared for too.
  application.desktop.onWindow((window) =>
    careForPage(window, {
      messageBox: async ({ title }) => {
        boxes.push(title);
        return 0;
      },
      giveUp: () => application.desktop.giveUp(),
    }),
  );
  opened = await application.open();
});
afterEach(() => application.end());

async function losePage(): Promise<void> {
  // Listens before the kill, as the loss could otherwise go by unheard.
  const gone = new Promise<string>((resolve) => opened.window.page.onGone(resolve));
  process.kill((await opened.window.page.processId()) as number, 'SIGKILL');
  expect(await gone).toBe('killed');
}

test('a lost page is loaded anew; a second loss soon after ends the application in order', async () => {
  const order: string[] = [];
  opened.window.page.on('reloaded', () => order.push('reloaded'));
  application.desktop.quit.on('will-quit', () => order.push('will-quit'));
  const reloaded = opened.reloaded();
  await losePage();
  await reloaded;
  expect(await opened.run('return 1 + 1')).toBe(2);
  expect(boxes).toEqual([]);
  // Comes well within the 60 seconds in which a loss counts as repeated: the box is shown and the
  // application given up, with no second reload.
  await losePage();
  expect(await application.ended).toBe(1);
  expect(boxes).toHaveLength(1);
  expect(order).toEqual(['reloaded', 'will-quit']);
});

test('a browser that dies ends the application in order with status 1', async () => {
  // Keeps the expected message out of the test's output and counts it: the death is to be reported
  // once.
  const said = vi.spyOn(console, 'error').mockImplementation(() => {});
  const quit = vi.fn();
  application.desktop.quit.on('will-quit', quit);
  process.kill(application.browserProcessId(), 'SIGKILL');
  expect(await application.ended).toBe(1);
  expect(quit).toHaveBeenCalledOnce();
  expect(said).toHaveBeenCalledOnce();
  said.mockRestore();
});

test('a page that nobody uses gives back what its document no longer needs', async () => {
  // Only the weak reference is kept, so the object can go as soon as the page's memory is
  // collected.
  await opened.run('globalThis.dropped = new WeakRef({ text: [] }); return 0');
  await vi.waitFor(
    async () => {
      // `tidy` may answer false, and the object may outlast one collection, so both steps are
      // repeated together.
      expect(await opened.window.page.tidy()).toBe(true);
      expect(await opened.run('return globalThis.dropped.deref() === undefined')).toBe(true);
    },
    { timeout: 30_000, interval: 500 },
  );
});
