/** Windows of the real browser: what their pages and the host say to each other, their keyboard, place and end. */
import { setTimeout as pause } from 'node:timers/promises';
import { BulkText, type Clone } from '#contracts/shared/shell/index.ts';
import { Person } from '#test/driver/person.ts';
import type { Page } from 'playwright-core';
import { beforeEach, expect, test, vi } from 'vitest';
import { BROWSER_SHORTCUTS, pressInBrowser } from './testing/browser-shortcuts.ts';
import { driveOnce, sharedDesktop } from './testing/shared-desktop.ts';
import type { TestDesktop, TestWindow } from './testing/test-desktop.ts';

/**
 * Both are set before each test, so helpers must read them when called and not keep them.
 */
let application: TestDesktop;
let opened: TestWindow;
/** Only for the last tests. */
const driving = driveOnce();

beforeEach(async () => {
  ({ application, opened } = await sharedDesktop());
});

/** Until it holds: a busy machine takes its time. */
function soon(holds: () => void | Promise<void>): Promise<void> {
  // A rejected promise counts like a thrown error: `holds` is tried again until it passes or 20
  // seconds are over.
  return vi.waitFor(holds, { timeout: 20_000 });
}

async function reload({ window, reloaded }: TestWindow): Promise<void> {
  // Starts listening before the reload is asked for, so that the event cannot slip by in between.
  const isThere = reloaded();
  window.page.reload();
  await isThere;
}

/** Answers what the window's guard is asked from now on. */
function guard({ window }: TestWindow): readonly string[] {
  // Each call makes its own list, which goes on growing after it is returned; a test can wait on
  // it and compare it again later.
  const asked: string[] = [];
  window.page.guard({
    navigate: (url) => {
      asked.push(`go ${url}`);
      return url.startsWith('file:');
    },
    popup: (url) => asked.push(`open ${url}`),
    stoppedKeys: [{ key: 'f5' }, { key: 'r', held: [['control', 'meta']] }],
    keyStopped: ({ key }) => asked.push(`stopped ${key}`),
  });
  return asked;
}

/**
 * Joins the driver on demand and pairs by position: the window's index in the desktop's list picks
 * the page at the same index among the driver's pages. That holds only while both lists have the
 * same order and length.
 */
async function pageOf({ window }: TestWindow): Promise<Page> {
  const { driver } = await driving();
  const pages = driver.contexts().flatMap((context) => context.pages());
  const page = pages[application.desktop.windows.indexOf(window)] as Page;
  // Without a listener the driver itself would answer whether a page may be left.
  page.on('dialog', () => {});
  return page;
}

test('a request keeps absent values, nulls and bytes both ways', async () => {
  const received: unknown[][] = [];
  application.desktop.ipc.handle('values:echo', (_, ...values) => {
    received.push(values);
    return values;
  });
  // The checks run in the page because the result of `run` has to cross over as well, and
  // `toEqual` would not tell an absent member from an undefined one. The length of 4 shows that
  // the trailing `undefined` was not cut off.
  const same = await opened.run(`
    const answer = await host.invoke('values:echo', 'a', { absent: undefined, none: null }, new Uint8Array([1, 255]), undefined);
    return [answer.length, 'absent' in answer[1], answer[1].none === null, answer[2] instanceof Uint8Array, answer[2][1], answer[3] === undefined];
  `);
  // `toStrictEqual` is needed here: `toEqual` would pass even if the member `absent` had been
  // lost.
  expect(received).toStrictEqual([['a', { absent: undefined, none: null }, new Uint8Array([1, 255]), undefined]]);
  expect(same).toEqual([4, true, true, true, 255, true]);
});

test('an ordinary error keeps its message and code, a plain rejection its members', async () => {
  application.desktop.ipc.handle('errors:fail', () => {
    throw Object.assign(new TypeError('no such file: «a»'), { code: 'ENOENT' });
  });
  // Nobody handles `errors:nobody`, so the request has to be rejected with an error instead of
  // waiting for ever. `host.reject` rejects with a plain object, whose nested array and null must
  // survive.
  const caught = await opened.run(`
    const error = await host.invoke('errors:fail').catch((error) => error);
    const unknown = await host.invoke('errors:nobody').catch((error) => error);
    const record = await host.reject().catch((record) => record);
    return [error instanceof Error, error.message, error.code, unknown instanceof Error, record];
  `);
  expect(caught).toEqual([true, 'no such file: «a»', 'ENOENT', true, { kind: 'refused', details: { a: [1, null] } }]);
});

