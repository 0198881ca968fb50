/*
 * Keeps a row for each released plugin update in the journal state until that row is closed as
 * accepted, superseded or rolled back. Evidence comes in through `observe` and `released`, is
 * folded into the pending windows, and is then judged together with the clock by the health rules;
 * a repeating tick does the judging when no evidence arrives. Changes of the windows run inside
 * `#change`, which queues outside effects and runs them once the journal change has returned. A
 * rollback therefore starts from a stored pending row, and ends through `released`, a failed
 * attempt or its deadline.
 */
import type { PluginQuiesceReport } from '#contracts/plugin-api/updates/quiesce.ts';
import { type CancelTimer, systemClock } from '#core/shared/lifecycle/clock.ts';
import { isUnaskedReturn, newestCandidate, pluginIdsOf, recordDecision, recordImport } from './candidate-decisions.ts';
import type { CandidateDecision, HealthPorts, HealthSnapshot, RollbackRecord } from './contract.ts';
import type { UpdateJournalState } from './journal-state.ts';
import { PLUGIN_UPDATE_HEALTH_TICK_MS } from './limits.ts';
import { RetainedLeases } from './retained-leases.ts';
import { refusal, sortedDistinct, type UpdateRefusal } from './rules/basics.ts';
import {
  changed,
  type HealthDecision,
  type HealthEvidence,
  type HealthWindow,
  type HealthWindowInput,
  observePluginUpdateHealth,
  openPluginUpdateHealth,
  settlePluginUpdateHealth,
} from './rules/health.ts';
import {
  decidePluginUpdateHealth,
  mintPluginUpdateRevision,
  planPluginUpdateRollback,
  pluginUpdateHealthHolds,
  settlePluginUpdateRollback,
} from './rules/rollbacks.ts';

/**
 * Watches released updates until each proves itself, a person decides, or the old packages are back. Folders are
 * discarded and rollbacks run only after the journal says so.
 */
export class PluginUpdateHealthWindows {
  readonly #state: UpdateJournalState;
  readonly #ports: HealthPorts;
  readonly #retainedLeases: RetainedLeases;
  readonly #deadlines = new Map<string, CancelTimer>();
  /**
   * Effects queued by the change under way. `#change` puts a new list here each time, so what a
   * failed change had queued is never run.
   */
  #afterWrite: (() => void)[] = [];
  #timer: CancelTimer | null = null;
  #disposed = false;

  constructor(state: UpdateJournalState, ports: HealthPorts) {
    this.#state = state;
    this.#ports = ports;
    this.#retainedLeases = new RetainedLeases(ports);
  }

