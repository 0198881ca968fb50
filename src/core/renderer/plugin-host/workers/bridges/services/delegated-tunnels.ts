/** A provider that opens a network tunnel for its consumer, in one call and paid for by the consumer's gesture. */
import { ownRow } from '#contracts/plugin-api/contracts/own.ts';
import { canonicalPluginServiceName } from '#contracts/plugin-api/contracts/service-names.ts';
import { pluginDeclaredCapabilities } from '#contracts/plugin-api/packages/capabilities.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import {
  PLUGIN_SERVICE_DELEGATION_REFUSALS as REFUSALS,
  resolvePluginServiceDelegatedEffect,
} from '#contracts/plugin-api/services/delegation.ts';
import { pluginMainServiceRefused } from '#contracts/plugin-api/services/service-error.ts';
import type { SidecarEndpoint } from '#contracts/plugin-api/sidecars/network-endpoints.ts';
import { isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { ServiceCallTicket } from './tickets.ts';

/** The host looks for the selector among the connections that the person has saved, and connects to nothing else. */
export interface DelegatedTunnelToken {
  readonly consumerPluginId: string;
  readonly localToolId: string;
  readonly catalogOperationId: string;
  readonly delegation: {
    readonly consumer: PluginPrincipal;
    readonly service: string;
    readonly contractDigest: string;
    readonly operationId: string;
    readonly selector: unknown;
  };
}

/** Of the provider's generation. */
export interface ServiceTunnelPort {
  /** May answer what closes the token again. */
  open(token: DelegatedTunnelToken, invocation: string): (() => void) | void;
  claim(tunnel: unknown, consumerPluginId: string): () => Promise<SidecarEndpoint>;
  /** The tunnel that the provider has opened with the token, if any. */
  claimStarted?(token: DelegatedTunnelToken, consumerPluginId: string): (() => Promise<SidecarEndpoint>) | null;
}

/** A provider does such work for one consumer at a time. */
export class ProviderTurnGate {
  #last: Promise<unknown> = Promise.resolve();

  /** Settles when all earlier turns have been released, with what releases this one. */
  async acquire(): Promise<() => void> {
    const earlier = this.#last;
    const { promise, resolve } = Promise.withResolvers<void>();
    this.#last = earlier.then(() => promise);
    await earlier;
    return resolve;
  }
}

export interface ProviderDispatchContext {
  readonly service: string;
  /** Of the contract that the call was admitted by. */
  readonly contractDigest: string;
  readonly contract: {
    readonly operations: Readonly<Record<string, { readonly delegatedEffect?: string | null | undefined }>>;
  };
  readonly manifest: PluginManifest;
  readonly tier: string;
  readonly tunnels?: ServiceTunnelPort | undefined;
  readonly turns: Pick<ProviderTurnGate, 'acquire'>;
}

/** Opens something for one invocation, and answers what closes it. */
export interface ServiceInvocationPermission {
  beforeDispatch(invocation: string): () => void;
}

export interface BoundTunnelInvocation extends ServiceInvocationPermission {
  readonly token: DelegatedTunnelToken;
  close(): void;
}

function effectOf({ contract }: ProviderDispatchContext, operation: string): string | null {
  return ownRow(contract.operations, operation)?.delegatedEffect ?? null;
}

/** Null for a call that lends nothing. It spends the consumer's gesture, once the provider's turn has come. */
export async function enterDelegatedDispatch(
  provider: ProviderDispatchContext,
  operation: string,
  ticket: ServiceCallTicket | undefined,
  args: readonly unknown[],
): Promise<BoundTunnelInvocation | null> {
  const { service, manifest, tier, tunnels, turns, contractDigest } = provider;
  const delegatedEffect = effectOf(provider, operation);
  if (!delegatedEffect || !ticket) return null;
  const { consumer, actions, invocation } = ticket;
  const declaration = manifest.services?.provides?.find(
    ({ name }) => canonicalPluginServiceName(name) === canonicalPluginServiceName(service),
  );
  const resolved = resolvePluginServiceDelegatedEffect({
    contractDigest,
    operation: { id: operation, delegatedEffect },
    provider: {
      tier,
      capabilities: pluginDeclaredCapabilities(manifest),
      effectBindings: declaration?.effectBindings,
    },
    consumer,
    // Whether it is there shows when it is spent, below.
    actionSlots: ['service-gesture'],
  });
  if (resolved.refusal !== null) {
    const message = `${service}.${operation} cannot carry its delegated effect here`;
    throw pluginMainServiceRefused(resolved.refusal, message);
  }
  const { binding } = resolved;
  if (!binding || !tunnels || consumer.principal === null || !actions) {
    throw pluginMainServiceRefused(REFUSALS.effectNotBound, 'this window serves no delegated tunnel route');
  }
  const release = await turns.acquire();
  try {
    actions.consume('service-gesture', { invocation });
    const delegation = {
      consumer: consumer.principal,
      service,
      contractDigest,
      operationId: operation,
      selector: args[0],
    };
    const { localToolId, catalogOperationId } = binding;
    const token = { consumerPluginId: consumer.pluginId, localToolId, catalogOperationId, delegation };
    return bindDelegatedTunnelInvocation(tunnels, token, release);
  } catch (error) {
    release();
    throw error;
  }
}

/** Good for exactly one dispatch. */
export function bindDelegatedTunnelInvocation(
  tunnels: Pick<ServiceTunnelPort, 'open'>,
  token: DelegatedTunnelToken,
  release: () => void,
): BoundTunnelInvocation {
  let state: 'free' | 'bound' | 'closed' = 'free';
  let closeToken: (() => void) | undefined;
  const closeOnce = (): void => {
    const close = closeToken;
    closeToken = undefined;
    close?.();
  };
  return {
    token,
    beforeDispatch(invocation) {
      if (state !== 'free') {
        throw pluginMainServiceRefused('tunnel_delegation_absent', 'the dispatch ended or was already bound');
      }
      state = 'bound';
      closeToken = tunnels.open(token, invocation) ?? undefined;
      return closeOnce;
    },
    close() {
      if (state === 'closed') return;
      state = 'closed';
      try {
        closeOnce();
      } finally {
        release();
      }
    },
  };
}

export function joinServiceInvocationPermissions(
  location: ServiceInvocationPermission | undefined,
  tunnel: BoundTunnelInvocation | null,
): ServiceInvocationPermission | undefined {
  if (!tunnel) return location;
  return {
    beforeDispatch(invocation) {
      const closeLocation = location?.beforeDispatch(invocation);
      let closeTunnel: () => void;
      try {
        closeTunnel = tunnel.beforeDispatch(invocation);
      } catch (error) {
        closeLocation?.();
        throw error;
      }
      return () => {
        try {
          closeTunnel();
        } finally {
          closeLocation?.();
        }
      };
    },
  };
}

/** Takes a tunnel out of a provider's answer, and gives its endpoint to whoever has paid for it. */
export function claimDelegatedAnswer(
  provider: ProviderDispatchContext,
  operation: string,
  ticket: ServiceCallTicket | undefined,
  value: unknown,
): unknown {
  if (!isRecord(value) || !Object.hasOwn(value, 'tunnel')) return value;
  const { tunnel, ...answer } = value;
  const releaseLease = (): void => {
    const { release } = answer as { readonly release?: unknown };
    if (typeof release === 'function') Promise.try(release as () => unknown).catch(() => undefined);
  };
  try {
    const effect = effectOf(provider, operation);
    if (!ticket || !provider.tunnels || !effect || !ticket.consumer.delegatedEffects.includes(effect)) {
      throw pluginMainServiceRefused(REFUSALS.effectNotPermitted, 'nobody paid for that tunnel');
    }
    ticket.endpoint = provider.tunnels.claim(tunnel, ticket.consumer.pluginId);
  } catch (error) {
    releaseLease();
    throw error;
  }
  if (ticket.settled) releaseLease();
  return answer;
}
