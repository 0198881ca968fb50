/** A consumer's side of a call whose provider may act on its behalf. */
import { canonicalPluginServiceName } from '#contracts/plugin-api/contracts/service-names.ts';
import { pluginDeclaredCapabilities } from '#contracts/plugin-api/packages/capabilities.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { pluginMainServiceRefused } from '#contracts/plugin-api/services/service-error.ts';
import { membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { SidecarEndpoint } from '#contracts/plugin-api/sidecars/network-endpoints.ts';
import type { PluginActionContexts } from '../../../api/action-contexts.ts';

/**
 * Frozen together with its two lists when it is built, so it can be handed on without a copy.
 */
export interface DelegatingConsumer {
  readonly pluginId: string;
  /**
   * Null when the call was given no principal; delegationFor then refuses to lend anything.
   */
  readonly principal: PluginPrincipal | null;
  readonly capabilities: readonly string[];
  /** Those that the manifest's requirement declares. */
  readonly delegatedEffects: readonly string[];
}

/**
 * Made for one call. The consumer is fixed at creation, while the endpoint starts as null and
 * settled as false, and both may be set later.
 */
export interface ServiceCallTicket {
  readonly actions: Pick<PluginActionContexts, 'consume'> | null;
  readonly invocation: string | undefined;
  readonly consumer: DelegatingConsumer;
  /** Of the tunnel that the provider has opened for this consumer. */
  endpoint: (() => Promise<SidecarEndpoint>) | null;
  settled: boolean;
}

export interface ServiceCallTicketInput {
  readonly manifest: PluginManifest;
  readonly pluginId: string;
  readonly principal?: PluginPrincipal | undefined;
  readonly actions?: ServiceCallTicket['actions'] | undefined;
  readonly invocation?: string | undefined;
  /**
   * The id with its default applied: for a manifest entry that gives none, the canonical name of
   * the service.
   */
  readonly requirementId: string;
  readonly service: string;
}

function delegatingConsumer(input: ServiceCallTicketInput): DelegatingConsumer {
  const { manifest, pluginId, principal = null, requirementId, service } = input;
  // Both the service and the id must match, with the same default id that serviceRequirements
  // gives. If a manifest requires one service twice, as a and b, a call through a therefore lends
  // only the effects that a declares.
  const requirement = manifest.services?.requires?.find(({ id, name }) => {
    const canonical = canonicalPluginServiceName(name);
    return canonical === canonicalPluginServiceName(service) && (id ?? canonical) === requirementId;
  });
  // An entry that is not found is no error here. It leaves the list of effects empty, so
  // delegationFor refuses each effect for it.
  return Object.freeze({
    pluginId,
    principal,
    capabilities: Object.freeze([...pluginDeclaredCapabilities(manifest)]),
    delegatedEffects: Object.freeze([...(requirement?.delegatedEffects ?? [])]),
  });
}

export function serviceCallTicket(input: ServiceCallTicketInput): ServiceCallTicket {
  const { actions = null, invocation } = input;
  return { actions, invocation, consumer: delegatingConsumer(input), endpoint: null, settled: false };
}

/** What a consumer lends to a provider, and the saved connection that it has chosen. The provider never names it. */
export function delegationFor(input: ServiceCallTicketInput, effect: string, request: unknown) {
  // Worked out from the manifest again, so the answer does not depend on a ticket.
  const consumer = delegatingConsumer(input);
  if (!consumer.delegatedEffects.includes(effect)) {
    const message = 'This consumer did not declare the delegated effect';
    throw pluginMainServiceRefused('delegated_effect_not_declared', message);
  }
  // Comes after the check of the effect, so a consumer that lacks both is told that the effect was
  // not declared.
  if (consumer.principal === null) {
    const message = 'This window serves no delegated tunnel route';
    throw pluginMainServiceRefused('delegated_effect_not_bound', message);
  }
  // Only these three members go into the selector; whatever else the request holds is dropped.
  const { connectionId, remoteHost, remotePort } = membersOf(request);
  return Object.freeze({ consumer, selector: Object.freeze({ connectionId, remoteHost, remotePort }) });
}
