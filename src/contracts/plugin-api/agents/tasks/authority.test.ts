/*
 * Drives the task authority, its access list, budget, consent check, journal and stored form
 * through their plain functions, with no mocks. The tests start from one state, "created", and
 * derive what they need from it, which works because each change answers a new state and leaves
 * the old one alone. A result is either unwrapped, which throws on a refusal, or reduced to its
 * code for comparison. The later tests put the same state into a stored document and spoil one
 * thing at a time, so a new rule for records or journals can break them too.
 */
import { expect, test } from 'vitest';
import {
  agentTaskAclEntryFor,
  agentTaskAclGrantIssue,
  agentTaskAclPrincipalKey,
  AGENT_TASK_LIMITS,
  AGENT_TASK_PROFILE_PRINCIPAL,
  grantAgentTaskAclEntry,
  revokeAgentTaskAclEntry,
  type AgentTaskAcl,
  type AgentTaskAclEntry,
} from './access-list.ts';
import {
  agentTaskCreateDigest,
  agentTaskRecordPrincipalRoleIssue,
  agentTaskRecordRoleIssue,
  changeAgentTaskRecordAcl,
  createAgentTaskRecordState,
  mutateAgentTaskRecordState,
  rebindAgentTaskRecordCreator,
  type AgentTaskAuthority,
  type AgentTaskAuthorityResult,
  type AgentTaskRecordMutation,
} from './authority.ts';
import { freezeAgentTaskBudget } from './budgets.ts';
import { agentTaskConsentIssue } from './consent.ts';
import { durableAgentTaskStoreIssue, parseDurableAgentTaskEntries, PLUGIN_TASK_STORE_LIMITS } from './durable-tasks.ts';
import { agentTaskJournalRecordIssue } from './journal.ts';
import { pluginTaskRecordIssue } from './records.ts';

/**
 * Throws the refusal's code, so that a test whose preparation fails names the rule that stopped
 * it.
 */
function stateOf(result: AgentTaskAuthorityResult): AgentTaskAuthority {
  if (!result.ok) throw new Error(result.code);
  return result.state;
}
const codeOf = (result: AgentTaskAuthorityResult): string => (result.ok ? 'ok' : result.code);

/**
 * Made at time 100 with revision 0, generation 1 and one journal record; the times and numbers
 * expected below follow from these.
 */
const created = stateOf(createAgentTaskRecordState('acme.notes', 'task-1', 'installation-1', 100));
/**
 * The defaults make a valid change at 200 to the revision the state has now. The spread comes
 * last, so a test overrides just the member it is about.
 */
const mutate = (state: AgentTaskAuthority, changed: Partial<AgentTaskRecordMutation> = {}) =>
  mutateAgentTaskRecordState(state, {
    expectedRevision: state.record.revision,
    at: 200,
    actor: 'consumer',
    ...changed,
  });
/**
 * The source must be "share": a grant that claims "creator" is refused before the list is
 * searched.
 */
const shared = (role: AgentTaskAclEntry['role']): AgentTaskAclEntry => ({
  principal: AGENT_TASK_PROFILE_PRINCIPAL,
  role,
  source: 'share',
  grantedAt: 150,
});

test('a change is made to the revision that its author saw', () => {
  expect(created.record).toMatchObject({ revision: 0, generation: 1, state: 'created' });
  const running = stateOf(mutate(created, { state: 'awaiting-provider', event: 'lifecycle.context-attached' }));
  expect(running.record).toMatchObject({ revision: 1, state: 'awaiting-provider', updatedAt: 200 });
  // The cause is told before the change of state. Both carry the time of the one mutation, 200,
  // and their numbers go on from the 1 of the creation.
  expect(running.journal.map(({ seq, at, type }) => [seq, at, type])).toEqual([
    [1, 100, 'lifecycle.created'],
    [2, 200, 'lifecycle.context-attached'],
    [3, 200, 'lifecycle.state-changed'],
  ]);
  // The state that the change started from still has its single record.
  expect(created.journal).toHaveLength(1);
});

