/** Whether the installed plugins, and the packages that they could go back to, launch under another version. */
import { freezeTree } from '#contracts/plugin-api/contracts/freeze-tree.ts';
import { satisfiesEngineRange } from '#contracts/plugin-api/packages/engines.ts';
import {
  distinct,
  having,
  listOf,
  oneOf,
  shape,
  type Tested,
  text,
  textLike,
  wholeNumber,
} from '#contracts/plugin-api/workers/argument-primitives/shapes.ts';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import type { PluginReleaseCompatibility } from '#core/shared/plugin-api/packages/release-compatibility.ts';
import { refusal } from '../../updates/rules/basics.ts';
import { PLUGIN_APP_RELEASE_SCHEMA_VERSION } from '../limits.ts';

export const PLUGIN_APP_RELEASE_DECISIONS = Object.freeze(['accept', 'rollback'] as const);
/**
 * Built from the same tuple, so a decision added there is accepted here as well.
 */
const isDecision = oneOf(...PLUGIN_APP_RELEASE_DECISIONS);

const KEY_ID = /^[a-z0-9][a-z0-9._-]*$/;
/** The 64 bytes of an Ed25519 signature in Base64. */
const SIGNATURE = /^[A-Za-z0-9+/]{86}==$/;
const MAX_APIS = 8;

/** Null for a version that can't be part of a file's name. */
export function pluginAppReleaseDescriptorFilename(version: string): string | null {
  // The first character must be a digit and no slash is allowed, so the name can't lead to another
  // folder. "2.0.0-beta.1" gives "plugin-release-2.0.0-beta.1.json"; "../2" and a version of 65
  // characters give null.
  return /^\d[0-9A-Za-z.+-]{0,63}$/.test(version) ? `plugin-release-${version}.json` : null;
}

const generation = wholeNumber(1);
/**
 * Shared by the two tests below, so that a signed target and a stored record are held to the same
 * members and ranges.
 */
const compatibility = {
  apis: distinct(listOf(generation, 1, MAX_APIS)),
  wireCodec: generation,
  catalogues: shape({ hostServices: generation, configTargets: generation }),
};
const isCompatibility = shape(compatibility);

/**
 * The version is tested through the filename function, so a target that passes has a descriptor
 * filename too.
 */
export const isReleaseTarget = shape({
  version: having(text(1, 64), (version) => pluginAppReleaseDescriptorFilename(version) !== null),
  ...compatibility,
});

/**
 * 64 bytes take 22 groups of four Base64 characters, 88 in all, the last two being padding.
 */
const isDescriptor = shape({
  schemaVersion: oneOf(1),
  target: isReleaseTarget,
  keyId: textLike(KEY_ID, 64),
  signature: textLike(SIGNATURE, 88),
});
export type PluginAppReleaseDescriptor = Tested<typeof isDescriptor>;

/** It checks no signature. */
export function parsePluginAppReleaseDescriptor(raw: string): PluginAppReleaseDescriptor | null {
  // Text that isn't JSON and JSON of the wrong shape both give null, so a caller can't tell them
  // apart.
  try {
    const value: unknown = JSON.parse(raw);
    return isDescriptor(value) ? value : null;
  } catch {
    return null;
  }
}

/** What is known of a version; without a verified descriptor, its number alone. */
export type ReleaseTarget = { readonly version: string } & Partial<PluginReleaseCompatibility>;

/**
 * Nearly everything is optional because a manifest may lack it. What is missing leads to "false"
 * or "can't be told", depending on the member.
 */
export interface ReleasePluginSet extends Partial<Omit<PluginReleaseCompatibility, 'apis'>> {
  readonly installationId: string;
  readonly pluginId?: string;
  /** "rollback" for a package that a health window retains. */
  readonly role?: string;
  readonly healthOpen?: boolean;
  readonly engines?: { readonly vorn?: string } | undefined;
  readonly api?: number | undefined;
}

/** Null when it can't be told. */
export function launchable(set: ReleasePluginSet, target: ReleaseTarget): boolean | null {
  // The range comes first because it needs nothing but the version. A set for "^2.0.0" is
  // therefore a definite no for 3.0.0, even when the target has no verified descriptor. A set
  // without a range passes this step.
  const range = set.engines?.vorn;
  if (typeof range === 'string' && !satisfiesEngineRange(target.version, range)) return false;
  if (!Array.isArray(target.apis)) return null;
  // A set that names no api is in no valid list, so it gets false here and not null.
  if (!target.apis.includes(set.api)) return false;
  const pairs = [
    [set.wireCodec, target.wireCodec],
    [set.catalogues?.hostServices, target.catalogues?.hostServices],
    [set.catalogues?.configTargets, target.catalogues?.configTargets],
  ];
  // The first pair that decides wins. With wireCodec missing on one side, the answer is null even
  // if hostServices differ further on.
  for (const pair of pairs) {
    if (!pair.every((side) => Number.isSafeInteger(side))) return null;
    if (pair[0] !== pair[1]) return false;
  }
  return true;
}

/** In the one order of members in which two are compared. Null when it is incomplete. */
export function compatibilityOf(source: Partial<PluginReleaseCompatibility>): PluginReleaseCompatibility | null {
  // Builds a new object with a fixed member order and without extra members, so that two results
  // can be compared as JSON text. The order within apis is kept: [3, 4] and [4, 3] stay different.
  const { apis, wireCodec, catalogues: known } = source;
  const catalogues = { hostServices: known?.hostServices, configTargets: known?.configTargets };
  const ordered = { apis: apis && [...apis], wireCodec, catalogues };
  return isCompatibility(ordered) ? ordered : null;
}

