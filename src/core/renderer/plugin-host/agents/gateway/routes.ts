import type { GatewayRouteView } from '#contracts/shared/channels/agents/gateway.ts';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import { systemClock, type Clock } from '#core/shared/lifecycle/clock.ts';
import type { AgentTaskIngress } from '../tasks/ingress.ts';

/** The host's half. */
export type AgentGatewayRouteApi = Pick<
  HostApi,
  'agentGatewayRouteOpen' | 'agentGatewayRouteNext' | 'agentGatewayRouteClose'
>;
/** With the names of the tools that an external agent may call over it. */
export type AgentGatewayRoute = Awaited<ReturnType<HostApi['agentGatewayRouteOpen']>>;

export interface AgentGatewayRoutePort {
  open(taskId: string): Promise<AgentGatewayRoute>;
  /** Null for a route that is gone. */
  next(routeId: string, revision: number, waitMs: number): Promise<GatewayRouteView | null>;
  /** False when there was none to close. */
  close(routeId: string): Promise<boolean>;
}

interface HeldRoute {
  readonly pluginId: string;
  readonly principal: PluginPrincipal;
  readonly deadlineAt: number;
  readonly admission: string;
}

/**
 * Lets the person's window follow what an external agent does through the gateway for one task, always in the name of
 * the plugin whose attempt it is. `principal` answers that of a running plugin.
 */
export function agentGatewayRoutePort(
  api: AgentGatewayRouteApi,
  ingress: Pick<AgentTaskIngress, 'attempt' | 'uniqueAttemptForShare'>,
  principal: (pluginId: string) => PluginPrincipal | null | undefined,
  clock: Clock = systemClock,
): AgentGatewayRoutePort {
  const routes = new Map<string, HeldRoute>();

  /** Forgets one that has outlived its attempt, or its plugin's generation. */
  function held(routeId: string): HeldRoute | undefined {
    const route = routes.get(routeId);
    if (!route) return undefined;
    const isCurrent =
      clock.now() < route.deadlineAt &&
      principal(route.pluginId) === route.principal &&
      ingress.attempt(route.pluginId, route.admission) !== null;
    if (isCurrent) return route;
    routes.delete(routeId);
    return undefined;
  }

  const closeQuietly = (owner: PluginPrincipal, routeId: string): void =>
    void Promise.try(() => api.agentGatewayRouteClose(owner, routeId)).catch(() => undefined);

  return Object.freeze({
    async open(taskId) {
      for (const routeId of routes.keys()) held(routeId);
      const attempt = ingress.uniqueAttemptForShare(taskId);
      if (!attempt) throw new Error('route_attempt_unknown');
      const { consumer: pluginId, handle: admission, deadlineAt } = attempt;
      const owner = principal(pluginId);
      if (!owner) throw new Error('route_gateway_unavailable');
      const route = await api.agentGatewayRouteOpen(owner, admission);
      if (principal(pluginId) !== owner || ingress.attempt(pluginId, admission) !== attempt) {
        closeQuietly(owner, route.routeId);
        throw new Error('route_attempt_unknown');
      }
      routes.set(route.routeId, { pluginId, principal: owner, deadlineAt, admission });
      return route;
    },
    async next(routeId, revision, waitMs) {
      const route = held(routeId);
      if (!route) return null;
      let view: GatewayRouteView | null;
      try {
        view = await api.agentGatewayRouteNext(route.principal, routeId, revision, waitMs);
      } catch (error) {
        routes.delete(routeId);
        closeQuietly(route.principal, routeId);
        throw error;
      }
      if (held(routeId)?.principal !== route.principal) return null;
      if (!view || view.state === 'closed') routes.delete(routeId);
      return view;
    },
    async close(routeId) {
      const route = held(routeId);
      if (!route) return false;
      try {
        return await api.agentGatewayRouteClose(route.principal, routeId);
      } finally {
        routes.delete(routeId);
      }
    },
  } satisfies AgentGatewayRoutePort);
}
