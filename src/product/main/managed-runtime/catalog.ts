/** The catalogue of the agent runtime: one package with one pinned archive for each kind of machine. */
import { readFile, stat } from 'node:fs/promises';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { MANAGED_OPENCODE_ALIAS } from '#contracts/shared/lsp/managed-runtime.ts';
import { fileError } from '#core/main/filesystem/file-errors.ts';
import {
  own,
  resolveLspPackageTarget,
  resolveLspServerPackageId,
} from '#core/main/language-services/packages/catalog/resolution.ts';
import { validateLspPackageCatalog } from '#core/main/language-services/packages/catalog/validation.ts';
import {
  catalogInvalid,
  type PackageCatalog,
  type PackageTarget,
} from '#core/main/language-services/packages/contract.ts';

/** Where the archives come from. A catalogue that names another source is refused. */
export interface ManagedRuntimeRelease {
  /** The HTTPS origin of the package registry. Null while nothing is published: then no target is taken. */
  readonly registryOrigin: string | null;
  readonly wrapperPackage: string;
  /** By target name. These are the targets that a catalogue must have, and no others. */
  readonly platformPackages: Readonly<Record<string, string>>;
}

export const MANAGED_RUNTIME_RELEASE: ManagedRuntimeRelease = Object.freeze({
  registryOrigin: null,
  wrapperPackage: 'opencode-ai',
  platformPackages: Object.freeze({
    'darwin-arm64': 'opencode-darwin-arm64',
    'darwin-x64': 'opencode-darwin-x64',
    'linux-arm64': 'opencode-linux-arm64',
    'linux-x64': 'opencode-linux-x64',
    'win32-x64': 'opencode-windows-x64',
  }),
});

/** What the store writes beside the runtime, and compares at every use. */
export interface ManagedRuntimeManifest {
  readonly kind: 'managed-executable';
  readonly alias: typeof MANAGED_OPENCODE_ALIAS;
  readonly wrapperPackage: string;
  readonly wrapperVersion: string;
  readonly platformPackage: string;
  readonly platformVersion: string;
  readonly license: 'MIT';
  /** Below the runtime's root. */
  readonly executable: string;
  readonly registryIntegrity: string;
  readonly registryShasum: string;
  readonly upstreamUnpackedSize: number;
  readonly upstreamFileCount: number;
}

export interface ResolvedManagedRuntime {
  readonly catalog: PackageCatalog;
  readonly version: string;
  readonly targetName: string;
  readonly target: PackageTarget;
  readonly manifest: ManagedRuntimeManifest;
}

const TOP_LEVEL_MEMBERS = ['schemaVersion', 'release', 'servers', 'packages'];
const INTEGRITY = /^sha512-[A-Za-z0-9+/]+={0,2}$/;
const SHASUM = /^[0-9a-f]{40}$/;

function catalogUnreadable(message: string, cause?: unknown): Error {
  return fileError('VORN_MANAGED_RUNTIME_CATALOG_INVALID', message, cause);
}

function hasExactly(record: unknown, members: readonly string[]): boolean {
  const names = isPlainRecord(record) ? Object.keys(record) : [];
  return names.length === members.length && members.every((name) => names.includes(name));
}

export async function readBoundedJson(filePath: string, maxBytes: number, label: string): Promise<unknown> {
  const status = await stat(filePath).catch((error: unknown) => {
    throw catalogUnreadable(`Cannot stat ${label}: ${filePath}`, error);
  });
  if (!status.isFile() || status.size === 0 || status.size > maxBytes) {
    throw catalogUnreadable(`${label} has an invalid size: ${status.size}`);
  }
  try {
    return JSON.parse(await readFile(filePath, 'utf8'));
  } catch (error) {
    throw catalogUnreadable(`Cannot read ${label}: ${filePath}`, error);
  }
}

/** A catalogue before the first release: it is valid, and nothing can be installed from it. */
export function isUnpublishedCatalog(value: unknown): boolean {
  const packages = isPlainRecord(value) ? value['packages'] : undefined;
  return isPlainRecord(packages) && Object.keys(packages).length === 0;
}

