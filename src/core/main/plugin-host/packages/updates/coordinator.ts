/*
 * Takes an update from admission through consent and drain to its commit and release, and journals
 * it so that a crash can be recovered from. Admission composes a plan and a record, the barrier
 * checks that plan again after each wait, and the release applies handovers, opens a health window
 * and forgets the operation. Plans and refusals live in memory under the operation id, while
 * records and tombstones sit in the journal state that the health windows share. After a restart,
 * `resume` has to come before `replayCommittedHandovers`, which applies nothing for updates that
 * recovery rolled back.
 */
import type { PluginDocumentReplacement } from '#contracts/plugin-api/updates/document-replacement.ts';
import { PLUGIN_UPDATE_LIMITS } from '#contracts/plugin-api/updates/limits.ts';
import type { PluginQuiesceReport } from '#contracts/plugin-api/updates/quiesce.ts';
import { PluginUpdateBarrierFailures } from './barrier-failures.ts';
import type { PluginUpdateJournalStore, PluginUpdatePorts } from './contract.ts';
import { PluginUpdateHealthWindows } from './health-windows.ts';
import { UpdateJournalState } from './journal-state.ts';
import { MAX_DISCLOSURE_ROUNDS, PLUGIN_UPDATE_SCHEMA_VERSION } from './limits.ts';
import { recomputePluginUpdateDisclosure, type ResumeEvidence } from './recovery.ts';
import { openReleasedPluginUpdateWindow } from './release-window.ts';
import { refusal } from './rules/basics.ts';
import type { PluginUpdateCandidate } from './rules/candidates.ts';
import { pluginUpdateHandoverIssue, type PluginUpdateHandover } from './rules/handover.ts';
import type { RetainedPackage } from './rules/health.ts';
import { admitPluginUpdatePlan, attempt, type PlanRefusal, type UpdatePlan } from './rules/plans.ts';
import {
  journalledPluginUpdateDisclosure,
  type ResumeDecision,
  resumePluginUpdateJournal,
  type UpdateRecord,
} from './rules/records.ts';
import { mintUpdateTombstone, planPluginTombstoneLift, type UninstallTombstone } from './rules/tombstones.ts';

/**
 * Leads each update from its admission to its release, and owns the update journal. The install coordinator drives it
 * in its exclusive turn: `admit`, `barrier`, the renames, then `commitPluginInstalledSet`; or `abandon`.
 */
export class PluginUpdateCoordinator {
  readonly health: PluginUpdateHealthWindows;
  readonly barrierFailures = new PluginUpdateBarrierFailures();
  readonly #state: UpdateJournalState;
  readonly #ports: PluginUpdatePorts;
  /**
   * In memory only, so after a restart an operation can have a record and no plan.
   * `replayCommittedHandovers` tells the two cases apart.
   */
  readonly #plans = new Map<string, UpdatePlan>();
  readonly #refusals = new Map<string, PlanRefusal>();
  /** The windows were told to drain, so they must hear of a release. */
  readonly #drained = new Set<string>();
  /**
   * Tombstones made by `bury` that wait for `buried`. They reach the journal only then, so an
   * abandoned uninstall leaves none.
   */
  readonly #minted = new Map<string, UninstallTombstone>();
  /**
   * The path that `committing` was given, kept so that a replay in the same process can release
   * with it.
   */
  readonly #committedRetired = new Map<string, string | null>();
  readonly #recoveryRolledBack = new Set<string>();
  readonly #resumed: string[] = [];

