/*
 * Condenses the live resource scopes into one plain record of limited size, and checks such a
 * record when it arrives as unknown data. Building reads the diagnostics of each live scope, sorts
 * them by owner, cuts the list at the limit and takes the totals from the uncut list. Checking
 * goes from shape to arithmetic: the exact keys first, then each scope record and the totals, and
 * last whether the listed scopes fit the totals.
 */
import { isWholeNumber } from '#contracts/shared/records/members.ts';
import { RESOURCE_SCOPE_DIAGNOSTICS_MAX_SCOPES, RESOURCE_SCOPE_DIAGNOSTICS_VERSION } from './limits.ts';
import { liveResourceScopes, RESOURCE_SCOPE_OWNER_ID, type ResourceScopeDiagnostics } from './resource-scope.ts';

export interface ResourceScopeTotals {
  readonly scopeCount: number;
  readonly resourceCount: number;
  readonly operationCount: number;
  readonly truncatedScopes: number;
}

/** The live scopes of one process, for a support bundle. The totals count the left-out ones too. */
export interface ResourceScopeDiagnosticsSnapshot {
  readonly version: typeof RESOURCE_SCOPE_DIAGNOSTICS_VERSION;
  readonly capturedAt: number;
  readonly scopes: readonly ResourceScopeDiagnostics[];
  readonly totals: ResourceScopeTotals;
}

/**
 * The clock is a parameter so that a test can fix `capturedAt`.
 */
export function resourceScopeDiagnosticsSnapshot(now: () => number = Date.now): ResourceScopeDiagnosticsSnapshot {
  const records = liveResourceScopes()
    .map((scope) => scope.diagnostics())
    .sort((left, right) => left.ownerId.localeCompare(right.ownerId));
  // The cut comes after the sort, so the owner ids alone decide which scopes stay. With two more
  // scopes than the limit, the last two by name drop out and `truncatedScopes` is 2.
  const scopes = records.slice(0, RESOURCE_SCOPE_DIAGNOSTICS_MAX_SCOPES);
  return {
    version: RESOURCE_SCOPE_DIAGNOSTICS_VERSION,
    capturedAt: now(),
    scopes,
    totals: {
      scopeCount: records.length,
      resourceCount: sum(records, 'resourceCount'),
      operationCount: sum(records, 'operationCount'),
      truncatedScopes: records.length - scopes.length,
    },
  };
}

/** Whether a snapshot that came from another process is well formed and adds up. */
export function isResourceScopeDiagnosticsSnapshot(value: unknown): value is ResourceScopeDiagnosticsSnapshot {
  if (!hasExactly(value, ['version', 'capturedAt', 'scopes', 'totals'])) return false;
  const { version, capturedAt, scopes, totals } = value;
  // The order matters: `sum` may add up fields only after `isScopeRecord` has accepted every
  // entry. Scope counts must match exactly, but resources and operations may exceed the listed
  // sums, because left-out scopes can hold some too.
  return (
    version === RESOURCE_SCOPE_DIAGNOSTICS_VERSION &&
    isWholeNumber(capturedAt) &&
    Array.isArray(scopes) &&
    scopes.length <= RESOURCE_SCOPE_DIAGNOSTICS_MAX_SCOPES &&
    scopes.every(isScopeRecord) &&
    isTotals(totals) &&
    totals.scopeCount === scopes.length + totals.truncatedScopes &&
    totals.resourceCount >= sum(scopes, 'resourceCount') &&
    totals.operationCount >= sum(scopes, 'operationCount')
  );
}

function isScopeRecord(value: unknown): value is ResourceScopeDiagnostics {
  return (
    hasExactly(value, ['ownerId', 'state', 'resourceCount', 'operationCount']) &&
    typeof value.ownerId === 'string' &&
    RESOURCE_SCOPE_OWNER_ID.test(value.ownerId) &&
    (value.state === 'active' || value.state === 'disposing' || value.state === 'disposed') &&
    isWholeNumber(value.resourceCount) &&
    isWholeNumber(value.operationCount)
  );
}

function isTotals(value: unknown): value is ResourceScopeTotals {
  const names = ['scopeCount', 'resourceCount', 'operationCount', 'truncatedScopes'] as const;
  return hasExactly(value, names) && names.every((name) => isWholeNumber(value[name]));
}

/**
 * Equal length and the presence of every name together rule out both missing and extra keys. Three
 * right names and one wrong one pass the length check but fail `Object.hasOwn`.
 */
function hasExactly<Name extends string>(value: unknown, names: readonly Name[]): value is Record<Name, unknown> {
  return (
    typeof value === 'object' &&
    value !== null &&
    !Array.isArray(value) &&
    Object.keys(value).length === names.length &&
    names.every((name) => Object.hasOwn(value, name))
  );
}

function sum(records: readonly ResourceScopeDiagnostics[], field: 'resourceCount' | 'operationCount'): number {
  return records.reduce((total, record) => total + record[field], 0);
}
