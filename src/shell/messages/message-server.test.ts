/*
 * Tries the message server from outside, over real sockets: pages that come with a token, and
 * strangers that send wrong, endless or no requests. Each test gets a fresh server and a fresh
 * count of the connections admitted.
 */
import { once } from 'node:events';
import { connect, type Socket } from 'node:net';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { WebSocket } from 'ws';
import { type MessageServer, MOST_STRANGERS, startMessageServer } from './message-server.ts';

const ORIGIN = 'https://app.invalid';
let server: MessageServer;
let connected: number;

beforeEach(async () => {
  server = await startMessageServer();
  connected = 0;
});
afterEach(() => server.close());

/** Answers whether the server let the connection begin, after which it would read frames. */
function isOpened(token: string | undefined, origin = ORIGIN): Promise<boolean> {
  const socket = new WebSocket(`ws://127.0.0.1:${server.port}`, token, { origin });
  return new Promise((resolve) => {
    socket.once('open', () => resolve(true));
    // Stays attached, unlike the listener above, since a further error event without a listener
    // would be thrown.
    socket.on('error', () => resolve(false));
  });
}

function expectPage() {
  return server.expect(ORIGIN, () => connected++);
}

async function connectStranger(): Promise<Socket> {
  // The server destroys such sockets in the middle of their writing, and the resulting errors are
  // expected.
  const socket = connect(server.port, '127.0.0.1').on('error', () => {});
  // Without `resume`, unread data could hold back the end of the stream, and the socket would not
  // be seen to close.
  await once(socket.resume(), 'connect');
  return socket;
}

test('opens the connection that asks with the token, and no second one', async () => {
  const { token } = expectPage();
  expect(await isOpened(token)).toBe(true);
  expect(await isOpened(token)).toBe(false);
  expect(connected).toBe(1);
});

// The wrong token has the right length, 64 hex digits for 32 bytes, so it fails by its value
// alone.
test.each([
  ['no token', () => [undefined, ORIGIN]],
  ['a wrong token', () => ['0'.repeat(64), ORIGIN]],
  ['another origin', (token: string) => [token, 'https://elsewhere.invalid']],
  ['no origin', (token: string) => [token, '']],
] as const)('refuses %s before any frame', async (_, attempt) => {
  const [token, origin] = attempt(expectPage().token);
  expect(await isOpened(token, origin)).toBe(false);
  expect(connected).toBe(0);
});

test('forgets the token of a document that is gone', async () => {
  const admission = expectPage();
  admission.withdraw();
  expect(await isOpened(admission.token)).toBe(false);
});

// Each beginning promises more than it delivers: a header without an end, a huge body, and an
// upgrade without a token followed by a frame that announces 0x10000000 bytes, some 268 million.
test.each([
  ['head', 'GET / HTTP/1.1\r\nHost: a\r\nLong: '],
  ['body', 'POST / HTTP/1.1\r\nHost: a\r\nContent-Length: 99999999999\r\n\r\n'],
  [
    'message',
    `GET / HTTP/1.1\r\nHost: a\r\nOrigin: ${ORIGIN}\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n` +
      `Sec-WebSocket-Version: 13\r\nSec-WebSocket-Key: ${'A'.repeat(22)}==\r\n\r\n\x02\xff\0\0\0\0\x10\0\0\0mask`,
  ],
])('takes next to nothing of a stranger’s %s that never ends', async (_, beginning) => {
  const stranger = await connectStranger();
  const more = Buffer.alloc(64 * 1024, 'a');
  stranger.write(beginning, 'latin1');
  let written = 0;
  // Waiting for the write and then a turn of the event loop lets the socket learn that it was
  // closed. The 100 MB only end the loop when nobody does.
  for (; !stranger.destroyed && written < 100e6; written += more.length)
    await new Promise((resolve) => stranger.write(more, () => setImmediate(resolve)));
  // Not zero, because the system's buffers take some data before the refusal is noticed.
  expect(written).toBeLessThan(10e6);
});

// With no fields, the first request is already complete. The second kind carries an `Expect`
// header, to which Node's HTTP server can reply by itself.
test.each(['', 'Host: a\r\nExpect: more\r\n'])('answers none of a stranger’s requests in a row, %j', async (fields) => {
  const stranger = await connectStranger();
  stranger.write(`GET / HTTP/1.1\r\n${fields}\r\n`.repeat(100));
  await expect.poll(() => stranger.destroyed).toBe(true);
  // Not even an error status may come back.
  expect(stranger.bytesRead).toBe(0);
});

test('silent strangers stay few, don’t keep a page out, and are sent away', async () => {
  const strangers: Socket[] = [];
  // Makes 96 connections for 32 places, so the table is full when the page arrives and a stranger
  // has to give way.
  for (let count = 0; count < 3 * MOST_STRANGERS; count++) strangers.push(await connectStranger());
  expect(await isOpened(expectPage().token)).toBe(true);
  const staying = (): number => strangers.filter((one) => !one.destroyed).length;
  await expect.poll(staying, { timeout: 3_000 }).toBeLessThanOrEqual(MOST_STRANGERS);
  await expect.poll(staying).toBe(0);
});