  constructor(store: PluginUpdateJournalStore | null, ports: PluginUpdatePorts) {
    this.#ports = ports;
    this.#state = new UpdateJournalState(store);
    // Works on the same state object, so health rows and update records go into one journal.
    this.health = new PluginUpdateHealthWindows(this.#state, ports);
    this.health.load();
  }

  get resumeSummary(): string {
    return this.#resumed.join(', ');
  }

  /** Without a candidate, the port is asked for it. */
  admit(opId: string, pluginId: string, candidate?: PluginUpdateCandidate | null): PlanRefusal | null {
    // A null candidate falls through like a missing one: first to the port, then to a bare id that
    // says nothing about offers or needs.
    return this.admitSet(opId, [candidate ?? this.#ports.candidate?.(pluginId) ?? { pluginId }]);
  }

  /** Null when admitted. Admitting again keeps what the person has acknowledged. */
  admitSet(opId: string, candidates: readonly PluginUpdateCandidate[]): PlanRefusal | null {
    this.barrierFailures.clear(opId);
    return this.#compose(opId, candidates, this.#plans.get(opId)?.acknowledged ?? null);
  }

  /** Of the admission or the barrier. */
  refusalOf(opId: string): PlanRefusal | null {
    const failure = this.barrierFailures.current(opId);
    // A refusal of the plan goes before a barrier failure.
    return this.#refusals.get(opId) ?? (failure && refusal(failure.reason, failure));
  }

  /** The last step before the first rename: the plan still holds, the person has agreed, and the packages are at rest. */
  async barrier(
    opId: string,
    replacement: PluginDocumentReplacement | null = null,
    replacements: readonly PluginDocumentReplacement[] = [],
  ): Promise<boolean> {
    // Notes the failure and answers false, so each check can return it directly.
    const stop = (phase: string, reason: string): false => this.barrierFailures.refuse(opId, phase, reason);
    // The plan as it stood on entry. `#disclose` puts newer plans into the map, but the checks
    // below keep to this one, so any move of the installed set since admission is found.
    const admitted = this.#plans.get(opId);
    // A refused admission can leave an earlier plan in the map, so having a plan is not enough.
    const refused = this.#refusals.get(opId);
    if (!admitted || refused) return stop('admission', refused?.code ?? 'update_not_admitted');
    const holds = (phase: string): boolean => {
      // Reads the rows anew on each call, because they can change during every wait of the
      // barrier.
      const admission = admitPluginUpdatePlan(admitted, this.#ports.installations());
      return admission.ok || stop(phase, admission.code);
    };

    const presence = await this.#ports.quiesce?.({ opId, phase: 'presence', order: admitted.stop });
    // Only an explicit false stops. Without a quiesce port the answer is undefined and the barrier
    // goes on.
    if (presence?.complete === false) return stop('presence', 'update_drain_incomplete');
    if (!holds('presence')) return false;
    const unacknowledged = await this.#disclose(opId, admitted);
    if (unacknowledged) return stop('disclosure', unacknowledged);
    if (!holds('disclosure')) return false;

    // Marked before the wait: if one window fails to drain, others may have done so, and `abandon`
    // must still release them.
    this.#drained.add(opId);
    // A single replacement takes precedence over the list.
    const coming = replacement ? [replacement] : replacements;
    const drain = await this.#ports.quiesce?.({ opId, phase: 'draining', order: admitted.stop, replacements: coming });
    return drain?.complete === false ? stop('draining', 'update_drain_incomplete') : holds('draining');
  }

  /** Claims the switch, before the install journal commits. A plain install has no record. */
  committing(opId: string, handover: readonly PluginUpdateHandover[] = [], retired: string | null = null): void {
    this.#state.change(() => {
      const record = this.#state.records.get(opId);
      if (!record) return;
      const candidates = this.#plans.get(opId)?.candidates ?? [];
      // The first member that is being rolled back decides for the whole set. Its rollback already
      // has a revision, which is used here instead of a new one.
      const rollback = candidates.map((pluginId) => this.health.rollingBack(pluginId)).find(Boolean);
      const revision = rollback?.revision ?? this.health.mint();
      this.#committedRetired.set(opId, retired);
      this.#state.records.set(opId, {
        ...record,
        phase: 'committed',
        revision,
        ...(handover.length > 0 && { handover }),
      });
    });
  }

