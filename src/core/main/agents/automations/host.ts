/** Owns the automations of all open projects: what the person has enabled, when it runs, and what came of it. */
import {
  AGENT_AUTOMATION_INSTALLATION,
  AGENT_AUTOMATION_LIMITS as LIMITS,
} from '#contracts/plugin-api/agents/automations/limits.ts';
import type { AgentAutomation } from '#contracts/plugin-api/agents/automations/records.ts';
import type { AgentAutomationRun, AgentAutomationView } from '#contracts/plugin-api/agents/automations/views.ts';
import { createResourceScope, type DefaultResourceScope } from '#core/shared/lifecycle/resource-scope.ts';
import { planScheduleOccurrence } from '../../scheduling/occurrences.ts';
import { isStateKey } from '../../workspace/store/state-directory.ts';
import { readAgentAutomationCatalog, type AgentAutomationEntry } from './catalogue.ts';
import type { AutomationPorts, AutomationScheduleRun } from './contract.ts';
import { automationScheduleDeclaration, automationTaskId } from './declarations.ts';
import { automationDeadline, automationFailureCode, observeAutomationOperation, RESTARTED } from './operation.ts';
import { deliverAutomationOutput } from './outputs.ts';
import type { AutomationConsent } from './store.ts';
import { AgentWakeupOwner } from './wakeups.ts';

/**
 * Brings together the catalogue read from the documents, the consents and history in the store,
 * and the runs under way. A project must have been through reconcile before enable or dispatch can
 * work on it; both then reconcile again, to judge by the documents as they are now. A delivery
 * enters at dispatch, is matched to its consent and goes on in #run, which records the run in the
 * history and reports its end to the scheduler. Whoever must end a run disposes of its scope.
 */
interface ProjectPlaces {
  readonly root: string;
  readonly personalDirectory: string;
}

/**
 * Disposing of the scope ends the run. The catalogue key is there to find all runs of one
 * automation.
 */
interface ActiveRun {
  readonly catalogKey: string;
  readonly scope: DefaultResourceScope;
}

interface ConsentedRun extends ProjectPlaces {
  readonly consent: AutomationConsent;
  readonly entry: AgentAutomationEntry;
}

const DISABLED = 'automation_feature_disabled';
const CHANGED = 'automation_declaration_changed';
const RUN_FAILURE = /^(?:automation|schedule)_[a-z_]+$/;

export class AgentAutomationHost {
  readonly wakeups: AgentWakeupOwner;
  readonly #ports: AutomationPorts;
  /**
   * Replaced as a whole and not edited in place, so a new reading takes effect in one step.
   */
  #catalog: ReadonlyMap<string, AgentAutomationEntry> = new Map();
  /**
   * The folders last given to reconcile. A delivery doesn't carry them, so dispatch looks them up
   * here.
   */
  readonly #projects = new Map<string, ProjectPlaces>();
  /** By run. */
  readonly #active = new Map<string, ActiveRun>();
  #isDisposed = false;

  constructor(ports: AutomationPorts) {
    this.#ports = ports;
    this.wakeups = new AgentWakeupOwner(ports);
    try {
      this.wakeups.restore();
      this.#endAbandonedRuns();
    } catch (error) {
      // A store that can't be read refuses each call, and must not take the sessions with it.
      ports.log?.('automation_wakeup_state_failure', error);
    }
  }

