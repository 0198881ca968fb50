/*
 * Tests child views in the shared desktop's window with real mouse and keyboard input, against a
 * small local server and a served scheme of its own. The server notes what it was asked in
 * `requests`, and `createView` notes refusals and load events, so the tests can check what
 * happened as well as what must not happen. Since the desktop and its window outlive each test,
 * views are closed after it, and many tests end by checking that the window still has the document
 * it began with.
 */
import { once } from 'node:events';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { networkInterfaces } from 'node:os';
import { basename } from 'node:path';
import { fileURLToPath } from 'node:url';
import { gzipSync } from 'node:zlib';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import type { ChildView, ViewEvent, ViewOptions } from '#contracts/shared/shell/index.ts';
import { isRunning } from '../browser/metrics.ts';
import { createChannel } from '../ports/host-port.ts';
import { BROWSER_SHORTCUTS, pressInBrowser, xdotool } from '../testing/browser-shortcuts.ts';
import { listenTo } from '../testing/ports.ts';
import { sharedDesktop } from '../testing/shared-desktop.ts';
import type { TestDesktop, TestWindow } from '../testing/test-desktop.ts';

/**
 * Lies away from the window's corner, which leaves room beside the view for a field of the
 * window's own page.
 */
const PLACE = { x: 100, y: 120, width: 400, height: 300 };
/**
 * Undefined on a machine without a network; the case that needs it is then skipped.
 */
const PRIVATE_ADDRESS = Object.values(networkInterfaces())
  .flat()
  .find((one) => one?.family === 'IPv4' && !one.internal)?.address;

let application: TestDesktop;
let opened: TestWindow;
let server: Server;
let port: number;
let site: string;
/**
 * What the server was asked since the test began. It is also a switch: with 'mended' in it,
 * `/broken` answers.
 */
let requests: string[];
let views: ChildView[];
/**
 * Changes when the window loads anew, so comparing it shows that nothing in a view reloaded the
 * window.
 */
let windowDocument: string;

beforeAll(async () => {
  server = createServer(({ url = '', headers }, response) => {
    requests.push(url);
    const { pathname, searchParams } = new URL(url, site);
    // Drops the connection without an answer, which makes the load fail until a test pushes
    // 'mended'.
    if (pathname === '/broken' && !requests.includes('mended')) return void response.destroy();
    // Leaves the request open for good, for a load that is still under way when the next one
    // begins.
    if (pathname === '/slow') return;
    if (pathname === '/redirect') return void response.writeHead(302, { location: searchParams.get('to')! }).end();
    // Headers with which a server forbids being framed.
    const guarded = { 'x-frame-options': 'DENY', 'content-security-policy': "frame-ancestors 'none'; img-src 'none'" };
    response.writeHead(200, {
      'content-type': 'text/html',
      'content-encoding': 'gzip',
      'set-cookie': 'known=yes',
      ...(pathname === '/guarded' ? guarded : {}),
    });
    // The red ground is what `colourOf` looks for. The cookie that came with the request is
    // written into the page, so a test can see whether an earlier one was sent back.
    const body = `<title>${pathname}</title><body style="margin:0;background:#f00" data-cookie="${headers.cookie}">`;
    response.end(
      gzipSync(`${body}<input style="width:200px;height:100px"><script>console.warn('at', location.pathname)</script>`),
    );
  });
  await once(server.listen(0), 'listening');
  port = (server.address() as AddressInfo).port;
  site = `http://localhost:${port}`;
});
beforeEach(async () => {
  ({ application, opened } = await sharedDesktop());
  application.script('worker.js', 'postMessage(1)');
  requests = [];
  views = [];
  windowDocument = opened.window.page.documentId;
});
afterEach(() => views.forEach((view) => view.close()));
afterAll(() => {
  // `/slow` leaves a connection open, and `close` alone would wait for it.
  server.closeAllConnections();
  server.close();
});

/**
 * Makes a view at PLACE whose refusals and load events are gathered in lists. The options come
 * last, so a test can replace the guard too, after which `refused` stays empty.
 */
