import { createHash } from 'node:crypto';
import { tmpdir, userInfo } from 'node:os';
import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';

import { comparableFsPath } from '../../platform/paths/comparable-path.ts';
import { realPathOrParent } from '../../platform/paths/real-path.ts';
import { preparePrivateDirectory } from '../private-directory.ts';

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
 * Takes a lease, or answers nothing while another holds it. The lease is the write lock of an empty SQLite database:
 * the system itself drops it the moment its process dies, and never before.
 */
export function tryTakeLease(lease: string): HeldLease | undefined {
  if (heldHere.has(lease)) return undefined;
  const database = new DatabaseSync(lease, { timeout: 0 });
  try {
    // Nothing is ever written, so no journal needs to reach the disk.
    database.exec('PRAGMA journal_mode = MEMORY; BEGIN IMMEDIATE');
  } catch (error) {
    database.close();
    if (isBusy(error)) return undefined;
    throw error;
  }
  heldHere.set(lease, database);
  return {
    release() {
      heldHere.delete(lease);
      database.close();
    },
  };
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
