/** The forms and keys of scopes and rows. Keys are stored, so they must stay the same from run to run. */
import { createHash } from 'node:crypto';
import { isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { type PluginConsentRow, type PluginConsentScope, SCOPE_KEYS } from './contract.ts';
import { MAX_SCOPE_MEMBERS } from './limits.ts';

/**
 * One to 256 characters, the first of them a letter, a digit or an underscore.
 */
const TOKEN_RE = /^[A-Za-z0-9_][A-Za-z0-9_.:@-]{0,255}$/;
/**
 * Lower case only, with no path or closing slash, and no port with a leading zero, so that one
 * origin isn't spelled in several ways by case or slash.
 */
const ORIGIN_RE = /^[a-z][a-z0-9+.-]{0,15}:\/\/(?:[a-z0-9_.-]{1,253}|\[[0-9a-f:.]{2,45}\])(?::[1-9][0-9]{0,4})?$/;

/**
 * The default sort goes by code units and not by locale, which keeps digests equal on every
 * machine. `['b', 'a', 'b']` becomes `['a', 'b']`, and the input is left as it was.
 */
export function sortedSet(members: readonly string[]): string[] {
  return [...new Set(members)].toSorted();
}

function tokenIssue(member: unknown, isOrigin: boolean): string | null {
  if (typeof member !== 'string') return 'a consent scope member is a string';
  if (isOrigin) return ORIGIN_RE.test(member) ? null : 'not a canonical origin';
  // `TOKEN_RE` would refuse a slash too; this only gives the clearer reason.
  if (member.includes('/')) return 'a consent scope member is not a path';
  return TOKEN_RE.test(member) ? null : 'not a bounded scope token';
}

export function consentScopeIssue(scope: unknown): string | null {
  if (!isRecord(scope)) return 'a consent scope is an object';
  // An unknown member must be refused here, because `canonicalConsentScope` copies known keys
  // only: the limit it meant would vanish from the scope and its key.
  const unknown = Object.keys(scope).find((key) => !SCOPE_KEYS.some((known) => known === key));
  if (unknown !== undefined) return `unknown consent scope member: ${unknown}`;
  for (const key of SCOPE_KEYS) {
    const members = scope[key];
    if (members === undefined) continue;
    // Repeated members count towards the bound: 256 pass, 257 do not. Null is refused, while
    // undefined counts as absent.
    if (!Array.isArray(members) || members.length > MAX_SCOPE_MEMBERS) return `${key} is a bounded list`;
    for (const member of members) {
      const issue = tokenIssue(member, key === 'origins');
      if (issue !== null) return `${key}: ${issue}`;
    }
  }
  return null;
}

/** Keys in their fixed order, members sorted and each once. An empty list stays: it is not the whole capability. */
export function canonicalConsentScope(scope: PluginConsentScope): PluginConsentScope {
  const present = SCOPE_KEYS.flatMap((key) => (scope[key] ? [[key, Object.freeze(sortedSet(scope[key]))]] : []));
  return Object.freeze(Object.fromEntries(present) as PluginConsentScope);
}

export function isConsentSubset(scope: PluginConsentScope, requested: PluginConsentScope): boolean {
  // A member fails when the request has no list under its key, since `undefined` is not true.
  return SCOPE_KEYS.every((key) => (scope[key] ?? []).every((member) => requested[key]?.includes(member)));
}

/**
 * The hash is of the JSON text, so the order of keys and members changes it. Callers must pass the
 * canonical form.
 */
function digestOf(value: unknown): string {
  return `sha256:${createHash('sha256').update(JSON.stringify(value)).digest('hex')}`;
}

export function consentScopeKey(scope: PluginConsentScope): string {
  return digestOf(canonicalConsentScope(scope));
}

export function authoritySetDigest(digests: readonly string[]): string {
  return digestOf(sortedSet(digests));
}

/** The scope key of a capability as a whole. */
export const WHOLE_SCOPE_KEY = consentScopeKey({});

/**
 * The separator keeps neighbouring parts apart: without it, `ab` and `c` would join to the same
 * key as `a` and `bc`.
 */
export function entryKey(
  row: Pick<PluginConsentRow, 'packageDigest' | 'authoritySetDigest' | 'capability' | 'scopeKey'>,
): string {
  return [row.packageDigest, row.authoritySetDigest, row.capability, row.scopeKey].join('\0');
}