test('messages of all channels and sorts arrive in the order sent', async () => {
  const order: unknown[] = [];
  application.desktop.ipc.handle('order:ask', (_, number) => void order.push(number));
  application.desktop.ipc.on('order:tell', (_, number) => order.push(number));
  // Multiples of 3 are sent without an answer, the others are requests, and requests whose number
  // is a multiple of 7 carry 100,000 characters. So 7 is a large request, 8 a small one and 9 a
  // plain message: if size or sort decided the speed, 8 or 9 would overtake 7.
  await opened.run(`
    const asked = [];
    for (let number = 0; number < 200; number++) {
      if (number % 3) asked.push(host.invoke('order:ask', number, 'x'.repeat(number % 7 ? 0 : 100_000)));
      else host.send('order:tell', number);
    }
    await Promise.all(asked);
  `);
  // The last number, 199, is a request. Once all requests are answered, the plain messages sent
  // before it must have arrived too, if the order holds.
  expect(order).toEqual(Array.from({ length: 200 }, (_, number) => number));
});

test('functions cross nested, in answers and as callbacks that can be taken back', async () => {
  application.desktop.ipc.handle('test:scoped', (_, name, value) => `${name as string} ${value as string}`);
  // The callback takes itself back while it runs, and does so twice: the second call must do no
  // harm.
  await opened.run(`
    globalThis.heard = [];
    const remove = host.on('event:some', (value) => { heard.push(value, String(window.event)); remove(); remove(); });
  `);
  opened.window.page.send('event:some', 1);
  // Sent after the callback was to be removed, so the value 2 must not appear in `heard`.
  opened.window.page.send('event:some', 2);
  expect(
    await opened.run(`const scope = host.group.scoped('plugin'); return [scope.name, await scope.ask('asks'), heard];`),
  ).toEqual([
    'plugin',
    'plugin asks',
    // Nothing of the connection shows in the event that a callback can see.
    [1, 'undefined'],
  ]);
});

test('a long text of a bulk channel reaches the host in pieces and comes back whole, while others pass', async () => {
  let received: unknown;
  application.desktop.ipc.handle('bulk:echo', (_, name, text) => {
    received = text;
    return { name, text };
  });
  application.desktop.ipc.handle('bulk:small', () => 'small');
  // The text starts with a byte order mark, which a decoder drops unless told otherwise, and then
  // mixes characters of one to four bytes. The small request is made after the long one but must
  // be answered first, so the long text may not block the connection.
  const result = await opened.run(`
    const text = '\\ufeff' + 'aé€𝒳'.repeat(400_000);
    const order = [];
    const long = host.invokeBulk('bulk:echo', 'short', text).then((answer) => { order.push('long'); return answer; });
    await host.invoke('bulk:small').then((answer) => order.push(answer));
    const { name, text: back } = await long;
    return [order, name, back === text];
  `);
  expect(result).toEqual([['small', 'long'], 'short', true]);
  expect(received).toBeInstanceOf(BulkText);
  // The mark takes 3 bytes in UTF-8, and `aé€𝒳` takes 1 + 2 + 3 + 4 = 10, repeated 400,000 times:
  // 4,000,003 bytes.
  expect((received as BulkText).byteLength).toBe(3 + 400_000 * 10);
  // Every piece can be read alone.
  const decoder = new TextDecoder('utf-8', { fatal: true });
  // Decoding without `stream` treats each piece as a whole text, and `fatal` makes it throw if a
  // piece ends in the middle of a character.
  for (const piece of (received as BulkText).pieces) decoder.decode(piece);
});

