/** Makes a lease: its record first, so that nothing a crash leaves is nobody's, and then its copy of the project. */
import { randomBytes } from 'node:crypto';
import { realpathSync, statSync } from 'node:fs';
import type { LeaseAnswer, LeaseOpenRequest, LeaseView } from '#contracts/shared/ai-tasks/leases.ts';
import { isRecord } from '#contracts/shared/records/members.ts';
import { originKey } from '../containment/capacity/held.ts';
import { snapshotCaptureFor } from '../containment/snapshot/capture.ts';
import type { CaptureLimits, CaptureOptions, WorkspaceSnapshot } from '../containment/snapshot/contract.ts';
import { SNAPSHOT_BACKEND_CATALOGUE } from '../containment/snapshot/limits.ts';
import { WorkspaceSnapshotError } from '../containment/snapshot/snapshot-errors.ts';
import type { SnapshotGit } from '../../platform/process/tools/snapshot-git.ts';
import { leaseFailure, LeaseRefusal, leaseSuccess, refuseLease } from './answers.ts';
import type { LeaseOrigin, LeaseOutcome, LeaseOwner, LeaseRecord } from './contract.ts';
import type { LeaseCore } from './core.ts';
import { agentWorkspaceOpenIssue, baseCommitOf } from './open-request.ts';
import { assertDirectCurrent } from './workspace-edits.ts';

/** A place for one more copy; `limits` bound its capture. */
export interface SnapshotPlace {
  /**
   * Called once the capture is over, whether it succeeded or failed.
   */
  readonly release: () => void;
  readonly limits?: CaptureLimits;
}

/** Null where nothing is counted. */
export type ReserveSnapshot = (
  record: LeaseRecord,
  capture: CaptureOptions,
) => Promise<SnapshotPlace | LeaseOutcome | null>;

/**
 * Takes a lease from request to `ready`. open() writes the record and calls #prepare, which for a
 * mode with a copy goes through capture(): reserve a place, copy, publish, and name the copy in
 * the record. A failure on the way ends in forget(), so no half-made lease is offered.
 */
export class LeaseOpenings {
  readonly #core: LeaseCore;
  readonly #reserve: ReserveSnapshot;

  constructor(core: LeaseCore, reserve: ReserveSnapshot) {
    this.#core = core;
    this.#reserve = reserve;
  }

  async open(owner: LeaseOwner, origin: LeaseOrigin, request: LeaseOpenRequest): Promise<LeaseAnswer<LeaseView>> {
    await this.#core.load();
    // The request is checked before its fields are read below, as it may not have the form that
    // its type promises.
    const issue = agentWorkspaceOpenIssue(request);
    if (issue) return leaseFailure(issue.code, issue.detail);
    const place = isRecord(origin) ? placeOf(origin.originRoot) : null;
    if (!place || !this.#core.isInProject(place)) {
      return leaseFailure('workspace_request_invalid', 'the workspace is not a directory of the open project');
    }
    const git = this.#core.git();
    if (!git) return leaseFailure('workspace_git_unavailable', 'no Git on this machine');
    const { taskId, attemptId, mode, baseRevision, automation, readScope = ['**'], writePolicy = null } = request;
    const leaseId = `wl-${randomBytes(16).toString('hex')}`;
    // The record starts without a generation. `generationId` gets its value when the copy exists,
    // so a record with null here has none to its name.
    const facts = {
      leaseId,
      owner: { pluginId: owner.pluginId, installationId: owner.installationId },
      taskId,
      attemptId,
      workspaceId: origin.workspaceId,
      mode,
      backend: 'host',
      automation,
      ...place,
      baseCommit: baseCommitOf(baseRevision),
      readScope: [...readScope],
      changePolicy: writePolicy,
      generationId: null,
      backendCatalogue: SNAPSHOT_BACKEND_CATALOGUE,
      writes: 0,
      intent: null,
      resumeOperation: null,
      outcome: null,
      changeSet: null,
      rejected: null,
      recovery: null,
      apply: null,
    } as const;
    // The lease's queue is held from the record's creation until it is ready or forgotten, so
    // other work queued for this lease can't see it half made.
    const answer = await this.#core.records.serial(leaseId, async () => {
      const record = await this.#core.records.create(facts);
      try {
        const ready = await this.#prepare(record, git);
        return leaseSuccess(await this.#core.view(ready));
      } catch (error) {
        // #prepare may have written a newer record before it failed, perhaps one that names a
        // copy. The latest is used, so that this copy is released as well.
        await this.forget(this.#core.get(leaseId) ?? record);
        // Expected refusals become answers with their code. Anything else is thrown on, after the
        // same clean-up.
        if (error instanceof WorkspaceSnapshotError) return leaseFailure(error.code, error.message);
        if (error instanceof LeaseRefusal) return leaseFailure(error.code, error.message);
        throw error;
      }
    });
    if (!answer?.ok) this.#core.records.letGo(leaseId);
    return answer!;
  }

