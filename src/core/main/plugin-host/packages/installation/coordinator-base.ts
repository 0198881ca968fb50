import path from 'node:path';
import { watchJournal } from '../../../filesystem/watch/journal-watch.ts';
import { isInsideFsPath } from '../../../platform/paths/comparable-path.ts';
import { PluginUpdateCoordinator } from '../updates/coordinator.ts';
import { createPluginUpdateJournalStore } from '../updates/journal-store.ts';
import type {
  DiscloseImpact,
  PluginInstallCoordinatorPorts,
  PluginInstallDisk,
  PluginInstallRecord,
} from './contract.ts';
import { createPluginInstallJournalStore, isSetOperation, pluginInstallJournalPath } from './journal/document.ts';
import { PluginInstallJournal } from './journal/install-journal.ts';
import { recoverPluginInstalls } from './journal/recovery.ts';
import {
  isWorkingPathOf,
  pluginInstallDisk,
  removeUninstalledFiles,
  validPluginRollbackSet,
} from './journal/working-directories.ts';
import { installRefusal } from './refusals.ts';
import { InstallTurns } from './turns.ts';
import { updateCoordinatorPorts } from './update-ports.ts';

/** The install coordinator's turns, its two journals, and their recovery. */
export class PluginInstallCoordinatorBase {
  protected readonly ports: PluginInstallCoordinatorPorts;
  protected readonly disk: PluginInstallDisk;
  /** By operation id. */
  protected readonly disclosures = new Map<string, DiscloseImpact>();
  protected uninstallRecoveryPending = false;
  #rollbackRecoveryPending = false;
  readonly #turns: InstallTurns;
  /** As last read; only the one that was read in the present turn may be changed. */
  #journal: PluginInstallJournal | null = null;
  #isOpen = false;
  #hasLooked = false;
  #recovered = false;
  #pass: Promise<void> | null = null;
  #updates: PluginUpdateCoordinator | null = null;

  constructor(ports: PluginInstallCoordinatorPorts) {
    this.ports = ports;
    this.disk = pluginInstallDisk(ports.pluginsDir, (line) => ports.report(line));
    this.#turns = new InstallTurns(pluginInstallJournalPath(ports.userDataDir));
  }

