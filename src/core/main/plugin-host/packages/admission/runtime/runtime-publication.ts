/** Has builtin packages published, and leases each as soon as it is committed. */
import type { DefaultResourceScope } from '#core/shared/lifecycle/resource-scope.ts';
import { createResourceScope } from '#core/shared/lifecycle/resource-scope.ts';
import { pluginPackageInventoryFromArtifactHashes } from '../cache/content/digest.ts';
import { PluginPackageCacheError } from '../cache/contract.ts';
import type { CapturedPackage, PreparationPriority } from '../records.ts';
import { failuresOf, messageOr, throwFailures } from './failures.ts';
import type { PublicationRow, PublicationTask } from './publisher-messages.ts';
import type { PublishPackages } from './publisher-threads.ts';

/**
 * Brings packages from a captured source to a held lease: ids become candidates with a digest, the
 * candidates go to the publish port as one batch, and the rows it reports come back through a
 * callback. A row must match its candidate before it is accepted, and accepted rows are leased one
 * after another while the batch may still be publishing. Calls that overlap on an id share one
 * promise per id instead of publishing twice. A refusal stays with its own package, whereas
 * cancellation, a stale capture or a mismatched row fails the call.
 */
export interface PublicationCandidate {
  readonly id: string;
  readonly digest: string;
  readonly captured: CapturedPackage;
}

export interface StartupPublicationPorts {
  /** Null for a plugin that needs no publication, or has no source. */
  capture(id: string): CapturedPackage | null;
  /**
   * Returns nothing, so it can only refuse a digest by throwing. It is asked before publication
   * and again at every later check.
   */
  allow(digest: string): void;
  readonly publish: PublishPackages;
  task(candidates: readonly PublicationCandidate[]): PublicationTask;
  lease(id: string, captured: CapturedPackage, signal: AbortSignal, priority?: PreparationPriority): Promise<void>;
  refuse(id: string, error: unknown): void;
}

interface Preparation extends PublicationCandidate {
  readonly outcome: PromiseWithResolvers<void>;
  /**
   * Set when the row is accepted, before its lease starts, so a second row for the package is
   * caught even while the lease is pending.
   */
  isCompleted: boolean;
}

const resultChanged = (): Error => new PluginPackageCacheError('publication result changed');

export class StartupPackagePublication {
  /** How each publication ended; kept until the last reservation ends. */
  readonly records = new Map<string, PublicationCandidate & { readonly error: string | null }>();
  readonly #ports: StartupPublicationPorts;
  /**
   * Holds an id until its outcome settles either way, so a later call can try a failed package
   * again.
   */
  readonly #preparing = new Map<string, Promise<void>>();
  #scope: DefaultResourceScope | undefined;

  constructor(ports: StartupPublicationPorts) {
    this.#ports = ports;
  }

  /** Settles when each package has been leased or refused. */
  async prepare(
    ids: readonly string[],
    admitted?: (id: string) => void,
    priority?: PreparationPriority,
  ): Promise<void> {
    const waits: Promise<void>[] = [];
    const preparations: Preparation[] = [];
    for (const id of new Set(ids)) {
      const running = this.#preparing.get(id);
      const candidate = running ? null : this.#candidate(id);
      if (running) waits.push(running);
      if (!candidate) continue;
      const outcome = Promise.withResolvers<void>();
      const forget = (): void => void this.#preparing.delete(id);
      this.#preparing.set(id, outcome.promise);
      // Handling the rejection here also keeps a failed outcome that no other call waits for from
      // becoming an unhandled rejection.
      outcome.promise.then(forget, forget);
      preparations.push({ ...candidate, outcome, isCompleted: false });
    }
    if (preparations.length > 0) {
      try {
        await this.#owner.run((signal) => this.#publish(preparations, signal, admitted, priority));
      } catch (error) {
        // Outcomes that have already settled ignore this. The others would leave overlapping calls
        // waiting forever and their ids stuck in `#preparing`.
        for (const { outcome } of preparations) outcome.reject(error);
        throw error;
      }
    }
    await Promise.all(waits);
  }

