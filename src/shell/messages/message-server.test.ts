import { afterEach, beforeEach, expect, test } from 'vitest';
import { WebSocket } from 'ws';
import { type MessageServer, startMessageServer } from './message-server.ts';

const ORIGIN = 'https://app.invalid';
let server: MessageServer;
let connected: number;

beforeEach(async () => {
  server = await startMessageServer((origin) => origin === ORIGIN);
  connected = 0;
});
afterEach(() => server.close());

/** Connects, says something and answers whether the server kept the connection. */
function isKept(first: string | Buffer, origin = ORIGIN): Promise<boolean> {
  const socket = new WebSocket(`ws://127.0.0.1:${server.port}`, { origin });
  return new Promise((resolve) => {
    const settle = (isKept: boolean): void => {
      socket.terminate();
      resolve(isKept);
    };
    socket.once('open', () => socket.send(first));
    socket.once('message', () => settle(true));
    socket.once('close', () => settle(false));
    socket.on('error', () => settle(false));
  });
}

function expectPage(origin = ORIGIN) {
  return server.expect(origin, (socket) => {
    connected++;
    socket.send('welcome');
  });
}

test('keeps the connection that begins with the token, and no second one', async () => {
  const { token } = expectPage();
  expect(await isKept(token)).toBe(true);
  expect(await isKept(token)).toBe(false);
  expect(connected).toBe(1);
});

test.each([
  ['a wrong token', () => ['0'.repeat(64), ORIGIN]],
  ['bytes for a token', (token: string) => [Buffer.from(token), ORIGIN]],
  ['another origin', (token: string) => [token, 'https://elsewhere.invalid']],
  ['no origin', (token: string) => [token, '']],
] as const)('refuses %s', async (_, attempt) => {
  const { token } = expectPage();
  const [first, origin] = attempt(token) as [string | Buffer, string];
  expect(await isKept(first, origin)).toBe(false);
  expect(connected).toBe(0);
});

test('forgets the token of a document that is gone', async () => {
  const admission = expectPage();
  admission.withdraw();
  expect(await isKept(admission.token)).toBe(false);
});
