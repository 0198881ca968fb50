/*
 * Hands out a leased source piece by piece, in strict order from 0, and remembers the latest
 * answer for a retry. The lease does the reading, hashing and sealing, while the cursor only keeps
 * the order and the count.
 */
import { transferFault } from '../errors.ts';
import type { TransferSeal } from '../contract.ts';
import type { TransferSourceLease } from './source-lease.ts';

export interface TransferCreditAnswer {
  readonly sequence: number;
  /** Empty at the end of the source. */
  readonly chunk: Uint8Array;
}

/**
 * Refuses NaN, fractions and negative numbers, so a header that could not be parsed fails here
 * too.
 */
export function isSequence(value: number): boolean {
  return Number.isSafeInteger(value) && value >= 0;
}

/** A source as numbered pieces. Only the last one can be had again: its answer may have been lost on the way. */
export class PluginTransferCreditCursor {
  readonly #lease: Pick<TransferSourceLease, 'read' | 'seal'>;
  #next = 0;
  #bytes = 0;
  #last: { readonly credit: number; readonly answer: TransferCreditAnswer } | undefined;
  #isClosed = false;

  constructor(lease: Pick<TransferSourceLease, 'read' | 'seal'>) {
    this.#lease = lease;
  }

  read(sequence: number, credit: number): TransferCreditAnswer {
    this.#assertOpen();
    if (!isSequence(sequence)) throw transferFault('transfer_sequence_invalid');
    // After `read(0, 9)`, a second `read(0, 9)` gets the same answer and leaves the lease alone.
    // `read(0, 5)` is refused, as the piece was cut for 9.
    if (this.#last?.answer.sequence === sequence) {
      if (this.#last.credit !== credit) throw transferFault('transfer_credit_replay_mismatch');
      return this.#last.answer;
    }
    if (sequence !== this.#next) throw transferFault('transfer_sequence_invalid');
    // The lease may throw. Nothing has moved by then, so `#next` still names this piece.
    const answer = Object.freeze({ sequence, chunk: this.#lease.read(credit) });
    this.#bytes += answer.chunk.length;
    this.#last = { credit, answer };
    this.#next += 1;
    return answer;
  }

  seal(): TransferSeal {
    this.#assertOpen();
    return this.#lease.seal();
  }

  transferredBytes(): number {
    return this.#bytes;
  }

  /**
   * Lets go of the last chunk. The lease stays open and is its owner's to close.
   */
  close(): void {
    this.#isClosed = true;
    this.#last = undefined;
  }

  #assertOpen(): void {
    if (this.#isClosed) throw transferFault('transfer_credit_closed');
  }
}
