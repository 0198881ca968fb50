/** The files of a package as an inventory lists them: by path, with kind, size and digest. */
import { portablePathIssue } from '../../../shared/files/portable-path.ts';
import { isRecord, isString } from '../../workers/argument-primitives/primitives.ts';
import { oneOf, shape, textLike, wholeNumber, type Tested } from '../../workers/argument-primitives/shapes.ts';
import { MAX_ARTIFACT_PATH } from '../limits.ts';

export const PACKAGE_INVENTORY_SCHEMA_VERSION = 2;

/** Who may load a file. "data" is only ever read. */
export const ARTIFACT_KINDS = Object.freeze([
  'data',
  'main-worker',
  'worker-feature',
  'compute-worker',
  'host-codec',
  'host-descriptor',
  'visual-sandbox',
  'sidecar',
] as const);
export type PackageArtifactKind = (typeof ARTIFACT_KINDS)[number];

const SEGMENT = /^(?!\.\.?$)[^\\\p{Cc}]+$/u;

/** The form of a reference. It admits "C:/x": a name that goes to a disk must pass `isPortableArtifactName`. */
export function isPackageArtifactPath(value: unknown): value is string {
  return isString(value, MAX_ARTIFACT_PATH) && value.split('/').every((segment) => SEGMENT.test(segment));
}

/** Every system can create it below a package's folder. */
export function isPortableArtifactName(value: unknown): value is string {
  return isPackageArtifactPath(value) && value.isWellFormed() && portablePathIssue(value) === null;
}

/** Two names with one alias are one file on some disk. */
export function packageArtifactAlias(name: string): string {
  return name.normalize('NFC').toLocaleLowerCase('en-US');
}

export const isPackageArtifactDigest = textLike(/^[0-9a-f]{64}$/, 64);

export const isPackageArtifactRecord = shape({
  kind: oneOf(...ARTIFACT_KINDS),
  sha256: isPackageArtifactDigest,
  size: wholeNumber(),
});
export type PackageArtifactRecord = Tested<typeof isPackageArtifactRecord>;

export interface PackageInventoryEntry {
  readonly id: string;
  /** Empty when the inventory names none. */
  readonly version: string;
  readonly inventoryDigest: string;
  readonly artifacts: ReadonlyMap<string, PackageArtifactRecord>;
}

export interface PackageInventory {
  readonly schemaVersion: typeof PACKAGE_INVENTORY_SCHEMA_VERSION;
  readonly packages: ReadonlyMap<string, PackageInventoryEntry>;
}

/** One fault anywhere makes the whole inventory unreadable. No digest is compared here. */
export function parsePackageInventory(text: string): PackageInventory | null {
  let document: unknown;
  try {
    document = JSON.parse(text);
  } catch {
    return null;
  }
  const { schemaVersion, packages: listed } = isRecord(document) ? document : {};
  if (schemaVersion !== PACKAGE_INVENTORY_SCHEMA_VERSION || !isRecord(listed)) return null;
  const packages = new Map<string, PackageInventoryEntry>();
  for (const [id, value] of Object.entries(listed)) {
    const entry = inventoryEntry(id, value);
    if (!entry) return null;
    packages.set(id, entry);
  }
  return { schemaVersion, packages };
}

function inventoryEntry(id: string, value: unknown): PackageInventoryEntry | null {
  const { version = '', inventoryDigest, artifacts: listed } = isRecord(value) ? value : {};
  if (typeof version !== 'string' || !isPackageArtifactDigest(inventoryDigest) || !isRecord(listed)) return null;
  const artifacts = new Map<string, PackageArtifactRecord>();
  for (const [path, record] of Object.entries(listed)) {
    if (!isPackageArtifactPath(path) || !isPackageArtifactRecord(record)) return null;
    artifacts.set(path, record);
  }
  return { id, version, inventoryDigest, artifacts };
}

/**
 * The text whose SHA-256 is a package's inventory digest: one line for each file, by the UTF-8 bytes of the paths.
 * It sorts by itself, since a JSON object does not keep the order of names such as "9" and "10".
 */
export function canonicalPackageInventoryText(rows: Iterable<readonly [string, PackageArtifactRecord]>): string {
  const encoder = new TextEncoder();
  return Array.from(rows, ([path, { kind, size, sha256 }]) => ({
    bytes: encoder.encode(path),
    line: `${JSON.stringify([path, kind, size, sha256])}\n`,
  }))
    .sort((a, b) => compareBytes(a.bytes, b.bytes))
    .map(({ line }) => line)
    .join('');
}

function compareBytes(a: Uint8Array, b: Uint8Array): number {
  const shared = Math.min(a.length, b.length);
  for (let at = 0; at < shared; at += 1) if (a[at] !== b[at]) return a[at]! - b[at]!;
  return a.length - b.length;
}
