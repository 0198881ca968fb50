/*
 * Answers whether a new copy or apply may go onto the disk, and holds its place until the caller
 * releases it. A request waits its turn, counts the stores anew, adds the reservations kept in
 * memory and compares the sum with the ceilings; a copy is also checked against the free space of
 * the volume. Reservations are known to one object alone, so those who share the stores must share
 * the object too. What can't be counted is refused.
 */
import path from 'node:path';
import { type OriginSurvey, surveyOrigin } from '../snapshot/capture-pass.ts';
import { retrySnapshotCapture, snapshotLimitsWithin } from '../snapshot/capture.ts';
import type { CaptureLimits, CaptureOptions } from '../snapshot/contract.ts';
import { checkSnapshotCancellation } from '../snapshot/snapshot-errors.ts';
import {
  type GenerationAdmission,
  generationCapacityIssue,
  type HeldGeneration,
  type PendingRecovery,
  recoveryCapacityIssue,
  tightenedCapacity,
  UNKNOWN_OWNER,
} from './ceilings.ts';
import {
  type CapacityRefusal,
  defaultStatfs,
  type Estimate,
  volumeReserveIssue,
  type VolumeStatistics,
} from './footprint.ts';
import { type CapacityStore, heldWorkspaces } from './held.ts';
import {
  type AgentWorkspaceCapacity,
  COPIES_PER_SNAPSHOT,
  SNAPSHOT_BYTES_RESERVE,
  SNAPSHOT_ENTRIES_RESERVE,
} from './limits.ts';

/**
 * The caller must release it after success and after failure alike, or the place stays taken as
 * long as this object lives.
 */
export interface CapacityReservation {
  /** Once what was reserved lies on the disk, or won't. */
  readonly release: () => void;
}

export type SnapshotReservation = CapacityReservation & { readonly limits: CaptureLimits };

/**
 * The measured size of one copy, before the factor and the reserves are added.
 */
export interface SnapshotEstimate extends Estimate {
  readonly limits: CaptureLimits;
}

/** What a copy of the project would hold, and the limits under which to capture it. */
export async function estimateSnapshotCapacity(options: CaptureOptions): Promise<SnapshotEstimate> {
  const limits = snapshotLimitsWithin(options.limits);
  // Runs through the same retry as a capture, so a project that changes during the survey is
  // handled by the same rules.
  const survey = (): Promise<OriginSurvey> => surveyOrigin(options, limits);
  const { bytes, files } = await retrySnapshotCapture(limits, survey, () => {}, options.signal);
  return { bytes, entries: files.length, limits };
}

/** Lets new copies and unresolved applies of all agents onto the disk, or not. One for the whole host. */
export class AgentWorkspaceSharedCapacity {
  readonly #stores: readonly CapacityStore[];
  readonly #capacity: AgentWorkspaceCapacity;
  readonly #statistics: VolumeStatistics;
  /**
   * Places that were granted and not yet released. The disk may not show them yet.
   */
  readonly #generations = new Map<number, HeldGeneration>();
  readonly #recoveries = new Map<number, PendingRecovery>();
  #lastNumber = 0;
  /**
   * The end of the queue, which the next request waits for.
   */
  #work: Promise<unknown> = Promise.resolve();

  constructor(
    stores: readonly CapacityStore[],
    options: { readonly capacity?: Partial<AgentWorkspaceCapacity>; readonly statfs?: VolumeStatistics } = {},
  ) {
    this.#stores = stores;
    this.#capacity = tightenedCapacity(options.capacity);
    this.#statistics = options.statfs ?? defaultStatfs;
  }

