/**
 * What the host and the pages both have. Code that every process runs is checked against these
 * declarations alone, so that it can use neither the DOM nor Node.
 */

interface TimerHandle {
  /**
   * No value has type never, so code cannot make a handle of its own or count with one. It can
   * only pass on what setTimeout or setInterval returned, whether the process uses numbers or
   * objects for timers.
   */
  readonly timerHandle: never;
}
/**
 * A is inferred as a tuple from run and the extra arguments together, so a callback that takes a
 * number is rejected unless a number follows ms.
 */
declare function setTimeout<A extends unknown[]>(run: (...args: A) => void, ms?: number, ...args: A): TimerHandle;
/**
 * Undefined is accepted, so a caller can clear a timer that was perhaps not set without a check.
 */
declare function clearTimeout(timer: TimerHandle | undefined): void;
declare function setInterval<A extends unknown[]>(run: (...args: A) => void, ms?: number, ...args: A): TimerHandle;
declare function clearInterval(timer: TimerHandle | undefined): void;
declare function queueMicrotask(run: () => void): void;
/**
 * Objects in transfer are moved, not copied: an ArrayBuffer listed there has length 0 for the
 * sender afterwards.
 */
declare function structuredClone<T>(value: T, options?: { transfer?: readonly object[] }): T;
declare function atob(text: string): string;
/**
 * Each character stands for one byte, so a character above U+00FF throws. Other text has to go
 * through TextEncoder first.
 */
declare function btoa(text: string): string;

interface Console {
  debug(...values: unknown[]): void;
  error(...values: unknown[]): void;
  info(...values: unknown[]): void;
  log(...values: unknown[]): void;
  warn(...values: unknown[]): void;
}
declare var console: Console;

interface Performance {
  now(): number;
  readonly timeOrigin: number;
}
declare var performance: Performance;

interface Event {
  readonly type: string;
}
interface EventTarget {
  addEventListener(
    type: string,
    listener: (event: Event) => void,
    options?: { once?: boolean; signal?: AbortSignal },
  ): void;
  /**
   * The listener must be the same function that was added; an equal arrow function written anew
   * removes nothing.
   */
  removeEventListener(type: string, listener: (event: Event) => void): void;
  dispatchEvent(event: Event): boolean;
}
declare var EventTarget: { prototype: EventTarget; new (): EventTarget };
declare var Event: { prototype: Event; new (type: string): Event };

interface AbortSignal extends EventTarget {
  readonly aborted: boolean;
  readonly reason: any;
  throwIfAborted(): void;
}
declare var AbortSignal: {
  prototype: AbortSignal;
  abort(reason?: unknown): AbortSignal;
  /**
   * The result is aborted at once if one of the signals already is, and takes over its reason.
   */
  any(signals: Iterable<AbortSignal>): AbortSignal;
  timeout(ms: number): AbortSignal;
};
interface AbortController {
  readonly signal: AbortSignal;
  abort(reason?: unknown): void;
}
declare var AbortController: { prototype: AbortController; new (): AbortController };

interface DOMException extends Error {
  readonly code: number;
}
declare var DOMException: { prototype: DOMException; new (message?: string, name?: string): DOMException };

interface MessageEvent<T = any> extends Event {
  readonly data: T;
  readonly ports: readonly MessagePort[];
}
interface MessagePort extends EventTarget {
  /**
   * By the web standard, setting this handler also starts the port, while listeners from
   * addEventListener receive nothing until start is called.
   */
  onmessage: ((event: MessageEvent) => void) | null;
  onmessageerror: ((event: MessageEvent) => void) | null;
  postMessage(value: unknown, transfer?: readonly object[]): void;
  start(): void;
  close(): void;
}
interface MessageChannel {
  readonly port1: MessagePort;
  readonly port2: MessagePort;
}
declare var MessageChannel: { prototype: MessageChannel; new (): MessageChannel };

interface TextEncoder {
  encode(text?: string): Uint8Array<ArrayBuffer>;
  /**
   * The two counts differ in unit: read is in UTF-16 units, written in bytes. For "é" they are 1
   * and 2. Encoding stops before a character that no longer fits.
   */
  encodeInto(text: string, target: Uint8Array): { read: number; written: number };
}
declare var TextEncoder: { prototype: TextEncoder; new (): TextEncoder };
interface TextDecoder {
  readonly encoding: string;
  /**
   * With stream set, an incomplete character at the end of the bytes is kept for the next call. A
   * last call without it flushes the rest.
   */
  decode(bytes?: ArrayBufferView | ArrayBufferLike, options?: { stream?: boolean }): string;
}
declare var TextDecoder: {
  prototype: TextDecoder;
  new (label?: string, options?: { fatal?: boolean; ignoreBOM?: boolean }): TextDecoder;
};

interface URLSearchParams extends Iterable<[string, string]> {
  append(name: string, value: string): void;
  get(name: string): string | null;
  has(name: string): boolean;
  set(name: string, value: string): void;
  toString(): string;
}
declare var URLSearchParams: {
  prototype: URLSearchParams;
  new (from?: string | Record<string, string>): URLSearchParams;
};
interface URL {
  hash: string;
  host: string;
  hostname: string;
  href: string;
  readonly origin: string;
  password: string;
  pathname: string;
  port: string;
  protocol: string;
  search: string;
  readonly searchParams: URLSearchParams;
  username: string;
  toString(): string;
}
declare var URL: {
  prototype: URL;
  new (address: string | URL, base?: string | URL): URL;
  canParse(address: string, base?: string): boolean;
  /**
   * Returns null for an address that the constructor would throw on.
   */
  parse(address: string, base?: string): URL | null;
};

interface SubtleCrypto {
  digest(algorithm: string, data: ArrayBufferView | ArrayBuffer): Promise<ArrayBuffer>;
}
interface Crypto {
  readonly subtle: SubtleCrypto;
  /**
   * Fills target in place and returns that same array. More than 65,536 bytes in one call throws.
   */
  getRandomValues<T extends ArrayBufferView>(target: T): T;
  randomUUID(): `${string}-${string}-${string}-${string}-${string}`;
}
declare var crypto: Crypto;

interface ReadableStream<Chunk = any> {
  pipeThrough<Output>(transform: { readonly readable: ReadableStream<Output> }): ReadableStream<Output>;
  getReader(): {
    /**
     * Checking done narrows the type, so value is a Chunk only while done is false.
     */
    read(): Promise<{ done: false; value: Chunk } | { done: true; value?: undefined }>;
    cancel(): Promise<void>;
  };
}
declare var ReadableStream: {
  prototype: ReadableStream;
  new <Chunk = any>(source: {
    /**
     * Called when the stream has room for more, so chunks can be made on demand. After close,
     * readers still get the queued chunks before done is true.
     */
    pull(controller: { enqueue(chunk: Chunk): void; close(): void }): void;
  }): ReadableStream<Chunk>;
};
/**
 * Only the readable side is declared, which is all that pipeThrough asks of its argument here.
 */
declare var DecompressionStream: { new (format: 'gzip'): { readonly readable: ReadableStream<Uint8Array> } };
