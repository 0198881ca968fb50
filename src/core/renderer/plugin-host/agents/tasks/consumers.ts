import { agentTaskConsentIssue, type AgentTaskConsent } from '#contracts/plugin-api/agents/tasks/consent.ts';
import { refuseTaskIngress, type AgentTaskConsumer } from './contract.ts';
import type { AgentTaskOperation } from './ingress-rows.ts';

interface Registered {
  readonly consumer: AgentTaskConsumer;
  consent: AgentTaskConsent | null;
  isWatching: boolean;
  /**
   * While the host is asked again what the person allows, a watch is closed. Undefined when none was open; else the
   * tasks whose changes it has missed.
   */
  missed?: Set<string> | undefined;
}

/** The plugins of a window that work with agent tasks, and what each of them may do now. */
export class AgentTaskConsumers {
  readonly #registered = new Map<string, Registered>();

  get(pluginId: string): AgentTaskConsumer | undefined {
    return this.#registered.get(pluginId)?.consumer;
  }

  /** In the order of registration. */
  all(): AgentTaskConsumer[] {
    return [...this.#registered.values()].map(({ consumer }) => consumer);
  }

  add(consumer: AgentTaskConsumer): void {
    this.#registered.set(consumer.pluginId, { consumer, consent: consumer.consent, isWatching: false });
  }

  remove({ pluginId }: AgentTaskConsumer): void {
    this.#registered.delete(pluginId);
  }

  /** Asked before any ref or task is looked at, so that two refusals never tell whether a task exists. */
  consumerFor(pluginId: string, operation: AgentTaskOperation): AgentTaskConsumer {
    const registered = this.#registered.get(pluginId) ?? refuseTaskIngress('task_access_undeclared');
    const issue = issueOf(registered, operation);
    return issue === null ? registered.consumer : refuseTaskIngress(issue);
  }

  allows(pluginId: string, operation: AgentTaskOperation): boolean {
    const registered = this.#registered.get(pluginId);
    return registered !== undefined && issueOf(registered, operation) === null;
  }

  consentGeneration(pluginId: string): number {
    return this.#registered.get(pluginId)?.consent?.generation ?? -1;
  }

  setConsent(pluginId: string, consent: AgentTaskConsent | null): void {
    const registered = this.#registered.get(pluginId);
    if (registered) registered.consent = consent;
  }

  /** Whether it also reaches the tasks that others share with the profile. */
  hasProfileReach(pluginId: string): boolean {
    const { consumer, consent } = this.#registered.get(pluginId) ?? {};
    return consumer?.access.scope === 'shared-profile' && consent?.sharedProfile === true;
  }

  isWatching(pluginId: string): boolean {
    return this.#registered.get(pluginId)?.isWatching ?? false;
  }

  isPaused(pluginId: string): boolean {
    return this.#registered.get(pluginId)?.missed !== undefined;
  }

  setWatching(pluginId: string, isWatching: boolean): void {
    const registered = this.#registered.get(pluginId);
    if (!registered) return;
    registered.isWatching = isWatching;
    registered.missed = undefined;
  }

  /** Closes the watch until `resumeWatch`. */
  pauseWatch(pluginId: string, heldTasks: Iterable<string>): void {
    const registered = this.#registered.get(pluginId);
    if (!registered?.isWatching) return;
    registered.isWatching = false;
    registered.missed = new Set(heldTasks);
  }

  /** Notes a change for the plugins whose watch is paused. */
  changed(taskId: string): void {
    for (const { missed } of this.#registered.values()) missed?.add(taskId);
  }

  /** Opens a paused watch again, and answers what it has missed. */
  resumeWatch(pluginId: string): ReadonlySet<string> {
    const missed = this.#registered.get(pluginId)?.missed;
    if (missed) this.setWatching(pluginId, true);
    return missed ?? new Set();
  }
}

function issueOf({ consumer: { access }, consent }: Registered, operation: AgentTaskOperation): string | null {
  if (!access.operations.includes(operation)) return 'task_operation_undeclared';
  return agentTaskConsentIssue(consent, access, operation);
}
