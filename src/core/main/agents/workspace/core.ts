/** What the operations on leases share: the records, their copies, and the order of the work on each. */
import path from 'node:path';
import type { AgentChange } from '#contracts/shared/ai-tasks/changes/change-set.ts';
import type { LeaseAnswer, LeaseView } from '#contracts/shared/ai-tasks/leases.ts';
import type { WorkspaceSnapshot } from '../containment/snapshot/contract.ts';
import type { SnapshotGit } from '../../platform/process/tools/snapshot-git.ts';
import { isLeaseId, leaseFailure, LeaseRefusal, NO_SUCH_LEASE } from './answers.ts';
import type { LeaseOwner, LeaseRecord } from './contract.ts';
import { PinnedSnapshots } from './pinned-snapshots.ts';
import { type DurableBoundary, type LeasePatch, LeaseRecords } from './records.ts';
import type { LeaseViews } from './views.ts';

export interface LeaseCorePorts {
  readonly storeRoot: string;
  /** Asked until there is one: the person may install it, or a full disk have room. */
  readonly git: SnapshotGit | null | (() => Promise<SnapshotGit | null>);
  /** Whether a project that is open here has the origin. Without it every origin counts. */
  readonly originInProject?: ((originRoot: string) => boolean) | undefined;
  /** Told of each file of a project that an apply has moved. */
  readonly onMoved?: ((from: string, to: string) => unknown) | undefined;
  readonly now: () => string;
  /** The end of the recovery. */
  readonly recovered: () => Promise<unknown>;
  readonly observe?: DurableBoundary | undefined;
}

type Work<Value> = (record: LeaseRecord) => LeaseAnswer<Value> | Promise<LeaseAnswer<Value>>;

export class LeaseCore {
  readonly records: LeaseRecords;
  readonly snapshots: PinnedSnapshots;
  readonly #ports: LeaseCorePorts;
  readonly #views: LeaseViews;
  readonly #changes = new Set<Promise<unknown>>();
  #opened: Promise<void> | undefined;
  #git: SnapshotGit | null = null;

  constructor(ports: LeaseCorePorts, views: LeaseViews) {
    this.#ports = ports;
    this.#views = views;
    this.records = new LeaseRecords(ports.storeRoot, ports.now, ports.observe);
    this.snapshots = new PinnedSnapshots(ports.storeRoot, this.records);
  }

  /** For every operation to begin with: what a crash left is settled by then, as far as it can be. */
  async load(): Promise<void> {
    await this.open();
    await this.#ports.recovered();
    await this.#findGit();
  }

  /** For the recovery itself. */
  open(): Promise<void> {
    this.#opened ??= this.#open().catch((error: unknown) => {
      // The next call tries again.
      this.#opened = undefined;
      throw error;
    });
    return this.#opened;
  }

  async #open(): Promise<void> {
    await this.#findGit();
    await this.records.refresh();
  }

  async #findGit(): Promise<void> {
    const { git } = this.#ports;
    this.#git ??= typeof git === 'function' ? await git().catch(() => null) : git;
  }

  git(): SnapshotGit | null {
    return this.#git;
  }

  now(): string {
    return this.#ports.now();
  }

  get(leaseId: string): LeaseRecord | undefined {
    return this.records.get(leaseId);
  }

  /** Nothing for a lease of another owner, or of a project that isn't open here. */
  owned(owner: LeaseOwner, leaseId: unknown): LeaseRecord | undefined {
    const record = isLeaseId(leaseId) ? this.get(leaseId) : undefined;
    return record && isOwnedBy(record, owner) && this.isInProject(record) ? record : undefined;
  }

  isInProject({ originRoot }: Pick<LeaseRecord, 'originRoot'>): boolean {
    return this.#ports.originInProject?.(originRoot) ?? true;
  }

  /** The owner's leases in the open project, as all hosts left them. */
  async allOwned(owner: LeaseOwner): Promise<readonly LeaseRecord[]> {
    await this.load();
    await this.records.refresh();
    return this.records.all().filter((record) => isOwnedBy(record, owner) && this.isInProject(record));
  }

  /** Runs the work in the lease's order, on its record as it stands then. A refusal thrown within is the answer. */
  async serial<Value>(leaseId: string, work: Work<Value>): Promise<LeaseAnswer<Value>> {
    const answer = await this.records.serial(leaseId, async () => {
      const record = this.get(leaseId);
      if (!record) return NO_SUCH_LEASE;
      try {
        return await work(record);
      } catch (error) {
        if (error instanceof LeaseRefusal) return leaseFailure(error.code, error.message);
        throw error;
      }
    });
    return answer ?? leaseFailure('workspace_lease_elsewhere', 'another instance of Vorn works with this lease');
  }

  /** The same for an owner, whose right to the lease is looked at before and after the wait. */
  async ownedSerial<Value>(owner: LeaseOwner, leaseId: string, work: Work<Value>): Promise<LeaseAnswer<Value>> {
    await this.load();
    // Another host may have made it since the table was read.
    if (isLeaseId(leaseId) && !this.get(leaseId)) await this.records.refresh();
    if (!this.owned(owner, leaseId)) return NO_SUCH_LEASE;
    return await this.serial(leaseId, (record) => (this.owned(owner, leaseId) ? work(record) : NO_SUCH_LEASE));
  }

  /** Runs work that changes the person's own files. The end of the host waits for it. */
  async changeProject<Result>(work: () => Promise<Result>): Promise<Result> {
    const change = work();
    this.#changes.add(change);
    try {
      return await change;
    } finally {
      this.#changes.delete(change);
    }
  }

  /** For what is kept by a file's path. Once more does no harm. */
  tellMoves(originRoot: string, entries: readonly Pick<AgentChange, 'kind' | 'path' | 'from'>[] = []): void {
    for (const { kind, from, path: to } of entries)
      if (kind === 'rename' && from) this.#ports.onMoved?.(path.join(originRoot, from), path.join(originRoot, to));
  }

  async projectsSettled(): Promise<void> {
    await Promise.allSettled(this.#changes);
  }

  write(record: LeaseRecord, patch: LeasePatch): Promise<LeaseRecord> {
    return this.records.write(record, patch);
  }

  snapshot(record: LeaseRecord): Promise<WorkspaceSnapshot | null> {
    return this.snapshots.of(record);
  }

  view(record: LeaseRecord): Promise<LeaseView> {
    return this.#views.view(record, () => this.snapshot(record));
  }
}

export function isOwnedBy({ owner }: Pick<LeaseRecord, 'owner'>, { pluginId, installationId }: LeaseOwner): boolean {
  return owner.pluginId === pluginId && owner.installationId === installationId;
}
