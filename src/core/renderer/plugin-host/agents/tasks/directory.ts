import { agentTaskAclEntryFor, AGENT_TASK_PROFILE_PRINCIPAL } from '#contracts/plugin-api/agents/tasks/access-list.ts';
import type { AgentTaskConsent } from '#contracts/plugin-api/agents/tasks/consent.ts';
import type { DurableAgentTaskEntry } from '#contracts/plugin-api/agents/tasks/durable-tasks.ts';
import {
  agentTaskRecordPrincipalRoleIssue,
  agentTaskRecordRoleIssue,
  type AgentTaskRecordMutation,
} from '#contracts/plugin-api/agents/tasks/authority.ts';
import type { AgentTaskRef } from '#contracts/plugin-api/agents/refs.ts';
import { AGENT_TASK_LIMITS } from '#contracts/plugin-api/agents/tasks/requests.ts';
import { systemClock, type Clock } from '#core/shared/lifecycle/clock.ts';
import type { Subscription } from '#core/shared/lifecycle/scoped-event-emitter.ts';
import { AgentTaskAttemptAdmissions } from './attempts.ts';
import { AgentTaskConsumers } from './consumers.ts';
import {
  refuseTaskIngress,
  type AgentTaskConsumer,
  type AgentTaskDurableStore,
  type AgentTaskEvent,
  type AgentTaskRecord,
  type AgentTaskRefPayload,
  type AgentTaskSummary,
} from './contract.ts';
import { AgentTaskFilings } from './filings.ts';
import type { AgentTaskOperation } from './ingress-rows.ts';
import { AgentTaskLists } from './lists.ts';
import { AgentTaskProfileRefs } from './profile-refs.ts';
import { AgentTaskRecordRegistry, closeAgentTaskRef, endedTasks } from './records.ts';
import { AgentTaskStartGrants } from './start-grants.ts';

/** Who works with which agent tasks of a window, and hears of their changes. `AgentTaskIngress` is what others use. */
export abstract class AgentTaskDirectory {
  readonly starts: AgentTaskStartGrants;
  readonly tasks: AgentTaskRecordRegistry;
  readonly attempts: AgentTaskAttemptAdmissions;
  readonly profileRefs = new AgentTaskProfileRefs();
  /** The store's first answer has been adopted. */
  readonly ready: Promise<void>;
  protected readonly clock: Clock;
  protected readonly consumers = new AgentTaskConsumers();
  protected readonly filings: AgentTaskFilings;
  protected readonly lists = new AgentTaskLists();

  constructor(durable: AgentTaskDurableStore | null = null, clock: Clock = systemClock) {
    this.clock = clock;
    this.starts = new AgentTaskStartGrants(() => clock.now());
    this.filings = new AgentTaskFilings(clock);
    this.attempts = new AgentTaskAttemptAdmissions(clock, (pluginId, event) => {
      const consumer = this.consumers.get(pluginId);
      if (consumer) post(consumer, event);
    });
    this.tasks = new AgentTaskRecordRegistry(durable);
    this.tasks.retire = (record) => this.retireCreatorRef(record);
    this.tasks.dropped = (record) => this.#forget(record, 'task_ingress_declined');
    durable?.onChanged?.((entries) => this.refresh(entries));
    this.ready = Promise.resolve(durable?.ready).then((entries) => entries && this.refresh(entries));
  }

  registerConsumer(consumer: AgentTaskConsumer): Subscription {
    const { pluginId } = consumer;
    const earlier = this.consumers.get(pluginId);
    if (earlier) this.evict(earlier);
    this.consumers.add(consumer);
    try {
      if (this.tasks.persistent) this.tasks.restore(consumer);
    } catch (error) {
      this.consumers.remove(consumer);
      throw error;
    }
    return {
      dispose: () => {
        if (this.consumers.get(pluginId) !== consumer) return;
        this.evict(consumer);
        this.starts.dropPlugin(pluginId);
        this.consumers.remove(consumer);
      },
    };
  }

