import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { chromium } from 'playwright-core';
import { type WebSocket, WebSocketServer } from 'ws';
import { findBrowser } from '#shell/browser/find-browser.ts';

const PIECE_BYTES = 32 * 1024;
const PIECES_AHEAD = 4;

/** A page and a program joined by nothing but a WebSocket: the least that any message between them costs. */
export interface BareSocket {
  /** The middle time of so many small messages there and back. */
  echo(count: number): Promise<number>;
  /** How long so many bytes take from the page to the program, which keeps them. */
  send(bytes: number): Promise<number>;
  end(): Promise<void>;
}

export async function startBareSocket(): Promise<BareSocket> {
  const server = new WebSocketServer({ host: '127.0.0.1', port: 0, perMessageDeflate: false });
  await once(server, 'listening');
  let kept: Buffer[] = [];
  server.on('connection', (socket: WebSocket) => {
    socket.on('message', (data: Buffer, isBinary) => {
      if (isBinary) kept.push(data);
      socket.send(isBinary ? '' : data.toString());
    });
  });
  const executablePath = findBrowser({ environment: process.env, platform: process.platform }) as string;
  // Pages of unknown origin may otherwise not reach this machine's ports.
  const args = ['--disable-features=LocalNetworkAccessChecks,LocalNetworkAccessChecksWebSockets'];
  // The driver would close its browser in place of the whole bench.
  const browser = await chromium.launch({ executablePath, args, handleSIGTERM: false });
  const page = await browser.newPage();
  await page.evaluate(`new Promise((resolve, reject) => {
    globalThis.socket = new WebSocket('ws://127.0.0.1:${(server.address() as AddressInfo).port}');
    socket.onopen = () => resolve();
    socket.onerror = () => reject(new Error('no connection'));
  })`);
  return {
    echo: (count) =>
      page.evaluate(`(async () => {
        const times = [];
        while (times.length < ${count}) {
          const start = performance.now();
          await new Promise((resolve) => { socket.onmessage = resolve; socket.send('["request","name",1]'); });
          times.push(performance.now() - start);
        }
        return times.sort((left, right) => left - right)[times.length >> 1];
      })()`),
    async send(bytes) {
      kept = [];
      return await page.evaluate(`new Promise((resolve) => {
        const piece = new Uint8Array(${PIECE_BYTES}).fill(120);
        const start = performance.now();
        let sent = 0, confirmed = 0;
        const go = () => { sent++; socket.send(piece); };
        socket.onmessage = () => {
          if (++confirmed === ${bytes / PIECE_BYTES}) resolve(performance.now() - start);
          else if (sent < ${bytes / PIECE_BYTES}) go();
        };
        for (let ahead = 0; ahead < ${PIECES_AHEAD}; ahead++) go();
      })`);
    },
    async end() {
      await browser.close();
      server.close();
    },
  };
}
