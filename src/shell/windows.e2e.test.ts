/*
 * Drives a running desktop from two sides: code run inside a page through `run`, and an automation
 * connection that presses keys, closes pages and chooses files from outside. One application, one
 * window and one driver serve all tests, so a test that hides, maximizes or adds a window has to
 * undo it before it ends. Before each test the guard is set again and the list it writes to is
 * emptied. The tests then compare that list, in order, with what the page tried to do.
 */
import { setTimeout as pause } from 'node:timers/promises';
import type { Clone } from '#contracts/shared/shell/index.ts';
import { joinBrowser } from '#test/driver/browser-connection.ts';
import type { Browser, Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { startTestDesktop, type TestDesktop, type TestWindow } from './testing/test-desktop.ts';

let application: TestDesktop;
let driver: Browser;
let opened: TestWindow;
/**
 * Shared by the guard's callbacks and the tests, so it is emptied in place and not replaced.
 */
const asked: string[] = [];

beforeAll(async () => {
  application = await startTestDesktop({ automation: true });
  opened = await application.open();
  driver = await joinBrowser(application.desktop.automationEndpoint() as string);
});
beforeEach(() => {
  asked.length = 0;
  opened.window.page.guard({
    navigate: (url) => {
      asked.push(`go ${url}`);
      return url.startsWith('file:');
    },
    popup: (url) => asked.push(`open ${url}`),
    stoppedKeys: [{ key: 'f5' }, { key: 'r', held: [['control', 'meta']] }],
    // The key is noted as the press names it, not as the rule does: the rule `f5` yields `stopped
    // F5`.
    keyStopped: ({ key }) => asked.push(`stopped ${key}`),
  });
});
afterAll(async () => {
  await driver.close();
  await application.end();
});

/** Until it holds: a busy machine takes its time. */
function soon(holds: () => void): Promise<void> {
  // Tries again as long as `holds` throws, so it must contain an expectation; merely returning
  // false would count as success.
  return vi.waitFor(holds, { timeout: 20_000 });
}

/**
 * Pairs the two sides by position: the window at index 1 of the desktop belongs to the driver's
 * page at index 1. A window that has left the desktop's list gives index -1 and no page, which the
 * cast hides until `page.on` fails.
 */
function pageOf(window: TestWindow): Page {
  const pages = driver.contexts().flatMap((context) => context.pages());
  const page = pages[application.desktop.windows.indexOf(window.window)] as Page;
  // Without a listener the driver itself would answer whether a page may be left.
  page.on('dialog', () => {});
  return page;
}

test('the page stays: other addresses and new windows only come to the guard', async () => {
  // `stays` lives in this document only, so reading it at the end proves that no other document
  // took its place.
  await opened.run(`globalThis.stays = true; document.getElementById('out').click()`);
  await soon(() => expect(asked).toEqual(['go https://example.com/out']));
  await opened.run(`document.getElementById('blank').click(); return window.open('https://example.com/pop') === null`);
  await opened.run(`location = 'about:blank'`);
  await opened.run(`location = URL.createObjectURL(new Blob(['x'], { type: 'text/html' }))`);
  // That nothing more happens cannot be waited for, so a late navigation or report gets 300 ms to
  // show itself.
  await pause(300);
  expect(asked.slice(1)).toEqual(['open https://example.com/blank', 'open https://example.com/pop']);
  expect(await opened.run('return stays')).toBe(true);
  expect(application.desktop.windows).toHaveLength(1);
});

test('permissions, requests to the outside and files outside the page’s folder are refused', async () => {
  // The slashes are encoded because the URL parser would otherwise resolve the `..` steps itself,
  // and the request would no longer point outside the folder.
  const answers = await opened.run(`
    const names = ['geolocation', 'notifications', 'camera', 'microphone', 'clipboard-read'];
    const states = await Promise.all(names.map((name) => navigator.permissions.query({ name })));
    const statuses = await Promise.all(['/..%2f..%2f..%2fetc/passwd', '/none'].map((path) => fetch(path).then((answer) => answer.status)));
    const image = await new Promise((done) => Object.assign(new Image(), { onload: () => done('loaded'), onerror: () => done('refused'), src: 'https://example.com/a.png' }));
    return [states.map((status) => status.state), statuses, image];
  `);
  expect(answers).toEqual([Array(5).fill('denied'), [404, 404], 'refused']);
});

test('keys: the guard’s never reach the page, the browser’s own do nothing, the rest is left to the menu', async () => {
  const left: string[] = [];
  const remove = application.desktop.onKeyLeft((_, { key }) => left.push(key));
  // Names of three or more characters, such as `Control`, are left out, while `F5` would be
  // recorded if it got through. The page claims `k` for itself with `preventDefault`.
  await opened.run(`
    globalThis.seen = [];
    addEventListener('keydown', (event) => { if (event.key.length < 3) seen.push(event.key); if (event.key === 'k') event.preventDefault(); });
  `);
  const { keyboard } = pageOf(opened);
  for (const keys of ['F5', 'Control+r', 'Control+w', 'Control+k', 'x']) await keyboard.press(keys);
  expect(await opened.run('return seen')).toEqual(['w', 'k', 'x']);
  // Of the keys the page saw, `k` was claimed by it and the plain `x` is not reported, so only `w`
  // is left over.
  await soon(() => expect(left).toEqual(['w']));
  expect(asked).toEqual(['stopped F5', 'stopped r']);
  remove();
});

test('the bridge finds the path of a chosen file, and none for one the page made', async () => {
  const session = await pageOf(opened).context().newCDPSession(pageOf(opened));
  // Without a request for the value, the answer is a handle to the element, whose `objectId` the
  // next command needs.
  const { result } = await session.send('Runtime.evaluate', { expression: `document.getElementById('file')` });
  await session.send('DOM.setFileInputFiles', { files: [import.meta.filename], objectId: result.objectId as string });
  const paths = await opened.run(`
    return [await host.pathOf(document.getElementById('file').files[0]), await host.pathOf(new File(['x'], 'made.txt'))];
  `);
  expect(paths).toEqual([import.meta.filename, null]);
});

test('a window tells where it is and comes back from hiding and maximizing to its place', async () => {
  const { window } = opened;
  const place = { x: 100, y: 80, width: 900, height: 600 };
  expect(window.normalBounds()).toEqual(place);
  window.maximize();
  await soon(() => expect(window.maximized()).toBe(true));
  expect(window.normalBounds()).toEqual(place);
  // The width comes from the page's own report and not from the window state, so it can arrive
  // later than `maximized`.
  await soon(() => expect(window.contentSize().width).toBeGreaterThan(1500));
  window.restore();
  await soon(() => expect(window.maximized()).toBe(false));
  // The system tells of the new state and of the new size in turn.
  await soon(() => expect(window.normalBounds()).toEqual(place));
});

test('the page of a hidden window runs on at full speed', async () => {
  opened.window.hide();
  await soon(() => expect(opened.window.minimized()).toBe(true));
  const [ticks, frames] = (await opened.run(`
    let ticks = 0, frames = 0;
    const timer = setInterval(() => ticks++, 20);
    const draw = () => { frames++; requestAnimationFrame(draw); };
    draw();
    await new Promise((done) => setTimeout(done, 2000));
    clearInterval(timer);
    return [ticks, frames];
  `)) as [number, number];
  // A throttled page gets one tick a second and no frame.
  expect(ticks).toBeGreaterThan(20);
  // Unthrottled, up to 100 ticks of 20 ms fit into the 2000 ms; at one a second there would be
  // about 2. The bound of 20 lies well between them.
  expect(frames).toBeGreaterThan(20);
  opened.window.show();
  await soon(() => expect(opened.window.minimized()).toBe(false));
});

test('a close by the person can be forbidden, and goes through when it is not', async () => {
  const second = await application.open();
  const attempts: string[] = [];
  const remove = second.window.onClose((attempt) => {
    attempts.push('forbidden');
    attempt.preventDefault();
  });
  // With `runBeforeUnload` the page is asked before it is left, which is the road a click on the
  // close button takes to the `onClose` listeners.
  await pageOf(second).close({ runBeforeUnload: true });
  await soon(() => expect(attempts).toEqual(['forbidden']));
  expect(await second.run('return 1')).toBe(1);
  remove();
  const closed = new Promise<void>((resolve) => second.window.on('closed', resolve));
  const destroyed: Clone[] = [];
  second.window.page.on('destroyed', () => destroyed.push('once'));
  await pageOf(second).close({ runBeforeUnload: true });
  await closed;
  // The window destroys its page before it emits `closed`, so the list is complete here, and a
  // second entry would show a repeated end.
  expect(destroyed).toEqual(['once']);
  expect(application.desktop.windows).toEqual([opened.window]);
});
