import { PRODUCT_NATIVE_CATALOGUES } from '../shared/native-catalogues.ts';
import { PRODUCT_TUNNEL_PROVIDER_ASSETS } from '../shared/tunnel-providers.ts';
import type { HostProduct } from '#core/main/bootstrap/host.ts';
import { serviceCataloguePlans } from './declarations/composition.ts';
import { withProductDeclarationDeployment } from './declarations/deploy.ts';
import { joinProductFeatures } from './join.ts';

/** What the product puts on top of the core's host, with the packages that the build in `built` ships. */
export function composeProduct(built: string): HostProduct {
  const pluginHost = {
    ...PRODUCT_NATIVE_CATALOGUES,
    tunnelProviderAssets: PRODUCT_TUNNEL_PROVIDER_ASSETS,
    serviceCataloguePlans: serviceCataloguePlans(),
  };
  return withProductDeclarationDeployment({ pluginHost, joinFeatures: joinProductFeatures }, built);
}
