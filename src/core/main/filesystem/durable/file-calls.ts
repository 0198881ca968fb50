import {
  type BigIntStats,
  closeSync,
  fchmodSync,
  fchownSync,
  fsync,
  fsyncSync,
  lstatSync,
  openSync,
  readdirSync,
  readlinkSync,
  renameSync,
  statSync,
  unlinkSync,
  writevSync,
} from 'node:fs';
import { open, readdir, rename, unlink } from 'node:fs/promises';
import { setTimeout as delay } from 'node:timers/promises';
import { promisify } from 'node:util';

/**
 * A procedure over the file system that yields what it waits for. {@link runNow} drives it synchronously and
 * {@link runLater} asynchronously, so that both forms of a write are one text.
 */
export type FileSteps<Result> = Generator<unknown, Result, never>;

type Answer<Value> = Value | Promise<Value>;

/** An open file that is being written. */
export interface WritableFile {
  write(pieces: readonly Uint8Array[]): Answer<void>;
  setMode(mode: number): Answer<void>;
  setOwner(userId: number, groupId: number): Answer<void>;
  flush(): Answer<void>;
  close(): Answer<void>;
}

/** The file-system calls of durable writes. The synchronous set answers values, the other one promises. */
export interface FileCalls {
  status(path: string): Answer<BigIntStats>;
  linkStatus(path: string): Answer<BigIntStats>;
  readLink(path: string): Answer<string>;
  names(directory: string): Answer<string[]>;
  open(path: string, flags: string, mode?: number): Answer<WritableFile>;
  /** After it a crash can't undo a rename or removal in the directory. */
  flushDirectory(directory: string): Answer<void>;
  rename(from: string, to: string): Answer<void>;
  remove(path: string): Answer<void>;
  wait(milliseconds: number): Answer<void>;
}

/** Waits for one call inside a procedure. */
export function* settled<Value>(answer: Answer<Value>): FileSteps<Value> {
  return (yield answer) as Value;
}

export function runNow<Result>(steps: FileSteps<Result>): Result {
  let step = steps.next(undefined as never);
  while (step.done !== true) step = steps.next(step.value as never);
  return step.value;
}

export async function runLater<Result>(steps: FileSteps<Result>): Promise<Result> {
  let step = steps.next(undefined as never);
  while (step.done !== true) {
    let value: unknown;
    try {
      value = await step.value;
    } catch (error) {
      step = steps.throw(error);
      continue;
    }
    step = steps.next(value as never);
  }
  return step.value;
}

/** These take microseconds, a turn through the thread pool a hundred times that. */
const looks = {
  status: (path) => statSync(path, { bigint: true }),
  linkStatus: (path) => lstatSync(path, { bigint: true }),
  readLink: (path) => readlinkSync(path),
} satisfies Pick<FileCalls, 'status' | 'linkStatus' | 'readLink'>;

export const laterCalls: FileCalls = {
  ...looks,
  names: (directory) => readdir(directory),
  async open(path, flags, mode) {
    const handle = await open(path, flags, mode);
    return {
      async write(pieces) {
        let rest = pieces;
        while (rest.length > 0) {
          const { bytesWritten } = await handle.writev(rest);
          rest = unwritten(rest, bytesWritten);
        }
      },
      setMode: (bits) => fchmodSync(handle.fd, bits),
      setOwner: (userId, groupId) => fchownSync(handle.fd, userId, groupId),
      flush: () => handle.sync(),
      close: () => handle.close(),
    };
  },
  async flushDirectory(directory) {
    const descriptor = openSync(directory, 'r');
    try {
      await promisify(fsync)(descriptor);
    } finally {
      closeSync(descriptor);
    }
  },
  rename: (from, to) => rename(from, to),
  remove: (path) => unlink(path),
  wait: (milliseconds) => delay(milliseconds),
};

export const nowCalls: FileCalls = {
  ...looks,
  names: (directory) => readdirSync(directory),
  open(path, flags, mode) {
    const descriptor = openSync(path, flags, mode);
    return {
      write(pieces) {
        let rest = pieces;
        while (rest.length > 0) rest = unwritten(rest, writevSync(descriptor, rest));
      },
      setMode: (bits) => fchmodSync(descriptor, bits),
      setOwner: (userId, groupId) => fchownSync(descriptor, userId, groupId),
      flush: () => fsyncSync(descriptor),
      close: () => closeSync(descriptor),
    };
  },
  flushDirectory(directory) {
    const descriptor = openSync(directory, 'r');
    try {
      fsyncSync(descriptor);
    } finally {
      closeSync(descriptor);
    }
  },
  rename: (from, to) => renameSync(from, to),
  remove: (path) => unlinkSync(path),
  wait: sleep,
};

/** Blocks the thread without spinning. */
export function sleep(milliseconds: number): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, milliseconds);
}

/** A full disk or a signal may cut a write short; the system tells the rest only on the next try. */
function unwritten(pieces: readonly Uint8Array[], bytesWritten: number): readonly Uint8Array[] {
  let left = bytesWritten;
  for (const [index, piece] of pieces.entries()) {
    if (left < piece.length) return [piece.subarray(left), ...pieces.slice(index + 1)];
    left -= piece.length;
  }
  return [];
}
