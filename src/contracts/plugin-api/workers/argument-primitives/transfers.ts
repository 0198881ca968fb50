/** Sidecar transfers and tunnels: both are held by a ref, and watched from the revision last seen. */
import { isPluginOpaqueRef } from '../../contracts/refs.ts';
import { isPluginTunnelRequest } from '../../tunnels/request.ts';
import { isPluginSidecarTransferSlots } from '../sidecar-transfer.ts';
import { isIdentifier, isRecord } from './primitives.ts';
import { argumentList, having, oneOf, shape, wholeNumber } from './shapes.ts';

/**
 * Maps each transfer and tunnel method to the check of its argument list. Most methods need just
 * the ref, or the ref and a revision, so those two checks are built once and shared.
 */
const refAlone = argumentList(isPluginOpaqueRef);
const refAndRevision = argumentList(isPluginOpaqueRef, wholeNumber());
/**
 * A transfer is created for exactly one slot: `{}` fails, and so do two slots.
 */
const isOneSlot = having(isPluginSidecarTransferSlots, (slots) => Object.keys(slots).length === 1);

/**
 * Starting a transfer takes the literal 0 as its second argument, where watching takes any
 * revision that `wholeNumber()` accepts.
 */
export const TRANSFER_TUNNEL_ARGUMENTS = Object.freeze({
  /** Sidecar, operation, input, options. */
  'sidecar.transfer.create': argumentList(isIdentifier, isIdentifier, isRecord, shape({ bindings: isOneSlot })),
  'sidecar.transfer.start': argumentList(isPluginOpaqueRef, oneOf(0)),
  'sidecar.transfer.watch': refAndRevision,
  'sidecar.transfer.snapshot': refAlone,
  'sidecar.transfer.cancel': refAlone,
  'sidecar.transfer.close': refAlone,
  'tunnels.start': argumentList(isPluginTunnelRequest),
  'tunnels.watch': refAndRevision,
  'tunnels.snapshot': refAlone,
  'tunnels.stop': refAlone,
  'tunnels.close': refAlone,
});
