import { PIECES_AHEAD, PIECES_PER_RECEIPT } from './limits.ts';
import { packValue, unpackValue } from './values.ts';

/** What a message is about, before its value. */
export type Envelope = readonly (string | number)[];

/** How one side keeps its long texts. */
export interface TextStore {
  /** Whether a value is a long text, to be sent ahead in pieces. */
  isText(value: unknown): boolean;
  /** Such a value as one string. */
  whole(text: unknown): string;
  /** Its pieces in UTF-8, made when they are asked for. */
  pieces(text: unknown): Iterable<Uint8Array>;
  /** Collects a text that arrives. */
  collect(): TextCollector;
}

export interface TextCollector {
  add(piece: Uint8Array): void;
  /** The value that stands for the complete text. */
  finish(): unknown;
}

export interface LinkPorts {
  readonly texts: TextStore;
  transmit(frame: string | Uint8Array<ArrayBuffer>): void;
  receive(envelope: Envelope, value: unknown): void;
}

/** Binary frames begin with their kind in one byte and a number in four. */
const MESSAGE = 1;
const PIECE = 2;
const RECEIPT = 3;
const HEAD_BYTES = 5;

interface Outgoing {
  ahead: number;
  goOn: (() => void) | null;
}

interface Incoming {
  readonly collector: TextCollector;
  unconfirmed: number;
}

type MessageHead = readonly [
  envelope: Envelope,
  json: unknown,
  marked: 0 | 1,
  byteLengths: readonly number[],
  texts: readonly number[],
];

/**
 * One side of the connection between a page and the host. Messages arrive in the order sent. Only one
 * that holds long texts arrives later: when all pieces of those have come, between other messages.
 */
export class Link {
  readonly #ports: LinkPorts;
  readonly #outgoing = new Map<number, Outgoing>();
  readonly #incoming = new Map<number, Incoming>();
  #lastText = 0;
  #closed = false;

  constructor(ports: LinkPorts) {
    this.#ports = ports;
  }

  /**
   * Sends long texts in pieces ahead of the message, or inside it when its place in the order matters.
   * Throws at once for a value that can't be sent.
   */
  send(envelope: Envelope, value: unknown, long: 'in pieces' | 'inside'): void {
    const { isText, whole } = this.#ports.texts;
    const { json, marked, bytes, texts } = packValue(value, { isText, inline: long === 'inside' ? whole : null });
    const flag = marked ? 1 : 0;
    const lengths = bytes.map((one) => one.byteLength);
    if (texts.length > 0) {
      const numbers = texts.map(() => ++this.#lastText);
      void this.#sendPieces(numbers, texts).then((complete) => {
        if (complete) this.#transmit([envelope, json, flag, lengths, numbers], bytes);
      });
    } else this.#transmit([envelope, json, flag, lengths, []], bytes);
  }

  accept(frame: string | Uint8Array): void {
    if (typeof frame === 'string') {
      this.#deliver(JSON.parse(frame) as MessageHead, []);
      return;
    }
    const view = new DataView(frame.buffer, frame.byteOffset, frame.byteLength);
    const number = view.getUint32(1);
    switch (view.getUint8(0)) {
      case MESSAGE: {
        const start = HEAD_BYTES + number;
        const head = JSON.parse(new TextDecoder().decode(frame.subarray(HEAD_BYTES, start))) as MessageHead;
        this.#deliver(head, split(frame, start, head[3]));
        return;
      }
      case PIECE:
        this.#acceptPiece(number, frame.subarray(HEAD_BYTES));
        return;
      case RECEIPT:
        this.#confirm(number);
        return;
      default:
        throw new TypeError('Malformed message');
    }
  }

  close(): void {
    this.#closed = true;
    for (const outgoing of this.#outgoing.values()) outgoing.goOn?.();
    this.#outgoing.clear();
    this.#incoming.clear();
  }

  #transmit(head: MessageHead, bytes: readonly Uint8Array[]): void {
    const text = JSON.stringify(head);
    if (bytes.length === 0) {
      this.#ports.transmit(text);
      return;
    }
    const json = new TextEncoder().encode(text);
    this.#ports.transmit(frameOf(MESSAGE, json.byteLength, [json, ...bytes]));
  }

  /** Answers false when the connection closed before the last piece. */
  async #sendPieces(numbers: readonly number[], texts: readonly unknown[]): Promise<boolean> {
    for (const [index, text] of texts.entries()) {
      const number = numbers[index] as number;
      const outgoing: Outgoing = { ahead: 0, goOn: null };
      this.#outgoing.set(number, outgoing);
      for (const piece of this.#ports.texts.pieces(text)) {
        if (outgoing.ahead >= PIECES_AHEAD) {
          await new Promise<void>((resolve) => {
            outgoing.goOn = resolve;
          });
          outgoing.goOn = null;
        }
        if (this.#closed) return false;
        outgoing.ahead++;
        this.#ports.transmit(frameOf(PIECE, number, [piece]));
      }
      this.#outgoing.delete(number);
    }
    return true;
  }

  #acceptPiece(number: number, piece: Uint8Array): void {
    let incoming = this.#incoming.get(number);
    if (!incoming) {
      incoming = { collector: this.#ports.texts.collect(), unconfirmed: 0 };
      this.#incoming.set(number, incoming);
    }
    incoming.collector.add(piece);
    if (++incoming.unconfirmed < PIECES_PER_RECEIPT) return;
    incoming.unconfirmed = 0;
    this.#ports.transmit(frameOf(RECEIPT, number, []));
  }

  #confirm(number: number): void {
    const outgoing = this.#outgoing.get(number);
    if (!outgoing) return;
    outgoing.ahead -= PIECES_PER_RECEIPT;
    outgoing.goOn?.();
  }

  #deliver([envelope, json, marked, , numbers]: MessageHead, bytes: readonly Uint8Array[]): void {
    const texts = numbers.map((number) => {
      const incoming = this.#incoming.get(number);
      this.#incoming.delete(number);
      // An empty text has no piece.
      return (incoming?.collector ?? this.#ports.texts.collect()).finish();
    });
    this.#ports.receive(envelope, marked ? unpackValue(json, bytes, texts) : json);
  }
}

function frameOf(kind: number, number: number, parts: readonly Uint8Array[]): Uint8Array<ArrayBuffer> {
  const length = parts.reduce((sum, part) => sum + part.byteLength, HEAD_BYTES);
  const frame = new Uint8Array(length);
  const view = new DataView(frame.buffer);
  view.setUint8(0, kind);
  view.setUint32(1, number);
  let at = HEAD_BYTES;
  for (const part of parts) {
    frame.set(part, at);
    at += part.byteLength;
  }
  return frame;
}

/** Copies, so that no value keeps the whole frame alive. */
function split(frame: Uint8Array, start: number, lengths: readonly number[]): Uint8Array[] {
  let at = start;
  return lengths.map((length) => {
    const part = new Uint8Array(frame.subarray(at, at + length));
    at += length;
    return part;
  });
}
