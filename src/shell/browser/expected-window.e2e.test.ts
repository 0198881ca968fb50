/*
 * Runs a real browser on a display of its own and checks what becomes of a window opened by
 * "expect" before "open" asks for it. The events land in one list, so each test can tell how often
 * a browser was started and whether an end was reported.
 */
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { makeProject } from '#test/driver/fixture.ts';
import { startDisplay } from '../testing/display.ts';
import { Browser } from './browser.ts';
import { findBrowser } from './find-browser.ts';

const PLACE = { title: 'Expected', background: '#ff0000', bounds: { x: 0, y: 0, width: 600, height: 400 } };

const patience = { timeout: 30_000 };

/** A browser that has started with a window, for which nobody has asked yet. */
async function startExpecting() {
  const display = await startDisplay();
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
  // The browser goes first, as it draws on the display.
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
  // The title shows that the page exists, so each test begins with a window that nobody owns yet.
  await expect.poll(titles, patience).toContain('Expected');
  const open = async (background: string) => {
    const events = { gone: () => told.push('gone'), crashed: () => told.push('crashed') };
    const { session } = await browser.open({ ...PLACE, background }, events);
    // The expected window has been released already; one that "open" starts anew still waits for
    // this.
    session.tell('Runtime.runIfWaitingForDebugger');
    const expression = 'getComputedStyle(document.body).backgroundColor';
    // Answers a function to poll, because the new colour is sent to the page without waiting for
    // its effect.
    return async () => (await session.ask('Runtime.evaluate', { expression }))['result'].value as string;
  };
  return { browser, told, open };
}

test('a window that was opened in advance takes the colour of the one that is asked for', async () => {
  const { told, open } = await startExpecting();
  const colour = await open('#00ff00');
  await expect.poll(colour, patience).toBe('rgb(0, 255, 0)');
  // One start and nothing else: "open" took the waiting window and launched no second browser.
  expect(told).toEqual(['started']);
});

// An orderly end and an abrupt one must lead to the same result.
test.each(['Browser.close', 'Browser.crash'])('after %s before anybody asks, the browser starts anew', async (end) => {
  const { browser, told, open } = await startExpecting();
  browser.protocol.browser.tell(end);
  // The getter throws once the end has been noticed; asking sooner could still meet the old
  // browser's window.
  await vi.waitFor(() => expect(() => browser.protocol).toThrow('runs only'), patience);
  const colour = await open('#00ff00');
  await expect.poll(colour, patience).toBe('rgb(0, 255, 0)');
  // The second start belongs to "open". The first browser's end is not told as "died", since no
  // window had an owner.
  expect(told).toEqual(['started', 'started']);
});
