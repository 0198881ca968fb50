/** Agents ask to be woken: each wake-up is a task that the schedules run once, also after a restart. */
import { isAutomationTaskId } from '#contracts/plugin-api/agents/automation-validators.ts';
import {
  AGENT_AUTOMATION_INSTALLATION,
  AGENT_AUTOMATION_LIMITS as LIMITS,
} from '#contracts/plugin-api/agents/automations/limits.ts';
import {
  isScheduleWakeupInput,
  type AutomationSessionIdentity,
  type ScheduleWakeupInput,
} from '#contracts/plugin-api/agents/automations/records.ts';
import type { AgentWakeupRecord } from '#contracts/plugin-api/agents/automations/views.ts';
import { createResourceScope, type DefaultResourceScope } from '#core/shared/lifecycle/resource-scope.ts';
import { isStateKey } from '../../workspace/store/state-directory.ts';
import type { AutomationPorts, AutomationScheduleRun } from './contract.ts';
import { wakeupScheduleDeclaration } from './declarations.ts';
import { automationDeadline, automationFailureCode, observeAutomationOperation, RESTARTED } from './operation.ts';

type WakeupState = AgentWakeupRecord['state'];

const DISABLED = 'automation_feature_disabled';

/**
 * Live wake-ups count against the limit and can be cancelled; the others are kept as a record and
 * make room when it is needed.
 */
function isLive({ state }: AgentWakeupRecord): boolean {
  return state === 'scheduled' || state === 'running';
}

/**
 * A wake-up lives in two places, as a record in the store and as a schedule that fires it, joined
 * by scheduleKey. Scheduling creates both, dispatch starts the continuation when the schedule
 * fires, and the run writes its end to both. The methods keep the two in step, and restore mends
 * what a restart left apart.
 */
export class AgentWakeupOwner {
  readonly #ports: AutomationPorts;
  /** The continuations that run here, by wake-up. */
  readonly #active = new Map<string, { readonly scope: DefaultResourceScope; readonly ended: Promise<void> }>();

  constructor(ports: AutomationPorts) {
    this.#ports = ports;
  }

  list(projectKey: string, taskId?: string): readonly AgentWakeupRecord[] {
    return this.#ports.store
      .snapshot()
      .wakeups.filter((wakeup) => wakeup.projectKey === projectKey)
      .filter((wakeup) => taskId === undefined || wakeup.taskId === taskId);
  }