function createView(options: Partial<ViewOptions> = {}) {
  const refused: string[] = [];
  const events: string[] = [];
  const view = opened.window.createView({
    label: 'View',
    sandbox: ['allow-forms'],
    mayNavigate: (url) => !url.startsWith('http://127.0.0.2') || !refused.push(url),
    ...options,
  });
  for (const event of ['loading', 'loaded', 'failed'] satisfies ViewEvent[]) view.on(event, () => events.push(event));
  view.setBounds(PLACE, true);
  views.push(view);
  return { view, refused, events };
}

/** A real click into the view's text field. */
async function clickInto(view: ChildView): Promise<void> {
  // The page's corner on the screen: the difference of the heights is what the window's frame
  // takes above it.
  const [left, top] = (await opened.run('return [screenX, screenY + outerHeight - innerHeight]')) as [number, number];
  await expect
    .poll(async () => {
      // Lands 50 pixels into the view, within the field of 200 by 100 in its corner. The click is
      // part of the poll, so it is repeated until the field has the focus.
      await xdotool('mousemove', left + PLACE.x + 50, top + PLACE.y + 50, 'click', 1);
      return view.run(`document.hasFocus() && document.activeElement.tagName`);
    })
    .toBe('INPUT');
}

/**
 * Answers width, height, red, green, blue and alpha of the last pixel, or null when there is no
 * picture. The window's page decodes the PNG. The lower right corner is used because the text
 * field covers the upper left one.
 */
async function colourOf(view: ChildView): Promise<unknown> {
  const picture = await view.capture();
  if (!picture) return null;
  return opened.run(`
    const image = await createImageBitmap(new Blob([Uint8Array.fromBase64('${Buffer.from(picture.png).toString('base64')}')]));
    const context = new OffscreenCanvas(image.width, image.height).getContext('2d');
    context.drawImage(image, 0, 0);
    return [image.width, image.height, ...context.getImageData(image.width - 1, image.height - 1, 1, 1).data];
  `);
}

test('a view shows a server’s page in its place, takes real input, and keeps a history of its own', async () => {
  const { view, events } = createView();
  const said: string[] = [];
  view.onConsole((level, text) => said.push(`${level} ${text}`));
  await view.load(`${site}/one`);
  expect(events).toEqual(['loading', 'loaded']);
  expect(view.state()).toEqual({ url: `${site}/one`, title: '/one', canGoBack: false, canGoForward: false });
  expect(said).toContain('warning at /one');
  expect(await view.processId()).not.toBe(await opened.window.page.processId());
  await expect.poll(() => colourOf(view)).toEqual([400, 300, 255, 0, 0, 255]);

  await clickInto(view);
  await xdotool('type', 'typed');
  await expect.poll(() => view.run('document.activeElement.value')).toBe('typed');
  expect(opened.window.focused()).toBe(true);

  // One new entry, renamed at once: the history is now /one and /second.
  await view.run(`history.pushState(0, '', '/two'); history.replaceState(0, '', '/second'); document.title = 'Two'`);
  await expect.poll(() => view.state()).toMatchObject({ url: `${site}/second`, title: 'Two', canGoBack: true });
  // The same server under another host, so this is a change of site; the line after it adds an
  // entry within the same document.
  await view.load(`http://127.0.0.1:${port}/three`);
  await view.load(`http://127.0.0.1:${port}/three#part`);
  // Back from /three#part through /three and /second to /one. The fourth step has nothing behind
  // it and stays at /one.
  for (const title of ['/three', '/second', '/one', '/one']) {
    await view.history(-1);
    expect(view.state().title).toBe(title);
  }
  expect(view.state()).toMatchObject({ canGoBack: false, canGoForward: true });
  // The server set the cookie with its first answer, so the view kept it and sent it when this
  // page was loaded again.
  expect(await view.run('document.body.dataset.cookie', 'reader')).toBe('known=yes');

  await clickInto(view);
  await xdotool('key', 'alt+Right');
  await expect.poll(() => view.state().title).toBe('/second');
  // A page that writes itself anew, or hides the key from all other listeners, still can't have the window reloaded.
  await view.run(`document.write('<input style="width:200px;height:100px">'); document.close()`);
  await view.run(`addEventListener('keydown', (event) => event.stopImmediatePropagation(), true)`);
  await clickInto(view);
  // Emptied so that the request seen next is the one that F5 caused.
  requests = [];
  await xdotool('key', 'F5');
  await expect.poll(() => requests).toContain('/second');

  view.setBounds(PLACE, false);
  expect(await view.capture()).toBeNull();
  expect(opened.window.page.documentId).toBe(windowDocument);
  // The view is no frame of the window's page, which sees none.
  expect(await opened.run('return [frames.length, location.pathname]')).toEqual([0, '/index.html']);
});

