import {
  binaryFrame,
  HEAD_BYTES,
  PORT_ALONG,
  PORT_CLOSED,
  PORT_LAST,
  PORT_PART,
  PORT_RECEIPT,
  readHead,
} from './frames.ts';
import { MOST_PORTS, PIECE_BYTES, PORT_AHEAD_BYTES, PORT_MESSAGE_BYTES, PORT_RECEIPT_BYTES } from './limits.ts';

/** An encoded value with the ports that travel beside it. */
export interface Parcel<P> {
  readonly bytes: Uint8Array;
  readonly ports: readonly P[];
}

/** What ports are on one side of a connection. */
export interface PortKind<P> {
  /** The first end is the table's, the second is handed on. */
  pair(): readonly [P, P];
  /** Takes all that arrives at a port, from a later turn on. After `closed` nothing comes. */
  listen(port: P, message: (parcel: Parcel<P>) => void, closed: () => void): void;
  /** Throws for a parcel that the port can't take, which closes it. */
  post(port: P, parcel: Parcel<P>): void;
  close(port: P): void;
}

/** One port on the connection. */
interface Line<P> {
  readonly number: number;
  readonly port: P;
  /** What has not left yet, and how much of the first has. */
  readonly waiting: Parcel<P>[];
  sent: number;
  unconfirmed: number;
  /** Its port is closed; the other side hears so behind the last parcel. */
  isClosing: boolean;
  parts: Uint8Array[];
  partBytes: number;
  along: P[];
  unreceipted: number;
}

/** The port that each side has from the start, and over which the first others come. */
const FIRST_PORT = 0;

/**
 * Carries ports over one connection, as numbers: odd ones are the host's, even ones the page's. Messages go in pieces,
 * and each port has only so much unconfirmed on its way, so that a small message on one passes a large one on another.
 * Frames from the other side are checked; `accept` throws for one that no table would send.
 */
export class PortTable<P> {
  readonly #kind: PortKind<P>;
  readonly #transmit: (frame: Uint8Array<ArrayBuffer>) => void;
  readonly #lines = new Map<number, Line<P>>();
  #next: number;

  constructor(side: 'host' | 'page', kind: PortKind<P>, first: P, transmit: (frame: Uint8Array<ArrayBuffer>) => void) {
    this.#kind = kind;
    this.#transmit = transmit;
    this.#next = side === 'host' ? 1 : 2;
    this.#open(FIRST_PORT, first);
  }

  accept(frame: Uint8Array): void {
    const { kind, number } = readHead(frame);
    const content = frame.subarray(HEAD_BYTES);
    const line = this.#lines.get(number);
    if (kind === PORT_ALONG) this.#acceptPorts(line, readNumbers(content));
    else if (!isPortFrame(frame)) throw new TypeError('Malformed message');
    // What was on its way when the port closed here.
    else if (!line) return;
    else if (kind === PORT_CLOSED) this.#drop(line);
    else if (kind === PORT_RECEIPT) {
      line.unconfirmed -= readNumbers(content)[0] ?? 0;
      this.#flush(line);
    } else this.#acceptPart(line, content, kind === PORT_LAST);
  }

