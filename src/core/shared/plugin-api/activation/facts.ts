import { isPackageArtifactDigest } from '#contracts/plugin-api/packages/artifacts/inventory.ts';
import { oneOf, shape, wholeNumber, type Tested } from '#contracts/plugin-api/workers/argument-primitives/shapes.ts';

const isAsset = shape({ digest: isPackageArtifactDigest, length: wholeNumber(1) });

/** What a plan of activation was made for: the installed plugins, and the runtime that will start them. */
export const isPluginActivationFacts = shape({
  version: oneOf(1),
  context: isPackageArtifactDigest,
  installationGeneration: wholeNumber(),
  runtime: shape({ worker: isAsset, compute: isAsset, relay: isAsset }),
});
export type PluginActivationFacts = Tested<typeof isPluginActivationFacts>;
