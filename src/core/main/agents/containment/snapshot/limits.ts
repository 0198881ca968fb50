import type { CaptureLimits, SnapshotBackend } from './contract.ts';

const MIB = 1024 * 1024;

/** Also the defaults. Larger projects take a narrower read scope. */
export const SNAPSHOT_LIMITS: CaptureLimits = Object.freeze({
  entries: 100_000,
  /** A capture holds this much in memory. */
  fileBytes: 64 * MIB,
  totalBytes: 4096 * MIB,
  captureAttempts: 3,
});

/** File operations under way at a time: the system's thread pool has as many threads. */
export const SNAPSHOT_WORKERS = 4;

/** Changes with the form of what a generation holds. */
export const SNAPSHOT_BACKEND_CATALOGUE: SnapshotBackend = Object.freeze({
  backend: 'private-git-copy',
  version: 1,
  digest: 'sha256',
});

/** What a scan looks at in an agent's copy, ignored files included. */
export const MAX_SCANNED_ENTRIES = 1_000_000;

/** Of the changes that a scan refuses, these are told one by one. */
export const MAX_REJECTED_ITEMS = 100;
