/** What an agent may change. Where several rules apply to one path, the strictest holds. */
import { portablePathIssue } from '../../files/portable-path.ts';
import { canonicalJson2 } from '../../json/canonical.ts';
import { sha256Hex } from '../../json/sha256.ts';
import { hasExactKeys, isRecord } from '../../records/members.ts';
import { textLike } from '../../records/shapes.ts';
import type { AgentChange } from './change-set.ts';
import { AGENT_CHANGE_POLICY_LIMITS as LIMITS } from './limits.ts';
import { changePatternIssue, matchesAnyPattern } from './patterns.ts';

/**
 * Every rule set must carry exactly this tag, and agentChangePolicyIssue refuses any other before
 * it looks at the rules. It is also part of what agentChangePolicyDigest hashes, so a new tag
 * changes every digest.
 */
export const AGENT_CHANGE_POLICY_FORMAT = 'agent-change-policy@1';

/**
 * In alphabetical order, which changePermission relies on: it filters this list, so the operations
 * it returns come out sorted whatever rules matched.
 */
export const CHANGE_OPERATIONS = Object.freeze(['create', 'delete', 'rename', 'replace'] as const);
export type ChangeOperation = (typeof CHANGE_OPERATIONS)[number];
/** "strict-utf8" files must stay text. */
export type ChangeContentRule = 'strict-utf8' | 'opaque-bytes';
/**
 * Under "preserve" a change may not touch the executable bit, and a new file may not be created
 * executable either.
 */
export type ChangeExecutableRule = 'preserve' | 'allow-toggle';

export interface AgentChangeRule {
  readonly id: string;
  /**
   * Needs at least one pattern, while exclude may be empty. An exclusion only takes the path out
   * of its own rule; another rule can still match it.
   */
  readonly include: readonly string[];
  readonly exclude: readonly string[];
  readonly operations: readonly ChangeOperation[];
  readonly content: ChangeContentRule;
  readonly executable: ChangeExecutableRule;
}

/** All its lists are sorted and without repeats, so that equal policies have equal digests. */
export interface AgentChangePolicy {
  readonly format: typeof AGENT_CHANGE_POLICY_FORMAT;
  readonly rules: readonly AgentChangeRule[];
}

/**
 * The combined answer of all rules that match one path. It is computed per path and never has an
 * empty operations list, since changePermission returns null instead.
 */
export interface ChangePermission {
  readonly operations: readonly ChangeOperation[];
  readonly content: ChangeContentRule;
  readonly executable: ChangeExecutableRule;
  /** The ids of the rules that gave it. */
  readonly rules: readonly string[];
}

const RULE_KEYS = ['id', 'include', 'exclude', 'operations', 'content', 'executable'];
const isRuleId = textLike(/^[a-z0-9][a-z0-9._-]*$/, 64);

/**
 * The strict comparison refuses repeats as well as wrong order: ['create', 'create'] fails because
 * no string is less than itself. Lists of none or one pass. The casts hold only because callers
 * check first that the members are strings.
 */
function isSortedUnique(values: readonly unknown[]): boolean {
  return values.every((value, index) => index === 0 || (values[index - 1] as string) < (value as string));
}

/** Why a value is no policy, or null. */
export function agentChangePolicyIssue(value: unknown): string | null {
  if (!isRecord(value) || !hasExactKeys(value, ['format', 'rules'])) return 'the policy is not a closed record';
  const { format, rules } = value;
  if (format !== AGENT_CHANGE_POLICY_FORMAT) return `unknown change policy format ${textOf(format)}`;
  if (!Array.isArray(rules) || rules.length === 0 || rules.length > LIMITS.rules) {
    return `the policy needs 1..${LIMITS.rules} rules`;
  }
  for (const [index, rule] of (rules as readonly unknown[]).entries()) {
    const issue = ruleIssue(`rules[${index}]`, rule);
    if (issue !== null) return issue;
  }
  // The cast is sound only after the loop, where each rule has passed ruleIssue and so has a
  // string id.
  const ids = (rules as readonly AgentChangeRule[]).map(({ id }) => id);
  return isSortedUnique(ids) ? null : 'rule ids are not sorted and unique';
}

/**
 * JSON.stringify gives undefined for a value such as undefined or a function, and then the name of
 * its type stands in the message.
 */
function textOf(value: unknown): string {
  return typeof value === 'string' ? value : (JSON.stringify(value) ?? typeof value);
}

