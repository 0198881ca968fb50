import {
  type Announcement,
  binaryFrame,
  type Frame,
  HEAD_BYTES,
  MESSAGE,
  PIECE,
  readHead,
  readAnnouncement,
  RECEIPT,
  splitBytes,
} from './frames.ts';
import { PIECES_A_RECEIPT, PIECES_AHEAD } from './limits.ts';
import { packValue, unpackValue } from './values.ts';

/** What a message is about, before its value. */
export type Envelope = readonly (string | number)[];

/** How one side keeps its long texts. */
export interface TextStore {
  /** Whether a value is a long text, to be sent ahead in pieces. */
  isText(value: unknown): boolean;
  /** Such a value as one string. */
  whole(text: unknown): string;
  /** Its pieces, made when they are asked for. Those of one batch may be overwritten by the next. */
  pieces(text: unknown, number: number): Iterable<Batch>;
  /** Collects a text that arrives. */
  collect(): TextCollector;
}

/** Pieces that leave together, at most `PIECES_A_RECEIPT` of them. */
export interface Batch {
  /** Whole binary frames, or UTF-8 to be sent as text behind the announcement. */
  readonly pieces: readonly Uint8Array<ArrayBuffer>[];
  readonly announcement: string | null;
}

export interface TextCollector {
  /** A piece in the form in which it came. */
  add(piece: string | Uint8Array): void;
  /** The value that stands for the complete text. */
  finish(): unknown;
}

export interface LinkPorts {
  readonly texts: TextStore;
  transmit(frame: Frame, as: 'text' | 'bytes'): void;
  /** `texts` are the long ones in the value. */
  receive(envelope: Envelope, value: unknown, texts: readonly unknown[]): void;
}

interface Outgoing {
  ahead: number;
  goOn: (() => void) | null;
}

interface Incoming {
  readonly text: TextCollector;
  unconfirmed: number;
}