  /** The connection has ended, and with it every port. */
  close(): void {
    for (const line of this.#lines.values()) this.#drop(line);
  }

  #open(number: number, port: P): void {
    const line: Line<P> = {
      number,
      port,
      waiting: [],
      sent: 0,
      unconfirmed: 0,
      isClosing: false,
      parts: [],
      partBytes: 0,
      along: [],
      unreceipted: 0,
    };
    this.#lines.set(number, line);
    const message = (parcel: Parcel<P>): void => {
      line.waiting.push(parcel);
      this.#flush(line);
    };
    this.#kind.listen(port, message, () => {
      line.isClosing = true;
      this.#flush(line);
    });
  }

  #flush(line: Line<P>): void {
    const { number, waiting } = line;
    if (!this.#lines.has(number)) return;
    for (let parcel = waiting[0]; parcel; parcel = waiting[0]) {
      const part = parcel.bytes.subarray(line.sent, line.sent + PIECE_BYTES);
      if (line.unconfirmed + HEAD_BYTES + part.length > PORT_AHEAD_BYTES) return;
      line.unconfirmed += HEAD_BYTES + part.length;
      line.sent += part.length;
      const isLast = line.sent === parcel.bytes.length;
      if (isLast) {
        waiting.shift();
        line.sent = 0;
        if (parcel.ports.length > 0) this.#sendPorts(number, parcel.ports);
      }
      this.#transmit(binaryFrame(isLast ? PORT_LAST : PORT_PART, number, [part]));
    }
    if (line.isClosing) this.#end(line);
  }

  #sendPorts(carrier: number, ports: readonly P[]): void {
    const numbers = ports.map((port) => {
      const number = this.#next;
      this.#next += 2;
      this.#open(number, port);
      return number;
    });
    this.#transmit(numbersFrame(PORT_ALONG, carrier, numbers));
  }

  #acceptPorts(carrier: Line<P> | undefined, numbers: readonly number[]): void {
    const fits = carrier !== undefined && this.#lines.size + numbers.length <= MOST_PORTS;
    for (const number of numbers) {
      if (number === FIRST_PORT || number % 2 === this.#next % 2 || this.#lines.has(number))
        throw new TypeError('Malformed message');
      if (fits) {
        const [own, handedOn] = this.#kind.pair();
        this.#open(number, own);
        carrier.along.push(handedOn);
      } else this.#transmit(binaryFrame(PORT_CLOSED, number, []));
    }
    if (carrier && !fits) this.#end(carrier);
  }

  #acceptPart(line: Line<P>, part: Uint8Array, isLast: boolean): void {
    if (!isLast && part.length !== PIECE_BYTES) throw new TypeError('Malformed message');
    line.parts.push(part);
    line.partBytes += part.length;
    line.unreceipted += HEAD_BYTES + part.length;
    if (line.unreceipted >= PORT_RECEIPT_BYTES) {
      this.#transmit(numbersFrame(PORT_RECEIPT, line.number, [line.unreceipted]));
      line.unreceipted = 0;
    }
    if (line.partBytes > PORT_MESSAGE_BYTES) this.#end(line);
    else if (isLast) this.#deliver(line);
  }

  #deliver(line: Line<P>): void {
    const bytes = joined(line.parts, line.partBytes);
    line.parts = [];
    line.partBytes = 0;
    try {
      this.#kind.post(line.port, { bytes, ports: line.along });
      line.along = [];
    } catch {
      this.#end(line);
    }
  }

  #end(line: Line<P>): void {
    this.#transmit(binaryFrame(PORT_CLOSED, line.number, []));
    this.#drop(line);
  }

  #drop(line: Line<P>): void {
    this.#lines.delete(line.number);
    const undelivered = line.waiting.splice(0).flatMap((parcel) => parcel.ports);
    for (const port of [line.port, ...line.along, ...undelivered]) this.#kind.close(port);
  }
}

export function isPortFrame(frame: string | Uint8Array): frame is Uint8Array {
  return typeof frame !== 'string' && (frame[0] ?? 0) >= PORT_PART && (frame[0] ?? 0) <= PORT_CLOSED;
}

function numbersFrame(kind: number, port: number, numbers: readonly number[]): Uint8Array<ArrayBuffer> {
  const view = new DataView(new ArrayBuffer(4 * numbers.length));
  for (const [index, number] of numbers.entries()) view.setUint32(4 * index, number);
  return binaryFrame(kind, port, [new Uint8Array(view.buffer)]);
}

function readNumbers({ buffer, byteOffset, length }: Uint8Array): number[] {
  const view = new DataView(buffer, byteOffset, length);
  return Array.from({ length: length / 4 }, (_, index) => view.getUint32(4 * index));
}

function joined(parts: readonly Uint8Array[], length: number): Uint8Array {
  if (parts.length === 1) return parts[0] as Uint8Array;
  const whole = new Uint8Array(length);
  for (const [index, part] of parts.entries()) whole.set(part, index * PIECE_BYTES);
  return whole;
}
