import type { Readable, Writable } from 'node:stream';

export type Parameters = Readonly<Record<string, unknown>>;
/** What a command answers or an event carries; each reader knows the members it asks for. */
export type Result = Record<string, any>; // eslint-disable-line typescript/no-explicit-any -- the protocol's own records

type EventListener = (event: Result) => void;

/** The browser's code for a command to a page that went while the command was on its way. */
const SESSION_NOT_FOUND = -32001;

/** The name of no event of the protocol's own. */
const ENDED = 'ended';

/** The browser is gone, or what a command spoke to is. */
export class ProtocolEnded extends Error {}

interface Waiting {
  readonly method: string;
  readonly session: string;
  resolve(result: Result): void;
  reject(error: Error): void;
}

/**
 * The DevTools protocol over the browser's pipe: JSON messages, each ended by a zero byte. Commands to
 * one session are carried out in the order sent, so most callers need not wait for one before the next.
 */
export class Protocol {
  readonly #output: Writable;
  readonly #waiting = new Map<number, Waiting>();
  readonly #sessions = new Map<string, ProtocolSession>();
  #lastId = 0;
  #parts: Buffer[] = [];
  #ended = false;

  /** Speaks to the browser itself. */
  readonly browser: ProtocolSession;

  constructor(input: Readable, output: Writable) {
    this.#output = output;
    this.browser = this.session('');
    input.on('data', (chunk: Buffer) => this.#receive(chunk));
    input.on('close', () => this.end());
    input.on('error', () => this.end());
    output.on('error', () => this.end());
  }

  session(id: string): ProtocolSession {
    const known = this.#sessions.get(id);
    if (known) return known;
    const session = new ProtocolSession(id, (method, parameters) => this.#send(id, method, parameters));
    this.#sessions.set(id, session);
    return session;
  }

  /** What the session spoke to is gone: nothing that waits for it will be answered. */
  endSession(id: string): void {
    this.#sessions.get(id)?.end();
    this.#sessions.delete(id);
    for (const [key, waiting] of this.#waiting) {
      if (waiting.session !== id) continue;
      this.#waiting.delete(key);
      waiting.reject(new ProtocolEnded(`${waiting.method}: the page is gone`));
    }
  }

  end(): void {
    if (this.#ended) return;
    this.#ended = true;
    const waiting = [...this.#waiting.values()];
    this.#waiting.clear();
    for (const one of waiting) one.reject(new ProtocolEnded(`${one.method}: the browser is gone`));
    for (const session of this.#sessions.values()) session.end();
  }

  #send(session: string, method: string, parameters: Parameters): Promise<Result> {
    return new Promise((resolve, reject) => {
      if (this.#ended) {
        reject(new ProtocolEnded(`${method}: the browser is gone`));
        return;
      }
      const id = ++this.#lastId;
      this.#waiting.set(id, { method, session, resolve, reject });
      const target = session ? { sessionId: session } : {};
      this.#output.write(`${JSON.stringify({ id, method, params: parameters, ...target })}\0`);
    });
  }

  #receive(chunk: Buffer): void {
    let rest = chunk;
    for (let end = rest.indexOf(0); end >= 0; end = rest.indexOf(0)) {
      const text = Buffer.concat([...this.#parts, rest.subarray(0, end)]).toString();
      this.#parts = [];
      rest = rest.subarray(end + 1);
      this.#handle(JSON.parse(text) as Result);
    }
    if (rest.length > 0) this.#parts.push(rest);
  }

  #handle(message: Result): void {
    if (message['id'] === undefined) {
      this.#sessions.get(message['sessionId'] ?? '')?.deliver(message['method'], message['params']);
      return;
    }
    const waiting = this.#waiting.get(message['id']);
    if (!waiting) return;
    this.#waiting.delete(message['id']);
    const { error, result } = message;
    if (!error) waiting.resolve(result);
    else if (error.code === SESSION_NOT_FOUND) waiting.reject(new ProtocolEnded(`${waiting.method}: the page is gone`));
    else waiting.reject(new Error(`${waiting.method}: ${error.message}`));
  }
}

/** One page, or the browser itself, as the protocol sees it. */
export class ProtocolSession {
  readonly id: string;
  readonly #send: (method: string, parameters: Parameters) => Promise<Result>;
  readonly #listeners = new Map<string, Set<EventListener>>();
  hasEnded = false;

  constructor(id: string, send: (method: string, parameters: Parameters) => Promise<Result>) {
    this.id = id;
    this.#send = send;
  }

  /** A command whose answer matters. */
  ask(method: string, parameters: Parameters = {}): Promise<Result> {
    return this.#send(method, parameters);
  }

  /** A command sent for its effect. A failure is logged, unless the page or the browser went away meanwhile. */
  tell(method: string, parameters: Parameters = {}): void {
    this.#send(method, parameters).catch((error: unknown) => {
      if (!(error instanceof ProtocolEnded)) console.error('[shell]', error);
    });
  }

  on(event: string, listener: EventListener): () => void {
    const listeners = this.#listeners.get(event) ?? new Set();
    this.#listeners.set(event, listeners);
    listeners.add(listener);
    return () => listeners.delete(listener);
  }

  /** Told once that what the session speaks to is gone; after this turn when it is already. */
  onEnd(listener: () => void): () => void {
    if (this.hasEnded) queueMicrotask(listener);
    return this.on(ENDED, () => listener());
  }

  end(): void {
    if (this.hasEnded) return;
    this.hasEnded = true;
    this.deliver(ENDED, {});
  }

  deliver(event: string, parameters: Result): void {
    for (const listener of Array.from(this.#listeners.get(event) ?? [])) listener(parameters);
  }
}
