import path from 'node:path';
import { freezeTree } from '#contracts/plugin-api/contracts/freeze-tree.ts';
import { membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { SharedJournal } from '../../../../filesystem/durable/shared-journal.ts';
import {
  MAX_PLUGIN_CONFIG_MUTATION_JOURNAL_BYTES,
  PLUGIN_CONFIG_MUTATION_JOURNAL_LIMITS,
  type PluginConfigMutationJournalLimits,
} from '../limits.ts';
import {
  isPluginConfigMutationRecord,
  PLUGIN_CONFIG_MUTATION_JOURNAL_VERSION,
  type PluginConfigMutationRecord,
} from './record.ts';

export type PluginConfigMutations = readonly PluginConfigMutationRecord[];

/** Both throw when the file can't be read, and `change` also when it can't be written. */
export interface PluginConfigMutationStore {
  read(): PluginConfigMutations;
  /** Runs `decide` on the newest records while no other process changes them. The same list writes nothing. */
  change(decide: (records: PluginConfigMutations) => PluginConfigMutations): void;
}

export const mutationKey = (record: { readonly installationId: string; readonly idempotencyKey: string }): string =>
  `${record.installationId}\0${record.idempotencyKey}`;

/** Room for the images of a change is held until it is settled. */
function footprintOf(record: PluginConfigMutationRecord): number {
  return (record.state === 'settled' ? 0 : record.reservedRecoveryBytes) + Buffer.byteLength(JSON.stringify(record));
}

export function fitsMutationLimits(records: PluginConfigMutations, limits: PluginConfigMutationJournalLimits): boolean {
  const owners = new Map<string, { count: number; bytes: number }>();
  let bytes = 0;
  for (const record of records) {
    const footprint = footprintOf(record);
    const owner = owners.get(record.installationId) ?? { count: 0, bytes: 0 };
    owners.set(record.installationId, { count: owner.count + 1, bytes: owner.bytes + footprint });
    bytes += footprint;
  }
  return (
    records.length <= limits.recordsPerApplication &&
    bytes <= limits.bytesPerApplication &&
    [...owners.values()].every(
      (owner) => owner.count <= limits.recordsPerInstallation && owner.bytes <= limits.bytesPerInstallation,
    )
  );
}

/** A journal of which one record is wrong says nothing reliable of the others: it is refused as a whole. */
function recordsOf(text: string, limits: PluginConfigMutationJournalLimits): PluginConfigMutations | null {
  const { schemaVersion, records } = membersOf(JSON.parse(text));
  if (schemaVersion !== PLUGIN_CONFIG_MUTATION_JOURNAL_VERSION || !Array.isArray(records)) return null;
  if (!records.every(isPluginConfigMutationRecord) || !fitsMutationLimits(records, limits)) return null;
  return new Set(records.map(mutationKey)).size === records.length ? freezeTree(records) : null;
}

export function createPluginConfigMutationJournalStore(
  directory: string,
  limits: PluginConfigMutationJournalLimits = PLUGIN_CONFIG_MUTATION_JOURNAL_LIMITS,
): PluginConfigMutationStore {
  // Every question about a target looks into the journal.
  let known: { readonly text: string; readonly records: PluginConfigMutations | null } | undefined;
  const parse = (text: string): PluginConfigMutations | null => {
    if (known?.text !== text) known = { text, records: recordsOf(text, limits) };
    return known.records;
  };
  const journal = new SharedJournal<PluginConfigMutations>({
    file: path.join(directory, 'plugin-config-mutations.json'),
    maxBytes: MAX_PLUGIN_CONFIG_MUTATION_JOURNAL_BYTES,
    mode: 0o600,
    empty: [],
    schema: { version: PLUGIN_CONFIG_MUTATION_JOURNAL_VERSION, parse },
    serialize: (records) =>
      `${JSON.stringify({ schemaVersion: PLUGIN_CONFIG_MUTATION_JOURNAL_VERSION, records }, null, 2)}\n`,
  });
  return { read: () => journal.read(), change: (decide) => void journal.change(decide) };
}

/** For a host that keeps no files. */
export function createPluginConfigMutationMemory(): PluginConfigMutationStore {
  let records: PluginConfigMutations = [];
  return {
    read: () => records,
    change(decide) {
      records = decide(records);
    },
  };
}
