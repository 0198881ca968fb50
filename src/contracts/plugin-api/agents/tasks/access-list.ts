/** Who may do what with one task of a plugin. A list is a value: each change answers a new one. */
import { isRecord } from '../../../shared/records/members.ts';
import {
  distinct,
  having,
  listOf,
  oneOf,
  shape,
  text,
  wholeNumber,
  type Tested,
} from '../../../shared/records/shapes.ts';
import { freezeTree } from '../../contracts/freeze-tree.ts';
import { ownRow } from '../../contracts/own.ts';

/** Of a task's access list and journal. Sizes are UTF-8 bytes. */
export const AGENT_TASK_LIMITS = Object.freeze({
  aclEntriesPerTask: 16,
  profileEntriesPerTask: 1,
  /** A task whose journal is full takes no further change, so it holds more than a person's work on one needs. */
  journalEventsPerTask: 1000,
  journalInlineBytes: 1024,
  journalContentBytes: 64 * 1024 * 1024,
});
const LIMITS = AGENT_TASK_LIMITS;

export const AGENT_TASK_ACL_PRINCIPAL_KINDS = Object.freeze(['installation', 'profile'] as const);
export const AGENT_TASK_ACL_GRANT_SOURCES = Object.freeze(['creator', 'share'] as const);

const SEPARATOR = '\u001f';
const isPrincipalKind = oneOf(...AGENT_TASK_ACL_PRINCIPAL_KINDS);
const isPrincipalId = having(text(1, 256), (id) => !id.includes(SEPARATOR));

export interface AgentTaskPrincipal {
  readonly kind: (typeof AGENT_TASK_ACL_PRINCIPAL_KINDS)[number];
  readonly id: string;
}

/** Every plugin to which the person has opened the shared profile. */
export const AGENT_TASK_PROFILE_PRINCIPAL: AgentTaskPrincipal = Object.freeze({ kind: 'profile', id: 'shared' });

/** Two principals are one when their keys are equal. Null for no principal. */
export function agentTaskAclPrincipalKey(principal: unknown): string | null {
  if (!isRecord(principal)) return null;
  const { kind, id } = principal;
  return isPrincipalKind(kind) && isPrincipalId(id) ? `${kind}${SEPARATOR}${id}` : null;
}

const ROLE_OPERATIONS = {
  viewer: ['get', 'list', 'watch', 'open'],
  operator: ['get', 'list', 'watch', 'open', 'attach-context', 'apply', 'cancel'],
  owner: ['create', 'get', 'list', 'watch', 'open', 'attach-context', 'apply', 'cancel', 'delete'],
} as const;
export type AgentTaskRole = keyof typeof ROLE_OPERATIONS;
export const isAgentTaskRole = oneOf(...(Object.keys(ROLE_OPERATIONS) as AgentTaskRole[]));
/** There is no task yet whose list could allow them. */
export const AGENT_TASK_ROLE_FREE_OPERATIONS: readonly string[] = Object.freeze(['create']);

export function agentTaskRoleAllows(role: string, operation: string): boolean {
  return ownRow<readonly string[]>(ROLE_OPERATIONS, role)?.includes(operation) ?? false;
}

export const isAgentTaskAclEntry = shape({
  principal: (value): value is AgentTaskPrincipal => agentTaskAclPrincipalKey(value) !== null,
  role: isAgentTaskRole,
  /** "creator" marks the installation that made the task. */
  source: oneOf(...AGENT_TASK_ACL_GRANT_SOURCES),
  grantedAt: wholeNumber(),
});
export type AgentTaskAclEntry = Tested<typeof isAgentTaskAclEntry>;

const keyOf = ({ principal }: AgentTaskAclEntry): string | null => agentTaskAclPrincipalKey(principal);

export const isAgentTaskAcl = shape({
  /** Each change adds one, which ends the refs made before. */
  generation: wholeNumber(),
  entries: distinct(listOf(isAgentTaskAclEntry, 0, LIMITS.aclEntriesPerTask), keyOf),
});
export type AgentTaskAcl = Tested<typeof isAgentTaskAcl>;

