import { once } from 'node:events';
import { type Browser, chromium, type ConnectOverCDPTransport } from 'playwright-core';
import { WebSocket } from 'ws';

/**
 * Joins a browser at its debugging port. The driver's own connection would have every message compressed, which costs
 * the browser and the test more than they do on the way inside one machine.
 */
export async function joinBrowser(endpoint: string): Promise<Browser> {
  const version = (await (await fetch(`${endpoint}/json/version`)).json()) as { webSocketDebuggerUrl: string };
  const socket = new WebSocket(version.webSocketDebuggerUrl, { perMessageDeflate: false, maxPayload: 256 * 1024 ** 2 });
  await once(socket, 'open');
  const transport: ConnectOverCDPTransport = {
    send: (message) => socket.send(JSON.stringify(message)),
    close: () => socket.close(),
  };
  socket.on('message', (data: Buffer) => transport.onmessage?.(JSON.parse(data.toString('utf8')) as object));
  socket.on('close', (_code, reason) => transport.onclose?.(reason.toString('utf8')));
  socket.on('error', () => {});
  return await chromium.connectOverCDP(transport);
}
