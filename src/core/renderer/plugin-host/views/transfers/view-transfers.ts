/*
 * Joins a transfer handler to each surface as it is mounted, and supplies what that handler needs
 * from the host: refs minted for this view, and the upload ceiling from the manifest.
 */
import { admittedPluginSidecarTransferById } from '#contracts/plugin-api/sidecars/declarations.ts';
import type { ViewHost, ViewHostFacet } from '../host/contract.ts';
import type { TransferIo } from './contract.ts';
import { mintPluginViewTransferRefs } from './minting.ts';
import { PluginViewTransferEvents } from './transfer-events.ts';

/** Gives each of a plugin's views its drops, pastes and reordering. */
export function createViewTransfers({ ports: { refs, manifest } }: ViewHost, io: TransferIo): ViewHostFacet {
  return {
    mounted(surface) {
      const scope = surface.ports.viewId;
      const events = new PluginViewTransferEvents(surface, {
        mintTransfer: (batch, plan) =>
          mintPluginViewTransferRefs(refs, io, { ...batch, plan, scope, retention: 'view' }),
        // Undefined when the lookup finds no admitted transfer for this sidecar and operation, or
        // one without a ceiling.
        transferSourceBytes: ({ sidecarId, operationId }) =>
          admittedPluginSidecarTransferById(manifest, sidecarId, operationId)?.maxBytes,
      });
      surface.join(events);
    },
  };
}
