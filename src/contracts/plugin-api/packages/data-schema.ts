/** The manifest's block that says which versions of its stored data a package expects, and how it migrates to them. */
import {
  isPluginSchemaVersion,
  PLUGIN_SCHEMA_DOMAINS,
  pluginMigrationDeclarationIssue,
  pluginMigrationSetIssue,
  type PluginMigrationDeclaration,
  type PluginSchemaTarget,
} from '../updates/migrations.ts';
import { isRecord } from '../workers/argument-primitives/primitives.ts';
import { manifestIssue, unknownFieldIssue, type PluginManifestIssue } from './manifest-issue.ts';
import { manifestProperty, manifestValues } from './manifest-reading.ts';
import { PLUGIN_SCHEMA_FIELD, PLUGIN_SCHEMA_FIRST_VERSION } from './manifest.ts';

/**
 * Checks the block and reads it back in the form that migration code needs. A check goes from the
 * outside in: the block's shape and fields, then its versions, then its migrations, which are held
 * against the full target that the versions give. Reading a target relies on that check having
 * passed, while reading migrations starts from the whole manifest and tests each row again.
 * Nothing is kept between calls, and what the readers return is frozen.
 */
export const PLUGIN_SCHEMA_BLOCK_FIELDS: readonly string[] = Object.freeze(['versions', 'migrations']);

/**
 * Versions are partial because targetFrom fills in the domains that are left out.
 */
export interface PluginDataSchema {
  readonly versions?: Partial<PluginSchemaTarget>;
  readonly migrations?: readonly PluginMigrationDeclaration[];
}

/** Of a block that has passed, or of none: a domain that is not named is at the first version. */
export function targetFrom(block: unknown): PluginSchemaTarget {
  // Versions are copied as they stand, without a test, and versionsIssue depends on this to find
  // the bad ones. If a block names one domain at 3, the result has 3 there and the first version
  // for every other domain.
  const versions = manifestProperty(block, 'versions');
  const named = PLUGIN_SCHEMA_DOMAINS.map((domain) => {
    const version = manifestProperty(versions, domain);
    return [domain, version === undefined ? PLUGIN_SCHEMA_FIRST_VERSION : version];
  });
  return Object.freeze(Object.fromEntries(named));
}

/** Throws for a manifest whose migrations would not pass. */
export function pluginSchemaMigrations(manifest: unknown): readonly PluginMigrationDeclaration[] {
  const rows = manifestValues(manifestProperty(manifestProperty(manifest, PLUGIN_SCHEMA_FIELD), 'migrations'));
  return Object.freeze(
    Array.from(rows, (row) => {
      if (pluginMigrationDeclarationIssue(row)) throw new TypeError('plugin_schema_migration_invalid');
      // The spread makes a copy, so that freezing does not reach the caller's manifest. It is
      // shallow: an object nested in a row would still be shared and unfrozen.
      return Object.freeze({ ...(row as PluginMigrationDeclaration) });
    }),
  );
}

/**
 * An absent block passes, as nothing in it is mandatory.
 */
export function pluginSchemaDeclarationIssue(block: unknown): PluginManifestIssue | null {
  if (block === undefined) return null;
  if (!isRecord(block)) return refuse('', 'a schema declaration must be an object');
  // The default covers only undefined. A null is kept and goes to versionsIssue as written.
  const { versions = {}, migrations } = block;
  const issue = unknownFieldIssue(block, PLUGIN_SCHEMA_BLOCK_FIELDS, PLUGIN_SCHEMA_FIELD) ?? versionsIssue(versions);
  if (issue) return issue;
  // Must follow the versions check, because targetFrom would pass a malformed version straight
  // into the comparison.
  const reason = pluginMigrationSetIssue(migrations, targetFrom(block));
  return reason === null ? null : refuse('.migrations', reason);
}

function versionsIssue(versions: unknown): PluginManifestIssue | null {
  if (!isRecord(versions)) return refuse('.versions', 'declared schema versions must be an object');
  const unknown = unknownFieldIssue(versions, PLUGIN_SCHEMA_DOMAINS, `${PLUGIN_SCHEMA_FIELD}.versions`);
  if (unknown) return unknown;
  // Wrapped as a block so that omitted domains get the first version before the test. The loop
  // below then needs no case for a missing one.
  const target = targetFrom({ versions });
  const domain = PLUGIN_SCHEMA_DOMAINS.find((name) => !isPluginSchemaVersion(target[name]));
  return domain ? refuse(`.versions.${domain}`, 'a schema version is a positive safe integer') : null;
}

/**
 * The member is joined on as it is, so it is either empty, for the block itself, or starts with a
 * dot.
 */
function refuse(member: string, reason: string): PluginManifestIssue {
  return manifestIssue('manifestDataSchema', { field: PLUGIN_SCHEMA_FIELD + member, reason });
}
