import type { LastingStream } from '../wire/lasting-stream.ts';

/** The host calls this global of the bridge's world with a token: once it knows the document, and after each loss. */
const ACCEPT_GLOBAL = 'shellAccept';

/** A network process that has just died is back within this time. */
const RETRY_MS = 200;
/** So long calls wait for a new socket. Then they fail, so that the person learns that nothing is saved. */
const PATIENCE_MS = 20_000;

/**
 * Keeps a socket to the host below the stream. Each token opens one, and the host gives tokens to this world alone.
 * `setCutOff` is told when the page has been without one for too long, and when it has one again.
 */
export function keepSocket(port: number, stream: LastingStream, setCutOff: (isCutOff: boolean) => void): void {
  let attempt = new AbortController();
  let socket: WebSocket | null = null;
  let patience: number | undefined;

  function leave(): void {
    attempt.abort();
    attempt = new AbortController();
    socket?.close();
    stream.detach();
  }

  function open(token: string): void {
    leave();
    const { signal } = attempt;
    const next = new WebSocket(`ws://127.0.0.1:${port}`, token);
    next.binaryType = 'arraybuffer';
    socket = next;
    let isSpent = false;

    const opened = (): void => {
      isSpent = true;
      clearTimeout(patience);
      patience = undefined;
      setCutOff(false);
      stream.attach((frame) => next.send(frame));
    };
    const received = ({ data }: MessageEvent<string | ArrayBuffer>): void =>
      stream.accept(typeof data === 'string' ? data : new Uint8Array(data));
    const closed = (): void => {
      stream.detach();
      patience ??= setTimeout(() => setCutOff(true), PATIENCE_MS);
      if (!isSpent) setTimeout(() => signal.aborted || open(token), RETRY_MS);
    };
    next.addEventListener('open', opened, { signal });
    next.addEventListener('message', received, { signal });
    next.addEventListener('close', closed, { signal });
  }

  Object.assign(globalThis, { [ACCEPT_GLOBAL]: open });
}
