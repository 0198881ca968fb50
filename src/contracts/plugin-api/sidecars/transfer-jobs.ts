/** What a window and a plugin see of a sidecar transfer that the host runs. */
import type { PluginRef } from '../contracts/refs.ts';

export const SIDECAR_TRANSFER_STATES = Object.freeze([
  'created',
  'queued',
  'preparing',
  'transferring',
  'committing',
  'succeeded',
  'failed',
  'cancelled',
  'outcome-unknown',
] as const);
export type SidecarTransferState = (typeof SIDECAR_TRANSFER_STATES)[number];

export type SidecarTransferPhase =
  | 'waiting'
  | 'verifying-source'
  | 'remote-transfer'
  | 'remote-commit'
  | 'local-commit'
  | 'cleanup';

export interface SidecarTransferSnapshot {
  readonly revision: number;
  readonly state: SidecarTransferState;
  /** The rest belongs to a declared transfer. */
  readonly phase?: SidecarTransferPhase;
  readonly direction?: 'upload' | 'download';
  readonly transferredBytes?: number;
  readonly totalBytes?: number;
  readonly errorCode?: string;
  /** Of an upload that has succeeded. */
  readonly result?: unknown;
  /** Of a download that has succeeded. */
  readonly location?: PluginRef;
  readonly achievedDurability?: 'atomic' | 'fsynced';
}

/** A remote stage that an application which ended early has left on a storage service. */
export interface RemoteStagingRow {
  readonly transfer: string;
  readonly installationId: string;
  readonly displayTarget: string;
  readonly createdAt: number;
  readonly state: 'cleanup-pending' | 'commit-pending' | 'cleanup-unresolved';
  readonly recoveryAttempts: number;
  readonly retryStatus: RemoteStagingStatus | 'not-abortable' | 'exhausted';
  readonly reconcileStatus: RemoteStagingStatus;
}

/** "available": through a sidecar that runs. "recovery-launch": the host starts the one that it has kept. */
export type RemoteStagingStatus = 'unavailable' | 'busy' | 'available' | 'recovery-launch' | 'no-connection';
export type RemoteStagingRetry = 'aborted' | 'unknown' | 'unavailable' | 'busy' | 'not-abortable' | 'exhausted';
export type RemoteStagingReconciliation = 'staged' | 'committed' | 'aborted' | 'unknown' | 'unavailable' | 'busy';
export type RemoteStagingLeaving = 'left' | 'busy' | 'unavailable';