  /**
   * Ends at once what the person no longer allows. `pending`: the host is being asked, and its answer follows. Until
   * then the plugin hears and reaches nothing; what it has missed it is told afterwards.
   */
  setConsent(pluginId: string, consent: AgentTaskConsent | null, pending = false): void {
    const { consumers } = this;
    const consumer = consumers.get(pluginId);
    if (!consumer) return;
    const hadReach = consumers.hasProfileReach(pluginId);
    consumers.setConsent(pluginId, pending ? null : consent);
    if (pending) consumers.pauseWatch(pluginId, hadReach ? this.profileRefs.tasksOf(pluginId) : []);
    else {
      const generation = consent?.generation ?? -1;
      const mayCreate = consumers.allows(pluginId, 'create');
      this.attempts.revokeWhere(
        (attempt) =>
          attempt.consumer === pluginId &&
          (!mayCreate || (attempt.automated && attempt.consentGeneration !== generation)),
        'consent_changed',
      );
      if (!consumers.allows(pluginId, 'watch')) consumers.setWatching(pluginId, false);
    }
    if (!consumers.hasProfileReach(pluginId)) this.profileRefs.drop(consumer);
    for (const taskId of pending ? [] : consumers.resumeWatch(pluginId)) {
      const record = this.tasks.get(taskId);
      if (record) this.#tell(consumer, record);
    }
  }

  watch(pluginId: string): void {
    this.consumers.consumerFor(pluginId, 'watch');
    this.consumers.setWatching(pluginId, true);
  }

  unwatch(pluginId: string): void {
    this.consumers.setWatching(pluginId, false);
  }

  /** Also while the host is asked again what the person allows. */
  isWatching(pluginId: string): boolean {
    return this.consumers.isWatching(pluginId) || this.consumers.isPaused(pluginId);
  }

  consumerFor(pluginId: string, operation: AgentTaskOperation): AgentTaskConsumer {
    return this.consumers.consumerFor(pluginId, operation);
  }

  /** The task behind a plugin's ref, when the plugin may do this to it. */
  resolve(pluginId: string, ref: unknown, operation: AgentTaskOperation): AgentTaskRecord {
    const consumer = this.consumerFor(pluginId, operation);
    const { taskId, aclGeneration } = consumer.refs.resolve<AgentTaskRefPayload>('AgentTaskRef', ref).payload;
    const record = this.tasks.get(taskId);
    const isOwn = record?.consumer === pluginId;
    if (!record || (!isOwn && !this.consumers.hasProfileReach(pluginId))) refuseTaskIngress('invalid_agent_task_ref');
    const issue = isOwn
      ? agentTaskRecordRoleIssue(record.authority, pluginId, consumer.installationId, operation, aclGeneration)
      : agentTaskRecordPrincipalRoleIssue(record.authority, AGENT_TASK_PROFILE_PRINCIPAL, operation, aclGeneration);
    return issue === null ? record : refuseTaskIngress(issue);
  }

  summary(record: AgentTaskRecord, held: AgentTaskRef | null = null): AgentTaskSummary {
    const { kind, title, contextEntries } = record;
    const { revision, state, createdAt, updatedAt } = record.authority.record;
    const task = held ?? record.ref ?? refuseTaskIngress('invalid_agent_task_ref');
    return Object.freeze({ task, revision, state, kind, title, createdAt, updatedAt, contextEntries });
  }

  /** With the receiver's own ref: nobody else ever sees the creator's. */
  summaryFor(consumer: AgentTaskConsumer, record: AgentTaskRecord): AgentTaskSummary {
    if (record.consumer === consumer.pluginId) return this.summary(record);
    const { generation } = record.authority.record.acl;
    return this.summary(record, this.profileRefs.refFor(consumer, record.id, generation));
  }

  announce(record: AgentTaskRecord): void {
    this.consumers.changed(record.id);
    for (const consumer of this.consumers.all()) {
      if (this.consumers.isWatching(consumer.pluginId)) this.#tell(consumer, record);
    }
  }

  /** The access list has changed. The ref before stays open, so that its holder is told so when it is used. */
  retireCreatorRef(record: AgentTaskRecord): void {
    if (!record.ref) return;
    const creator = this.consumers.get(record.consumer);
    if (creator) closeAgentTaskRef(creator, record.retiredRef);
    record.retiredRef = record.ref;
    record.ref = null;
  }

  dropTask(record: AgentTaskRecord, why: string): void {
    this.tasks.remove(record);
    this.#forget(record, why === 'task_deleted' ? 'task_ingress_declined' : 'task_ingress_unclaimed');
  }

