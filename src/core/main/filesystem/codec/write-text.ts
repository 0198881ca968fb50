/*
 * Carries a long text to disk as a stream: the encoder's pieces are checked, counted and hashed
 * one by one as the atomic writer pulls them, so no whole encoded copy is built here. Size and
 * revision grow as a side effect of that pull and are complete only once the write has resolved.
 * Cancellation and the deadline are tested at the start, at each piece and again before
 * publication.
 */
import { createHash } from 'node:crypto';

import { type LongText, textBytes } from '#contracts/shared/channels/long-text.ts';
import type { FileEncoding } from '#contracts/shared/files/encodings.ts';
import type { WrittenFile } from '#contracts/shared/files/file-records.ts';

import { fileTooLargeError } from '../displayable-error.ts';
import { type AtomicWriteOptions, atomicWriteTextFile } from '../durable/atomic-write.ts';
import { fileError } from '../file-errors.ts';
import { type ReadControl, checkControl } from '../reads/read-control.ts';
import { type TextEncoding, encodedPieces, leastBytes } from './encode-text.ts';

export interface TextWriteOptions extends Omit<TextEncoding, 'encoding'> {
  /** "utf8" without it. */
  readonly encoding?: FileEncoding | undefined;
  /** The time, in milliseconds since 1970, from which on nothing must be published. */
  readonly publishBefore?: number | undefined;
}

export interface TextWriteIo extends AtomicWriteOptions {
  readonly maxBytes: number;
  readonly control: ReadControl;
}

/** Replaces a text file atomically, encoding and hashing it piece by piece on its way to the disk. */
export async function writeTextFile(
  path: string,
  text: LongText,
  { encoding = 'utf8', eol, allowLossyEncoding, publishBefore }: TextWriteOptions,
  { maxBytes, control, ...options }: TextWriteIo,
): Promise<WrittenFile> {
  const checkWanted = (): void => {
    checkControl(control);
    checkDeadline(publishBefore);
  };
  checkWanted();
  const form = { encoding, eol, allowLossyEncoding };
  // Before anything of it takes room on the disk.
  if (textBytes(text) > maxBytes && leastBytes(text, form) > maxBytes) throw fileTooLargeError(maxBytes);
  const hash = createHash('sha256');
  let size = 0;
  const bytes = function* (): Generator<Uint8Array, void> {
    for (const piece of encodedPieces(text, form)) {
      checkWanted();
      size += piece.length;
      // The piece at hand is counted already, so exactly maxBytes still passes. The throw reaches
      // the atomic writer as it asks for a piece; it then removes its temporary and leaves the
      // target alone.
      if (size > maxBytes) throw fileTooLargeError(maxBytes);
      hash.update(piece);
      yield piece;
    }
  };
  await atomicWriteTextFile(path, bytes(), {
    ...options,
    // Placed after the spread, this replaces the caller's own check, which must therefore be
    // called from here.
    beforePublish: () => {
      checkWanted();
      options.beforePublish?.();
    },
  });
  return { contentRevision: hash.digest('hex'), size };
}

export function checkDeadline(publishBefore: number | undefined): void {
  // The limit itself is too late: with publishBefore 1000, a clock at 999 passes and one at 1000
  // fails.
  if (publishBefore !== undefined && Date.now() >= publishBefore) {
    throw fileError('ETIMEDOUT', 'File edit deadline elapsed');
  }
}
