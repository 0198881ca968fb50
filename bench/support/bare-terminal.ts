import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { type WebSocket, WebSocketServer } from 'ws';
import { NativePty } from '#core/main/terminal/pty/native-pty.ts';
import { ptyService } from '#core/main/terminal/pty/pty-service.ts';
import { openBareWindow } from './bare-window.ts';
import { bundle } from './page-tasks.ts';

/** Output ahead of what was parsed: enough for the emulator never to wait. */
const MOST_AHEAD = 524_288;
const LEAST_AHEAD = 131_072;

export interface BareTerminal extends AsyncDisposable {
  /** Runs a program in the terminal until it ends. */
  run(command: readonly string[], size: { readonly cols: number; readonly rows: number }): Promise<void>;
}

/** The terminal emulator alone in a window, fed by the same pseudo-terminal through nothing but a socket. */
export async function startBareTerminal(display: string): Promise<BareTerminal> {
  const service = ptyService();
  if (!service) throw new Error('There are no pseudo-terminals.');
  const { script, style } = await bundle('bare-terminal');
  const page = `<!doctype html><meta charset="utf-8"><style>${style}</style><body><script type="module">${script}</script>`;
  const server = createServer((_request, response) => response.setHeader('Content-Type', 'text/html').end(page));
  const sockets = new WebSocketServer({ server, perMessageDeflate: false });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  let next = once(sockets, 'connection') as Promise<[WebSocket]>;
  const window = await openBareWindow(display, `http://127.0.0.1:${(server.address() as AddressInfo).port}`);
  return {
    async run([file = '', ...args], { cols, rows }) {
      const [socket] = await next;
      next = once(sockets, 'connection') as Promise<[WebSocket]>;
      socket.send(`${cols}x${rows}`);
      const environment = { ...(process.env as Record<string, string>), TERM: 'xterm-256color' };
      const pty = new NativePty(service, { file, args, cwd: '/', cols, rows, environment });
      let ahead = 0;
      let gathered = '';
      const send = (): void => {
        socket.send(gathered);
        gathered = '';
      };
      pty.onData((text) => {
        ahead += text.length;
        if (ahead >= MOST_AHEAD) pty.pause();
        // The system hands output over in small pieces, each of which would cost a message.
        if (gathered === '') setImmediate(send);
        gathered += text;
      });
      socket.on('message', (data: Buffer) => {
        const text = data.toString();
        if (text.startsWith('i')) {
          pty.write(text.slice(1));
          return;
        }
        ahead -= Number(text.slice(1));
        if (ahead <= LEAST_AHEAD) pty.resume();
      });
      await pty.whenRetired();
      socket.close();
    },
    async [Symbol.asyncDispose]() {
      await window[Symbol.asyncDispose]();
      sockets.close();
      server.close();
    },
  };
}
