/** For each plugin at most one lease of its package's generation, and the reads that go through it. */
import type { FailureInput } from '#core/shared/diagnostics/diagnostic-event.ts';
import { endObservationTurn } from '../../../../platform/paths/observations.ts';
import { type GenerationLease, type KnownGeneration, PluginPackageCacheError } from '../cache/contract.ts';
import type { PluginPackageGenerationCache } from '../cache/generation-cache.ts';
import { retryWhilePackageCacheBusy } from '../cache/quota/transaction.ts';
import { VerifiedArtifactObservation } from '../cache/reads/artifact-observation.ts';
import { assertArtifactBudget } from '../cache/reads/cache-read-budget.ts';
import type { ArtifactApproval, FenceReasonObserver, PackageFileReader } from '../records.ts';
import { PluginArtifactReadScope } from './artifact-read-scope.ts';
import { PluginPackageCodeRevokedError, requirePluginPackageCodeAllowed } from './code-revocation.ts';
import { failuresOf } from './failures.ts';
import { createRuntimeGenerationCache } from './runtime-cache-composition.ts';
import { adoptStartupLease } from './startup-sources.ts';

export interface HeldGenerationPorts {
  isBuiltin(id: string): boolean;
  reportFailure(failure: FailureInput): void;
  cacheRoot(): string;
  /** The folder of the installed packages. */
  pluginsRoot(): string;
  /** The native launcher of Windows; without it the cache refuses every plugin there. */
  launcher?(): string;
  readonly revokedDigests?: ReadonlySet<string>;
}

/** No file can have this name, so reading it proves the generation's structure and reads nothing. */
const NO_ARTIFACT = '\0';

export abstract class HeldGenerations {
  readonly generations: PluginPackageGenerationCache;
  readonly #ports: HeldGenerationPorts;
  readonly #leases = new Map<string, GenerationLease>();
  /** Reported once, and established anew before each read. */
  readonly #refusals = new Set<string>();
  readonly #artifactObservation = new VerifiedArtifactObservation();
  protected readonly artifactReads = new PluginArtifactReadScope();

  constructor(ports: HeldGenerationPorts) {
    this.#ports = ports;
    this.generations = createRuntimeGenerationCache(
      () => ports.cacheRoot(),
      () => ports.pluginsRoot(),
      () => ports.launcher?.() ?? '',
      { reportDamage: (_digest, error) => this.reportUnsafeGeneration(error) },
    );
  }

  /** Leases the plugin's generation without waiting, and publishes it first when the cache lacks it. */
  protected abstract establish(id: string): GenerationLease;

  /** The directory of the plugin's generation. Blocks to establish one when none is held, and throws its refusal. */
  directory(id: string): string {
    try {
      return this.hold(id).directory;
    } catch (error) {
      this.refuse(id, error);
      throw error;
    }
  }

  /** Null when none is held. Throws when the one that is held is no longer what was leased. */
  heldDirectory(id: string): string | null {
    return this.#leases.has(id) ? this.captureHeldIdentity(id)() : null;
  }

  digest(id: string): string | null {
    return this.#leases.get(id)?.digest ?? null;
  }

  /** The answer gives null once the plugin no longer holds the generation that it holds now. */
  captureHeldIdentity(id: string): (observer?: FenceReasonObserver) => string | null {
    const lease = this.#leases.get(id);
    return (observer) => {
      if (!lease || this.#leases.get(id) !== lease) {
        observer?.('captured-lease-retired');
        return null;
      }
      this.#recheck(lease, observer);
      return lease.directory;
    };
  }

