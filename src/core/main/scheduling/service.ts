/** The clock of all background tasks, automations and wake-ups: one timer, armed for whatever comes next. */
import type { PluginScheduleDelivery } from '#contracts/plugin-api/schedules/deliveries.ts';
import type { PluginScheduleOutcome } from '#contracts/plugin-api/schedules/runs.ts';
import { systemClock, type CancelTimer, type Clock } from '#core/shared/lifecycle/clock.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import { PluginScheduleElection, type ScheduleEligibility } from './election.ts';
import { createPluginScheduleJournalStore, type PluginScheduleJournalStore } from './journal-store.ts';
import {
  PluginScheduleJournal,
  type ScheduleEnableRequest,
  type ScheduleInstance,
  type ScheduleWriteResult,
} from './journal.ts';
import { PLUGIN_SCHEDULE_BLOCKED_RETRY_MS, PLUGIN_SCHEDULE_MAX_SLEEP_MS } from './limits.ts';
import { planScheduleOccurrence } from './occurrences.ts';
import { PluginScheduleRunHistory } from './run-history.ts';
import { isDispatchable } from './run-outcome.ts';
import { PluginScheduleRunner } from './runner.ts';
import type { PluginScheduleDeclaration } from './schedule-declaration.ts';
import type { PluginScheduleRecord } from './schedule-record.ts';

export interface PluginScheduleServicePorts {
  readonly clock: Clock;
  /** Answers whether the run has reached whoever runs it. */
  readonly deliver: (ownerId: string, delivery: PluginScheduleDelivery) => boolean;
  readonly log?: (line: string) => void;
  readonly consentGeneration?: (installationId: string) => number;
  readonly instance?: ScheduleInstance;
}

const BACKGROUND = { background: true };

export class PluginScheduleService {
  readonly journal: PluginScheduleJournal;
  readonly election = new PluginScheduleElection();
  readonly history = new PluginScheduleRunHistory();
  readonly runner: PluginScheduleRunner;
  /** True where a plugin's runs must wait, though the window is there. */
  holdBack: ((pluginId: string, ownerId: string) => boolean) | undefined;
  onSettled: ((pluginId: string, outcome: string) => void) | undefined;
  readonly #ports: PluginScheduleServicePorts;
  #cancelTimer: CancelTimer | undefined;
  #isRunning = false;
  /** Something is due that nobody can take now. */
  #isBlocked = false;
  /** Installations whose schedules are to go. One that can't be written down is tried again at the next pass. */
  readonly #forgotten = new Set<string>();

  constructor(ports: PluginScheduleServicePorts, store?: PluginScheduleJournalStore) {
    this.#ports = ports;
    this.journal = new PluginScheduleJournal(store, ports.instance);
    this.runner = new PluginScheduleRunner(this.journal, ports.clock, ports.instance?.id, (closure) => {
      this.history.append(closure.pluginId, closure);
      this.onSettled?.(closure.pluginId, closure.outcome);
    });
  }

  start(): void {
    this.#isRunning = true;
    this.rearm();
  }

  stop(): void {
    this.#isRunning = false;
    this.rearm();
  }

  /** A window announces itself, with the grants of its folders and its project. */
  join(ownerId: string, roots: readonly string[], projectKey: string | null): void {
    const moment = this.#moment();
    const known = this.election.roster(moment).find((candidate) => candidate.ownerId === ownerId);
    if (known && known.projectKey !== projectKey) this.#released(ownerId, this.#now());
    this.election.join(ownerId, roots, moment, projectKey);
    this.#isBlocked = false;
    this.rearm();
  }

