/** A sidecar reaches a tunnel whose port its plugin never learns: the port is written into the request on its way. */
import { parseJsonKeepingNumbers } from '../../shared/json/kept-numbers.ts';
import { isPluginServiceHandleRef, type PluginRef } from '../contracts/refs.ts';
import { isJsonRecord } from '../secrets/json-pointer.ts';
import { isWholeNumber } from '../workers/argument-primitives/primitives.ts';
import { matching, nonEmpty, recordOf, shape, type Tested } from '../workers/argument-primitives/shapes.ts';
import { PLUGIN_SIDECAR_TRANSFER_FIELD_RE } from '../workers/sidecar-transfer.ts';

const TUNNEL_FIELD = 'tunnelEndpoint';
const MAX_PORT = 65_535;

/** The one payload field to fill, with the service handle of its tunnel. */
export const isSidecarNetworkEndpointBindings = nonEmpty(
  recordOf(matching(PLUGIN_SIDECAR_TRANSFER_FIELD_RE), shape({ handle: isPluginServiceHandleRef }), 1),
);
export type SidecarNetworkEndpointBindings = Tested<typeof isSidecarNetworkEndpointBindings>;

export interface SidecarEndpoint {
  readonly host: string;
  readonly port: number;
}

function invalid(detail: string): Error {
  return new Error(`sidecar_endpoint_binding_invalid: ${detail}`);
}

function envelopeOf(body: string | undefined, parse: (text: string) => unknown) {
  try {
    const envelope = parse(body ?? '');
    return isJsonRecord(envelope) && isJsonRecord(envelope['payload'])
      ? { envelope, payload: envelope['payload'] }
      : null;
  } catch {
    return null;
  }
}

/**
 * The request to send. `resolve` is asked afresh each time, so that a tunnel that has stopped is refused and not
 * dialled. With `rejectPrefilled`, an endpoint that the plugin wrote itself is refused also where nothing is bound.
 */
export async function fillSidecarNetworkEndpoints<Request extends { readonly method: string; readonly body?: string }>(
  request: Request,
  slots: SidecarNetworkEndpointBindings | undefined,
  resolve: (handle: PluginRef) => Promise<SidecarEndpoint>,
  rejectPrefilled = false,
): Promise<Request> {
  // The plain parser takes any depth. One that gave up on a deep body would let its endpoint through.
  if (rejectPrefilled && Object.hasOwn(envelopeOf(request.body, JSON.parse)?.payload ?? {}, TUNNEL_FIELD)) {
    throw invalid(`payload already contains ${TUNNEL_FIELD}`);
  }
  if (slots === undefined) return request;
  const parsed = envelopeOf(request.body, parseJsonKeepingNumbers);
  if (!isSidecarNetworkEndpointBindings(slots) || request.method !== 'POST' || !parsed) {
    throw invalid('host bindings require a POST envelope');
  }
  for (const [field, { handle }] of Object.entries(slots)) {
    if (Object.hasOwn(parsed.payload, field)) throw invalid(`payload already contains ${field}`);
    const { host, port } = { ...(await resolve(handle)) };
    if ((host !== '127.0.0.1' && host !== '::1') || !isWholeNumber(port, 1, MAX_PORT)) {
      throw invalid('not a live loopback endpoint');
    }
    parsed.payload[field] = { host, port };
  }
  return { ...request, body: JSON.stringify(parsed.envelope) };
}