  async #prepare(record: LeaseRecord, git: SnapshotGit): Promise<LeaseRecord> {
    // A direct lease works in the project itself: it gets no copy, and its `generationId` stays
    // null. What is checked instead is the project against the record.
    if (record.mode === 'direct') {
      await assertDirectCurrent(record, git);
      return await this.#core.write(record, { state: 'ready' });
    }
    return await this.capture(record, git, (snapshot) =>
      this.#core.write(record, { state: 'ready', generationId: snapshot.layout.id }),
    );
  }

  /** Gives a lease a copy of its project, or leaves none behind. `pin` writes the record that names it. */
  async capture(
    record: LeaseRecord,
    git: SnapshotGit,
    pin: (snapshot: WorkspaceSnapshot) => Promise<LeaseRecord>,
  ): Promise<LeaseRecord> {
    const capture = captureOf(record, git);
    const place = await this.#reserve(record, capture);
    // A refusal is told from a place by its `code`. It is thrown before the try, as there is
    // nothing to release yet. Null goes on without limits.
    if (place && 'code' in place) throw new LeaseRefusal(place);
    let snapshot: WorkspaceSnapshot | undefined;
    try {
      // The capture's `attemptId` is given the lease's id here, not the attempt that the record
      // names. Limits are passed just when the reservation set some.
      snapshot = await snapshotCaptureFor({
        ...capture,
        ...(place?.limits && { limits: place.limits }),
        storeRoot: this.#core.snapshots.generationsRoot,
        attemptId: record.leaseId,
        now: () => this.#core.now(),
        isReadOnly: record.mode === 'read-only',
      });
      // Published before `pin` runs, so no record names a copy that isn't there yet.
      await this.#core.snapshots.publish(record, snapshot);
      return await pin(snapshot);
    } catch (error) {
      // `pin` can fail after its record has taken effect. A copy that the current record names is
      // therefore kept, and one that nobody names is retired. If its removal can't be confirmed,
      // that refusal takes the place of the first error, because the remains matter more.
      const isNamed = snapshot && this.#core.get(record.leaseId)?.generationId === snapshot.layout.id;
      if (snapshot && !isNamed && !(await this.#core.snapshots.retire(snapshot))) {
        refuseLease('workspace_cleanup_uncertain', 'the generation could not be confirmed removed');
      }
      throw error;
    } finally {
      place?.release();
    }
  }

  /** Drops a lease that never became ready, with what was made for it. The next start finds what stays. */
  async forget(record: LeaseRecord): Promise<void> {
    // The copy goes before the record. After a crash in between, the record still tells of the
    // lease; the other way round, the copy would belong to nobody.
    await this.#core.snapshots.release(record);
    await this.#core.records.remove(record.leaseId);
  }
}

/**
 * Takes the scope and the policy from the record and not from the request, so each later capture
 * of a lease has the same bounds as its first.
 */
export function captureOf(record: LeaseRecord, git: SnapshotGit): CaptureOptions {
  const { originRoot, baseCommit, readScope, changePolicy } = record;
  return { originRoot, baseCommit, readScope, changePolicy, git };
}

export function originKeyOf({ originIdentity }: Pick<LeaseRecord, 'originIdentity'>): string {
  return originKey(originIdentity);
}

/** The real directory behind a path. */
export function placeOf(folder: string): Pick<LeaseRecord, 'originRoot' | 'originIdentity'> | null {
  // Links are resolved first, and the status is that of the resolved path. Device and inode are
  // read as big integers, which keeps them exact, and stored as text, since JSON can't hold such
  // integers. A missing folder, a file or an unreadable path all give null.
  try {
    const originRoot = realpathSync(folder);
    const status = statSync(originRoot, { bigint: true });
    if (!status.isDirectory()) return null;
    return { originRoot, originIdentity: { dev: String(status.dev), ino: String(status.ino) } };
  } catch {
    return null;
  }
}
