/*
 * Checks the messages between a real page and the host from end to end. One desktop and one page
 * serve all the tests: the host side registers handlers directly, while the page side is source
 * text that runs in the page and returns its findings. Handlers stay registered from test to test,
 * and a channel takes only one, so each test uses channel names of its own.
 */
import { BulkText } from '#contracts/shared/shell/index.ts';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestDesktop, type TestDesktop, type TestWindow } from './testing/test-desktop.ts';

let application: TestDesktop;
let page: TestWindow;

beforeAll(async () => {
  application = await startTestDesktop();
  page = await application.open();
});
afterAll(() => application.end());

test('a request keeps absent values, nulls and bytes both ways', async () => {
  const received: unknown[][] = [];
  application.desktop.ipc.handle('values:echo', (_, ...values) => {
    received.push(values);
    return values;
  });
  // The looks happen inside the page, so they judge what arrived there and not what a further trip
  // back made of it. JSON would lose the absent member and turn the last value into null.
  const same = await page.run(`
    const answer = await host.invoke('values:echo', 'a', { absent: undefined, none: null }, new Uint8Array([1, 255]), undefined);
    return [answer.length, 'absent' in answer[1], answer[1].none === null, answer[2] instanceof Uint8Array, answer[2][1], answer[3] === undefined];
  `);
  // The strict comparison matters: a looser one would take a missing member for one that is
  // undefined.
  expect(received).toStrictEqual([['a', { absent: undefined, none: null }, new Uint8Array([1, 255]), undefined]]);
  expect(same).toEqual([4, true, true, true, 255, true]);
});

test('an ordinary error keeps its message and code, a plain rejection its members', async () => {
  application.desktop.ipc.handle('errors:fail', () => {
    // The code is an own member added to the error, which a plain structured clone of an error
    // would drop.
    throw Object.assign(new TypeError('no such file: «a»'), { code: 'ENOENT' });
  });
  // Nobody handles the second channel, so that call has to reject as well instead of waiting
  // forever. The third rejects with a plain record, which must not be turned into an error.
  const caught = await page.run(`
    const error = await host.invoke('errors:fail').catch((error) => error);
    const unknown = await host.invoke('errors:nobody').catch((error) => error);
    const record = await host.reject().catch((record) => record);
    return [error instanceof Error, error.message, error.code, unknown instanceof Error, record];
  `);
  expect(caught).toEqual([true, 'no such file: «a»', 'ENOENT', true, { kind: 'refused', details: { a: [1, null] } }]);
});

test('messages of all channels and sorts arrive in the order sent', async () => {
  const order: unknown[] = [];
  // `void` keeps the new length that `push` returns out of the answer.
  application.desktop.ipc.handle('order:ask', (_, number) => void order.push(number));
  application.desktop.ipc.on('order:tell', (_, number) => order.push(number));
  // Multiples of 3 are sent without an answer, the others are requests. Of the requests, those
  // divisible by 7 carry 100,000 characters: 7 is long while 8 is short and 9 is only told, so any
  // overtaking would show in the order. The last number, 199, is a request, so once all answers
  // are in, everything sent before it must have arrived too.
  await page.run(`
    const asked = [];
    for (let number = 0; number < 200; number++) {
      if (number % 3) asked.push(host.invoke('order:ask', number, 'x'.repeat(number % 7 ? 0 : 100_000)));
      else host.send('order:tell', number);
    }
    await Promise.all(asked);
  `);
  expect(order).toEqual(Array.from({ length: 200 }, (_, number) => number));
});

test('functions cross nested, in answers and as callbacks that can be taken back', async () => {
  application.desktop.ipc.handle('test:scoped', (_, name, value) => `${name as string} ${value as string}`);
  // The callback takes itself back while it runs, and twice, so removal has to bear both. What it
  // heard is kept on the global object because a later run reads it.
  await page.run(`
    globalThis.heard = [];
    const remove = host.on('event:some', (value) => { heard.push(value, String(window.event)); remove(); remove(); });
  `);
  page.window.page.send('event:some', 1);
  // The first event has removed the callback, so this one must leave no trace in what was heard.
  page.window.page.send('event:some', 2);
  expect(
    await page.run(`const scope = host.group.scoped('plugin'); return [scope.name, await scope.ask('asks'), heard];`),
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
    // Kept as it came, so that its type and its pieces can be looked at after the round trip.
    received = text;
    return { name, text };
  });
  application.desktop.ipc.handle('bulk:small', () => 'small');
  // The doubled backslash leaves the escape for the page to read, so the text begins with a byte
  // order mark, which decoding easily swallows. The four repeated characters take 1, 2, 3 and 4
  // bytes in UTF-8, which puts many possible cuts inside a character.
  const result = await page.run(`
    const text = '\\ufeff' + 'aé€𝒳'.repeat(400_000);
    const order = [];
    const long = host.invokeBulk('bulk:echo', 'short', text).then((answer) => { order.push('long'); return answer; });
    await host.invoke('bulk:small').then((answer) => order.push(answer));
    const { name, text: back } = await long;
    return [order, name, back === text];
  `);
  // The small request starts after the long one and is answered before it, so a long text doesn't
  // block the channel.
  expect(result).toEqual([['small', 'long'], 'short', true]);
  expect(received).toBeInstanceOf(BulkText);
  // The mark takes 3 bytes and each repetition 1 + 2 + 3 + 4 = 10, which makes 4,000,003.
  expect((received as BulkText).byteLength).toBe(3 + 400_000 * 10);
  // Every piece can be read alone.
  const decoder = new TextDecoder('utf-8', { fatal: true });
  // A fatal decoder throws on a character cut in two, so this loop is the check itself.
  for (const piece of (received as BulkText).pieces) decoder.decode(piece);
});

