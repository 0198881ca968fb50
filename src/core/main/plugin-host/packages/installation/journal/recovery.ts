/** What becomes of the operations that a crash left open. It runs under the journal's lease, so none of them is alive. */
import path from 'node:path';
import { PLUGIN_STAGING_RE } from '../../admission/cache/storage/layout.ts';
import type { PluginUpdateCoordinator } from '../../updates/coordinator.ts';
import { pluginUpdateResumeEvidenceAt } from '../../updates/recovery.ts';
import { collectPluginUpdateStaging } from '../../updates/rules/collection.ts';
import type { PluginInstallDisk, PluginInstallRecord, PluginInstallUpdatePorts } from '../contract.ts';
import { updateCandidateAt } from '../sources/manifest.ts';
import { isSetOperation } from './document.ts';
import type { PluginInstallJournal } from './install-journal.ts';
import { assertPluginRecoveryPathParents, collectPluginWorkingDirectories, moveFolder } from './working-directories.ts';

export interface PluginInstallRecovery {
  readonly journal: PluginInstallJournal;
  readonly disk: PluginInstallDisk;
  readonly pluginsDir: string;
  readonly updates: PluginUpdateCoordinator;
  readonly handover: PluginInstallUpdatePorts['handover'];
  /** Settles what the uninstall retains and removes its files. Answers whether all of it is done. */
  finishUninstall(record: PluginInstallRecord): boolean;
  report(line: string): void;
}

export interface RecoveryOutcome {
  readonly completed: readonly string[];
  readonly rolledBack: readonly string[];
  readonly removed: readonly string[];
  /** How many working folders were deleted. */
  readonly swept: number;
}

type Ending = Exclude<keyof RecoveryOutcome, 'swept'>;

/** A record that can't be settled is reported and stays open, and its folders stay with it. */
export function recoverPluginInstalls(recovery: PluginInstallRecovery): RecoveryOutcome {
  const endings: Record<Ending, string[]> = { completed: [], rolledBack: [], removed: [] };
  for (const record of recovery.journal.pending()) {
    try {
      const { target, owned, kept = [] } = record;
      const entries = [target, ...owned, ...kept.flatMap(({ from, to }) => [from, to])];
      for (const entry of entries) assertPluginRecoveryPathParents(path.dirname(entry));
      const ending = settle(record, recovery);
      if (recovery.journal.find(record.opId)) continue;
      endings[ending].push(...(record.members ?? [record]).map(({ pluginId }) => pluginId));
    } catch (error) {
      recovery.report(`plugin ${record.kind} of ${record.pluginId} was not recovered: ${String(error)}`);
    }
  }
  return { ...endings, swept: sweep(recovery) };
}

function settle(record: PluginInstallRecord, recovery: PluginInstallRecovery): Ending {
  const { journal, disk, updates } = recovery;
  const { opId, kind, pluginId, target, staging } = record;
  if (kind === 'uninstall') {
    if (!recovery.finishUninstall(record)) return 'removed';
    updates.health.removed(pluginId);
    journal.commit(opId);
    return 'removed';
  }
  const hasLanded =
    kind === 'install'
      ? disk.exists(target) && !(staging !== null && disk.exists(staging))
      : resumeSwap(record, recovery);
  if (hasLanded) journal.commit(opId);
  else journal.abort(opId, disk);
  return hasLanded ? 'completed' : 'rolledBack';
}

/** Answers true with the new packages in place, and false with the folders ready for the journal's abort. */
function resumeSwap(record: PluginInstallRecord, { disk, updates, handover }: PluginInstallRecovery): boolean {
  const { opId, pluginId, target, staging, retired } = record;
  const swaps = record.members ?? (staging !== null && retired !== null ? [{ ...record, staging, retired }] : []);
  // A set goes forward only when its switch was committed.
  const evidence = isSetOperation(record)
    ? {}
    : pluginUpdateResumeEvidenceAt(record, (folder) => updateCandidateAt(folder, pluginId));
  const previousSetIntact = swaps.every((swap) => disk.exists(swap.retired) || disk.exists(swap.target));
  const { action } = updates.resume(opId, pluginId, { ...evidence, previousSetIntact, now: Date.now() });

  if (action !== 'roll-forward') {
    // First, so that a second crash does not take a half-removed package for one to go on with.
    updates.abandon(opId);
    if (!isSetOperation(record) && retired !== null && disk.exists(retired)) disk.remove(target);
    if (retired !== null && disk.exists(retired) && disk.exists(target)) throw new Error('the new package stays');
    return false;
  }
  for (const swap of swaps.filter((each) => disk.exists(each.staging))) {
    if (!disk.exists(swap.retired)) moveFolder(swap.target, swap.retired);
    moveFolder(swap.staging, swap.target);
  }
  const plans = swaps.flatMap((swap) => handover?.compose(swap.pluginId, swap.retired, swap.target) ?? []);
  updates.committing(opId, plans, retired);
  return true;
}

function sweep({ journal, disk, pluginsDir, updates }: PluginInstallRecovery): number {
  const leftovers = collectPluginWorkingDirectories(pluginsDir, journal.pending(), PLUGIN_STAGING_RE, (found) =>
    found.length > 0 ? collectPluginUpdateStaging(found, updates.health.retainedPaths()) : [],
  );
  for (const folder of leftovers) disk.remove(folder);
  return leftovers.filter((folder) => !disk.exists(folder)).length;
}
