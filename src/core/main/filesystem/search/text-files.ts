import { closeSync, fstatSync, openSync, readSync, realpathSync } from 'node:fs';
import { join } from 'node:path';
import { SAFE_READ_FLAGS } from '../reads/authorized-open.ts';
import { BINARY_PROBE_BYTES, MAX_FILE_BYTES } from './limits.ts';
import { errorCode } from '../file-errors.ts';
import type { DirectoryFiles } from './walk.ts';

export interface TextFile {
  readonly path: string;
  readonly text: string;
  /** Only until the next file is read. */
  readonly bytes: Buffer;
}

export type LeftOut = (path: string, error: unknown) => void;

/**
 * Reads the text files of walked directories, one after another into the same memory. It blocks its
 * thread: a search opens tens of thousands of files, and waiting for each would take far longer.
 */
export class TextFileReader {
  /** Files that were left out for their size. */
  tooLarge = 0;
  readonly #buffer = Buffer.allocUnsafeSlow(MAX_FILE_BYTES + 1);
  readonly #leftOut: LeftOut | undefined;

  /** `leftOut` hears of each file that can't be read. */
  constructor(leftOut?: LeftOut) {
    this.#leftOut = leftOut;
  }

  *read({ directory, shownAs, names }: DirectoryFiles): Generator<TextFile, void, void> {
    // Somebody may put a link in place of a directory while the walk goes on.
    if (!isWhereItSays(directory)) return;
    for (const name of names) {
      const path = join(shownAs, name);
      const bytes = this.#readBytes(join(directory, name), path);
      if (bytes && !isBinary(bytes)) yield { path, text: decodeText(bytes), bytes };
    }
  }

  /** Nothing for a file that is gone, no longer a file, may not be read or is too large. */
  #readBytes(path: string, shownAs: string): Buffer | undefined {
    let descriptor: number | undefined;
    try {
      descriptor = openSync(path, SAFE_READ_FLAGS);
      const status = fstatSync(descriptor);
      if (!status.isFile()) return undefined;
      let length = status.size <= MAX_FILE_BYTES ? 0 : status.size;
      while (length <= MAX_FILE_BYTES) {
        const room = this.#buffer.length - length;
        const read = readSync(descriptor, this.#buffer, length, room, length);
        length += read;
        // A file gives less than it was asked for only at its end.
        if (read < room) return this.#buffer.subarray(0, length);
      }
      this.tooLarge += 1;
      return undefined;
    } catch (error) {
      if (errorCode(error) !== 'ENOENT') this.#leftOut?.(shownAs, error);
      return undefined;
    } finally {
      if (descriptor !== undefined) closeSync(descriptor);
    }
  }
}

function isBinary(bytes: Buffer): boolean {
  return bytes.subarray(0, BINARY_PROBE_BYTES).includes(0);
}

/** Without the byte-order mark, which is no part of the first line. */
function decodeText(bytes: Buffer): string {
  const hasMark = bytes[0] === 0xef && bytes[1] === 0xbb && bytes[2] === 0xbf;
  return bytes.toString('utf8', hasMark ? 3 : 0);
}

function isWhereItSays(directory: string): boolean {
  try {
    return realpathSync.native(directory) === directory;
  } catch {
    return false;
  }
}
