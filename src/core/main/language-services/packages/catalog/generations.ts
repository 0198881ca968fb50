/** The catalogue of plugin libraries keeps all its former states, so that a lease can name the one it came from. */
import { hash } from 'node:crypto';
import { canonicalJson } from '#contracts/plugin-api/contracts/canonical-json.ts';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { catalogInvalid } from '../contract.ts';
import { MAX_CATALOG_BYTES } from '../limits.ts';

const CATALOG_MEMBERS = ['schemaVersion', 'note', 'catalogGeneration', 'catalogDigest', 'catalogHistory', 'packages'];
const ROW_MEMBERS = ['generation', 'digest', 'packages'];

export function pluginPackageCatalogDigest(packages: object): string {
  return `sha256:${hash('sha256', canonicalJson(packages))}`;
}

function isDigest(value: unknown): boolean {
  return typeof value === 'string' && /^sha256:[\da-f]{64}$/.test(value);
}

function hasOnly(value: unknown, members: readonly string[]): value is Record<string, unknown> {
  return isPlainRecord(value) && Object.keys(value).every((member) => members.includes(member));
}

function check(holds: boolean, message: string): asserts holds {
  if (!holds) throw catalogInvalid(message);
}

export function validatePluginPackageCatalogGenerations<Catalog>(catalog: Catalog): Catalog {
  check(hasOnly(catalog, CATALOG_MEMBERS), 'unexpected catalog field');
  const { schemaVersion, note, catalogGeneration: generation, catalogDigest, catalogHistory, packages } = catalog;
  check(schemaVersion === 1 && typeof note === 'string', 'unsupported catalog schema');
  check(typeof generation === 'number' && Number.isSafeInteger(generation) && generation >= 1, 'invalid generation');
  check(isDigest(catalogDigest), 'invalid active digest');
  check(Array.isArray(catalogHistory), 'history is required');
  check(Buffer.byteLength(JSON.stringify(catalog)) <= MAX_CATALOG_BYTES, 'catalog exceeds byte limit');
  check(isPlainRecord(packages), 'invalid packages');
  check(pluginPackageCatalogDigest(packages) === catalogDigest, 'active digest mismatch');
  check(catalogHistory.length === generation - 1, 'history has a generation gap');
  for (const [index, row] of (catalogHistory as unknown[]).entries()) {
    check(hasOnly(row, ROW_MEMBERS), 'invalid history row');
    check(row['generation'] === index + 1 && isDigest(row['digest']), 'history generation or digest invalid');
    check(isPlainRecord(row['packages']), 'invalid history packages');
    check(pluginPackageCatalogDigest(row['packages']) === row['digest'], 'history digest mismatch');
  }
  return catalog;
}