  captureMutationIdentity(id: string): { readonly held: boolean; currentDirectory(): string | null } {
    return { held: this.#leases.has(id), currentDirectory: this.captureHeldIdentity(id) };
  }

  /** Whether the plugin holds a protected generation of that digest, with exactly these files among its own. */
  protectsDeclaration(id: string, packageDigest: string | undefined, files: ReadonlyMap<string, string>): boolean {
    const lease = this.#leases.get(id);
    if (!lease || lease.digest !== packageDigest || !this.generations.isProtected(lease)) return false;
    try {
      const { artifacts } = this.#recheck(lease);
      return files.entries().every(([path, digest]) => artifacts.get(path) === digest);
    } catch {
      return false;
    }
  }

  reader(id: string): PackageFileReader {
    return (relative, maxBytes) => this.readArtifact(id, relative, maxBytes).bytes;
  }

  /** All reads of one file within the synchronous task see the same bytes. */
  withArtifactObservation<Value>(id: string, task: () => Value): Value {
    return this.#artifactObservation.run(id, task);
  }

  readArtifact(id: string, relative: string, maxBytes: number): { directory: string; bytes: Buffer | null } {
    return this.#reading(id, (lease) => {
      const open = (): Buffer | null => this.generations.readArtifact(lease, relative, maxBytes);
      const bytes = this.#artifactObservation.read(id, lease, relative, maxBytes, open, () => this.#recheck(lease));
      return { directory: lease.directory, bytes };
    });
  }

  readArtifacts(id: string, relatives: readonly string[], maxBytes: number): Map<string, Buffer | null> {
    return this.#reading(id, (lease) => this.generations.readArtifacts(lease, relatives, maxBytes));
  }

  /** With an approval, what that answers for the bytes is the answer. */
  async readArtifactAsync<Value = Buffer | null>(
    id: string,
    relative: string,
    maxBytes: number,
    approval: ArtifactApproval<Value> = (bytes) => bytes as Value,
  ): Promise<Value> {
    assertArtifactBudget(maxBytes);
    return await this.artifactReads.run(async (signal) => {
      const lease = await this.holdWhenFree(id, signal);
      const check = (): void => {
        signal.throwIfAborted();
        if (this.#leases.get(id) !== lease) throw new PluginPackageCacheError('generation lease changed');
        this.#recheck(lease);
      };
      const reprove = async (): Promise<() => void> => {
        check();
        await this.generations.readArtifactAsync(lease, NO_ARTIFACT, 0, signal);
        return check;
      };
      try {
        check();
        const bytes = await this.generations.readArtifactAsync(lease, relative, maxBytes, signal);
        const answer = await approval(bytes, signal, reprove);
        check();
        return answer;
      } catch (error) {
        if (this.#leases.get(id) === lease) this.refuse(id, error);
        else if (error instanceof PluginPackageCacheError)
          throw new PluginPackageCacheError('generation lease changed');
        throw error;
      }
    });
  }

  /** A file that is too large, an abort or a failure of the disk marks nothing and is not reported. */
  refuse(id: string, error: unknown): void {
    this.#artifactObservation.invalidate(id);
    endObservationTurn();
    const isRefusal = error instanceof PluginPackageCacheError || error instanceof PluginPackageCodeRevokedError;
    if (!isRefusal || this.#refusals.has(id)) return;
    this.#refusals.add(id);
    this.#ports.reportFailure({
      ownerId: `main:plugins:${id}`,
      operationId: 'plugin.package.cache',
      code: error.code,
      message: 'Plugin package generation cache refused',
      error,
    });
  }

  adoptLease(id: string, lease: GenerationLease): void {
    this.allow(lease.digest);
    this.#drop(id);
    this.#leases.set(id, lease);
    this.#refusals.delete(id);
  }

  /** After the package was replaced or removed. */
  forget(id: string): void {
    this.#refusals.delete(id);
    this.#drop(id);
  }

  protected allow(digest: string): void {
    requirePluginPackageCodeAllowed(digest, this.#ports.revokedDigests);
  }

  protected isEstablished(id: string): boolean {
    return this.#leases.has(id) && !this.#refusals.has(id);
  }

  protected hold(id: string): GenerationLease {
    if (!this.isEstablished(id)) {
      // A damaged generation is replaced only when nobody holds it.
      this.#drop(id);
      const lease = this.establish(id);
      adoptStartupLease(id, lease, () => {}, { heldDigest: () => null, adopt: () => this.adoptLease(id, lease) });
    }
    return this.#leases.get(id)!;
  }

  /** Like `directory`, but it waits out another instance that is changing the cache. */
  protected async holdWhenFree(id: string, signal?: AbortSignal): Promise<GenerationLease> {
    try {
      return this.isEstablished(id) ? this.hold(id) : await retryWhilePackageCacheBusy(() => this.hold(id), signal);
    } catch (error) {
      this.refuse(id, error);
      throw error;
    }
  }

  protected releaseAll(): Promise<unknown[]> {
    return failuresOf([...this.#leases.keys()].map((id) => () => this.#drop(id)));
  }

  protected reportUnsafeGeneration(error: unknown): void {
    this.#ports.reportFailure({
      ownerId: 'main:plugins:package-cache',
      operationId: 'plugin.package.cache.recover',
      code: 'package_cache_untrusted',
      message: 'Plugin package cache recovery refused an unsafe generation',
      error,
    });
  }

  #recheck(lease: GenerationLease, observer?: FenceReasonObserver): KnownGeneration {
    this.allow(lease.digest);
    return this.generations.recheckIdentity(lease, observer);
  }

  #drop(id: string): void {
    const lease = this.#leases.get(id);
    if (!lease) return;
    this.#leases.delete(id);
    this.#artifactObservation.invalidate(id);
    endObservationTurn();
    lease.release();
  }

  #reading<Value>(id: string, read: (lease: GenerationLease) => Value): Value {
    try {
      const lease = this.hold(id);
      this.allow(lease.digest);
      return read(lease);
    } catch (error) {
      this.refuse(id, error);
      throw error;
    }
  }
}
