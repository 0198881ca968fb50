/*
 * Moves a window from one folder snapshot to the next. A candidate is computed without being
 * stored, then goes to the host and after that to the explorer; it is stored, and the listeners
 * are told, when both have taken it. On a failure the previous snapshot goes through the same two
 * ports, and the error thrown carries both snapshots and what failed on the way back. A change
 * starts from the snapshot stored last, so one apply has to finish before the next begins.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import type { PathComparison } from '#core/shared/platform/path-comparison.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import { makeSnapshot, reduceIntent, type RootsIntent, type RootsSnapshot } from './roots.ts';

/** The window's folders could not be changed. The previous ones are back, as far as that worked. */
export class WorkspaceTransitionError extends Error {
  override readonly name = 'WorkspaceTransitionError';
  readonly previous: RootsSnapshot;
  readonly attempted: RootsSnapshot;
  readonly rollbackErrors: readonly unknown[];

  constructor(cause: unknown, previous: RootsSnapshot, attempted: RootsSnapshot, rollbackErrors: readonly unknown[]) {
    super(t('workspace.applyFailed', { error: failureText(cause) }), { cause });
    this.previous = previous;
    this.attempted = attempted;
    this.rollbackErrors = Object.freeze([...rollbackErrors]);
  }
}

export interface RootsChange {
  readonly previous: RootsSnapshot;
  readonly current: RootsSnapshot;
  readonly primaryChanged: boolean;
}

export interface WorkspaceControllerPorts {
  readonly paths: PathComparison;
  /** Moves the host to these folders and follows what changes in them. */
  readonly activateRoots: (snapshot: RootsSnapshot) => Promise<void>;
  /** Shows the folders in the explorer. */
  readonly commitRoots: (snapshot: RootsSnapshot) => void;
  readonly onListenerError: (error: unknown) => void;
}

/** Owns the window's folders. They change one step after another, each whole or not at all. */
export class WorkspaceController {
  readonly #ports: WorkspaceControllerPorts;
  readonly #listeners = new Set<(change: RootsChange) => void>();
  #current: RootsSnapshot;

  constructor(ports: WorkspaceControllerPorts) {
    this.#ports = ports;
    this.#current = makeSnapshot([], 0, ports.paths);
  }

  get current(): RootsSnapshot {
    return this.#current;
  }

  onChange(listener: (change: RootsChange) => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  /** What `apply` would make of the present folders. */
  changeBy(intent: RootsIntent): RootsChange {
    const { paths } = this.#ports;
    const previous = this.#current;
    // The revision rises by one even when the folders stay as they are, as when an open folder is
    // attached again.
    const current = makeSnapshot(reduceIntent(previous.folders, intent, paths), previous.revision + 1, paths);
    return { previous, current, primaryChanged: !isSamePrimary(previous, current, paths) };
  }

  async apply(intent: RootsIntent): Promise<RootsChange> {
    const { activateRoots, commitRoots, onListenerError } = this.#ports;
    const change = this.changeBy(intent);
    const { previous, current } = change;
    try {
      await activateRoots(current);
      commitRoots(current);
    } catch (error) {
      // The rollback is awaited before the error is built, so the previous folders have been tried
      // again by the time the caller sees the rejection. #current still holds them, as it is set
      // only after both ports.
      throw new WorkspaceTransitionError(error, previous, current, await this.#rollBack(previous));
    }
    // Stored before the listeners run, so that one reading `current` finds the new folders.
    this.#current = current;
    for (const listener of this.#listeners) {
      // A listener that throws is reported by itself, and the ones after it still hear of the
      // change.
      try {
        listener(change);
      } catch (error) {
        onListenerError(error);
      }
    }
    return change;
  }

  dispose(): void {
    this.#listeners.clear();
  }

  async #rollBack(previous: RootsSnapshot): Promise<readonly unknown[]> {
    const errors: unknown[] = [];
    // The rejection becomes an entry in the list, so the explorer is set back even when the host
    // could not be.
    await this.#ports.activateRoots(previous).catch((error: unknown) => errors.push(error));
    try {
      this.#ports.commitRoots(previous);
    } catch (error) {
      errors.push(error);
    }
    return errors;
  }
}

function isSamePrimary(left: RootsSnapshot, right: RootsSnapshot, paths: PathComparison): boolean {
  // Null on both sides counts as the same; from null to a folder counts as a change.
  if (left.primary === null || right.primary === null) return left.primary === right.primary;
  return paths.isSame(left.primary, right.primary);
}
