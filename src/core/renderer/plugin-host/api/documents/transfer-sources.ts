/** Bytes that a plugin may hand to one upload without ever holding them. */
import { PluginRefRefusedError, type PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { PluginRefRecord, PluginRefRegistry } from '../ref-registry.ts';

export interface BoundUploadSlot {
  readonly sidecarId: string;
  readonly operationId: string;
  readonly slotId: string;
}

/** Of a resource, or of a file that the person picked for one slot. Its reader advances `stream` and `ended`. */
export interface TransferSourcePayload {
  readonly resource?: PluginRef;
  readonly picked?: PluginRef;
  readonly bound?: BoundUploadSlot;
  stream: unknown;
  ended: boolean;
}
export type TransferSourceRecord = PluginRefRecord<TransferSourcePayload>;

export interface PickedFileApi {
  pickFileTarget(principal: PluginPrincipal): Promise<PluginRef | null>;
  describePickedFile(picked: PluginRef, principal: PluginPrincipal): Promise<{ readonly displayName?: string }>;
  closeFileTarget(picked: PluginRef, principal: PluginPrincipal): Promise<unknown>;
}

/**
 * Each record starts unread, with its own payload object, so that progress through one ref does
 * not show in another.
 */
function mintSource(
  registry: PluginRefRegistry,
  source: Omit<TransferSourcePayload, 'stream' | 'ended'>,
  scope: string | undefined,
  onClose?: () => unknown,
): TransferSourceRecord {
  return registry.mint<TransferSourcePayload>('TransferSourceRef', (handle, revision) => ({
    dto: { handle, revision },
    payload: { ...source, stream: null, ended: false },
    scope,
    onClose,
  }));
}

/**
 * No `onClose` is given: closing this ref does not close the resource behind it. Without an
 * `invocationId` the record has no scope.
 */
export function mintTransferSourceRef(
  registry: PluginRefRegistry,
  resource: PluginRef,
  invocationId?: string,
): TransferSourceRecord {
  return mintSource(registry, { resource: { ...resource } }, invocationId);
}

/**
 * Here the picked file belongs to the record, and `closePicked` runs as its `onClose`. The copies
 * keep later changes to the caller's objects out of the payload.
 */
export function mintBoundTransferSourceRef(
  registry: PluginRefRegistry,
  picked: PluginRef,
  bound: BoundUploadSlot,
  invocationId: string,
  closePicked: () => unknown,
): TransferSourceRecord {
  return mintSource(registry, { picked: { ...picked }, bound: { ...bound } }, invocationId, closePicked);
}

/**
 * A record may still be in the registry after its bytes were read, so a ref that resolves is
 * refused once `ended` is set.
 */
export function resolveTransferSourceRef(registry: PluginRefRegistry, ref: unknown): TransferSourceRecord {
  const record = registry.resolve<TransferSourcePayload>('TransferSourceRef', ref);
  if (!record.payload.ended) return record;
  throw new PluginRefRefusedError(
    'TransferSourceRef',
    'invalid_transfer_source_ref',
    'that transfer source has already been read to the end',
  );
}

/** Null when the person picks nothing. A failure leaves no picked file open in the host. */
export async function pickBoundTransferSource(
  api: PickedFileApi,
  registry: PluginRefRegistry,
  bound: BoundUploadSlot,
  invocationId: string,
  principal: PluginPrincipal,
): Promise<{ readonly ref: PluginRef; readonly displayName: string } | null> {
  const picked = await api.pickFileTarget(principal);
  if (!picked) return null;
  // Closes the file either with its record or in the `catch` below. Its own failure is swallowed,
  // so that it cannot replace the error being rethrown.
  const closePicked = (): Promise<unknown> => api.closeFileTarget(picked, principal).catch(() => undefined);
  try {
    // Described before the ref is minted, so that a failure here leaves no ref to a file that is
    // about to be closed.
    const { displayName } = await api.describePickedFile(picked, principal);
    const { dto } = mintBoundTransferSourceRef(registry, picked, bound, invocationId, closePicked);
    // `||` also replaces an empty name, not just an absent one.
    return { ref: dto, displayName: displayName || 'upload' };
  } catch (error) {
    await closePicked();
    throw error;
  }
}
