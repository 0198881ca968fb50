import { isPluginOpaqueRef } from '../../contracts/refs.ts';
import { isPluginHttpResourcePartList, type PluginHttpResourcePart } from '../../http/resource-parts.ts';
import { isHttpRequestOptions, MAX_TIMEOUT_MS } from '../argument-primitives/http.ts';
import { isIdentifier } from '../argument-primitives/primitives.ts';
import { argumentList, optional } from '../argument-primitives/shapes.ts';
import { TRANSFER_TUNNEL_ARGUMENTS as ARGUMENTS } from '../argument-primitives/transfers.ts';
import { DIALOG_DEADLINE_MS } from './dialogs.ts';
import { DEFAULT_BROKER_DEADLINE_MS, method } from './row.ts';

/** For a call that waits until something has changed. */
export const WATCH_DEADLINE_MS = 120_000;

const http = { capability: 'http', detachable: true } as const;
const request = { ...http, deadlineMs: MAX_TIMEOUT_MS + DEFAULT_BROKER_DEADLINE_MS };
const tunnel = { capability: 'network-tunnel', refs: ['NetworkTunnelRef'], detachable: true } as const;
const requestId = optional(isIdentifier);

function isResourceParts(value: unknown): value is readonly PluginHttpResourcePart[] {
  return isPluginHttpResourcePartList(value, isPluginOpaqueRef);
}

export const network = {
  'http.request': method({ ...request, args: argumentList(isHttpRequestOptions, requestId) }),
  'http.requestResources': method({
    ...request,
    args: argumentList(isHttpRequestOptions, isResourceParts, requestId),
    refs: ['ResourceRef'],
  }),
  'http.cancel': method({ ...http, args: argumentList(isIdentifier) }),
  'http.streamStart': method({ ...http, args: argumentList(isIdentifier, isHttpRequestOptions) }),
  'http.streamCancel': method({ ...http, args: argumentList(isIdentifier) }),

  /** The person is asked first. */
  'tunnels.start': method({
    args: ARGUMENTS['tunnels.start'],
    capability: 'network-tunnel',
    refs: ['ActionContext', 'NativeEntityRef', 'NetworkTunnelRef'],
    deadlineMs: DIALOG_DEADLINE_MS,
  }),
  'tunnels.watch': method({ ...tunnel, args: ARGUMENTS['tunnels.watch'], deadlineMs: WATCH_DEADLINE_MS }),
  'tunnels.snapshot': method({ ...tunnel, args: ARGUMENTS['tunnels.snapshot'] }),
  'tunnels.stop': method({ ...tunnel, args: ARGUMENTS['tunnels.stop'] }),
  'tunnels.close': method({ ...tunnel, args: ARGUMENTS['tunnels.close'] }),
};
