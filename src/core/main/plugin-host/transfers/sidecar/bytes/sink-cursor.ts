/*
 * Feeds numbered pieces to a sink in strict order and makes a repeat of the latest one harmless.
 * Pieces run from 0, and the seal must carry the number after the last piece. The sink checks
 * sizes and the digest.
 */
import { hash } from 'node:crypto';
import type { TransferSeal } from '../contract.ts';
import { transferFault } from '../errors.ts';
import { isSequence } from './credit-cursor.ts';
import type { TransferSink } from './sink.ts';

/** A sink for numbered pieces. The last one may come again: its answer may have been lost on the way. */
export class PluginTransferSinkCursor {
  readonly #sink: TransferSink;
  #next = 0;
  #total = 0;
  /**
   * A hash is enough to recognise a repeat, so the chunk itself need not be kept.
   */
  #last: { readonly sequence: number; readonly fingerprint: string } | undefined;
  #seal: TransferSeal | undefined;

  constructor(sink: TransferSink) {
    this.#sink = sink;
  }

  write(sequence: number, chunk: Uint8Array): number {
    // Once sealed, even a repeat of the last piece is refused.
    if (!isSequence(sequence) || this.#seal) throw transferFault('transfer_sequence_invalid');
    const fingerprint = hash('sha256', chunk);
    // A repeat is not written again: it gets the same total, provided that its bytes are the same.
    if (this.#last?.sequence === sequence) {
      if (this.#last.fingerprint !== fingerprint) throw transferFault('transfer_replay_changed');
      return this.#total;
    }
    if (sequence !== this.#next) throw transferFault('transfer_sequence_invalid');
    this.#total = this.#sink.write(chunk);
    this.#last = { sequence, fingerprint };
    this.#next += 1;
    return this.#total;
  }

  seal(sequence: number, bytes: number, digest: string): TransferSeal {
    if (sequence !== this.#next) throw transferFault('transfer_sequence_invalid');
    if (this.#seal && (this.#seal.bytes !== bytes || this.#seal.digest !== digest)) {
      throw transferFault('transfer_replay_changed');
    }
    // A second seal with equal values gets the first answer, because the sink itself would refuse
    // to seal twice.
    return (this.#seal ??= this.#sink.seal(bytes, digest));
  }

  verifiedSeal(): TransferSeal | undefined {
    return this.#sink.verifiedSeal();
  }

  transferredBytes(): number {
    return this.#total;
  }

  close(): void {
    this.#sink.close();
  }
}
