import { isPluginLocalId } from '../../../plugin-api/contracts/identity.ts';
import { isPluginRefHandle } from '../../../plugin-api/contracts/refs.ts';
import type {
  CredentialAuthorization,
  HostServiceCallLookup,
  HostServiceCallOptions,
  HostServiceCallOutcome,
  HostServiceInspection,
  HostServiceRecoveryDecision,
  HostServiceRecoveryRow,
} from '../../../plugin-api/services/host-service-status.ts';
import { isIdentifier } from '../../../plugin-api/workers/argument-primitives/primitives.ts';
import { isPluginWorkerRpcValue, type PluginWorkerValue } from '../../../plugin-api/workers/values.ts';
import { request } from '../channel.ts';
import { having, list, oneOf, optional, parsedLater, record, text, textLike } from '../checks.ts';
import { pluginPrincipal, type PluginPrincipal } from '../principal.ts';

/** As many as a manifest may declare. */
const MAX_INSPECTED = 32;

const localId = having(text(), isPluginLocalId, 'must be a local id');

/** What a plugin asks about its host services without calling one. */
export const pluginHostServiceStatusChannels = {
  pluginHostServiceInspect: request<(principal: PluginPrincipal, localIds: readonly string[]) => HostServiceInspection>(
    'plugins:host-service-inspect',
    [pluginPrincipal, list(localId, MAX_INSPECTED)],
  ),
  /** Asks the person, unless the flow is allowed already. */
  pluginHostServiceAuthorizeCredential: request<
    (principal: PluginPrincipal, localId: string) => CredentialAuthorization
  >('plugins:host-service-authorize-credential', [pluginPrincipal, localId]),
};

/** As the worker method has them; a service or operation that isn't declared is refused with its name. */
const name = having(text(), isIdentifier, 'must be an identifier');
const input = having(parsedLater<PluginWorkerValue>(), isPluginWorkerRpcValue, 'must be plain data');
const idempotencyKey = having(text(), isPluginRefHandle, 'must be an idempotency key');
const options = optional(record({ idempotencyKey: optional(idempotencyKey) }));
/** Of a typed secret. */
const MAX_CREDENTIAL_LENGTH = 64 * 1024;

/** A plugin's calls of the host services that its manifest names. */
export const pluginHostServiceCallChannels = {
  pluginHostServiceCall: request<
    (
      principal: PluginPrincipal,
      localId: string,
      operationId: string,
      input: PluginWorkerValue,
      options?: HostServiceCallOptions,
    ) => HostServiceCallOutcome
  >('plugins:host-service-call', [pluginPrincipal, name, name, input, options], { sends: 'last-if-present' }),
  /** For an operation that the plain call refuses with "host_service_permission_required". It asks the person. */
  pluginHostServiceCallWithPermission: request<
    (
      principal: PluginPrincipal,
      localId: string,
      operationId: string,
      input: PluginWorkerValue,
    ) => HostServiceCallOutcome
  >('plugins:host-service-call-with-permission', [pluginPrincipal, name, name, input]),
  /** With a secret that the person has typed into a draft of the window. */
  pluginHostServiceCallDraft: request<
    (
      principal: PluginPrincipal,
      localId: string,
      operationId: string,
      input: PluginWorkerValue,
      credential: string,
      options?: HostServiceCallOptions,
    ) => HostServiceCallOutcome
  >(
    'plugins:host-service-call-draft',
    [pluginPrincipal, name, name, input, text({ max: MAX_CREDENTIAL_LENGTH }), options],
    { sends: 'last-if-present' },
  ),
  /** How the effect of an earlier call has ended. */
  pluginHostServiceGetCall: request<
    (principal: PluginPrincipal, localId: string, idempotencyKey: string) => HostServiceCallLookup
  >('plugins:host-service-get-call', [pluginPrincipal, name, idempotencyKey]),
};

const recoveryId = textLike(/^[0-9a-f]{64}$/, 'a recovery id', 64);

/** What only the person can settle after a crash. None of it belongs to a project. */
export const hostServiceRecoveryChannels = {
  hostServiceEffectsList: request<() => readonly HostServiceRecoveryRow[]>('core:host-service-effects-list', [], {
    binding: 'window',
  }),
  /** The window has asked the person twice: the last argument says so. */
  hostServiceEffectsResolve: request<
    (id: string, decision: HostServiceRecoveryDecision, confirmation: 'confirmed') => 'resolved' | 'unavailable'
  >('core:host-service-effects-resolve', [recoveryId, oneOf('applied', 'discard'), oneOf('confirmed')], {
    binding: 'window',
  }),
};
