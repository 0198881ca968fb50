/** Operations of a sidecar that only the host may ask for. */
import { parseJsonObject } from './json-object.ts';

const PRIVATE_PREFIX = 'vorn.host.';

/** Of every declared transfer. Each has the payload `id`, and is answered with a `SidecarTransferStatus`. */
export const PRIVATE_TRANSFER_CONTROLS = Object.freeze({
  status: `${PRIVATE_PREFIX}transfer-status`,
  cancel: `${PRIVATE_PREFIX}transfer-cancel`,
} as const);

export const S3_PRIVATE_TRANSFER_CONTROLS = Object.freeze({
  /** The host has journaled the multipart upload's receipt. */
  acknowledgeReceipt: `${PRIVATE_PREFIX}acknowledge-receipt`,
  /** The host has journaled that the commit is pending. */
  permitCommit: `${PRIVATE_PREFIX}permit-commit`,
  /** Aborts exactly the recorded upload, and answers the outcome "aborted". */
  abortRecorded: `${PRIVATE_PREFIX}abort-recorded`,
  /** Only looks, and answers the outcome "staged", "committed" or "absent". */
  reconcileRecorded: `${PRIVATE_PREFIX}reconcile-recorded`,
} as const);

export function isPrivateSidecarOperation(operation: unknown): boolean {
  return typeof operation === 'string' && operation.startsWith(PRIVATE_PREFIX);
}

/** Whether a request's body names one, so that no plugin may send it. */
export function isPrivateSidecarControl(body: unknown): boolean {
  return isPrivateSidecarOperation(parseJsonObject(body)?.['operation']);
}
