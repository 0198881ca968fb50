/**
 * The package cache keeps every package that runs as a generation: a sealed private directory named by the package's
 * digest. Its door is `PluginPackageGenerationCache` in `generation-cache.ts`.
 *
 * - `content`: a package's digest, inventory and artifact graph; bounded reads and copies of a folder
 * - `reads`: programs that run blocking or not, the walk that proves a tree, and the reads of a leased generation
 * - `storage`: the names in the cache root, publication, gates, leases, and the inventories of installed packages
 * - `quota`: the byte budget, its transaction and its reservations
 * - `protection`: proven copies in memory, and the native launcher's checks and pins on Windows
 */
import type { BigIntStats } from 'node:fs';

/** The cache refuses: what it found is not what was proven, or another process is changing it. */
export class PluginPackageCacheError extends Error {
  override readonly name = 'PluginPackageCacheError';
  readonly code = 'package_cache_untrusted';
}

/** There is no room for a package, or the room can't be measured now. Says nothing against the package. */
export class PluginPackageCacheCapacityError extends Error {
  override readonly name = 'PluginPackageCacheCapacityError';
  readonly code = 'package_cache_capacity';
}

/** A package's files are not those that its manifest names, or are over a budget. */
export class PluginArtifactGraphError extends Error {
  override readonly name = 'PluginArtifactGraphError';
}

/** The SHA-256 of each file in hexadecimal digits, by its path in the package. */
export type ArtifactHashes = ReadonlyMap<string, string>;

export interface PluginPackageInventory {
  /** "sha256:" and 64 hexadecimal digits. */
  readonly digest: string;
  readonly artifacts: ArtifactHashes;
}

export interface ArtifactHashRow<Hash = string> {
  readonly path: string;
  readonly byteLength: number;
  readonly fileSha256: Hash;
}

/** One file as a walk read it. */
export interface PackageRow {
  readonly relative: string;
  readonly bytes: Buffer;
}

export interface CacheLimits {
  /** The most bytes of one walk. */
  readonly maxReadBytes?: number | undefined;
  readonly perArtifactMaxBytes?: ReadonlyMap<string, number> | undefined;
  /** The files must also be exactly those that the package's manifest names. */
  readonly verifyTypedGraph?: boolean | undefined;
}

/** What this process trusts a generation to hold. */
export interface KnownGeneration {
  readonly artifacts: ArtifactHashes;
  readonly limits: CacheLimits;
}

/** While it is active no process reclaims the generation. Leases are compared by identity. */
export interface GenerationLease {
  readonly digest: string;
  readonly directory: string;
  readonly release: () => void;
}

export type FileIdentity = Pick<BigIntStats, 'dev' | 'ino'>;

/** Each file's state at the last full verification, by its path in the package. */
export type Fingerprints = Map<string, string>;

export type GenerationFenceReason =
  | 'installation-mismatch'
  | 'generation-lease-inactive'
  | 'cache-root-missing'
  | 'cache-root-unavailable'
  | 'cache-root-private-refused'
  | 'cache-root-identity-changed'
  | 'generation-directory-missing'
  | 'generation-directory-unavailable'
  | 'generation-directory-identity-changed';

/** Hears why a held generation no longer stands, before the failure is thrown. */
export type FenceObserver<Reason extends string = GenerationFenceReason> = (reason: Reason) => void;

/** Bytes promised to a coming generation. They count for every process until released, or until this one ends. */
export interface CacheReservation {
  readonly digest: string;
  readonly file: string;
  readonly release: () => void;
  readonly releaseAsync: () => Promise<void>;
}

export type WindowsRootVerifier = (root: string) => void;
export type WindowsTreeVerifier = (directory: string, initialize?: boolean) => void;
export type WindowsAdmissionVerifier = (root: string, directory: string) => void;

export interface WindowsAsyncVerifiers {
  readonly root: (root: string, signal?: AbortSignal) => Promise<void>;
  readonly tree: (directory: string, initialize: boolean, signal?: AbortSignal) => Promise<void>;
  readonly admission: (root: string, directory: string, signal?: AbortSignal) => Promise<void>;
}

/** What stands in for owners and modes on Windows. Elsewhere none of it is called. */
export interface WindowsPorts {
  readonly root?: WindowsRootVerifier | undefined;
  readonly tree?: WindowsTreeVerifier | undefined;
  readonly admission?: WindowsAdmissionVerifier | undefined;
  readonly async?: WindowsAsyncVerifiers | undefined;
  readonly platform?: NodeJS.Platform | undefined;
}

/** A generation's proven bytes in memory. It answers as the reads from disk do. */
export interface GenerationSnapshot {
  readArtifact(relative: string, maxBytes: number): Buffer | null;
  readArtifacts(relatives: readonly string[], maxBytes: number): Map<string, Buffer | null>;
  readArtifactAsync(relative: string, maxBytes: number, signal?: AbortSignal): Promise<Buffer | null>;
}

/** Keeps a leased generation's bytes as they were proven, as far as it can. Nothing of it throws but `dispose`. */
export interface GenerationProtection {
  /** `byteLength` is -1 when it is unknown. */
  protect(
    lease: GenerationLease,
    artifacts: ArtifactHashes,
    limits: CacheLimits,
    byteLength: number,
    assertCurrent: () => void,
  ): Promise<void>;
  holds(lease: GenerationLease): boolean;
  retire(lease: GenerationLease): void;
  snapshot(lease: GenerationLease): GenerationSnapshot | undefined;
  dispose(): Promise<void>;
}
