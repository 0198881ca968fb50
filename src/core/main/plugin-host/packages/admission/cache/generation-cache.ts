import { totalBytes } from './content/digest.ts';
import {
  PluginPackageCacheError,
  type ArtifactHashes,
  type CacheLimits,
  type CacheReservation,
  type FenceObserver,
  type Fingerprints,
  type GenerationLease,
  type GenerationProtection,
  type KnownGeneration,
  type PackageRow,
  type WindowsAdmissionVerifier,
  type WindowsAsyncVerifiers,
  type WindowsPorts,
  type WindowsRootVerifier,
  type WindowsTreeVerifier,
} from './contract.ts';
import { checkPluginPackageCacheCapacityLocked } from './quota/capacity.ts';
import { generationReservedBytes } from './quota/reservations.ts';
import { withPluginPackageQuotaGate } from './quota/transaction.ts';
import { captureGenerationInventory, validateInventory } from './reads/cache-read-budget.ts';
import { inspectRoot, inspectRootAsync } from './reads/cache-root.ts';
import { isSameIdentity } from './reads/entries.ts';
import { statusIfPresent } from './reads/file-steps.ts';
import {
  observeGenerationArtifact,
  observeGenerationArtifacts,
  readGenerationArtifactAsync,
  type HeldGeneration,
} from './reads/generation-artifact-read.ts';
import { runCacheReadAsync, runCacheReadSync, undoAndFail, type CacheReadProgram } from './reads/program.ts';
import { GenerationStructuralObservation } from './reads/structural-observation.ts';
import {
  collectGenerationsSteps,
  discardDamagedGeneration,
  isProofFailure,
  type CollectionPorts,
} from './storage/collection.ts';
import {
  checkWindowsTree,
  hasVerifiedGenerationSteps,
  publishGeneration,
  verifyGeneration,
} from './storage/generation-cache-storage.ts';
import { underGenerationGate } from './storage/generation-gate.ts';
import { acquireGeneration, releaseGeneration, type AcquiredGeneration } from './storage/generation-leases.ts';
import { captureGenerationSource, proveGenerationSource } from './storage/generation-source.ts';
import { generationDirectory } from './storage/layout.ts';
import { removePrivateTreeAsync } from './storage/private-tree.ts';
import { assertObservedIdentity, type LeaseState } from './storage/lease-identity.ts';

export interface GenerationCacheOptions {
  /** Hears of each generation that did not prove its digest and was removed. */
  readonly reportDamage?: (digest: string, error: Error) => void;
  readonly platform?: NodeJS.Platform;
}

const NOT_ACTIVE = 'generation lease is not active';

/**
 * The host's packages as sealed directories named by their digests. It publishes only bytes that prove the digest,
 * leases only what it has just hashed whole, and hands out no byte that was not hashed against the inventory. A
 * damaged generation that nobody holds is reported and removed, and so counts as absent.
 */
export class PluginPackageGenerationCache {
  readonly #cacheRoot: () => string;
  readonly #pluginsRoot: (() => string) | undefined;
  readonly #windows: WindowsPorts;
  readonly #protection: GenerationProtection | undefined;
  readonly #collection: CollectionPorts;
  readonly #known = new Map<string, KnownGeneration>();
  readonly #fingerprints = new Map<string, Fingerprints>();
  /** By digest, the leases that this process has not released, or failed to. */
  readonly #pins = new Map<string, number>();
  readonly #leases = new WeakMap<GenerationLease, LeaseState>();
  readonly #structure = new GenerationStructuralObservation();