  /** What goes for the next task; null when there is room without that. Refuses when every task is still needed. */
  protected nextToGo(): AgentTaskRecord | null {
    if (this.tasks.size < AGENT_TASK_LIMITS.maxTasks) return null;
    const busy = new Set(this.attempts.values().map(({ taskId }) => taskId));
    const oldest = endedTasks(this.tasks.values()).find(({ id }) => !busy.has(id) && !this.filings.hasTask(id));
    return oldest ?? refuseTaskIngress('task_capacity_exceeded');
  }

  protected makeRoom(): void {
    const oldest = this.nextToGo();
    if (oldest) this.dropTask(oldest, 'task_deleted');
  }

  /** The plugin's generation ends. Its stored tasks stay for the next one. */
  evict(consumer: AgentTaskConsumer): void {
    const { pluginId } = consumer;
    this.consumers.setWatching(pluginId, false);
    this.attempts.revokeWhere((attempt) => attempt.consumer === pluginId, 'consumer_gone');
    this.profileRefs.drop(consumer);
    for (const record of this.tasks.values()) {
      if (record.consumer !== pluginId) continue;
      if (this.tasks.persistent && !this.filings.hasTask(record.id)) this.tasks.detach(record, consumer);
      else if (!this.tryDrop(record, 'task_consumer_gone')) this.tasks.detach(record, consumer);
    }
    this.lists.drop(pluginId);
  }

  /** Takes over what other windows have stored. */
  refresh(entries: readonly DurableAgentTaskEntry[]): void {
    const changed = this.tasks.adopt(entries);
    for (const consumer of this.consumers.all()) {
      try {
        this.tasks.restore(consumer);
      } catch {
        // Its tasks have no refs until the next answer of the store.
      }
    }
    for (const record of changed) this.announce(record);
  }

  /** Another project is opening, and every plugin has stopped. */
  replaceProject(): void {
    this.tasks.replaceProject([]);
  }

  protected mutate(
    record: AgentTaskRecord,
    mutation: Omit<AgentTaskRecordMutation, 'at' | 'actor'>,
    contextDelta?: number,
  ): void {
    // A clock that was set back must not close the task to every change.
    const at = Math.max(this.clock.now(), record.authority.record.updatedAt);
    this.tasks.commit(record, { ...mutation, at, actor: 'consumer' }, contextDelta);
    this.announce(record);
  }

  /** For what has to go on although the store keeps the task. */
  protected tryDrop(record: AgentTaskRecord, why: string): boolean {
    try {
      this.dropTask(record, why);
      return true;
    } catch {
      this.filings.settleTask(record.id, 'task_ingress_unclaimed');
      return false;
    }
  }

  protected allowsProfile(record: AgentTaskRecord, operation: AgentTaskOperation): boolean {
    const { authority } = record;
    return (
      agentTaskAclEntryFor(authority.record.acl, AGENT_TASK_PROFILE_PRINCIPAL) !== undefined &&
      agentTaskRecordPrincipalRoleIssue(authority, AGENT_TASK_PROFILE_PRINCIPAL, operation) === null
    );
  }

  #tell(consumer: AgentTaskConsumer, record: AgentTaskRecord): void {
    const isOwn = record.consumer === consumer.pluginId;
    const hears = isOwn || (this.consumers.hasProfileReach(consumer.pluginId) && this.allowsProfile(record, 'watch'));
    if (!hears || (isOwn && !record.ref)) return;
    try {
      post(consumer, { type: 'changed', summary: this.summaryFor(consumer, record) });
    } catch {
      // It has no room for another ref, and reads the task with its next list.
    }
  }

  #forget(record: AgentTaskRecord, code: string): void {
    this.attempts.revokeWhere((attempt) => attempt.taskId === record.id, 'task_deleted');
    this.profileRefs.dropTask(record.id, (pluginId) => this.consumers.get(pluginId));
    const creator = this.consumers.get(record.consumer);
    if (creator) this.tasks.detach(record, creator);
    this.filings.settleTask(record.id, code);
  }
}

/** The worker may have gone, or be full. No event holds up the step that it tells of. */
export function post(consumer: AgentTaskConsumer, event: AgentTaskEvent): boolean {
  try {
    consumer.post(event);
    return true;
  } catch {
    return false;
  }
}