  /** The epoch of the installed set, as this process last read it; 0 while the journal can't be read. */
  get generation(): number {
    if (!this.#hasLooked) this.#unlessRefused(() => this.#read());
    return this.#journal?.generation ?? 0;
  }

  /** No other operation of any instance runs beside it. A journal that refuses changes fails `begin`, not the turn. */
  exclusive<Answer>(operation: () => Promise<Answer>): Promise<Answer> {
    return this.#turns.take(async () => {
      await this.#settle().catch((error: unknown) => this.ports.report(String(error)));
      return await operation();
    });
  }

  /**
   * For a recovery of one's own, such as of migrations: runs it in a turn and answers true, or answers false at once
   * while a change is under way here or in another instance. It may be called while plugins are listed.
   */
  whenIdle(work: () => unknown): Promise<boolean> {
    return this.#turns.takeIfFree(() => {
      this.#isOpen = false;
      this.#unlessRefused(() => this.#read());
      return work();
    });
  }

  /** Hears of other instances' changes. Whoever has a turn here has read the journal in it, and nobody else writes. */
  watchOthers(): { dispose(): void } {
    let isOver = false;
    const look = async (): Promise<void> => {
      if (this.#turns.held) return;
      await this.ports.readAhead?.();
      if (!isOver && !this.#turns.held) this.#unlessRefused(() => this.#read());
    };
    const watching = watchJournal(pluginInstallJournalPath(this.ports.userDataDir), () => void look());
    return {
      dispose() {
        isOver = true;
        watching.dispose();
      },
    };
  }

  /** Settles what a crash left. It is put off while somebody has the turn. */
  recover(): Promise<void> {
    const pass = async (): Promise<void> => {
      const hasRun = await this.#turns.takeIfFree(() => this.#settle());
      if (!hasRun && !this.#turns.held) this.#read();
    };
    return (this.#pass ??= pass().finally(() => (this.#pass = null)));
  }

  /** The journal after its recovery. Only within a turn. */
  open(): PluginInstallJournal {
    if (!this.#turns.held) throw new Error('The install journal is opened only within a turn');
    if (!this.#isOpen) {
      const journal = this.#read();
      const isBlocked = this.#rollbackRecoveryPending || this.uninstallRecoveryPending;
      if (!isBlocked && (!this.#recovered || journal.pending().length > 0)) this.#recoverJournal(journal);
      this.#isOpen = true;
    }
    if (this.#rollbackRecoveryPending) throw installRefusal('plugin_rollback_set_recovery_pending');
    if (this.uninstallRecoveryPending) throw installRefusal('plugin_uninstall_retention_recovery_pending');
    return this.#journal!;
  }

  transaction(): PluginUpdateCoordinator {
    return (this.#updates ??= new PluginUpdateCoordinator(
      createPluginUpdateJournalStore(this.ports.userDataDir),
      updateCoordinatorPorts(this.ports, this.disclosures, () => this.generation),
    ));
  }

  dispose(): void {
    this.#updates?.health.dispose();
  }

  /** Null outside a turn, and while the journal can't be read. Unlike `open`, it answers when changes are blocked. */
  protected get journal(): PluginInstallJournal | null {
    return this.#turns.held && this.#isOpen ? this.#journal : null;
  }

  protected settleSecrets({ secretRetention, bufferRetention }: PluginInstallRecord): boolean {
    const { userDataDir, packageFolds } = this.ports;
    const settlements = secretRetention && this.ports.settlements?.();
    return settlements?.settleSecrets(secretRetention!, userDataDir, bufferRetention, packageFolds) === true;
  }

  protected settleBuffers({ bufferRetention }: PluginInstallRecord, step: 'settleBuffers' | 'finishBuffers'): boolean {
    return !!bufferRetention && this.ports.settlements?.()?.[step](bufferRetention, this.ports.userDataDir) === true;
  }

  async #settle(): Promise<void> {
    this.#isOpen = false;
    const journal = this.open();
    const updates = this.transaction();
    const replayed = await updates.replayCommittedHandovers();
    updates.sweep(new Set(journal.pending().map(({ opId }) => opId)), Date.now());
    if (replayed > 0) this.ports.announce(journal.generation);
  }

  #read(): PluginInstallJournal {
    const known = this.#journal?.generation;
    this.#hasLooked = true;
    const store = createPluginInstallJournalStore(this.ports.userDataDir, (record) => this.#staysInProfile(record));
    const journal = (this.#journal = new PluginInstallJournal(store));
    if (known !== undefined && journal.generation > known) this.ports.changedUnseen?.();
    return journal;
  }

  #staysInProfile({
    pluginId,
    target,
    staging,
    retired,
    owned,
    kept = [],
    members = [],
  }: PluginInstallRecord): boolean {
    const { pluginsDir, userDataDir } = this.ports;
    const isBelowProfile = (entry: string): boolean =>
      entry === path.resolve(entry) && entry !== userDataDir && isInsideFsPath(entry, userDataDir);
    return (
      target === path.join(pluginsDir, pluginId) &&
      (staging === null || isWorkingPathOf(pluginsDir, pluginId, staging, '.tmp')) &&
      (retired === null || isWorkingPathOf(pluginsDir, pluginId, retired, '.old')) &&
      validPluginRollbackSet(pluginsDir, members) &&
      [...owned, ...kept.flatMap(({ from, to }) => [from, to])].every(isBelowProfile)
    );
  }

  #recoverJournal(journal: PluginInstallJournal): void {
    const { pluginsDir, update } = this.ports;
    const report = (line: string): void => this.ports.report(line);
    const updates = this.transaction();
    const interrupted = journal.pending();
    const { completed, rolledBack, removed, swept } = recoverPluginInstalls({
      journal,
      disk: this.disk,
      pluginsDir,
      updates,
      handover: update?.handover,
      finishUninstall: (record) => this.#finishUninstall(record),
      report,
    });
    this.#recovered = true;
    this.#rollbackRecoveryPending = journal.pending().some(isSetOperation);
    this.uninstallRecoveryPending = journal.pending().some(({ kind }) => kind === 'uninstall');
    for (const { opId, pluginId } of interrupted) {
      if (rolledBack.includes(pluginId)) updates.markRecoveryRolledBack(opId);
    }

    const settled = completed.length + rolledBack.length + removed.length;
    if (settled + swept > 0) {
      const counts = `${completed.length} completed, ${rolledBack.length} rolled back, ${removed.length} removed`;
      const { resumeSummary } = updates;
      report(`${counts}, ${swept} staging swept${resumeSummary && `; updates: ${resumeSummary}`}`);
    }
    if (this.#rollbackRecoveryPending) report('plugin rollback set recovery pending');
    if (this.uninstallRecoveryPending) report('plugin uninstall retention recovery pending');
    if (settled > 0) this.ports.changedUnseen?.();
  }

  #finishUninstall(record: PluginInstallRecord): boolean {
    const { secretRetention, bufferRetention, pluginId } = record;
    if (bufferRetention && !this.settleBuffers(record, 'settleBuffers')) return false;
    if (secretRetention && !this.settleSecrets(record)) return false;
    removeUninstalledFiles(record);
    this.ports.settlements?.()?.forgetRecovered(pluginId);
    return !bufferRetention || this.settleBuffers(record, 'finishBuffers');
  }

  #unlessRefused(work: () => unknown): void {
    try {
      work();
    } catch (error) {
      this.ports.report(String(error));
    }
  }
}
