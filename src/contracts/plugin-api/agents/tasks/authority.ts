/**
 * A plugin's task with its journal: the one thing that decides what may happen to it. Each operation answers a new
 * authority or why not, and leaves the old one as it was.
 */
import { sha256Hex } from '../../../shared/json/sha256.ts';
import { isAgentTaskAcl, agentTaskAclEntryFor, agentTaskRoleIssue, createAgentTaskAcl } from './access-list.ts';
import type { AgentTaskAcl, AgentTaskPrincipal } from './access-list.ts';
import type { AgentTaskBudget } from './budgets.ts';
import {
  appendEvent,
  type AgentTaskJournal,
  type AgentTaskJournalActor,
  type AgentTaskJournalEventType,
  type AgentTaskJournalRecord,
} from './journal.ts';
import {
  applyPluginTaskMutation,
  PLUGIN_TASK_STORE_SCHEMA_VERSION,
  pluginTaskRecordIssue,
  refusal,
  type PluginTaskMutation,
  type PluginTaskOriginKind,
  type PluginTaskRecord,
  type Refusal,
} from './records.ts';

/**
 * The two change together: an operation that cannot write its journal events does not answer the
 * changed record either.
 */
export interface AgentTaskAuthority {
  readonly record: PluginTaskRecord;
  readonly journal: AgentTaskJournal;
}

export type AgentTaskAuthorityResult = { readonly ok: true; readonly state: AgentTaskAuthority } | Refusal;

/**
 * Without the number, which follows from the event's place in the journal when it is appended.
 */
type JournalEvent = Omit<AgentTaskJournalRecord, 'seq'>;

/**
 * The common last step of creating and changing. It checks the finished record as a whole, then
 * appends the events in the order given. Callers pass a record object of their own making, since
 * it is frozen in place.
 */
function authorityOf(
  record: PluginTaskRecord,
  journal: AgentTaskJournal,
  ...events: readonly JournalEvent[]
): AgentTaskAuthorityResult {
  const issue = pluginTaskRecordIssue(record);
  if (issue) return refusal(issue);
  let grown = journal;
  for (const event of events) {
    const next = appendEvent(grown, event);
    // A string is the code of a refusal. Events appended before it are lost with the local
    // "grown", so no half-told change gets out.
    if (typeof next === 'string') return refusal(next);
    grown = next;
  }
  return Object.freeze({ ok: true, state: Object.freeze({ record: Object.freeze(record), journal: grown }) });
}

/**
 * The one time "at" becomes the creation, the last change, the origin's time and the creator's
 * grant, so a new task starts with all four equal.
 */
export function createAgentTaskRecordState(
  ownerPlugin: string,
  taskId: string,
  creatorInstallationId: string,
  at: number,
  originKind: PluginTaskOriginKind = 'host-created',
): AgentTaskAuthorityResult {
  const acl = createAgentTaskAcl({ kind: 'installation', id: creatorInstallationId }, at);
  // There is no list when the installation id is empty, too long or contains the key separator, or
  // when the time is not a whole number.
  if (!acl) return refusal('task_record_acl_invalid');
  const record: PluginTaskRecord = {
    schemaVersion: PLUGIN_TASK_STORE_SCHEMA_VERSION,
    ownerPlugin,
    taskId,
    generation: 1,
    revision: 0,
    state: 'created',
    origin: Object.freeze({ kind: originKind, schema: null, schemaVersion: null, at, relink: false }),
    acl,
    createdAt: at,
    updatedAt: at,
  };
  return authorityOf(record, [], { at, type: 'lifecycle.created', actor: 'host', state: 'created' });
}

export interface AgentTaskRecordMutation extends PluginTaskMutation {
  readonly actor: AgentTaskJournalActor;
  /** What the change was made for; it is told before the change of state. */
  readonly event?: AgentTaskJournalEventType;
}

export function mutateAgentTaskRecordState(
  state: AgentTaskAuthority,
  { actor, event, ...mutation }: AgentTaskRecordMutation,
): AgentTaskAuthorityResult {
  // Checks the revision, times and states before anything is written to the journal; its refusal
  // is passed on as it is.
  const result = applyPluginTaskMutation(state.record, mutation);
  if (!result.ok) return result;
  const { record } = result;
  const { at } = mutation;
  // A change can bring two records, one or none: none when it names no event and the state stays,
  // as with a mere new generation.
  const events: JournalEvent[] = event === undefined ? [] : [{ at, type: event, actor }];
  // Compares with the state before the change, so that a mutation that leaves it the same does not
  // tell of a change.
  if (record.state !== state.record.state) {
    events.push({ at, type: 'lifecycle.state-changed', actor, state: record.state });
  }
  return authorityOf(record, state.journal, ...events);
}

/** The revision stays: an access list has a generation of its own. */
export function changeAgentTaskRecordAcl(
  state: AgentTaskAuthority,
  acl: AgentTaskAcl,
  at: number,
  actor: AgentTaskJournalActor,
): AgentTaskAuthorityResult {
  // Goes by identity: the grant function answers the very same list when nothing changes, while an
  // equal copy would count as a change and be journalled.
  if (acl === state.record.acl) return { ok: true, state };
  if (!isAgentTaskAcl(acl)) return refusal('task_record_acl_invalid');
  // Keeps the record's time from going back when the caller's clock is behind: 50 after 100 is
  // written as 100, in the journal too.
  const updatedAt = Math.max(at, state.record.updatedAt);
  const event = { at: updatedAt, type: 'lifecycle.acl-changed', actor } as const;
  return authorityOf({ ...state.record, acl, updatedAt }, state.journal, event);
}