test('the browser’s shortcuts do nothing in a view; those it has no use for go to the menu, made-up ones don’t', async () => {
  const left: string[] = [];
  const remove = application.desktop.onKeyLeft((_, { key }) => left.push(key));
  const { view } = createView();
  await view.load(site);
  // An event made by a script, which must not reach the menu.
  await view.run(
    `document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'w', ctrlKey: true, bubbles: true }))`,
  );
  await clickInto(view);
  await xdotool('key', 'ctrl+shift+p');
  // The one entry is the real key; the 'w' from the script would stand before it.
  await expect.poll(() => left).toEqual(['P']);
  // Keeps keys pressed without Ctrl or Alt, among them the "q" that `pressInBrowser` waits for.
  // Reading with `splice` empties the list, so a "q" counts once.
  await view.run(
    `seen = []; addEventListener('keydown', (event) => event.ctrlKey || event.altKey || seen.push(event.key))`,
  );
  // These reload the view as they should, and `seen` would be lost with the document.
  const staying = BROWSER_SHORTCUTS.filter((keys) => !/F5|ctrl\+r|Re(fresh|load)/.test(keys));
  // An empty answer means that the browser showed no window of its own after any of them.
  expect(await pressInBrowser(staying, () => view.run(`seen.splice(0).includes('q')`))).toEqual([]);
  expect(opened.window.page.documentId).toBe(windowDocument);
  remove();
});

test('every document needs the guard’s leave, and the page reaches nothing of the window', async () => {
  const popups: string[] = [];
  const { view, refused, events } = createView({ popup: (url) => popups.push(url) });
  const other = `http://127.0.0.2:${port}`;
  await view.load(site);
  // The first address is allowed and the one it redirects to isn't, so the guard has to be asked
  // again along the way.
  await expect(view.load(`${site}/redirect?to=${other}/redirected`)).rejects.toThrow('could not be loaded');
  await expect(view.load('data:text/html,x')).rejects.toThrow();
  expect(events).toEqual(['loading', 'loaded', 'loading', 'loaded']);
  await view.run(`location = '${other}/link'`);
  // Waits for the link before adding the frame, which fixes the order of the list checked below.
  await expect.poll(() => refused).toHaveLength(2);
  await view.run(`document.body.append(Object.assign(document.createElement('iframe'), { src: '${other}/inner' }))`);
  await expect.poll(() => refused).toEqual(['redirected', 'link', 'inner'].map((path) => `${other}/${path}`));

  // Tries several ways out of the view. An attempt answers 'refused' when it throws and 'nothing'
  // when it gives null or undefined, so 'nothing' alone doesn't prove that it had no effect; the
  // checks below do that.
  const reached = await view.run(`(async () => {
    const attempt = async (act) => { try { return await act() ?? 'nothing'; } catch { return 'refused'; } };
    return [
      await attempt(() => { top.location = '${site}/top'; }),
      await attempt(() => top.host.arguments),
      await attempt(() => open('${site}/popup')),
      await attempt(() => confirm('?')),
      await attempt(async () => (await fetch('https://test.invalid/page.js', { mode: 'no-cors' })).type),
      await attempt(() => globalThis.shellViewNote ?? globalThis.shellBridgeSide),
      await attempt(() => { top.close(); history.go(-5); location = 'about:blank'; }),
    ];
  })()`);
  expect(reached).toEqual(['refused', 'refused', 'nothing', false, 'refused', 'nothing', 'nothing']);
  await expect.poll(() => popups).toEqual([`${site}/popup`]);
  // The refused host leads to this same server, so a refused document that had been fetched would
  // show up here.
  expect(requests.filter((url) => !url.startsWith('/redirect?'))).toEqual(['/']);
  expect(view.state().url).toBe(`${site}/`);
  expect(opened.window.page.documentId).toBe(windowDocument);

  // The window's own workers still start, and the page can't take the keyboard from it.
  await opened.run(`document.getElementById('file').focus()`);
  // The pause gives the focus time to move before the window is asked where it is.
  await view.run(`document.querySelector('input').focus(); new Promise((done) => setTimeout(done, 300))`);
  expect(await opened.run('return document.activeElement.id')).toBe('file');
  expect(
    await opened.run(`return new Promise((done) => new Worker('worker.js').onmessage = ({ data }) => done(data))`),
  ).toBe(1);
  // The view's worker answers 2 and the window's answers 1, so the two can't be mistaken for each
  // other.
  const inView = `new Worker(URL.createObjectURL(new Blob(['postMessage(2)'])))`;
  expect(await view.run(`new Promise((done) => ${inView}.onmessage = ({ data }) => done(data))`)).toBe(2);
  view.focus();
  await expect.poll(() => view.run('document.hasFocus()')).toBe(true);
});

