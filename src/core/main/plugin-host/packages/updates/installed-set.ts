import { existsSync } from 'node:fs';
import type { PluginUpdateCoordinator } from './coordinator.ts';
import type { PluginUpdateHandover } from './rules/handover.ts';

interface SetMember {
  readonly pluginId: string;
  readonly target: string;
  readonly retired: string;
}

/** What is read here of an open operation of the install journal. */
interface OpenOperation {
  readonly opId: string;
  readonly kind: string;
  readonly pluginId: string;
  readonly target: string;
  readonly retired: string | null;
  readonly members?: readonly SetMember[] | undefined;
}

export interface InstalledSetCommit {
  readonly opId: string;
  readonly journal: { pending(): readonly OpenOperation[]; commit(opId: string): number };
  readonly updates: Pick<PluginUpdateCoordinator, 'committing' | 'buried' | 'released'>;
  readonly handover?:
    | { compose(pluginId: string, previousDir: string, candidateDir: string): PluginUpdateHandover | null }
    | undefined;
}

/**
 * Commits an operation in both journals, and answers the new epoch. The update journal claims the switch first: after
 * a crash between the two writes, recovery then finishes a switch that is complete on disk, and does not undo it.
 */
export async function commitPluginInstalledSet({
  opId,
  journal,
  updates,
  handover,
}: InstalledSetCommit): Promise<number> {
  const record = journal.pending().find((each) => each.opId === opId);
  const kind = record?.kind ?? null;
  const members = kind === 'rollback-set' || kind === 'update-set' ? (record?.members ?? []) : [];
  const kept = kind === 'update' && record?.retired && existsSync(record.retired) ? record.retired : null;
  const replaced = record && kept ? [{ ...record, retired: kept }] : members;
  const plans = replaced.flatMap(({ pluginId, retired, target }) => handover?.compose(pluginId, retired, target) ?? []);

  updates.committing(opId, plans, kept);
  const epoch = journal.commit(opId);
  if (kind === 'uninstall') updates.buried(opId);
  const retainedSet = members.map(({ pluginId, retired }) => ({ pluginId, path: retired }));
  await updates.released(opId, kept, members.length > 0 ? retainedSet : undefined, kind === 'rollback-set');
  return epoch;
}
