/** The build step that ships the builtin packages. Only the build and tests may import it. */
import { generateKeyPairSync, hash, sign } from 'node:crypto';
import { cpSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { isPluginId } from '#contracts/plugin-api/contracts/identity.ts';
import { pluginNativeAuthorityDigest } from '#contracts/plugin-api/native/authority-digest.ts';
import { MANAGED_OPENCODE_NATIVE_PROFILE_ID } from '#contracts/plugin-api/native/profile-vocabulary.ts';
import {
  canonicalPackageInventoryText,
  PACKAGE_INVENTORY_SCHEMA_VERSION,
} from '#contracts/plugin-api/packages/artifacts/inventory.ts';
import {
  PLUGIN_MANIFEST_FILE,
  projectPluginArtifactKinds,
} from '#contracts/plugin-api/packages/artifacts/references.ts';
import { parsePluginManifestJson } from '#contracts/plugin-api/packages/manifest-json.ts';
import { manifestProperty, manifestRows } from '#contracts/plugin-api/packages/manifest-reading.ts';
import { AUTHORITY_PIN_NAMES, type AuthorityPinName } from '#contracts/shared/product/policy.ts';
import {
  AUTHORITY_PINS_FILE,
  BUILTIN_PLUGINS_FOLDER,
  PACKAGE_INVENTORY_FILE,
  PACKAGE_INVENTORY_SIGNATURE_FILE,
  SIGNING_POLICY_FILE,
} from '#core/main/plugin-host/packages/admission/builtins/deployment.ts';
import {
  PACKAGE_INVENTORY_SIGNATURE_DOMAIN,
  type PackageInventorySignature,
  type PackageSigningPolicy,
} from '#core/main/plugin-host/packages/admission/builtins/inventory-signature.ts';
import { stagedPluginArtifactSizes } from '#core/main/plugin-host/packages/admission/cache/content/directory-inventory.ts';

/**
 * Copies the packages into the build, lists their files, and signs the list with a key that is made here and never
 * leaves this call. So the signature proves that the packages are those of this build, not who built it.
 */
export function writeBuiltinDeployment(dist: string, packageFolders: readonly string[]): void {
  // Emptied first, so that no package of an earlier build stays behind. `shipPackage` also relies
  // on it: a folder that exists already means an id used twice.
  const directory = join(dist, BUILTIN_PLUGINS_FOLDER);
  rmSync(directory, { recursive: true, force: true });
  mkdirSync(directory, { recursive: true });
  // Filled by `shipPackage` as a side effect, so it is complete only once all packages have been
  // copied.
  const pins = new Map<AuthorityPinName, Record<string, string>>();
  const packages = Object.fromEntries(packageFolders.map((folder) => shipPackage(folder, directory, pins)));
  // This exact text, with its line break, is hashed, signed and written. Formatting it anew for
  // one of the three would make them disagree.
  const inventory = `${JSON.stringify({ schemaVersion: PACKAGE_INVENTORY_SCHEMA_VERSION, packages })}\n`;

  const { publicKey, privateKey } = generateKeyPairSync('ed25519');
  const key = publicKey.export({ type: 'spki', format: 'pem' }).toString();
  // Derived from the public key, and the link between the two files: the signature names the key
  // by this id, and the policy lists it under the same one.
  const keyId = `build-${hash('sha256', key).slice(0, 16)}`;
  // The signature covers the domain text followed by the inventory, but only the inventory is
  // written to its file. A check has to put the domain in front again. The algorithm passed to
  // `sign` is null because Ed25519 does its own hashing.
  const signature: PackageInventorySignature = {
    schemaVersion: 1,
    algorithm: 'ed25519',
    keyId,
    inventorySha256: hash('sha256', inventory),
    signature: sign(null, Buffer.from(PACKAGE_INVENTORY_SIGNATURE_DOMAIN + inventory), privateKey).toString(
      'base64url',
    ),
  };
  // Accepts the key of this build and no other. No key is announced as the next one, and nothing
  // is revoked.
  const policy: PackageSigningPolicy = {
    schemaVersion: 1,
    keys: { [keyId]: key },
    currentKeyIds: [keyId],
    nextKeyIds: [],
    revokedKeyIds: [],
    revokedInventoryDigests: [],
    revokedPackageDigests: [],
  };
  writeFileSync(join(directory, PACKAGE_INVENTORY_FILE), inventory);
  writeFileSync(join(directory, PACKAGE_INVENTORY_SIGNATURE_FILE), JSON.stringify(signature));
  // The policy lies outside the folder made above, so its own folder may not exist yet.
  mkdirSync(dirname(join(dist, SIGNING_POLICY_FILE)), { recursive: true });
  writeFileSync(join(dist, SIGNING_POLICY_FILE), JSON.stringify(policy));
  // A pin that no package has a profile for is missing from the file, not empty.
  writeFileSync(join(dist, AUTHORITY_PINS_FILE), JSON.stringify(Object.fromEntries(pins)));
}

/** The operation whose native profile each pin stands for. */
const PINNED_OPERATIONS: Readonly<Record<AuthorityPinName, string>> = {
  ATTEMPT_GATEWAY_AUTHORITY_DIGESTS: 'service.start.gateway',
  CODEX_USAGE_AUTHORITY_DIGESTS: 'service.start.codex-usage',
  MANAGED_OPENCODE_AUTHORITY_DIGESTS: MANAGED_OPENCODE_NATIVE_PROFILE_ID,
};

/** Packages that ship together have been reviewed together, so their profiles are the ones to pin. */
function pinProfiles(manifest: unknown, pins: Map<AuthorityPinName, Record<string, string>>): void {
  const rows = manifestRows(manifestProperty(manifest, 'nativeProfiles'));
  for (const name of AUTHORITY_PIN_NAMES) {
    // A profile counts only if its id is the operation of this pin. Other profiles are passed over
    // without an error.
    for (const row of rows.filter(({ id }) => id === PINNED_OPERATIONS[name])) {
      const platform = String(row['platform']);
      const byPlatform = pins.get(name) ?? {};
      // One digest per pin and platform, over all packages. The same operation for `linux` and
      // `darwin` gives two entries, while a second one for `linux` stops the build instead of
      // replacing the first.
      if (Object.hasOwn(byPlatform, platform)) throw new Error(`Two builtin packages declare ${String(row['id'])}`);
      byPlatform[platform] = pluginNativeAuthorityDigest(row);
      pins.set(name, byPlatform);
    }
  }
}

/** Lists the copy, not the source: that is what will be read. */
function shipPackage(
  folder: string,
  directory: string,
  pins: Map<AuthorityPinName, Record<string, string>>,
): [id: string, entry: object] {
  const manifest = parsePluginManifestJson(readFileSync(join(folder, PLUGIN_MANIFEST_FILE)));
  const { id, version } = manifest;
  // Checked before the id becomes a folder name, as a path in it would lead the copy elsewhere.
  if (!isPluginId(id)) throw new Error(`${folder} has no valid plugin id`);
  const target = join(directory, id);
  if (existsSync(target)) throw new Error(`Two builtin packages have the id ${id}`);
  // Links are replaced by what they point to, so the shipped package does not depend on files
  // outside it.
  cpSync(folder, target, { recursive: true, dereference: true });
  pinProfiles(manifest, pins);
  // Works from the files found in the copy, so the paths below are read from the same folder.
  const kinds = projectPluginArtifactKinds(manifest, stagedPluginArtifactSizes(target).keys());
  const rows = Array.from(kinds, ([path, kind]) => {
    // Size and hash come from one reading, so they describe the same bytes.
    const bytes = readFileSync(join(target, path));
    return [path, { kind, size: bytes.length, sha256: hash('sha256', bytes) }] as const;
  });
  // Covers the rows of this one package in their canonical form. The hash in the signature covers
  // the whole inventory, which contains this digest.
  const inventoryDigest = hash('sha256', canonicalPackageInventoryText(rows));
  return [id, { version, inventoryDigest, artifacts: Object.fromEntries(rows) }];
}