test('the browser shows no dialog of its own for what a page wants from the person', async () => {
  // Any existing file would do for the choice; this one surely exists.
  const path = fileURLToPath(import.meta.url);
  const { view } = createView({ chooseFile: async () => path });
  await view.load(`${site}/`);
  // A script may open a file choice only shortly after a real action of the person.
  await clickInto(view);
  expect(await view.run('typeof EyeDropper')).toBe('undefined');
  // The text field becomes a file field, and `chooseFile` answers in place of a dialog.
  await view.run(`Object.assign(document.querySelector('input'), { type: 'file' }).click()`);
  const name = `document.querySelector('input').files[0]?.name ?? null`;
  await expect.poll(() => view.run(name)).toBe(basename(path));
});

// The second case moves the focus back and forth, so that each turn is a real change of focus and
// not a repeat.
test.each([
  ['a field', `document.querySelector('input').focus()`],
  [
    'a field and a frame in turn',
    `document.querySelector('input').focus(); document.querySelector('iframe').contentWindow.focus()`,
  ],
])('a page that was clicked can’t take the keyboard back by giving it to %s', async (_name, take) => {
  const { view } = createView();
  await view.load(`${site}/`);
  // A field in the window's upper left corner, outside the view that begins at 100, 120.
  await opened.run(`
    const field = Object.assign(document.createElement('input'), { id: 'beside' });
    field.style = 'position: fixed; top: 0; left: 0';
    document.body.append(field);`);
  await clickInto(view);
  // Tries again every 20 ms, as often as keys are typed below, so attempts fall between the
  // letters; a single success would cost some of them.
  await view.run(`document.body.append(document.createElement('iframe'));
    void setInterval(() => { ${take} }, 20)`);
  const [left, top] = (await opened.run('return [screenX, screenY + outerHeight - innerHeight]')) as [number, number];
  await xdotool('mousemove', left + 10, top + 10, 'click', 1, 'type', '--delay', 20, 'the quick brown fox');
  const typed = () => opened.run(`return document.getElementById('beside').value`);
  await expect.poll(typed).toBe('the quick brown fox');
  // The window is shared, so the field must not stay for later tests.
  await opened.run(`document.getElementById('beside').remove()`);
});

test('a page may lead the person from one of its frames to the next', async () => {
  const { view } = createView();
  await view.load(`${site}/`);
  // The opposite of the test before: the person is in the view, and after four characters its page
  // moves the focus to a field in its frame. The eight digits therefore split into '1234' and
  // '5678'.
  await view.run(`document.body.append(document.createElement('iframe'));
    next = frames[0].document.body.appendChild(document.createElement('input'));
    const first = document.querySelector('input');
    first.addEventListener('input', () => first.value.length === 4 && next.focus())`);
  await clickInto(view);
  await xdotool('type', '--delay', 20, '12345678');
  await expect.poll(() => view.run(`document.querySelector('input').value + ' ' + next.value`)).toBe('1234 5678');
});

