/** Room in the cache for the builtin packages that are being prepared, shared by all requests for one package. */
import type { DefaultResourceScope } from '#core/shared/lifecycle/resource-scope.ts';
import { createResourceScope } from '#core/shared/lifecycle/resource-scope.ts';
import { pluginPackageInventoryFromArtifactHashes } from '../cache/content/digest.ts';
import type { CacheReservation } from '../cache/contract.ts';
import { reservePluginPackageCacheBatch, reservePluginPackageCacheBatchAsync } from '../cache/quota/capacity.ts';
import type { CapturedPackage, PreparationPriority } from '../records.ts';
import { concurrentFailuresOf, failuresOf, messageOr, throwFailures } from './failures.ts';
import { PhysicalTurns } from './physical-turns.ts';

/**
 * Reserves cache capacity by digest ahead of publication and holds it until the last request that
 * retains anything has ended. A request captures its ids, reserves the digests that have no
 * reservation yet, and gets a release function that ends its retention. Requests share the
 * reservation maps, so ending one of several frees nothing, and the last one gives back every
 * record at once. The blocking path does this without a pause; the asynchronous one waits for its
 * turn and therefore looks again at what is still missing.
 */
export interface StartupReservationPorts {
  capture(id: string): CapturedPackage | null;
  cacheRoot(): string;
  cacheRootAsync(signal: AbortSignal): Promise<string>;
  pluginsRoot(): string;
  clearPublications(): void;
}

type Retained = ReadonlyMap<string, CapturedPackage>;
type Release = () => unknown;

/** A reservation that is refused never fails its request: publication then checks the capacity itself. */
export class StartupCacheReservations extends PhysicalTurns {
  readonly #ports: StartupReservationPorts;
  /**
   * One record per digest, the first that was adopted.
   */
  readonly #reservations = new Map<string, CacheReservation>();
  /** With the duplicates that are still to be released. */
  readonly #physical = new Set<CacheReservation>();
  /**
   * Compared by identity: two requests for the same packages count as two retentions.
   */
  readonly #retentions = new Set<Retained>();
  #scope: DefaultResourceScope | undefined;
  #disposal: Promise<void> | undefined;

  constructor(ports: StartupReservationPorts) {
    super();
    this.#ports = ports;
  }

  get active(): boolean {
    return this.#retentions.size > 0;
  }

  get(digest: string): CacheReservation | undefined {
    return this.#reservations.get(digest);
  }

  async run<Value>(release: Release, task: () => Promise<Value>, join: () => unknown): Promise<Value> {
    let value: Value;
    // The join and the release run even if the task fails, with the release last so that the room
    // is held until the join is done.
    const failures = await failuresOf([async () => (value = await task()), join, release]);
    throwFailures(failures, messageOr(failures[0], 'startup reservation cleanup failed'));
    return value!;
  }

  runInitial<Value>(
    reserve: (signal: AbortSignal) => Release | Promise<Release>,
    task: () => Promise<Value>,
    join: () => unknown,
  ): Promise<Value> {
    const scope = this.#owner;
    // Nothing is reserved on a disposed scope, so there is nothing to join or release.
    if (scope.disposed) return scope.run(task);
    return this.physicalOwner.run(new Set(), () => {
      // `Promise.try` turns a synchronous throw into a rejection. It surfaces at `await reserved`,
      // before the task or the join has run.
      const reserved = Promise.try(reserve, scope.signal);
      return scope.run(async (signal) => {
        // An abort at this point counts as a failure of the task, so the reservation is still
        // released.
        const checkedTask = (): Promise<Value> => (signal.throwIfAborted(), task());
        return await this.run(await reserved, checkedTask, join);
      });
    });
  }

