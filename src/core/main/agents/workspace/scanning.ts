/** Turns what an agent left in its private copy into a change set for the person's review. */
import type { IdePreparedEdit } from '#contracts/shared/ai-tasks/changes/prepared-edit.ts';
import type { LeaseAnswer, LeaseView } from '#contracts/shared/ai-tasks/leases.ts';
import { prepareTextEdit } from '../containment/review/prepared-edit.ts';
import type { WorkspaceSnapshot } from '../containment/snapshot/contract.ts';
import { type ChangeScan as ScannedChanges, scanChangeSet } from '../containment/snapshot/scanner.ts';
import { GENERATION_GONE, leaseFailure, leaseSuccess, wrongState } from './answers.ts';
import type { ContainedLeases } from './contained.ts';
import type { LeaseOwner, LeaseRecord } from './contract.ts';
import type { LeaseCore } from './core.ts';
import type { LeaseInteractiveRuns } from './interactive-runs.ts';
import { isMutableBeforeScan } from './states.ts';

/**
 * Marks a scan that broke off, as opposed to one that was refused. It is stored in the record's
 * rejected.code, so a later scan() can tell that trying again makes sense.
 */
const SCAN_FAILED = 'workspace_scan_failed';

/** A scan that failed is told like one that was refused. */
type ChangeScan =
  | Extract<ScannedChanges, { ok: true }>
  | (Omit<Extract<ScannedChanges, { ok: false }>, 'code'> & { readonly code: string });

export interface LeaseScanPorts {
  readonly runs: Pick<LeaseInteractiveRuns, 'join'>;
  readonly contained: ContainedLeases;
  readonly platform: NodeJS.Platform;
}

/**
 * A scan is recorded as begun, then carried out by completeScan, which recovery also calls. It
 * therefore has to work from the record and the copy alone.
 */
export class LeaseScans {
  readonly #core: LeaseCore;
  readonly #ports: LeaseScanPorts;

  constructor(core: LeaseCore, ports: LeaseScanPorts) {
    this.#core = core;
    this.#ports = ports;
  }

  async scan(owner: LeaseOwner, leaseId: string): Promise<LeaseAnswer<LeaseView>> {
    return await this.#core.ownedSerial(owner, leaseId, async (record) => {
      const { backend, mode, state } = record;
      // A contained lease is not scanned here; its answer comes from a sync.
      if (backend === 'contained') return await this.#answer(await this.#ports.contained.sync(record));
      if (mode !== 'isolated') {
        return leaseFailure('workspace_mode_unsupported', 'only an isolated lease has a change set');
      }
      // One that was refused stays so, but a full disk may have room by now.
      const isRepeated = record.rejected?.code === SCAN_FAILED;
      // Already scanned, so the stored result is the answer. A stored refusal is told through the
      // view here, though the scan that met it answered with a failure.
      if (state === 'awaiting-review' && !isRepeated) return await this.#answer(record);
      if (state !== 'awaiting-review' && !isMutableBeforeScan(state)) return wrongState(state);
      // Joined before the scan is recorded, since these runs work in the copy that is about to be
      // read.
      await this.#ports.runs.join(leaseId);
      // The old rejection has to go first. If the copy turns out to be gone, completeScan does not
      // touch that field, and the answer below would repeat the old failure.
      const current = isRepeated ? await this.#core.write(record, { state: 'running', rejected: null }) : record;
      // Written before the work starts: after a crash the state 'scanning' is what tells recovery
      // to run completeScan.
      const scanning = await this.#core.write(current, {
        state: 'scanning',
        intent: { operation: 'scan', key: null },
        resumeOperation: 'complete-scan',
      });
      const scanned = await this.completeScan(scanning);
      const { rejected } = scanned;
      // A refusal is a failed answer although the lease now awaits review. A missing copy sets no
      // rejection, so it is told by the view with its 'recovery-required'.
      return rejected ? leaseFailure(rejected.code, rejected.detail) : await this.#answer(scanned);
    });
  }

  async #answer(record: LeaseRecord): Promise<LeaseAnswer<LeaseView>> {
    return leaseSuccess(await this.#core.view(record));
  }

  /** Also for a scan that a crash cut short. */
  async completeScan(record: LeaseRecord): Promise<LeaseRecord> {
    const snapshot = await this.#core.snapshot(record);
    // Without the copy there is nothing to scan or to go back to, so discarding is the one way
    // offered.
    if (!snapshot) {
      const { code, detail } = GENERATION_GONE;
      return await this.#core.write(record, {
        state: 'recovery-required',
        failurePhase: 'scanning',
        resumeOperation: 'discard',
        recovery: { statuses: [], allowed: ['discard'] },
        outcome: { code, detail },
      });
    }
    const scan = await this.#scan(record, snapshot);
    // Both results end in the same state. What tells them apart is that one of changeSet and
    // rejected is set and the other null, so a result from an earlier scan can't linger.
    const settled = { state: 'awaiting-review', intent: null, resumeOperation: null } as const;
    if (scan.ok) {
      return await this.#core.write(record, { ...settled, changeSet: scan.changeSet, rejected: null, outcome: null });
    }
    const { code, detail, items, count } = scan;
    const rejected = { code, detail, items, count };
    return await this.#core.write(record, { ...settled, changeSet: null, rejected, outcome: { code, detail } });
  }

  async #scan({ leaseId, changePolicy }: LeaseRecord, snapshot: WorkspaceSnapshot): Promise<ChangeScan> {
    const git = this.#core.git();
    // Gives a failure the shape of the scanner's own refusal, with no items, so completeScan
    // handles both alike.
    const failed = (code: string, detail: string) => ({ ok: false, code, detail, items: [], count: 0 }) as const;
    if (!git) return failed('workspace_git_unavailable', 'no Git on this machine');
    const { platform } = this.#ports;
    try {
      // The await matters: without it a rejected promise would leave this method past the catch.
      return await scanChangeSet({ snapshot, attemptId: leaseId, changePolicy, git, platform });
    } catch (error) {
      // A full disk, for one. All that the agent made is still there.
      return failed(SCAN_FAILED, (error as Error).message);
    }
  }

  /**
   * The digest ties the preview to the change set the caller saw. After a new scan with another
   * result, the old digest is turned down.
   */
  async preparedEdit(
    owner: LeaseOwner,
    leaseId: string,
    changeSetDigest: string,
  ): Promise<LeaseAnswer<IdePreparedEdit>> {
    return await this.#core.ownedSerial(owner, leaseId, async (record) => {
      const { backend, mode, state, changeSet } = record;
      const isScanned = backend === 'host' && mode === 'isolated' && state === 'awaiting-review';
      // A refused scan has a null changeSet, which can't equal a digest, so it also ends here and
      // changeSet is present below.
      if (!isScanned || changeSet?.digest !== changeSetDigest) {
        return leaseFailure('workspace_preview_unavailable', 'a current scanned isolated snapshot is required');
      }
      const snapshot = await this.#core.snapshot(record);
      // A missing copy is merely told here; the record is not moved to 'recovery-required' as in
      // completeScan.
      if (!snapshot) return leaseFailure('workspace_snapshot_failed', 'snapshot generation is gone');
      try {
        return leaseSuccess(await prepareTextEdit(snapshot, changeSet));
      } catch (error) {
        const detail = (error as Error).message || 'snapshot images unavailable';
        return leaseFailure('workspace_preview_unsupported', detail);
      }
    });
  }
}