export function validatedManifest(
  targetName: string,
  version: string,
  target: PackageTarget,
  release: ManagedRuntimeRelease = MANAGED_RUNTIME_RELEASE,
): ManagedRuntimeManifest {
  const platformPackage = own(release.platformPackages, targetName);
  const executable = targetName === 'win32-x64' ? 'bin/opencode.exe' : 'bin/opencode';
  const expected = {
    kind: 'managed-executable',
    alias: MANAGED_OPENCODE_ALIAS,
    wrapperPackage: release.wrapperPackage,
    wrapperVersion: version,
    platformPackage,
    platformVersion: version,
    license: 'MIT',
    executable,
  };
  const measured = ['registryIntegrity', 'registryShasum', 'upstreamUnpackedSize', 'upstreamFileCount'];
  const manifest = isPlainRecord(target.runtimeManifest) ? target.runtimeManifest : {};
  const isMatched = (pattern: RegExp, value: unknown): boolean => typeof value === 'string' && pattern.test(value);
  const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) > 0;
  const { registryIntegrity, registryShasum, upstreamUnpackedSize: size, upstreamFileCount: files } = manifest;
  const isManifest =
    platformPackage !== undefined &&
    hasExactly(manifest, [...Object.keys(expected), ...measured]) &&
    Object.entries(expected).every(([member, value]) => manifest[member] === value) &&
    isMatched(INTEGRITY, registryIntegrity) &&
    isMatched(SHASUM, registryShasum) &&
    isCount(size) &&
    isCount(files);
  if (!isManifest) throw catalogInvalid(`Invalid managed runtime manifest for ${targetName}`);

  const isExtractable =
    target.archive === 'tgz' &&
    target.stripComponents === 1 &&
    target.maxUnpackedSize === size &&
    (target.maxEntries ?? 0) >= files &&
    [executable, 'package.json'].every((path) => target.requiredPaths?.includes(path));
  if (!isExtractable) throw catalogInvalid(`Invalid managed runtime extraction policy for ${targetName}`);

  const file = `/${platformPackage}/-/${platformPackage}-${version}.tgz`;
  const { registryOrigin } = release;
  if (registryOrigin === null || !target.url.startsWith(`${registryOrigin}/`) || !target.url.endsWith(file)) {
    throw catalogInvalid(`Invalid managed runtime provenance URL for ${targetName}`);
  }
  return manifest as unknown as ManagedRuntimeManifest;
}

export function validateManagedRuntimeCatalog(
  value: unknown,
  release: ManagedRuntimeRelease = MANAGED_RUNTIME_RELEASE,
): PackageCatalog {
  const catalog = validateLspPackageCatalog(value);
  if (!hasExactly(catalog, TOP_LEVEL_MEMBERS)) {
    throw catalogInvalid('Managed runtime catalog contains unknown or missing top-level fields');
  }
  const alias = MANAGED_OPENCODE_ALIAS;
  const isAlone = hasExactly(catalog.servers, [alias]) && hasExactly(catalog.packages, [alias]);
  if (!isAlone || resolveLspServerPackageId(catalog, alias) !== alias) {
    throw catalogInvalid(`Managed runtime catalog must expose only ${alias}`);
  }
  const definition = catalog.packages[alias];
  const targetNames = Object.keys(release.platformPackages);
  const isRelease =
    definition !== undefined &&
    (definition.dependencies ?? []).length === 0 &&
    catalog.release === `${release.wrapperPackage}@${definition.version}` &&
    hasExactly(definition.targets, targetNames);
  if (!isRelease) throw catalogInvalid('Managed runtime release or target matrix is invalid');
  for (const targetName of targetNames) {
    const { target } = resolveLspPackageTarget(catalog, alias, targetName);
    validatedManifest(targetName, definition.version, target, release);
  }
  return catalog;
}

export function resolveManagedRuntimeTarget(
  value: unknown,
  targetName: string,
  release: ManagedRuntimeRelease = MANAGED_RUNTIME_RELEASE,
): ResolvedManagedRuntime {
  const catalog = validateManagedRuntimeCatalog(value, release);
  if (!Object.hasOwn(release.platformPackages, targetName)) {
    throw catalogInvalid(`Unsupported managed runtime target: ${targetName}`);
  }
  const { definition, target } = resolveLspPackageTarget(catalog, MANAGED_OPENCODE_ALIAS, targetName);
  const manifest = validatedManifest(targetName, definition.version, target, release);
  return { catalog, version: definition.version, targetName, target, manifest };
}