test('a long text that the page gives in pieces arrives as if it were one, also beside another', async () => {
  const received: string[] = [];
  application.desktop.ipc.handle('bulk:pieces', (_, given) => {
    const { text } = given as unknown as { text: BulkText };
    received.push(Buffer.concat(text.pieces).toString());
  });
  // The pieces grow from one repetition to 1 + 299 × 40 = 11,961, so tiny and large ones are
  // mixed. Three texts travel at once, one of them without any piece, and none may take up parts
  // of another.
  await page.run(`
    const textPieces = Array.from({ length: 300 }, (_, piece) => (piece + 'é𝒳|').repeat(1 + piece * 40));
    await Promise.all([
      host.invokeBulk('bulk:pieces', { text: { textPieces } }),
      host.invokeBulk('bulk:pieces', { text: { textPieces: textPieces.toReversed() } }),
      host.invokeBulk('bulk:pieces', { text: { textPieces: [] } }),
    ]);
  `);
  // Built again on this side by the same rule, so the expectation doesn't depend on anything the
  // page sent.
  const pieces = Array.from({ length: 300 }, (_, piece) => `${piece}é𝒳|`.repeat(1 + piece * 40));
  const expected = ['', pieces.join(''), pieces.toReversed().join('')];
  // The three may finish in any order, so they are sorted before comparing: the empty one by its
  // length, the two equally long ones by their text, where the one beginning with «0» precedes the
  // one beginning with «299».
  expect(received.toSorted((one, other) => one.length - other.length || (one < other ? -1 : 1))).toEqual(expected);
});

test('the bridge reads its arguments', async () => {
  // The empty second argument must survive and not be dropped as if it were missing.
  expect(await page.run('return host.arguments')).toEqual(['first', '']);
});

test('the page has no way to the host but what the bridge exposed, also after a reload', async () => {
  // Looks for names that would betray the connection's inner side, then tries a socket of the
  // page's own. Only a socket that is created and then fails gives true; a constructor that throws
  // would give the error's name instead.
  const looks = `
    const own = ['shellBridgeSide', 'shellAccept', 'shellFiles', 'setup'].filter((name) => name in globalThis);
    const refused = await new Promise((resolve) => {
      const socket = new WebSocket('ws://127.0.0.1:9');
      socket.onerror = () => resolve(true);
    }).catch((error) => error.name);
    return [own, refused];
  `;
  expect(await page.run(looks)).toEqual([[], true]);
  const before = page.window.page.documentId;
  // Asked for before the reload begins, so its end can't be missed.
  const reloaded = page.reloaded();
  page.window.page.guard({ navigate: () => true, popup: () => {} });
  // Not awaited, since the document that would answer is the one being replaced.
  void page.run('location.reload()');
  await reloaded;
  // Proves that the second look meets a new document and not the old one again.
  expect(page.window.page.documentId).not.toBe(before);
  expect(await page.run(looks)).toEqual([[], true]);
});

test('page code that changes every shared prototype sees neither the connection nor the road to it', async () => {
  application.desktop.ipc.handle('spied:ask', (_, value) => value);
  // Wraps the methods and accessors of shared prototypes and records each object that passes
  // through them. The changes are gathered first and applied together, so the spy doesn't record
  // its own preparations. The `busy` flag is needed because `note` itself uses the wrapped `Set`
  // and array methods and would otherwise call itself without end. After the traffic, the saved
  // descriptors go back before the findings are filtered.
  const found = await page.run(`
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
  // The first value shows that the spy did see objects, without which the empty list would prove
  // nothing.
  expect(found).toEqual([true, [], 'x', true]);
});
