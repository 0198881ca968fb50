/*
 * Runs hidden pages, and a window beside them, in a real browser and checks ports, isolation,
 * measurement, bridges and endings. A small runner script in the page echoes what a port brings or
 * runs the code it is sent, so a test steers the page through the same ports that it examines.
 * Browser and window are shared between tests; the scheme is served anew before each test and the
 * session released after it. Tests of endings also look for what stays behind: processes, browser
 * contexts and open ports.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { HiddenPage, IsolatedPreferences, Port } from '#contracts/shared/shell/index.ts';
import { isRunning } from '../browser/metrics.ts';
import { createChannel } from '../ports/host-port.ts';
import { listenTo } from '../testing/ports.ts';
import { sharedDesktop } from '../testing/shared-desktop.ts';
import type { TestDesktop, TestWindow } from '../testing/test-desktop.ts';

let application: TestDesktop;
let opened: TestWindow;

/** Answers on each port that it is given with what the message's `code` returns. */
const RUNNER = `
  const serve = (port) => {
    port.onmessage = async ({ data, ports }) => {
      ports.forEach(serve);
      port.postMessage(data?.code ? await new Function('port', 'ports', data.code)(port, ports) : data);
    };
  };
  addEventListener('message', ({ source, ports }) => source === window && ports.forEach(serve));
`;

beforeEach(async () => {
  ({ application, opened } = await sharedDesktop());
  application.desktop.sessions.get('shared').serve('own', async ({ url }) => ({
    status: url.endsWith('/') ? 200 : 404,
    headers: { 'content-type': 'text/html' },
    body: Buffer.from('<!doctype html><title>Hidden</title>'),
  }));
});
afterEach(() => application.desktop.sessions.get('shared').release());

function createPage(
  preferences: IsolatedPreferences = { script: application.script('runner.js', RUNNER) },
): HiddenPage {
  return application.desktop.createPage({ session: application.desktop.sessions.get('shared'), preferences });
}

/**
 * Works before or after the load. The value `port` has no meaning to the runner, which looks only
 * at the ports that come with it.
 */
function givePort(page: Pick<HiddenPage, 'postMessage'>) {
  const [own, other] = createChannel();
  page.postMessage('port', [other]);
  return listenTo(own);
}

async function close(page: HiddenPage): Promise<void> {
  // Listens before it closes, so the event can't be missed.
  const destroyed = new Promise<void>((resolve) => page.on('destroyed', resolve));
  page.close();
  await destroyed;
}

/**
 * An empty list after closing shows that the pages took their contexts with them.
 */
async function contexts(): Promise<string[]> {
  return (await application.desktop.protocol.browser.ask('Target.getBrowserContexts'))['browserContextIds'];
}

test.each(['hidden page', 'window'])(
  'ports of a %s keep values and order, carry ports, and tell of closing',
  async (kind) => {
    const hidden = kind === 'window' ? null : createPage();
    const page = hidden ?? opened.window.page;
    // A hidden page has the runner from its preferences. The window's page is already loaded and
    // gets it as a script.
    await (hidden ? hidden.load('own://a/') : opened.run(RUNNER));
    const first = givePort(page);

    // Values that a plain text format would lose: an absent property, bytes apart from a buffer,
    // and half of a surrogate pair, which UTF-8 can't hold.
    const values = [
      { absent: undefined, bytes: Uint8Array.of(1, 255), buffer: Uint8Array.of(7).buffer },
      '\ud800я',
      null,
    ];
    // Every fiftieth text, from 0 on, is filled up to 300,000 characters, which makes 20 long ones
    // among 980 short. A short text that overtook a long one would break the order.
    const mixed = Array.from({ length: 1_000 }, (_, number) => `${number}`.padEnd(number % 50 ? 0 : 300_000, 'я'));
    for (const value of [...values, ...mixed]) first.port.post(value);
    await expect.poll(() => first.values.length).toBe(values.length + mixed.length);
    expect(first.values).toEqual([...values, ...mixed]);

    const [own, along] = createChannel();
    const second = listenTo(own);
    // The message has no `code`, so the runner echoes it and starts to serve the port that came
    // along.
    first.port.post('along', [along]);
    expect(await second.ask('over the second')).toBe('over the second');

    // Drops the earlier echoes, so that the list shows only when the large answer arrives.
    first.values.length = 0;
    first.port.post({ code: `return 'x'.repeat(30e6)` });
    // The second port answers while 30 million characters are still under way on the first, so a
    // large message doesn't hold up the other ports.
    expect(await second.ask('passes')).toBe('passes');
    expect(first.values).toEqual([]);
    await expect.poll(() => first.values.length).toBe(1);

    // The page posts `hello` before the host listens to the new port and closes the port that
    // carried it. The message must wait, and the new port must outlive its carrier.
    second.port.post({
      code: `const made = new MessageChannel(); port.postMessage('own', [made.port2]); made.port1.postMessage('hello'); port.close()`,
    });
    await second.closed;
    expect(await listenTo(second.ports[0] as Port).next()).toBe('hello');

    // A map, an array that holds itself and a length of four billion can't be sent. Each costs the
    // port that tried it, while `first` goes on working.
    for (const code of ['return new Map()', 'const a = []; a.push(a); return a', 'return new Array(4e9)']) {
      const doomed = givePort(page);
      doomed.port.post({ code });
      await doomed.closed;
    }
    expect(await first.ask('lives')).toBe('lives');

    if (hidden) await close(hidden);
    else {
      const reloaded = opened.reloaded();
      opened.window.page.reload();
      await reloaded;
    }
    await first.closed;
  },
);