test('keys count as activity only in a frame that the person went to', async () => {
  // Fails the test if a file choice is asked for while keys are pressed.
  const { view } = createView({ chooseFile: () => expect.unreachable('the guard asks for no file') });
  await view.load(`${site}/`);
  await clickInto(view);
  // Both listeners read the outer page's `navigator`, so keys pressed in the inner frame are
  // judged by the outer page's activation.
  await view.run(`
    active = [];
    inner = document.body.appendChild(document.createElement('iframe')).contentWindow;
    for (const one of [window, inner]) one.addEventListener('keydown', () => active.push(navigator.userActivation.isActive))`);
  const press = async (key: string): Promise<unknown> => {
    await xdotool('key', key);
    // `pop` leaves the list empty again, so the length is 1 exactly when the key just pressed has
    // arrived.
    await expect.poll(() => view.run('active.length')).toBe(1);
    return view.run('active.pop()');
  };
  expect(await press('a')).toBe(true);
  await view.run(`inner.focus()`);
  // A script led the focus here, not the person, so no key counts, whether it types a letter or a
  // space.
  for (const key of ['b', 'space', 'c']) expect(await press(key)).toBe(false);
  await view.run(`document.querySelector('input').focus()`);
  // Going back by script doesn't restore it either; the real click that follows does.
  expect(await press('d')).toBe(false);
  await clickInto(view);
  expect(await press('e')).toBe(true);
});

test.for([
  ['forbids frames', 'localhost', '/guarded'],
  ['speaks plain http in the local network', PRIVATE_ADDRESS, '/'],
])('a server that %s is shown, and reached by its page', async ([, host, path], { skip }) => {
  skip(host === undefined, 'this machine is in no network');
  const { view } = createView();
  await view.load(`http://${host}:${port}${path}`);
  // The server answers unknown paths with 200, so this shows that the page reaches its own server.
  expect(await view.run(`fetch('/data').then(({ status }) => status)`)).toBe(200);
  await expect.poll(() => colourOf(view)).toEqual([400, 300, 255, 0, 0, 255]);
});

test('a reload brings back a page that failed, was killed or hangs', async () => {
  const { view, events } = createView();
  const reasons: string[] = [];
  view.onGone((reason) => reasons.push(reason));
  // Reloads and demands exactly one successful load and a red picture. The list is emptied first,
  // so earlier events don't count.
  const reload = async (): Promise<void> => {
    events.length = 0;
    view.reload();
    await expect.poll(() => events).toEqual(['loading', 'loaded']);
    await expect.poll(() => colourOf(view)).toEqual([400, 300, 255, 0, 0, 255]);
  };
  await expect(view.load(`${site}/broken#part`)).rejects.toThrow('could not be loaded');
  // A failed view keeps the address it was meant for, so that a reload can try it again, and has
  // no picture.
  expect([events, view.state().url, await view.capture()]).toEqual([
    ['loading', 'failed'],
    `${site}/broken#part`,
    null,
  ]);
  requests.push('mended');
  await reload();
  // Once more, now from a page that is well.
  await reload();

  // This also takes 'mended' away, so the server drops connections again and a page that worked
  // fails on reload.
  requests = [];
  events.length = 0;
  view.reload();
  await expect.poll(() => events).toEqual(['loading', 'failed']);
  requests.push('mended');
  await reload();

  process.kill((await view.processId()) as number, 'SIGKILL');
  await expect.poll(() => reasons).toEqual(['killed']);
  await reload();

  // Delayed so that `run` can answer before the endless loop blocks the page.
  await view.run('setTimeout(() => { for (;;); }, 10)');
  await new Promise((resolve) => setTimeout(resolve, 200));
  // The window's page still answers, so the loop holds up the view alone.
  expect(await opened.run('return 1')).toBe(1);
  await reload();

  // Caught at once, since the promise rejects while the test waits for something else and would
  // otherwise count as unhandled.
  const slow = view.load(`${site}/slow`).catch((error: Error) => error.message);
  await expect.poll(() => requests).toContain('/slow');
  await view.load(`${site}/quick`);
  expect(await slow).toBe('Another load took its place');
  // Neither the hanging page nor the load that was replaced was reported as gone.
  expect(reasons).toEqual(['killed']);
  expect(opened.window.page.documentId).toBe(windowDocument);
});

