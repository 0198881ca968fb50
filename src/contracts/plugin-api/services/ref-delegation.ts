/** A ref that a service call passes from one plugin to another arrives as a child of it, held by the receiver. */
import { pluginPrincipal } from '../../shared/channels/principal.ts';
import { isPluginId } from '../contracts/identity.ts';
import { isDocumentRefValue, isPluginOpaqueRef } from '../contracts/refs.ts';
import {
  argumentList,
  distinct,
  either,
  listOf,
  oneOf,
  shape,
  type Tested,
} from '../workers/argument-primitives/shapes.ts';
import { isPluginContainerClaim, isPluginContainerId } from '../workers/container.ts';

export const PLUGIN_SERVICE_REF_RESOURCE_KINDS = Object.freeze([
  'file-snapshot',
  'package-asset',
  'generated',
  'task-content',
] as const);

/** The most children of each kind, live or reserved, of one receiver in one window and of the whole process. */
export const SERVICE_REF_CHILD_CAPACITY = Object.freeze({
  receiver: Object.freeze({ RootRef: 32, ResourceRef: 64, TextStreamRef: 16, DocumentRef: 64 }),
  application: Object.freeze({ RootRef: 256, ResourceRef: 512, TextStreamRef: 128, DocumentRef: 512 }),
});
export const PLUGIN_SERVICE_REF_RECEIVER_CAPACITY = SERVICE_REF_CHILD_CAPACITY.receiver;

/** The kinds that the host derives. The child of a document is derived in its window. */
export const isPluginServiceRefMainKind = oneOf('RootRef', 'ResourceRef', 'TextStreamRef');
export const isPluginServiceRefMode = oneOf('read', 'write', 'identity-only');
export const isPluginServiceRefLifetime = oneOf('call', 'event', 'subscription', 'receiver-scope');
export const isPluginServiceRefResourceKinds = distinct(
  listOf(oneOf(...PLUGIN_SERVICE_REF_RESOURCE_KINDS), 1, PLUGIN_SERVICE_REF_RESOURCE_KINDS.length),
);

export const isPluginServiceDocumentDto = isDocumentRefValue;

/** The members that name one generation of a plugin's worker session. */
export const PLUGIN_SESSION_IDENTITY = {
  pluginId: isPluginId,
  sessionId: isPluginContainerId,
  generation: isPluginContainerClaim,
};
export const isPluginServiceDocumentReceiver = shape(PLUGIN_SESSION_IDENTITY);
export type PluginServiceDocumentReceiver = Tested<typeof isPluginServiceDocumentReceiver>;

function isPrincipal(value: unknown): value is string {
  return pluginPrincipal(value, 'principal') === null;
}

const PARTIES_AND_REF = [isPrincipal, isPrincipal, isPluginOpaqueRef] as const;
const MODE_AND_LIFETIME = [isPluginServiceRefMode, isPluginServiceRefLifetime] as const;

/** Of "plugins:service-ref-derive": source, receiver, ref, kind, mode, lifetime, and for a resource its kinds. */
export const isPluginServiceRefDeriveArgs = either(
  argumentList(...PARTIES_AND_REF, oneOf('RootRef', 'TextStreamRef'), ...MODE_AND_LIFETIME),
  argumentList(...PARTIES_AND_REF, oneOf('ResourceRef'), ...MODE_AND_LIFETIME, isPluginServiceRefResourceKinds),
);

export const PLUGIN_SERVICE_REF_REFUSALS = Object.freeze({
  notDelegable: 'service_ref_not_delegable',
  redelegation: 'service_ref_redelegation',
  writeNotPermitted: 'service_ref_write_not_permitted',
  privateStorage: 'service_ref_private_storage',
  resourceKind: 'service_ref_resource_kind',
  capacity: 'service_ref_capacity_exceeded',
} as const);

export type PluginServiceRefMode = Tested<typeof isPluginServiceRefMode>;
export type PluginServiceRefLifetime = Tested<typeof isPluginServiceRefLifetime>;
