/** Why a project can't be copied, or a copy can't be trusted. */
export type SnapshotRefusal =
  | 'failed'
  | 'capture-race'
  | 'outward-link'
  | 'special-entry'
  | 'bare-repository'
  | 'not-a-repository'
  | 'not-top-level'
  | 'not-independent'
  | 'sparse-unmaterialized'
  | 'historical-base'
  | 'shallow-object-missing'
  | 'promisor-object-missing'
  | 'base-missing'
  | 'unborn-head'
  | 'operation-in-progress'
  | 'unmerged-index'
  | 'ignored-in-scope'
  | 'limit-exceeded';

export class WorkspaceSnapshotError extends Error {
  readonly reason: SnapshotRefusal;
  readonly code: string;

  constructor(reason: SnapshotRefusal, message: string) {
    super(message);
    this.reason = reason;
    // The reason `capture-race` gives the code `workspace_snapshot_capture_race`.
    this.code = `workspace_snapshot_${reason.replaceAll('-', '_')}`;
  }
}

/**
 * The return type `never` lets the compiler rely on a check after it, without a `return` in the
 * caller.
 */
export function refuseSnapshot(reason: SnapshotRefusal, message: string): never {
  throw new WorkspaceSnapshotError(reason, message);
}

export function isCaptureRace(error: unknown): boolean {
  // Goes by the reason, so the message may be reworded freely.
  return error instanceof WorkspaceSnapshotError && error.reason === 'capture-race';
}

/** Throws what the signal was cancelled with. */
export function checkSnapshotCancellation(signal: AbortSignal | undefined): void {
  // Without a signal it does nothing. The reason given to the abort comes out unwrapped, so it
  // needn't be a `WorkspaceSnapshotError`.
  signal?.throwIfAborted();
}
