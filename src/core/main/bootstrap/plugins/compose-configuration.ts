/*
 * Builds what configuration changes rest on: the target catalogue, the process that parses
 * configuration, the gateway source and its credentials. It then hands them to the plugin manager
 * in two steps, first as services of its authority, then as ports. Both the parser and the manager
 * find codecs through one shared lookup. The returned feature exposes the same objects, so later
 * features work on the instances that the manager was given.
 */
import {
  AgentGatewaySourceComposition,
  NO_GATEWAY_CREDENTIALS,
} from '../../plugin-host/config/catalog/gateway-source.ts';
import {
  createProductConfigTargetAuthority,
  type PluginConfigTargetCatalogue,
} from '../../plugin-host/config/catalog/catalogue.ts';
import type { ConfigHostSourceProvider } from '../../plugin-host/config/catalog/contract.ts';
import {
  createPluginConfigParserProcess,
  type PluginConfigParserProcess,
} from '../../plugin-host/config/catalog/parser-process.ts';
import { createWindowQuestionConfigApplyPresenter } from '../../plugin-host/config/publication/window-presenters.ts';
import { defaultPluginManagerPorts, type PluginConfigurationPorts } from '../../plugin-host/manager/ports.ts';
import { AgentGatewayCredentialOwner } from '../../plugin-host/integrations/machine-gateway/credentials/credential-owner.ts';
import { agentGatewayProjectKey } from '../../plugin-host/integrations/machine-gateway/project-key.ts';
import { realPathOrParent } from '../../platform/paths/real-path.ts';
import type { HostFeature } from '../feature.ts';
import { utilityPoolPorts } from './compose-utility-processes.ts';
import type { PluginHostServices } from './feature.ts';

/** What the changes to other tools' configuration build on. */
export interface PluginConfiguration extends HostFeature {
  readonly catalogue: PluginConfigTargetCatalogue;
  readonly parser: PluginConfigParserProcess;
  readonly gateway: AgentGatewaySourceComposition;
  /** Null for a product without a gateway. */
  readonly gatewayCredentials: AgentGatewayCredentialOwner | null;
  /** Set the members that a later feature answers. Services go to `manager.authority.useConfiguration`. */
  readonly ports: PluginConfigurationPorts;
}

export function composeConfiguration(host: PluginHostServices): PluginConfiguration {
  const { manager, settings } = host;
  const { configTargetIdentities, gateway: product } = manager.composition;
  // A file is published only into a directory that is named without links.
  const home = realPathOrParent(host.homeDirectory);
  // The workspace goes in as a function, so the catalogue can ask for the one active at that
  // moment rather than keep the one open during composition.
  const catalogue = createProductConfigTargetAuthority(
    home,
    () => settings.activeWorkspace,
    undefined,
    configTargetIdentities,
  );
  // Without a product gateway there is no credential owner. The gateway composition below is still
  // built, with the no-credentials constant in its place, so its host sources exist in both cases.
  const gatewayCredentials = product ? new AgentGatewayCredentialOwner(host.secrets, product.launchSlots) : null;
  const gateway = new AgentGatewaySourceComposition({
    source: product?.source,
    activeProject: () => agentGatewayProjectKey(settings.activeWorkspace),
    credentials: gatewayCredentials ?? NO_GATEWAY_CREDENTIALS,
    endpoint: () => manager.agentGatewayEndpoint(),
  });
  // Not awaited: composition goes on while the gateway initialises, so code that runs next must
  // not assume it has finished.
  if (product) void gateway.initialize();

  const codecFor = (pluginId: string, codecId: string) => host.plugins.hostSourceCodec(pluginId, codecId);
  const parser = createPluginConfigParserProcess(utilityPoolPorts(host, 'config-parser.mjs'));
  parser.bindProductCodecFor(codecFor, (adapterId) => catalogue.providerForAdapter(adapterId));
  // The factory returns the one catalogue built above, not a fresh one. Descriptors adopted later
  // through the ports therefore reach the catalogue that the authority uses.
  manager.authority.useConfiguration({
    createConfigTargetCatalogue: () => catalogue,
    configHostSources: gateway.hostSources,
    configApplyPresenter: createWindowQuestionConfigApplyPresenter(host.questions),
  });
  manager.bindProductConfigCodecFor(codecFor);

  // The defaults are spread first so that the two members below replace theirs; in the other order
  // the defaults would win.
  const ports: PluginConfigurationPorts = {
    ...defaultPluginManagerPorts().configuration,
    // Uses the link-free home from above, the same one the catalogue was created with, not the raw
    // home directory of the host.
    adoptDescriptors: (sources) => catalogue.adoptDescriptors(sources, home),
    bindHostSources: (sources: readonly ConfigHostSourceProvider[]) => gateway.hostSources.registerSources(sources),
  };
  manager.usePorts({ configuration: ports });
  return { catalogue, parser, gateway, gatewayCredentials, ports, shutdown: { lifecycle: () => parser.stop() } };
}