  /**
   * Unless a volume is given, the one that holds the first store's parent directory is measured,
   * so there must be at least one store.
   */
  async reserveGeneration(
    origin: string,
    estimate: Estimate,
    volumeRoot: string = path.dirname(this.#stores[0]!.root),
    admission: GenerationAdmission = {},
  ): Promise<CapacityReservation | CapacityRefusal> {
    // Counting and reserving form one turn. Otherwise two requests could both see the last free
    // place and both take it.
    return await this.#inOrder(async () => {
      const held = await heldWorkspaces(this.#stores).catch(() => null);
      if (!held) return refusal('workspace_generation_limit_exceeded', 'the held generations cannot be counted');
      // A copy of unknown origin is charged to the origin that asks, and as writable. It thus
      // weighs on each project in turn but counts once for the application.
      const rows = held.generations.map((row) => (row.origin === UNKNOWN_OWNER ? { origin, readOnly: false } : row));
      // A copy that is on the disk but whose reservation isn't released counts twice for that
      // time. Releasing too early would instead leave a moment in which it counts nowhere.
      const all = [...rows, ...this.#generations.values()];
      const issue =
        generationCapacityIssue(all, origin, 1, this.#capacity, admission) ??
        (await volumeReserveIssue(volumeRoot, estimate, this.#capacity, this.#statistics));
      return issue ?? this.#reserve(this.#generations, { origin, readOnly: admission.readOnly ?? false });
    });
  }

  /** Measures the project first, and reserves room for its copy with all that belongs to it. */
  async reserveSnapshot(
    origin: string,
    options: CaptureOptions,
    volumeRoot?: string,
    admission?: GenerationAdmission,
  ): Promise<SnapshotReservation | CapacityRefusal> {
    // The survey runs outside the queue, so a large project doesn't hold up other requests.
    const { bytes, entries, limits } = await estimateSnapshotCapacity(options);
    checkSnapshotCancellation(options.signal);
    const estimate = {
      bytes: bytes * COPIES_PER_SNAPSHOT + SNAPSHOT_BYTES_RESERVE,
      entries: entries * COPIES_PER_SNAPSHOT + SNAPSHOT_ENTRIES_RESERVE,
    };
    // An undefined volume or admission takes the default there.
    const answer = await this.reserveGeneration(origin, estimate, volumeRoot, admission);
    if (!('release' in answer)) {
      checkSnapshotCancellation(options.signal);
      return answer;
    }
    // The abort may have come while waiting in the queue. The place is given back before the
    // check, since the caller may never receive the reservation.
    if (options.signal?.aborted) answer.release();
    checkSnapshotCancellation(options.signal);
    return { ...answer, limits };
  }

  /** Why this installation may begin no apply, or null. */
  async recoveryIssue(installationId: string): Promise<CapacityRefusal | null> {
    // Takes a turn in the queue but passes no reservations, so the answer rests on the disk alone.
    // To hold a place, the apply must still reserve.
    return await this.#inOrder(() => this.#recoveryIssue(installationId, []));
  }

  /** Holds the place of an apply until its record says "applying". */
  async reserveRecovery(installationId: string): Promise<CapacityReservation | CapacityRefusal> {
    return await this.#inOrder(async () => {
      const issue = await this.#recoveryIssue(installationId, [...this.#recoveries.values()]);
      // The bytes are 0 because the disk holds nothing of this apply yet, so the reservation
      // weighs on the counts but not on the byte ceilings.
      return issue ?? this.#reserve(this.#recoveries, { installationId, bytes: 0 });
    });
  }

  async #recoveryIssue(installationId: string, reserved: readonly PendingRecovery[]): Promise<CapacityRefusal | null> {
    const held = await heldWorkspaces(this.#stores).catch(() => null);
    if (!held) return refusal('workspace_recovery_capacity_exceeded', 'the held recoveries cannot be counted');
    // An apply of unknown owner keeps its bytes and is charged to the installation that asks.
    const rows = held.recoveries.map((row) =>
      row.installationId === UNKNOWN_OWNER ? { ...row, installationId } : row,
    );
    return recoveryCapacityIssue([...rows, ...reserved], installationId, this.#capacity);
  }

  #reserve<Row>(reservations: Map<number, Row>, row: Row): CapacityReservation {
    this.#lastNumber += 1;
    // Numbers are never used again, so releasing twice does nothing and can't free the place of
    // another.
    const number = this.#lastNumber;
    reservations.set(number, row);
    return { release: () => void reservations.delete(number) };
  }

  #inOrder<Result>(work: () => Promise<Result>): Promise<Result> {
    const result = this.#work.then(work);
    // The queue goes on after a failure, which still reaches the caller through the result.
    // Without the catch, one failed request would fail all later ones.
    this.#work = result.catch(() => {});
    return result;
  }
}

function refusal(code: CapacityRefusal['code'], detail: string): CapacityRefusal {
  return { code, detail };
}