test('views with a session have a process, storage and bridge each, and get only what it serves', async () => {
  const session = application.desktop.sessions.get('views');
  const asked: string[] = [];
  // Notes every address and allows it, as `push` answers at least 1.
  session.filter((url) => asked.push(url) > 0);
  // Answers scripts by their ending and a page for the rest. The policy allows connections to
  // anywhere, so the refusals below don't come from it.
  session.serve('own', async ({ url }) => ({
    status: 200,
    headers: {
      'content-type': url.endsWith('.js') ? 'text/javascript' : 'text/html',
      'content-security-policy': "default-src 'none'; script-src own://a.plugin; connect-src *",
    },
    body: Buffer.from(url.endsWith('.js') ? 'globalThis.ran = given.first' : '<body><script src="/page.js"></script>'),
  }));
  // Passes the first bridge argument to the page, whose script copies it to `ran`, and sends back
  // whatever comes through a port.
  const bridge = application.script(
    'view-bridge.js',
    `shellBridgeSide.expose('given', { first: shellBridgeSide.arguments[0] });
     shellBridgeSide.onPorts('echo', (_, [port]) => { port.onmessage = ({ data }) => port.postMessage(data); });`,
  );
  const options = { session, credentialless: true, sandbox: [], preferences: { bridge, bridgeArguments: ['first'] } };
  const [one, other] = [createView(options).view, createView(options).view];
  await Promise.all([one, other].map((view) => view.load('own://a.plugin/index.html')));
  // Both views ask for the same two addresses, so sets are compared.
  expect(new Set(asked)).toEqual(new Set(['own://a.plugin/index.html', 'own://a.plugin/page.js']));
  expect(one.state().url).toBe('own://a.plugin/index.html');
  // In the order window, `one`, `other`; the later checks rely on these positions. Missing ids are
  // dropped below, so 3 means three separate processes that exist.
  const ids = (await Promise.all([opened.window.page, one, other].map((page) => page.processId()))) as number[];
  expect(new Set(ids.filter(Boolean)).size).toBe(3);

  await one.run(`localStorage.secret = 'a'`);
  // Builds source text that is evaluated in the view, where it becomes 'reached' or 'refused'.
  const reach = (url: string): string =>
    `await fetch('${url}', { mode: 'no-cors' }).then(() => 'reached', () => 'refused')`;
  // The second RTCPeerConnection is looked up in a new frame, whose fresh globals could bring back
  // what the page itself lacks. The last entry shows that the view still draws frames.
  const found = await other.run(`(async () => [
    ran, localStorage.length, typeof RTCPeerConnection,
    typeof document.body.appendChild(document.createElement('iframe')).contentWindow.RTCPeerConnection,
    ${reach(site)}, ${reach(one.servedUrl('own://a.plugin/page.js'))}, ${reach(other.servedUrl('own://slots/a.js'))},
    await new Promise(requestAnimationFrame) > 0,
  ])()`);
  // `other` reaches what is served to itself, but neither the server nor what is served to `one`,
  // and it sees none of the storage that `one` wrote.
  expect(found).toEqual(['first', 0, 'undefined', 'undefined', 'refused', 'refused', 'reached', true]);
  // The refused request never got as far as the server.
  expect(requests).toEqual([]);

  const [own, handed] = createChannel();
  one.sendPorts('echo', null, [handed]);
  const echo = listenTo(own);
  // A megabyte of bytes and a letter outside ASCII, to show that neither size nor encoding changes
  // a value on its way there and back.
  const large = { bytes: new Uint8Array(1e6).fill(7), text: 'я' };
  expect(JSON.stringify(await echo.ask(large))).toBe(JSON.stringify(large));

  // Blocks the view's process for good. The promise can't be answered any more, so its failure is
  // caught here.
  one.run('for (;;);').catch(() => null);
  expect(await other.run('1')).toBe(1);
  // Closing needs no help from the blocked page: its port closes and its process ends.
  one.close();
  await echo.closed;
  await expect.poll(() => isRunning(ids[1]!)).toBe(false);

  // Begins to listen before the reload, so the new document's message isn't missed.
  const reloaded = opened.reloaded();
  opened.window.page.reload();
  await reloaded;
  // A view ends with the document of the window that it belongs to.
  expect(other.destroyed).toBe(true);
  await expect.poll(() => isRunning(ids[2]!)).toBe(false);
  expect(
    await opened.run(`return new Promise((done) => new Worker('worker.js').onmessage = ({ data }) => done(data))`),
  ).toBe(1);
  // The session outlives its views and serves a new one in the reloaded window.
  await createView(options).view.load('own://a.plugin/index.html');
});
