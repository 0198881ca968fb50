/** The window's road to plain requests and streams, and what both roads build on. */
import type { PluginPrivateHttpTarget } from '#contracts/plugin-api/packages/manifest.ts';
import type { UtilityRunner } from '#contracts/plugin-api/utility/protocol.ts';
import type { ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import { pluginNetworkChannels as rows } from '#contracts/shared/channels/plugins/http.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { PageRooms } from '../../windows/page-rooms.ts';
import type { IpcPluginPrincipals } from '../../plugin-host/principals/principals.ts';
import type { PluginResourceRegistry } from '../../plugin-host/resources/registry.ts';
import {
  createPluginHttpRequests,
  type ManagedRuntimeHooks,
  type PluginHttpPorts,
  type PluginHttpRequests,
} from '../../plugin-host/transfers/http/requests/requests.ts';
import type { VerifyResourceImage } from '../../plugin-host/transfers/http/requests/resource-body.ts';
import { createPluginHttpStreams, type PluginHttpStreams } from '../../plugin-host/transfers/http/streams/streams.ts';

/**
 * Everything the network needs from the host. Without a `decoder`, no image verifier is handed on.
 */
export interface PluginNetworkPorts {
  readonly channels: ChannelRegistrar;
  readonly principals: Pick<IpcPluginPrincipals, 'assertCapability' | 'resolveIssuedPrincipal' | 'principalDenied'>;
  readonly rooms: Pick<PageRooms, 'resourcesFor' | 'resourcesOf'>;
  readonly windowOwnerId: (page: Page) => string;
  readonly privateHttpFor: (pluginId: string) => readonly PluginPrivateHttpTarget[];
  readonly installationFor: (pluginId: string) => string | null;
  readonly resources: Pick<PluginResourceRegistry, 'readOwned'>;
  readonly decoder?: UtilityRunner;
  readonly managedRuntime: ManagedRuntimeHooks;
  readonly onDispatchedEffect: (pluginId: string) => void;
}

/**
 * The channels registered here and the plugin sessions that get this pair work on the same
 * requests and streams, so both roads share one set of rules.
 */
export interface PluginNetwork {
  readonly requests: PluginHttpRequests;
  readonly streams: PluginHttpStreams;
}

/**
 * Turns the decoder into a check of an image resource: it decodes under the given limits and
 * answers with the measured size and number of frames.
 */
function imageVerifier(decoder: UtilityRunner): VerifyResourceImage {
  return async (bytes, { pixels, frames, decodedBytes }, current) => {
    current();
    const options = { maxPixels: pixels, maxFrames: frames, maxOutputBytes: decodedBytes };
    const outcome = await decoder.run({ operation: 'image.decode', bytes: new Uint8Array(bytes), options });
    // Decoding takes time, so the caller's right to go on is checked again before the result is
    // used, even when decoding failed.
    current();
    // A refusal by the decoder becomes an error, so an image it could not decode within the limits
    // never yields facts.
    if (!outcome.ok) throw new Error('agent_image_decode_refused');
    // `frames` is already the allowed maximum here, so the counted frames get the name `count`.
    const { width, height, frames: count } = outcome.facts;
    return { width, height, frames: count };
  };
}

/**
 * Translates the host's ports into what requests and streams ask for. Lookups by page or plugin
 * are made at each call, so a changed installation or private target is seen by the next request.
 */
function httpPortsOf(ports: PluginNetworkPorts): PluginHttpPorts {
  const { principals, rooms, decoder } = ports;
  return {
    authorizeHttp(sender, principal) {
      // Throws when the capability is missing, so private targets are looked up only for a plugin
      // that may use HTTP.
      const pluginId = principals.assertCapability(sender, principal, 'http');
      return { pluginId, privateHttp: ports.privateHttpFor(pluginId) };
    },
    authorizeIssued: principals.resolveIssuedPrincipal,
    // Two different lookups: `resourcesFor` serves requests, and `resourcesOf` serves the reading
    // of a page's streams.
    resourcesFor: (sender) => rooms.resourcesFor(sender),
    streamsOf: (sender) => rooms.resourcesOf(sender),
    async readOwnedResource(sender, pluginId, ref, maxBytes, control) {
      const installationId = ports.installationFor(pluginId);
      // A plugin without an installation owns no resources, so it is refused as a principal and
      // not told that the resource is missing.
      if (installationId === null) throw principals.principalDenied();
      // Ownership is the pair of window and installation. A reference from another window or
      // another installation does not match it.
      return await ports.resources.readOwned(ports.windowOwnerId(sender), installationId, ref, maxBytes, control);
    },
    ...(decoder && { verifyResourceImage: imageVerifier(decoder) }),
    managedRuntime: ports.managedRuntime,
    onDispatchedEffect: ports.onDispatchedEffect,
  };
}

/**
 * Passes the page out of the call and the call itself as the last argument, the place where a
 * plugin session puts its actor.
 */
export function registerNetworkIpc(channels: ChannelRegistrar, requests: PluginHttpRequests): void {
  channels.handle(rows.httpRequest, (call, request, principal, requestId) =>
    requests.request(call.page, request, principal, requestId, call),
  );
  channels.handle(rows.httpRequestWithResources, (call, request, parts, principal, requestId) =>
    requests.requestResources(call.page, request, parts, principal, requestId, call),
  );
  // The id comes before the principal here, the reverse of the two channels above.
  channels.handle(rows.httpRequestCancel, ({ page }, requestId, principal) =>
    requests.cancel(page, requestId, principal),
  );
}

/**
 * Starting and cancelling name the stream by the id the page chose, unprefixed, unlike the ids of
 * plugin sessions.
 */
export function registerStreamIpc(channels: ChannelRegistrar, streams: PluginHttpStreams): void {
  channels.handle(rows.netStreamStart, ({ page }, id, request, principal) =>
    streams.start(page, id, request, principal),
  );
  channels.handle(rows.netStreamCancel, ({ page }, id, principal) => streams.cancel(page, id, principal));
}

export function registerPluginNetworkIpc(ports: PluginNetworkPorts): PluginNetwork {
  // Built once, so requests and streams judge a principal by the same functions.
  const httpPorts = httpPortsOf(ports);
  const network = { requests: createPluginHttpRequests(httpPorts), streams: createPluginHttpStreams(httpPorts) };
  registerNetworkIpc(ports.channels, network.requests);
  registerStreamIpc(ports.channels, network.streams);
  return network;
}