/** For the tasks of a package that has another installation by now. */
export function rebindAgentTaskRecordCreator(
  state: AgentTaskAuthority,
  creatorInstallationId: string,
): AgentTaskAuthorityResult {
  const { record, journal } = state;
  const creator: AgentTaskPrincipal = { kind: 'installation', id: creatorInstallationId };
  // Builds a list just to test the new id and to get a frozen principal from it; the rest of that
  // list is dropped.
  const fresh = createAgentTaskAcl(creator, record.createdAt)?.entries[0];
  if (!fresh) return refusal('task_record_acl_invalid');
  // Also looks at the source: the new installation may be in the list by a share, which does not
  // make it the creator.
  if (agentTaskAclEntryFor(record.acl, creator)?.source === 'creator') return { ok: true, state };
  // Exchanges the principal alone; the creator's role, source and grant time stay, and so do the
  // other entries.
  const entries = record.acl.entries.map((entry) =>
    entry.source === 'creator' ? Object.freeze({ ...entry, principal: fresh.principal }) : entry,
  );
  const acl = Object.freeze({ ...record.acl, entries: Object.freeze(entries) });
  // The list is tested again because the new installation may already have a shared entry: two
  // entries would then have one key, and the move is refused. A move that succeeds adds no journal
  // record and keeps the generation, so earlier refs go on working.
  return isAgentTaskAcl(acl) ? authorityOf({ ...record, acl }, journal) : refusal('task_record_acl_invalid');
}

/** Why this installation of a plugin may not do something with the task. */
export function agentTaskRecordRoleIssue(
  state: AgentTaskAuthority,
  pluginId: string,
  installationId: string,
  operation: string,
  refGeneration?: number,
): string | null {
  const { ownerPlugin, acl } = state.record;
  // Comes before the list is searched, so an installation id that happens to be in it is of no use
  // under another plugin's name.
  if (ownerPlugin !== pluginId) return 'task_owner_mismatch';
  const entry = agentTaskAclEntryFor(acl, { kind: 'installation', id: installationId });
  return agentTaskRoleIssue(entry, operation, acl.generation, refGeneration);
}

/** The same for another plugin, which reaches the task as this principal. */
export function agentTaskRecordPrincipalRoleIssue(
  state: AgentTaskAuthority,
  principal: AgentTaskPrincipal,
  operation: string,
  refGeneration?: number,
): string | null {
  const { acl } = state.record;
  // Comes before the entry is looked up. A principal whose entry was revoked thus hears that its
  // old ref is stale, not that the entry is missing.
  if (refGeneration !== undefined && refGeneration !== acl.generation) return 'task_acl_generation_stale';
  return agentTaskRoleIssue(agentTaskAclEntryFor(acl, principal), operation, acl.generation, refGeneration);
}

/**
 * What makes two requests the same. A member added here counts for nothing until
 * agentTaskCreateDigest puts it into its parts.
 */
export interface AgentTaskCreateInput {
  /** The admission's choice, as it was frozen. */
  readonly decision: {
    readonly requirementId: string;
    readonly canonicalId: string;
    readonly ownerGeneration: number;
    readonly dependencies: readonly {
      readonly canonicalId: string;
      readonly pluginId: string;
      readonly generation: number;
    }[];
  };
  readonly intent: { readonly kind: string; readonly title?: string | null | undefined };
  readonly budget: AgentTaskBudget;
  readonly contextSlots: readonly { readonly slot: string; readonly items: readonly unknown[] }[];
  readonly creatorInstallationId: string;
}

/**
 * Orders text by code units and not by locale, so the order, and with it the digest, is the same
 * on each machine. Equal values give 0, which lets the next comparison decide.
 */
function compare<T extends string | number>(left: T, right: T): number {
  return left < right ? -1 : Number(left > right);
}

/** Equal for a repeated request, so that the same key does not make a second task or stand for another request. */
export function agentTaskCreateDigest(input: AgentTaskCreateInput): string {
  const { decision, intent, budget, contextSlots, creatorInstallationId } = input;
  // Sorts a copy, as the input is read-only. The generation decides between two dependencies that
  // agree in both ids.
  const dependencies = [...decision.dependencies].sort(
    (left, right) =>
      compare(left.canonicalId, right.canonicalId) ||
      compare(left.pluginId, right.pluginId) ||
      compare(left.generation, right.generation),
  );
  const slots = [...contextSlots].sort((left, right) => compare(left.slot, right.slot));
  const { monetary } = budget;
  // Lists instead of objects, so that the order in which a caller built its members has no effect.
  // The places carry the meaning: moving, adding or dropping a part changes the digest of every
  // request, and repeats would no longer match digests made before.
  const parts = [
    'vorn.agent-task.create.v1',
    [
      decision.requirementId,
      decision.canonicalId,
      decision.ownerGeneration,
      dependencies.map(({ canonicalId, pluginId, generation }) => [canonicalId, pluginId, generation]),
    ],
    [intent.kind, intent.title],
    slots.map(({ slot, items }) => [slot, items]),
    [
      budget.schemaVersion,
      budget.maxDurationMs,
      budget.maxModelCalls,
      budget.maxContributionCalls,
      budget.maxEffectCalls,
      budget.maxQueuedEvents,
      budget.maxInputBytes,
      budget.maxOutputBytes,
      budget.maxTokens,
      monetary && [monetary.currency, monetary.maxMinorUnits, monetary.priceSnapshot],
      budget.tokenizerDigest,
    ],
    [['installation', creatorInstallationId, 'owner', 'creator']],
  ];
  // An absent value in a list is written as null.
  return sha256Hex(JSON.stringify(parts));
}