test('a long text that the page gives in pieces arrives as if it were one, also beside another', async () => {
  const received: string[] = [];
  application.desktop.ipc.handle('bulk:pieces', (_, given) => {
    const { text } = given as unknown as { text: BulkText };
    // The bytes are joined before they are decoded, so this test does not depend on where the
    // pieces were cut.
    received.push(Buffer.concat(text.pieces).toString());
  });
  // The pieces differ widely in size: piece 0 is 8 bytes long, while piece 299 repeats 10 bytes
  // 11,961 times. Three requests run at once, one forwards, one reversed and one without pieces,
  // so mixed-up texts would show.
  await opened.run(`
    const textPieces = Array.from({ length: 300 }, (_, piece) => (piece + 'é𝒳|').repeat(1 + piece * 40));
    await Promise.all([
      host.invokeBulk('bulk:pieces', { text: { textPieces } }),
      host.invokeBulk('bulk:pieces', { text: { textPieces: textPieces.toReversed() } }),
      host.invokeBulk('bulk:pieces', { text: { textPieces: [] } }),
    ]);
  `);
  const pieces = Array.from({ length: 300 }, (_, piece) => `${piece}é𝒳|`.repeat(1 + piece * 40));
  const expected = ['', pieces.join(''), pieces.toReversed().join('')];
  // The three may arrive in any order, so they are sorted before comparing. The one without pieces
  // is shortest; the other two are equally long, and the one starting with `0` comes before the
  // one starting with `299`.
  expect(received.toSorted((one, other) => one.length - other.length || (one < other ? -1 : 1))).toEqual(expected);
});

test('the bridge reads its arguments', async () => {
  expect(await opened.run('return host.arguments')).toEqual(['first', '']);
});

test('the page has no way to the host but what the bridge exposed, also after a reload', async () => {
  // A refused socket must report an error event, which gives `true`. If the constructor threw
  // instead, the `catch` would give the error's name and the comparison would fail.
  const looks = `
    const own = ['shellBridgeSide', 'shellAccept', 'shellFiles', 'setup'].filter((name) => name in globalThis);
    const refused = await new Promise((resolve) => {
      const socket = new WebSocket('ws://127.0.0.1:9');
      socket.onerror = () => resolve(true);
    }).catch((error) => error.name);
    return [own, refused];
  `;
  expect(await opened.run(looks)).toEqual([[], true]);
  const before = opened.window.page.documentId;
  const reloaded = opened.reloaded();
  // The page reloads itself below, which this guard has to let through.
  opened.window.page.guard({ navigate: () => true, popup: () => {} });
  // Not awaited, because the document that would give the answer goes away with the reload.
  void opened.run('location.reload()');
  await reloaded;
  expect(opened.window.page.documentId).not.toBe(before);
  expect(await opened.run(looks)).toEqual([[], true]);
});

test('page code that changes every shared prototype sees neither the connection nor the road to it', async () => {
  application.desktop.ipc.handle('spied:ask', (_, value) => value);
  // Every configurable method and accessor of the listed prototypes is wrapped to collect the
  // objects it is called on and given. The changes are gathered first and applied together, so
  // that the spying does not run through its own half-made wrappers. `busy` stops `note` from
  // calling itself, since the set and array methods it uses are wrapped as well. The originals are
  // put back before `seen` is searched for sockets, ports, nodes inside a shadow root and events
  // whose type starts with `to-`.
  const found = await opened.run(`
    const seen = new Set();
    const restore = [];
    const spy = (prototype) => {
      for (const name of Reflect.ownKeys(prototype)) {
        const before = Object.getOwnPropertyDescriptor(prototype, name);
        if (name === 'constructor' || !before.configurable) continue;
        const wrap = (inner) => inner && function (...values) { note(this, values); return inner.apply(this, values); };
        const after = typeof before.value === 'function' ? { ...before, value: wrap(before.value) }
          : before.get ? { ...before, get: wrap(before.get), set: wrap(before.set) } : null;
        if (after) { restore.push([prototype, name, before]); changes.push([prototype, name, after]); }
      }
    };
    const changes = [];
    let busy = false;
    const note = (self, values) => {
      if (busy) return;
      busy = true;
      for (const value of [self, ...values]) if (typeof value === 'object' && value !== null) seen.add(value);
      busy = false;
    };
    const types = [EventTarget, Node, CharacterData, Text, Event, CustomEvent, WebSocket, Array, Map, Set, WeakMap, Promise, String, FinalizationRegistry];
    for (const type of types) spy(type.prototype);
    const define = Object.defineProperty;
    for (const change of changes) define(...change);
    const remove = host.on('spied:event', () => {});
    const echoed = await host.invoke('spied:ask', { text: 'x', list: [() => 1].length });
    const long = 'y'.repeat(100_000);
    const back = await host.invokeBulk('spied:ask', long);
    remove();
    for (const change of restore) define(...change);
    const own = [...seen].filter((value) => value instanceof WebSocket || value instanceof MessagePort
      || (value instanceof Node && value.getRootNode() instanceof ShadowRoot)
      || (value instanceof Event && value.type.startsWith('to-')));
    return [seen.size > 0, own.map(String), echoed.text, back === long];
  `);
  // The first `true` shows that the wrappers did record something; without it the empty list would
  // prove nothing.
  expect(found).toEqual([true, [], 'x', true]);
});

