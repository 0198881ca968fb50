/*
 * Ties the gateway's channels to the gateway service and to the attempt routes. Each handler
 * authorizes its caller; the service is then addressed by the window's owner id, the routes by
 * page and plugin id. Effects that must outlast the window's project start through `outside`. The
 * calls for the next request and for its result are also returned as `MachineGatewayTraffic`, so
 * the channels and whoever holds that object run the same code.
 */
import { agentGatewayChannels as rows } from '#contracts/shared/channels/agents/gateway.ts';
import type { ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { MachineGatewayAttemptRoutes } from '../../plugin-host/integrations/machine-gateway/routes/attempt-routes.ts';
import type { MachineGatewayService } from '../../plugin-host/integrations/machine-gateway/service/service.ts';
import type { MachineGatewayTraffic } from '../../plugin-host/integrations/machine-gateway/traffic.ts';

export interface AgentGatewayChannelPorts {
  readonly service: MachineGatewayService;
  readonly routes: MachineGatewayAttemptRoutes;
  /** Throws for any plugin but the gateway's consumer. */
  readonly authorize: (page: Page, principal: PluginPrincipal) => string;
  readonly windowOwnerId: (page: Page) => string;
  /** Runs what lasts longer than the window's project. */
  readonly outside: <Answer>(effect: () => Answer) => Answer;
  readonly rotate: () => Promise<void>;
  readonly copyToken: (windowId: string, access: 'full' | 'read') => Promise<void>;
}

export function registerAgentGatewayIpc(
  channels: ChannelRegistrar,
  ports: AgentGatewayChannelPorts,
): MachineGatewayTraffic {
  const { service, routes, authorize, outside } = ports;
  // Authorizes first, so a refused plugin never gets as far as the window's id. The plugin id is
  // dropped, as the service's calls here take the window alone.
  const windowOf = (page: Page, principal: PluginPrincipal): string => {
    authorize(page, principal);
    return ports.windowOwnerId(page);
  };
  const traffic: MachineGatewayTraffic = {
    next: async (page, principal, ...wait) => await service.next(windowOf(page, principal), ...wait),
    async result(page, principal, id, response) {
      const windowId = windowOf(page, principal);
      // The routes are offered the response first. Only null or undefined from them passes it on
      // to the service; a promise counts as taken, whatever it later resolves to.
      return await (routes.result(windowId, id, response) ?? service.result(windowId, id, response));
    },
  };
  channels.handle(rows.agentGatewayAcquire, ({ page }, principal) => {
    const windowId = windowOf(page, principal);
    // The window id is settled before `outside`, so a refusal throws before any lasting work has
    // begun.
    return outside(() => service.acquire(windowId));
  });
  channels.handle(rows.agentGatewayRelease, ({ page }, principal) => {
    const windowId = windowOf(page, principal);
    return outside(() => service.release(windowId));
  });
  channels.handle(rows.agentGatewayNext, ({ page }, ...wait) => traffic.next(page, ...wait));
  channels.handle(rows.agentGatewayPublishTools, ({ page }, principal, ...tools) =>
    service.publishTools(windowOf(page, principal), ...tools),
  );
  channels.handle(rows.agentGatewayResult, ({ page }, ...answer) => traffic.result(page, ...answer));
  channels.handle(rows.agentGatewayRotate, ({ page }, principal) => {
    authorize(page, principal);
    return outside(() => ports.rotate());
  });
  channels.handle(rows.agentGatewayCopyToken, ({ page }, principal, access) =>
    ports.copyToken(windowOf(page, principal), access),
  );
  channels.handle(rows.agentGatewayRouteOpen, ({ page }, principal, admission) => {
    // Unlike `windowOf`, this keeps the plugin id: a route is opened for a page, a plugin and a
    // window together.
    const pluginId = authorize(page, principal);
    const opening = { sender: page, pluginId, windowId: ports.windowOwnerId(page), admission };
    return outside(() => routes.open(opening));
  });
  // Arguments are evaluated before the call, so a throw from `authorize` keeps `routes.next` from
  // running. Closing a route relies on the same order.
  channels.handle(rows.agentGatewayRouteNext, ({ page }, principal, ...route) =>
    routes.next(page, authorize(page, principal), ...route),
  );
  channels.handle(rows.agentGatewayRouteClose, ({ page }, principal, routeId) =>
    routes.close(page, authorize(page, principal), routeId),
  );
  return traffic;
}
