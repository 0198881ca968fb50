import type { Clone, Remove } from '#contracts/shared/shell/index.ts';
import { Link } from '../wire/link.ts';
import type { LongTexts } from './long-texts.ts';

type Listener = (...values: Clone[]) => void;

interface Waiting {
  resolve(value: Clone): void;
  reject(error: unknown): void;
}

/** What the host answers in place of a value. */
interface Failure {
  readonly message: string;
  readonly name: string;
  readonly code?: string | number;
}

declare const scheduler: { postTask(task: () => void, options: { priority: 'user-blocking' }): Promise<void> };

/** The page's end of the messages, for the shell's own notes and for the bridge. */
export interface HostConnection {
  invoke(channel: string, values: readonly Clone[], long: 'in pieces' | 'inside'): Promise<Clone>;
  send(channel: string, values: readonly Clone[]): void;
  on(channel: string, listener: Listener): Remove;
}

/** The host calls this global of the bridge's world once it knows the document, which then may speak. */
const ACCEPT_GLOBAL = 'shellAccept';

/**
 * The connection opens while the document is still empty, so that no policy of the page can forbid it.
 * The host takes messages only after the token, which it gives to this world alone.
 */
export function connect(port: number, texts: LongTexts): HostConnection {
  const socket = new WebSocket(`ws://127.0.0.1:${port}`);
  socket.binaryType = 'arraybuffer';
  const waiting = new Map<number, Waiting>();
  const listeners = new Map<string, Set<Listener>>();
  /** What was sent before the connection stood. */
  let early: (string | Uint8Array<ArrayBuffer>)[] | null = [];
  let token: string | null = null;
  let lastId = 0;

  const link = new Link({
    texts,
    transmit: (frame) => {
      // Frames are used again once they are sent.
      if (early) early.push(frame.slice());
      else socket.send(frame);
    },
    // Page code that runs inside a socket's event could take the socket from `window.event`.
    receive: ([kind, about], value, long) =>
      void scheduler.postTask(
        () => {
          // An answer goes on to the page later; with an event's listeners all is done.
          if (kind === 'event') texts.leaveInPieces(long);
          receive(kind as string, about, value);
          if (kind === 'event') texts.release(long);
        },
        { priority: 'user-blocking' },
      ),
  });

  function receive(kind: string, about: string | number | undefined, value: unknown): void {
    if (kind === 'event') {
      for (const listener of Array.from(listeners.get(about as string) ?? [])) listener(...(value as Clone[]));
      return;
    }
    const call = waiting.get(about as number);
    waiting.delete(about as number);
    if (kind === 'answer') call?.resolve(value as Clone);
    else call?.reject(errorFrom(value as Failure));
  }

  function speak(): void {
    if (token === null || socket.readyState !== WebSocket.OPEN || !early) return;
    socket.send(token);
    for (const frame of early) socket.send(frame);
    early = null;
  }

  Object.assign(globalThis, {
    [ACCEPT_GLOBAL]: (given: string) => {
      token = given;
      speak();
    },
  });
  socket.addEventListener('open', speak);
  socket.addEventListener('message', ({ data }: MessageEvent<string | ArrayBuffer>) =>
    link.accept(typeof data === 'string' ? data : new Uint8Array(data)),
  );
  socket.addEventListener('close', () => {
    link.close();
    for (const call of waiting.values()) call.reject(new Error('The host is gone'));
    waiting.clear();
  });

  return {
    invoke(channel, values, long) {
      return new Promise((resolve, reject) => {
        const id = ++lastId;
        link.send(['request', channel, id], values, long);
        waiting.set(id, { resolve, reject });
      });
    },
    send: (channel, values) => link.send(['send', channel], values, 'inside'),
    on(channel, listener) {
      const known = listeners.get(channel) ?? new Set();
      listeners.set(channel, known.add(listener));
      return () => known.delete(listener);
    },
  };
}

function errorFrom({ message, name, code }: Failure): Error {
  const error = new Error(message);
  error.name = name;
  return code === undefined ? error : Object.assign(error, { code });
}