  /** Reads the documents anew. One that has changed no longer runs under what the person agreed to. */
  async reconcile(
    projectKey: string,
    root: string,
    personalDirectory: string,
  ): Promise<readonly AgentAutomationView[]> {
    const { store, scheduler, changed } = this.#ports;
    const assertOpen = (): void => {
      if (this.#isDisposed || !isStateKey(projectKey)) throw new Error('automation_project_invalid');
    };
    assertOpen();
    this.#projects.set(projectKey, { root, personalDirectory });
    const entries = await readAgentAutomationCatalog(projectKey, root, personalDirectory);
    // The host may have been disposed of during the read. Without this second check the emptied
    // catalogue would fill up again.
    assertOpen();
    // Taken after the read, so that what another project's reconcile has stored meanwhile is not
    // lost.
    const others = [...this.#catalog].filter(([, entry]) => entry.projectKey !== projectKey);
    this.#catalog = new Map([...others, ...entries.map((entry) => [entry.key, entry] as const)]);

    const isOff = this.#isOff(projectKey);
    const stopped: AutomationConsent[] = [];
    store.change((state) => {
      const consents = state.consents.map((consent): AutomationConsent => {
        if (consent.projectKey !== projectKey || !consent.enabled) return consent;
        // A document that is gone or invalid has no digest, so its consent ends just as that of a
        // changed one does.
        const isSame = this.#catalog.get(consent.catalogKey)?.view.digest === consent.digest;
        if (!isOff && isSame) return consent;
        stopped.push(consent);
        const { scheduleKey, ...rest } = consent;
        // Where the project is switched off, the key stays with the consent, and a later enable or
        // disable can still find the schedule. After a change of the document it is dropped.
        return { ...rest, enabled: false, ...(isOff && scheduleKey !== undefined && { scheduleKey }) };
      });
      return stopped.length === 0 ? state : { ...state, consents };
    });
    // This comes after the store's change. If that throws, no run is stopped and no schedule
    // retired for a consent that is still stored as enabled.
    for (const { catalogKey, scheduleKey } of stopped) {
      this.#stopRuns(catalogKey);
      if (scheduleKey !== undefined) scheduler.retire(scheduleKey);
    }
    if (stopped.length > 0) changed(projectKey);
    if (isOff) this.wakeups.disableProject(projectKey);
    return this.list(projectKey);
  }

  list(projectKey: string): readonly AgentAutomationView[] {
    const { consents } = this.#ports.store.snapshot();
    return [...this.#catalog.values()]
      .filter((entry) => entry.projectKey === projectKey)
      .map(({ key, view }) =>
        structuredClone(
          this.#shown(
            view,
            consents.find(({ catalogKey }) => catalogKey === key),
          ),
        ),
      );
  }

  review(projectKey: string, id: string): AgentAutomationView {
    const view = this.list(projectKey).find((each) => each.id === id);
    if (!view) throw new Error('automation_not_found');
    return view;
  }

  /** Only after the person has agreed, in the host's own question, to exactly this definition. */
  async enable(projectKey: string, id: string, digest: string): Promise<AgentAutomationView> {
    const { scheduler, changed } = this.#ports;
    if (this.#isOff(projectKey)) throw new Error(DISABLED);
    const places = this.#projects.get(projectKey);
    if (!places) throw new Error('automation_project_unavailable');
    // The digest that the person agreed to must be compared with the file as it is now, not as it
    // was when the question was put.
    await this.reconcile(projectKey, places.root, places.personalDirectory);
    const { key, view } = this.#entry(projectKey, id);
    const definition = view.automation;
    if (!definition || view.digest !== digest) throw new Error('automation_review_stale');

    const previous = this.#consentOf(key);
    // The old runs are told to end and the old schedule is retired before the new consent is
    // stored, even if the definition is the same.
    this.#stopRuns(key);
    if (previous?.scheduleKey !== undefined) scheduler.retire(previous.scheduleKey);
    const consent: AutomationConsent = { catalogKey: key, projectKey, definition, digest, enabled: true };
    // Stored without a schedule key at first. A run delivered before the key is added does not
    // match in dispatch and is not started.
    this.#putConsent(consent);
    const scheduleKey = this.#enableSchedule(consent);
    try {
      this.#putConsent({ ...consent, scheduleKey });
    } catch (error) {
      // The store does not hold the key then, and later calls could not find the schedule through
      // the consent.
      scheduler.disable(scheduleKey);
      throw error;
    }
    changed(projectKey);
    return this.review(projectKey, id);
  }

  async disable(projectKey: string, id: string): Promise<void> {
    const { scheduler, changed } = this.#ports;
    const { key } = this.#entry(projectKey, id);
    const consent = this.#consentOf(key);
    if (!consent) return;
    const { scheduleKey } = consent;
    // The schedule goes first. If the runs were ended first, it could start another one while they
    // are waited for.
    const disabled = scheduleKey === undefined ? null : scheduler.disable(scheduleKey);
    await Promise.allSettled(this.#runsOf(key).map(({ scope }) => scope.dispose()));

    // Somebody may have enabled it anew while its runs ended.
    if (JSON.stringify(this.#consentOf(key)) !== JSON.stringify(consent)) return;
    // The revision shows whether the schedule was written again during the wait. If disable wrote
    // revision 7 and the journal now has 8, the newer decision stands and the consent is left
    // alone.
    const current = scheduleKey === undefined ? undefined : scheduler.journal.get(scheduleKey);
    if (disabled?.outcome === 'written' && current?.revision !== disabled.record.revision) return;
    this.#putConsent({ ...consent, enabled: false });
    if (scheduleKey !== undefined) scheduler.retire(scheduleKey);
    changed(projectKey);
  }

  history(projectKey: string): readonly AgentAutomationRun[] {
    return this.#ports.store.snapshot().history.filter((run) => run.projectKey === projectKey);
  }

  /** False for a run that is a plugin's. */
  async dispatch(ownerId: string, run: AutomationScheduleRun): Promise<boolean> {
    const { scheduler, log } = this.#ports;
    const { installationId, taskId, runId, declarationDigest, recordKey } = run.token;
    if (installationId !== AGENT_AUTOMATION_INSTALLATION) return false;
    // Wake-ups share the installation id with automations, so their owner is asked before the task
    // id is looked at.
    if (this.wakeups.dispatch(ownerId, run)) return true;
    if (!taskId.startsWith('automation-')) return false;

    // Used before and after reconcile, which may have disabled the consent in between. The first
    // answer serves only to find the project.
    const find = (): AutomationConsent | undefined =>
      this.#ports.store.snapshot().consents.find(({ catalogKey }) => automationTaskId(catalogKey) === taskId);
    const { projectKey = '' } = find() ?? {};
    const places = this.#projects.get(projectKey);
    if (places) await this.reconcile(projectKey, places.root, places.personalDirectory);
    const consent = find();
    const entry = consent && this.#catalog.get(consent.catalogKey);
    // The document, the consent and the delivered run must all carry one digest. The schedule key
    // must match too, so a run of a schedule that has since been replaced is refused even where
    // the definition is the same.
    const isSame =
      consent?.enabled === true &&
      entry?.view.automation !== undefined &&
      entry.view.digest === declarationDigest &&
      consent.digest === declarationDigest &&
      consent.scheduleKey === recordKey;
    if (!places || !entry || !isSame) {
      // The answer is still true: the run belongs here and has been reported, so no one else
      // should take it.
      scheduler.report(runId, 'not_started', CHANGED);
      return true;
    }
    const scope = createResourceScope(`main:automation-run:${runId}`);
    // Registered before the run begins, so that disable, reconcile and dispose can reach it from
    // its first step.
    this.#active.set(runId, { catalogKey: consent.catalogKey, scope });
    // Not awaited, so dispatch answers while the run goes on. Failures of the work end within
    // #run; what arrives here is, for example, a store that could not be written while such a
    // failure was being recorded.
    this.#run(ownerId, { consent, entry, ...places }, run, scope).catch((error: unknown) =>
      log?.('automation_run_state_failure', error),
    );
    return true;
  }

  async dispose(): Promise<void> {
    if (this.#isDisposed) return;
    // Set before the first wait, so that a second call returns at once and a reconcile under way
    // stops at its next check.
    this.#isDisposed = true;
    await Promise.allSettled([...this.#active.values()].map(({ scope }) => scope.dispose()));
    await this.wakeups.dispose();
    this.#active.clear();
    this.#projects.clear();
    this.#catalog = new Map();
  }

  async #run(
    ownerId: string,
    { consent, entry, root }: ConsentedRun,
    { token, descriptor }: AutomationScheduleRun,
    scope: DefaultResourceScope,
  ): Promise<void> {
    const { scheduler, execute, outputs, now, changed } = this.#ports;
    const { runId, recordKey, expiresAtMs } = token;
    const { projectKey, definition } = consent;
    const { scheduledForMs } = descriptor;
    // The time left, not the full allowance: a token that expires at 90000 and is taken up at
    // 30000 leaves 60000 milliseconds.
    const deadline = automationDeadline(scope, expiresAtMs - now());
    let row: AgentAutomationRun = {
      id: runId,
      projectKey,
      automationId: entry.view.id,
      outcome: 'running',
      coalesced: this.#coalesced(recordKey),
      ...(scheduledForMs !== undefined && { scheduledForMs }),
    };
    // Stores the whole row each time, so a later write keeps what earlier ones have set.
    const write = (change: Partial<AgentAutomationRun>): void => {
      row = { ...row, ...change };
      this.#putRun(row);
    };
    try {
      // Stores the run as running before the work begins. If the process ends midway, the next
      // start finds this row and closes it.
      write({});
      changed(projectKey);
      // The definition is taken from the consent and not from the catalogue: what runs is what the
      // person agreed to.
      const request = { projectKey, root, automation: definition, source: 'automation', runId } as const;
      const result = await observeAutomationOperation(scope, (signal) => execute(ownerId, { ...request, signal }));
      const { taskId, outcome, code = 'automation_execution_failed' } = result;
      // Kept in the row at once, so that the task can also be found from a run whose output could
      // not be delivered.
      row = { ...row, taskId };
      if (outcome !== 'succeeded') {
        write({ outcome, code });
        scheduler.report(runId, outcome, code);
        return;
      }
      // Part of the run: if the delivery fails, the run is recorded as failed although the task
      // itself succeeded.
      const destination = await observeAutomationOperation(scope, (signal) =>
        deliverAutomationOutput(outputs, ownerId, { projectKey, root }, definition, result, signal),
      );
      write({ outcome: 'succeeded', destination });
      scheduler.report(runId, 'succeeded');
    } catch (error) {
      // Once the deadline is over, it decides both code and outcome, whatever the error says.
      const isExpired = deadline.isOver();
      const code = isExpired
        ? 'automation_deadline'
        : automationFailureCode(error, 'automation_execution_failed', RUN_FAILURE);
      // Only the scheduler is told "aborted". The history records such a run as failed.
      const aborted = scope.signal.aborted ? 'aborted' : 'failed';
      write({ outcome: isExpired ? 'outcome_unknown' : 'failed', code });
      scheduler.report(runId, isExpired ? 'outcome_unknown' : aborted, code);
    } finally {
      deadline.lift();
      this.#active.delete(runId);
      // It may be waited for by the one who ends this run.
      scope.dispose().catch(() => undefined);
      changed(projectKey);
    }
  }

  /**
   * Lays consent and schedule over the view; the first case that fits decides. The digests are
   * compared before the consent's switch, because reconcile has already disabled a changed
   * automation and the person should still see how it differs from what they agreed to.
   */
  #shown(view: AgentAutomationView, consent: AutomationConsent | undefined): AgentAutomationView {
    if (!view.automation || !consent) return view;
    if (consent.digest !== view.digest) {
      const diff = { before: shownDefinition(consent.definition), after: shownDefinition(view.automation) };
      return { ...view, reason: CHANGED, diff };
    }
    if (!consent.enabled || consent.scheduleKey === undefined) return view;
    const schedule = this.#ports.scheduler.journal.get(consent.scheduleKey);
    // The consent says enabled, but the journal has no record to take a state from.
    if (!schedule) return { ...view, status: 'unavailable' };
    const { state: status, pauseCode } = schedule;
    const plan = planScheduleOccurrence(schedule, this.#ports.now());
    return {
      ...view,
      status,
      ...(pauseCode !== null && { reason: pauseCode }),
      ...(plan.kind === 'idle' && { nextDueAt: plan.nextDueAtMs }),
    };
  }

  /** At the start nothing runs here. What another process runs has a schedule that says so. */
  #endAbandonedRuns(): void {
    const { store, scheduler } = this.#ports;
    const runsElsewhere = ({ projectKey, automationId }: AgentAutomationRun): boolean => {
      // The automation id is a view id such as "project:nightly", so with the project key before
      // it, it forms the catalogue key.
      const { scheduleKey } = this.#consentOf(`${projectKey}:${automationId}`) ?? {};
      return scheduleKey !== undefined && scheduler.journal.get(scheduleKey)?.state === 'running';
    };
    const abandoned = store.snapshot().history.filter((run) => run.outcome === 'running' && !runsElsewhere(run));
    if (abandoned.length === 0) return;
    const ids = new Set(abandoned.map(({ id }) => id));
    store.change((state) => ({
      ...state,
      history: state.history.map((run) =>
        ids.has(run.id) ? { ...run, outcome: 'outcome_unknown', code: RESTARTED } : run,
      ),
    }));
  }

  #isOff(projectKey: string): boolean {
    // Only a plain false counts. Where no switch was given at all, the project is not off.
    return this.#ports.enabled?.(projectKey) === false;
  }

  #entry(projectKey: string, id: string): AgentAutomationEntry {
    const entry = this.#catalog.get(`${projectKey}:${id}`);
    if (!entry) throw new Error('automation_not_found');
    return entry;
  }

  #consentOf(catalogKey: string): AutomationConsent | undefined {
    return this.#ports.store.snapshot().consents.find((consent) => consent.catalogKey === catalogKey);
  }

  #putConsent(consent: AutomationConsent): void {
    // Replaces the consent under the same key, so that an automation has at most one.
    this.#ports.store.change((state) => ({
      ...state,
      consents: [...state.consents.filter(({ catalogKey }) => catalogKey !== consent.catalogKey), consent],
    }));
  }

  #putRun(run: AgentAutomationRun): void {
    // A run that is written again moves to the end and counts as the newest. The cut is made from
    // the front: with room for three, a, b, c and a new d leave b, c, d.
    this.#ports.store.change((state) => ({
      ...state,
      history: [...state.history.filter(({ id }) => id !== run.id), run].slice(-LIMITS.history),
    }));
  }

  /** Answers the schedule's key. What can't be scheduled is not enabled. */
  #enableSchedule(consent: AutomationConsent): string {
    const declaration = automationScheduleDeclaration(consent.catalogKey, consent.definition);
    const result = this.#ports.scheduler.enable({
      declaration,
      intervalMinutes: declaration.intervalMinutes.suggested,
      projectKey: consent.projectKey,
      rootGrantId: null,
      consentGeneration: 0,
      userGesture: true,
    });
    if (result.outcome === 'written') return result.record.key;
    // The caller has already stored the consent as enabled, which must be taken back before the
    // error goes on.
    this.#putConsent({ ...consent, enabled: false });
    throw new Error(result.outcome === 'refused' ? result.code : 'automation_schedule_conflict');
  }

  /** Missed occurrences that the run stands for. */
  #coalesced(recordKey: string): number {
    const record = this.#ports.scheduler.journal.get(recordKey);
    const plan = record && planScheduleOccurrence(record, this.#ports.now());
    // A missing record, or a plan that has no run due, counts as no missed occurrence.
    return plan?.kind === 'run' ? plan.coalesced : 0;
  }

  #runsOf(catalogKey: string): readonly ActiveRun[] {
    // A new array, so runs can leave the map while a caller walks through the result.
    return [...this.#active.values()].filter((run) => run.catalogKey === catalogKey);
  }

  #stopRuns(catalogKey: string): void {
    // Does not wait for the runs to end; each removes itself from the active ones when it is over.
    for (const { scope } of this.#runsOf(catalogKey)) scope.dispose().catch(() => undefined);
  }
}

function shownDefinition(definition: AgentAutomation): string {
  // The indentation puts each member on its own line, so that before and after can be compared
  // line by line.
  return JSON.stringify(definition, null, 2);
}
