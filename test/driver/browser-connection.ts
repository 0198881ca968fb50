import { once } from 'node:events';
import { type Browser, chromium, type ConnectOverCDPTransport } from 'playwright-core';
import { WebSocket } from 'ws';

/** The driver's own connection would have every message compressed, which costs both sides more than the way does. */
const OPTIONS = { perMessageDeflate: false, maxPayload: 256 * 1024 ** 2 };
const ANSWER_TIMEOUT_MS = 10_000;

/** Joins a browser at its debugging port. */
export async function joinBrowser(endpoint: string): Promise<Browser> {
  const { webSocketDebuggerUrl } = (await ask(`${endpoint}/json/version`)) as { webSocketDebuggerUrl: string };
  // The driver counts on a task of its own for each message: it would miss a page of which two tell at once.
  const socket = new WebSocket(webSocketDebuggerUrl, { ...OPTIONS, allowSynchronousEvents: false });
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

/**
 * Has a page evaluate an expression, without the driver: that one listens to everything, and waits for ever when it
 * meets a page that just loads. Answers undefined while there is no such page, or when it goes meanwhile.
 */
export async function evaluateEarly(
  endpoint: string,
  isWanted: (address: string) => boolean,
  expression: string,
): Promise<unknown> {
  const pages = (await ask(`${endpoint}/json/list`)) as { type: string; url: string; webSocketDebuggerUrl: string }[];
  const page = pages.find(({ type, url }) => type === 'page' && isWanted(url));
  if (!page) return undefined;
  const socket = new WebSocket(page.webSocketDebuggerUrl, OPTIONS);
  const signal = AbortSignal.timeout(ANSWER_TIMEOUT_MS);
  try {
    await once(socket, 'open', { signal });
    const params = { expression, awaitPromise: true, returnByValue: true };
    socket.send(JSON.stringify({ id: 1, method: 'Runtime.evaluate', params }));
    const [data] = (await once(socket, 'message', { signal })) as [Buffer];
    return (JSON.parse(data.toString('utf8')) as { result?: { result?: { value?: unknown } } }).result?.result?.value;
  } catch {
    return undefined;
  } finally {
    socket.on('error', () => {});
    socket.terminate();
  }
}

async function ask(address: string): Promise<unknown> {
  return await (await fetch(address, { signal: AbortSignal.timeout(ANSWER_TIMEOUT_MS) })).json();
}
