import type { Clone, Remove } from '#contracts/shared/shell/index.ts';
import { PIECE } from '../wire/frames.ts';
import { LastingStream } from '../wire/lasting-stream.ts';
import { MESSAGE_BYTES } from '../wire/limits.ts';
import { Link } from '../wire/link.ts';
import { isPortFrame } from '../wire/port-table.ts';
import { keepSocket } from './host-socket.ts';
import type { LongTexts } from './long-texts.ts';
import { carryPorts, type DocumentPorts } from './ports.ts';
import type { PageSetup } from './setup.ts';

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

const HOST_GONE = 'The host is gone';

declare const scheduler: { postTask(task: () => void, options: { priority: 'user-blocking' }): Promise<void> };

/** The page's end of the messages, for the shell's own notes and for the bridge. */
export interface HostConnection {
  invoke(channel: string, values: readonly Clone[], long: 'in pieces' | 'in order'): Promise<Clone>;
  send(channel: string, values: readonly Clone[]): void;
  on(channel: string, listener: Listener): Remove;
}

/**
 * The connection outlives its sockets: what is sent while there is none leaves with the next, and nothing is lost or
 * comes twice.
 */
export function connect({ port, meeting }: PageSetup, texts: LongTexts): HostConnection {
  const waiting = new Map<number, Waiting>();
  const listeners = new Map<string, Set<Listener>>();
  const stream = new LastingStream((frame) => (isPortFrame(frame) ? portsOf().accept(frame) : link.accept(frame)));
  let ports: DocumentPorts | null = null;
  const portsOf = (): DocumentPorts => (ports ??= carryPorts(meeting, (frame) => stream.send(frame, 'bytes')));
  let isCutOff = false;
  let lastId = 0;

  const link: Link = new Link({
    texts,
    transmit: (frame, as) => {
      if (typeof frame !== 'string' && frame[0] === PIECE) stream.sendCopy(frame);
      else if (frame.length > MESSAGE_BYTES) throw new RangeError("A message this large can't be sent");
      else stream.send(frame, as);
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

  keepSocket(port, stream, (isNowCutOff) => {
    isCutOff = isNowCutOff;
    if (!isCutOff) return;
    for (const call of waiting.values()) call.reject(new Error(HOST_GONE));
    waiting.clear();
  });

  return {
    invoke(channel, values, long) {
      return new Promise((resolve, reject) => {
        if (isCutOff) throw new Error(HOST_GONE);
        const id = ++lastId;
        link.send(['request', channel, id], values, long);
        waiting.set(id, { resolve, reject });
      });
    },
    send: (channel, values) => link.send(['send', channel], values, 'in order'),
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
