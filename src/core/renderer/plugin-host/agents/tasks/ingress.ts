/*
 * Carries out what plugins ask of agent tasks: creating, listing, changing and sharing them,
 * taking filed context, and admitting attempts. A call that names a task by ref goes through
 * `resolve`, which checks the ref along with the operation; one that names it by idempotency key
 * goes through `consumerFor` and then looks the record up by the key's digest. Changes compare the
 * caller's expected revision first, then commit through `mutate`. Tasks, list pages, filings and
 * attempts live in inherited members, so a command here can also end a filing that the base class
 * opened, or an attempt that is still running.
 */
import {
  agentTaskAclEntryFor,
  AGENT_TASK_PROFILE_PRINCIPAL,
  grantAgentTaskAclEntry,
  revokeAgentTaskAclEntry,
} from '#contracts/plugin-api/agents/tasks/access-list.ts';
import type { isAgentTaskCommandRequest } from '#contracts/plugin-api/agents/automation-leases.ts';
import { nativeEntityLabel } from '#contracts/plugin-api/agents/native-entity-names.ts';
import {
  AGENT_TASK_BUDGET_CEILINGS,
  freezeAgentTaskBudget,
  type AgentTaskAttemptRequest,
  type AgentTaskMeterOperation,
} from '#contracts/plugin-api/agents/tasks/budgets.ts';
import { AGENT_TASK_PROFILE_ROLES, type AgentTaskProfileRole } from '#contracts/plugin-api/agents/tasks/consent.ts';
import { agentTaskCreateDigest, agentTaskRecordRoleIssue } from '#contracts/plugin-api/agents/tasks/authority.ts';
import { isAgentTaskTerminal } from '#contracts/plugin-api/agents/tasks/records.ts';
import {
  AGENT_TASK_LIMITS,
  type AgentTaskContextPayload,
  type AgentTaskListFilter,
} from '#contracts/plugin-api/agents/tasks/requests.ts';
import type { AgentTaskRef } from '#contracts/plugin-api/agents/refs.ts';
import type { Tested } from '#contracts/shared/records/shapes.ts';
import { sha256Hex } from '#contracts/shared/json/sha256.ts';
import type { AgentAdmissionDecision } from '../requirements/contract.ts';
import type { AgentTaskAttemptAdmission, AgentTaskMeterAnswer } from './attempts.ts';
import { refuseTaskIngress, type AgentTaskConsumer, type AgentTaskRecord, type AgentTaskSummary } from './contract.ts';
import { AgentTaskFilingDesk } from './filing-desk.ts';
import type { AgentTaskOperation } from './ingress-rows.ts';

type AgentTaskCommandRequest = Tested<typeof isAgentTaskCommandRequest>;

/** What a plugin wants a new task to be. */
export interface AgentTaskIntent {
  readonly kind: string;
  /**
   * When it is left out, the task gets its title from `kind`.
   */
  readonly title?: string | undefined;
}

export interface AgentTaskCreateOptions {
  /**
   * Counts within one plugin: two plugins may use the same key for different tasks.
   */
  readonly idempotencyKey: string;
}

export interface AgentTaskSharing {
  readonly shared: AgentTaskProfileRole | null;
  /**
   * Null when the plugin has no task under the key, which tells that case from a task that is not
   * shared.
   */
  readonly title: string | null;
}

/**
 * What the plugin must be allowed for each command. Archiving asks for as much as deleting does.
 * The `Record` type makes a new command fail to compile until it has an entry here.
 */
export const AGENT_TASK_COMMAND_OPERATION: Readonly<Record<AgentTaskCommandRequest['type'], AgentTaskOperation>> = {
  start: 'apply',
  cancel: 'cancel',
  archive: 'delete',
  delete: 'delete',
};

/**
 * `delete` has no state, since it drops the record instead of changing it.
 */
const COMMAND_STATE = { start: 'running', cancel: 'cancelled', archive: 'archived' } as const;

