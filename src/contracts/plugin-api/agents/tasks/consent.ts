/** What the person has allowed a plugin to do with agent tasks. */
import { freezeTree } from '../../contracts/freeze-tree.ts';
import { isRecord } from '../../../shared/records/members.ts';
import type { PluginConsentDecision } from '../../packages/permission-facts.ts';
import { distinct, listOf, oneOf, shape, type Tested } from '../../workers/argument-primitives/shapes.ts';

export const AGENT_TASK_CONSENT_CAPABILITY = 'agent-orchestration';
export const AGENT_SESSIONS_COORDINATE = 'vorn.services.agent-sessions';

/** The roles under which a task can be shared with the profile, weakest first. */
export const AGENT_TASK_PROFILE_ROLES = Object.freeze(['viewer', 'operator'] as const);
export type AgentTaskProfileRole = (typeof AGENT_TASK_PROFILE_ROLES)[number];

export const PLUGIN_AGENT_TASK_ACCESS_SCOPES = Object.freeze(['own', 'shared-profile'] as const);
export const PLUGIN_AGENT_TASK_ACCESS_OPERATIONS = Object.freeze([
  'create',
  'get',
  'list',
  'watch',
  'open',
  'attach-context',
  'apply',
  'cancel',
  'delete',
] as const);

/**
 * Holds one to nine operations, each named once, so an empty list or a repeated name makes the
 * whole declaration invalid.
 */
export const isPluginAgentTaskAccess = shape({
  scope: oneOf(...PLUGIN_AGENT_TASK_ACCESS_SCOPES),
  operations: distinct(
    listOf(oneOf(...PLUGIN_AGENT_TASK_ACCESS_OPERATIONS), 1, PLUGIN_AGENT_TASK_ACCESS_OPERATIONS.length),
  ),
});
export type PluginAgentTaskAccess = Tested<typeof isPluginAgentTaskAccess>;

export interface AgentTaskConsent {
  readonly operations: readonly string[];
  readonly sharedProfile: boolean;
  /**
   * Passed on from the caller of projectAgentTaskConsent; an unusable number is stored as 0.
   */
  readonly generation: number;
}

export const EMPTY_AGENT_TASK_CONSENT: AgentTaskConsent = freezeTree({
  operations: [],
  sharedProfile: false,
  generation: 0,
});

export interface AgentTaskAccessReview {
  readonly schemaVersion: 1;
  /** The grant stands now. */
  readonly sharedProfile: boolean;
  readonly changed: boolean;
}

export interface AgentTaskShareRequest {
  readonly title: string;
  readonly current: AgentTaskProfileRole | null;
}

export type AgentTaskShareAnswer = AgentTaskProfileRole | 'unshare' | 'cancel';

export interface AgentTaskConsentRow {
  readonly decision: PluginConsentDecision;
  /**
   * Both lists may be absent. A row without effects counts for the plugin's own scope, and one
   * without operations decides nothing.
   */
  readonly scope: { readonly operations?: readonly string[]; readonly effects?: readonly string[] };
}

/** The effect that marks the rows of a shared-profile review. */
const SHARED_PROFILE = 'shared-profile';

/** Null for a declaration that does not ask for the shared profile. */
export function agentTaskSharedProfileScope(
  declaration: unknown,
): { readonly operations: readonly string[]; readonly effects: readonly string[] } | null {
  // A malformed declaration ends here too, so null does not tell it apart from a valid one with
  // scope "own".
  if (!isPluginAgentTaskAccess(declaration) || declaration.scope !== SHARED_PROFILE) return null;
  return { operations: [...declaration.operations], effects: [SHARED_PROFILE] };
}

/** `rows` are those of the present package alone. */
export function projectAgentTaskConsent(input: {
  readonly declaration: unknown;
  /**
   * Stands in for a grant only under the scope "own". The shared profile needs a grant row for
   * each operation even when this is true.
   */
  readonly productTrusted: boolean;
  readonly rows: readonly AgentTaskConsentRow[];
  readonly generation: number;
}): AgentTaskConsent {
  const { declaration, productTrusted } = input;
  // A generation of -1, 1.5 or NaN becomes 0; it never makes the projection fail.
  const generation = Number.isSafeInteger(input.generation) && input.generation >= 0 ? input.generation : 0;
  // The caller's generation is kept even here, so the result differs from the empty consent only
  // in that number.
  if (!isPluginAgentTaskAccess(declaration)) return freezeTree({ ...EMPTY_AGENT_TASK_CONSENT, generation });
  const shared = declaration.scope === SHARED_PROFILE;
  // A row counts only if its marking matches the declared scope. A grant given for the plugin's
  // own tasks therefore says nothing about the shared profile, and a denial there does not reach
  // back either.
  const rows = input.rows.filter(({ scope }) => (scope.effects?.includes(SHARED_PROFILE) ?? false) === shared);
  const decided = (wanted: PluginConsentDecision, operation: string): boolean =>
    rows.some(({ decision, scope }) => decision === wanted && scope.operations?.includes(operation));
  // A denial outweighs both trust and a grant for the same operation, whatever the order of the
  // rows. With the scope "own", a trusted product, the declared operations get and apply, and a
  // row that denies apply, only get is left. Under the shared profile and without rows nothing is
  // left. The result keeps the declared order and can't hold an undeclared operation.
  const operations = declaration.operations.filter(
    (operation) => !decided('deny', operation) && ((productTrusted && !shared) || decided('grant', operation)),
  );
  // With no operation left, sharedProfile is false even though the declaration asked for it.
  return freezeTree({ operations, sharedProfile: shared && operations.length > 0, generation });
}

export type AgentTaskConsentIssue = 'consent_missing' | 'consent_operation_missing' | 'shared_profile_consent_missing';

/** Why the person's consent does not cover an operation that the plugin has declared; null when it does. */
export function agentTaskConsentIssue(
  consent: unknown,
  declaration: unknown,
  operation: string,
): AgentTaskConsentIssue | null {
  // The consent arrives as unknown, so its members are checked before use; a value of the wrong
  // shape counts as no consent at all.
  if (!isRecord(consent) || !Array.isArray(consent['operations'])) return 'consent_missing';
  if (!consent['operations'].includes(operation)) return 'consent_operation_missing';
  const isShared = isPluginAgentTaskAccess(declaration) && declaration.scope === SHARED_PROFILE;
  // Reached only when the operation itself is covered. A declaration that is invalid or asks for
  // "own" needs nothing more, and only a literal true satisfies the shared profile.
  return isShared && consent['sharedProfile'] !== true ? 'shared_profile_consent_missing' : null;
}
