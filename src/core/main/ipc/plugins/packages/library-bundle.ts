/** One directory with the libraries of a package and of all that it depends on, as a sidecar looks them up. */
import { randomUUID } from 'node:crypto';
import { constants, copyFile, lstat, mkdir, readdir, readlink, rename, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { t } from '#contracts/shared/i18n/translation.ts';
import { dependencyClosure } from '../../../language-services/packages/catalog/resolution.ts';
import type { LspPackageManager } from '../../../language-services/packages/manager.ts';
import { exists, removeTree } from '../../../language-services/packages/paths.ts';
import {
  PLUGIN_BUNDLE_MARKER,
  pluginPackageClosureDigest,
  readBundleMarker,
} from '../../../plugin-host/packages/bundle-closure.ts';

type Installed = Pick<LspPackageManager, 'catalog' | 'target' | 'payloadRoot'>;

const LIBRARY_DIRECTORY = 'node_modules';
/**
 * Assemblies now running in this process, by bundle directory and package; each entry goes when
 * its assembly settles.
 */
const assemblies = new Map<string, Promise<string>>();

/** Dependencies first, the package itself last. */
export function closureOf({ catalog }: Pick<Installed, 'catalog'>, packageId: string): string[] {
  return dependencyClosure(catalog, packageId, (id) => new Error(t('ipcErrors.packageUnknown', { id })));
}

/** Directories merge. Anything else that is there is replaced, a link too: nothing is written through one. */
async function mergeInto(source: string, destination: string): Promise<void> {
  for (const entry of await readdir(source, { withFileTypes: true })) {
    const [from, to] = [join(source, entry.name), join(destination, entry.name)];
    // Only a directory that meets a real directory stays. A link to a directory isn't one for
    // lstat, so it is removed and the merge can't write into its target.
    if ((await exists(to)) && !(entry.isDirectory() && (await lstat(to)).isDirectory())) await removeTree(to);
    if (entry.isDirectory()) {
      await mkdir(to, { recursive: true });
      await mergeInto(from, to);
    } else if (entry.isSymbolicLink()) await symlink(await readlink(from), to);
    else await copyFile(from, to, constants.COPYFILE_EXCL);
  }
}

/**
 * Compares the marker with the wanted identity first, which is cheap, and then computes the digest
 * of what is on disk.
 */
async function isCurrent(root: string, identity: object): Promise<boolean> {
  // A missing marker becomes an empty object, which can't equal an identity.
  const { closureDigest, ...recorded } = (await readBundleMarker(root)) ?? {};
  // The type check matters for the next line: a recorded null would otherwise equal the null of a
  // failed digest.
  if (JSON.stringify(recorded) !== JSON.stringify(identity) || typeof closureDigest !== 'string') return false;
  return closureDigest === (await pluginPackageClosureDigest(root).catch(() => null));
}

async function assemble(
  manager: Installed,
  bundlesRoot: string,
  packageId: string,
  beforeReplace: (() => Promise<void>) | undefined,
): Promise<string> {
  const parts = closureOf(manager, packageId);
  const { version } = manager.catalog.packages[packageId]!;
  const root = join(bundlesRoot, packageId, version);
  // The order of these keys is part of the comparison in isCurrent, which works on JSON text.
  // Changing it makes existing bundles count as outdated.
  const identity = { packageId, version, target: manager.target, parts };
  if (await isCurrent(root, identity)) return root;
  // Lies beside the root, so the later rename stays within one directory; the random part keeps
  // concurrent instances apart.
  const staging = `${root}.staging-${randomUUID()}`;
  try {
    await mkdir(join(staging, LIBRARY_DIRECTORY), { recursive: true });
    // One after another, because later parts replace earlier ones: if a dependency and the package
    // both hold a file x.js, the package's copy remains.
    for (const part of parts)
      await mergeInto(join(manager.payloadRoot(part), LIBRARY_DIRECTORY), join(staging, LIBRARY_DIRECTORY));
    const closureDigest = await pluginPackageClosureDigest(staging);
    await writeFile(join(staging, PLUGIN_BUNDLE_MARKER), JSON.stringify({ ...identity, closureDigest }));
    // Another instance may have assembled it meanwhile, and may run on it.
    if (await isCurrent(root, identity)) return root;
    // Runs only if something stands at the root, such as a bundle whose digest no longer matches.
    // A first assembly skips it.
    if (await exists(root)) await beforeReplace?.();
    // A rename can't take the place of a directory with content, so the old one must go first.
    await removeTree(root);
    await rename(staging, root);
    return root;
  } finally {
    // After a successful rename nothing is left here. A failed cleanup is ignored so that it can't
    // hide the result or the first error.
    await removeTree(staging).catch(() => {});
  }
}

/** Answers the bundle's root. The packages must be installed; a failing `beforeReplace` keeps the old bundle. */
export function assemblePluginBundle(
  manager: Installed,
  bundlesRoot: string,
  packageId: string,
  beforeReplace?: () => Promise<void>,
): Promise<string> {
  // A path can't contain the null character, so two different pairs can't give the same key.
  const key = `${bundlesRoot}\0${packageId}`;
  const assembly =
    assemblies.get(key) ??
    assemble(manager, bundlesRoot, packageId, beforeReplace).finally(() => assemblies.delete(key));
  // Nothing is awaited between the lookup and this line, so a second call finds the running
  // assembly and shares its promise.
  assemblies.set(key, assembly);
  return assembly;
}