/** A stored key tells nothing of the text that a plugin chose. */
const keyDigest = (...parts: readonly string[]): string => sha256Hex(JSON.stringify(parts));

/** Each plugin's calls on its agent tasks end here, after the check of what the person allows. */
export class AgentTaskIngress extends AgentTaskFilingDesk {
  /** Refuses whatever `create` would, before the plugin's admission is spent. */
  createPreflight(
    pluginId: string,
    intent: AgentTaskIntent,
    options: AgentTaskCreateOptions,
    decision: AgentAdmissionDecision,
  ): 'replay' | 'new' {
    const consumer = this.consumerFor(pluginId, 'create');
    // Before the check for room, so that a repeated request is answered even when the tasks are at
    // their limit.
    if (this.#replayed(consumer, intent, options, decision)) return 'replay';
    // Called for its refusal alone: it throws when the limit is reached and no task can make way.
    this.nextToGo();
    return 'new';
  }

  create(
    pluginId: string,
    intent: AgentTaskIntent,
    options: AgentTaskCreateOptions,
    decision: AgentAdmissionDecision,
  ): AgentTaskRef {
    const consumer = this.consumerFor(pluginId, 'create');
    const replayed = this.#replayed(consumer, intent, options, decision);
    // A repeat adds no task, so it must not push another one out.
    if (!replayed) this.makeRoom();
    const record =
      replayed ??
      this.tasks.create(
        consumer,
        intent.kind,
        nativeEntityLabel(intent.title ?? intent.kind),
        keyDigest(options.idempotencyKey),
        'host-created',
        this.clock.now(),
        createDigest(consumer, intent, decision),
      );
    // Also for a repeat: a record that was found but has no ref now is refused, not created again.
    return record.ref ?? refuseTaskIngress('invalid_agent_task_ref');
  }

  /** For a plugin that has lost the answer to `create`. It creates nothing. */
  getCreated(pluginId: string, idempotencyKey: string): AgentTaskRef {
    const consumer = this.consumerFor(pluginId, 'get');
    const record = this.#createdBy(pluginId, idempotencyKey);
    // A missing role gives the same code as a missing task, so the answer does not tell the two
    // apart.
    if (!record || agentTaskRecordRoleIssue(record.authority, pluginId, consumer.installationId, 'get') !== null) {
      refuseTaskIngress('task_not_found');
    }
    // The ref can be gone while the record remains. `restore` may put one back on this same
    // record, so the field is read again below.
    if (!record.ref) this.tasks.restore(consumer);
    return record.ref ?? refuseTaskIngress('task_not_found');
  }

  /**
   * For a plugin that has lost the answer to `attachContext`: tells whether that call was
   * committed, and changes nothing.
   */
  getContextMutation(pluginId: string, ref: unknown, idempotencyKey: string) {
    const record = this.resolve(pluginId, ref, 'attach-context');
    // Has to be built from the same parts in the same order as in `attachContext`. With the task's
    // id in it, one idempotency key on two tasks gives two digests.
    const key = keyDigest(pluginId, record.id, idempotencyKey);
    const row = record.contextKeys.find((other) => other.key === key);
    return row ? { found: true, committedRevision: row.revision, journalSeq: row.seq } : { found: false };
  }

  list(
    pluginId: string,
    filter: AgentTaskListFilter = {},
  ): { readonly tasks: readonly AgentTaskSummary[]; readonly cursor: string | null } {
    const consumer = this.consumerFor(pluginId, 'list');
    const { cursor, limit = AGENT_TASK_LIMITS.listPageSize } = filter;
    const now = this.clock.now();
    // The state and kind filters count only on the first page, which fixes the ids. Later pages
    // follow the cursor, and just `limit` is taken from the request.
    const page =
      cursor === undefined
        ? this.lists.begin(pluginId, this.#visible(consumer, filter), limit, now)
        : this.lists.next(pluginId, cursor, limit, now);
    // A task deleted since the first page drops out here, and so does one of the plugin's own that
    // has no ref now. A page can therefore be shorter than `limit` while the cursor still goes on.
    const records = page.ids
      .flatMap((id) => this.tasks.get(id) ?? [])
      .filter((record) => record.ref !== null || record.consumer !== pluginId);
    return { tasks: records.map((record) => this.summaryFor(consumer, record)), cursor: page.cursor };
  }

  /** The plugin takes what was filed with it. */
  attachContext(
    pluginId: string,
    ref: unknown,
    expectedRevision: number,
    { ingress, staged, idempotencyKey }: AgentTaskContextPayload,
  ): { readonly committedRevision: number } {
    const record = this.resolve(pluginId, ref, 'attach-context');
    const key = idempotencyKey === undefined ? null : keyDigest(pluginId, record.id, idempotencyKey);
    // Looked up before the revision is compared, because the first call has itself moved the
    // revision. A claim at revision 0 commits 1, and its repeat, still expecting 0, is answered
    // with 1 instead of being stale. Without a key nothing matches, as null is not stored below.
    const replayed = record.contextKeys.find((row) => row.key === key);
    if (replayed) return { committedRevision: replayed.revision };
    if (record.authority.record.revision !== expectedRevision) refuseTaskIngress('task_revision_stale');
    // Holds only while the filing is pending, and for the very plugin and task it was opened for.
    // One that was taken, declined or expired is unknown here.
    if (!this.filings.isFor(ingress, pluginId, record.id)) refuseTaskIngress('task_ingress_unknown');
    if (record.contextEntries >= AGENT_TASK_LIMITS.contextEntriesPerTask) {
      refuseTaskIngress('task_context_capacity_exceeded');
    }
    this.mutate(record, { expectedRevision, state: 'awaiting-provider', event: 'lifecycle.context-attached' }, 1);
    const { revision } = record.authority.record;
    // Can only be added after `mutate`, since it keeps the revision and journal length which that
    // produced. The record has changed once more, hence the `touch`.
    if (key !== null) {
      record.contextKeys = [...record.contextKeys, { key, revision, seq: record.authority.journal.length }];
      this.tasks.touch(record);
    }
    // Last, so that the filer hears of success only once the change is committed. If `mutate`
    // throws, the filing stays open and its timer still ends it.
    this.filings.settle(ingress, { ok: true, staged });
    return { committedRevision: revision };
  }

  command(
    pluginId: string,
    ref: unknown,
    { type, expectedRevision }: AgentTaskCommandRequest,
  ): { readonly revision: number; readonly state: string } {
    const record = this.resolve(pluginId, ref, AGENT_TASK_COMMAND_OPERATION[type]);
    const { revision, state } = record.authority.record;
    if (revision !== expectedRevision) refuseTaskIngress('task_revision_stale');
    // Comes before the check for ended tasks, so those can be deleted too. Nothing is committed,
    // so the revision returned is the one the caller sent.
    if (type === 'delete') {
      this.dropTask(record, 'task_deleted');
      return { revision, state: 'deleted' };
    }
    // An ended task can still be archived, but neither started nor cancelled.
    if (type !== 'archive' && isAgentTaskTerminal(state)) refuseTaskIngress('task_state_terminal');
    if (type === 'cancel') {
      // First: the agent has to stop also where the store refuses the change.
      this.attempts.revokeWhere((attempt) => attempt.taskId === record.id, 'task_cancelled');
      // Answers the filer now if the plugin cancels a task whose content it has not taken;
      // otherwise the filer would wait for the timer.
      this.filings.settleTask(record.id, 'task_ingress_declined');
    }
    this.mutate(record, { expectedRevision, state: COMMAND_STATE[type] });
    return { revision: record.authority.record.revision, state: record.authority.record.state };
  }

  /** For the question to the person. It is never answered to the plugin. */
  sharing(pluginId: string, idempotencyKey: string): AgentTaskSharing {
    const consumer = this.consumerFor(pluginId, 'get');
    const record = this.#ownedBy(consumer, idempotencyKey);
    if (!record) return { shared: null, title: null };
    const role = agentTaskAclEntryFor(record.authority.record.acl, AGENT_TASK_PROFILE_PRINCIPAL)?.role;
    // A role on the list that is not one of the profile's known roles is shown as null.
    return {
      shared: AGENT_TASK_PROFILE_ROLES.find((known) => known === role) ?? null,
      title: nativeEntityLabel(record.title),
    };
  }

  /** The person's answer: the role that the profile gets on the task, or null for none. True when it changed anything. */
  share(pluginId: string, idempotencyKey: string, role: AgentTaskProfileRole | null): boolean {
    const consumer = this.consumerFor(pluginId, 'get');
    const record = this.#ownedBy(consumer, idempotencyKey) ?? refuseTaskIngress('task_not_found');
    const { acl } = record.authority.record;
    const principal = AGENT_TASK_PROFILE_PRINCIPAL;
    const at = this.clock.now();
    // Nothing to take back, so the refs stay valid and nobody is told.
    if (role === null && !agentTaskAclEntryFor(acl, principal)) return false;
    const next =
      role === null
        ? revokeAgentTaskAclEntry(acl, principal)
        : grantAgentTaskAclEntry(acl, { principal, role, source: 'share', grantedAt: at });
    if (!next) refuseTaskIngress('task_record_acl_invalid');
    // False when the list comes out the same, as when `viewer` is granted twice. Stopping here
    // keeps the creator's ref alive.
    if (!this.tasks.changeAcl(record, next, at, 'host')) return false;
    // The order matters: the creator's old ref ends with the changed list, `restore` gives it a
    // new one, and only then does `announce` send a summary that can carry the new ref.
    this.retireCreatorRef(record);
    this.tasks.restore(consumer);
    this.announce(record);
    return true;
  }

  /** What shows the task, for a plugin that may open it. */
  target(
    pluginId: string,
    ref: unknown,
  ): { readonly pluginId: string; readonly taskId: string; readonly kind: string } {
    const { consumer, id, kind } = this.resolve(pluginId, ref, 'open');
    // This is the plugin that created the task, which for a shared task is not the one that asks.
    return { pluginId: consumer, taskId: id, kind };
  }

  /** Refuses as every call of the operation would. */
  authorizeOperation(pluginId: string, operation: AgentTaskOperation): void {
    // Only the refusal counts, so the consumer it finds is not used.
    this.consumerFor(pluginId, operation);
  }

  admitAttempt(
    pluginId: string,
    request: AgentTaskAttemptRequest,
  ): { readonly admission: AgentTaskAttemptAdmission; readonly task: AgentTaskRef | null } {
    this.consumerFor(pluginId, 'create');
    // An attempt may name a task that does not exist. It is admitted all the same, with null for
    // the task's id and ref.
    const record = this.#createdBy(pluginId, request.task);
    const admission = this.attempts.admit({
      now: this.clock.now(),
      consumer: pluginId,
      taskKey: request.task,
      attempt: request.attempt,
      request,
      taskId: record?.id ?? null,
      automated: request.automation !== undefined,
      consentGeneration: this.consumers.consentGeneration(pluginId),
    });
    return { admission, task: record?.ref ?? null };
  }

  /** One that has ended already is released too. */
  releaseAttempt(pluginId: string, admission: string): void {
    const record = this.attempt(pluginId, admission);
    if (record) this.attempts.release(record);
  }

  attempt(pluginId: string, admission: string): AgentTaskAttemptAdmission | null {
    return this.attempts.get(pluginId, admission);
  }

  meter(pluginId: string, admission: string, operation: AgentTaskMeterOperation): AgentTaskMeterAnswer {
    return this.attempts.meter(pluginId, admission, operation, this.clock.now());
  }

  /** The attempt that works on a task under this key, unless there are several. */
  uniqueAttemptForShare(share: string): AgentTaskAttemptAdmission | null {
    // Searches the attempts of all plugins by task key alone, so two plugins that use the same key
    // also count as several and give null.
    const [attempt, ...others] = this.attempts.values().filter(({ taskKey }) => taskKey === share);
    return attempt && others.length === 0 ? attempt : null;
  }

  #createdBy(pluginId: string, idempotencyKey: string): AgentTaskRecord | undefined {
    const key = keyDigest(idempotencyKey);
    // `createdKey` holds the digest and not the key itself, so the key is digested first. Matching
    // the consumer too keeps plugins apart that chose the same key.
    return this.tasks.values().find(({ consumer, createdKey }) => consumer === pluginId && createdKey === key);
  }

  #ownedBy({ pluginId, installationId }: AgentTaskConsumer, idempotencyKey: string): AgentTaskRecord | undefined {
    const record = this.#createdBy(pluginId, idempotencyKey);
    // The role needed to delete stands for ownership here, so being allowed to read the task is
    // not enough to see or change its sharing. With no record there is no issue, and undefined is
    // returned.
    const issue = record ? agentTaskRecordRoleIssue(record.authority, pluginId, installationId, 'delete') : null;
    return issue === null ? record : refuseTaskIngress(issue);
  }