  schedule(
    projectKey: string,
    taskId: string,
    input: ScheduleWakeupInput,
    session?: AutomationSessionIdentity,
  ): AgentWakeupRecord {
    const { store, scheduler, now, changed } = this.#ports;
    if (this.#isOff(projectKey)) throw new Error(DISABLED);
    if (!isStateKey(projectKey) || !isAutomationTaskId(taskId) || !isScheduleWakeupInput(input)) {
      throw new Error('automation_wakeup_invalid');
    }
    const { delaySeconds, reason, prompt } = input;
    const asked: AgentWakeupRecord = {
      id: `wakeup-${crypto.randomUUID()}`,
      taskId,
      projectKey,
      atMs: now() + delaySeconds * 1000,
      reason,
      prompt,
      state: 'scheduled',
      ...(session && { session: structuredClone(session) }),
    };
    // Declared outside the change, so that the error path can see whether a schedule was already
    // enabled for it.
    let wakeup = asked;
    let dropped: readonly AgentWakeupRecord[] = [];
    try {
      store.change((state) => {
        const live = state.wakeups.filter(isLive);
        if (live.length >= LIMITS.wakeups) throw new Error('automation_wakeup_budget');
        // Enabled inside the change, so that record and key are stored together; a refusal throws
        // and leaves the store as it was.
        wakeup = { ...asked, scheduleKey: this.#enableSchedule(asked) };
        const finished = state.wakeups.filter((each) => !isLive(each));
        // Makes room for the new one. With a limit of 10, 6 live and 5 finished, 10 - 6 - 1 = 3
        // finished may stay, so the 2 at the front are dropped and the list ends at 10.
        const excess = Math.max(0, finished.length - (LIMITS.wakeups - live.length - 1));
        dropped = finished.slice(0, excess);
        return { ...state, wakeups: [...finished.slice(excess), ...live, wakeup] };
      });
    } catch (error) {
      // If the write failed after enabling, the wake-up has its key and the schedule is retired
      // again. If it failed earlier there is no key, and this does nothing.
      this.#retire(wakeup);
      throw error;
    }
    // Waits for the write to succeed; otherwise records still in the store would lose their
    // schedules.
    for (const each of dropped) if (each.scheduleKey !== undefined) scheduler.retire(each.scheduleKey);
    changed(projectKey);
    return structuredClone(wakeup);
  }

  async cancel(projectKey: string, id: string): Promise<void> {
    const wakeup = this.list(projectKey).find((each) => each.id === id);
    if (!wakeup) throw new Error('automation_wakeup_not_found');
    // One that has already ended keeps its outcome, and cancelling it is no error.
    if (!isLive(wakeup)) return;
    // Comes before the waits below, so that the schedule is not left enabled while the run winds
    // down.
    if (wakeup.scheduleKey !== undefined) this.#ports.scheduler.disable(wakeup.scheduleKey);
    // The run that ends now writes first, and this stays.
    const active = this.#active.get(id);
    // Just runs of this process are in the map. One that runs elsewhere is marked below, and its
    // own finish leaves the mark alone.
    await active?.scope.dispose();
    await active?.ended;
    this.#write(id, (each) => ({ ...each, state: 'cancelled' }));
    this.#retire(wakeup);
    this.#ports.changed(projectKey);
  }

  /** Brings the wake-ups and their schedules back together, once at the start. */
  restore(): void {
    const { store, scheduler } = this.#ports;
    // One call of disableProject deals with the whole project, so its other wake-ups in this
    // snapshot are skipped.
    const off = new Set<string>();
    for (const wakeup of store.snapshot().wakeups) {
      const { id, projectKey, state, scheduleKey } = wakeup;
      if (this.#isOff(projectKey)) {
        if (!off.has(projectKey)) this.disableProject(projectKey);
        off.add(projectKey);
        continue;
      }
      const schedule = scheduleKey === undefined ? undefined : scheduler.journal.get(scheduleKey);
      // Another process of the profile is at it.
      if (schedule?.state === 'running') continue;
      if (state !== 'scheduled') {
        // Running in the store without a running schedule means that the application ended in the
        // middle, and nobody can tell how far the task came.
        if (state === 'running') this.#finish(id, 'outcome_unknown', RESTARTED);
        if (schedule) scheduler.retire(schedule.key);
      } else if (schedule?.state === 'paused') {
        this.#finish(id, 'outcome_unknown', RESTARTED);
      } else if (!schedule || schedule.state === 'disabled' || schedule.state === 'unavailable') {
        try {
          const key = this.#enableSchedule(wakeup);
          // The key has to be stored, because dispatch turns away a run whose record key differs
          // from it.
          this.#write(id, (each) => ({ ...each, scheduleKey: key }));
        } catch (error) {
          // Marked as failed instead of throwing, so that one wake-up does not keep the rest from
          // being restored.
          this.#finish(id, 'failed', error instanceof Error ? error.message : 'automation_schedule_conflict');
        }
      }
    }
  }

  /** False when the run is no wake-up's. */
  dispatch(ownerId: string, { token }: AutomationScheduleRun): boolean {
    const { store, scheduler, log } = this.#ports;
    const { installationId, taskId: id, runId, recordKey, expiresAtMs } = token;
    if (installationId !== AGENT_AUTOMATION_INSTALLATION || !id.startsWith('wakeup-')) return false;
    const wakeup = store.snapshot().wakeups.find((each) => each.id === id);
    if (wakeup && this.#isOff(wakeup.projectKey)) {
      this.disableProject(wakeup.projectKey);
      scheduler.report(runId, 'not_started', DISABLED);
    } else if (wakeup?.state !== 'scheduled' || wakeup.scheduleKey !== recordKey) {
      scheduler.report(runId, 'not_started', 'automation_wakeup_not_scheduled');
    } else {
      const scope = createResourceScope(`main:agent-${id}`);
      // A failure to write the state goes to the log and not to those who wait for the end, such
      // as cancel.
      const ended = this.#run(ownerId, wakeup, runId, expiresAtMs, scope).catch((error: unknown) =>
        log?.('automation_wakeup_state_failure', error),
      );
      this.#active.set(id, { scope, ended });
    }
    return true;
  }

  disableProject(projectKey: string): void {
    const { store, changed, log } = this.#ports;
    const live = this.list(projectKey).filter(isLive);
    if (live.length === 0) return;
    for (const wakeup of live) {
      this.#retire(wakeup);
      this.#active
        .get(wakeup.id)
        ?.scope.dispose()
        .catch((error: unknown) => log?.('automation_wakeup_cleanup_failed', error));
    }
    // There is no wait between the aborts above and this write, so the records are cancelled
    // before the ended runs get to handle their errors, and their finish then leaves them alone.
    // Liveness is tested again because the newest state may differ from the list read above.
    store.change((state) => ({
      ...state,
      wakeups: state.wakeups.map((wakeup) =>
        wakeup.projectKey === projectKey && isLive(wakeup) ? { ...wakeup, state: 'cancelled', code: DISABLED } : wakeup,
      ),
    }));
    changed(projectKey);
  }

  async dispose(): Promise<void> {
    const runs = [...this.#active.values()];
    this.#active.clear();
    // Waits for each run even if another one's cleanup fails.
    await Promise.allSettled(runs.flatMap(({ scope, ended }) => [scope.dispose(), ended]));
  }

  async #run(
    ownerId: string,
    { id, projectKey, taskId, reason, prompt, session }: AgentWakeupRecord,
    runId: string,
    expiresAtMs: number,
    scope: DefaultResourceScope,
  ): Promise<void> {
    const { scheduler, continueTask, now, changed } = this.#ports;
    // An expiry that has already passed gives a delay of zero and ends the scope almost at once.
    const deadline = automationDeadline(scope, expiresAtMs - now());
    try {
      // Written before the task begins, so that after a crash restore finds it running and does
      // not run it a second time.
      this.#finish(id, 'running');
      await observeAutomationOperation(scope, (signal) =>
        continueTask(ownerId, { projectKey, taskId, wakeupId: id, reason, prompt, session, signal }),
      );
      if (scope.signal.aborted) throw new Error('automation_wakeup_cancelled');
      this.#finish(id, 'completed');
      scheduler.report(runId, 'succeeded');
    } catch (error) {
      // The deadline ends the scope too, so the error alone looks like a cancellation. After a
      // timeout the outcome is unknown, as the task may have done its work.
      const isExpired = deadline.isOver();
      const code = isExpired ? 'automation_deadline' : automationFailureCode(error, 'automation_wakeup_failed');
      // Just the scheduler's report tells an abort from a failure; the wake-up's own state is
      // failed in both cases.
      const aborted = scope.signal.aborted ? 'aborted' : 'failed';
      this.#finish(id, isExpired ? 'outcome_unknown' : 'failed', code);
      scheduler.report(runId, isExpired ? 'outcome_unknown' : aborted, code);
    } finally {
      deadline.lift();
      this.#active.delete(id);
      // It may be waited for by the one who ends this run.
      scope.dispose().catch(() => undefined);
      // Read again, since the record may have changed during the run. One that still says
      // scheduled keeps its schedule.
      const current = this.#find(id);
      if (current && current.state !== 'scheduled') this.#retire(current);
      changed(projectKey);
    }
  }

  #isOff(projectKey: string): boolean {
    // Just an explicit false switches a project off; without the port it counts as on.
    return this.#ports.enabled?.(projectKey) === false;
  }

