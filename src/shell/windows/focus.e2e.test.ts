/*
 * Checks in real windows that the desktop's idea of the focused window follows what happens to
 * them: a lost page, a second window, hiding and minimizing. The tests take the same first window
 * from `running`, and each waits for the focus it needs before it acts. Changes reach the desktop
 * late, so nearly all expectations are polled.
 */
import { Person } from '#test/driver/person.ts';
import { startOnce } from '#test/driver/start-once.ts';
import { expect, test, vi } from 'vitest';
import { startTestDesktop } from '../testing/test-desktop.ts';

/** One window, without an outside driver: that makes every page believe to have the focus. */
const running = startOnce(async () => {
  const { desktop, open, end } = await startTestDesktop();
  return { desktop, open, first: await open(), [Symbol.asyncDispose]: end };
});

/** Until it holds: a busy machine takes its time. */
function soon(holds: () => void): Promise<void> {
  return vi.waitFor(holds, { timeout: 20_000 });
}

test('the document that follows a lost one has the keyboard too', async () => {
  const { desktop, first } = await running();
  const { window, run, reloaded } = first;
  await soon(() => expect(desktop.focusedWindow).toBe(window));
  // Both the reload and the wait for it are set up before the kill, so that neither can miss its
  // event.
  window.page.onGone(() => window.page.reload());
  const isThere = reloaded();
  // Ends the process that draws the page, not the browser: the window stays and gets a new
  // document.
  process.kill((await window.page.processId()) as number, 'SIGKILL');
  await isThere;
  await vi.waitFor(async () => expect(await run('return document.hasFocus()')).toBe(true));
  await soon(() => expect(desktop.focusedWindow).toBe(window));
});

test('a new window has the keyboard, and the one before gets it back', async () => {
  const { desktop, open, first } = await running();
  await soon(() => expect(desktop.focusedWindow).toBe(first.window));
  const second = await open();
  await soon(() => expect(desktop.focusedWindow).toBe(second.window));
  // Asked of the page itself, so that both sides are covered: the desktop names the second window,
  // and the first document knows that it lost the keyboard.
  expect(await first.run('return document.hasFocus()')).toBe(false);
  second.window.close();
  await soon(() => expect(desktop.focusedWindow).toBe(first.window));
});

test('a window that is hidden only believes to have the keyboard, and has it when it is shown again', async () => {
  const { desktop, open, first } = await running();
  const second = await open();
  await soon(() => expect(desktop.focusedWindow).toBe(second.window));
  first.window.hide();
  // The hidden page answers true although the second window has the focus. Its own word is
  // therefore not enough, and the desktop is asked as well below.
  await vi.waitFor(async () => expect(await first.run('return document.hasFocus()')).toBe(true));
  await soon(() => expect(first.window.minimized()).toBe(true));
  expect(desktop.focusedWindow).toBe(second.window);
  first.window.show();
  await soon(() => expect(desktop.focusedWindow).toBe(first.window));
  // Leaves the first window as the only one, which the next test counts on.
  second.window.close();
});

test('a window that the person minimizes has the keyboard no more', async () => {
  const { desktop, first } = await running();
  await soon(() => expect(desktop.focusedWindow).toBe(first.window));
  const person = new Person(process.env['DISPLAY']!);
  // The second window of the test before may still be closing. With exactly one left, the one
  // taken below is surely the first.
  await vi.waitFor(async () => expect(await person.windows('Test')).toHaveLength(1));
  const [shown] = await person.windows('Test');
  // For a moment after it opened, a window is brought to the front again until it surely has the keyboard.
  await vi.waitFor(
    async () => {
      // The inner wait gives up after two seconds, so that the outer one minimizes again if the
      // window was brought back.
      await person.minimize(shown!);
      await vi.waitFor(() => expect(first.window.minimized()).toBe(true), { timeout: 2_000 });
    },
    { timeout: 20_000 },
  );
  await soon(() => expect(desktop.focusedWindow).toBe(null));
});
