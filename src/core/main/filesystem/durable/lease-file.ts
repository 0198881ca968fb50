import { createHash } from 'node:crypto';
import { rmSync, statSync } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { tmpdir, userInfo } from 'node:os';
import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';

import { comparableFsPath } from '../../platform/paths/comparable-path.ts';
import { realPathOrParent } from '../../platform/paths/real-path.ts';
import { preparePrivateDirectory } from '../private-directory.ts';
import { UNUSED_LEASE_MS } from './limits.ts';

const SQLITE_BUSY = 5;

let configuredDirectory: string | undefined;
let preparedDirectory: string | undefined;

/** The connections themselves: one that nobody refers to is closed with the garbage, and its lock with it. */
const heldHere = new Map<string, DatabaseSync>();

/** A lease that this process holds. */
export interface HeldLease {
  release(): void;
}

/**
 * Names the directory of the lease files. Every process of one user profile must name the same one before its first
 * lease: leases in different directories exclude nobody.
 */
export function useFileLeaseDirectory(directory: string): void {
  configuredDirectory = directory;
  preparedDirectory = undefined;
}

/** The lease file that stands for a file, however its path is spelled. */
export function leasePath(file: string): string {
  const digest = createHash('sha256')
    .update(comparableFsPath(realPathOrParent(file)))
    .digest('hex');
  return path.join(leaseDirectory(), `${digest.slice(0, 40)}.lease`);
}

/** Whether this process itself holds a lease, which no synchronous wait can end. */
export function isHeldHere(lease: string): boolean {
  return heldHere.has(lease);
}

/**
 * Takes a lease, or answers nothing while another holds it. The lease is the lock of an empty SQLite database: the
 * system itself drops it the moment its process dies, and never before.
 */
export function tryTakeLease(lease: string): HeldLease | undefined {
  if (heldHere.has(lease)) return undefined;
  for (;;) {
    const before = fileNumberOf(lease);
    const database = new DatabaseSync(lease, { timeout: 0 });
    try {
      // Nothing is ever written, so no journal needs to reach the disk.
      database.exec('PRAGMA journal_mode = MEMORY; BEGIN EXCLUSIVE');
    } catch (error) {
      database.close();
      if (isBusy(error)) return undefined;
      throw error;
    }
    // A lock on a file that was just removed excludes nobody.
    if (before !== undefined && before === fileNumberOf(lease)) return hold(lease, database);
    database.close();
  }
}

/** Whether somebody holds a lease; for one that this process doesn't hold itself. Any number may ask at once. */
export function isLeaseHeld(lease: string): boolean {
  let database: DatabaseSync | undefined;
  try {
    database = new DatabaseSync(lease, { readOnly: true, timeout: 0 });
    database.prepare('SELECT count(*) FROM sqlite_schema').get();
    return false;
  } catch (error) {
    if (isBusy(error)) return true;
    if (fileNumberOf(lease) === undefined) return false;
    throw error;
  } finally {
    database?.close();
  }
}

/** Removes the lease files that nobody has needed for a while: each project and each plugin has some. */
export async function removeUnusedLeases(unusedForMs = UNUSED_LEASE_MS): Promise<void> {
  const directory = leaseDirectory();
  for (const name of await readdir(directory)) {
    const lease = path.join(directory, name);
    // A new one may be about to be locked.
    if (!(await isOlderThan(lease, unusedForMs))) continue;
    const held = tryTakeLease(lease);
    // Windows removes no open file, and so none that another has opened meanwhile.
    if (process.platform === 'win32') held?.release();
    if (held) rmSync(lease, { force: true });
    held?.release();
  }
}

export async function isOlderThan(file: string, ageMs: number): Promise<boolean> {
  const status = await stat(file).catch(() => null);
  return status !== null && Date.now() - status.ctimeMs >= ageMs;
}

function hold(lease: string, database: DatabaseSync): HeldLease {
  heldHere.set(lease, database);
  return {
    release() {
      if (heldHere.get(lease) !== database) return;
      heldHere.delete(lease);
      database.close();
    },
  };
}

function fileNumberOf(file: string): number | undefined {
  return statSync(file, { throwIfNoEntry: false })?.ino;
}

function isBusy(error: unknown): boolean {
  return error instanceof Error && 'errcode' in error && error.errcode === SQLITE_BUSY;
}

function leaseDirectory(): string {
  preparedDirectory ??= preparePrivateDirectory(configuredDirectory ?? sharedTemporaryDirectory());
  return preparedDirectory;
}

function sharedTemporaryDirectory(): string {
  return path.join(tmpdir(), `vorn-leases-${userInfo().uid}`);
}
