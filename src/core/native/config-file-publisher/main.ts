/**
 * Changes two names of one directory in a single step, which Node itself can't: it exchanges them, or renames one only
 * where nothing stands. A process of its own, since a mistake in a call of the system's library ends the process.
 */
import { closeSync, constants, fstatSync, fsyncSync, lstatSync, openSync, readFileSync, writeSync } from 'node:fs';
import path from 'node:path';
import {
  CONFIG_FILE_PUBLISHER_PROTOCOL,
  type ConfigFilePublisherFrame,
  fileIdentityOf,
  frameBody,
  frameOf,
} from './wire.ts';

/**
 * Both names are looked up in the one directory that the descriptor holds open, so a directory
 * renamed meanwhile can't split the pair.
 */
type Rename = (directory: number, from: string, to: string, exchanges: boolean) => number;

const isMac = process.platform === 'darwin';
/**
 * Taken from the running system, since the numbers differ: ENOTSUP is 45 on macOS and 95 on Linux.
 */
const { EEXIST, EINVAL, ENOENT, ENOSYS, ENOTSUP, EXDEV } = process.getBuiltinModule('node:os').constants.errno;

/** Answers 0, or the system's number of the error. */
function systemRename(): Rename {
  const ffi = process.getBuiltinModule('node:ffi');
  const rename = { arguments: ['int32', 'string', 'int32', 'string', 'uint32'], return: 'int32' } as const;
  const errorPlace = { arguments: [], return: 'pointer' } as const;
  // Null opens what the process has loaded already, the C library included. An exception from
  // these lookups reaches `answerTo` before anything is renamed, and becomes
  // `platform_unavailable`.
  const library = ffi.dlopen(null).lib;
  const call = library.getFunction(isMac ? 'renameatx_np' : 'renameat2', rename);
  const place = library.getFunction(isMac ? '__error' : '__errno_location', errorPlace);
  const [exchange, noReplace] = isMac ? [2, 4] : [2, 1];
  // Asked for first: nothing may run between the call and the look at its error.
  const errorNumber = place();
  return (directory, from, to, exchanges) =>
    call(directory, from, directory, to, exchanges ? exchange : noReplace) === 0 ? 0 : ffi.getInt32(errorNumber);
}

function isFrame(value: unknown): value is ConfigFilePublisherFrame {
  const frame = value as ConfigFilePublisherFrame | null;
  // A name must be a single path component, or it could lead out of the directory: "a/b" and ".."
  // fail, "settings.json" passes. A NUL would cut the string short in the system call.
  const isName = (name: unknown): boolean =>
    typeof name === 'string' && name !== '' && name !== '.' && name !== '..' && !/[/\0]/.test(name);
  return (
    frame !== null &&
    typeof frame === 'object' &&
    frame.protocol === CONFIG_FILE_PUBLISHER_PROTOCOL &&
    (frame.operation === 'exchange' || frame.operation === 'create-no-replace') &&
    typeof frame.directory === 'string' &&
    path.isAbsolute(frame.directory) &&
    !frame.directory.includes('\0') &&
    isName(frame.targetName) &&
    isName(frame.imageName) &&
    frame.targetName !== frame.imageName
  );
}

/** Only regular files are renamed. */
function entryAt(file: string): 'absent' | 'file' | 'other' {
  // It looks at the entry itself and doesn't follow a link, so a symbolic link is "other", even
  // one that leads nowhere.
  const status = lstatSync(file, { throwIfNoEntry: false });
  if (!status) return 'absent';
  return status.isFile() ? 'file' : 'other';
}

/**
 * Bytes and status come from one descriptor, so they describe the same file even if the name is
 * given to another meanwhile. O_NOFOLLOW fails on a symbolic link, and O_NONBLOCK keeps a named
 * pipe from holding up the open.
 */
function identityAt(file: string): object {
  let descriptor: number;
  try {
    descriptor = openSync(file, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK);
  } catch (error) {
    // An ordinary result after `create-no-replace`: the image's old name is then empty.
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return { state: 'absent' };
    throw error;
  }
  try {
    const bytes = readFileSync(descriptor);
    return { state: 'present', identity: fileIdentityOf(fstatSync(descriptor, { bigint: true }), bytes) };
  } finally {
    closeSync(descriptor);
  }
}

/**
 * Gives the precise reason before anything changes. A missing image comes first: an exchange with
 * both names absent answers `image_absent`. The entries may still change before the rename, whose
 * own error then decides.
 */
function refusalBefore({ operation, directory, targetName, imageName }: ConfigFilePublisherFrame): string | null {
  const image = entryAt(path.join(directory, imageName));
  const target = entryAt(path.join(directory, targetName));
  if (image === 'absent') return 'image_absent';
  if (operation === 'exchange' && target === 'absent') return 'target_absent';
  if (operation === 'create-no-replace' && target !== 'absent') return 'target_exists';
  return image === 'other' || target === 'other' ? 'entry_unsupported' : null;
}

function refusalOf(errorNumber: number): string {
  if (errorNumber === EEXIST) return 'target_exists';
  // `refusalBefore` has just seen the entries it needs, so one that is missing now went away in
  // between.
  if (errorNumber === ENOENT) return 'stale';
  if (errorNumber === EXDEV) return 'different_filesystem';
  return [EINVAL, ENOSYS, ENOTSUP].includes(errorNumber) ? 'primitive_unavailable' : 'io';
}

function answerTo(frame: unknown): object {
  if (!isFrame(frame)) return { operation: '', outcome: 'refused', code: 'invalid_request' };
  const { operation, directory, targetName, imageName } = frame;
  const refused = (code: string): object => ({ operation, outcome: 'refused', code });
  let rename: Rename;
  try {
    rename = systemRename();
  } catch {
    return refused('platform_unavailable');
  }
  // Divides the failures: before the rename an exception means that nothing changed, after it the
  // names have moved already.
  let isRenamed = false;
  try {
    const descriptor = openSync(directory, constants.O_RDONLY | constants.O_DIRECTORY);
    const before = refusalBefore(frame);
    if (before) return refused(before);
    const errorNumber = rename(descriptor, imageName, targetName, operation === 'exchange');
    if (errorNumber !== 0) return refused(refusalOf(errorNumber));
    isRenamed = true;
    // Flushes the directory, so that the new names are on disk before success is reported.
    fsyncSync(descriptor);
    // Read back after the rename. After an exchange the image's name holds the former target;
    // after `create-no-replace` it is normally absent.
    const receipt = {
      actualTarget: identityAt(path.join(directory, targetName)),
      actualDisplaced: identityAt(path.join(directory, imageName)),
    };
    return { operation, outcome: 'published', receipt };
  } catch {
    return isRenamed ? { operation, outcome: 'outcome-unknown', code: 'io' } : refused('io');
  }
}

/**
 * One request for each process: input is read to its end, and a malformed frame arrives as null,
 * which is answered with `invalid_request`.
 */
const answer = frameOf({ protocol: CONFIG_FILE_PUBLISHER_PROTOCOL, ...answerTo(frameBody(readFileSync(0))) });
// A single write may take fewer bytes than it was offered, so it goes on from where the last one
// stopped.
for (let written = 0; written < answer.length;) written += writeSync(1, answer, written);
