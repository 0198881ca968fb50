/** Which window runs a schedule: of those that could, the one that has been there longest. */
import { PLUGIN_SCHEDULE_LEASE_MS } from './limits.ts';
import type { PluginScheduleRecord } from './schedule-record.ts';

export interface ScheduleCandidate {
  readonly ownerId: string;
  readonly projectKey: string | null;
  /** The grants of the window's folders. */
  readonly roots: readonly string[];
  readonly joinedAtMs: number;
  readonly seenAtMs: number;
}

export type ScheduleEligibility = Pick<PluginScheduleRecord, 'rootGrantId' | 'projectKey'>;

/**
 * The bound is strict: with a lease of 90 000 ms, a window seen 89 999 ms ago is live and one seen
 * 90 000 ms ago is not.
 */
function isLive({ seenAtMs }: ScheduleCandidate, now: number): boolean {
  return now - seenAtMs < PLUGIN_SCHEDULE_LEASE_MS;
}

/**
 * A null in the wanted schedule asks for nothing, so one with neither project nor root fits any
 * window. Otherwise the project keys must be equal, and the root must be among the window's own.
 */
function fits({ roots, projectKey }: ScheduleCandidate, wanted: ScheduleEligibility): boolean {
  if (wanted.projectKey !== null && wanted.projectKey !== projectKey) return false;
  return wanted.rootGrantId === null || roots.includes(wanted.rootGrantId);
}

export class PluginScheduleElection {
  readonly #candidates = new Map<string, ScheduleCandidate>();

  /** A window that changes its folders has not become younger. */
  join(ownerId: string, roots: readonly string[], now: number, projectKey: string | null = null): void {
    // Joining again replaces the roots, the project key and the time last seen, but keeps the
    // first joining time, on which the order of `roster` rests.
    const joinedAtMs = this.#candidates.get(ownerId)?.joinedAtMs ?? now;
    const sorted = [...new Set(roots)].sort();
    this.#candidates.set(ownerId, { ownerId, projectKey, roots: sorted, joinedAtMs, seenAtMs: now });
  }

  /**
   * False means that the window is not registered, as after `expire` or `leave`. Only `join` can
   * add it, since a renewal carries no roots.
   */
  renew(ownerId: string, now: number): boolean {
    const candidate = this.#candidates.get(ownerId);
    if (candidate) this.#candidates.set(ownerId, { ...candidate, seenAtMs: now });
    return candidate !== undefined;
  }

  leave(ownerId: string): boolean {
    return this.#candidates.delete(ownerId);
  }

  /** Drops the windows that have fallen silent, and answers them. */
  expire(now: number): readonly string[] {
    const silent = [...this.#candidates.values()].filter((candidate) => !isLive(candidate, now));
    for (const { ownerId } of silent) this.#candidates.delete(ownerId);
    return silent.map(({ ownerId }) => ownerId);
  }

  /**
   * Applies the lease itself, so a silent window gets no schedule even before `expire` removes it.
   * Equal joining times fall back to the owner id, which keeps the choice the same between calls.
   */
  roster(now: number): readonly ScheduleCandidate[] {
    return [...this.#candidates.values()]
      .filter((candidate) => isLive(candidate, now))
      .sort((left, right) => left.joinedAtMs - right.joinedAtMs || left.ownerId.localeCompare(right.ownerId));
  }

  ownerFor(wanted: ScheduleEligibility, now: number): string | null {
    return this.roster(now).find((candidate) => fits(candidate, wanted))?.ownerId ?? null;
  }

  owns(ownerId: string, wanted: ScheduleEligibility, now: number): boolean {
    return this.ownerFor(wanted, now) === ownerId;
  }
}