  /** A handover that fails leaves everything in place, to be replayed. */
  async released(
    opId: string,
    retired: string | null = null,
    retainedSet?: readonly RetainedPackage[],
    reverseSet = false,
  ): Promise<void> {
    const plan = this.#plans.get(opId);
    const record = this.#state.records.get(opId);
    // A plain install has neither plan nor record and retains nothing, so there is nothing to
    // release.
    if (!plan && !record && retired === null && !retainedSet) return;
    // Comes before everything else: when it throws, the plan, the record and the drain mark are
    // all still there for a replay.
    await this.#applyHandovers(record);

    const pluginIds = plan?.candidateRows.filter(({ removed }) => !removed).map(({ pluginId }) => pluginId) ?? [];
    // A bare path says nothing about its package, so it is used only when exactly one package
    // stays installed. With two, a `retainedSet` is needed.
    const alone = retired !== null && pluginIds.length === 1 ? [{ pluginId: pluginIds[0]!, path: retired }] : [];
    const retained = retainedSet ?? alone;
    // Empty rows also mean that no package is held ahead, as for a reverse set or when nothing was
    // retained.
    const rows = retained.length > 0 && pluginIds.length > 0 && !reverseSet ? this.#ports.installations() : [];
    const { health } = this;
    // The old packages are held before the window opens. The `finally` below gives this hold back
    // even when opening throws.
    const letGo = await health.holdAhead(rows.length > 0 ? retained.map(({ path }) => path) : []);
    const openWindow = (): boolean => {
      try {
        return openReleasedPluginUpdateWindow({ opId, health, plan, record, rows, pluginIds, retained, reverseSet });
      } finally {
        letGo();
      }
    };
    if (openWindow()) {
      // Only an explicit false is a refusal. It is reported as fatal after the window has opened,
      // so that the window can act on it.
      for (const pluginId of pluginIds.filter((id) => this.#ports.candidateOpened?.(id) === false)) {
        health.observe(pluginId, { kind: 'fatal', code: 'ledger_import_refused' });
      }
    } else {
      // No window watches the update, so nobody would need the old packages for a way back.
      for (const { path } of retained) this.#ports.discard?.(path);
    }

    // Must come before `abandon` below, which would otherwise send a second release with
    // `committed` as false.
    this.#drained.delete(opId);
    if (plan) {
      // A rollback that this very release has started is not ended by this release's report.
      const isSuperseded = !reverseSet && pluginIds.some((id) => health.rollingBack(id)?.opId === opId);
      // Not awaited, so slow windows do not hold up the install. `#tellReleased` catches its own
      // errors and then gives a null report.
      void this.#tellReleased(opId, plan, true).then((report) => {
        if (!isSuperseded) health.released(opId, pluginIds, report, reverseSet);
      });
    }
    // The record goes last. After a crash before this point it is still marked as committed, and a
    // replay can finish it.
    this.abandon(opId);
  }

  abandon(opId: string): void {
    this.barrierFailures.clear(opId);
    const plan = this.#plans.get(opId);
    // `delete` is true only for an operation that had drained, so the notice goes out once. The
    // plan was read above, before the maps are cleared.
    if (this.#drained.delete(opId) && plan) void this.#tellReleased(opId, plan, false);
    for (const kept of [this.#plans, this.#refusals, this.#minted, this.#committedRetired]) kept.delete(opId);
    // The check avoids changing the journal for an operation that has no record, such as a plain
    // install.
    if (this.#state.records.has(opId)) this.#state.change(() => this.#state.records.delete(opId));
  }

  /** When an uninstall begins: afterwards the package has no row to make a tombstone from. */
  bury(opId: string, pluginId: string, retains?: Iterable<string>): void {
    const tombstone = mintUpdateTombstone(this.#ports, pluginId, retains);
    if (tombstone) this.#minted.set(opId, tombstone);
  }

  buried(opId: string): void {
    const tombstone = this.#minted.get(opId);
    const { installationId, pluginId } = tombstone ?? {};
    // Without both ids there is no key to store it under and no health window to end.
    if (!tombstone || !installationId || !pluginId) return;
    this.#state.change(() => this.#state.tombstones.set(installationId, tombstone));
    // Taken out only after the journal has it, so a failed write leaves the tombstone here.
    this.#minted.delete(opId);
    this.health.removed(pluginId);
  }

  /** What recovery is to do with an interrupted update. */
  resume(
    opId: string,
    pluginId: string,
    observed: Partial<ResumeEvidence> & { readonly now: number; readonly previousSetIntact: boolean },
  ): ResumeDecision {
    // Another process may have written since, so the journal is read again before a decision rests
    // on it.
    this.#state.refresh();
    const record = this.#state.records.get(opId);
    // Only an acknowledged loss has to be worked out again. It is compared with the rows of today,
    // so a new consumer makes the old consent stale.
    const disclosure = record?.disclosure?.acknowledged
      ? recomputePluginUpdateDisclosure(pluginId, observed, this.#ports.installations())
      : null;
    const decision = resumePluginUpdateJournal(record ?? {}, { ...observed, disclosure });
    const { action, code } = decision;
    // Remembered so that a replay drops the record of this operation without applying its
    // handover.
    if (action === 'roll-back') this.markRecoveryRolledBack(opId);
    // Gives entries such as `a roll-back (update_disclosure_stale)`, or `a roll-forward` when
    // there is no code.
    this.#resumed.push(code ? `${pluginId} ${action} (${code})` : `${pluginId} ${action}`);
    return decision;
  }

  markRecoveryRolledBack(opId: string): void {
    this.#recoveryRolledBack.add(opId);
  }

  /** Finishes the updates that were committed and never released. Answers how many. */
  async replayCommittedHandovers(): Promise<number> {
    this.#state.refresh();
    let replayed = 0;
    // A copy, because `abandon` deletes from the map during the loop and other work can run
    // between the waits.
    for (const record of Array.from(this.#state.records.values())) {
      const { opId, phase } = record;
      if (phase !== 'committed') continue;
      if (!this.#recoveryRolledBack.has(opId)) {
        // With the plan still in memory the full release can run, health window included. After a
        // restart only the stored handovers are left to apply.
        if (this.#plans.has(opId)) await this.released(opId, this.#committedRetired.get(opId));
        else await this.#applyHandovers(record);
        replayed += 1;
      }
      // Reached only when nothing threw, so a handover that failed keeps its record for the next
      // replay.
      this.abandon(opId);
    }
    return replayed;
  }

  /** `live` are the operations that the install journal holds open, in whichever process. */
  sweep(live: ReadonlySet<string>, now: number): void {
    this.#state.refresh();
    // Returns before any change, so a profile that never had an update gets no journal file.
    if (this.#state.records.size + this.#state.tombstones.size === 0) return;
    this.#state.change(() => {
      const { records, tombstones } = this.#state;
      for (const opId of records.keys()) if (!live.has(opId)) records.delete(opId);
      for (const [installationId, tombstone] of tombstones) {
        const lift = planPluginTombstoneLift(tombstone, { reason: 'cache-gc', now });
        // A tombstone that still keeps something, such as secrets, stays however old it is.
        if (lift.ok && lift.keep.length === 0) tombstones.delete(installationId);
      }
    });
  }

  #compose(
    opId: string,
    candidateRows: readonly PluginUpdateCandidate[],
    acknowledged: string | null,
  ): PlanRefusal | null {
    this.#state.refresh();
    const unverified = this.health.unverified(candidateRows.map(({ pluginId }) => pluginId));
    const plan = attempt({ candidateRows, acknowledged, unverified, installations: () => this.#ports.installations() });
    // Recorded on each admission and each disclosure round, so the journal holds the latest
    // disclosure before anything is moved.
    if (plan.ok) this.#remember(opId, plan);
    // An update without a record could not be recovered.
    const outcome = this.#state.isReadOnly ? refusal('update_journal_unreadable', {}) : plan;
    if (!outcome.ok) {
      // The refusal leaves an older plan in place, which is why `barrier` looks at the refusals
      // too.
      this.#refusals.set(opId, outcome);
      return outcome;
    }
    this.#refusals.delete(opId);
    this.#plans.set(opId, outcome);
    return null;
  }

  #remember(opId: string, plan: UpdatePlan): void {
    // Taken anew whenever the plan is composed, so the deadline counts from the latest round and
    // not from the first admission.
    const startedAt = this.#ports.now();
    const disclosure = journalledPluginUpdateDisclosure(plan);
    const record: UpdateRecord = {
      schemaVersion: PLUGIN_UPDATE_SCHEMA_VERSION,
      opId,
      phase: 'admitted',
      epoch: plan.epoch,
      candidates: plan.installations,
      startedAt,
      deadlineAt: startedAt + PLUGIN_UPDATE_LIMITS.forwardDeadlineMs,
      health: 'pending',
      rollbackAttempts: 0,
      ...(disclosure && { disclosure }),
    };
    this.#state.change(() => this.#state.records.set(opId, record));
  }

  /** Asks until what the person acknowledged is what the update takes away. Answers the code of a refusal. */
  async #disclose(opId: string, { candidateRows, acknowledged }: UpdatePlan): Promise<string | null> {
    // Each round composes from the current rows. If a draft begins while the first question is
    // open, the digest agreed to no longer fits, and the second round asks again.
    for (let round = 0, answer = acknowledged; ; round++) {
      const refused = this.#compose(opId, candidateRows, answer);
      if (refused) return refused.code;
      const { question } = this.#plans.get(opId)!;
      if (!question) return null;
      // After the permitted number of rounds the answer is null, so an update that keeps changing
      // is refused and does not ask forever. A missing port refuses as well.
      answer = round < MAX_DISCLOSURE_ROUNDS ? ((await this.#ports.disclose?.(question, opId)) ?? null) : null;
      // Only the digest of this very question counts as consent.
      if (answer !== question.digest) return question.code;
    }
  }

  async #applyHandovers(record: UpdateRecord | undefined): Promise<void> {
    for (const plan of record?.handover ?? []) {
      // Checked again right before use, since after a restart the handover comes from a file. If a
      // later one in the list fails, a replay starts again from the first.
      if (!isSoundHandover(plan)) throw new Error('plugin_update_handover_invalid');
      if (!this.#ports.handover) throw new Error('plugin_update_handover_unavailable');
      await this.#ports.handover.apply(plan);
    }
  }

  async #tellReleased(opId: string, plan: UpdatePlan, committed: boolean): Promise<PluginQuiesceReport | null> {
    try {
      return (await this.#ports.quiesce?.({ opId, phase: 'released', order: plan.resume, committed })) ?? null;
    } catch (error) {
      // A failed notice is only reported. The release goes on, as the packages have been switched
      // already.
      this.#ports.report?.(`plugin update ${opId}: the windows were not told of the release: ${String(error)}`);
      return null;
    }
  }
}

function isSoundHandover(plan: unknown): boolean {
  try {
    return pluginUpdateHandoverIssue(plan) === null;
  } catch {
    return false;
  }
}