// The start has revision 0 and was last changed at 100. So the one next revision is 1: naming 0
// goes back, naming 2 leaves a gap, and 99 lies before the last change.
test.each<[string, Partial<AgentTaskRecordMutation>]>([
  ['task_revision_stale', { expectedRevision: 1 }],
  ['task_revision_rollback', { toRevision: 0 }],
  ['task_revision_gap', { toRevision: 2 }],
  ['task_record_clock_invalid', { at: 99 }],
  ['task_generation_rollback', { generation: 1 }],
  ['task_record_generation_invalid', { generation: 0 }],
])('%s', (code, changed) => {
  // Generation 1 is a step back just for a task that has reached 2, so this row needs a change
  // before the one it tests.
  const state = code === 'task_generation_rollback' ? stateOf(mutate(created, { generation: 2 })) : created;
  expect(codeOf(mutate(state, changed))).toBe(code);
});

test('a finished task takes no more work', () => {
  const cancelled = stateOf(mutate(created, { state: 'cancelled' }));
  expect(codeOf(mutate(cancelled, { state: 'running' }))).toBe('task_state_terminal');
  // Archiving is the step still open to a cancelled task.
  expect(codeOf(mutate(cancelled, { state: 'archived' }))).toBe('ok');
});

test('a full journal refuses the change that it could not tell of', () => {
  // Copies of the first record, numbered 1 to 1000, fill the journal exactly; the change of state
  // would need one more.
  const full = Array.from({ length: AGENT_TASK_LIMITS.journalEventsPerTask }, (_, index) => ({
    ...created.journal[0]!,
    seq: index + 1,
  }));
  expect(codeOf(mutate({ ...created, journal: full }, { state: 'running' }))).toBe('journal_event_limit_exceeded');
});

test('a journal record names the first member that it must not have', () => {
  const record = created.journal[0]!;
  // With two bad members the earlier one decides the code: "odd" stands before "path" here, and
  // "path" alone gets a code of its own.
  expect(agentTaskJournalRecordIssue({ ...record, odd: 1, path: '/' })).toBe('journal_event_field_unknown');
  expect(agentTaskJournalRecordIssue({ ...record, path: '/' })).toBe('journal_event_field_forbidden');
  expect(agentTaskJournalRecordIssue({ ...record, digest: 5, bytes: -1 })).toBeNull();
  expect(agentTaskJournalRecordIssue({ ...record, blobId: 'b' })).toBe('journal_event_shape_invalid');
  // The record has seq 1 and is still refused when 1 is passed, so the second argument is not the
  // seq expected of the record.
  expect(agentTaskJournalRecordIssue(record, 1)).toBe('journal_event_seq_invalid');
});

test('an access list moves by one with each change, and never loses its creator', () => {
  const { acl } = created.record;
  const granted = grantAgentTaskAclEntry(acl, shared('viewer'))!;
  expect(granted).toMatchObject({
    generation: acl.generation + 1,
    entries: [{ source: 'creator' }, { role: 'viewer' }],
  });
  // Checks identity, not equality: changeAgentTaskRecordAcl tells an unchanged list by its being
  // the same object.
  expect(grantAgentTaskAclEntry(granted, shared('viewer'))).toBe(granted);
  // A new role replaces the old entry, which is taken out before the new one goes to the end, so
  // the profile stays at index 1.
  expect(grantAgentTaskAclEntry(granted, shared('operator'))?.entries[1]?.role).toBe('operator');
  expect(revokeAgentTaskAclEntry(granted, AGENT_TASK_PROFILE_PRINCIPAL)?.entries).toHaveLength(1);
  expect(revokeAgentTaskAclEntry(granted, acl.entries[0]!.principal)).toBeNull();
  expect(agentTaskAclGrantIssue(acl, { ...shared('viewer'), source: 'creator' })).toBe('task_acl_creator_exists');
  const other = { ...shared('viewer'), principal: { kind: 'profile', id: 'other' } };
  // Asked of the list that already holds the shared profile, since a second profile is what the
  // limit of one refuses.
  expect(agentTaskAclGrantIssue(granted, other)).toBe('task_acl_profile_entry_exists');
});

