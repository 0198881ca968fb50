import { ARRIVED, BEGIN, countFrame, type Frame, HEAD_BYTES, readCount } from './frames.ts';
import { KEPT_BYTES, KEPT_FRAMES, PIECE_BYTES } from './limits.ts';

export type FrameSort = 'text' | 'bytes';
export type Transmit = (frame: Frame, as: FrameSort) => void;

interface Kept {
  readonly frame: Frame;
  readonly as: FrameSort;
  /** The stream's own memory that holds the frame, if it is a copy. */
  readonly room: Uint8Array<ArrayBuffer> | null;
}

const ROOM_BYTES = HEAD_BYTES + PIECE_BYTES;

/**
 * Frames that arrive once and in order although the socket below is lost and replaced, as when the browser's network
 * process dies. Each side keeps what it sent until the other says that it arrived, and begins a new socket with that.
 */
export class LastingStream {
  readonly #receive: (frame: string | Uint8Array) => void;
  /** Memory is used again, since it is fresh memory that makes large texts slow. */
  readonly #rooms: Uint8Array<ArrayBuffer>[] = [];
  #transmit: Transmit | null = null;
  #kept: Kept[] = [];
  /** How many frames were sent before the first kept one. */
  #confirmed = 0;
  #arrived = 0;
  /** How many of the next frames came over an earlier socket already. */
  #repeated = 0;
  #untoldFrames = 0;
  #untoldBytes = 0;

  constructor(receive: (frame: string | Uint8Array) => void) {
    this.#receive = receive;
  }

  /** The frame must stay as it is from now on. */
  send(frame: Frame, as: FrameSort): void {
    this.#keep({ frame, as, room: null });
  }

  /** For a piece whose memory the caller overwrites with the next. */
  sendCopy(piece: Uint8Array): void {
    const room = this.#rooms.pop() ?? new Uint8Array(ROOM_BYTES);
    room.set(piece);
    this.#keep({ frame: room.subarray(0, piece.length), as: 'bytes', room });
  }

  /** Goes on over a new socket. Nothing of an earlier one may be accepted afterwards. */
  attach(transmit: Transmit): void {
    this.#transmit = transmit;
    transmit(countFrame(BEGIN, this.#confirmed), 'bytes');
    for (const { frame, as } of this.#kept) transmit(frame, as);
  }

  detach(): void {
    this.#transmit = null;
  }

  accept(frame: string | Uint8Array): void {
    const kind = typeof frame === 'string' ? null : frame[0];
    if (kind === BEGIN) this.#repeated = this.#arrived - readCount(frame as Uint8Array);
    else if (kind === ARRIVED) this.#forget(readCount(frame as Uint8Array));
    else if (this.#repeated > 0) this.#repeated--;
    else {
      this.#count(frame.length);
      this.#receive(frame);
    }
  }

  #keep(kept: Kept): void {
    this.#kept.push(kept);
    this.#transmit?.(kept.frame, kept.as);
  }

  #count(bytes: number): void {
    this.#arrived++;
    this.#untoldBytes += bytes;
    if (++this.#untoldFrames < KEPT_FRAMES && this.#untoldBytes < KEPT_BYTES) return;
    this.#untoldFrames = 0;
    this.#untoldBytes = 0;
    this.#transmit?.(countFrame(ARRIVED, this.#arrived), 'bytes');
  }

  #forget(arrived: number): void {
    const done = this.#kept.splice(0, arrived - this.#confirmed);
    this.#confirmed += done.length;
    for (const { room } of done) if (room) this.#rooms.push(room);
  }
}