  /** Whether this window runs such a schedule now. */
  owns(ownerId: string, wanted: ScheduleEligibility): boolean {
    return this.election.owns(ownerId, wanted, this.#moment());
  }

  /** The window's page has gone, and its runs with it. */
  leave(ownerId: string): void {
    this.#released(ownerId, this.#now());
    this.rearm();
  }

  enable(request: ScheduleEnableRequest): ScheduleWriteResult {
    this.#dropForgotten();
    return this.#rearmed(this.journal.enable(request, this.#now()));
  }

  disable(key: string): ScheduleWriteResult {
    return this.#rearmed(this.journal.disable(key));
  }

  /** A run that is still live changes nothing any more. */
  retire(key: string): void {
    this.journal.drop((record) => record.key === key);
    this.rearm();
  }

  report(runId: string, outcome: PluginScheduleOutcome, code?: string): ScheduleWriteResult {
    // What is owed still, because its plugin did not start, is not tried again at once.
    if (outcome === 'not_started') this.#isBlocked = true;
    return this.#rearmed(this.runner.settle(runId, outcome, this.#now(), code));
  }

  /** Enables a task of the product's own plugin, unless somebody has decided on it before. */
  adoptPregrant(declaration: PluginScheduleDeclaration, intervalMinutes: number, projectKey: string | null): boolean {
    this.#dropForgotten();
    return this.journal.transact(() => {
      const own = ownProject(declaration, projectKey);
      if (this.journal.all().some((record) => isOf(record, declaration) && record.projectKey === own)) return false;
      const decision = { rootGrantId: null, consentGeneration: 0, userGesture: false, productPregrant: true };
      return this.enable({ declaration, intervalMinutes, projectKey: own, ...decision }).outcome === 'written';
    });
  }

  recordOf(declaration: PluginScheduleDeclaration, projectKey: string | null): PluginScheduleRecord | null {
    const own = ownProject(declaration, projectKey);
    const isWanted = (record: PluginScheduleRecord): boolean =>
      isOf(record, declaration) && record.rootGrantId === null && record.projectKey === own;
    return this.journal.all().find(isWanted) ?? null;
  }

  /** Answers how many schedules went. */
  forgetPlugin(pluginId: string): number {
    this.history.forget(pluginId);
    const own = this.journal.all().filter((record) => record.pluginId === pluginId);
    for (const { installationId } of own) this.#forgotten.add(installationId);
    try {
      return this.#dropForgotten();
    } finally {
      // Its last runs were observed as they ended.
      this.history.forget(pluginId);
      this.rearm();
    }
  }

  hasLiveRun(pluginId: string, ownerId: string): boolean {
    return this.runner.live.some((run) => run.pluginId === pluginId && run.ownerId === ownerId);
  }

  /** Only the window that was handed a run may report it. */
  isRunOf(runId: string, ownerId: string): boolean {
    return this.runner.live.some((run) => run.runId === runId && run.ownerId === ownerId);
  }

  /** One pass. Answers how many runs have begun. */
  tick(): number {
    this.#dropForgotten();
    const now = this.#now();
    for (const ownerId of this.election.expire(this.#moment())) this.runner.releaseOwner(ownerId, now);
    this.runner.reapExpired(now);
    this.#isBlocked = false;
    return this.journal.due(now).filter((record) => this.dispatch(record, now)).length;
  }

  /** Offers a due record to its window. */
  dispatch(record: PluginScheduleRecord, now: number): boolean {
    const { key, pluginId, installationId, scopeKey } = record;
    const ownerId = this.election.ownerFor(record, this.#moment());
    if (ownerId === null || this.holdBack?.(pluginId, ownerId)) return this.#blocked();
    const answer = this.runner.dispatch(key, ownerId, now, this.#ports.consentGeneration?.(installationId));
    if (answer.kind === 'refused') return this.#blocked();
    if (answer.kind === 'settled') return false;
    const { token, occurrence, scheduledForMs } = answer;
    const due = scheduledForMs === undefined ? {} : { scheduledForMs };
    const descriptor = { scopeKey, occurrence, runOrdinal: token.runOrdinal, ...due };
    if (this.#ports.deliver(ownerId, { pluginId, token, descriptor })) return true;
    this.runner.releaseOwner(ownerId, now);
    this.#ports.log?.(`[schedule] ${key} could not reach its window`);
    return this.#blocked();
  }

  nextWakeAtMs(now: number): number | null {
    const expiry = this.runner.nextExpiryMs(now);
    const moments = this.journal.all().flatMap((record) => {
      // Another process runs it, and may die of it.
      if (record.state === 'running') return this.runner.isLive(record.key) ? [] : now + PLUGIN_SCHEDULE_MAX_SLEEP_MS;
      if (!isDispatchable(record)) return [];
      const plan = planScheduleOccurrence(record, now);
      return plan.kind === 'idle' ? plan.nextDueAtMs : now;
    });
    const retry = this.#forgotten.size > 0 ? now + PLUGIN_SCHEDULE_BLOCKED_RETRY_MS : null;
    const all = [...moments, ...[expiry, retry].flatMap((moment) => moment ?? [])];
    return all.length === 0 ? null : Math.min(...all);
  }

  rearm(): void {
    this.#cancelTimer?.();
    this.#cancelTimer = undefined;
    if (!this.#isRunning) return;
    const now = this.#now();
    const wakeAtMs = this.nextWakeAtMs(now);
    if (wakeAtMs === null) return;
    const untilDue = Math.min(Math.max(0, wakeAtMs - now), PLUGIN_SCHEDULE_MAX_SLEEP_MS);
    const delay = this.#isBlocked && untilDue === 0 ? PLUGIN_SCHEDULE_BLOCKED_RETRY_MS : untilDue;
    this.#cancelTimer = this.#ports.clock.after(delay, () => this.#fire(), BACKGROUND);
  }

  #fire(): void {
    this.#cancelTimer = undefined;
    try {
      this.tick();
    } catch (error) {
      this.#isBlocked = true;
      this.#ports.log?.(`[schedule] tick failed: ${failureText(error)}`);
    }
    try {
      this.rearm();
    } catch {
      // The journal can't be read now.
      this.#cancelTimer = this.#ports.clock.after(PLUGIN_SCHEDULE_BLOCKED_RETRY_MS, () => this.#fire(), BACKGROUND);
    }
  }

  #dropForgotten(): number {
    let dropped = 0;
    for (const installationId of this.#forgotten) {
      dropped += this.runner.forget(installationId, this.#now());
      this.#forgotten.delete(installationId);
    }
    return dropped;
  }

  #released(ownerId: string, now: number): void {
    this.election.leave(ownerId);
    this.runner.releaseOwner(ownerId, now);
  }

  #rearmed(result: ScheduleWriteResult): ScheduleWriteResult {
    this.rearm();
    return result;
  }

  #blocked(): false {
    this.#isBlocked = true;
    return false;
  }

  #now(): number {
    return this.#ports.clock.now();
  }

  /** By this the windows' leases run: while the machine sleeps, none of them can announce itself. */
  #moment(): number {
    return this.#ports.clock.monotonic();
  }
}

function ownProject({ scope }: PluginScheduleDeclaration, projectKey: string | null): string | null {
  return scope === 'project' ? projectKey : null;
}

function isOf(record: PluginScheduleRecord, declaration: PluginScheduleDeclaration): boolean {
  return (
    record.installationId === declaration.installationId &&
    record.taskId === declaration.taskId &&
    record.declarationDigest === declaration.declarationDigest
  );
}

export interface ScheduleWindow {
  readonly ownerId: string;
  /** Answers whether it went out. */
  readonly send: (delivery: PluginScheduleDelivery) => boolean;
}

/** The host's own. `deliver` comes first: it answers true for the runs that no window's plugin takes. */
export function createPluginScheduleIpcService(
  userData: string,
  instance: ScheduleInstance,
  windows: () => readonly ScheduleWindow[],
  deliver?: PluginScheduleServicePorts['deliver'],
): PluginScheduleService {
  return new PluginScheduleService(
    {
      clock: systemClock,
      instance,
      log: (line) => console.warn(line),
      deliver: (ownerId, delivery) =>
        deliver?.(ownerId, delivery) === true ||
        windows()
          .find((window) => window.ownerId === ownerId)
          ?.send(delivery) === true,
    },
    createPluginScheduleJournalStore(userData),
  );
}
