import type { PluginServiceControlRequest } from '../../../plugin-api/services/control-requests.ts';
import {
  isPluginServiceControlIdentity,
  isPluginServiceControlResponse,
  isPluginSubscriptionSourcePacket,
  type PluginServiceControlIdentity,
  type PluginServiceControlResponse,
  type PluginSubscriptionSourcePacket,
} from '../../../plugin-api/services/control.ts';
import type { PluginSubscriptionSourceRequest } from '../../../plugin-api/services/subscription-sources.ts';
import { isPluginOpaqueRef, type PluginRef } from '../../../plugin-api/contracts/refs.ts';
import {
  isPluginServiceRefLifetime,
  isPluginServiceRefMainKind,
  isPluginServiceRefMode,
  isPluginServiceRefResourceKinds,
  type PluginServiceRefLifetime,
  type PluginServiceRefMode,
} from '../../../plugin-api/services/ref-delegation.ts';
import type { Test } from '../../../plugin-api/workers/argument-primitives/shapes.ts';
import { event, oneWay, request } from '../channel.ts';
import { having, optional, parsedLater, type Check } from '../checks.ts';
import { pluginPrincipal, type PluginPrincipal } from '../principal.ts';
import { serviceControl, subscriptionSource } from '../received.ts';

const passing = <Value>(test: Test<Value>, fault: string): Check<Value> => having(parsedLater<Value>(), test, fault);

/** The host's only way into a window for a service. */
export const PLUGIN_SERVICE_CONTROL_CHANNEL = 'plugins:service-control';

/** What the host needs of a window for a service call between plugins. */
export const pluginServiceControlChannels = {
  onPluginServiceControl: event<PluginServiceControlRequest>(PLUGIN_SERVICE_CONTROL_CHANNEL, {
    filter: serviceControl,
  }),
  /** Every request but "release" is answered once. */
  pluginServiceControlAnswer: oneWay<(response: PluginServiceControlResponse) => void>(
    'plugins:service-control-answer',
    [passing(isPluginServiceControlResponse, 'must answer a request')],
    { binding: 'window' },
  ),
  /** The receiver has closed the document that came with this ticket, and so has its place free. */
  pluginServiceDocumentClosed: oneWay<(document: PluginServiceControlIdentity) => void>(
    'plugins:service-document-closed',
    [passing(isPluginServiceControlIdentity, 'must name a ticket')],
    { binding: 'window' },
  ),
};

const ref = passing(isPluginOpaqueRef, 'must be a ref');
const resourceKinds = passing(isPluginServiceRefResourceKinds, 'must be kinds of resources');

/** The children of roots, snapshots and text streams, for a service call that the window carries itself. */
export const pluginServiceRefChannels = {
  /** Only a resource has kinds, and it must have them. */
  pluginServiceRefDerive: request<
    (
      source: PluginPrincipal,
      receiver: PluginPrincipal,
      ref: PluginRef,
      kind: 'RootRef' | 'ResourceRef' | 'TextStreamRef',
      mode: PluginServiceRefMode,
      lifetime: PluginServiceRefLifetime,
      resourceKinds?: readonly string[],
    ) => { readonly ref: PluginRef }
  >(
    'plugins:service-ref-derive',
    [
      pluginPrincipal,
      pluginPrincipal,
      ref,
      passing(isPluginServiceRefMainKind, 'must be a kind that the host derives'),
      passing(isPluginServiceRefMode, 'must be a mode'),
      passing(isPluginServiceRefLifetime, 'must be a lifetime'),
      optional(resourceKinds),
    ],
    { sends: 'last-if-present' },
  ),
  /** Whether it was a child of that receiver. */
  pluginServiceRefClose: request<(receiver: PluginPrincipal, ref: PluginRef) => boolean>('plugins:service-ref-close', [
    pluginPrincipal,
    ref,
  ]),
};

/** The events of a window that plugins follow. The host decides which of them a plugin gets. */
export const pluginSubscriptionSourceChannels = {
  onPluginSubscriptionSource: event<PluginSubscriptionSourceRequest>('plugins:subscription-source', {
    filter: subscriptionSource,
  }),
  pluginSubscriptionSourceEvent: oneWay<(packet: PluginSubscriptionSourcePacket) => void>(
    'plugins:subscription-source-event',
    [passing(isPluginSubscriptionSourcePacket, 'must be an event of its kind')],
    { binding: 'window' },
  ),
};
