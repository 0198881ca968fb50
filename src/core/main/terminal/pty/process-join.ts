import { settleAll } from '#core/shared/lifecycle/settle-all.ts';
import type { ProcessJoin } from './contract.ts';

function notifyAll(joins: readonly ProcessJoin[], notify: (join: ProcessJoin) => void): void {
  const failures: unknown[] = [];
  for (const join of joins) {
    try {
      notify(join);
    } catch (error) {
      failures.push(error);
    }
  }
  if (failures.length === 1) throw failures[0];
  if (failures.length > 1) throw new AggregateError(failures, 'PTY process lifecycle notification failed');
}

/** One join that stands for several. Every one of them hears everything, whatever the others do. */
export function composePtyProcessJoins(...candidates: readonly (ProcessJoin | undefined)[]): ProcessJoin | undefined {
  const joins = [...new Set(candidates)].filter((join) => join !== undefined);
  if (joins.length <= 1) return joins[0];
  return {
    get claimed() {
      return joins.some((join) => join.claimed);
    },
    beforeSpawn: (stop) => notifyAll(joins, (join) => join.beforeSpawn?.(stop)),
    backendStarted: () => notifyAll(joins, (join) => join.backendStarted?.()),
    spawnFailed: (error) => notifyAll(joins, (join) => join.spawnFailed?.(error)),
    exited: () => notifyAll(joins, (join) => join.exited?.()),
    async disposed(error) {
      await settleAll(
        'PTY process cleanup failed',
        joins.map(async (join) => await join.disposed?.(error)),
      );
    },
  };
}

/** What a launch needs for as long as its process lives. */
export interface LaunchResources {
  readonly releasePrivateFiles?: () => Promise<void>;
  readonly releaseSlot?: () => void;
}

export interface ResourceJoin extends ProcessJoin {
  /** Releases the resources of a launch that failed, when no process did. */
  stopAndJoin(): Promise<void>;
}

/** Releases a launch's resources once, when its process is gone. */
export function createResourceJoin({ releasePrivateFiles, releaseSlot }: LaunchResources): ResourceJoin | undefined {
  if (!releasePrivateFiles && !releaseSlot) return undefined;
  let released: Promise<void> | undefined;
  const release = (): Promise<void> => {
    released ??= (async () => {
      try {
        await releasePrivateFiles?.();
      } finally {
        releaseSlot?.();
      }
    })();
    return released;
  };
  return { disposed: release, stopAndJoin: release };
}
