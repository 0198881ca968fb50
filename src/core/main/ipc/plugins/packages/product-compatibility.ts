/*
 * Answers whether the product's usage credential is granted to some plugin, and withdraws it. Both
 * requests first gather the grants anew: the composition names the coordinates, and executable
 * plugins whose host services use one of them are put to the resolver. Nothing is kept between
 * requests, so each answer reflects the plugins of that moment.
 */
import { productCompatibilityChannels } from '#contracts/shared/channels/product.ts';
import type { ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import type { PluginManager } from '../../../plugin-host/manager/plugin-manager.ts';
import type { HostServiceGrant } from '../../../plugin-host/services/authority/host-service-broker.ts';
import { codedError } from '../../../plugin-host/services/contract.ts';

type Plugins = Pick<
  PluginManager,
  'admittedManifest' | 'composition' | 'executablePluginIds' | 'hostServiceCredentialGrant' | 'resolveHostService'
>;

/** The flows of the product's usage credential that the person allows now, of whichever plugins. */
function productUsageCredentials(plugins: Plugins): HostServiceGrant[] {
  const coordinates = (plugins.composition.credentialHttp ?? []).flatMap(({ identities }) =>
    identities.map(({ coordinate }) => coordinate),
  );
  // Without coordinates no service could match. Throwing keeps this case apart from a credential
  // that nobody has been granted.
  if (coordinates.length === 0) throw codedError('product_credential_unavailable');
  return plugins.executablePluginIds().flatMap((pluginId) => {
    const services = plugins.admittedManifest(pluginId)?.dependencies?.hostServices ?? [];
    // A service is resolved by its first declared operation alone. Resolutions that are not ok are
    // dropped and fail nothing.
    return services
      .filter(({ catalog }) => coordinates.includes(catalog))
      .map(({ id, operations }) => plugins.resolveHostService(pluginId, id, operations[0] ?? ''))
      .filter((resolution) => resolution.ok);
  });
}

export function registerProductCompatibilityIpc(ipc: ChannelRegistrar, plugins: Plugins): void {
  ipc.handle(productCompatibilityChannels.zuzuCredentialGranted, () =>
    productUsageCredentials(plugins).some((grant) => plugins.hostServiceCredentialGrant(grant)),
  );
  // `map` runs through all grants before `includes` looks at the results. With `some` the first
  // success would end the loop and leave later grants in force.
  ipc.handle(productCompatibilityChannels.zuzuCredentialRevoke, () =>
    productUsageCredentials(plugins)
      .map((grant) => plugins.hostServiceCredentialGrant(grant, true))
      .includes(true),
  );
}