test.each([
  ['leaves them alone', ''],
  ['stops them on their way', `document.body.addEventListener('keydown', (event) => event.stopPropagation());`],
])('none of the browser’s shortcuts does anything in a page that %s', async (_, listener) => {
  const { window, run } = opened;
  // A page without the listeners of another test, and as good as without its guard.
  window.page.guard({ navigate: () => false, popup: () => {} });
  await reload(opened);
  // The listener sits on the window in the capture phase, so it sees a key before the listener on
  // the body can stop it. Keys pressed with Control or Alt are not recorded.
  await run(`
    globalThis.seen = [];
    addEventListener('keydown', ({ key, ctrlKey, altKey }) => ctrlKey || altKey || seen.push(key), { capture: true });
    ${listener}
  `);
  // These values would give away a zoom, a bar that takes room from the page, or a navigation.
  const look = (): Promise<unknown> => run('return [innerWidth, innerHeight, devicePixelRatio, location.href]');
  await expect.poll(() => window.focused()).toBe(true);
  const before = await look();
  let closes = 0;
  // A shortcut that closes the window is counted and forbidden, so the remaining ones can still be
  // tried.
  const allowClose = window.onClose((attempt) => {
    closes++;
    attempt.preventDefault();
  });

  // `splice(0)` empties the list with each question, so one `q` cannot answer two of them.
  const hasSeenQ = () => run(`return seen.splice(0).includes('q')`);
  // The listener goes away even when pressing fails; otherwise the window would refuse every later
  // close.
  const shown = await pressInBrowser(BROWSER_SHORTCUTS, hasSeenQ).finally(allowClose);

  expect(shown).toEqual([]);
  expect(await look()).toEqual(before);
  expect(closes).toBe(0);
  await reload(opened);
});

test('the document that follows a lost one has the keyboard too', async () => {
  const { desktop } = application;
  const { window, run, reloaded } = opened;
  // The window gives the keyboard to a reloaded page only if it was focused before, so this has to
  // be true before the process ends.
  await soon(() => expect(desktop.focusedWindow).toBe(window));
  window.page.onGone(() => window.page.reload());
  // Must be set up before the process is killed, because the reload follows from `onGone` without
  // further calls here.
  const isThere = reloaded();
  process.kill((await window.page.processId()) as number, 'SIGKILL');
  await isThere;
  await vi.waitFor(async () => expect(await run('return document.hasFocus()')).toBe(true));
  await soon(() => expect(desktop.focusedWindow).toBe(window));
});

test('a new window has the keyboard, and the one before gets it back', async () => {
  const { desktop, open } = application;
  await soon(() => expect(desktop.focusedWindow).toBe(opened.window));
  const second = await open();
  await soon(() => expect(desktop.focusedWindow).toBe(second.window));
  // Asks the document itself, so that the focus has really moved and not only the desktop's record
  // of it.
  expect(await opened.run('return document.hasFocus()')).toBe(false);
  second.window.close();
  await soon(() => expect(desktop.focusedWindow).toBe(opened.window));
});