  capture(ids: readonly string[]): { candidates: { digest: string; bytes: number }[]; retained: Retained } {
    const retained = new Map<string, CapturedPackage>();
    for (const id of ids) {
      try {
        const captured = this.#ports.capture(id);
        captured?.assertCurrent();
        // Keyed by content: two ids with the same digest share one entry, and the later capture
        // replaces the earlier.
        if (captured) retained.set(pluginPackageInventoryFromArtifactHashes(captured.artifacts).digest, captured);
      } catch {
        // Its own admission says what is wrong with it.
      }
    }
    // Digests that are reserved already stay in `retained` but are not asked for again. A package
    // with files of 100 and 250 bytes asks for 350.
    const candidates = [...retained]
      .filter(([digest]) => !this.#reservations.has(digest))
      .map(([digest, { artifacts }]) => ({ digest, bytes: artifacts.reduce((sum, row) => sum + row.byteLength, 0) }));
    return { candidates, retained };
  }

  /** Answers the duplicates. */
  adopt(records: readonly CacheReservation[]): CacheReservation[] {
    return records.filter((record) => {
      // Recorded before anything can fail, so a duplicate whose release throws is still handed to
      // the last retention.
      this.#physical.add(record);
      if (this.#reservations.has(record.digest)) return true;
      this.#reservations.set(record.digest, record);
      return false;
    });
  }

  /** The last retention that ends gets all reservations, to release them. */
  retain(retained: Retained): () => CacheReservation[] {
    // The copy gives each call its own identity in the set, even when the same map is passed
    // twice.
    const retention = new Map(retained);
    this.#retentions.add(retention);
    return () => {
      // A second call finds nothing to delete and answers an empty list, so ending twice is
      // harmless. With two retentions, the first to end gets nothing and the second gets all
      // records.
      if (!this.#retentions.delete(retention) || this.active) return [];
      this.#ports.clearPublications();
      const records = [...this.#physical];
      // Emptied before the records are released: they now belong to the caller, and a new request
      // reserves afresh.
      this.#physical.clear();
      this.#reservations.clear();
      return records;
    };
  }

  /** Blocks. Its release does not: that must be able to wait for another instance. */
  reserve(ids: readonly string[]): () => Promise<void> {
    const { candidates, retained } = this.capture(ids);
    try {
      const roots = {
        cacheRoot: candidates.length > 0 ? this.#ports.cacheRoot() : '',
        pluginsRoot: this.#ports.pluginsRoot(),
      };
      const records = candidates.length > 0 ? reservePluginPackageCacheBatch({ ...roots, candidates }) : [];
      for (const duplicate of this.adopt(records)) {
        // Released before it is forgotten; if the release throws, the record stays in `#physical`
        // for a later attempt.
        duplicate.release();
        this.#physical.delete(duplicate);
      }
    } catch {
      // The request goes on without.
    }
    // Retains even when reserving failed, since some digests may rest on reservations of other
    // requests. Nothing is awaited after the capture, so none of those can have been released in
    // between.
    return this.#retainUntilReleased(retained);
  }

  async reserveInitial(
    ids: readonly string[],
    signal: AbortSignal,
    priority: PreparationPriority,
  ): Promise<() => Promise<void>> {
    signal.throwIfAborted();
    const { candidates, retained } = this.capture(ids);
    // Retained before the wait for a turn. Otherwise another request could end meanwhile and
    // release reservations that the capture counted as present.
    const release = this.#retainUntilReleased(retained);
    const check = (): void => {
      signal.throwIfAborted();
      for (const captured of retained.values()) captured.assertCurrent();
    };
    try {
      if (candidates.length > 0)
        await this.physicalTurn(() => this.#reserveMissing(candidates, signal, check), priority);
      check();
      return release;
    } catch (error) {
      // The caller never receives the release function when this throws, so the retention must end
      // here.
      throwFailures([error, ...(await failuresOf([release]))], 'startup reservation refusal and cleanup failed');
      throw error;
    }
  }

  retainedDigests(): Set<string> {
    const digests = new Set<string>();
    // The same digest can be retained through several captures; one that is still current is
    // enough to list it.
    for (const [digest, captured] of this.#retentions.values().flatMap((retained) => retained)) {
      try {
        captured.assertCurrent();
        digests.add(digest);
      } catch {
        // Nothing will be published from it any more.
      }
    }
    return digests;
  }

  dispose(closePublication: () => unknown): Promise<void> {
    // Later calls get the first promise, and their `closePublication` is not run.
    return (this.#disposal ??= this.#close(closePublication));
  }

  async #close(closePublication: () => unknown): Promise<void> {
    const failures = await concurrentFailuresOf([() => this.#owner.dispose('application-quit'), closePublication]);
    // Failures are held back until the remaining turns are over and the physical owner is
    // disabled, so a failed closing does not cut the shutdown short.
    await this.physicalTail;
    this.physicalOwner.disable();
    throwFailures(failures, 'startup publication and reservation cleanup failed');
  }

  get #owner(): DefaultResourceScope {
    return (this.#scope ??= createResourceScope('main:plugin-package-startup-reservations'));
  }

  #retainUntilReleased(retained: Retained): () => Promise<void> {
    const end = this.retain(retained);
    return async () => {
      const releases = end().map((record) => () => record.releaseAsync());
      if (releases.length === 0) return;
      // Takes a turn like the asynchronous reservations do. The releases are collected, so one
      // that fails does not hide the others.
      throwFailures(await this.physicalTurn(() => failuresOf(releases)), 'startup reservation retirement failed');
    };
  }

  async #reserveMissing(
    wanted: readonly { digest: string; bytes: number }[],
    signal: AbortSignal,
    check: () => void,
  ): Promise<void> {
    check();
    // While this request waited, another may have reserved the same digest. If that covers
    // everything wanted, no cache root is even asked for.
    const candidates = wanted.filter(({ digest }) => !this.#reservations.has(digest));
    if (candidates.length === 0) return;
    let records: readonly CacheReservation[] = [];
    try {
      const cacheRoot = await this.#ports.cacheRootAsync(signal);
      check();
      const pluginsRoot = this.#ports.pluginsRoot();
      records = await reservePluginPackageCacheBatchAsync({ cacheRoot, pluginsRoot, candidates }, signal);
    } catch {
      // A refused reservation is swallowed, but an abort or a stale capture still ends the
      // request.
      check();
    }
    // No check comes between reserving and adopting: a throw there would lose records that nobody
    // else could release.
    for (const duplicate of this.adopt(records)) {
      await duplicate.releaseAsync();
      this.#physical.delete(duplicate);
    }
  }
}
