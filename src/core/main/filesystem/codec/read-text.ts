import type { FileHandle } from 'node:fs/promises';

import { BulkText } from '#contracts/shared/shell/index.ts';
import type { FileEncoding } from '#contracts/shared/files/encodings.ts';
import type { FileTextForm } from '#contracts/shared/files/file-records.ts';
import { MAX_TEXT_FILE_BYTES } from '#contracts/shared/files/limits.ts';
import { CooperativeTask } from '#core/shared/lifecycle/cooperative-task.ts';

import { ImmediateChannel } from '../../platform/immediate-channel.ts';
import { boundedReadChunks, firstBytes } from '../reads/bounded-read.ts';
import { type ReadControl, checkControl } from '../reads/read-control.ts';
import { PieceDecoder } from './piece-decoder.ts';
import { TextSurvey } from './text-survey.ts';
import { Utf8Pieces } from './utf8-pieces.ts';

/** A text as it was found in a file, still in the file's bytes. */
export interface FoundText {
  readonly form: FileTextForm;
  readonly chunks: readonly Uint8Array[];
}

/** Decoding a piece takes some hundredths of a millisecond; the clock ends the slice. */
const PIECES_PER_SLICE = 256;

/** Settles how the first bytes of a file are read without keeping them: for files that are sent on later. */
export async function surveyFile(
  handle: FileHandle,
  bytes: number,
  control: ReadControl,
  encoding?: FileEncoding,
): Promise<FileTextForm> {
  const survey = new TextSurvey(encoding);
  for await (const chunk of firstBytes(boundedReadChunks(handle, MAX_TEXT_FILE_BYTES, control, 1), bytes)) {
    control.signal?.throwIfAborted();
    survey.add(chunk);
  }
  return survey.finish();
}

/** Reads a whole text file. The caller vouches that the file stays the same meanwhile. */
export async function readDecodedFile(
  handle: FileHandle,
  maxBytes: number,
  control: ReadControl,
  encoding?: FileEncoding,
): Promise<FoundText> {
  const survey = new TextSurvey(encoding);
  const chunks: Uint8Array[] = [];
  for await (const chunk of boundedReadChunks(handle, maxBytes, control)) {
    control.signal?.throwIfAborted();
    survey.add(chunk);
    chunks.push(chunk);
  }
  return { form: survey.finish(), chunks };
}

/** The text as one string. One of many megabytes holds the host for a while: prefer {@link foundBulkText}. */
export async function foundString({ form, chunks }: FoundText, control: ReadControl): Promise<string> {
  const decoder = new PieceDecoder(form.encoding, 'lenient');
  const parts = await eachPiece(chunks, control, (chunk) => decoder.decode(chunk));
  return [...parts, decoder.finish()].join('');
}

/** The text in the pieces in which it travels to a window. */
export async function foundBulkText({ form, chunks }: FoundText, control: ReadControl): Promise<BulkText> {
  const utf8 = new Utf8Pieces(form);
  const pieces = await eachPiece(chunks, control, (chunk) => utf8.add(chunk));
  return new BulkText([...pieces, ...utf8.finish()]);
}

/** Collects what the chunks are turned into, letting other work run in between. */
async function eachPiece<Piece>(
  chunks: readonly Uint8Array[],
  control: ReadControl,
  piecesOf: (chunk: Uint8Array) => Iterable<Piece>,
): Promise<Piece[]> {
  const pieces: Piece[] = [];
  const task = new CooperativeTask(PIECES_PER_SLICE, ImmediateChannel);
  try {
    for (const chunk of chunks) {
      for (const piece of piecesOf(chunk)) {
        pieces.push(piece);
        const pause = task.checkpoint();
        if (pause === undefined) continue;
        await pause;
        checkControl(control);
      }
    }
  } finally {
    task.close();
  }
  return pieces;
}
