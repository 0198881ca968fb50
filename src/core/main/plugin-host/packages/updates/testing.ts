/*
 * Builds small rows, service entries and schemas for tests, where the fields in `rest` replace the
 * defaults.
 */
import type { PluginMigrationDeclaration } from '#contracts/plugin-api/updates/migrations.ts';
import type { CandidateSchema, InstallationRow } from './rules/candidates.ts';
import type { UpdateNeed, UpdateOffer } from './rules/capabilities.ts';

export function installedRow(pluginId: string, rest: Partial<InstallationRow> = {}): InstallationRow {
  return { pluginId, installationId: `installation-${pluginId}`, activeDigest: 'one', ...rest };
}

export function service(id: string, rest: Partial<UpdateOffer & UpdateNeed> = {}): UpdateOffer & UpdateNeed {
  return { kind: 'service', id, ...rest };
}

/** Of a package that expects its storage at version 2. */
export function secondSchema(...directions: PluginMigrationDeclaration['direction'][]): CandidateSchema {
  // `secondSchema('forward')` gives one storage migration from 1 to 2, and `'reverse'` one from 2
  // to 1. Without directions the list is empty, though the target stays at 2.
  const steps = { forward: { from: 1, to: 2 }, reverse: { from: 2, to: 1 } };
  return {
    target: { storage: 2, settings: 1, secrets: 1 },
    migrations: directions.map((direction) => ({ domain: 'storage', direction, ...steps[direction] })),
  };
}