type Message = readonly [
  envelope: Envelope,
  json: unknown,
  marked: 0 | 1,
  byteLengths: readonly number[],
  /** Negative where the text is to arrive as a string. */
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
  /** Settles when the last long text sent "in turn" has left. */
  #turn: Promise<void> = Promise.resolve();
  /** The same for messages sent "in order", and how many of them wait to leave. */
  #order: Promise<void> = Promise.resolve();
  #waiting = 0;
  /** The pieces that come next. */
  #announced: Announcement = { text: 0, count: 0, isConfirmed: false };
  #closed = false;

  constructor(ports: LinkPorts) {
    this.#ports = ports;
  }

  /**
   * Sends long texts in pieces ahead of the message. Messages sent "in turn" that have any keep their order among
   * themselves. All that are sent "in order" do, and their long texts arrive as strings. Throws at once for a value that
   * can't be sent.
   */
  send(envelope: Envelope, value: unknown, long: 'in pieces' | 'in turn' | 'in order'): void {
    const { isText } = this.#ports.texts;
    const { json, marked, bytes, texts } = packValue(value, isText);
    const flag = marked ? 1 : 0;
    const lengths = bytes.map((one) => one.byteLength);
    const isInOrder = long === 'in order';
    if (texts.length === 0 && !(isInOrder && this.#waiting > 0)) {
      this.#transmit([envelope, json, flag, lengths, []], bytes);
      return;
    }
    const numbers = texts.map(() => ++this.#lastText);
    const go = async (): Promise<void> => {
      const isComplete = await this.#sendPieces(numbers, texts);
      if (isInOrder) this.#waiting--;
      const named = isInOrder ? numbers.map((number) => -number) : numbers;
      if (isComplete) this.#transmit([envelope, json, flag, lengths, named], bytes);
    };
    if (isInOrder) {
      this.#waiting++;
      this.#order = this.#order.then(go, go);
    } else if (long === 'in turn') this.#turn = this.#turn.then(go);
    else void go();
  }

  accept(frame: string | Uint8Array): void {
    if (typeof frame === 'string') {
      const { text, count, isConfirmed } = this.#announced;
      if (count > 0) {
        this.#announced = { text, count: count - 1, isConfirmed };
        this.#acceptPiece(text, frame, isConfirmed);
        return;
      }
      const announcement = readAnnouncement(frame);
      if (announcement) this.#announced = announcement;
      else this.#deliver(JSON.parse(frame) as Message, []);
      return;
    }
    const { kind, number } = readHead(frame);
    if (kind === MESSAGE) {
      const start = HEAD_BYTES + number;
      const message = JSON.parse(new TextDecoder().decode(frame.subarray(HEAD_BYTES, start))) as Message;
      this.#deliver(message, splitBytes(frame, start, message[3]));
    } else if (kind === PIECE) this.#acceptPiece(number, frame.subarray(HEAD_BYTES), true);
    else if (kind === RECEIPT) this.#confirm(number);
    else throw new TypeError('Malformed message');
  }

  close(): void {
    this.#closed = true;
    for (const outgoing of this.#outgoing.values()) outgoing.goOn?.();
    this.#outgoing.clear();
    this.#incoming.clear();
  }

  #transmit(message: Message, bytes: readonly Uint8Array[]): void {
    const text = JSON.stringify(message);
    if (bytes.length === 0) {
      this.#ports.transmit(text, 'text');
      return;
    }
    const json = new TextEncoder().encode(text);
    this.#ports.transmit(binaryFrame(MESSAGE, json.byteLength, [json, ...bytes]), 'bytes');
  }

  /** Answers false when the connection closed before the last piece. */
  async #sendPieces(numbers: readonly number[], texts: readonly unknown[]): Promise<boolean> {
    for (const [index, text] of texts.entries()) {
      const number = numbers[index] as number;
      const outgoing: Outgoing = { ahead: 0, goOn: null };
      this.#outgoing.set(number, outgoing);
      for (const { announcement, pieces } of this.#ports.texts.pieces(text, number)) {
        while (outgoing.ahead + pieces.length > PIECES_AHEAD && !this.#closed) {
          await new Promise<void>((resolve) => {
            outgoing.goOn = resolve;
          });
        }
        if (this.#closed) return false;
        if (announcement !== null) this.#ports.transmit(announcement, 'text');
        for (const piece of pieces) this.#ports.transmit(piece, announcement === null ? 'bytes' : 'text');
        outgoing.ahead += pieces.length;
      }
      this.#outgoing.delete(number);
    }
    return !this.#closed;
  }

  #acceptPiece(number: number, piece: string | Uint8Array, isConfirmed: boolean): void {
    const incoming = this.#incoming.get(number) ?? { text: this.#ports.texts.collect(), unconfirmed: 0 };
    this.#incoming.set(number, incoming);
    incoming.text.add(piece);
    if (!isConfirmed || ++incoming.unconfirmed < PIECES_A_RECEIPT) return;
    incoming.unconfirmed = 0;
    this.#ports.transmit(binaryFrame(RECEIPT, number, []), 'bytes');
  }

  #confirm(number: number): void {
    const outgoing = this.#outgoing.get(number);
    if (!outgoing) return;
    outgoing.ahead -= PIECES_A_RECEIPT;
    outgoing.goOn?.();
  }

  #deliver([envelope, json, marked, , numbers]: Message, bytes: readonly Uint8Array[]): void {
    const texts = numbers.map((named) => {
      const number = Math.abs(named);
      // An empty text has no piece.
      const text = (this.#incoming.get(number)?.text ?? this.#ports.texts.collect()).finish();
      this.#incoming.delete(number);
      return named < 0 ? this.#ports.texts.whole(text) : text;
    });
    this.#ports.receive(envelope, marked ? unpackValue(json, bytes, texts) : json, texts);
  }
}
