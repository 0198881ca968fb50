/** Reading the files that the application itself ships for its plugins, and noticing when they are others. */
import { hash } from 'node:crypto';
import { type BigIntStats, lstatSync, realpathSync } from 'node:fs';
import { isAbsolute, join, relative as relativeTo, sep } from 'node:path';
import { isPackageArtifactPath, type PackageInventory } from '#contracts/plugin-api/packages/artifacts/inventory.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { readRegularFileBoundedSync } from '#core/main/filesystem/reads/bounded-read.ts';
import {
  PACKAGE_INVENTORY_FILE,
  PACKAGE_INVENTORY_SIGNATURE_FILE,
} from '#core/main/plugin-host/packages/admission/builtins/deployment.ts';
import type { PackageSigningPolicy } from '#core/main/plugin-host/packages/admission/builtins/inventory-signature.ts';
import { pluginPackageInventoryFromArtifactHashes } from '#core/main/plugin-host/packages/admission/cache/content/digest.ts';

/** The host itself reads these. All other kinds are code or go to a sandbox, through the package cache. */
const READABLE_KINDS: readonly string[] = ['data', 'host-descriptor'];

export class ProductDeclarationRestartRequired extends Error {
  override readonly name = 'ProductDeclarationRestartRequired';
  readonly code = 'product_declaration_restart_required';

  constructor() {
    super(t('pluginErrors.productDeclarationRestartRequired'));
  }
}

/** The same for every reason, so that whoever asks learns nothing about the file. */
export class ProductDeploymentRefused extends Error {
  override readonly name = 'ProductDeploymentRefused';
  readonly code = 'product_deployment_refused';

  constructor() {
    super('product_deployment_refused');
  }
}

function identityOf(root: string): string {
  const paths = [root, join(root, PACKAGE_INVENTORY_FILE), join(root, PACKAGE_INVENTORY_SIGNATURE_FILE)];
  return JSON.stringify(
    paths.map((path) => {
      const status = lstatSync(path, { bigint: true });
      if (status.isSymbolicLink()) throw new ProductDeploymentRefused();
      const { dev, ino, size, mtimeNs, ctimeNs, nlink } = status;
      return [dev, ino, size, mtimeNs, ctimeNs, nlink].map(String);
    }),
  );
}

function refusing<Value>(read: () => Value): Value {
  try {
    return read();
  } catch {
    throw new ProductDeploymentRefused();
  }
}

/** The answer throws from the first change on, for good: what was read at the start is in use everywhere by then. */
export function deploymentFence(root: string): () => void {
  const captured = refusing(() => identityOf(root));
  let isCurrent = true;
  return () => {
    try {
      isCurrent &&= identityOf(root) === captured;
    } catch {
      isCurrent = false;
    }
    if (!isCurrent) throw new ProductDeclarationRestartRequired();
  };
}

function statusOfOwned(file: string): BigIntStats {
  const status = lstatSync(file, { bigint: true });
  if (!status.isFile() || status.nlink !== 1n) throw new ProductDeploymentRefused();
  return status;
}

/** Takes a single regular file that no link leads to, and that stays as it is while it is read. */
export function ownedRead(root: string, relative: string, maximum: number): Buffer {
  return refusing(() => {
    if (!isPackageArtifactPath(relative)) throw new ProductDeploymentRefused();
    const file = relative.split('/').reduce((path, segment) => join(path, segment), root);
    const below = relativeTo(root, file);
    if (below === '..' || below.startsWith(`..${sep}`) || isAbsolute(below) || realpathSync.native(file) !== file) {
      throw new ProductDeploymentRefused();
    }
    const before = statusOfOwned(file);
    const bytes = readRegularFileBoundedSync(file, maximum);
    const after = statusOfOwned(file);
    const members = ['dev', 'ino', 'size', 'mtimeNs', 'ctimeNs'] as const;
    if (members.some((member) => before[member] !== after[member])) throw new ProductDeploymentRefused();
    return bytes;
  });
}

/** A file of a builtin package, as the signed inventory lists it. */
export function artifact(
  root: string,
  inventory: Pick<PackageInventory, 'packages'>,
  policy: Pick<PackageSigningPolicy, 'revokedPackageDigests'>,
  packageId: string,
  relative: string,
  maximum: number,
): Buffer {
  return refusing(() => {
    const entry = inventory.packages.get(packageId);
    const row = entry?.artifacts.get(relative);
    if (!entry || !row || !READABLE_KINDS.includes(row.kind) || row.size > maximum)
      throw new ProductDeploymentRefused();
    const rows = Array.from(entry.artifacts, ([path, { size, sha256 }]) => ({
      path,
      byteLength: size,
      fileSha256: sha256,
    }));
    const { digest } = pluginPackageInventoryFromArtifactHashes(rows);
    if (policy.revokedPackageDigests?.includes(digest)) throw new ProductDeploymentRefused();
    const bytes = ownedRead(root, `${packageId}/${relative}`, maximum);
    if (bytes.length !== row.size || hash('sha256', bytes) !== row.sha256) throw new ProductDeploymentRefused();
    return bytes;
  });
}
