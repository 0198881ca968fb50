import { Readable, Writable } from 'node:stream';

export interface RemoteReadablePorts {
  /** Tells the thread that the host is done with some bytes, read or not. */
  readonly acknowledge: (bytes: number) => void;
  readonly destroyRemote: () => void;
}

/**
 * An output stream of a child in the execution thread. Every byte that comes is acknowledged exactly
 * once, when it is delivered or dropped, which is how the thread knows to send more.
 */
export class RemoteReadable extends Readable {
  readonly #ports: RemoteReadablePorts;
  readonly #held: Uint8Array[] = [];
  #isWanted = false;
  #hasEnded = false;

  constructor(ports: RemoteReadablePorts) {
    super();
    this.#ports = ports;
  }

  receive(chunk: Uint8Array): void {
    if (this.destroyed) {
      this.#ports.acknowledge(chunk.length);
      return;
    }
    this.#held.push(chunk);
    this.#deliver();
  }

  /** No more output will come; the stream ends once what is held has been read. */
  receiveEnd(): void {
    this.#hasEnded = true;
    this.#deliver();
  }

  override _read(): void {
    this.#isWanted = true;
    this.#deliver();
  }

  override _destroy(error: Error | null, done: (error?: Error | null) => void): void {
    const dropped = this.#held.splice(0).reduce((total, chunk) => total + chunk.length, 0);
    if (dropped > 0) this.#ports.acknowledge(dropped);
    if (!this.#hasEnded) this.#ports.destroyRemote();
    done(error);
  }

  #deliver(): void {
    while (this.#isWanted && !this.destroyed) {
      const chunk = this.#held.shift();
      if (!chunk) break;
      this.#isWanted = this.push(chunk);
      this.#ports.acknowledge(chunk.length);
    }
    if (this.#hasEnded && this.#held.length === 0 && !this.destroyed && !this.readableEnded) this.push(null);
  }
}

export interface RemoteWritablePorts {
  /** Hands bytes to the thread, which has copied them when this returns. */
  readonly write: (data: Uint8Array) => void;
  readonly end: () => void;
  readonly destroyRemote: () => void;
}

type Done = (error?: Error | null) => void;

/** The input stream of a child in the execution thread. */
export class RemoteWritable extends Writable {
  readonly #ports: RemoteWritablePorts;
  #done: Done | undefined;

  constructor(ports: RemoteWritablePorts) {
    super();
    this.#ports = ports;
  }

  /** The thread is done with the last write or with the end. */
  receiveWritten(message: string | undefined): void {
    const done = this.#done;
    this.#done = undefined;
    done?.(message === undefined ? null : new Error(message));
  }

  override _write(data: Buffer, _: BufferEncoding, done: Done): void {
    this.#done = done;
    this.#ports.write(data);
  }

  override _final(done: Done): void {
    this.#done = done;
    this.#ports.end();
  }

  override _destroy(error: Error | null, done: Done): void {
    this.#ports.destroyRemote();
    done(error);
  }
}
