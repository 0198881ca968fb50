import { fileURLToPath } from 'node:url';
import { startMainApplication } from '#core/main/bootstrap/main.ts';
import { PRODUCT_NATIVE_CATALOGUES } from '../shared/native-catalogues.ts';
import { PRODUCT_TUNNEL_PROVIDER_ASSETS } from '../shared/tunnel-providers.ts';
import { serviceCataloguePlans } from './declarations/composition.ts';
import { withProductDeclarationDeployment } from './declarations/deploy.ts';
import { joinProductFeatures } from './join.ts';

// Built, this file lies in `dist/host`.
const built = fileURLToPath(new URL('..', import.meta.url));
const pluginHost = {
  ...PRODUCT_NATIVE_CATALOGUES,
  tunnelProviderAssets: PRODUCT_TUNNEL_PROVIDER_ASSETS,
  serviceCataloguePlans: serviceCataloguePlans(),
};
await startMainApplication(built, () =>
  withProductDeclarationDeployment({ pluginHost, joinFeatures: joinProductFeatures }, built),
);
