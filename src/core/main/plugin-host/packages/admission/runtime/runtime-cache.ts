/** The plugin manager's one door to package bytes: how each plugin comes to hold its generation, and the end of it all. */
import { existsSync } from 'node:fs';
import path, { join } from 'node:path';
import { isPluginId } from '#contracts/plugin-api/contracts/identity.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { pluginPackageInventoryFromArtifactHashes } from '../cache/content/digest.ts';
import {
  type CacheLimits,
  type CacheReservation,
  type GenerationLease,
  PluginPackageCacheError,
  type PluginPackageInventory,
} from '../cache/contract.ts';
import { readInstalledInventory } from '../cache/storage/installed-inventory-document.ts';
import {
  admitInstalledPackageInventory,
  requireInstalledPackageInventoryDigest,
} from '../cache/storage/installed-inventory.ts';
import { installedInventoryPath } from '../cache/storage/layout.ts';
import {
  captureInstalledPackageSource,
  observeInstalledPackageSource,
  readInstalledManifest,
} from '../declarations/installed-source.ts';
import { pluginDirectoryIds } from '../listing/discovery.ts';
import { validateManifest } from '../manifests/package-manifest.ts';
import {
  type CapturedArtifact,
  type CapturedPackage,
  PluginPackageRefusedError,
  type PreparationPriority,
} from '../records.ts';
import { concurrentFailuresOf, failuresOf, throwFailures } from './failures.ts';
import { type HeldGenerationPorts, HeldGenerations } from './held-generations.ts';
import { capturedLimits, publicationFailure, type PublicationTask } from './publisher-messages.ts';
import {
  createRuntimePackagePublisher,
  type PublishPackages,
  PublisherThreadPool,
  type ReplacementPublisher,
} from './publisher-threads.ts';
import { type PublicationCandidate, StartupPackagePublication } from './runtime-publication.ts';
import { StartupCacheReservations } from './startup-reservations.ts';
import {
  adoptCachedStartupGenerations,
  adoptInstalledGeneration,
  adoptStartupLease,
  learnInstalledPackage,
  type StartupAdoptionPorts,
  StartupPackageSources,
} from './startup-sources.ts';

export interface PluginPackageRuntimeCachePorts extends HeldGenerationPorts {
  /** The folder of the builtin packages. */
  builtinRoot(): string;
  /** `captureCacheInventory` of the attestation. */
  captureBuiltin(id: string): CapturedPackage | null;
  /** The built "plugin-package-publisher". */
  readonly publisherAddress: URL;
  readonly publisher?: ReplacementPublisher;
}

/**
 * Adds the ways by which a plugin comes to hold a generation. `establish` blocks the host for one
 * plugin that is asked for, while `prepublishStartup` prepares many in advance, builtin ones
 * through threads. Both end in `adoptLease`. `publishStaged` differs: it hands its lease to the
 * caller.
 */
export class PluginPackageRuntimeCache extends HeldGenerations {
  readonly #ports: PluginPackageRuntimeCachePorts;
  readonly #threads = new PublisherThreadPool();
  readonly #startupSources: StartupPackageSources;
  readonly #startupReservations: StartupCacheReservations;
  readonly #startupPublications: StartupPackagePublication;
  readonly #adoption: StartupAdoptionPorts;
  readonly #publish: PublishPackages;
  #recovered = false;
  #isClosed = false;

