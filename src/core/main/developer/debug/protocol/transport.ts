/*
 * Gives an adapter's pipes and its loopback socket the same face, so that a connection need not
 * know which it talks over. Both kinds bound what may queue for writing and report an overflow
 * through the callback. Both hand what they own to `closeDapTransport`, together with close
 * barriers made no later than the transport itself.
 */
import type { Socket } from 'node:net';
import { backpressuredWrite } from '../../../language-services/protocol/backpressure.ts';
import { CloseBarrier, observeProcessClose } from '../../../language-services/protocol/closing.ts';
import type { AdapterProcess } from '../../../language-services/plugins/debug-adapter.ts';
import { MAX_QUEUED_BYTES } from '../limits.ts';
import { closeDapTransport } from './close-transport.ts';

/** The bytes to and from an adapter. */
export interface DapTransport {
  /** Never blocks. */
  write(bytes: Uint8Array): void;
  onData(listener: (chunk: Uint8Array) => void): void;
  /** The listener is called once, and at once when the channel is closed already. */
  onClose(listener: () => void): void;
  /**
   * Unlike `onClose`, the listener may be called several times, as process and streams report
   * their errors separately.
   */
  onError(listener: (error: Error) => void): void;
  pause(): void;
  resume(): void;
  /** Releases all that the transport owns. Every call answers the same promise. */
  close(): Promise<void>;
}

/** Told how many bytes were dropped. Nothing is written after that. */
export type Overflow = (queuedBytes: number) => void;

const ignore = (): void => {};

function onChildError(child: AdapterProcess, listener: (error: Error) => void): void {
  child.on('error', listener);
  for (const stream of [child.stdin, child.stdout, child.stderr]) stream.on('error', listener);
}

export function stdioDapTransport(
  child: AdapterProcess,
  overflow: Overflow = ignore,
  childClose = observeProcessClose(child),
): DapTransport {
  let closing: Promise<void> | undefined;
  return {
    write: backpressuredWrite(child.stdin, overflow, MAX_QUEUED_BYTES),
    onData: (listener) => void child.stdout.on('data', listener),
    onClose(listener) {
      // An event that has already fired would not reach a new listener, so an earlier close is
      // told right away.
      if (childClose.isClosed || child.stdout.closed) return listener();
      // The output stream and the process each emit 'close', and the listener must hear of only
      // one.
      let isTold = false;
      const tell = (): void => {
        if (isTold) return;
        isTold = true;
        listener();
      };
      child.stdout.once('close', tell);
      child.once('close', tell);
    },
    onError: (listener) => onChildError(child, listener),
    pause: () => void child.stdout.pause(),
    resume: () => void child.stdout.resume(),
    // Keeping the first promise makes the cleanup run once, however often `close` is called.
    close: () => (closing ??= closeDapTransport({ child, childClose })),
  };
}

export function socketDapTransport(
  socket: Socket,
  child?: AdapterProcess,
  overflow: Overflow = ignore,
  childClose = child && observeProcessClose(child),
): DapTransport {
  const socketClose = new CloseBarrier(socket, socket.closed);
  let closing: Promise<void> | undefined;
  return {
    write: backpressuredWrite(socket, overflow, MAX_QUEUED_BYTES),
    onData: (listener) => void socket.on('data', listener),
    // A socket emits 'close' a single time, so no guard is needed here.
    onClose: (listener) => (socket.closed ? listener() : void socket.once('close', listener)),
    onError(listener) {
      socket.on('error', listener);
      // With a child, a failure of the process or its pipes is reported too, even though the
      // messages travel over the socket.
      if (child) onChildError(child, listener);
    },
    pause: () => void socket.pause(),
    resume: () => void socket.resume(),
    close: () => (closing ??= closeDapTransport({ socket, socketClose, child, childClose })),
  };
}
