/*
 * Opens disposable trees for verifiers from isolated leases that await review, and keeps track of
 * which are open. The serial section of the lease is held from the check of its state until the
 * tree stands, so the reviewed changes can't move meanwhile. In between, the snapshot and the
 * installed packages are measured and room is reserved before anything is written. An entry in the
 * shared map begins with the opened tree and ends with its confirmed removal.
 */
import type { LeaseAnswer } from '#contracts/shared/ai-tasks/leases.ts';
import type { Estimate } from '../../containment/capacity/footprint.ts';
import { GENERATION_GONE, leaseFailure, leaseSuccess, wrongState } from '../answers.ts';
import type { LeaseOutcome, LeaseOwner, LeaseRecord, VerificationCopy, VerificationSubject } from '../contract.ts';
import type { LeaseCore } from '../core.ts';
import { originKeyOf } from '../opening.ts';
import { findInstalledPackages } from './installed-packages.ts';
import { openLeaseVerification, type OpenedVerification } from './copy.ts';

/** Null where nothing is counted. */
export type ReserveGeneration = (
  record: LeaseRecord,
  estimate: Estimate,
) => Promise<{ readonly release: () => void } | LeaseOutcome | null>;

export class LeaseVerificationCopies {
  readonly #core: LeaseCore;
  readonly #reserve: ReserveGeneration;
  /** The origins of the open copies, by their generation. */
  readonly #open = new Map<string, { readonly leaseId: string; readonly origin: string }>();

  constructor(core: LeaseCore, reserve: ReserveGeneration) {
    this.#core = core;
    this.#reserve = reserve;
  }

  get open(): ReadonlyMap<string, { readonly leaseId: string; readonly origin: string }> {
    return this.#open;
  }

  async verificationCopy(
    owner: LeaseOwner,
    leaseId: string,
    subject: VerificationSubject = 'candidate',
  ): Promise<LeaseAnswer<VerificationCopy>> {
    return await this.#core.ownedSerial(owner, leaseId, async (record) => {
      const { mode, backend, state, changeSet, rejected } = record;
      if (mode !== 'isolated' || backend !== 'host' || state !== 'awaiting-review') return wrongState(state);
      // Only the candidate needs a change set. If the scan rejected the changes, its code is
      // passed on as the reason.
      if (subject === 'candidate' && !changeSet) {
        return leaseFailure(rejected?.code ?? 'workspace_change_unsupported', 'nothing to verify');
      }
      const snapshot = await this.#core.snapshot(record);
      if (!snapshot) return GENERATION_GONE;
      const { entries } = snapshot.manifest;
      const bytes = entries.reduce((sum, { size }) => sum + size, 0);
      const packages = await findInstalledPackages(
        record.originRoot,
        entries.map((entry) => entry.path),
        (changeSet?.entries ?? []).map((entry) => entry.path),
      );
      // Snapshot and packages are reserved as one: 300 bytes in 4 entries and 5000 bytes in 20 ask
      // for 5300 bytes and 24 entries.
      const place = await this.#reserve(record, {
        bytes: bytes + (packages?.bytes ?? 0),
        entries: entries.length + (packages?.entries ?? 0),
      });
      // Three answers are possible: null where nothing is counted, a refusal, which has a code, or
      // a place to release later.
      if (place && 'code' in place) return leaseFailure(place.code, place.detail);
      let opened: OpenedVerification;
      try {
        const { generationsRoot } = this.#core.snapshots;
        opened = await openLeaseVerification(generationsRoot, record, { snapshot, subject, packages }, () =>
          this.#core.now(),
        );
      } catch (error) {
        const detail = `the verification generation failed: ${(error as Error).message}`;
        return leaseFailure('workspace_snapshot_failed', detail);
      } finally {
        // What lies on the disk is counted there.
        place?.release();
      }
      const { directory, report, receipt } = opened;
      // Keyed by generation, not by lease, so one lease can have several copies open.
      this.#open.set(receipt.id, { leaseId, origin: originKeyOf(record) });
      const release = async (): Promise<void> => {
        // An unconfirmed removal leaves the entry, and the origin still counts as having an open
        // copy.
        if (await opened.release()) this.#open.delete(receipt.id);
      };
      return leaseSuccess({ directory, report, release });
    });
  }
}
