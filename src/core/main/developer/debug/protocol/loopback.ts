import { createConnection, createServer, type Socket } from 'node:net';
import { delay, systemClock } from '#core/shared/lifecycle/clock.ts';
import { CloseBarrier } from '../../../language-services/protocol/closing.ts';
import { CONNECT_RETRY_MS } from '../limits.ts';
import { closeDapTransport } from './close-transport.ts';

/** The only address at which an adapter is ever looked for. */
export const LOOPBACK = '127.0.0.1';

const timedOut = (): Error => new Error('Debug adapter connection timed out');

/** A port that was free a moment ago. Nothing listens on it when it is answered. */
export async function reserveFreeDapPort(signal?: AbortSignal): Promise<number> {
  signal?.throwIfAborted();
  const listener = createServer((socket) => socket.destroy());
  await new Promise<void>((resolve, reject) => listener.once('error', reject).listen(0, LOOPBACK, resolve));
  const address = listener.address();
  const closeError = await new Promise<Error | undefined>((resolve) => listener.close(resolve));
  signal?.throwIfAborted();
  const port = typeof address === 'object' ? address?.port : 0;
  if (!port) throw new Error('Could not reserve a port');
  if (closeError) throw closeError;
  return port;
}

/** Lets the events come that tell of a program which could not be started. */
export async function waitDapStartupTurn(signal: AbortSignal): Promise<void> {
  signal.throwIfAborted();
  await new Promise((resolve) => setImmediate(resolve));
  signal.throwIfAborted();
}

export function waitRetry(milliseconds: number, signal?: AbortSignal): Promise<void> {
  return delay(systemClock, milliseconds, signal);
}

/** One attempt. The deadline is a time of day. */
export async function connect(port: number, deadline: number, signal?: AbortSignal): Promise<Socket> {
  signal?.throwIfAborted();
  // Requests are small and each is waited for.
  const socket = createConnection({ host: LOOPBACK, port, noDelay: true });
  const socketClose = new CloseBarrier(socket);
  const attempt = Promise.withResolvers<void>();
  const abort = (): void => attempt.reject(signal?.reason);
  const timer = setTimeout(() => attempt.reject(timedOut()), Math.max(0, deadline - Date.now()));
  signal?.addEventListener('abort', abort);
  // The listener stays: an error after the attempt has settled must not go unhandled.
  socket.once('connect', attempt.resolve).on('error', attempt.reject);
  try {
    await attempt.promise;
    signal?.throwIfAborted();
    if (Date.now() >= deadline) throw timedOut();
    // While nobody listens on a port, the system may pick that very port as this end of the connection.
    if (socket.localPort === port) throw new Error('Could not connect to the debug adapter');
    return socket;
  } catch (refusal) {
    await closeDapTransport({ socket, socketClose }).catch((failure: unknown) => {
      throw new AggregateError([refusal, failure], 'Debug connection cleanup failed');
    });
    throw refusal;
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', abort);
  }
}

export async function connectDapWithRetry(port: number, deadline: number, signal?: AbortSignal): Promise<Socket> {
  let lastError: unknown = new Error('Could not connect to the debug adapter');
  while (Date.now() < deadline) {
    try {
      return await connect(port, deadline, signal);
    } catch (error) {
      if (error instanceof AggregateError) throw error;
      signal?.throwIfAborted();
      lastError = error;
    }
    const left = deadline - Date.now();
    if (left > 0) await waitRetry(Math.min(CONNECT_RETRY_MS, left), signal);
  }
  throw lastError;
}
