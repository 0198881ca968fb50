/** The private copies that leases work in, proven anew whenever they are used. */
import { lstatSync } from 'node:fs';
import path from 'node:path';
import { atomicWriteTextFile } from '../../filesystem/durable/atomic-write.ts';
import { isAdmittedSnapshotBackend } from '../containment/snapshot/capture.ts';
import type { WorkspaceSnapshot } from '../containment/snapshot/contract.ts';
import { discardGeneration, releaseGeneration } from '../containment/snapshot/generations.ts';
import { loadStoredSnapshot, storedSnapshotText } from '../containment/snapshot/stored-snapshot.ts';
import type { LeaseRecord } from './contract.ts';
import type { LeaseRecords } from './records.ts';

type SnapshotHolder = Pick<LeaseRecord, 'leaseId' | 'generationId' | 'backendCatalogue'>;

/** Whether a snapshot is the one that a lease names, in the form of today. */
export function isPinnedLeaseSnapshot(record: SnapshotHolder, snapshot: WorkspaceSnapshot): boolean {
  const { layout, receipt, manifest } = snapshot;
  return (
    record.generationId === layout.id &&
    receipt.id === layout.id &&
    receipt.attemptId === record.leaseId &&
    isAdmittedSnapshotBackend(record.backendCatalogue) &&
    isAdmittedSnapshotBackend(manifest.backendCatalogue)
  );
}

/** Null for one that is gone, damaged, of another form or another lease's. */
export async function loadPinnedLeaseSnapshot(
  record: SnapshotHolder,
  generationsRoot: string,
  manifestFile: string,
): Promise<WorkspaceSnapshot | null> {
  const { generationId, backendCatalogue, leaseId: holder } = record;
  if (!isAdmittedSnapshotBackend(backendCatalogue)) return null;
  const snapshot = await loadStoredSnapshot(generationsRoot, { generationId, holder }, manifestFile);
  return snapshot && isPinnedLeaseSnapshot(record, snapshot) ? snapshot : null;
}

export class PinnedSnapshots {
  readonly generationsRoot: string;
  readonly #records: Pick<LeaseRecords, 'fileOf'>;
  readonly #cached = new Map<string, WorkspaceSnapshot>();

  constructor(storeRoot: string, records: Pick<LeaseRecords, 'fileOf'>) {
    this.generationsRoot = path.join(storeRoot, 'generations');
    this.#records = records;
  }

  async of(record: LeaseRecord): Promise<WorkspaceSnapshot | null> {
    const { generationId, leaseId } = record;
    if (generationId === null) return null;
    const cached = this.#cached.get(generationId);
    if (cached) return isPinnedLeaseSnapshot(record, cached) && isStanding(cached) ? cached : null;
    const manifestFile = this.#records.fileOf(leaseId, '.snapshot');
    const snapshot = await loadPinnedLeaseSnapshot(record, this.generationsRoot, manifestFile);
    if (snapshot) this.#cached.set(generationId, snapshot);
    return snapshot;
  }

  /** Stores what a snapshot is made of, for the next start. */
  async publish({ leaseId }: Pick<LeaseRecord, 'leaseId'>, snapshot: WorkspaceSnapshot): Promise<void> {
    const { layout, receipt } = snapshot;
    const text = storedSnapshotText(snapshot);
    await atomicWriteTextFile(this.#records.fileOf(leaseId, '.snapshot'), text, { mode: 0o600 });
    if (receipt.id === layout.id) this.#cached.set(layout.id, snapshot);
  }

  /** Answers false when the removal can't be confirmed. */
  async retire({ layout, receipt }: WorkspaceSnapshot): Promise<boolean> {
    this.#cached.delete(layout.id);
    return await discardGeneration(this.generationsRoot, receipt).catch(() => false);
  }

  /** True once the copy of a lease is certainly gone. */
  async release({ generationId, leaseId }: SnapshotHolder): Promise<boolean> {
    if (generationId === null) return true;
    this.#cached.delete(generationId);
    return await releaseGeneration(this.generationsRoot, generationId, leaseId);
  }
}

const isStanding = ({ layout }: WorkspaceSnapshot): boolean =>
  lstatSync(layout.workspace, { throwIfNoEntry: false }) !== undefined;