test('a window that is hidden only believes to have the keyboard, and has it when it is shown again', async () => {
  const { desktop, open } = application;
  const second = await open();
  await soon(() => expect(desktop.focusedWindow).toBe(second.window));
  // Hiding turns on focus emulation, which makes the document report focus although the other
  // window has the keyboard.
  opened.window.hide();
  await vi.waitFor(async () => expect(await opened.run('return document.hasFocus()')).toBe(true));
  await soon(() => expect(opened.window.minimized()).toBe(true));
  // The desktop must not be misled: a window counts a focus report from its page only while it is
  // meant to be visible.
  expect(desktop.focusedWindow).toBe(second.window);
  opened.window.show();
  await soon(() => expect(desktop.focusedWindow).toBe(opened.window));
  second.window.close();
  // Waits until the second window is off the list, so that later tests find one window again.
  await soon(() => expect(desktop.windows).toEqual([opened.window]));
});

test('a window that the person minimizes has the keyboard no more', async () => {
  const { desktop } = application;
  await soon(() => expect(desktop.focusedWindow).toBe(opened.window));
  // Acts on the display from outside, so the window learns of the change from the system and not
  // from its own `hide`.
  const person = new Person(process.env['DISPLAY']!);
  await vi.waitFor(async () => expect(await person.windows('Test')).toHaveLength(1));
  const [shown] = await person.windows('Test');
  // For a moment after it opened, a window is brought to the front again until it surely has the keyboard.
  await vi.waitFor(
    async () => {
      // Each try gets 2 seconds to take effect, so about ten fit into the outer 20 seconds.
      await person.minimize(shown!);
      await vi.waitFor(() => expect(opened.window.minimized()).toBe(true), { timeout: 2_000 });
    },
    { timeout: 20_000 },
  );
  // `null` means that no window of the application has the keyboard.
  await soon(() => expect(desktop.focusedWindow).toBe(null));
  opened.window.show();
  await soon(() => expect(desktop.focusedWindow).toBe(opened.window));
});

test('the page stays: other addresses and new windows only come to the guard', async () => {
  const asked = guard(opened);
  // A new document would not have `stays`, so reading it at the end shows that this one was never
  // replaced.
  await opened.run(`globalThis.stays = true; document.getElementById('out').click()`);
  await soon(() => expect(asked).toEqual(['go https://example.com/out']));
  await opened.run(`document.getElementById('blank').click(); return window.open('https://example.com/pop') === null`);
  await opened.run(`location = 'about:blank'`);
  await opened.run(`location = URL.createObjectURL(new Blob(['x'], { type: 'text/html' }))`);
  // Gives an unwanted navigation or a late report time to appear, as neither `about:blank` nor the
  // blob address may add an entry.
  await pause(300);
  expect(asked.slice(1)).toEqual(['open https://example.com/blank', 'open https://example.com/pop']);
  expect(await opened.run('return stays')).toBe(true);
  expect(application.desktop.windows).toHaveLength(1);
});

test('permissions, requests to the outside and files outside the page’s folder are refused, also after another window went', async () => {
  // Opened only to be closed: the end of one window must not lift the refusals for the one that
  // remains.
  const second = await application.open();
  second.window.close();
  await soon(() => expect(application.desktop.windows).toEqual([opened.window]));
  // The encoded slashes keep the URL parser from resolving the `..` steps, so the request really
  // asks for a path outside the folder.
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
  const asked = guard(opened);
  const left: string[] = [];
  const remove = application.desktop.onKeyLeft((_, { key }) => left.push(key));
  // The filter drops long names such as `Control` but would record `F5`, so its absence below
  // means something. Calling `preventDefault` on `k` marks that key as used by the page.
  await opened.run(`
    globalThis.seen = [];
    addEventListener('keydown', (event) => { if (event.key.length < 3) seen.push(event.key); if (event.key === 'k') event.preventDefault(); });
  `);
  const { keyboard } = await pageOf(opened);
  for (const keys of ['F5', 'Control+r', 'Control+w', 'Control+k', 'x']) await keyboard.press(keys);
  expect(await opened.run('return seen')).toEqual(['w', 'k', 'x']);
  // `k` was used by the page and the plain `x` is not reported, which leaves `w`. That the page
  // still answered above shows that Control+w closed nothing.
  await soon(() => expect(left).toEqual(['w']));
  expect(asked).toEqual(['stopped F5', 'stopped r']);
  remove();
});

