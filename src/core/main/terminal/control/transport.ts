import { once } from 'node:events';
import { createServer, type Socket } from 'node:net';

export interface TransportHandlers {
  readonly onData: (bytes: Uint8Array) => void;
  readonly onError: () => void;
  readonly onClose: () => void;
}

/** The place where one shell reaches the host, and the one connection that it makes there. */
export interface ControlTransport {
  readonly endpoint: string;
  write(bytes: Uint8Array): void;
  /** Ends the connection. */
  destroy(): void;
  /** Ends the connection and the place. */
  dispose(): Promise<void>;
}

export type TransportFactory = (handlers: TransportHandlers) => Promise<ControlTransport>;

/** A local socket that keeps its first connection and drops every later one unread. */
export async function createNodeTransport(endpoint: string, handlers: TransportHandlers): Promise<ControlTransport> {
  let kept: Socket | undefined;
  const server = createServer({ noDelay: true }, (socket) => {
    if (kept) socket.destroy();
    else kept = socket.on('data', handlers.onData).on('error', handlers.onError).once('close', handlers.onClose);
  });
  await once(server.listen(endpoint), 'listening');
  server.on('error', handlers.onError);
  return {
    endpoint,
    write: (bytes) => void kept?.write(bytes),
    destroy: () => void kept?.destroy(),
    async dispose() {
      kept?.destroy();
      await new Promise((resolve) => server.close(resolve));
    },
  };
}
