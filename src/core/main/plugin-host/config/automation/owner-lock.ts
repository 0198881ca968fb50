import { lstatSync, mkdirSync, renameSync, rmdirSync, rmSync, unlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { isIdentifier } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { shape, type Tested, wholeNumber } from '#contracts/plugin-api/workers/argument-primitives/shapes.ts';
import { PRIVATE_DIRECTORY_MODE } from '../../../filesystem/durable/limits.ts';
import { readRegularFileBoundedSync } from '../../../filesystem/reads/bounded-read.ts';
import { isProcessAlive } from '../../../platform/process/process-alive.ts';
import { LOCK_STALE_MS, MAX_LOCK_OWNER_BYTES } from './limits.ts';

export interface OwnerFileLockOptions {
  /** The user-data directory. */
  readonly directory: string;
  readonly name: string;
  /** How old a lock without an owner must be before it is taken over. */
  readonly lockStaleMs?: number | undefined;
  readonly createId?: (() => string) | undefined;
  /** What a nonce that is no identifier is refused with. */
  readonly nonceRefusal: string;
}

export type LockedAnswer<Answer> = { readonly ok: true; readonly value: Answer } | { readonly ok: false };

const OWNER_FILE = 'owner.json';
const PRIVATE_FILE_MODE = 0o600;
const isOwner = shape({ pid: wholeNumber(1), nonce: isIdentifier });

/** A dead process may have had this one's id: only what stands here is held by this process. */
const heldHere = new Set<string>();

/** The time as a count of whole milliseconds. Throws for a clock that misbehaves. */
export function readClock(clock: () => number): number {
  const now = clock();
  if (!Number.isSafeInteger(now) || now < 0) throw new Error('invalid automation clock');
  return now;
}

/**
 * A directory that only one process at a time can make. Nobody waits for a busy one. What a crash left is taken over:
 * at once when its owner is dead, and after a while when it names none.
 */
export class OwnerFileLock {
  readonly #options: OwnerFileLockOptions;
  readonly #path: string;
  #nonce: string | undefined;

  constructor(options: OwnerFileLockOptions) {
    this.#options = options;
    this.#path = path.join(options.directory, options.name);
  }

  /** Runs short synchronous work under the lock. Never throws: whatever fails answers `ok: false`. */
  run<Answer>(now: number, work: () => Answer): LockedAnswer<Answer> {
    try {
      mkdirSync(this.#options.directory, { recursive: true, mode: PRIVATE_DIRECTORY_MODE });
      if (!this.takeLock(now)) return { ok: false };
      try {
        return { ok: true, value: work() };
      } finally {
        this.releaseLock();
      }
    } catch {
      return { ok: false };
    }
  }

  takeLock(now: number): boolean {
    if (this.#create()) return true;
    try {
      const status = lstatSync(this.#path);
      if (!status.isDirectory()) return false;
      const owner = this.#owner();
      if (owner ? isHeld(owner) : !this.#isStale(now, status.mtimeMs)) return false;
      const retired = `${this.#path}.stale-${this.#createId()}`;
      renameSync(this.#path, retired);
      rmSync(retired, { recursive: true, force: true });
      return this.#create();
    } catch {
      return false;
    }
  }

  /** Never removes a lock that another has taken over. */
  releaseLock(): void {
    const nonce = this.#nonce;
    this.#nonce = undefined;
    if (nonce === undefined) return;
    heldHere.delete(nonce);
    try {
      const owner = this.#owner();
      if (owner?.pid !== process.pid || owner.nonce !== nonce) return;
      unlinkSync(path.join(this.#path, OWNER_FILE));
      rmdirSync(this.#path);
    } catch {
      // The next taker retires it.
    }
  }

  #create(): boolean {
    try {
      mkdirSync(this.#path, { mode: PRIVATE_DIRECTORY_MODE });
    } catch {
      return false;
    }
    try {
      const nonce = this.#createId();
      if (!isIdentifier(nonce)) throw new TypeError(this.#options.nonceRefusal);
      const text = `${JSON.stringify({ pid: process.pid, nonce })}\n`;
      writeFileSync(path.join(this.#path, OWNER_FILE), text, { flag: 'wx', mode: PRIVATE_FILE_MODE });
      this.#nonce = nonce;
      heldHere.add(nonce);
      return true;
    } catch {
      rmSync(this.#path, { recursive: true, force: true });
      return false;
    }
  }

  #owner(): Tested<typeof isOwner> | null {
    try {
      const bytes = readRegularFileBoundedSync(path.join(this.#path, OWNER_FILE), MAX_LOCK_OWNER_BYTES);
      const owner: unknown = JSON.parse(bytes.toString('utf8'));
      return isOwner(owner) ? owner : null;
    } catch {
      return null;
    }
  }

  #isStale(now: number, modifiedAt: number): boolean {
    return now >= modifiedAt && now - modifiedAt >= (this.#options.lockStaleMs ?? LOCK_STALE_MS);
  }

  #createId(): string {
    return (this.#options.createId ?? crypto.randomUUID.bind(crypto))();
  }
}

function isHeld({ pid, nonce }: Tested<typeof isOwner>): boolean {
  return pid === process.pid ? heldHere.has(nonce) : isProcessAlive(pid);
}