  /** Without `pluginsRoot`, a publication that has no reservation checks no capacity. */
  constructor(
    cacheRoot: () => string,
    pluginsRoot?: () => string,
    verifyWindowsRoot?: WindowsRootVerifier,
    verifyWindowsTree?: WindowsTreeVerifier,
    verifyWindowsAdmission?: WindowsAdmissionVerifier,
    verifyWindowsAsync?: WindowsAsyncVerifiers,
    protection?: GenerationProtection,
    { platform, reportDamage = warnOfDamage }: GenerationCacheOptions = {},
  ) {
    this.#cacheRoot = cacheRoot;
    this.#pluginsRoot = pluginsRoot;
    this.#protection = protection;
    this.#windows = {
      root: verifyWindowsRoot,
      tree: verifyWindowsTree,
      admission: verifyWindowsAdmission,
      async: verifyWindowsAsync,
      platform,
    };
    this.#collection = {
      windows: this.#windows,
      isPinned: (digest) => this.#pins.has(digest),
      known: (digest) => this.#known.get(digest),
      removed: (digest, damage) => {
        this.#known.delete(digest);
        this.#fingerprints.delete(digest);
        if (damage !== undefined) reportDamage(digest, damage);
      },
    };
  }

  /** The check of a tree's owner and access lists on Windows. Elsewhere the walk looks at owners and modes. */
  inspectTree(directory: string, initialize = false): void {
    checkWindowsTree(this.#windows, directory, initialize);
  }

  inspectCacheRoot(): string {
    const root = this.#cacheRoot();
    inspectRoot(root, this.#windows);
    return this.#stillRoot(root);
  }

  async inspectCacheRootAsync(signal?: AbortSignal): Promise<string> {
    const root = this.#cacheRoot();
    await inspectRootAsync(root, this.#windows, signal);
    return this.#stillRoot(root, signal);
  }

  hasVerified(digest: string, artifacts: ArtifactHashes, limits: CacheLimits = {}): boolean {
    return runCacheReadSync(this.#verifiedSteps(digest, artifacts, limits));
  }

  hasVerifiedAsync(digest: string, artifacts: ArtifactHashes): Promise<boolean> {
    return runCacheReadAsync(this.#verifiedSteps(digest, artifacts, {}));
  }

  *#verifiedSteps(digest: string, artifacts: ArtifactHashes, limits: CacheLimits): CacheReadProgram<boolean> {
    validateInventory(artifacts, digest, limits);
    const root = this.#cacheRoot();
    try {
      return yield* hasVerifiedGenerationSteps(root, digest, artifacts, limits, this.#windows);
    } catch (error) {
      this.#discardOrThrow(root, digest, error);
      return false;
    }
  }

  /**
   * Publishes a source directory as a generation, or verifies the one that is there, and answers its directory.
   * `leaseVerifies` skips the last verification, for a caller that leases at once. `beforePublication` may refuse
   * before anything is written.
   */
  prepare(
    sourceDirectory: string,
    digest: string,
    artifacts: ArtifactHashes,
    limits: CacheLimits = {},
    reservation?: Pick<CacheReservation, 'digest' | 'file'>,
    leaseVerifies = false,
    beforePublication?: () => void,
  ): string {
    const root = this.#cacheRoot();
    const directory = generationDirectory(root, digest);
    const read = (): PackageRow[] => captureGenerationSource(sourceDirectory, digest, artifacts, limits);
    // Of a package that is there already, no byte is needed.
    const rows = statusIfPresent(directory) ? null : read();
    if (!rows) proveGenerationSource(sourceDirectory, digest, artifacts, limits);
    const known = captureGenerationInventory(artifacts, digest, { perArtifactMaxBytes: limits.perArtifactMaxBytes });
    beforePublication?.();
    const rootIdentity = inspectRoot(root, this.#windows);
    const reservedBytes = reservation && generationReservedBytes(root, digest, reservation);
    // A generation that is there adds no bytes, and so needs no lock that another instance might hold.
    const isPresent = this.hasVerified(digest, known.artifacts, known.limits);
    if (!isPresent) {
      const publish = (): void => this.#publish(root, digest, rows ?? read(), known, reservedBytes);
      withPluginPackageQuotaGate(root, () => runCacheReadSync(underGenerationGate(root, digest, publish)));
    }
    if (!isSameIdentity(inspectRoot(root, this.#windows), rootIdentity)) {
      throw new PluginPackageCacheError('cache root changed');
    }
    if (!isPresent && !leaseVerifies) verifyGeneration(directory, digest, known, this.#windows);
    this.#known.set(digest, known);
    return directory;
  }

  #publish(root: string, digest: string, rows: PackageRow[], known: KnownGeneration, reservedBytes?: number): void {
    if (statusIfPresent(generationDirectory(root, digest))) return;
    const candidateBytes = totalBytes(rows);
    if (reservedBytes !== undefined) {
      if (reservedBytes < candidateBytes) throw new PluginPackageCacheError('cache reservation is too small');
    } else if (this.#pluginsRoot !== undefined) {
      const pluginsRoot = this.#pluginsRoot();
      checkPluginPackageCacheCapacityLocked({ cacheRoot: root, pluginsRoot, candidateBytes, stagedOnDisk: true });
    }
    publishGeneration(root, digest, rows, known.artifacts, known.limits, this.#windows);
  }

  /** Leases a generation that this process has prepared. */
  lease(digest: string): GenerationLease {
    const known = this.#known.get(digest);
    const lease = known && this.leaseCaptured(digest, known.artifacts, known.limits);
    if (!lease) throw new PluginPackageCacheError('generation is not prepared');
    return lease;
  }

  /** Leases a generation that anybody has published, or answers null when there is none. */
  leaseCaptured(digest: string, artifacts: ArtifactHashes, limits: CacheLimits = {}): GenerationLease | null {
    const known = captureGenerationInventory(artifacts, digest, limits);
    const root = this.#cacheRoot();
    if (statusIfPresent(generationDirectory(root, digest)) === undefined) {
      this.inspectCacheRoot();
      return null;
    }
    try {
      return this.acceptAcquired(root, digest, known, runCacheReadSync(this.acquire(root, digest, known)));
    } catch (error) {
      this.#discardOrThrow(root, digest, error);
      return null;
    }
  }

  async leaseCapturedAsync(
    digest: string,
    artifacts: ArtifactHashes,
    limits: CacheLimits = {},
    signal?: AbortSignal,
  ): Promise<GenerationLease | null> {
    const known = captureGenerationInventory(artifacts, digest, limits);
    signal?.throwIfAborted();
    const root = this.#cacheRoot();
    if (statusIfPresent(generationDirectory(root, digest)) === undefined) {
      await this.inspectCacheRootAsync(signal);
      return null;
    }
    let acquired: AcquiredGeneration;
    try {
      acquired = await runCacheReadAsync(this.acquire(root, digest, known, signal));
    } catch (error) {
      this.#discardOrThrow(root, digest, error);
      return null;
    }
    try {
      this.#stillRoot(root, signal);
    } catch (error) {
      const release = releaseGeneration(root, acquired);
      return runCacheReadAsync(undoAndFail(error, [release], 'generation lease acceptance and cleanup failed'));
    }
    return this.acceptAcquired(root, digest, known, acquired);
  }

  acquire(
    root: string,
    digest: string,
    known: KnownGeneration,
    signal?: AbortSignal,
  ): CacheReadProgram<AcquiredGeneration> {
    return acquireGeneration(root, digest, known, this.#windows, signal);
  }

  acceptAcquired(root: string, digest: string, known: KnownGeneration, acquired: AcquiredGeneration): GenerationLease {
    const { directory, directoryIdentity, rootIdentity, fingerprints, byteLength } = acquired;
    const state: LeaseState = { directoryIdentity, rootIdentity, released: false };
    let failed: { error: unknown } | undefined;
    const release = (): void => {
      if (failed !== undefined) throw failed.error;
      if (state.released) return;
      this.#protection?.retire(lease);
      state.released = true;
      try {
        runCacheReadSync(releaseGeneration(root, acquired));
      } catch (error) {
        failed = { error };
        throw error;
      }
      this.#pin(digest, -1);
    };
    const lease: GenerationLease = Object.freeze({ digest, directory, release });
    this.#known.set(digest, known);
    this.#fingerprints.set(digest, fingerprints);
    this.#pin(digest, 1);
    this.#leases.set(lease, state);
    void this.#protection?.protect(lease, known.artifacts, known.limits, byteLength, () => this.recheckIdentity(lease));
    return lease;
  }

  /** Fails unless the lease is active and its directories are still those that were leased. It reads no file. */
  recheckIdentity(lease: GenerationLease, observer?: FenceObserver): KnownGeneration {
    const known = this.#known.get(lease.digest);
    const state = this.#leases.get(lease);
    if (
      !known ||
      state?.released !== false ||
      lease.directory !== generationDirectory(this.#cacheRoot(), lease.digest)
    ) {
      observer?.('generation-lease-inactive');
      throw new PluginPackageCacheError(NOT_ACTIVE);
    }
    assertObservedIdentity(lease.directory, state, this.#cacheRoot, observer);
    return known;
  }

  /** Null for a path that the package lacks; fails with "EFBIG" for a file over `maxBytes`. */
  readArtifact(lease: GenerationLease, relative: string, maxBytes: number): Buffer | null {
    return observeGenerationArtifact(this.#held(lease), relative, maxBytes, this.#structure);
  }

  /** Here a file over `maxBytes` gets null too. */
  readArtifacts(lease: GenerationLease, relatives: readonly string[], maxBytes: number): Map<string, Buffer | null> {
    return observeGenerationArtifacts(this.#held(lease), relatives, maxBytes, this.#structure);
  }

  async readArtifactAsync(
    lease: GenerationLease,
    relative: string,
    maxBytes: number,
    signal?: AbortSignal,
  ): Promise<Buffer | null> {
    const assertCurrent = (): void => {
      signal?.throwIfAborted();
      this.recheckIdentity(lease);
    };
    return readGenerationArtifactAsync(this.#held(lease), relative, maxBytes, assertCurrent, signal);
  }

  /** Runs a synchronous task whose reads walk each generation at most once. */
  withStructuralObservation<Value>(task: () => Value): Value {
    return this.#structure.run(task, (lease) => {
      if (this.#leases.get(lease)?.released === false) this.recheckIdentity(lease);
    });
  }

  /** Whether the lease's bytes are pinned, or kept in memory. */
  isProtected(lease: GenerationLease): boolean {
    return this.#protection?.holds(lease) === true;
  }

  /** Removes every generation that no process leases or has reserved. It hashes what it removes. */
  collect(retainDigests: ReadonlySet<string> = new Set()): void {
    runCacheReadSync(collectGenerationsSteps(this.inspectCacheRoot(), retainDigests, this.#collection));
  }

  async collectAsync(retainDigests: ReadonlySet<string>): Promise<void> {
    const root = await this.inspectCacheRootAsync();
    const leaving: string[] = [];
    const remove = (directory: string): void => void leaving.push(directory);
    await runCacheReadAsync(collectGenerationsSteps(root, retainDigests, this.#collection, remove));
    for (const directory of leaving) await removePrivateTreeAsync(directory);
  }

  async disposeProtection(): Promise<void> {
    await this.#protection?.dispose();
  }

  #held(lease: GenerationLease): HeldGeneration {
    const known = this.recheckIdentity(lease);
    return { lease, known, fingerprints: this.#fingerprints, snapshot: this.#protection?.snapshot(lease) };
  }

  #pin(digest: string, change: number): void {
    const count = (this.#pins.get(digest) ?? 0) + change;
    if (count > 0) this.#pins.set(digest, count);
    else this.#pins.delete(digest);
  }

  #stillRoot(root: string, signal?: AbortSignal): string {
    signal?.throwIfAborted();
    if (this.#cacheRoot() !== root) throw new PluginPackageCacheError('cache root changed');
    return root;
  }

  /** Returns only when the generation whose proof failed is gone. Nothing is removed from a root that is not trusted. */
  #discardOrThrow(root: string, digest: string, failure: unknown): void {
    if (!isProofFailure(failure)) throw failure;
    inspectRoot(root, this.#windows);
    if (!discardDamagedGeneration(root, digest, this.#collection)) throw failure;
  }
}

function warnOfDamage(digest: string, error: Error): void {
  console.warn(`[plugin-package-cache] removed the damaged generation ${digest}: ${error.message}`);
}