function ruleIssue(name: string, rule: unknown): string | null {
  if (!isRecord(rule) || !hasExactKeys(rule, RULE_KEYS)) return `${name} is not a closed rule`;
  if (!isRuleId(rule['id'])) return `${name}.id is not a catalog id`;
  for (const field of ['include', 'exclude']) {
    const issue = patternsIssue(`${name}.${field}`, rule[field], field === 'include');
    if (issue !== null) return issue;
  }
  const { operations, content, executable } = rule;
  // Membership is tested before order, so isSortedUnique compares known operation names only.
  // ['create', 'replace'] passes, while ['replace', 'create'] and an empty list do not.
  const isCanonical =
    Array.isArray(operations) &&
    operations.length > 0 &&
    operations.every((operation) => CHANGE_OPERATIONS.includes(operation)) &&
    isSortedUnique(operations);
  if (!isCanonical) {
    return `${name}.operations is not a non-empty canonical subset of ${CHANGE_OPERATIONS.join('|')}`;
  }
  if (content !== 'strict-utf8' && content !== 'opaque-bytes') return `${name}.content is unknown`;
  if (executable !== 'preserve' && executable !== 'allow-toggle') return `${name}.executable is unknown`;
  return null;
}

function patternsIssue(name: string, patterns: unknown, isNeeded: boolean): string | null {
  if (!Array.isArray(patterns) || patterns.length > LIMITS.patterns) return `${name} is not a bounded list`;
  if (isNeeded && patterns.length === 0) return `${name} is empty`;
  for (const pattern of patterns as readonly unknown[]) {
    const issue = changePatternIssue(pattern);
    if (issue !== null) return `${name}: ${issue}`;
  }
  return isSortedUnique(patterns) ? null : `${name} is not sorted and unique`;
}

/**
 * Hashes the canonical JSON, so the order in which a policy's members were written doesn't matter.
 * Nothing is validated here; the lists must already be sorted, or the same rules would get another
 * digest.
 */
export function agentChangePolicyDigest(policy: AgentChangePolicy): string {
  return `sha256:${sha256Hex(canonicalJson2(policy))}`;
}

/** What the policy allows for a path; null when nothing. */
export function changePermission(policy: AgentChangePolicy, path: string): ChangePermission | null {
  // A path that isn't portable gets no permission, before any pattern is tried on it.
  if (portablePathIssue(path) !== null) return null;
  const rules = policy.rules.filter(
    ({ include, exclude }) => matchesAnyPattern(include, path) && !matchesAnyPattern(exclude, path),
  );
  // Keeps what every matching rule allows: rules with ['create', 'replace'] and ['delete',
  // 'replace'] leave ['replace']. With no matching rule, every() is true for each operation and
  // all four would remain, which is why the next check looks at rules.length too.
  const operations = CHANGE_OPERATIONS.filter((operation) =>
    rules.every((rule) => rule.operations.includes(operation)),
  );
  if (rules.length === 0 || operations.length === 0) return null;
  // One strict rule is enough to decide content or mode: "strict-utf8" and "preserve" win over the
  // looser values of any number of other rules.
  return Object.freeze({
    operations: Object.freeze(operations),
    content: rules.some(({ content }) => content === 'strict-utf8') ? 'strict-utf8' : 'opaque-bytes',
    executable: rules.some(({ executable }) => executable === 'preserve') ? 'preserve' : 'allow-toggle',
    rules: Object.freeze(rules.map(({ id }) => id)),
  });
}

/** A file may not move between areas whose other rules differ. */
export function renamePermission(policy: AgentChangePolicy, from: string, to: string): ChangePermission | null {
  // Both ends must allow "rename" on their own. The answer is the target's permission, so its
  // rules name those of the new path, not of the old one.
  const source = changePermission(policy, from);
  const target = changePermission(policy, to);
  if (!source?.operations.includes('rename') || !target?.operations.includes('rename')) return null;
  return source.content === target.content && source.executable === target.executable ? target : null;
}

export type ChangePolicyIssue = 'outside-policy' | 'content' | 'mode';

/** The first reason why the policy doesn't allow a change, or null. */
export function policyIssue(
  policy: AgentChangePolicy,
  change: Pick<AgentChange, 'kind' | 'path' | 'from' | 'content' | 'after' | 'modeChanged'>,
): ChangePolicyIssue | null {
  const { kind, path, from, content, after, modeChanged } = change;
  const isRename = kind === 'rename';
  // A rename is judged by both of its paths, any other kind by its path alone. renamePermission
  // has already required "rename" at both ends, so the next line needn't test the operation again.
  const permission = isRename ? renamePermission(policy, from ?? '', path) : changePermission(policy, path);
  if (!permission || (!isRename && !permission.operations.includes(kind))) return 'outside-policy';
  if (content === 'opaque' && permission.content === 'strict-utf8') return 'content';
  // A created file has no earlier mode to differ from, so being executable at all counts as a
  // toggle.
  const isToggled = modeChanged || (kind === 'create' && after?.executable === true);
  return isToggled && permission.executable !== 'allow-toggle' ? 'mode' : null;
}
