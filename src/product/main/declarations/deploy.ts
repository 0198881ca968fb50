import { PRODUCT_POLICY } from '#contracts/shared/product/policy.ts';
import type { HostProduct } from '#core/main/bootstrap/host.ts';
import { readBuiltinDeployment } from '#core/main/plugin-host/packages/admission/builtins/deployment.ts';
import { parsePackageInventorySigningPolicy } from '#core/main/plugin-host/packages/admission/builtins/inventory-signature.ts';
import { compileProductDeployment } from './composition.ts';
import { captureProductDeployment } from './product-deployment.ts';

/**
 * The product with its plugin host composed from the packages that the build in `built` ships. Throws under a signing
 * policy that is not valid: nothing could check those packages.
 */
export function withProductDeclarationDeployment(
  application: HostProduct,
  built: string,
  commandLine: readonly string[] = process.argv,
): HostProduct {
  const { pluginHost, policy = PRODUCT_POLICY } = application;
  if (commandLine.includes('--disable-plugins') || !pluginHost) return application;
  const signing = parsePackageInventorySigningPolicy(readBuiltinDeployment(built).policy);
  if (!signing) throw new Error('product_declaration_signing_policy_invalid');
  const deployment = captureProductDeployment(built, signing);
  if (!deployment) return application;
  return Object.freeze({ ...application, pluginHost: compileProductDeployment(pluginHost, deployment, policy) });
}
