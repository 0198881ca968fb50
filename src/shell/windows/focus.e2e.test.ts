import { Person } from '#test/driver/person.ts';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { startTestDesktop, type TestDesktop } from '../testing/test-desktop.ts';

let application: TestDesktop;

// Without an outside driver, which makes every page believe to have the focus.
beforeEach(async () => {
  application = await startTestDesktop();
});
afterEach(() => application.end());

/** Until it holds: a busy machine takes its time. */
function soon(holds: () => void): Promise<void> {
  return vi.waitFor(holds, { timeout: 20_000 });
}

test('a new window has the keyboard, and the one before gets it back', async () => {
  const { desktop } = application;
  const first = await application.open();
  await soon(() => expect(desktop.focusedWindow).toBe(first.window));
  const second = await application.open();
  await soon(() => expect(desktop.focusedWindow).toBe(second.window));
  expect(await first.run('return document.hasFocus()')).toBe(false);
  second.window.close();
  await soon(() => expect(desktop.focusedWindow).toBe(first.window));
});

test('the document that follows a lost one has the keyboard too', async () => {
  const { desktop } = application;
  const { window, run, reloaded } = await application.open();
  await soon(() => expect(desktop.focusedWindow).toBe(window));
  window.page.onGone(() => window.page.reload());
  const isThere = reloaded();
  process.kill((await window.page.processId()) as number, 'SIGKILL');
  await isThere;
  await vi.waitFor(async () => expect(await run('return document.hasFocus()')).toBe(true));
  await soon(() => expect(desktop.focusedWindow).toBe(window));
});

test('a window that is hidden only believes to have the keyboard, and has it when it is shown again', async () => {
  const { desktop } = application;
  const first = await application.open();
  const second = await application.open();
  await soon(() => expect(desktop.focusedWindow).toBe(second.window));
  first.window.hide();
  await vi.waitFor(async () => expect(await first.run('return document.hasFocus()')).toBe(true));
  await soon(() => expect(first.window.minimized()).toBe(true));
  expect(desktop.focusedWindow).toBe(second.window);
  first.window.show();
  await soon(() => expect(desktop.focusedWindow).toBe(first.window));
});

test('a window that the person minimizes has the keyboard no more', async () => {
  const { desktop } = application;
  const { window } = await application.open();
  await soon(() => expect(desktop.focusedWindow).toBe(window));
  const person = new Person(process.env['DISPLAY']!);
  const [shown] = await person.windows('Test');
  // For a moment after it opened, a window is brought to the front again until it surely has the keyboard.
  await vi.waitFor(
    async () => {
      await person.minimize(shown!);
      await vi.waitFor(() => expect(window.minimized()).toBe(true), { timeout: 2_000 });
    },
    { timeout: 20_000 },
  );
  await soon(() => expect(desktop.focusedWindow).toBe(null));
});