  constructor(ports: PluginPackageRuntimeCachePorts) {
    super(ports);
    this.#ports = ports;
    // An installed package answers null here, and `prepublishStartup` deals with those in a loop
    // of its own.
    this.#startupSources = new StartupPackageSources((id) => (ports.isBuiltin(id) ? ports.captureBuiltin(id) : null));
    // Null also for a plugin that already holds a generation. Adoption, reservations and
    // publication share this one function, so they agree on which plugins still need work.
    const capture = (id: string): CapturedPackage | null =>
      this.digest(id) === null ? this.#startupSources.capture(id) : null;
    const allow = (digest: string): void => this.allow(digest);
    this.#adoption = {
      builtin: (id) => ports.isBuiltin(id),
      heldDigest: (id) => this.digest(id),
      capture,
      allow,
      cacheRoot: () => ports.cacheRoot(),
      lease: (digest, artifacts) => this.generations.leaseCapturedAsync(digest, artifacts),
      adopt: (id, lease) => this.adoptLease(id, lease),
    };
    this.#startupReservations = new StartupCacheReservations({
      capture,
      cacheRoot: () => this.generations.inspectCacheRoot(),
      cacheRootAsync: (signal) => this.generations.inspectCacheRootAsync(signal),
      pluginsRoot: () => ports.pluginsRoot(),
      // Must stay a function that looks the field up when called: `#startupPublications` is
      // assigned only at the end of this constructor.
      clearPublications: () => this.#startupPublications.records.clear(),
    });
    // The commits of the threads take their turns in the queue of the reservations, so they are
    // ordered with the other file effects that go through it.
    this.#publish = createRuntimePackagePublisher(
      (work, priority) => this.#startupReservations.physicalTurn(work, priority),
      () => ports.publisher,
      { pool: this.#threads, address: ports.publisherAddress },
    );
    this.#startupPublications = new StartupPackagePublication({
      capture,
      allow,
      publish: this.#publish,
      task: (candidates) => this.#publicationTask(candidates),
      lease: (id, captured, signal) => this.leasePublished(id, captured, signal),
      refuse: (id, error) => this.refuse(id, error),
    });
  }

  /**
   * The publication record has to go together with the lease. If it stayed, `#establishBuiltin`
   * would throw its old error again for a package with the same digest.
   */
  override forget(id: string): void {
    this.#startupSources.forget(id);
    this.#startupPublications.records.delete(id);
    super.forget(id);
  }

  withStartupReservation<Value>(
    ids: readonly string[],
    task: () => Promise<Value>,
    priority?: PreparationPriority,
  ): Promise<Value> {
    const reservations = this.#startupReservations;
    // Without a priority the plain `reserve` is used, which is not given the signal.
    return reservations.runInitial(
      (signal) => (priority ? reservations.reserveInitial(ids, signal, priority) : reservations.reserve(ids)),
      task,
      () => reservations.joinPhysical(),
    );
  }

  /** Settles when each plugin holds its generation or was refused. Only inside `withStartupReservation`. */
  async prepublishStartup(
    ids: readonly string[],
    admitted?: (id: string) => void,
    priority?: PreparationPriority,
  ): Promise<void> {
    const reservations = this.#startupReservations;
    if (!reservations.active) throw new PluginPackageCacheError('startup publication is not reserved');
    // Asked anew before each step, as the step before may have given some plugins their lease. Of
    // five plugins, when two are adopted from the cache, three go on to publication, and the loop
    // below sees only the installed ones that are still without a lease.
    const unheld = (): string[] => ids.filter((id) => this.digest(id) === null);
    await adoptCachedStartupGenerations(unheld(), this.#adoption, admitted);
    await reservations.trackPreparation(this.#startupPublications.prepare(unheld(), admitted, priority));
    // In a turn, so that its blocking steps never meet a lock that this process holds.
    for (const id of unheld().filter((one) => !this.#ports.isBuiltin(one))) {
      await learnInstalledPackage(this.#ports.cacheRoot(), this.#ports.pluginsRoot(), id);
      // Adoption may end without a lease. `holdWhenFree` then establishes one, and otherwise just
      // returns the one that is held.
      const adoptOrHold = async (): Promise<unknown> => {
        await adoptInstalledGeneration(id, this.#ports.pluginsRoot(), this.#adoption);
        return await this.holdWhenFree(id);
      };
      // Each installed package gets a turn of its own. Its failure is collected and dropped, so
      // the loop goes on with the next plugin; `holdWhenFree` has already passed its own failures
      // to `refuse`. `admitted` is called only after a success.
      const hold = (): Promise<unknown> => reservations.physicalTurn(adoptOrHold, priority);
      // Its list entry will say what is wrong with it.
      await failuresOf([() => hold().then(() => admitted?.(id))]);
    }
  }

  async leasePublished(id: string, captured: CapturedPackage, signal: AbortSignal): Promise<void> {
    const { digest, artifacts } = pluginPackageInventoryFromArtifactHashes(captured.artifacts);
    // Runs before the lease is asked for and is handed to `adoptStartupLease` as well, because an
    // abort, a changed source or a revocation can come about during the wait in between.
    const check = (): void => {
      if (signal.aborted) throw new PluginPackageCacheError('publication cancelled');
      captured.assertCurrent();
      this.allow(digest);
    };
    check();
    // No error: an installed package is not leased this way, and a plugin that has come to hold a
    // generation in the meantime keeps it.
    if (!this.#ports.isBuiltin(id) || this.digest(id) !== null) return;
    const lease = await this.generations.leaseCapturedAsync(digest, artifacts, {}, signal);
    // The generation is expected to be in the cache by now, so having none is a failure and does
    // not lead to another publication.
    if (!lease) throw new PluginPackageCacheError('published generation is unavailable');
    adoptStartupLease(id, lease, check, this.#adoption);
  }

  /** Publishes a package that is to be installed, and leases it. A thread reads and writes it. */
  async publishStaged(
    source: string,
    captured: readonly CapturedArtifact[],
    reservation?: Pick<CacheReservation, 'digest' | 'file'>,
  ): Promise<GenerationLease> {
    // The digest comes from the captured artifacts and not from a new look at the folder. It names
    // the generation both in the task and in the lease below, so the caller gets what it captured
    // or an error. The caller owns the returned lease, since nothing here adopts or releases it.
    const { digest, artifacts } = pluginPackageInventoryFromArtifactHashes(captured);
    const ports = this.#ports;
    const task = {
      cacheRoot: ports.cacheRoot(),
      pluginsRoot: ports.pluginsRoot(),
      launcher: ports.launcher?.() ?? '',
      candidates: [{ id: path.basename(source), digest, source, artifacts: captured, reservation }],
    };
    // Takes one of the two places of the read queue while the thread works, and counts towards its
    // capacity. The publication ends on the signal of that queue.
    await this.artifactReads.run(async (signal) => {
      const [row] = await this.#publish(
        task,
        signal,
        () => {},
        'foreground',
        () => signal.throwIfAborted(),
      );
      // The row carries only text: ENOSPC becomes an error with that `code` again, while other
      // text becomes a cache error.
      if (row?.error) throw publicationFailure(row.error);
    });
    const lease = await this.generations.leaseCapturedAsync(digest, artifacts);
    if (!lease) throw new PluginPackageCacheError('published generation is unavailable');
    return lease;
  }

  recoverOnce(): void {
    if (this.#recovered) return;
    // Set before the work, so a recovery that fails is reported once and not tried again by the
    // next call.
    this.#recovered = true;
    try {
      // Without a cache folder there is nothing to collect, and the packages need not be captured
      // for it.
      if (existsSync(this.#ports.cacheRoot())) this.collect();
    } catch (error) {
      this.reportUnsafeGeneration(error);
    }
  }

  /** Keeps the generations of the packages that there are, whether their code has been asked for or not. */
  collect(): void {
    this.generations.collect(this.#retainedDigests());
  }

  /** The same without holding the host. */
  async collectAsync(): Promise<void> {
    await this.generations.collectAsync(this.#retainedDigests());
  }

  #retainedDigests(): Set<string> {
    const ports = this.#ports;
    // Starts from the digests of the reservations, so that a generation on its way into the cache
    // counts as retained before a plugin holds it.
    const retained = this.#startupReservations.retainedDigests();
    const retain = (ids: readonly string[], digestOf: (id: string) => string | undefined): void => {
      for (const id of ids) {
        // The attempt is made for each plugin separately, so that one unreadable package does not
        // take the digests of the others out of the set.
        try {
          retained.add(digestOf(id) ?? '');
        } catch {
          // A package that is refused needs no generation.
        }
      }
    };
    // Builtin packages count with the digest of their present capture, whether or not it has been
    // published.
    retain(pluginDirectoryIds(ports.builtinRoot()), (id) => {
      const captured = ports.captureBuiltin(id);
      return captured ? pluginPackageInventoryFromArtifactHashes(captured.artifacts).digest : undefined;
    });
    retain(pluginDirectoryIds(ports.pluginsRoot()), (id) => {
      const inventory = readInstalledInventory(installedInventoryPath(ports.cacheRoot(), id), id);
      // Only the last generation on record counts. For a list of A and then B, this step retains B
      // and not A.
      return inventory?.generations.at(-1)?.packageDigest;
    });
    return retained;
  }

  /** At the quit. Afterwards every reservation and read is refused. */
  async disposePublication(declarations?: Promise<unknown>): Promise<void> {
    // Set before any waiting, so that `establish` refuses from this moment and no new generation
    // is published on the host while the rest winds down.
    this.#isClosed = true;
    const close = async (): Promise<void> => {
      // The four steps run at once, and each comes to its end even if another fails. The threads
      // go only after the publications have been disposed of, whether that succeeded or not,
      // because a commit that has begun still needs its thread.
      const failures = await concurrentFailuresOf([
        () => declarations,
        () => this.#startupPublications.dispose().finally(() => this.#threads.dispose()),
        () => this.generations.disposeProtection(),
        () => this.artifactReads.dispose(),
      ]);
      throwFailures(failures, 'generation proof cleanup failed');
    };
    // The leases are released last, and also when the disposal failed, so work that is winding
    // down does not lose its generation. Two failures within `close` arrive here as one aggregate,
    // to which failures of the release are added.
    const failures = await failuresOf([() => this.#startupReservations.dispose(close)]);
    throwFailures([...failures, ...(await this.releaseAll())], 'generation proof cleanup failed');
  }

  protected establish(id: string): GenerationLease {
    // The order matters: after the quit no id is looked at, and an id is checked before it becomes
    // part of a path.
    if (this.#isClosed) throw new Error('plugin_packages_unavailable');
    if (!isPluginId(id)) throw new PluginPackageRefusedError(t('pluginErrors.invalidPluginId', { id }));
    return this.#ports.isBuiltin(id) ? this.#establishBuiltin(id) : this.#establishInstalled(id);
  }

  #establishBuiltin(id: string): GenerationLease {
    const source = join(this.#ports.builtinRoot(), id);
    // Prefers what startup has captured; only without that is the folder read here, which blocks
    // the host.
    const captured = this.#startupSources.capture(id) ?? captureInstalledPackageSource(source, id, validateManifest);
    const inventory = pluginPackageInventoryFromArtifactHashes(captured.artifacts);
    const published = this.#startupPublications.records.get(id);
    // A publication that failed for these same bytes is not repeated on the host; its error is
    // thrown again. A record with another digest, or one without an error, does not stand in the
    // way.
    if (published?.digest === inventory.digest && published.error !== null) {
      throw new PluginPackageCacheError(published.error);
    }
    // The capture may be older than this call, so `assertCurrent` goes along to be run before a
    // publication.
    return this.#leaseFrom(source, inventory, capturedLimits(captured.artifacts), () => captured.assertCurrent());
  }

  #establishInstalled(id: string): GenerationLease {
    const cacheRoot = this.#ports.cacheRoot();
    const pluginsRoot = this.#ports.pluginsRoot();
    const source = join(pluginsRoot, id);
    // The answer is not used. The call is there to throw on a manifest that does not pass, before
    // the folder is observed.
    readInstalledManifest(source, id, validateManifest);
    const inventory = observeInstalledPackageSource(source, id, validateManifest);
    // The folder's digest has to pass against the inventory on record before anything is leased or
    // published from it.
    requireInstalledPackageInventoryDigest(cacheRoot, id, inventory.digest);
    const lease = this.#leaseFrom(source, inventory, { verifyTypedGraph: true });
    try {
      admitInstalledPackageInventory(
        cacheRoot,
        id,
        lease.directory,
        lease.digest,
        inventory.artifacts,
        false,
        pluginsRoot,
      );
      return lease;
    } catch (error) {
      // The lease is known only to this method so far. Without this release, a failed admission
      // would leave it held with nobody to give it up.
      lease.release();
      throw error;
    }
  }

  #leaseFrom(
    source: string,
    { digest, artifacts }: PluginPackageInventory,
    limits: CacheLimits,
    beforePublication?: () => void,
  ): GenerationLease {
    // Comes first, so that a revoked digest is neither leased from the cache nor published.
    // `beforePublication` is handed on only when the cache has no such generation; a cached one is
    // returned without it.
    this.allow(digest);
    const cached = this.generations.leaseCaptured(digest, artifacts);
    if (cached) return cached;
    this.generations.prepare(source, digest, artifacts, limits, undefined, true, beforePublication);
    return this.generations.lease(digest);
  }

  #publicationTask(candidates: readonly PublicationCandidate[]): PublicationTask {
    const ports = this.#ports;
    // The task is cloned when it is posted to the thread, so it holds plain values: the paths are
    // asked for now, and of each capture only the artifacts go along, as a function such as
    // `assertCurrent` cannot be cloned.
    return {
      cacheRoot: ports.cacheRoot(),
      pluginsRoot: ports.pluginsRoot(),
      launcher: ports.launcher?.() ?? '',
      candidates: candidates.map(({ id, digest, captured: { artifacts } }) => {
        const file = this.#startupReservations.get(digest)?.file;
        // Only the digest and the file of a reservation are passed on. A candidate for which none
        // is found is still published, without one.
        const reservation = file === undefined ? undefined : { digest, file };
        return { id, digest, source: join(ports.builtinRoot(), id), artifacts, reservation };
      }),
    };
  }
}
