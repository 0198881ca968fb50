/** The choices, schedules and automations that belong to a package, and their way to its successor. */
import { PLUGIN_UPDATE_HANDOVER_SCHEMA_VERSION } from '../../updates/limits.ts';
import { handoverDigest, type PluginUpdateHandover } from '../../updates/rules/handover.ts';
import type {
  AutomationEntry,
  PluginSelections,
  PluginUpdateStores,
  ScheduleParticipant,
  ScheduleRecord,
} from './contract.ts';

export interface SelectionRow {
  readonly key: string;
  readonly consumer: string;
  readonly revision: number;
  readonly digest: string;
}

/** Null for a store that can't be read. */
export interface PackageRecords {
  readonly selections: readonly SelectionRow[] | null;
  readonly schedules: readonly ScheduleRecord[] | null;
  readonly automations: readonly AutomationEntry[] | null;
}

function unlessUnreadable<Row>(read: () => readonly Row[] | null | undefined): readonly Row[] | null {
  try {
    return read() ?? null;
  } catch {
    return null;
  }
}

export function readPackageRecords(stores: PluginUpdateStores, schedules?: ScheduleParticipant): PackageRecords {
  const rowsOf = (selections: PluginSelections): SelectionRow[] =>
    Object.entries(selections.read()).map(([key, { selectionRevision, digest }]) => {
      return { key, consumer: key.split('\0')[1] ?? '', revision: selectionRevision, digest };
    });
  return {
    selections: unlessUnreadable(() => stores.selections && rowsOf(stores.selections)),
    schedules: unlessUnreadable(() => schedules?.journal.all()),
    automations: unlessUnreadable(() => stores.automations?.()),
  };
}

export function recordsOfPackage(all: PackageRecords, pluginId: string, installationId: string): PackageRecords {
  return {
    selections: all.selections?.filter(({ consumer }) => consumer === pluginId) ?? null,
    schedules: all.schedules?.filter((record) => record.installationId === installationId) ?? null,
    automations: all.automations?.filter((entry) => entry.installationId === installationId) ?? null,
  };
}

/** The digests of what one version of a package declares. */
export interface DeclaredDigests {
  /** By selection key. */
  readonly requirements: Readonly<Record<string, string>>;
  /** By task id. */
  readonly tasks: Readonly<Record<string, string>>;
}

/** A choice or a schedule is carried over only when what it answers is declared unchanged. */
export function planPluginUpdateHandover(
  installationId: string,
  previous: DeclaredDigests,
  candidate: DeclaredDigests,
  records: PackageRecords,
): PluginUpdateHandover {
  const isUnchanged = (taskId: string): boolean =>
    Object.hasOwn(candidate.tasks, taskId) && candidate.tasks[taskId] === previous.tasks[taskId];
  const selections = (carried: boolean) =>
    (records.selections ?? [])
      .filter(({ key, digest }) => (candidate.requirements[key] === digest) === carried)
      .map(({ key, revision }) => ({ key, revision }));
  const schedules = (carried: boolean) =>
    (records.schedules ?? []).filter(({ taskId }) => isUnchanged(taskId) === carried).map(({ key }) => ({ key }));
  const review = (records.automations ?? []).map((entry) => ({ key: entry.automationId, generation: entry.revision }));
  const plan = {
    schemaVersion: PLUGIN_UPDATE_HANDOVER_SCHEMA_VERSION,
    installationId,
    selections: { carry: selections(true), drop: selections(false) },
    schedules: { carry: schedules(true), disable: schedules(false) },
    automations: { review },
  };
  return { ...plan, digest: handoverDigest(plan) };
}

/** Repeating it changes nothing. Automations need no write: their consent is bound to the package's digest. */
export async function applyPluginUpdateHandover(
  plan: PluginUpdateHandover,
  selections: PluginSelections | null,
  schedules: ScheduleParticipant | undefined,
): Promise<void> {
  for (const { key } of plan.schedules.disable) {
    if (!schedules) throw new Error('plugin_update_schedule_unavailable');
    await schedules.disable(key);
    if (schedules.journal.all().some((record) => record.key === key && record.state !== 'disabled')) {
      throw new Error('plugin_update_schedule_moved');
    }
  }
  const { drop } = plan.selections;
  if (drop.length === 0) return;
  if (!selections) throw new Error('plugin_selection_journal_unreadable');
  await selections.transfer(drop);
  const left = selections.read();
  // A choice that was made since then stays. Failing on it would fail every replay of this plan as well.
  if (drop.some(({ key, revision }) => left[key]?.selectionRevision === revision)) {
    throw new Error('plugin_update_selection_moved');
  }
}
