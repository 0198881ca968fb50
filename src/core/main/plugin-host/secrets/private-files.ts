/*
 * Writes secrets to files, each in a directory of its own, and removes them again, with a JSON
 * journal that tells a later process what to clean up. A receipt is journalled as "intent" before
 * its directory is made, becomes "created" with the file's device and inode before a secret byte
 * is written, and is dropped once removal is proven. Removal compares those numbers with what is
 * now at the path and leaves a mismatch in place as "uncertain". At a later start, the journals of
 * dead instances are loaded and go through the same removal.
 */
import { randomBytes } from 'node:crypto';
import { constants } from 'node:fs';
import { lstat, mkdir, open, readdir, readFile, rename, rm, rmdir, unlink, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { PRIVATE_DIRECTORY_MODE } from '../../filesystem/durable/limits.ts';
import { isNotFound } from '../../filesystem/file-errors.ts';
import { restrictPrivatePathAcl } from '../packages/removal/private-path-acl.ts';
import { PLUGIN_PRIVATE_FILE_LIMITS as LIMITS } from './limits.ts';

interface Receipt {
  readonly id: string;
  readonly directory: string;
  readonly file: string;
  /** "uncertain": its removal could not be proven. It stays as evidence and is never tried again. */
  state: 'intent' | 'created' | 'uncertain';
  /**
   * Device and inode are decimal strings because they are read as bigints, which JSON cannot carry
   * and a plain number could round. Both are absent while the state is "intent".
   */
  dev?: string;
  ino?: string;
}

type Removal = 'removed' | 'uncertain';

export interface PluginPrivateFile {
  readonly path: string;
  /** Every call answers the one removal. */
  remove(): Promise<Removal>;
}

export class PluginPrivateFileError extends Error {
  override readonly name = 'PluginPrivateFileError';
  readonly code: 'private_file_quota' | 'private_file_failed';

  constructor(code: PluginPrivateFileError['code'], message: string, options?: ErrorOptions) {
    super(message, options);
    this.code = code;
  }
}

const DIRECTORY = { mode: PRIVATE_DIRECTORY_MODE };
const FILE_MODE = 0o600;

/**
 * Used as a catch handler: "not found" becomes undefined, and other errors go on to the caller.
 */
function unlessAbsent(error: unknown): undefined {
  if (!isNotFound(error)) throw error;
}

/**
 * Path separators become underscores, so the file stays directly in its directory: "my key/1"
 * becomes "my_key_1". A name that is empty or means a folder becomes "secret".
 */
function fileNameOf(name: string): string {
  const safe = name.replace(/[^A-Za-z0-9._-]/g, '_').slice(0, LIMITS.nameLength);
  return ['', '.', '..'].includes(safe) ? 'secret' : safe;
}

/**
 * A journal row decides what gets deleted, so its paths are checked against the root before they
 * are used. Null drops the row.
 */
function receiptOf(row: unknown, root: string): Receipt | null {
  if (!isPlainRecord(row)) return null;
  const { id, directory, file, state, dev, ino } = row;
  if (typeof id !== 'string' || typeof directory !== 'string' || typeof file !== 'string') return null;
  const isOurs = directory === path.join(root, id) && path.dirname(file) === directory;
  if (!/^[0-9a-f]{32}$/.test(id) || !isOurs) return null;
  const isDecimal = (value: unknown): value is string => typeof value === 'string' && /^\d+$/.test(value);
  const identity = isDecimal(dev) && isDecimal(ino) ? { dev, ino } : {};
  // An unknown state is read as "intent", the cautious choice: a file found at the path is then
  // left alone.
  return { id, directory, file, state: state === 'created' || state === 'uncertain' ? state : 'intent', ...identity };
}

/**
 * Credentials that a program wants as files. Each is recorded before it exists, so that a crash leaves none behind
 * for long, and nothing is removed that is not provably ours. One root and journal belong to one process.
 */
export class PluginPrivateFiles {
  readonly #root: string;
  readonly #journalPath: string;
  readonly #isWindows: boolean;
  readonly #securePath: (target: string) => boolean;
  /**
   * Keyed by id. This table is the authority, and the journal is a copy of it.
   */
  readonly #receipts = new Map<string, Receipt>();
  #loading: Promise<void> | undefined;
  /**
   * The tail of the write queue. It never rejects, so one failed write does not block those after
   * it.
   */
  #writing: Promise<unknown> = Promise.resolve();

  constructor(
    home: string,
    platform: NodeJS.Platform = process.platform,
    securePath: (target: string) => boolean = restrictPrivatePathAcl,
  ) {
    this.#root = path.join(home, 'files');
    this.#journalPath = path.join(home, 'receipts.json');
    this.#isWindows = platform === 'win32';
    this.#securePath = securePath;
  }

  /**
   * Receipts still at "intent" count as live, so a file takes up its place before it exists.
   */
  liveCount(): number {
    return this.#receipts.size - this.uncertainCount();
  }

  uncertainCount(): number {
    return [...this.#receipts.values()].filter(({ state }) => state === 'uncertain').length;
  }

  async materialize(bytes: Uint8Array, name = ''): Promise<PluginPrivateFile> {
    await this.#load();
    const overQuota = (text: string) => new PluginPrivateFileError('private_file_quota', text);
    if (bytes.length > LIMITS.bytes) throw overQuota('the private file is larger than a sink may be');
    // There is no await between this check and the entry in the table below, so parallel calls
    // cannot all see the same free place.
    if (this.liveCount() >= LIMITS.liveFiles) throw overQuota('too many private files are live');
    const id = randomBytes(16).toString('hex');
    const directory = path.join(this.#root, id);
    const receipt: Receipt = { id, directory, file: path.join(directory, fileNameOf(name)), state: 'intent' };
    this.#receipts.set(id, receipt);
    try {
      // The intent must be on disk before the directory is made. After a crash in between,
      // recovery finds nothing at the path and drops the row.
      await this.#persist();
      await this.#create(receipt, bytes);
    } catch (cause) {
      // A failure may come at any step, so the same removal clears what exists so far. Its outcome
      // shows in the counts, not in the error.
      await this.#removeReceipt(receipt);
      throw new PluginPrivateFileError('private_file_failed', 'the private file could not be written', { cause });
    }
    let removal: Promise<Removal> | undefined;
    return Object.freeze({ path: receipt.file, remove: () => (removal ??= this.#removeReceipt(receipt)) });
  }

  /** Removes every file that has a receipt: only for a process that has ended, or is ending. */
  async recover(): Promise<Record<Removal, number>> {
    await this.#load();
    const counts = { removed: 0, uncertain: 0 };
    // Removal deletes from the map during this loop, which a Map allows: the remaining entries are
    // still visited.
    for (const receipt of this.#receipts.values()) {
      counts[receipt.state === 'uncertain' ? 'uncertain' : await this.#removeReceipt(receipt)] += 1;
    }
    return counts;
  }

  async #create(receipt: Receipt, bytes: Uint8Array): Promise<void> {
    await mkdir(this.#root, { ...DIRECTORY, recursive: true });
    this.#secure(this.#root);
    // Not recursive, so a directory that already exists is an error and is never adopted.
    await mkdir(receipt.directory, DIRECTORY);
    const { O_WRONLY, O_CREAT, O_EXCL, O_NOFOLLOW } = constants;
    // O_EXCL refuses a path that is already taken. The handle is closed when this method ends,
    // also on a throw, and so before the caller starts the removal.
    await using file = await open(
      receipt.file,
      O_WRONLY | O_CREAT | O_EXCL | (this.#isWindows ? 0 : O_NOFOLLOW),
      FILE_MODE,
    );
    // Taken from the open handle and not from the path, so the numbers belong to the file that was
    // just created.
    const { dev, ino } = await file.stat({ bigint: true });
    Object.assign(receipt, { state: 'created', dev: String(dev), ino: String(ino) });
    // The file is still empty here. A crash before this write leaves an "intent" row and a file
    // without a secret in it; a crash after it leaves a file that recovery can prove.
    await this.#persist();
    this.#secure(receipt.file);
    await file.writeFile(bytes);
    await file.sync();
  }

  #secure(target: string): void {
    if (this.#isWindows && !this.#securePath(target)) throw new Error('The access list could not be restricted');
  }

  /** Never rejects. */
  async #removeReceipt(receipt: Receipt): Promise<Removal> {
    // A receipt that has left the table was removed earlier, so there is nothing more to do.
    if (this.#receipts.get(receipt.id) !== receipt) return 'removed';
    const isGone = await removeProven(receipt).catch(() => false);
    if (isGone) this.#receipts.delete(receipt.id);
    else receipt.state = 'uncertain';
    // The table is right, and the next write brings the journal up to date.
    await this.#persist().catch(() => {});
    return isGone ? 'removed' : 'uncertain';
  }

  #load(): Promise<void> {
    // The load runs once and is shared. A journal that is missing or cannot be parsed gives an
    // empty table, and rows beyond the limit are not read.
    return (this.#loading ??= readFile(this.#journalPath, 'utf8')
      .then((text): unknown => JSON.parse(text))
      .catch(() => [])
      .then((rows) => {
        for (const row of Array.isArray(rows) ? rows.slice(0, LIMITS.journalRows) : []) {
          const receipt = receiptOf(row, this.#root);
          if (receipt) this.#receipts.set(receipt.id, receipt);
        }
      }));
  }

  /** One after another: an earlier write that ended later would bring back a row. */
  #persist(): Promise<void> {
    // The table is serialised when this write's turn comes, not when it was asked for, so a queued
    // write includes later changes.
    const written = this.#writing.then(async () => {
      await mkdir(path.dirname(this.#journalPath), { ...DIRECTORY, recursive: true });
      // The rows go to a file beside the journal, which is then renamed over it, so a crash leaves
      // the old journal or the new one, not half of one.
      const staging = `${this.#journalPath}.${randomBytes(6).toString('hex')}.tmp`;
      await writeFile(staging, JSON.stringify([...this.#receipts.values()]), { mode: FILE_MODE });
      await rename(staging, this.#journalPath);
    });
    this.#writing = written.catch(() => {});
    return written;
  }
}

/**
 * True means that nothing is left at either path. The file goes before its directory, and rmdir
 * fails on a directory that holds anything else, which the caller then counts as uncertain.
 */
async function removeProven({ file, directory, state, dev, ino }: Receipt): Promise<boolean> {
  // lstat does not follow a link, so a link put in the file's place is judged as itself.
  const status = await lstat(file, { bigint: true }).catch(unlessAbsent);
  if (status) {
    if (state !== 'created' || !status.isFile() || String(status.dev) !== dev || String(status.ino) !== ino)
      return false;
    await unlink(file).catch(unlessAbsent);
  }
  await rmdir(directory).catch(unlessAbsent);
  return true;
}

/**
 * Each process keeps its files below its own name. Finishes the removals of those that have died, and answers how many
 * things it had to leave.
 */
export async function recoverAbandonedPrivateFiles(directory: string, isAlive: (instance: string) => boolean) {
  let left = 0;
  for (const instance of (await readdir(directory).catch(unlessAbsent)) ?? []) {
    if (isAlive(instance)) continue;
    const home = path.join(directory, instance);
    await new PluginPrivateFiles(home).recover();
    // Counts what recovery could not remove. The home folder, with its journal, goes only when
    // this is zero; otherwise the journal stays as the record of what is left.
    const remaining = (await readdir(path.join(home, 'files')).catch(unlessAbsent)) ?? [];
    if (remaining.length === 0) await rm(home, { recursive: true, force: true });
    left += remaining.length;
  }
  return left;
}