/** Null when the principal is none. */
export function createAgentTaskAcl(creator: AgentTaskPrincipal, grantedAt: number): AgentTaskAcl | null {
  const entry = { principal: { kind: creator.kind, id: creator.id }, role: 'owner', source: 'creator', grantedAt };
  return isAgentTaskAclEntry(entry) ? freezeTree({ generation: 1, entries: [entry] }) : null;
}

export function agentTaskAclEntryFor(acl: AgentTaskAcl, principal: unknown): AgentTaskAclEntry | undefined {
  const key = agentTaskAclPrincipalKey(principal);
  return key === null ? undefined : acl.entries.find((entry) => keyOf(entry) === key);
}

export function agentTaskAclGrantIssue(acl: unknown, entry: unknown): string | null {
  if (!isAgentTaskAcl(acl)) return 'task_acl_invalid';
  if (!isAgentTaskAclEntry(entry)) return 'task_acl_entry_invalid';
  if (entry.source === 'creator') return 'task_acl_creator_exists';
  const current = agentTaskAclEntryFor(acl, entry.principal);
  if (current) return current.source === 'creator' ? 'task_acl_creator_immutable' : null;
  if (acl.entries.length >= LIMITS.aclEntriesPerTask) return 'task_acl_entry_limit_exceeded';
  if (entry.principal.kind !== 'profile') return null;
  const shared = acl.entries.filter(({ principal }) => principal.kind === 'profile').length;
  return shared >= LIMITS.profileEntriesPerTask ? 'task_acl_profile_entry_exists' : null;
}

/** The very same list when nothing changes; null when the grant is refused. */
export function grantAgentTaskAclEntry(acl: AgentTaskAcl, entry: AgentTaskAclEntry): AgentTaskAcl | null {
  if (agentTaskAclGrantIssue(acl, entry) !== null) return null;
  const current = agentTaskAclEntryFor(acl, entry.principal);
  if (current?.role === entry.role && current.source === entry.source) return acl;
  const others = acl.entries.filter((other) => other !== current);
  const granted = { ...entry, principal: { ...entry.principal } };
  return freezeTree({ generation: acl.generation + 1, entries: [...others, granted] });
}

export function agentTaskAclRevokeIssue(acl: unknown, principal: unknown): string | null {
  if (!isAgentTaskAcl(acl)) return 'task_acl_invalid';
  const entry = agentTaskAclEntryFor(acl, principal);
  if (!entry) return 'task_acl_entry_missing';
  return entry.source === 'creator' ? 'task_acl_creator_immutable' : null;
}

export function revokeAgentTaskAclEntry(acl: AgentTaskAcl, principal: AgentTaskPrincipal): AgentTaskAcl | null {
  if (agentTaskAclRevokeIssue(acl, principal) !== null) return null;
  const revoked = agentTaskAclEntryFor(acl, principal);
  return freezeTree({
    generation: acl.generation + 1,
    entries: acl.entries.filter((entry) => entry !== revoked),
  });
}

export type AgentTaskRoleIssue = 'task_acl_entry_missing' | 'task_acl_generation_stale' | 'task_role_insufficient';

/** Why an entry does not allow an operation. `refGeneration` is the list's when the caller's ref was made. */
export function agentTaskRoleIssue(
  entry: unknown,
  operation: string,
  aclGeneration: number,
  refGeneration?: number,
): AgentTaskRoleIssue | null {
  if (AGENT_TASK_ROLE_FREE_OPERATIONS.includes(operation)) return null;
  if (!isAgentTaskAclEntry(entry)) return 'task_acl_entry_missing';
  const isStale =
    Number.isSafeInteger(aclGeneration) && Number.isSafeInteger(refGeneration) && aclGeneration !== refGeneration;
  if (isStale) return 'task_acl_generation_stale';
  return agentTaskRoleAllows(entry.role, operation) ? null : 'task_role_insufficient';
}
