/*
 * Gives the receiver of a service call its own ref to something the source holds, and closes it
 * again. deriveChild takes a DocumentRef from one plugin's registry to the other's, and asks the
 * host api for the other kinds it may derive; both answers pass through childOf. closeChild forks
 * by kind in the same way, so a child is closed where it was derived. Nothing is stored here:
 * registries and host are looked up on each call.
 */
import { isPluginOpaqueRef, type PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import { PLUGIN_SERVICE_DELEGATION_REFUSALS as REFUSALS } from '#contracts/plugin-api/services/delegation.ts';
import { isPluginServiceRefMainKind } from '#contracts/plugin-api/services/ref-delegation.ts';
import { membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { pluginMainServiceRefused } from '#contracts/plugin-api/services/service-error.ts';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { ServiceRefChildPort } from '#core/shared/plugin-api/services/holdings/children.ts';
import { deriveDocumentRefChild } from '../api/documents/document-refs.ts';
import type { PluginRefRegistry } from '../api/ref-registry.ts';

export interface HostServiceRefDelegationPorts {
  /** Of the plugin generation that the principal stands for in this window. */
  readonly registryOf: (principal: PluginPrincipal) => PluginRefRegistry | null | undefined;
  readonly api: () => Partial<Pick<HostApi, 'pluginServiceRefDerive' | 'pluginServiceRefClose'>> | null | undefined;
}

function unavailable(): Error {
  return pluginMainServiceRefused(REFUSALS.refNotDelegable, 'Service ref delegation is unavailable');
}

/** Only what a plugin may hold of it. */
function childOf(answer: unknown): PluginRef {
  // Builds a new object from two members, so extras in an answer, such as a path, stay behind. A
  // malformed handle or revision gets the same refusal as a missing host.
  const { handle, revision } = membersOf(answer);
  const ref: unknown = Object.freeze({ handle, revision });
  if (!isPluginOpaqueRef(ref)) throw unavailable();
  return ref;
}

/** For a window that carries service calls itself: documents are its own, and the host derives every other kind. */
export function createHostServiceRefDelegation({
  registryOf,
  api,
}: HostServiceRefDelegationPorts): ServiceRefChildPort {
  return Object.freeze<ServiceRefChildPort>({
    async deriveChild({ source, receiver, ref, kind, mode, lifetime, resourceKinds = [] }) {
      if (kind === 'DocumentRef') {
        const [from, to] = [registryOf(source), registryOf(receiver)];
        // Both sides need a registry, since the child is derived from one into the other.
        if (!from || !to) throw unavailable();
        return childOf(deriveDocumentRefChild(from, ref, to, mode).dto);
      }
      const host = api();
      if (!isPluginServiceRefMainKind(kind) || !host?.pluginServiceRefDerive) throw unavailable();
      // Other kinds send exactly these six arguments; resourceKinds goes along for a ResourceRef
      // alone.
      const request = [source, receiver, ref, kind, mode, lifetime] as const;
      const answer =
        kind === 'ResourceRef'
          ? await host.pluginServiceRefDerive(...request, [...resourceKinds])
          : await host.pluginServiceRefDerive(...request);
      return childOf(answer.ref);
    },
    async closeChild({ receiver, kind, ref }) {
      // A missing registry or host leaves nothing to do, so closing ends quietly where deriving
      // would be refused.
      if (kind === 'DocumentRef') registryOf(receiver)?.close('DocumentRef', ref);
      else await api()?.pluginServiceRefClose?.(receiver, ref);
    },
  });
}
