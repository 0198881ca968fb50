import { lspPackageError, type PackageCatalog, type PackageDefinition, type PackageTarget } from '../contract.ts';
import { isPackageId } from './validation.ts';

/** "constructor" is a valid id, and no catalogue has it by inheritance. */
export function own<Value>(record: Readonly<Record<string, Value>> | undefined, key: string): Value | undefined {
  return record !== undefined && Object.hasOwn(record, key) ? record[key] : undefined;
}

export function lspPackageTargetName(platform: string = process.platform, arch: string = process.arch): string {
  return `${platform}-${arch}`;
}

export function resolveLspServerPackageId(catalog: PackageCatalog, serverId: string): string {
  if (!isPackageId(serverId))
    throw lspPackageError('VORN_LSP_SERVER_UNKNOWN', `Unknown LSP server: ${String(serverId)}`);
  const packageId = own(catalog.servers, serverId)?.packageId ?? serverId;
  if (!own(catalog.packages, packageId))
    throw lspPackageError('VORN_LSP_SERVER_UNKNOWN', `No LSP package is configured for server: ${serverId}`);
  return packageId;
}

function unknownPackage(packageId: string): Error {
  return lspPackageError('VORN_LSP_PACKAGE_UNKNOWN', `Unknown LSP package: ${packageId}`);
}

export function resolveLspPackageTarget(
  catalog: PackageCatalog,
  packageId: string,
  targetName: string,
): { readonly definition: PackageDefinition; readonly target: PackageTarget } {
  const definition = own(catalog.packages, packageId);
  if (!definition) throw unknownPackage(packageId);
  const target = own(definition.targets, targetName) ?? own(definition.targets, 'any');
  if (target) return { definition, target };
  if (Object.keys(definition.targets).length > 0)
    throw lspPackageError('VORN_LSP_TARGET_UNSUPPORTED', `LSP package ${packageId} is unavailable for ${targetName}`);
  throw lspPackageError(
    'VORN_LSP_PACKAGE_UNPUBLISHED',
    `LSP package ${packageId} has no published artifacts in catalog ${catalog.release ?? '<unknown>'}. ` +
      'Publish the current catalog and archives, then select that complete catalog with VORN_LSP_CATALOG.',
  );
}

/** A package behind all that it depends on, each once, so that a cycle ends. */
export function dependencyClosure(catalog: PackageCatalog, packageId: string, unknown = unknownPackage): string[] {
  const visited = new Set<string>();
  const visit = (id: string): string[] => {
    if (visited.has(id)) return [];
    visited.add(id);
    const definition = own(catalog.packages, id);
    if (!definition) throw unknown(id);
    return [...(definition.dependencies ?? []).flatMap(visit), id];
  };
  return visit(packageId);
}