  #replayed(
    consumer: AgentTaskConsumer,
    intent: AgentTaskIntent,
    { idempotencyKey }: AgentTaskCreateOptions,
    decision: AgentAdmissionDecision,
  ): AgentTaskRecord | undefined {
    const record = this.#createdBy(consumer.pluginId, idempotencyKey);
    // The key was used before, but for a different request. Handing back the old task would pass
    // it off as the new one.
    if (record && record.createdDigest !== createDigest(consumer, intent, decision)) {
      refuseTaskIngress('task_create_key_conflict');
    }
    return record;
  }

  /**
   * Gives the ids newest first, with tasks of the same moment in the order of their ids, so the
   * order is fixed even when many are created at once.
   */
  #visible({ pluginId, installationId }: AgentTaskConsumer, { state, kind }: AgentTaskListFilter): string[] {
    const hasReach = this.consumers.hasProfileReach(pluginId);
    return this.tasks
      .values()
      .filter((record) => {
        const { authority } = record;
        // A filter that is left out falls back to the record's own value, and so matches it.
        if ((state ?? authority.record.state) !== authority.record.state || (kind ?? record.kind) !== record.kind) {
          return false;
        }
        // Another plugin's task needs both the reach of this plugin and a role for the profile on
        // the task. For its own, the ref and the role on the next line decide.
        if (record.consumer !== pluginId) return hasReach && this.allowsProfile(record, 'list');
        return record.ref !== null && agentTaskRecordRoleIssue(authority, pluginId, installationId, 'list') === null;
      })
      .toSorted(
        ({ id: first, authority: { record: a } }, { id: second, authority: { record: b } }) =>
          b.createdAt - a.createdAt || (first < second ? -1 : 1),
      )
      .map(({ id }) => id);
  }
}

/** A task is created with no budget of its own: each attempt brings one. */
const NO_BUDGET = freezeAgentTaskBudget(undefined, {
  costTier: 'unknown',
  maxCalls: AGENT_TASK_BUDGET_CEILINGS.maxModelCalls,
});

/** Of a request's meaning: the same one again gives the same digest. */
function createDigest(
  { installationId: creatorInstallationId }: AgentTaskConsumer,
  { kind, title }: AgentTaskIntent,
  decision: AgentAdmissionDecision,
): string {
  // The budget is built once when the module loads, but a failure shows only here, at the first
  // digest.
  if (!NO_BUDGET.ok) throw new Error(NO_BUDGET.code);
  const { budget } = NO_BUDGET;
  // The slots and the budget are the same for every task, so the digest varies only with the
  // decision, kind, title and installation. The title goes in as the plugin gave it, before it is
  // cleaned.
  return agentTaskCreateDigest({ decision, intent: { kind, title }, contextSlots: [], budget, creatorInstallationId });
}