  dispose(): Promise<void> {
    return this.#owner.dispose('application-quit');
  }

  get #owner(): DefaultResourceScope {
    return (this.#scope ??= createResourceScope('main:plugin-package-publication'));
  }

  #candidate(id: string): PublicationCandidate | null {
    try {
      const captured = this.#ports.capture(id);
      if (!captured) return null;
      const { digest } = pluginPackageInventoryFromArtifactHashes(captured.artifacts);
      this.#ports.allow(digest);
      return { id, digest, captured };
    } catch (error) {
      // A throw from the capture, the digest or `allow` costs this id alone; the rest of the batch
      // goes on.
      this.#ports.refuse(id, error);
      return null;
    }
  }

  async #publish(
    preparations: readonly Preparation[],
    signal: AbortSignal,
    admitted: ((id: string) => void) | undefined,
    priority: PreparationPriority | undefined,
  ): Promise<void> {
    const ports = this.#ports;
    const assertRunning = (): void => {
      if (signal.aborted) throw new PluginPackageCacheError('publication cancelled');
    };
    // Runs again after each wait, because the capture can go stale or the digest be disallowed in
    // the meantime.
    const check = (candidate: Preparation | undefined): void => {
      assertRunning();
      if (!candidate) throw new PluginPackageCacheError('publication candidate changed');
      candidate.captured.assertCurrent();
      ports.allow(candidate.digest);
    };
    const admit = async (candidate: Preparation, row: PublicationRow): Promise<void> => {
      const { id, digest, captured } = candidate;
      let { error } = row;
      check(candidate);
      try {
        if (error === null) await ports.lease(id, captured, signal, priority);
      } catch (failure) {
        // A cancelled or stale candidate throws here, so its failed lease is not held against the
        // plugin as a refusal.
        check(candidate);
        ports.refuse(id, failure);
        error = messageOr(failure, 'MAIN lease refused');
      }
      check(candidate);
      this.records.set(id, { id, digest, captured, error });
      // The failures are dropped: a callback that throws does not undo a lease that is already
      // held.
      if (error === null) await failuresOf([() => admitted?.(id)]);
    };

    const admissionFailures: unknown[] = [];
    let admissions = Promise.resolve();
    const complete = (row: PublicationRow): void => {
      assertRunning();
      const candidate = preparations.find(({ id }) => id === row.id);
      // Catches an unknown id, whose digest is undefined here, as well as another digest and a
      // repeated row.
      if (candidate?.digest !== row.digest || candidate.isCompleted) throw resultChanged();
      check(candidate);
      candidate.isCompleted = true;
      // Both handlers leave the chain fulfilled, so if the first of two packages fails, the second
      // is still admitted.
      admissions = admissions
        .then(() => admit(candidate, row))
        .then(candidate.outcome.resolve, (error: unknown) => {
          admissionFailures.push(error);
          candidate.outcome.reject(error);
        });
    };
    const publish = async (): Promise<void> => {
      // The index counts in the order of `preparations`, from which the task is built.
      const beforeCommit = (index: number): void => check(preparations[index]);
      const rows = await ports.publish(ports.task(preparations), signal, complete, priority, beforeCommit);
      assertRunning();
      // Rows must mirror the batch. With two candidates and three rows this test passes, and the
      // length comparison refuses the surplus.
      const isInOrder = preparations.every(({ id, digest }, at) => rows[at]?.id === id && rows[at].digest === digest);
      if (rows.length !== preparations.length || !isInOrder) throw resultChanged();
      for (const [at, candidate] of preparations.entries()) {
        check(candidate);
        // Admits rows that were returned without having been reported through the callback.
        if (!candidate.isCompleted) complete(rows[at]!);
      }
    };
    // `admissions` is read inside a function because `complete` keeps replacing it. Admissions
    // that have begun are awaited even when publishing fails.
    const failures = [...(await failuresOf([publish, () => admissions])), ...admissionFailures];
    throwFailures(failures, messageOr(failures[0], 'package publication and admission failed'));
  }
}