test('a full list takes a new role for somebody in it, and nobody new', () => {
  const installation = (index: number): AgentTaskAclEntry => ({
    ...shared('viewer'),
    principal: { kind: 'installation', id: `other-${index}` },
  });
  let full: AgentTaskAcl = created.record.acl;
  // Starts at 1 because the creator has the first of the 16 places; the loop fills the other 15.
  for (let index = 1; index < AGENT_TASK_LIMITS.aclEntriesPerTask; index += 1) {
    full = grantAgentTaskAclEntry(full, installation(index))!;
  }
  // A profile that is not in the list meets the limit on entries before the one on profiles, hence
  // this code.
  expect(agentTaskAclGrantIssue(full, shared('viewer'))).toBe('task_acl_entry_limit_exceeded');
  // An entry already in the list is found before the length is checked, so its role can change
  // while the list is full.
  expect(agentTaskAclGrantIssue(full, { ...installation(1), role: 'operator' })).toBeNull();
});

test('no two principals share a key', () => {
  const key = (id: string) => agentTaskAclPrincipalKey({ kind: 'installation', id });
  // The key joins kind and id with U+001F, so an id that contains it gets no key. For length, 256
  // is the last that passes.
  expect([key('x'.repeat(256)), key('x'.repeat(257)), key('a\u001fb')].map((found) => found !== null)).toEqual([
    true,
    false,
    false,
  ]);
});

test('only a new list moves the record, dated no earlier than its last change', () => {
  const { acl } = created.record;
  expect(changeAgentTaskRecordAcl(created, acl, 300, 'consumer')).toEqual({ ok: true, state: created });
  const granted = grantAgentTaskAclEntry(acl, shared('viewer'))!;
  // Time 50 lies before the last change at 100, so the later of the two is written, while the
  // revision stays 0.
  const changed = stateOf(changeAgentTaskRecordAcl(created, granted, 50, 'consumer'));
  expect(changed.record).toMatchObject({ revision: 0, updatedAt: 100 });
  expect(changed.journal[1]).toMatchObject({ type: 'lifecycle.acl-changed', at: 100 });
});

test('a task follows its package to a new installation', () => {
  expect(rebindAgentTaskRecordCreator(created, 'installation-1')).toEqual({ ok: true, state: created });
  const moved = stateOf(rebindAgentTaskRecordCreator(created, 'installation-2'));
  // Asks for "delete", which an owner may do and a viewer or operator may not, so null shows that
  // the owner role moved too.
  const role = (installation: string) => agentTaskRecordRoleIssue(moved, 'acme.notes', installation, 'delete');
  expect([role('installation-2'), role('installation-1')]).toEqual([null, 'task_acl_entry_missing']);
  // Refs made before the move stay usable, because they are compared with this generation.
  expect(moved.record.acl.generation).toBe(created.record.acl.generation);
});

test('a role allows its operations for refs of the present list', () => {
  const acl = grantAgentTaskAclEntry(created.record.acl, shared('viewer'))!;
  const state = stateOf(changeAgentTaskRecordAcl(created, acl, 200, 'consumer'));
  const may = (operation: string, generation?: number) =>
    agentTaskRecordPrincipalRoleIssue(state, AGENT_TASK_PROFILE_PRINCIPAL, operation, generation);
  // The grant took the list from generation 1 to 2. A viewer may get but not apply, and a ref from
  // generation 1 is stale even for an operation the role allows.
  expect([may('get'), may('apply'), may('get', 1)]).toEqual([
    null,
    'task_role_insufficient',
    'task_acl_generation_stale',
  ]);
  expect(agentTaskRecordRoleIssue(state, 'other', 'installation-1', 'get')).toBe('task_owner_mismatch');
  expect(agentTaskAclEntryFor(acl, AGENT_TASK_PROFILE_PRINCIPAL)?.role).toBe('viewer');
});

test('consent covers the operations that were allowed, in the scope that was declared', () => {
  const own = { scope: 'own', operations: ['get'] };
  const profile = { scope: 'shared-profile', operations: ['get'] };
  const consent = { operations: ['get'], sharedProfile: false, generation: 1 };
  expect(agentTaskConsentIssue(null, own, 'get')).toBe('consent_missing');
  expect(agentTaskConsentIssue(consent, own, 'apply')).toBe('consent_operation_missing');
  expect(agentTaskConsentIssue(consent, own, 'get')).toBeNull();
  // The consent names the operation, but a shared-profile scope also needs sharedProfile to be
  // true.
  expect(agentTaskConsentIssue(consent, profile, 'get')).toBe('shared_profile_consent_missing');
});

