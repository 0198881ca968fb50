/** The builtin packages as this start found them. */
import { readFileSync, realpathSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { PLUGIN_MANIFEST_MAX_BYTES } from '#contracts/plugin-api/contracts/identity.ts';
import { PLUGIN_MANIFEST_FILE } from '#contracts/plugin-api/packages/artifacts/references.ts';
import { parsePluginManifestJson } from '#contracts/plugin-api/packages/manifest-json.ts';
import {
  manifestProperty,
  manifestRows,
  type PluginManifestRecord,
} from '#contracts/plugin-api/packages/manifest-reading.ts';
import { isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { AUTHORITY_PIN_NAMES, type AuthorityPins } from '#contracts/shared/product/policy.ts';
import { readRegularFileBoundedSync } from '#core/main/filesystem/reads/bounded-read.ts';
import {
  AUTHORITY_PINS_FILE,
  BUILTIN_PLUGINS_FOLDER,
  PACKAGE_INVENTORY_FILE,
} from '#core/main/plugin-host/packages/admission/builtins/deployment.ts';
import { readBuiltinInventorySignatureSync } from '#core/main/plugin-host/packages/admission/builtins/inventory-files.ts';
import {
  type PackageSigningPolicy,
  verifyBuiltinPackageInventory,
} from '#core/main/plugin-host/packages/admission/builtins/inventory-signature.ts';
import { PACKAGE_INVENTORY_MAX_BYTES } from '#core/main/plugin-host/packages/admission/cache/limits.ts';
import type { PluginDeclarationDeployment } from '#core/main/plugin-host/packages/admission/declarations/deployment-lifecycle.ts';
import { PRODUCT_HOST_SOURCE_PARSE_LIMITS } from '#core/main/plugin-host/services/limits.ts';
import { artifact, deploymentFence } from './owned-artifacts.ts';

export interface DeployedDescriptor {
  readonly pluginId: string;
  readonly descriptorId: string;
  readonly bytes: Buffer;
}

/** Every read goes through the signed inventory, and throws for a file that is not the one it lists. */
export interface DeployedPackage {
  readonly id: string;
  /** As written; no rule has seen it. What the plugin host refuses later has no effect by then. */
  readonly manifest: PluginManifestRecord;
  /** The files of kind "data" below a folder, by their path in the package. */
  dataBelow(folder: string, maximum: number): ReadonlyMap<string, Buffer>;
  /** The host descriptors of one schema, such as "native-usage@1". */
  descriptors(schema: string): DeployedDescriptor[];
}

export interface ProductDeployment extends PluginDeclarationDeployment {
  readonly packages: readonly DeployedPackage[];
  readonly authorityPins: AuthorityPins;
}

/**
 * Null when there is no folder, or no inventory that the policy vouches for: the plugin host then refuses every
 * builtin package by itself, and says why.
 */
export function captureProductDeployment(built: string, policy: PackageSigningPolicy): ProductDeployment | null {
  const root = join(realpathSync(built), BUILTIN_PLUGINS_FOLDER);
  let assertCurrent: () => void;
  let text: string;
  try {
    assertCurrent = deploymentFence(root);
    text = readRegularFileBoundedSync(join(root, PACKAGE_INVENTORY_FILE), PACKAGE_INVENTORY_MAX_BYTES).toString();
  } catch {
    return null;
  }
  const inventory = verifyBuiltinPackageInventory(text, readBuiltinInventorySignatureSync(root, true), policy);
  if ('code' in inventory) return null;

  const packages = [...inventory.packages.values()].flatMap(({ id, artifacts }): DeployedPackage[] => {
    const read = (relative: string, maximum: number): Buffer =>
      artifact(root, inventory, policy, id, relative, maximum);
    let manifest: PluginManifestRecord;
    try {
      manifest = parsePluginManifestJson(read(PLUGIN_MANIFEST_FILE, PLUGIN_MANIFEST_MAX_BYTES));
    } catch (error) {
      console.warn(`[plugins] the builtin package ${id} declares nothing:`, error);
      return [];
    }
    return [
      {
        id,
        manifest,
        dataBelow: (folder, maximum) =>
          new Map(
            [...artifacts].flatMap(([path, { kind }]) =>
              kind === 'data' && path.startsWith(`${folder}/`) ? [[path, read(path, maximum)] as const] : [],
            ),
          ),
        descriptors: (schema) =>
          manifestRows(manifestProperty(manifest, 'hostDescriptors'))
            .filter((row) => row['schema'] === schema)
            .map((row) => ({
              pluginId: id,
              descriptorId: String(row['id']),
              bytes: read(String(row['entry']), PRODUCT_HOST_SOURCE_PARSE_LIMITS.maxBytes),
            })),
      },
    ];
  });
  assertCurrent();
  return Object.freeze({
    packages: Object.freeze(packages),
    authorityPins: readAuthorityPins(join(built, AUTHORITY_PINS_FILE)),
    // The folder's own entry too: a build that is put in its place is another folder.
    watchTargets: [{ directory: root }, { directory: dirname(root), names: [BUILTIN_PLUGINS_FOLDER] }],
    assertCurrent,
  });
}

/** No pin refuses whatever must be pinned, so a file that can't be read has none. */
function readAuthorityPins(file: string): AuthorityPins {
  let document: unknown;
  try {
    document = JSON.parse(readFileSync(file, 'utf8'));
  } catch {
    return {};
  }
  const pins = isRecord(document) ? document : {};
  return Object.fromEntries(
    AUTHORITY_PIN_NAMES.flatMap((name) => {
      const byPlatform = pins[name];
      if (!isRecord(byPlatform) || !Object.values(byPlatform).every((digest) => typeof digest === 'string')) return [];
      return [[name, byPlatform as Readonly<Record<string, string>>]];
    }),
  );
}
