/** Agents' calls on their way to a window's plugin, and its answers. Neither passes the window, which only adds time. */
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { binderOf, type PluginMethodBinder } from '../../resources/broker/binder.ts';
import type { PluginDataPlaneFamily } from '../../runtime/broker/contract.ts';
import { MACHINE_GATEWAY_CALL_POLICY } from './limits.ts';
import type { MachineGatewayService } from './service/service.ts';

/** Both throw for any plugin but the gateway's consumer. */
export interface MachineGatewayTraffic {
  next(
    page: Page,
    principal: PluginPrincipal,
    revision: number,
    timeoutMs: number,
  ): ReturnType<MachineGatewayService['next']>;
  result(page: Page, principal: PluginPrincipal, id: string, response: unknown): Promise<boolean>;
}

/** Before the gateway's first use there is no traffic, and the window's own road makes it. */
export function gatewayTrafficFamily(current: () => MachineGatewayTraffic | null | undefined): PluginDataPlaneFamily {
  return ({ page, principal }) => {
    let binder: PluginMethodBinder | undefined;
    const binderFor = (traffic: MachineGatewayTraffic): PluginMethodBinder =>
      binderOf({
        'agents.gateway.next': (_actor, [revision = 0, timeoutMs = MACHINE_GATEWAY_CALL_POLICY.waitMs]) =>
          traffic.next(page, principal, revision, timeoutMs),
        'agents.gateway.result': (_actor, [id, response]) => traffic.result(page, principal, id, response),
      });
    return {
      bind(method) {
        const traffic = current();
        return traffic ? (binder ??= binderFor(traffic))(method) : undefined;
      },
    };
  };
}
