import { isPluginLocalId } from '../../plugin-api/contracts/identity.ts';
import type { CredentialAuthorization, HostServiceInspection } from '../../plugin-api/services/host-service-status.ts';
import { request } from './channel.ts';
import { having, list, text } from './checks.ts';
import { pluginPrincipal, type PluginPrincipal } from './principal.ts';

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
