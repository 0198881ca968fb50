/*
 * Restores a set of plugins to the packages retained for them, as one journalled operation under
 * the installer's exclusive lock. The plan is checked first, then the packages are copied to
 * staging folders, and only then do the installed folders change places with the copies. The
 * operation ends with a commit, or with an abort if a step fails or the deadline passes before the
 * exchange.
 */
import { mkdir } from 'node:fs/promises';
import path from 'node:path';
import { isPluginId } from '#contracts/plugin-api/contracts/identity.ts';
import { PRIVATE_DIRECTORY_MODE } from '../../../filesystem/durable/limits.ts';
import { copyPluginFolderBounded } from '../admission/cache/content/folder-reads.ts';
import type { RollbackRecord } from '../updates/contract.ts';
import { PLUGIN_UPDATE_HEALTH_LIMITS } from '../updates/limits.ts';
import type { PluginUpdateCandidate } from '../updates/rules/candidates.ts';
import type { PluginInstallCoordinator } from './coordinator.ts';
import { isPresent, isWorkingPathOf, moveFolder } from './journal/working-directories.ts';

export interface RollbackSetPorts {
  readonly installs: PluginInstallCoordinator;
  pluginsDir(): string;
  candidateAt(directory: string, pluginId: string): PluginUpdateCandidate | null;
  forget?(pluginId: string): void;
  /** The packages are in place, with none of the permissions that they had. Throws to take them out again. */
  restored?(): Promise<void>;
  now?(): number;
  /** Hears why a restore that had begun failed. */
  report?(line: string): void;
}

type Plan = Pick<RollbackRecord, 'pluginIds' | 'retained' | 'deadlineAt'>;

/** Puts copies of the retained packages in place of the updated ones, all or none. Answers whether they are back. */
export function restorePluginRollbackSet(plan: Plan, ports: RollbackSetPorts): Promise<boolean> {
  const { installs } = ports;
  // Asked before the work and again after copying, which may take long. The deadline itself is
  // still in time.
  const isLate = (): boolean => (ports.now?.() ?? Date.now()) > plan.deadlineAt;
  return installs.exclusive(async () => {
    // Checked inside the lock, so that no other exclusive operation changes the folders between
    // the check and the exchange.
    const members = isLate() ? null : membersOf(plan, ports);
    if (!members) return false;
    const { pluginId, target } = members[0]!;
    const journalled = members.map(({ kept: _kept, ...member }) => member);
    const opId = installs.begin({ kind: 'rollback-set', pluginId, target, members: journalled });
    const forgetAll = (): void => members.forEach((member) => ports.forget?.(member.pluginId));
    // True from the exchange until the commit: the time in which something may have loaded a
    // package that is then taken out again.
    let mayHoldRestored = false;
    try {
      if (installs.refusalOf(opId)) return false;
      // Copying everything before the first move means that a failed copy leaves the installed
      // packages where they are. The retained folders are only read.
      for (const { kept, staging } of members) {
        await mkdir(staging, { mode: PRIVATE_DIRECTORY_MODE });
        await copyPluginFolderBounded(kept, staging);
      }
      if ((await installs.retiredOf(opId)) === null || isLate()) return false;
      for (const member of members) {
        // Frees the name for the staged copy.
        moveFolder(member.target, member.retired);
        moveFolder(member.staging, member.target);
      }
      mayHoldRestored = true;
      forgetAll();
      await ports.restored?.();
      await installs.commit(opId);
      mayHoldRestored = false;
      return true;
    } catch (error) {
      ports.report?.(`plugin rollback of ${pluginId} failed: ${String(error)}`);
      return false;
    } finally {
      // Runs after a commit too, so abort has to accept an operation that is already finished. It
      // goes before the second forgetting, which would otherwise come while the restored packages
      // are still in place.
      installs.abort(opId);
      if (mayHoldRestored) forgetAll();
    }
  });
}

/** Null unless the plan retains exactly its own packages, and every folder is there. */
function membersOf({ pluginIds, retained }: Plan, ports: RollbackSetPorts) {
  const pluginsDir = ports.pluginsDir();
  const unmatched = new Set(pluginIds);
  // Taken now, because the set shrinks as packages are matched.
  const { size } = unmatched;
  if (size === 0 || size !== retained.length || size > PLUGIN_UPDATE_HEALTH_LIMITS.members) return null;
  const members = retained.flatMap(({ pluginId, path: kept }) => {
    // A second or foreign entry finds nothing to delete. For the ids a and b with a retained
    // twice, the lengths agree, but only one member results and the plan is refused.
    if (!unmatched.delete(pluginId) || !isPluginId(pluginId)) return [];
    const target = path.join(pluginsDir, pluginId);
    const isThere = isWorkingPathOf(pluginsDir, pluginId, kept, '') && isPresent(kept) && isPresent(target);
    const candidate = isThere ? ports.candidateAt(kept, pluginId) : null;
    const [staging, retired] = [ports.installs.staging(pluginId), ports.installs.retiring(pluginId)];
    return candidate ? [{ pluginId, kept, target, staging, retired, candidate }] : [];
  });
  return members.length === size ? members : null;
}
