/** The authored catalogue says what may be installed; a release only supplies the artifacts. */
import { canonicalJson } from '#contracts/plugin-api/contracts/canonical-json.ts';
import {
  catalogInvalid,
  type Fetch,
  lspPackageError,
  type PackageCatalog,
  type PackageDefinition,
  type PackageTarget,
} from '../contract.ts';
import { DOWNLOAD_TIMEOUT_MS, MAX_CATALOG_BYTES } from '../limits.ts';
import { secureChunks } from '../transfer.ts';
import { own } from './resolution.ts';
import { assertSecureLspPackageUrl, isVersion, validateLspPackageCatalog } from './validation.ts';

export const CATALOG_FILE_NAME = 'catalog.json';

export function equalJson(left: unknown, right: unknown): boolean {
  return canonicalJson(left) === canonicalJson(right);
}

export function lspReleaseCatalogUrl({ release, releasesUrl }: PackageCatalog): string {
  if (!isVersion(release) || typeof releasesUrl !== 'string')
    throw lspPackageError('VORN_LSP_DOWNLOAD_UNAVAILABLE', 'The LSP package catalog names no published release');
  assertSecureLspPackageUrl(releasesUrl, 'releasesUrl');
  return new URL(`${releasesUrl.replace(/\/$/, '')}/${release}/${CATALOG_FILE_NAME}`).href;
}

/** A release may lower a ceiling and drop a reviewed link. */
export function protectTargetPolicy(source: PackageTarget, released: PackageTarget, label: string): void {
  for (const cap of ['maxEntries', 'maxUnpackedSize'] as const) {
    if ((released[cap] ?? Infinity) > (source[cap] ?? Infinity))
      throw catalogInvalid(`${label} increases the authored ${cap} ceiling`);
  }
  if (released.optionalSymlinkPaths?.some((link) => !source.optionalSymlinkPaths?.includes(link)))
    throw catalogInvalid(`${label} introduces an unreviewed optional symlink`);
}

function assertAgreed(isAgreed: boolean, detail: string): void {
  if (!isAgreed) throw catalogInvalid(`LSP released catalog disagrees with authored source: ${detail}`);
}

function sameIds(left: readonly string[] = [], right: readonly string[] = []): boolean {
  return equalJson(left.toSorted(), right.toSorted());
}

function mergePackage(
  id: string,
  authored: PackageDefinition,
  { version, dependencies, targets }: PackageDefinition,
  prefix: string,
): PackageDefinition {
  assertAgreed(version === authored.version, `${id} version`);
  assertAgreed(sameIds(dependencies, authored.dependencies), `${id} dependencies`);
  assertAgreed(Object.keys(targets).length > 0, `${id} has no published targets`);
  for (const [name, target] of Object.entries(targets)) {
    const source = own(authored.targets, name);
    const isOurs = new URL(target.url).href.startsWith(prefix) || equalJson(source, target);
    assertAgreed(isOurs, `${id}/${name} artifact authority`);
    if (source) protectTargetPolicy(source, target, `${id}/${name}`);
    else assertAgreed(!target.optionalSymlinkPaths?.length, `${id}/${name} optional symlinks`);
  }
  for (const name of Object.keys(authored.targets))
    assertAgreed(Object.hasOwn(targets, name), `${id}/${name} target removed`);
  return { ...authored, targets };
}

/** With `publicRelease`, an artifact must lie in the release's own folder or be the authored one. */
export function mergeReleasedLspCatalog(source: PackageCatalog, value: unknown, publicRelease = false): PackageCatalog {
  const released = validateLspPackageCatalog(value);
  assertAgreed(released.release === source.release, 'release');
  assertAgreed(equalJson(released.servers ?? {}, source.servers ?? {}), 'server aliases');
  assertAgreed(sameIds(Object.keys(released.packages), Object.keys(source.packages)), 'package ids');
  const prefix = publicRelease ? lspReleaseCatalogUrl(source).slice(0, -CATALOG_FILE_NAME.length) : '';
  const packages = Object.entries(source.packages).map(
    ([id, authored]) => [id, mergePackage(id, authored, released.packages[id]!, prefix)] as const,
  );
  return validateLspPackageCatalog({ ...source, packages: Object.fromEntries(packages) });
}

export async function downloadReleasedLspCatalog(source: PackageCatalog, fetch: Fetch): Promise<PackageCatalog> {
  const url = lspReleaseCatalogUrl(source);
  const chunks: Uint8Array[] = [];
  let bytes = 0;
  for await (const chunk of secureChunks(fetch, url, DOWNLOAD_TIMEOUT_MS)) {
    bytes += chunk.length;
    if (bytes > MAX_CATALOG_BYTES) throw catalogInvalid(`LSP released catalog is too large: ${url}`);
    chunks.push(chunk);
  }
  let released: unknown;
  try {
    released = JSON.parse(Buffer.concat(chunks).toString('utf8'));
  } catch (error) {
    throw catalogInvalid(`Cannot read LSP package catalog: ${url}`, error);
  }
  return mergeReleasedLspCatalog(source, released, true);
}
