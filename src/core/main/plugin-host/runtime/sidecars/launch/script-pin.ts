/** Stands for the admitted script of a sidecar from just before its start until just after. */
import { createHash } from 'node:crypto';
import { closeSync, constants, fstatSync, lstatSync, openSync, readSync, type BigIntStats } from 'node:fs';
import { dirname } from 'node:path';
import { SAFE_READ_FLAGS } from '../../../../filesystem/reads/authorized-open.ts';
import { PluginSidecarLaunchError, privateEntry } from '../../../packages/installation/sidecar-launch-cache.ts';
import { HASH_CHUNK_BYTES, MAX_PROC_CMDLINE_BYTES, MAX_SCRIPT_BYTES } from '../limits.ts';

/**
 * `unavailable` means that the command line could not be read, not that it differed: a difference
 * throws, so no fact is made of it.
 */
export interface SidecarLaunchFact {
  readonly pid: number | undefined;
  readonly backend: 'windows-native-held-script' | 'node-child-script';
  readonly digest: string;
  readonly commandLine: 'matched' | 'unavailable';
}

/**
 * Nearly every failure of a pin ends in this one error; `acquire` keeps the particular reason as
 * its cause.
 */
const changed = (): Error => new PluginSidecarLaunchError('sidecar_digest_changed', 'sidecar_digest_changed');

/** Of the file that was opened, whatever happens to its path meanwhile. */
export function digestDescriptor(descriptor: number, size: number): string {
  // The condition is written as a negation so that NaN, which fails both comparisons, is refused
  // too. Size 0 passes and gives the digest of no bytes.
  if (!(size >= 0 && size <= MAX_SCRIPT_BYTES)) throw changed();
  const digest = createHash('sha256');
  const chunk = Buffer.allocUnsafe(Math.min(size, HASH_CHUNK_BYTES));
  for (let position = 0; position < size;) {
    // Reads may come back short, so the position moves by what was really read. A file of 2.5 MiB
    // takes at least three reads, the last asking for 0.5 MiB. Bytes appended beyond `size` are
    // not hashed.
    const read = readSync(descriptor, chunk, 0, Math.min(chunk.length, size - position), position);
    // The file has shrunk since its size was taken. Without this the position would stand still
    // and the loop would not end.
    if (read === 0) throw changed();
    digest.update(chunk.subarray(0, read));
    position += read;
  }
  return digest.digest('hex');
}

function commandLineOf(pid: number): string[] | null {
  let descriptor: number | undefined;
  try {
    descriptor = openSync(`/proc/${pid}/cmdline`, constants.O_RDONLY | constants.O_NOFOLLOW);
    // One byte more than the limit shows an overlong command line: 65,537 bytes read means null,
    // where a cut list could lack the script and look like a mismatch.
    const bytes = Buffer.alloc(MAX_PROC_CMDLINE_BYTES + 1);
    const read = readSync(descriptor, bytes);
    // Linux separates the arguments with NUL characters. An ended process that is not yet reaped
    // reads as empty, which counts as unknown.
    return read === 0 || read > MAX_PROC_CMDLINE_BYTES ? null : bytes.toString('utf8', 0, read).split('\0');
  } catch {
    return null;
  } finally {
    if (descriptor !== undefined) closeSync(descriptor);
  }
}

/** Throws when the process is seen to run something else. */
export function commandLineFact(pid: number | undefined, scriptPath: string): SidecarLaunchFact['commandLine'] {
  const isKnowable = process.platform === 'linux' && pid !== undefined && Number.isSafeInteger(pid) && pid > 0;
  const words = isKnowable ? commandLineOf(pid) : null;
  if (words === null) return 'unavailable';
  // A whole argument must equal the path, so `scriptPath` has to be the very string that was
  // passed to the child.
  if (words.includes(scriptPath)) return 'matched';
  throw new PluginSidecarLaunchError('sidecar_loaded_image_mismatch', 'sidecar_loaded_image_mismatch');
}

/**
 * Device and inode reveal another file put at the path, even one with the same bytes. The change
 * time reveals a write whose modification time was set back. Bigint stats keep the nanoseconds.
 */
function stampOf({ dev, ino, size, mtimeNs, ctimeNs }: BigIntStats): string {
  return [dev, ino, size, mtimeNs, ctimeNs].join(':');
}

export class PluginSidecarProcessLaunch {
  readonly #scriptPath: string;
  readonly #digest: string;
  readonly #stamp: string;
  /**
   * While this is open the system can't give the file's inode number to a new file, which the
   * stamp's comparison relies on.
   */
  #descriptor: number | undefined;

  private constructor(scriptPath: string, digest: string, descriptor: number, stamp: string) {
    this.#scriptPath = scriptPath;
    this.#digest = digest;
    this.#descriptor = descriptor;
    this.#stamp = stamp;
  }

  static acquire(scriptPath: string, digest: string): PluginSidecarProcessLaunch {
    let descriptor: number | undefined;
    try {
      descriptor = openSync(scriptPath, SAFE_READ_FLAGS);
      // The status is taken from the open descriptor, so the size, the stamp and the digest all
      // concern one file, whatever the path names by now.
      const status = fstatSync(descriptor, { bigint: true });
      if (!privateEntry(status, false) || digestDescriptor(descriptor, Number(status.size)) !== digest) throw changed();
      const pin = new PluginSidecarProcessLaunch(scriptPath, digest, descriptor, stampOf(status));
      // Hashing takes time, so the path is compared with the stamp once more before the pin is
      // handed out.
      pin.recheck();
      return pin;
    } catch (error) {
      // No pin reaches the caller on this way, so nobody else could close the descriptor.
      if (descriptor !== undefined) closeSync(descriptor);
      throw Object.assign(changed(), { cause: error });
    }
  }

  /** The path must still name the file that was hashed, untouched, in a private folder. */
  recheck(): void {
    // `lstat` does not follow a link, so a link put in the script's place shows its own inode and
    // fails. A missing entry gives undefined and ends in the same error.
    const statusOf = (path: string) => lstatSync(path, { bigint: true, throwIfNoEntry: false });
    const [file, folder] = [statusOf(this.#scriptPath), statusOf(dirname(this.#scriptPath))];
    const isPrivate = file && folder && privateEntry(file, false) && privateEntry(folder, true);
    if (!isPrivate || stampOf(file) !== this.#stamp) throw changed();
  }

  afterSpawn(pid: number | undefined, backend: SidecarLaunchFact['backend']): SidecarLaunchFact {
    this.recheck();
    return { pid, backend, digest: this.#digest, commandLine: commandLineFact(pid, this.#scriptPath) };
  }

  close(): void {
    // The field is cleared because the system reuses descriptor numbers: a second close could hit
    // some other file.
    if (this.#descriptor !== undefined) closeSync(this.#descriptor);
    this.#descriptor = undefined;
  }
}
