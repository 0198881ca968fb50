import type { ArchiveLimits } from '../../../../platform/zip/contract.ts';

const MIB = 1024 * 1024;

/** A package is held in memory whole while it is published; the largest carry a sidecar for each system. */
export const PLUGIN_ARCHIVE_LIMITS: ArchiveLimits = Object.freeze({
  maxEntries: 4096,
  maxUncompressedBytes: 256 * MIB,
  maxCompressedBytes: 128 * MIB,
});

/** All code of a package that a worker, a visual page or the host parses. */
export const PLUGIN_EXECUTABLE_MAX_BYTES = 15 * MIB;

/** The files of one blocking read, which are all in memory at once. */
export const PACKAGE_ARTIFACT_BATCH_MAX_FILES = 64;

/** The file lists of all builtin packages together, and so of any one package. */
export const PACKAGE_INVENTORY_MAX_BYTES = 8 * MIB;

/** Generations, rollback sets and reservations of one profile together. */
export const PLUGIN_PACKAGE_CACHE_MAX_BYTES = 2 ** 32;

/** Left free on the volume, so that a package never takes the room in which unsaved work is kept. */
export const PLUGIN_PACKAGE_CACHE_FREE_RESERVE_BYTES = 32 * MIB;

/** A gate's longest use is the publication of the largest package; after a crash its digest waits this long. */
export const STALE_GENERATION_GATE_MS = 30_000;

/** A publisher may fill its staging directory before it takes the gate, but never this long before. */
export const STALE_STAGING_MS = 10 * 60_000;

/**
 * Instances that start together wait for each other's gates and quota transactions: on a busy machine one publication
 * takes seconds. Longer than a crashed one's gate stands.
 */
export const BUSY_WAIT_MS = STALE_GENERATION_GATE_MS + 5000;

/** A blocking caller stops the host's loop while it waits. */
export const BUSY_WAIT_SYNC_MS = 250;
export const BUSY_RETRY_MS = 10;

export const MAX_RESERVATION_BYTES = 512;

/** Of several of the largest packages, each with its installed files and its generation. */
export const MAX_KNOWN_HASHES = 64 * 1024;

/** File systems tell two changes of a file apart that are further apart than this; some count in whole seconds. */
export const FINE_CHANGE_TIME_MS = 20;
export const COARSE_CHANGE_TIME_MS = 2000;

/** A look at an entry takes some microseconds, so a walk that reads nothing pauses after this many. */
export const WALK_PAUSE_ENTRIES = 128;

/** A generation with more directories is watched as a whole, which on Linux costs a watch for each file. */
export const MAX_WATCHED_GENERATION_DIRECTORIES = 16;

/** An installed plugin's inventory: its version, the one before, and candidates that were not collected yet. */
export const MAX_GENERATIONS = 16;
export const MAX_RECORD_BYTES = 16 * MIB;

/** What one admission reads more than once is the manifest, its catalogues and its contracts. */
export const ARTIFACT_OBSERVATION_MAX_ARTIFACTS = 64;
export const ARTIFACT_OBSERVATION_MAX_BYTES = 16 * MIB;

/** Below this the stream's own framing eats what compression saves. */
export const SNAPSHOT_COMPRESS_FROM_BYTES = 1024;

/** Copies in memory of one generation before compression, and of all after it. What doesn't fit is read from disk. */
export const SNAPSHOT_GENERATION_MAX_BYTES = 16 * MIB;
export const SNAPSHOTS_MAX_BYTES = 48 * MIB;

/** The native launcher looks at one directory for the root, and at every file for a tree. */
export const LAUNCHER_ROOT_CHECK_MS = 3000;
export const LAUNCHER_TREE_CHECK_MS = 10_000;

/** The launcher answers with an exit status, or with an id and a flag. */
export const LAUNCHER_OUTPUT_MAX_BYTES = 256;

/** The launcher ends by itself when its input ends. */
export const LAUNCHER_KILL_AFTER_MS = 1000;

/** For the launcher's answer to a pin, for which it hashes a whole package, and for its end. */
export const PHYSICAL_CLOSE_MS = 15_000;
