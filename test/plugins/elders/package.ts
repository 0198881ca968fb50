/** The sample with the contracts of the workbench's own services, as the application ships them. */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { DEBUG_KNOWLEDGE_ASSET, SYMBOL_KNOWLEDGE_ASSET } from '#contracts/plugin-api/services/knowledge/contracts.ts';
import { bundleSamplePlugin, type BundledSample } from '../bundle.ts';

const ASSETS = [SYMBOL_KNOWLEDGE_ASSET, DEBUG_KNOWLEDGE_ASSET];

export async function bundleKnowledgePlugin(parent: string): Promise<BundledSample> {
  // The manifest names each contract's file after its service. The digest is taken over from the
  // asset, not computed from the file written below.
  const provides = ASSETS.map(({ digest, normalized: { name, providerVersion, consumerVersion } }) => ({
    name,
    version: providerVersion,
    contracts: [{ consumerVersion, contract: `${name}.json`, digest }],
  }));
  const sample = await bundleSamplePlugin('elders', parent, { services: { provides } });
  // Written after bundling, when the folder exists, and under the same names as in the manifest. A
  // differing name would leave the manifest pointing at no file.
  for (const { normalized } of ASSETS) {
    writeFileSync(join(sample.folder, `${normalized.name}.json`), JSON.stringify(normalized));
  }
  return sample;
}
