/** The files that a sidecar may read or write for its plugin, from the plugin's refs to the host's. */
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import { admittedPluginSidecarTransferById } from '#contracts/plugin-api/sidecars/declarations.ts';
import { PLUGIN_SIDECAR_TRANSFER_REFUSALS as REFUSALS } from '#contracts/plugin-api/sidecars/refusals.ts';
import { isWholeNumber, membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type {
  PluginSidecarTransferSlots,
  PluginSidecarTransferWireSlots,
} from '#contracts/plugin-api/workers/sidecar-transfer.ts';
import {
  resolveTransferSourceRef,
  type BoundUploadSlot,
  type TransferSourceRecord,
} from '../../api/documents/transfer-sources.ts';
import { endQuietly } from '../../api/facades/contract.ts';
import type { PluginRefRegistry } from '../../api/ref-registry.ts';

export interface ForwardedTransfers {
  readonly transfers: PluginSidecarTransferWireSlots;
  /** Call it when the call has settled, in whichever way. */
  spend(closePicked: (picked: PluginRef) => unknown): void;
}

/**
 * Reads the operation's name from a JSON body without ever throwing. {"operation":"import"} gives
 * "import"; a number as operation, broken JSON or a missing body gives undefined.
 */
export function sidecarOperationOf(body: string | undefined): string | undefined {
  try {
    const { operation } = membersOf(JSON.parse(body ?? ''));
    return typeof operation === 'string' ? operation : undefined;
  } catch {
    return undefined;
  }
}

/**
 * Gives the operation only if it is an upload, its byte slot is the bound one, and its first
 * binding slot accepts transfer sources. Both functions below rest on this one test.
 */
function declaredUpload(manifest: unknown, { sidecarId, operationId, slotId }: BoundUploadSlot) {
  const operation = admittedPluginSidecarTransferById(manifest, sidecarId, operationId);
  const isUpload = operation?.direction === 'upload' && operation.byteSlotId === slotId;
  return isUpload && operation.bindingSlots[0].refKinds.includes('TransferSourceRef') ? operation : undefined;
}

export function assertDeclaredTransferSourceSlot(manifest: unknown, bound: BoundUploadSlot): void {
  if (!declaredUpload(manifest, bound)) throw new Error('transfer_source_slot_undeclared');
}

export function declaredTransferSourceBytes(manifest: unknown, bound: BoundUploadSlot): number | null {
  const maxBytes = declaredUpload(manifest, bound)?.maxBytes;
  // Null covers two cases: the slot isn't declared, or its limit is no acceptable whole number.
  return isWholeNumber(maxBytes, 1) ? maxBytes : null;
}

/** Null without transfer slots. A source that the window doesn't hold is the host's to judge. */
export function forwardSidecarTransferBindings(
  registry: PluginRefRegistry,
  bindings: { readonly transfers?: PluginSidecarTransferSlots | undefined } | undefined,
  call: { readonly sidecarId: string | undefined; readonly body: string | undefined },
): ForwardedTransfers | null {
  if (!bindings?.transfers) return null;
  // Filled while the slots are checked, but spent only through the returned object. If a later
  // slot is refused, the whole call throws and the earlier sources remain usable.
  const spent: TransferSourceRecord[] = [];
  const slots = Object.entries(bindings.transfers).map(([field, slot]) => {
    // A slot without a source, or with one unknown to this registry, is passed on unchanged.
    if (!('source' in slot) || !registry.has('TransferSourceRef', slot.source.handle)) return [field, slot] as const;
    const record = resolveTransferSourceRef(registry, slot.source);
    const { stream, bound, picked, resource } = record.payload;
    if (stream !== null) throw new Error(`${REFUSALS.spent}: that transfer source is already being read`);
    // An unbound source fits any slot. A bound one must match in slot, sidecar and operation:
    // bound to slot "file" of "import", it is refused under "data" even for the same operation.
    const fits =
      !bound ||
      (bound.slotId === field &&
        bound.sidecarId === call.sidecarId &&
        bound.operationId === sidecarOperationOf(call.body));
    if (!fits) throw new Error(`${REFUSALS.slotMismatch}: that source is bound to another upload slot`);
    const source = picked ?? resource;
    if (!source) throw new Error(`${REFUSALS.sourceUnknown}: that source names nothing`);
    spent.push(record);
    // The host gets the ref of the picked file or, without one, of the resource. The plugin's own
    // handle goes along as once.
    return [field, { source: { handle: source.handle, revision: source.revision }, once: record.handle }] as const;
  });
  return {
    transfers: Object.fromEntries(slots),
    spend(closePicked) {
      for (const {
        handle,
        payload: { picked },
      } of spent) {
        registry.release('TransferSourceRef', handle);
        // Only a picked file is closed here. A source that stands for a resource loses its
        // transfer ref, but the resource isn't closed.
        if (picked) void endQuietly(() => closePicked(picked));
      }
    },
  };
}