  /** Takes over what an earlier run left. */
  load(): void {
    // An empty journal needs no change, so starting up takes no lease for it.
    if (this.#state.windows.size + this.#state.rollbacks.size === 0) return;
    this.#inBackground(() => {
      const { windows, rollbacks } = this.#state;
      // Active time does not run across a restart.
      for (const window of windows.values()) windows.set(window.opId, changed(window, { lastActiveAt: null }));
      for (const { opId, state } of rollbacks.values()) if (state !== 'pending') rollbacks.delete(opId);
      const pending = [...rollbacks.values()];
      // A pending rollback may belong to another running instance, so the port picks the abandoned
      // ones. Without that port all pending ones count as interrupted.
      for (const rollback of this.#ports.instances?.abandoned(pending) ?? pending) {
        rollbacks.set(rollback.opId, { ...rollback, state: 'active-degraded', code: 'rollback_interrupted' });
      }
    });
  }

  snapshot(): HealthSnapshot {
    this.#state.refresh();
    return this.#state.snapshot();
  }

  /** The folders that must stay on disk. */
  retainedPaths(): Set<string> {
    return new Set(this.snapshot().health.flatMap(({ retained }) => retained.map(({ path }) => path)));
  }

  /** Before `open`. Answers what to call after it. */
  holdAhead(paths: readonly string[]): Promise<() => void> {
    return this.#retainedLeases.holdAhead(paths);
  }

  open(input: HealthWindowInput): boolean {
    const opened = openPluginUpdateHealth({ ...input, releasedAt: this.#ports.now() });
    if (!opened.ok) return false;
    const { window } = opened;
    this.#change(() => {
      // Older windows that share a package are closed as superseded before the new one goes in.
      // The new operation id is exempt, so a window stored under the same id is replaced and not
      // closed.
      this.#supersede(pluginIdsOf(window), window.opId);
      this.#state.windows.set(window.opId, window);
    });
    return true;
  }

  /** The package is gone, and with it the reason to keep its predecessor. */
  removed(pluginId: string): void {
    this.#change(() => this.#supersede([pluginId]));
  }

  /** Never throws: whoever brings evidence has work of its own. */
  observe(pluginId: string, evidence: HealthEvidence): void {
    this.#state.refresh();
    // This check needs only a read. Evidence that is no news ends here without a lease, and
    // `#fold` looks up the windows again inside the change, so one that closed in between is not
    // touched.
    if (!this.#watching(pluginId).some((window) => isNews(window, pluginId, evidence))) return;
    this.#inBackground(() => {
      this.#fold(pluginId, evidence);
      this.#settle();
    });
  }

  /** Takes the windows' report on how the packages came back. It also ends a rollback. */
  released(opId: string, pluginIds: readonly string[], report: PluginQuiesceReport | null, reverseSet = false): void {
    this.#inBackground(() => {
      // While one of these packages is being rolled back, the report speaks of the restored set.
      // It then settles the rollback and is not counted as evidence about the update.
      const rollback = pluginIds.map((pluginId) => this.rollingBack(pluginId)).find(Boolean);
      if (rollback) {
        const states = report?.windows.flatMap((each) => Object.entries(each)) ?? [];
        // Every listed package must be ready or lack its permission. A complete report that lists
        // nothing passes, since `every` holds for an empty list; a null report counts as not
        // restored.
        const isBack =
          report?.complete && states.every(([id, state]) => state === 'ready' || this.#ports.lacksPermission?.(id));
        this.#finishRollback(rollback, isBack === true);
        return;
      }
      if (reverseSet || !report || !this.#state.windows.has(opId)) return;
      for (const pluginId of pluginIds) {
        // Only windows that name the package count. With `[{a: 'ready'}, {b: 'ready'}, {a:
        // 'ready'}]`, package `a` has two outcomes and is folded as ok with 2 instances. A single
        // 'failed' outweighs the rest, and no outcome at all folds nothing.
        const outcomes = report.windows.filter((each) => Object.hasOwn(each, pluginId)).map((each) => each[pluginId]);
        if (outcomes.includes('failed')) this.#fold(pluginId, { kind: 'ready', outcome: 'failed' });
        else if (outcomes.length > 0) {
          this.#fold(pluginId, { kind: 'ready', outcome: 'ok' });
          this.#fold(pluginId, { kind: 'instances', count: outcomes.length });
        }
      }
      this.#settle();
    });
  }

  settle(): void {
    this.#inBackground(() => this.#settle());
  }

  decide(opId: string, decision: HealthDecision): { readonly ok: true } | UpdateRefusal {
    // Uses `#change` directly, so a journal that cannot be changed throws to the caller here,
    // while evidence and ticks only report it.
    return this.#change(() => {
      const window = this.#state.windows.get(opId);
      if (!window) return refusal('update_health_settled', {});
      if (decision === 'rollback' && window.code === 'rollback_code_revoked') return refusal(window.code, {});
      const decided = decidePluginUpdateHealth(window, decision);
      if (!decided.ok) return decided;
      // Asking for a rollback while one of this operation is pending starts no second one and
      // still answers ok.
      if (decided.action === 'close') this.#close(decided.window, 'accepted');
      else if (this.#state.rollbacks.get(opId)?.state !== 'pending') this.#startRollback(decided.window);
      return { ok: true };
    });
  }

  /** The person knows that this update was taken back. */
  acknowledge(opId: string): boolean {
    return this.#change(() => {
      const { candidateDecisions } = this.#state;
      const decision = candidateDecisions.get(opId);
      // An unknown operation and one already acknowledged both answer false and leave the rows
      // alone, so nothing is written.
      if (!decision?.isUntold) return false;
      const { isUntold: _told, ...told } = decision;
      candidateDecisions.set(opId, told);
      return true;
    });
  }

  /** Those of the packages whose next update a person must approve. */
  unverified(pluginIds: readonly string[]): string[] {
    const held = [...this.#state.windows.values()].filter((window) => pluginUpdateHealthHolds(window).nextUpdate);
    return sortedDistinct(held.flatMap(pluginIdsOf).filter((id) => pluginIds.includes(id) && !this.rollingBack(id)));
  }

  /** The package's newest update, open or closed. */
  candidateSet(pluginId: string, opId?: string): CandidateDecision | null {
    this.#state.refresh();
    return newestCandidate(this.#state, pluginId, opId);
  }

  /** Records which data an importer reads and writes, before it stages anything. */
  registerCandidateImport(
    pluginId: string,
    opId: string,
    revision: number,
    sourceDigest: string,
    targetDigest: string,
  ): boolean {
    return this.#change(() => recordImport(this.#state, { opId, revision }, { pluginId, sourceDigest, targetDigest }));
  }

  rollingBack(pluginId: string): RollbackRecord | null {
    const running = this.#state.rollbacks.values().filter(({ state }) => state === 'pending');
    return running.find(({ pluginIds }) => pluginIds.includes(pluginId)) ?? null;
  }

  /** For a change of the journal that is under way. */
  mint(): number {
    // The number is raised in memory only. The surrounding change stores it, or puts the old one
    // back if it fails.
    const minted = mintPluginUpdateRevision(this.#state.lastRevision);
    if (!minted.ok) throw new Error(minted.code);
    return (this.#state.lastRevision = minted.revision);
  }

  dispose(): void {
    // Set first, because `#inBackground` and `#arm` check it: a rollback that ends later can then
    // neither change the journal nor start a new tick.
    this.#disposed = true;
    this.#timer?.();
    for (const cancel of this.#deadlines.values()) cancel();
    this.#retainedLeases.keepOnly(new Set());
  }

  #change<Answer>(work: () => Answer): Answer {
    // The local name keeps hold of this list if an effect starts a change of its own, which
    // replaces the field.
    const effects: (() => void)[] = (this.#afterWrite = []);
    try {
      const answer = this.#state.change(() => {
        // The first pass lets the work see windows whose old packages cannot be held as failed
        // already; the second covers windows that the work has added.
        this.#holdRollbackSets();
        const result = work();
        this.#holdRollbackSets();
        return result;
      });
      // Comes before the effects, so the leases are cut down to the windows still open before
      // `discard` is given a folder.
      this.#retainedLeases.keepOnly(this.#state.windows);
      for (const effect of effects) effect();
      return answer;
    } finally {
      this.#arm();
    }
  }

  #inBackground(work: () => void): void {
    if (this.#disposed) return;
    try {
      this.#change(work);
    } catch (error) {
      this.#ports.report?.(`plugin update health was not recorded: ${String(error)}`);
    }
  }

  #holdRollbackSets(): void {
    for (const window of this.#state.windows.values()) {
      const code = this.#retainedLeases.holdRollbackSet(window);
      // Setting a key that exists adds no entry to the map, so the loop still visits each window
      // once.
      if (code) this.#state.windows.set(window.opId, changed(window, { state: 'failed', code }));
    }
  }

  #after(delayMs: number, run: () => void): CancelTimer {
    return (this.#ports.setTimer ?? systemClock.after.bind(systemClock))(delayMs, run, { background: true });
  }

  #arm(): void {
    if (this.#disposed || this.#timer || !this.#state.windows.values().some(({ state }) => state === 'pending')) return;
    this.#timer = this.#after(PLUGIN_UPDATE_HEALTH_TICK_MS, () => {
      // Cleared before `settle`, whose change ends in `#arm`. With the old timer still set, `#arm`
      // would return early and the ticking would stop.
      this.#timer = null;
      this.settle();
    });
  }

  #watching(pluginId: string): HealthWindow[] {
    const windows = [...this.#state.windows.values()];
    return windows.filter((window) => window.state === 'pending' && pluginIdsOf(window).includes(pluginId));
  }

  #fold(pluginId: string, evidence: HealthEvidence): void {
    const at = this.#ports.now();
    for (const window of this.#watching(pluginId)) {
      // The member is there because `#watching` answers only windows that include this package.
      const { installationId } = window.members.find((member) => member.pluginId === pluginId)!;
      this.#state.windows.set(window.opId, observePluginUpdateHealth(window, { ...evidence, installationId, at }));
    }
  }

  #settle(): void {
    const now = this.#ports.now();
    // Loops over a copy, since closing a window deletes it from the map.
    for (const before of Array.from(this.#state.windows.values())) {
      // Without an `exists` port the old folders are taken to be present.
      const previousSetIntact = before.retained.every(({ path }) => this.#ports.exists?.(path) ?? true);
      const { window, action, code } = settlePluginUpdateHealth(before, { now, previousSetIntact });
      if (action === 'none') continue;
      if (action === 'close') {
        this.#close(window, 'accepted');
        continue;
      }
      // Reported only when the state moves, so a tick that finds the same state again does not
      // repeat the message.
      if (window.state !== before.state) this.#report(window, code ? `${window.state} (${code})` : window.state);
      if (action === 'roll-back') this.#startRollback(window);
      else this.#state.windows.set(window.opId, window);
    }
  }

  #startRollback(window: HealthWindow): void {
    const { windows, rollbacks, lastRevision } = this.#state;
    const plan = planPluginUpdateRollback({ window, now: this.#ports.now(), lastRevision });
    // Without a usable plan the window is stored as failed and nothing is started; the revision
    // also stays as it was.
    windows.set(window.opId, plan.ok ? window : changed(window, { state: 'failed', code: 'update_old_set_missing' }));
    if (!plan.ok) return;
    const started: RollbackRecord = { ...plan, pluginIds: pluginIdsOf(window), state: 'pending', code: null };
    const rollback = this.#ports.instances?.claim(started) ?? started;
    this.#state.lastRevision = plan.revision;
    rollbacks.set(plan.opId, rollback);
    // Queued, so the pending row is stored before any package is touched. If the process dies
    // midway, `load` finds that row in the next run.
    this.#afterWrite.push(() => void this.#runRollback(rollback));
  }

  /** A restored set counts only once the windows report it back, so the deadline stays until then. */
  async #runRollback(rollback: RollbackRecord): Promise<void> {
    const fail = (): void => this.#inBackground(() => this.#finishRollback(rollback, false));
    // Fires one millisecond past the deadline, not on it: with 70000 ms left the delay is 70001,
    // and with the deadline already past it is 1.
    this.#deadlines.set(rollback.opId, this.#after(Math.max(0, rollback.deadlineAt - this.#ports.now()) + 1, fail));
    try {
      // A true answer leaves the rollback pending for `released` or the deadline to settle. A
      // false answer, a throw or a missing port fails it at once.
      if (await this.#ports.rollBack?.(rollback)) return;
    } catch (error) {
      this.#ports.report?.(`plugin update ${rollback.opId}: ${String(error)}`);
    }
    fail();
  }

  #finishRollback({ opId }: RollbackRecord, restored: boolean): void {
    const { windows, rollbacks } = this.#state;
    const rollback = rollbacks.get(opId);
    // The deadline, a failed attempt and a report can all arrive for one rollback. The first
    // settles it and the others stop here.
    if (rollback?.state !== 'pending') return;
    const { state, code } = settlePluginUpdateRollback(rollback, { now: this.#ports.now(), restored });
    rollbacks.set(opId, { ...rollback, state, code });
    this.#afterWrite.push(() => this.#deadlines.get(opId)?.());
    const window = windows.get(opId);
    if (!window) return;
    // Success closes the window and drops the row, leaving the recorded decision. Otherwise the
    // window stays open as degraded, and the settled row remains until a later `load` or a new
    // rollback of the operation.
    if (state === 'rolled-back') {
      this.#close(window, state);
      rollbacks.delete(opId);
    } else {
      windows.set(opId, changed(window, { state: 'active-degraded', code }));
      this.#report(window, `rollback ${state} (${code})`);
    }
  }

  #supersede(pluginIds: readonly string[], successor?: string): void {
    for (const window of Array.from(this.#state.windows.values())) {
      const isShared = pluginIdsOf(window).some((pluginId) => pluginIds.includes(pluginId));
      if (isShared && window.opId !== successor) this.#close(window, 'superseded');
    }
  }

  #close(window: HealthWindow, state: CandidateDecision['state']): void {
    this.#state.windows.delete(window.opId);
    recordDecision(this.#state, window, state);
    if (isUnaskedReturn(window, state)) this.#afterWrite.push(() => this.#ports.returned?.(pluginIdsOf(window)));
    // Queued per folder, so if the change fails, the window that comes back still has its old
    // packages on disk.
    for (const { path } of window.retained) this.#afterWrite.push(() => this.#ports.discard?.(path));
  }

  #report({ opId }: HealthWindow, what: string): void {
    this.#afterWrite.push(() => this.#ports.report?.(`plugin update ${opId}: ${what}`));
  }
}

/** A busy plugin brings the same evidence many times a second, and each write is flushed to the disk. */
function isNews({ irreversible, members }: HealthWindow, pluginId: string, { kind }: HealthEvidence): boolean {
  // An effect matters until the window is marked irreversible. Work matters until the member has
  // both work and instances on record; the other kinds pass as news whenever they come.
  if (kind === 'effect') return !irreversible;
  return (
    kind !== 'work' || members.some((member) => member.pluginId === pluginId && !(member.work && member.instances))
  );
}