test('a repeated request has the same digest, in whatever order its parts come', () => {
  // Without a request each limit falls back to its ceiling, and the model calls to the 5 of the
  // pins.
  const frozen = freezeAgentTaskBudget(undefined, { costTier: 'low', maxCalls: 5 });
  if (!frozen.ok) throw new Error(frozen.code);
  const dependency = (pluginId: string) => ({ canonicalId: 'a/b', pluginId, generation: 1 });
  const digest = (dependencies: string[], slots: string[], items: string[] = ['x', 'y']) =>
    agentTaskCreateDigest({
      decision: {
        requirementId: 'r',
        canonicalId: 'c',
        ownerGeneration: 1,
        dependencies: dependencies.map(dependency),
      },
      intent: { kind: 'review' },
      budget: frozen.budget,
      contextSlots: slots.map((slot) => ({ slot, items })),
      creatorInstallationId: 'i',
    });
  expect(digest(['p', 'q'], ['s', 't'])).toBe(digest(['q', 'p'], ['t', 's']));
  // Dependencies and slots are sorted before hashing, but the items within a slot are not: their
  // order is part of the request.
  expect(digest(['p'], ['s'])).not.toBe(digest(['p'], ['s'], ['y', 'x']));
});

/**
 * The id and consumer repeat the task id and owner in the authority's record. The rows below break
 * such agreements one by one.
 */
const entry = {
  id: 'task-1',
  consumer: 'acme.notes',
  kind: 'review',
  contextEntries: 0,
  authority: created,
  title: 'Review',
  keys: { created: null, contexts: [] },
};
const store = (...entries: unknown[]): string => JSON.stringify({ schemaVersion: 1, entries });

test('the stored tasks are taken whole, and written back as they were read', () => {
  const text = store(entry, {
    ...entry,
    id: 'task-2',
    authority: { ...created, record: { ...created.record, taskId: 'task-2' } },
  });
  const entries = parseDurableAgentTaskEntries(text);
  // Compares text, so the order of members and the explicit nulls must survive the reading as
  // well.
  expect(JSON.stringify({ schemaVersion: 1, entries })).toBe(text);
  // No stored document means no tasks, an empty list; null is kept for a document that is refused.
  expect(parseDurableAgentTaskEntries(null)).toEqual([]);
});

test.each([
  ['{}', 'ledger_schema_invalid'],
  ['{', 'ledger_schema_invalid'],
  [JSON.stringify({ schemaVersion: 2, entries: [] }), 'ledger_future_schema'],
  [' '.repeat(PLUGIN_TASK_STORE_LIMITS.storeBytes + 1), 'ledger_limit_exceeded'],
  [store(entry, entry), 'ledger_schema_invalid'],
  [store({ ...entry, consumer: 'other' }), 'ledger_schema_invalid'],
  [store({ ...entry, title: '' }), 'ledger_schema_invalid'],
  [store({ ...entry, keys: { contexts: [] } }), 'ledger_schema_invalid'],
  [store({ ...entry, keys: { created: null, createdDigest: 'a'.repeat(64), contexts: [] } }), 'ledger_schema_invalid'],
  [
    store({ ...entry, authority: { ...created, journal: [{ ...created.journal[0], seq: 2 }] } }),
    'ledger_schema_invalid',
  ],
])('one fault refuses the whole document (%#)', (text, code) => {
  // The parser answers null without a reason, and durableAgentTaskStoreIssue gives the reason for
  // the same text.
  expect(parseDurableAgentTaskEntries(text)).toBeNull();
  expect(durableAgentTaskStoreIssue(text)).toBe(code);
});

test('a record whose members are missing or odd is no record', () => {
  const { acl: _acl, ...short } = created.record;
  expect(pluginTaskRecordIssue(short)).toBe('task_record_shape_invalid');
  expect(pluginTaskRecordIssue({ ...created.record, odd: 1 })).toBe('task_record_field_unknown');
  // The origin is written with a null schema and schemaVersion whatever its kind; with this kind
  // such an origin is refused.
  expect(codeOf(createAgentTaskRecordState('p', 't', 'i', 1, 'legacy-import'))).toBe('task_record_origin_invalid');
});
