/** What the route keeps: the attempts' records, and their copies of projects. */
import path from 'node:path';
import { atomicWriteTextFile } from '../../../filesystem/durable/atomic-write.ts';
import type { WorkspaceSnapshot } from '../snapshot/contract.ts';
import { releaseGeneration } from '../snapshot/generations.ts';
import { loadStoredSnapshot, storedSnapshotText } from '../snapshot/stored-snapshot.ts';
import { ContainedAttempts } from './attempts.ts';
import type { ContainedAttemptRecord } from './contract.ts';

type Holder = Pick<ContainedAttemptRecord, 'attemptId' | 'generationId'>;

export class ContainedStore {
  readonly attempts: ContainedAttempts;
  readonly generationsRoot: string;
  readonly #cached = new Map<string, WorkspaceSnapshot>();

  constructor(root: string) {
    this.attempts = new ContainedAttempts(path.join(root, 'attempts'));
    this.generationsRoot = path.join(root, 'generations');
  }

  async publish(snapshot: WorkspaceSnapshot): Promise<void> {
    await atomicWriteTextFile(snapshotFileOf(snapshot.layout.root), storedSnapshotText(snapshot), { mode: 0o600 });
    this.#cached.set(snapshot.layout.id, snapshot);
  }

  /** Null once the copy of an attempt is gone, or not its own. */
  async snapshotOf({ attemptId: holder, generationId }: Holder): Promise<WorkspaceSnapshot | null> {
    const cached = this.#cached.get(generationId);
    if (cached) return cached;
    const { generationsRoot } = this;
    const file = snapshotFileOf(path.join(generationsRoot, generationId));
    const snapshot = await loadStoredSnapshot(generationsRoot, { generationId, holder }, file);
    if (snapshot) this.#cached.set(generationId, snapshot);
    return snapshot;
  }

  /** Gives up the copy of an attempt. The next start finds what can't be removed now. */
  readonly release = async ({ attemptId, generationId }: Holder): Promise<void> => {
    this.#cached.delete(generationId);
    await releaseGeneration(this.generationsRoot, generationId, attemptId);
  };
}

/** Beside the workspace, where the agent can't reach it. */
function snapshotFileOf(generationRoot: string): string {
  return path.join(generationRoot, 'snapshot.json');
}
