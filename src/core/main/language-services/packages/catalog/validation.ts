import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { catalogInvalid, lspPackageError, type PackageCatalog } from '../contract.ts';
import { safeRelativePath } from '../paths.ts';

const CATALOG_SCHEMA_VERSION = 1;

const matches =
  (pattern: RegExp) =>
  (value: unknown): value is string =>
    typeof value === 'string' && pattern.test(value);

/** Ids, versions and target names become folder names, so none begins with a dot. */
export const isPackageId = matches(/^(?:@[a-z\d][\w.-]{0,31}\/)?[a-z\d][\w.-]{0,63}$/i);
export const isVersion = matches(/^[a-z\d][\w.+-]{0,63}$/i);
export const isSha256 = matches(/^[\da-f]{64}$/);
const isLicense = matches(/^[a-z\d][a-z\d.+() -]{0,127}$/i);

const isText = (value: unknown): value is string => typeof value === 'string';
const isTexts = (value: unknown): value is string[] => Array.isArray(value) && value.every(isText);
const isCount = (value: unknown): boolean => Number.isSafeInteger(value) && (value as number) >= 0;
const isPositive = (value: unknown): boolean => isCount(value) && value !== 0;
const absentOr =
  (accepts: (value: unknown) => boolean) =>
  (value: unknown): boolean =>
    value === undefined || accepts(value);

const TARGET_MEMBERS: Readonly<Record<string, (value: unknown) => boolean>> = {
  url: isText,
  sha256: isSha256,
  size: isPositive,
  archive: (kind) => kind === 'tgz' || kind === 'zip',
  stripComponents: absentOr(isCount),
  maxEntries: absentOr(isPositive),
  maxUnpackedSize: absentOr(isPositive),
  requiredPaths: absentOr(isTexts),
  optionalSymlinkPaths: absentOr(isTexts),
  root: absentOr(isText),
  runtimeManifest: absentOr((manifest) => isText(manifest) || (isPlainRecord(manifest) && isJsonValue(manifest))),
  extractSubdirectory: absentOr(isText),
};

export function assertSecureLspPackageUrl(value: string, label: string): void {
  const url = URL.parse(value);
  if (url === null) throw catalogInvalid(`${label} is not a valid URL`);
  if (url.protocol === 'https:' && url.username === '' && url.password === '') return;
  // The message reaches notices and logs, where a login has no place.
  const hasLogin = url.username !== '' || url.password !== '';
  const shown = hasLogin ? Object.assign(url, { username: '***', password: '' }).href : value;
  const message = `${label} must be an HTTPS URL without embedded credentials: ${shown}`;
  throw lspPackageError('VORN_LSP_INSECURE_URL', message);
}

export function isJsonValue(value: unknown, parents: readonly unknown[] = []): boolean {
  if (value === null || isText(value) || typeof value === 'boolean') return true;
  if (typeof value === 'number') return Number.isFinite(value);
  if (parents.includes(value) || !(Array.isArray(value) || isPlainRecord(value))) return false;
  const members: unknown[] = Array.isArray(value) ? Array.from(value) : Object.values(value);
  return members.every((member) => isJsonValue(member, [...parents, value]));
}

export function validateTarget(target: unknown, label: string): void {
  if (!isPlainRecord(target)) throw catalogInvalid(`Invalid LSP package target: ${label}`);
  for (const [member, accepts] of Object.entries(TARGET_MEMBERS))
    if (!accepts(target[member])) throw catalogInvalid(`Invalid LSP package target: ${label}.${member}`);
  assertSecureLspPackageUrl(target['url'] as string, `${label}.url`);
  for (const member of ['root', 'extractSubdirectory', 'runtimeManifest', 'requiredPaths', 'optionalSymlinkPaths']) {
    const allowRoot = member === 'root' || member === 'extractSubdirectory';
    for (const value of [target[member]].flat().filter(isText))
      safeRelativePath(value, `${label}.${member}`, allowRoot);
  }
}

function validatePackage(id: string, definition: unknown, packages: object): void {
  const { version, license, homepage, dependencies = [], targets } = isPlainRecord(definition) ? definition : {};
  const isDescribed = absentOr(isLicense)(license) && absentOr(isText)(homepage);
  if (!isPackageId(id) || !isVersion(version) || !isDescribed || !isPlainRecord(targets))
    throw catalogInvalid(`Invalid LSP package definition: ${id}`);
  if (isText(homepage)) assertSecureLspPackageUrl(homepage, `packages.${id}.homepage`);
  if (!isTexts(dependencies) || !dependencies.every(isPackageId))
    throw catalogInvalid(`Invalid dependencies for LSP package: ${id}`);
  const missing = dependencies.find((dependency) => !Object.hasOwn(packages, dependency));
  if (missing !== undefined) throw catalogInvalid(`LSP package ${id} references missing dependency ${missing}`);
  for (const [name, target] of Object.entries(targets)) {
    if (!isVersion(name)) throw catalogInvalid(`Invalid LSP target name: ${String(name)}`);
    validateTarget(target, `packages.${id}.targets.${name}`);
  }
}

/** Answers the very value. Members that it doesn't know are left to whoever narrows the format. */
export function validateLspPackageCatalog(value: unknown): PackageCatalog {
  const { schemaVersion, packages, release, servers = {} } = isPlainRecord(value) ? value : {};
  const isOurs = schemaVersion === CATALOG_SCHEMA_VERSION && absentOr(isText)(release);
  if (!isOurs || !isPlainRecord(packages) || !isPlainRecord(servers))
    throw catalogInvalid('Invalid LSP package catalog');
  for (const [id, definition] of Object.entries(packages)) validatePackage(id, definition, packages);
  for (const [id, alias] of Object.entries(servers)) {
    const packageId = isPlainRecord(alias) ? alias['packageId'] : undefined;
    if (!isPackageId(id) || !isPackageId(packageId) || !Object.hasOwn(packages, packageId))
      throw catalogInvalid(`Invalid LSP server mapping: ${id}`);
  }
  return value as PackageCatalog;
}
