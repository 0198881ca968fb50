/** What a window sends the host for plugin services: answers to its control requests, and subscribed events. */
import { isPluginContainerId } from '../workers/container.ts';
import { either, having, oneOf, shape, wholeNumber, type Tested } from '../workers/argument-primitives/shapes.ts';
import { isPluginWorkerSubscriptionEvent } from '../workers/subscriptions.ts';
import { isPluginServiceDocumentDto, PLUGIN_SESSION_IDENTITY } from './ref-delegation.ts';

/** Every code that a window refuses a control request with; any other failure is "service_operation_failed". */
export const PLUGIN_SERVICE_CONTROL_CODES = Object.freeze([
  'action_context_required',
  'action_context_consumed',
  'action_context_expired',
  'consent_required',
  'invalid_document_ref',
  'invocation_generation_fenced',
  'plugin_activation_timeout',
  'plugin_revoked',
  'service_call_cancelled',
  'service_call_capacity_exceeded',
  'service_call_timeout',
  'service_operation_failed',
  'service_provider_unavailable',
  'service_ref_capacity_exceeded',
  'service_ref_not_delegable',
  'service_ref_private_storage',
  'service_ref_redelegation',
  'service_scope_refused',
  'service_unavailable',
] as const);
export type PluginServiceControlCode = (typeof PLUGIN_SERVICE_CONTROL_CODES)[number];
export const isPluginServiceControlCode = oneOf(...PLUGIN_SERVICE_CONTROL_CODES);

/** What pairs an answer with its request. The ticket is a UUID. */
export const PLUGIN_SERVICE_CONTROL_IDENTITY = { ticket: isPluginContainerId, ...PLUGIN_SESSION_IDENTITY };

export const isPluginServiceControlIdentity = shape(PLUGIN_SERVICE_CONTROL_IDENTITY);
export type PluginServiceControlIdentity = Tested<typeof isPluginServiceControlIdentity>;

/** Those answered with `ok` alone. "release" takes no answer at all. */
const PLAIN_PHASES = ['activate', 'spend', 'scope-open', 'scope-close', 'document-adopt', 'document-close'] as const;
const success = { ...PLUGIN_SERVICE_CONTROL_IDENTITY, ok: oneOf(true) };

export const isPluginServiceControlResponse = either(
  shape({
    ...PLUGIN_SERVICE_CONTROL_IDENTITY,
    ok: oneOf(false),
    phase: oneOf(...PLAIN_PHASES, 'hold', 'document-derive'),
    code: isPluginServiceControlCode,
  }),
  shape({ ...success, phase: oneOf(...PLAIN_PHASES) }),
  shape({ ...success, phase: oneOf('document-derive'), ref: isPluginServiceDocumentDto }),
  shape({ ...success, phase: oneOf('hold'), held: oneOf(false) }),
  shape({ ...success, phase: oneOf('hold'), held: oneOf(true), expiresAt: wholeNumber(1) }),
);
export type PluginServiceControlResponse = Tested<typeof isPluginServiceControlResponse>;

const EVENT_OF_KIND = {
  fs: 'fs-changed',
  theme: 'theme-changed',
  folders: 'workspace-changed',
  fileSave: 'file-saved',
};

/** An event without a stamp: the host stamps it for each subscriber. */
export const isPluginSubscriptionSourcePacket = having(
  shape({
    ...PLUGIN_SESSION_IDENTITY,
    kind: oneOf('fs', 'theme', 'folders', 'fileSave'),
    /** Of the demand that it serves. */
    revision: wholeNumber(1),
    seq: wholeNumber(1),
    event: isPluginWorkerSubscriptionEvent,
  }),
  ({ kind, event }) =>
    event.type === EVENT_OF_KIND[kind] && !('subscriptionRevision' in event) && !('subscriptionId' in event),
);
export type PluginSubscriptionSourcePacket = Tested<typeof isPluginSubscriptionSourcePacket>;