  #find(id: string): AgentWakeupRecord | undefined {
    return this.#ports.store.snapshot().wakeups.find((wakeup) => wakeup.id === id);
  }

  #retire({ scheduleKey }: AgentWakeupRecord): void {
    if (scheduleKey !== undefined) this.#ports.scheduler.retire(scheduleKey);
  }

  /** Answers the schedule's key. */
  #enableSchedule(wakeup: AgentWakeupRecord): string {
    const written = this.#ports.scheduler.enable({
      declaration: wakeupScheduleDeclaration(wakeup),
      intervalMinutes: 1,
      projectKey: wakeup.projectKey,
      rootGrantId: null,
      consentGeneration: 0,
      userGesture: true,
    });
    // A refusal passes on its own code, and any other outcome is reported as a conflict.
    if (written.outcome === 'written') return written.record.key;
    throw new Error(written.outcome === 'refused' ? written.code : 'automation_schedule_conflict');
  }

  /** A wake-up that was cancelled meanwhile, perhaps in another window, stays so. */
  #finish(id: string, state: WakeupState, code?: string): void {
    this.#write(id, (wakeup) =>
      wakeup.state === 'cancelled' ? wakeup : { ...wakeup, state, ...(code !== undefined && { code }) },
    );
  }

  #write(id: string, change: (wakeup: AgentWakeupRecord) => AgentWakeupRecord): void {
    this.#ports.store.change((state) => {
      const wakeups = state.wakeups.map((wakeup) => (wakeup.id === id ? change(wakeup) : wakeup));
      // Returns the same state object when no record changed, as with an unknown id or a cancelled
      // wake-up, which tells the store to write nothing. For this to work, change must return the
      // record itself when it leaves it alone.
      return wakeups.every((wakeup, at) => wakeup === state.wakeups[at]) ? state : { ...state, wakeups };
    });
  }
}
