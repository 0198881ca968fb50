import { pluginUpdateDocumentReplacement } from '#contracts/plugin-api/updates/document-replacement.ts';
import type { PluginUpdateCoordinator } from '../updates/coordinator.ts';
import type { PluginUpdateHealthWindows } from '../updates/health-windows.ts';
import { commitPluginInstalledSet } from '../updates/installed-set.ts';
import type { PluginUpdateCandidate } from '../updates/rules/candidates.ts';
import type { PlanRefusal } from '../updates/rules/plans.ts';
import type { PluginInstallRecord, PluginOperationInput } from './contract.ts';
import { PluginInstallCoordinatorBase } from './coordinator-base.ts';
import { isSetOperation } from './journal/document.ts';
import { freshWorkingPath, removeUninstalledFiles, validPluginRollbackSet } from './journal/working-directories.ts';
import { installRefusal } from './refusals.ts';
import { readManifestAt } from './sources/manifest.ts';

const UPDATE_SET_MEMBERS = 2;

/** The one door through which the set of installed packages changes. Begin, commit and abort inside `exclusive`. */
export class PluginInstallCoordinator extends PluginInstallCoordinatorBase {
  get health(): PluginUpdateHealthWindows {
    return this.transaction().health;
  }

  /** For the transition to another catalogue of the product's services, which moves no folder. */
  get productCoordinator(): PluginUpdateCoordinator {
    return this.transaction();
  }

  staging(pluginId: string): string {
    return freshWorkingPath(this.ports.pluginsDir, pluginId, '.tmp');
  }

  retiring(pluginId: string): string {
    return freshWorkingPath(this.ports.pluginsDir, pluginId, '.old');
  }

