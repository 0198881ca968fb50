/*
 * Joins the gateway's startup readiness to the plugin manager and to the launches that ask for its
 * secrets. The manager first gets the ports that tell host-owned keys and find the endpoint, then
 * readiness is built on the manager, and other features reach it through `provides`. It holds no
 * project of its own: the active one is worked out from the settings whenever it is needed.
 */
import { isMcpRegistrySecret } from '../../../agents/mcp-registry/credentials.ts';
import { currentMachineGatewayEndpoint } from '../../../plugin-host/integrations/machine-gateway/configuration.ts';
import { AGENT_GATEWAY_HOST_OWNED_SECRET_KEYS } from '../../../plugin-host/integrations/machine-gateway/credentials/credential-owner.ts';
import { agentGatewayProjectKey } from '../../../plugin-host/integrations/machine-gateway/project-key.ts';
import {
  createGatewayStartupReadiness,
  type GatewayStartupReadiness,
} from '../../../plugin-host/integrations/machine-gateway/startup-readiness.ts';
import type { HostFeature } from '../../feature.ts';
import type { PluginConfiguration } from '../compose-configuration.ts';
import type { PluginHostServices } from '../feature.ts';

export interface GatewayReadiness extends HostFeature {
  readonly readiness: GatewayStartupReadiness;
}

/** Hands out the gateway's tokens at launches. Terminals ask for them before anybody has used the gateway itself. */
export function composeGatewayReadiness(
  host: PluginHostServices,
  { gateway, gatewayCredentials }: PluginConfiguration,
): GatewayReadiness {
  const { manager, settings } = host;
  // Kept as a function because the active workspace can change after composition. The result may
  // be null.
  const activeProject = (): string | null => agentGatewayProjectKey(settings.activeWorkspace);
  const hostOwned = new Set(AGENT_GATEWAY_HOST_OWNED_SECRET_KEYS);
  manager.usePorts({
    // A key counts as the host's if it is in the fixed set or is recognised as a secret of the MCP
    // registry.
    isHostOwnedSecret: (key) => hostOwned.has(key) || isMcpRegistrySecret(key),
    gatewayEndpoint: (...ask) => currentMachineGatewayEndpoint(manager, ...ask),
  });
  const readiness = createGatewayStartupReadiness({
    context: host.contexts,
    identity: manager.composition.gateway,
    initialize: () => gateway.initialize(),
    credentials: gatewayCredentials,
    launchEndpoint: () => manager.agentGatewayEndpoint(),
    launchProject: activeProject,
    drive: () => manager.ports.configuration.driveAutomation(),
    reportFailure: host.reportFailure,
  });
  return {
    readiness,
    provides: {
      // The plugin's id plays no part here: a slot is recognised by its key alone.
      isHostLaunchSlot: (_pluginId, key) => readiness.isLaunchSlot(key),
      hostLaunchSecret: (pluginId, key) => readiness.launchSecret(pluginId, key),
      prepareTerminalSecret: (pluginId, key) => readiness.prepareSecret(pluginId, key),
      announceGatewayProject: () => readiness.projectActivated(activeProject()),
    },
  };
}
