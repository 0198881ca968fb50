/** A declared upload or download of a sidecar, which the host runs as a job. */
import { below } from '../native/checks.ts';
import { faultyField } from '../packages/contributions/rows.ts';
import { isRecord } from '../workers/argument-primitives/primitives.ts';
import {
  distinct,
  listOf,
  nonEmpty,
  oneOf,
  optional,
  recordOf,
  textLike,
  wholeNumber,
  type Shaped,
} from '../workers/argument-primitives/shapes.ts';
import { PLUGIN_SIDECAR_TRANSFER_FIELD_RE } from '../workers/sidecar-transfer.ts';
import { isPayloadMemberName, isSidecarOperationId } from './call-operations.ts';
import { PLUGIN_SIDECAR_CALL_LIMITS, PLUGIN_SIDECAR_DECLARED_TRANSFER_LIMITS as LIMITS } from './limits.ts';

/** The refs that may fill the byte slot, by direction. */
const BYTE_SLOT_REF_KINDS = {
  upload: ['PickedFileRef', 'ResourceRef', 'TransferSourceRef'],
  download: ['SaveTargetRef'],
} as const;

export const S3_STAGING_PROTOCOL = 's3-multipart-v1';

/** From a member of a connection's configuration to the key of its secret, in which "{connId}" stands for its id. */
const isRecoverySecrets = nonEmpty(
  recordOf(
    isPayloadMemberName,
    textLike(/^(?=.)[\w.:-]*(?:\{connId\}[\w.:-]*)?$/, 128),
    PLUGIN_SIDECAR_CALL_LIMITS.recoverySecrets,
  ),
);

const TRANSFER = {
  id: isSidecarOperationId,
  mode: oneOf('transfer'),
  direction: oneOf('upload', 'download'),
  maxBytes: wholeNumber(1, LIMITS.maxBytes),
  /** The member of the payload through which the sidecar reaches the bytes. */
  byteSlotId: textLike(PLUGIN_SIDECAR_TRANSFER_FIELD_RE, 64),
  bindingSlots: listOf(isRecord, 1, 1),
  idleTimeoutMs: optional(wholeNumber(1, LIMITS.idleTimeoutMs)),
  totalTimeoutMs: optional(wholeNumber(1, LIMITS.totalTimeoutMs)),
  stagingProtocol: optional(oneOf(S3_STAGING_PROTOCOL)),
  /** Opens the connection again, when an upload that a crash left staged has to be settled. */
  recoveryOpenOperation: optional(isSidecarOperationId),
  recoverySecrets: optional(isRecoverySecrets),
};

export interface PluginSidecarByteSlot {
  readonly id: string;
  readonly refKinds: readonly (typeof BYTE_SLOT_REF_KINDS)['upload' | 'download'][number][];
}

export type PluginSidecarTransferOperation = Omit<Shaped<typeof TRANSFER>, 'bindingSlots'> & {
  readonly bindingSlots: readonly [PluginSidecarByteSlot];
};

/** Null, or the path of the member at fault. */
export function pluginSidecarTransferOperationIssue(value: unknown): string | null {
  if (!isRecord(value)) return 'operation';
  const field = faultyField(value, TRANSFER);
  if (field !== null) return field;
  const { direction, byteSlotId, bindingSlots, stagingProtocol, recoveryOpenOperation, recoverySecrets } =
    value as PluginSidecarTransferOperation;
  const kinds = BYTE_SLOT_REF_KINDS[direction];
  const slot = { id: oneOf(byteSlotId), refKinds: distinct(listOf(oneOf(...kinds), 1, kinds.length)) };
  const slotIssue = below('bindingSlots', faultyField({ ...bindingSlots[0] }, slot));
  if (slotIssue !== null) return slotIssue;
  if (stagingProtocol !== undefined && direction !== 'upload') return 'stagingProtocol';
  if (recoveryOpenOperation !== undefined && stagingProtocol === undefined) return 'recoveryOpenOperation';
  return (recoverySecrets === undefined) === (recoveryOpenOperation === undefined) ? null : 'recoverySecrets';
}