test('two pages of one session and origin share neither process nor storage, and are measured', async () => {
  const pages = [createPage(), createPage()];
  await Promise.all(pages.map((page) => page.load('own://a/')));
  const ids = await Promise.all([opened.window.page, ...pages].map((page) => page.processId()));
  // The window's page counts as the third process, at `ids[0]`; the hidden pages follow at 1 and
  // 2.
  expect(new Set(ids).size).toBe(3);
  expect(opened.window.page.knownProcessId).toBe(ids[0]);
  await pages[0]!.run(`localStorage.secret = 'a'`);
  expect(await pages[1]!.run('localStorage.length')).toBe(0);

  const measure = () => application.desktop.metrics().find(({ pid }) => pid === ids[1])!;
  const before = measure();
  await pages[0]!.run('globalThis.kept = new Uint8Array(100e6).fill(1); for (let n = 0; n < 5e8; n++);');
  // 100 million bytes are about 97,656 KiB. They are filled with ones so that the memory is really
  // in use, and the bound leaves room for what is freed meanwhile.
  expect(measure().workingSetKiB - before.workingSetKiB).toBeGreaterThan(80_000);
  expect(measure().cpuSeconds).toBeGreaterThan(before.cpuSeconds);
  expect(measure().createdAt).toBe(before.createdAt);
  await Promise.all(pages.map(close));
});

test('a bridge gets its arguments and ports, unseen by the page, which stays where it is', async () => {
  const bridge = `
    shellBridgeSide.expose('given', { twice: (number) => 2 * number });
    shellBridgeSide.onPorts('work', (value, [port]) => { port.postMessage([value, ...shellBridgeSide.arguments]); port.close(); });
  `;
  const page = createPage({ bridge: application.script('isolated.js', bridge), bridgeArguments: ['first'] });
  const [[own, other], [unheard, nobodys]] = [createChannel(), createChannel()];
  // Sent before the load, so it has to wait until the bridge listens. The port sent to `nobody`
  // finds no listener and must close instead of staying open.
  page.sendPorts('work', 'early', [other]);
  page.sendPorts('nobody', null, [nobodys]);
  await page.load('own://a/');
  const work = listenTo(own);
  await Promise.all([work.closed, listenTo(unheard).closed]);
  expect(work.values).toEqual([['early', 'first']]);
  // The dialog must not block the script, and both navigations must fail. `stays` would be gone in
  // a new document, so finding it below proves that the old one is still there.
  await page.run(`globalThis.stays = true; alert('x'); location = '/other/'; location = 'about:blank'`);
  const look = '[stays, given.twice(2), Object.isFrozen(given), typeof shellBridgeSide, typeof RTCPeerConnection]';
  expect(await page.run(look)).toEqual([true, 4, true, 'undefined', 'undefined']);
  // A named world has globals of its own and doesn't see those of the page.
  expect(await page.run('typeof stays', 'another')).toBe('undefined');
  await close(page);
});

// The last column is the reason that `onGone` must tell. It is null where the page is still there,
// even if spinning or stopped, and the host's `close` is what ends it.
test.each<[string, (page: HiddenPage, pid: number) => unknown, string | null]>([
  ['is at rest', () => {}, null],
  ['spins', (page) => void page.run('for (;;);').catch(() => null), null],
  ['was stopped', (_, pid) => process.kill(pid, 'SIGSTOP'), null],
  ['was killed', (_, pid) => process.kill(pid, 'SIGKILL'), 'killed'],
  ['was made to crash', (page) => page.crash(), 'killed'],
  [
    'ran out of memory',
    (page) => void page.run('for (const all = []; ; ) all.push(new Array(1e7))').catch(() => null),
    'oom',
  ],
])('a page that %s leaves no process, context or port', async (_, cause, reason) => {
  const page = createPage();
  const reasons: string[] = [];
  page.onGone((told) => reasons.push(told));
  await page.load('own://a/');
  await page.ping();
  const pid = (await page.processId()) as number;
  const { closed } = givePort(page);
  cause(page, pid);
  // A crash has to be noticed before the page is closed, since a closed page tells no reason any
  // more.
  if (reason) await closed;
  await close(page);
  await closed;
  expect(reasons).toEqual(reason ? [reason] : []);
  expect(isRunning(pid)).toBe(false);
  expect(await contexts()).toEqual([]);
  await expect(page.ping()).rejects.toThrow();
});

test('a page that is closed at any moment of its load leaves nothing, and holds up no later one', async () => {
  // The delays, in milliseconds, spread the closing over the steps of a load, from before the
  // target exists to after the document is there.
  for (const delay of [0, 5, 20, 50, 100, 150, 200, 300]) {
    const page = createPage();
    const loading = page.load('own://a/').catch(() => null);
    await new Promise((resolve) => setTimeout(resolve, delay));
    await Promise.all([close(page), loading]);
  }
  // One page fails while the other waits, which shows that neither the closed loads nor a failed
  // one block the next.
  const [missing, page] = [createPage(), createPage()];
  await expect(missing.load('own://a/missing')).rejects.toThrow('could not be loaded');
  await page.load('own://a/');
  expect(await page.processId()).toBeGreaterThan(0);
  await Promise.all([close(page), close(missing)]);
  expect(await contexts()).toEqual([]);
});