  /** Answers the operation's id, also when its admission was refused: ask `refusalOf`. */
  begin(input: PluginOperationInput): string {
    const journal = this.open();
    const { kind, pluginId, target, staging = null, retired = null, kept = [], members, disclose } = input;
    if (journal.pending().some((record) => record.secretRetention ?? record.bufferRetention)) {
      throw installRefusal('plugin_uninstall_retention_recovery_pending');
    }
    // Its recovery, which is tried again in each turn, would undo this operation.
    const isUnsettled = (record: PluginInstallRecord): boolean =>
      [record, ...(record.members ?? [])].some((open) =>
        (members ?? [input]).some((one) => one.target === open.target),
      );
    if (journal.pending().some(isUnsettled)) throw installRefusal('plugin_rollback_set_recovery_pending');
    if (kind === 'update-set' && !this.#isUpdateSet(input)) throw new Error('plugin_update_set_invalid_members');

    const opId = journal.begin({
      kind,
      pluginId,
      target,
      staging,
      retired,
      members: members?.map(({ candidate: _candidate, ...member }) => member),
      ...(kind === 'uninstall' && {
        owned: [...new Set(this.ports.ownedPaths(pluginId))].filter((owned) =>
          kept.every(({ from }) => from !== owned),
        ),
        kept,
        secretRetention: input.secretRetention,
        bufferRetention: input.bufferRetention,
      }),
    });
    if (disclose) this.disclosures.set(opId, disclose);
    try {
      this.#admit(opId, input);
    } catch (error) {
      this.abort(opId);
      throw error;
    }
    return opId;
  }

  /** Admits an update again, with what was really copied. */
  admitUpdate(opId: string, candidate: PluginUpdateCandidate): PlanRefusal | null {
    const record = this.open().find(opId);
    if (record?.kind !== 'update' || record.pluginId !== candidate.pluginId) {
      throw new Error('update candidate does not belong to this operation');
    }
    return this.transaction().admit(opId, record.pluginId, candidate);
  }

  refusalOf(opId: string): PlanRefusal | null {
    return this.transaction().refusalOf(opId);
  }

  /** Passes the barrier, right before a swap. Null when it does not hold, or when nothing is to step aside. */
  async retiredOf(opId: string): Promise<string | null> {
    const record = this.open().find(opId);
    if (!record) return null;
    const replacementAt = (staging: string, pluginId: string) =>
      pluginUpdateDocumentReplacement(pluginId, readManifestAt(staging, pluginId), false);
    const { pluginId, staging, retired, members = [] } = record;
    if (isSetOperation(record)) {
      const replacements = members.map((member) => replacementAt(member.staging, member.pluginId));
      return (await this.transaction().barrier(opId, null, replacements)) ? members[0]!.retired : null;
    }
    if (staging === null || retired === null) return null;
    return (await this.transaction().barrier(opId, replacementAt(staging, pluginId))) ? retired : null;
  }

  /** Raises the epoch and tells the windows. After a failure, don't abort: the next recovery settles the operation. */
  async commit(opId: string): Promise<void> {
    const journal = this.open();
    if (!journal.find(opId)) return;
    this.disclosures.delete(opId);
    try {
      const { handover } = this.ports.update ?? {};
      await commitPluginInstalledSet({ opId, journal, updates: this.transaction(), handover });
    } finally {
      this.ports.announce(journal.generation);
    }
  }

  /** Undoes the operation's moves. Does nothing for one that is closed. */
  abort(opId: string): void {
    const { journal, disk } = this;
    const record = journal?.find(opId);
    if (!record) return;
    this.disclosures.delete(opId);
    try {
      // First, so that a recovery never takes a half-removed staging folder for an update to go on with.
      this.transaction().abandon(opId);
    } finally {
      // Closed now, the old package would be swept. A recovery brings it back.
      const isSwapped = record.retired !== null && disk.exists(record.retired) && disk.exists(record.target);
      if (!isSwapped) journal?.abort(opId, disk);
    }
  }

  /** Moves aside what the uninstall keeps, and deletes its package and its owned paths, as a recovery would. */
  removeUninstalled(opId: string): void {
    const record = this.open().find(opId);
    if (record?.kind !== 'uninstall') throw new Error('this operation is no uninstall');
    removeUninstalledFiles(record);
  }

  /** After false from one of these three, no package changes for the rest of the run. */
  settleUninstallSecrets(opId: string): boolean {
    return this.#settlement(opId, (record) => this.settleSecrets(record));
  }

  settleUninstallBuffers(opId: string): boolean {
    return this.#settlement(opId, (record) => this.settleBuffers(record, 'settleBuffers'));
  }

  finishUninstallBuffers(opId: string): boolean {
    return this.#settlement(opId, (record) => this.settleBuffers(record, 'finishBuffers'));
  }

  #settlement(opId: string, settle: (record: PluginInstallRecord) => boolean): boolean {
    const record = this.open().find(opId);
    let isSettled = false;
    try {
      isSettled = record?.kind === 'uninstall' && settle(record);
    } catch (error) {
      this.ports.report(`plugin uninstall ${opId} was not settled: ${String(error)}`);
    }
    this.uninstallRecoveryPending ||= !isSettled;
    return isSettled;
  }

  #isUpdateSet({ pluginId, target, members = [] }: PluginOperationInput): boolean {
    return (
      members.length === UPDATE_SET_MEMBERS &&
      validPluginRollbackSet(this.ports.pluginsDir, members) &&
      members.every((member) => member.candidate.pluginId === member.pluginId) &&
      members[0]!.pluginId === pluginId &&
      members[0]!.target === target
    );
  }

  #admit(opId: string, { kind, pluginId, candidate, members = [], retains }: PluginOperationInput): void {
    const updates = this.transaction();
    if (kind === 'update') {
      updates.admit(opId, pluginId, candidate);
    } else if (kind === 'uninstall') {
      updates.bury(opId, pluginId, retains);
      updates.admit(opId, pluginId, { pluginId, removed: true });
    } else if (kind !== 'install') {
      const candidates = members.map((member) => member.candidate);
      updates.admitSet(opId, candidates);
    }
  }
}