export interface ReleaseAdmissionInput {
  readonly target: ReleaseTarget;
  readonly sets: readonly ReleasePluginSet[];
  /** The installations whose retained code is revoked. */
  readonly revoked?: readonly string[];
  /** A person is there to be asked. */
  readonly attended?: boolean;
  readonly decision?: string | null;
}

export function admitPluginApplicationRelease(input: ReleaseAdmissionInput) {
  // Sorts the sets into three lists, then refuses at the first condition that isn't met. The
  // refusals after that carry the lists, so the caller can show which plugins are concerned. Only
  // blocking packages can stop a release; degraded and marked ones are just reported.
  const { target, sets, revoked = [], attended, decision } = input;
  if (typeof target.version !== 'string' || target.version === '') {
    return refusal('app_release_invalid', { reason: 'a release names the version it switches to' });
  }
  if (!sets.every((set) => typeof set?.installationId === 'string')) {
    return refusal('app_release_invalid', { reason: 'every set names its installation' });
  }
  const rollbacks = sets.filter(({ role }) => role === 'rollback');
  const isRevoked = ({ installationId }: ReleasePluginSet): boolean => revoked.includes(installationId);
  // A null from launchable counts as a failure too: what can't be told is not taken for a yes.
  const fails = (set: ReleasePluginSet): boolean => launchable(set, target) !== true;
  // A retained package blocks while its health window is open and its code isn't revoked. If
  // revoked, it is marked instead, since there is nothing left to go back to. One whose window has
  // closed, and which isn't revoked, appears in no list.
  const lists = freezeTree({
    blocking: rollbacks
      .filter((set) => !isRevoked(set) && set.healthOpen === true && fails(set))
      .map((set) => {
        const { installationId, pluginId = null } = set;
        return { installationId, pluginId, launchable: launchable(set, target) };
      }),
    degrades: sets
      .filter((set) => set.role !== 'rollback' && fails(set))
      .map(({ installationId, role = 'active' }) => ({ installationId, role })),
    marks: rollbacks.filter(isRevoked).map(({ installationId }) => ({ installationId, code: 'rollback_code_revoked' })),
  });
  // A decision that was passed in is dropped here, because there was nothing to decide.
  if (lists.blocking.length === 0) return Object.freeze({ ok: true, decision: null, ...lists } as const);
  // Comes before the decision, so that nobody can accept a target known by its number alone.
  if (!compatibilityOf(target)) return refusal('app_release_target_unverified', lists);
  if (attended !== true) return refusal('app_release_rollback_unlaunchable', lists);
  if (!isDecision(decision)) return refusal('app_release_decision_required', lists);
  // Choosing to roll back doesn't admit the release by itself. It passes once a later call no
  // longer has these sets among the blocking ones.
  if (decision === 'rollback') return refusal('app_release_rollback_pending', lists);
  return Object.freeze({ ok: true, decision, ...lists } as const);
}

export function pluginApplicationReleaseRecord(input: {
  readonly fromVersion: string;
  readonly targetVersion: string;
  readonly targetCompatibility: PluginReleaseCompatibility | null;
  readonly decision: string | null;
  readonly accepted: readonly string[];
  readonly at: number;
}) {
  const { fromVersion, targetVersion, decision, accepted, at } = input;
  // Brings the members into the order in which they are compared on resuming.
  const targetCompatibility = input.targetCompatibility && compatibilityOf(input.targetCompatibility);
  // A null compatibility is allowed only if nothing was accepted: null with [] passes, null with
  // ["update"] is refused. One that was given but is incomplete is refused as well.
  const isWhole = targetCompatibility !== null || (input.targetCompatibility === null && accepted.length === 0);
  if (typeof fromVersion !== 'string' || typeof targetVersion !== 'string' || !isWhole) {
    return refusal('app_release_invalid', { reason: 'a release record names both versions' });
  }
  // toSorted makes a copy, so the caller's list is neither reordered nor frozen. A time that isn't
  // a safe integer is stored as 0.
  const record = freezeTree({
    schemaVersion: PLUGIN_APP_RELEASE_SCHEMA_VERSION,
    fromVersion,
    targetVersion,
    targetCompatibility,
    decision: isDecision(decision) ? decision : null,
    accepted: accepted.toSorted(),
    at: Number.isSafeInteger(at) ? at : 0,
  });
  return { ok: true, record } as const;
}

/** An acceptance counts only once the application really runs the target that it was given for. */
export function resumePluginApplicationRelease(
  record: unknown,
  runningVersion: string,
  runningCompatibility: PluginReleaseCompatibility | null,
): { readonly tuple: 'target' | 'old' | 'unknown'; readonly accepted: readonly string[] } {
  // A record of another schema version is read as empty, which ends in "unknown" with nothing
  // accepted.
  const isCurrent = isPlainRecord(record) && record['schemaVersion'] === PLUGIN_APP_RELEASE_SCHEMA_VERSION;
  const stored: Readonly<Record<string, unknown>> = isCurrent ? record : {};
  const { fromVersion, targetVersion, targetCompatibility, accepted } = stored;
  const running = runningCompatibility && compatibilityOf(runningCompatibility);
  // Text comparison works because both sides went through compatibilityOf. A running version
  // without a complete compatibility can't match.
  if (running && targetVersion === runningVersion && JSON.stringify(running) === JSON.stringify(targetCompatibility)) {
    const entries: unknown[] = Array.isArray(accepted) ? accepted : [];
    return freezeTree({ tuple: 'target', accepted: entries.filter((entry) => typeof entry === 'string') });
  }
  // "old" means that the application still runs, or runs again, the version it was to leave. The
  // acceptances are withheld in both cases.
  return freezeTree({ tuple: fromVersion === runningVersion ? 'old' : 'unknown', accepted: [] });
}
