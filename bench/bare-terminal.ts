/*
 * Runs a program in a pseudo-terminal and shows its output in a browser page that holds little
 * more than the terminal emulator. Output goes over a local socket to the page; the page sends
 * back what is typed and how much it has parsed. Those reports drive the flow control, which
 * pauses the program when too much is under way. One browser and one socket server serve all runs,
 * while each run has a page and a pseudo-terminal of its own.
 */
import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { chromium } from 'playwright-core';
import { type WebSocket, WebSocketServer } from 'ws';
import { NativePty } from '#core/main/terminal/pty/native-pty.ts';
import { ptyService } from '#core/main/terminal/pty/pty-service.ts';
import { findBrowser } from '#shell/browser/find-browser.ts';
import { fillBenchPage } from './page-tasks.ts';

/** Output ahead of what was parsed: enough for the emulator never to wait. */
const MOST_AHEAD = 524_288;
/**
 * Well below the upper mark, so the program is not paused and resumed at every report.
 */
const LEAST_AHEAD = 131_072;

export interface BareTerminal {
  /** Runs a program in the terminal until it ends. */
  run(command: readonly string[], size: { readonly cols: number; readonly rows: number }): Promise<void>;
  /**
   * Closes the browser and the socket server, so no run can follow.
   */
  end(): Promise<void>;
}

/** The terminal emulator alone in a window, fed by the same pseudo-terminal through nothing but a socket. */
export async function startBareTerminal(display: string): Promise<BareTerminal> {
  const server = new WebSocketServer({ host: '127.0.0.1', port: 0, perMessageDeflate: false });
  await once(server, 'listening');
  const address = `ws://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const executablePath = findBrowser({ environment: process.env, platform: process.platform }) as string;
  const browser = await chromium.launch({
    executablePath,
    headless: false,
    env: { ...(process.env as Record<string, string>), DISPLAY: display },
    // Pages of unknown origin may otherwise not reach this machine's ports.
    args: ['--disable-features=LocalNetworkAccessChecks,LocalNetworkAccessChecksWebSockets'],
  });
  return {
    async run([file = '', ...args], { cols, rows }) {
      const page = await browser.newPage({ viewport: { width: 1280, height: 720 } });
      await fillBenchPage(page, 'bare-terminal');
      // Listens before the page is told to join; a connection made earlier would go unnoticed and
      // the run would wait for ever.
      const connection = once(server, 'connection') as Promise<[WebSocket]>;
      await page.evaluate(`actions.join(${JSON.stringify(address)}, ${cols}, ${rows})`);
      const [socket] = await connection;
      const service = ptyService();
      if (!service) throw new Error('There are no pseudo-terminals.');
      const environment = { ...(process.env as Record<string, string>), TERM: 'xterm-256color' };
      const pty = new NativePty(service, { file, args, cwd: '/', cols, rows, environment });
      let ahead = 0;
      pty.onData((text) => {
        ahead += text.length;
        if (ahead >= MOST_AHEAD) pty.pause();
        socket.send(text);
      });
      // A message starting with 'i' is typed input. Any other has one letter and then the number
      // of characters parsed. With 530,000 ahead the program is paused; a report of 400,000 leaves
      // 130,000, which is under the lower mark, and it goes on.
      socket.on('message', (data: Buffer) => {
        const text = data.toString();
        if (text.startsWith('i')) {
          pty.write(text.slice(1));
          return;
        }
        ahead -= Number(text.slice(1));
        if (ahead <= LEAST_AHEAD) pty.resume();
      });
      // The page stays open until the pseudo-terminal has retired.
      await pty.whenRetired();
      await page.close();
    },
    async end() {
      await browser.close();
      server.close();
    },
  };
}
