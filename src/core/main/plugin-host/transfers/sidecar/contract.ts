import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { PluginSidecarTransferOutcome } from '#contracts/plugin-api/workers/sidecar-transfer.ts';
import type { PluginTransferCreditCursor } from './bytes/credit-cursor.ts';
import type { PluginTransferSinkCursor } from './bytes/sink-cursor.ts';
import type { TransferSourceLease } from './bytes/source-lease.ts';

/** What was read or written as a whole. */
export interface TransferSeal {
  readonly bytes: number;
  /** "sha256:…" */
  readonly digest: string;
}

export type TransferDurability = 'atomic' | 'fsynced';

interface BoundSlot {
  /** The member of the payload that gets the credit URL. */
  readonly field: string;
  readonly hostPath: string;
  /** No other live binding may hold it while it is exclusive. */
  readonly key: string;
  readonly exclusive: boolean;
}

export interface TransferSourceSlot extends BoundSlot {
  readonly direction: 'read';
  readonly once?: string;
  readonly bytes?: number;
  readonly digest?: string;
}

/** `hostPath` is the staging file. */
export interface TransferTargetSlot extends BoundSlot {
  readonly direction: 'write';
  readonly destination: string;
  readonly targetIdentity: string;
  readonly target: PluginRef;
}

export type TransferSlot = TransferSourceSlot | TransferTargetSlot;

/** Answers for one plugin in one window. Each member throws for what is not held there. */
export interface TransferResolver {
  source(ref: PluginRef): {
    readonly path: string;
    readonly key: string;
    readonly bytes?: number;
    readonly digest?: string;
  };
  target(ref: PluginRef): { readonly path: string; readonly key: string };
  spendTarget(ref: PluginRef): void;
  completeTarget?(ref: PluginRef): PluginRef;
  authorizeWrite(path: string): string;
}

/** "declared": of a job, with a size limit. "legacy": of a single call. */
export type TransferQuotaClass = 'declared' | 'legacy';

export interface TransferBinding {
  readonly id: string;
  /** The id of the sidecar's process. */
  readonly generation: string;
  readonly pluginId: string;
  readonly slots: readonly TransferSlot[];
  readonly resolver: TransferResolver;
  readonly quotaClass: TransferQuotaClass;
  readonly maxBytes: number | undefined;
  readonly sourceLeases: ReadonlyMap<string, TransferSourceLease>;
  readonly sourceCredits: Map<string, PluginTransferCreditCursor>;
  readonly sinkCredits: Map<string, PluginTransferSinkCursor>;
  /** The most bytes that the sidecar has reported. */
  loaded: number;
  state: 'reserved' | 'started';
  jobId?: string;
}

export interface TransferReceipt {
  readonly bindingId: string;
  readonly outcome: PluginSidecarTransferOutcome;
  readonly bytes: number;
  readonly digest?: string;
}

/** With what only the first answer tells. */
export interface TransferSettlement extends TransferReceipt {
  readonly location?: PluginRef;
  readonly achieved?: TransferDurability;
}

export interface TransferFileSystem {
  rename(from: string, to: string): void;
  /** An absent file counts as removed. */
  remove(path: string): void;
}
