/**
 * A tunnel that a provider opens on its consumer's behalf. The provider's window gets a ticket, and the provider never
 * names the consumer or what it chose: both stay here until the ticket comes back, once, with exactly its invocation.
 */
import type { TunnelServiceProof } from '#contracts/plugin-api/services/control-requests.ts';
import type { PluginServiceEffectBinding } from '#contracts/plugin-api/services/delegation-declarations.ts';
import { PLUGIN_SERVICE_DELEGATION_REFUSALS as REFUSALS } from '#contracts/plugin-api/services/delegation.ts';
import { pluginMainServiceRefused } from '#contracts/plugin-api/services/service-error.ts';
import { mintPluginRefHandle } from '#contracts/plugin-api/contracts/refs.ts';
import { keepNewest } from '#core/shared/plugin-api/lanes/recent.ts';
import type { PluginServiceOwner } from '#core/shared/plugin-api/services/calls/parties.ts';
import { MAX_TUNNEL_TICKETS } from '../limits.ts';
import type { DelegatedEffectLease } from '#core/shared/plugin-api/services/calls/plan.ts';

/** What the tunnels check with `assertDelegatedTunnelPlan`, and start by. */
export interface DelegatedTunnelContext {
  readonly provider: PluginServiceOwner;
  readonly consumer: PluginServiceOwner;
  readonly delegation: {
    readonly consumer: string;
    readonly service: string;
    readonly contractDigest: string;
    readonly operationId: string;
    /** The consumer's own request: the host looks for it among the connections that the person has saved. */
    readonly selector: unknown;
  };
  readonly binding: Pick<PluginServiceEffectBinding, 'localToolId' | 'catalogOperationId'>;
  readonly deadlineAt: number;
  readonly signal: AbortSignal;
  assertCurrent(): void;
}

export interface StartedServiceTunnel {
  readonly handle: string;
  endpoint(): Promise<unknown>;
  close(): unknown;
}

/** The tunnels' part. It checks both plugins' admitted manifests again before anything starts. */
export type StartDelegatedTunnel = (context: DelegatedTunnelContext, request: unknown) => Promise<StartedServiceTunnel>;

interface Ticket {
  readonly context: DelegatedTunnelContext;
  invocationId: string | null;
  started: StartedServiceTunnel | null;
}

export class ServiceTunnelTickets {
  readonly #tickets = new Map<string, Ticket>();
  readonly #start: StartDelegatedTunnel | undefined;

  constructor(start: StartDelegatedTunnel | undefined) {
    this.#start = start;
  }

  /** `prove` is for the one request that the provider gets. */
  issue(context: DelegatedTunnelContext): {
    readonly lease: DelegatedEffectLease;
    readonly prove: (invocationId: string) => TunnelServiceProof;
  } {
    if (!this.#start) throw pluginMainServiceRefused(REFUSALS.effectNotBound, 'Nothing here opens tunnels for plugins');
    const id = mintPluginRefHandle();
    const ticket: Ticket = { context, invocationId: null, started: null };
    keepNewest(this.#tickets.set(id, ticket), MAX_TUNNEL_TICKETS);
    return {
      prove(invocationId) {
        ticket.invocationId = invocationId;
        return { ticket: id, invocationId };
      },
      lease: {
        endpoint: async () => {
          if (ticket.started) return ticket.started.endpoint();
          throw pluginMainServiceRefused(REFUSALS.effectNotPermitted, 'The provider opened no tunnel in this call');
        },
        commit() {},
        abandon: () => ticket.started?.close(),
        close: () => void this.#tickets.delete(id),
      },
    };
  }

  async redeem(
    provider: Pick<PluginServiceOwner, 'principal' | 'ownerId'>,
    { ticket: id, invocationId }: TunnelServiceProof,
    request: unknown,
  ): Promise<StartedServiceTunnel> {
    const ticket = this.#tickets.get(id);
    const owner = ticket?.context.provider;
    const isMeant =
      ticket?.invocationId === invocationId &&
      owner?.principal === provider.principal &&
      owner.ownerId === provider.ownerId;
    if (!ticket || !isMeant || !this.#start) {
      throw pluginMainServiceRefused(REFUSALS.effectNotPermitted, 'No call pays for that tunnel');
    }
    this.#tickets.delete(id);
    const { context } = ticket;
    context.signal.throwIfAborted();
    context.assertCurrent();
    const started = await this.#start(context, request);
    try {
      context.signal.throwIfAborted();
      context.assertCurrent();
    } catch (error) {
      await started.close();
      throw error;
    }
    ticket.started = started;
    return started;
  }
}