test('the bridge finds the path of a chosen file, and none for one the page made', async () => {
  const page = await pageOf(opened);
  const session = await page.context().newCDPSession(page);
  const { result } = await session.send('Runtime.evaluate', { expression: `document.getElementById('file')` });
  // Page script cannot put a file from disk into the input, so the protocol does it through the
  // element's handle. This test's own file serves as one that surely exists.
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
  // While maximized, the normal bounds stay those the window will return to.
  expect(window.normalBounds()).toEqual(place);
  await soon(() => expect(window.contentSize().width).toBeGreaterThan(1500));
  window.restore();
  await soon(() => expect(window.maximized()).toBe(false));
  // The system tells of the new state and of the new size in turn.
  await soon(() => expect(window.normalBounds()).toEqual(place));
});

test('the page of a hidden window runs on at full speed', async () => {
  opened.window.hide();
  await soon(() => expect(opened.window.minimized()).toBe(true));
  // Asks every 100 ms whether both counters have passed 20, and gives up after 10 seconds.
  // Unthrottled, the timer needs roughly 420 ms for 21 ticks; at one a second it would reach only
  // about 10 before the end.
  const [ticks, frames] = (await opened.run(`
    let ticks = 0, frames = 0;
    const timer = setInterval(() => ticks++, 20);
    const draw = () => { frames++; requestAnimationFrame(draw); };
    draw();
    const end = performance.now() + 10_000;
    while (Math.min(ticks, frames) <= 20 && performance.now() < end) await new Promise((done) => setTimeout(done, 100));
    clearInterval(timer);
    return [ticks, frames];
  `)) as [number, number];
  // A throttled page gets one tick a second and no frame.
  expect(ticks).toBeGreaterThan(20);
  expect(frames).toBeGreaterThan(20);
  // The window is shared, so it is shown again and its state awaited before the next test.
  opened.window.show();
  await soon(() => expect(opened.window.minimized()).toBe(false));
});

test('what the browser says about a password field keeps nothing of the page', async () => {
  // Listens before the field exists, so the message cannot be missed.
  const said = new Promise<void>((resolve) => {
    opened.window.page.onConsole((_level, text) => text.includes('Password field') && resolve());
  });
  // Only a weak reference is kept, so the page's own variable does not hold the element in memory.
  await opened.run(`
    const pane = document.body.appendChild(document.createElement('div'));
    pane.innerHTML = '<input type="password">';
    globalThis.pane = new WeakRef(pane);
  `);
  // The element may go only after the message was given; removed earlier, there might be nothing
  // that could have held on to it.
  await said;
  await opened.run(`globalThis.pane.deref().remove()`);
  // A weak reference empties only once the collector has taken its target, and the moment is not
  // fixed, so tidying and asking are repeated together.
  await soon(async () => {
    await opened.window.page.tidy();
    expect(await opened.run(`return globalThis.pane.deref() === undefined`)).toBe(true);
  });
});

test('a close by the person can be forbidden, and goes through when it is not', async () => {
  const second = await application.open();
  const attempts: string[] = [];
  const remove = second.window.onClose((attempt) => {
    attempts.push('forbidden');
    attempt.preventDefault();
  });
  await (await pageOf(second)).close({ runBeforeUnload: true });
  await soon(() => expect(attempts).toEqual(['forbidden']));
  // An answer from the page proves that the forbidden close left its document alive.
  expect(await second.run('return 1')).toBe(1);
  remove();
  // Both listeners are in place before the second close, since the end may come before `close`
  // returns.
  const closed = new Promise<void>((resolve) => second.window.on('closed', resolve));
  const destroyed: Clone[] = [];
  second.window.page.on('destroyed', () => destroyed.push('once'));
  await (await pageOf(second)).close({ runBeforeUnload: true });
  await closed;
  // The page is destroyed before the window emits `closed`, so nothing has to be waited for here,
  // and the list also shows that it happened just once.
  expect(destroyed).toEqual(['once']);
  expect(application.desktop.windows).toEqual([opened.window]);
});
