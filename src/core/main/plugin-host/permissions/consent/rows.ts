/** How rows are made, taken back and read from a file. */
import { randomBytes } from 'node:crypto';
import { freezeTree } from '#contracts/plugin-api/contracts/freeze-tree.ts';
import { isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import {
  PLUGIN_GRANT_SOURCES,
  type PluginConsentRequest,
  type PluginConsentRow,
  type PluginConsentScope,
  type PluginConsentSelector,
  type PluginConsentSubject,
  type PluginGrantSource,
} from './contract.ts';
import { PLUGIN_CONSENT_SCHEMA_VERSION } from './limits.ts';
import {
  authoritySetDigest,
  canonicalConsentScope,
  consentScopeIssue,
  consentScopeKey,
  entryKey,
  isConsentSubset,
  sortedSet,
} from './scopes.ts';

/**
 * Drawn anew whenever a row is made or revoked, so a request's `ifRevision` matches only the very
 * row its caller saw, even if the same decision was made again since.
 */
const newRevision = (): string => randomBytes(16).toString('base64url');

/**
 * The order of `PLUGIN_GRANT_SOURCES` is the order of strength: a later source outranks an earlier
 * one, and one that is not listed ranks -1.
 */
export function sourceRank(source: PluginGrantSource): number {
  return PLUGIN_GRANT_SOURCES.indexOf(source);
}

/**
 * The installation is not in the key: the journal keeps one map of rows per installation, and
 * `decide` puts the id in front itself. Other package bytes or another authority set give another
 * key, so an old answer is not found for them.
 */
export function rowKeyFor(subject: PluginConsentSubject, capability: string, scope: PluginConsentScope): string {
  return entryKey({
    packageDigest: subject.packageDigest,
    authoritySetDigest: authoritySetDigest(subject.authorityDigests),
    capability,
    scopeKey: consentScopeKey(scope),
  });
}

/** Why a request is refused whatever the journal holds. */
export function requestIssue(request: PluginConsentRequest): string | null {
  const { scope, requested, decision, grantSource, userGesture } = request;
  // The shape comes first, since the subset check below walks the lists and relies on their being
  // arrays.
  const issue = consentScopeIssue(scope);
  if (issue !== null) return issue;
  if (requested && !isConsentSubset(scope, requested)) return 'a consent scope is a subset of the manifest request';
  const lacksGesture = decision === 'grant' && grantSource === 'user' && userGesture !== true;
  return lacksGesture ? 'a user grant needs the gesture that made it' : null;
}

/**
 * The scope and the authority digests are stored sorted and hashed as in `rowKeyFor`, so the row
 * is found again however the caller ordered them.
 */
export function rowFor(request: PluginConsentRequest, generation: number, now: number): PluginConsentRow {
  const { subject, scope } = request;
  return freezeTree({
    schemaVersion: PLUGIN_CONSENT_SCHEMA_VERSION,
    installationId: subject.installationId,
    pluginId: subject.pluginId,
    pluginVersion: subject.pluginVersion,
    packageDigest: subject.packageDigest,
    authorityDigests: sortedSet(subject.authorityDigests),
    authoritySetDigest: authoritySetDigest(subject.authorityDigests),
    capability: request.capability,
    scopeKey: consentScopeKey(scope),
    scope: canonicalConsentScope(scope),
    decision: request.decision,
    grantSource: request.grantSource,
    userGesture: request.userGesture === true,
    grantedAt: now,
    sessionId: request.sessionId ?? null,
    expiresAt: request.expiresAt ?? null,
    consentGeneration: generation,
    revision: newRevision(),
  });
}

/** For rows and for what is derived from them alike. */
export function isSelected(
  { capability, scopeKey }: PluginConsentSelector,
  holder: { readonly capability: string; readonly scopeKey: string },
): boolean {
  // A field the selector leaves out is compared with itself and so matches: `{}` selects
  // everything, and a capability alone selects all its scopes.
  return (capability ?? holder.capability) === holder.capability && (scopeKey ?? holder.scopeKey) === holder.scopeKey;
}

export function survives(selector: PluginConsentSelector, row: PluginConsentRow): boolean {
  // Without `validPackageDigest` no row survives. With it alone, the authority set defaults to the
  // row's own, so only the package decides.
  const { validPackageDigest, validAuthoritySetDigest = row.authoritySetDigest } = selector;
  return row.packageDigest === validPackageDigest && row.authoritySetDigest === validAuthoritySetDigest;
}

export function revokedRow(
  row: PluginConsentRow,
  revokedBy: PluginGrantSource,
  generation: number,
  now: number,
): PluginConsentRow {
  // A denial of rank 3 revoked by a source of rank 1 keeps rank 3, so a later request of rank 2 is
  // still refused. A grant of rank 3 becomes a denial of rank 1, which rank 1 may lift again.
  const isStronger = row.decision === 'deny' && sourceRank(row.grantSource) > sourceRank(revokedBy);
  return Object.freeze({
    ...row,
    decision: 'deny',
    grantSource: isStronger ? row.grantSource : revokedBy,
    userGesture: false,
    grantedAt: now,
    expiresAt: null,
    consentGeneration: generation,
    revision: newRevision(),
  });
}

const TEXT_FIELDS = ['installationId', 'packageDigest', 'authoritySetDigest', 'capability', 'scopeKey', 'revision'];

/**
 * `expiresAt` must be there, if only as null: with undefined, `current` would take the row for
 * expired.
 */
function isStoredRow(row: unknown): row is PluginConsentRow {
  return (
    isRecord(row) &&
    row['schemaVersion'] === PLUGIN_CONSENT_SCHEMA_VERSION &&
    TEXT_FIELDS.every((field) => typeof row[field] === 'string') &&
    (row['decision'] === 'grant' || row['decision'] === 'deny') &&
    (row['expiresAt'] === null || typeof row['expiresAt'] === 'number') &&
    consentScopeIssue(row['scope']) === null
  );
}

/**
 * Tells whether `storedRows` would drop anything: one good and one bad entry give false here and a
 * list of one there.
 */
export function holdsRowsOnly(entries: unknown): boolean {
  return Array.isArray(entries) && entries.every(isStoredRow);
}

export function storedRows(entries: unknown): PluginConsentRow[] {
  return Array.isArray(entries) ? freezeTree(entries.filter(isStoredRow)) : [];
}
