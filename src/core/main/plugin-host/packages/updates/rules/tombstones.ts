/** What was kept of a removed package, and for which reasons it may go. */
import { PLUGIN_UPDATE_LIMITS } from '#contracts/plugin-api/updates/limits.ts';
import { PLUGIN_UPDATE_SCHEMA_VERSION } from '../limits.ts';
import { refusal, type UpdateRefusal } from './basics.ts';
import type { InstallationRow } from './candidates.ts';
import { pluginGraphEpoch } from './plans.ts';

/**
 * The order here is also the order of retained in every tombstone, whatever order the caller asked
 * in.
 */
export const PLUGIN_TOMBSTONE_CLASSES = Object.freeze([
  'package',
  'private-data',
  'secrets',
  'buffer-recovery',
] as const);
export type TombstoneClass = (typeof PLUGIN_TOMBSTONE_CLASSES)[number];

export const PLUGIN_TOMBSTONE_LIFT_REASONS = Object.freeze([
  'package-install',
  'cache-gc',
  'profile-removed',
  'retention-policy',
  'explicit-choice',
] as const);

interface RemovedInstallation {
  readonly installationId: string | null;
  readonly pluginId: string | null;
  readonly packageDigest: string | null;
  readonly epoch: string | null;
  readonly removedAt: number;
}

export interface UninstallTombstone extends RemovedInstallation {
  readonly schemaVersion: number;
  readonly retained: readonly TombstoneClass[];
  /**
   * The end of the undo window, or null if the package itself is not retained.
   */
  readonly packageRetainedUntil: number | null;
}

export function pluginUninstallTombstone(
  input: Partial<RemovedInstallation> & { readonly retained?: Iterable<string>; readonly undoWindowMs?: number },
): UninstallTombstone {
  const { installationId = null, pluginId = null, packageDigest = null, epoch = null, removedAt = 0 } = input;
  const { undoWindowMs = PLUGIN_UPDATE_LIMITS.packageUndoWindowMs } = input;
  // Without a list all classes are kept; an empty list keeps none. Names that are no class fall
  // away in the filter below.
  const requested = new Set(input.retained ?? PLUGIN_TOMBSTONE_CLASSES);
  return Object.freeze({
    schemaVersion: PLUGIN_UPDATE_SCHEMA_VERSION,
    installationId,
    pluginId,
    packageDigest,
    epoch,
    removedAt,
    retained: Object.freeze(PLUGIN_TOMBSTONE_CLASSES.filter((name) => requested.has(name))),
    packageRetainedUntil: requested.has('package') ? removedAt + undoWindowMs : null,
  });
}

/** Null for a package that is not installed. An empty `retains` keeps nothing; only a missing one asks the row. */
export function mintUpdateTombstone(
  ports: { installations(): readonly InstallationRow[]; now(): number },
  pluginId: string,
  retains?: Iterable<string>,
): UninstallTombstone | null {
  // All rows are read, not just the one for this plugin, because the epoch is a digest of the
  // whole graph.
  const rows = ports.installations();
  const row = rows.find((each) => each.pluginId === pluginId);
  if (!row) return null;
  // The epoch is taken from the same rows that still contain the package, so it names the graph
  // before the removal.
  return pluginUninstallTombstone({
    installationId: row.installationId,
    pluginId,
    packageDigest: row.activeDigest ?? null,
    epoch: pluginGraphEpoch(rows),
    removedAt: ports.now(),
    retained: retains ?? row.retains ?? [],
  });
}

export interface LiftRequest {
  readonly reason: string;
  readonly installationId?: string;
  readonly now?: number;
  readonly classes?: readonly string[];
  readonly disclosedBeforeUninstall?: boolean;
}

export type LiftDecision =
  | { readonly ok: true; readonly lift: readonly TombstoneClass[]; readonly keep: readonly TombstoneClass[] }
  | UpdateRefusal<{ reason: string }>;

/**
 * Splits what a tombstone retains into what may go and what stays, or refuses. It only plans: the
 * tombstone is not changed. The reason is checked first, then whose tombstone it is, then the rule
 * for that reason.
 */
export function planPluginTombstoneLift(tombstone: UninstallTombstone, request: LiftRequest): LiftDecision {
  const { retained, packageRetainedUntil } = tombstone;
  const { installationId, now = 0, classes = [] } = request;
  const stays = (reason: string): LiftDecision => refusal('tombstone_retained', { reason });
  // Only retained classes can be lifted; other names are ignored. Asking for secrets and
  // private-data when package and secrets are retained lifts secrets and keeps package.
  const lift = (names: readonly string[]): LiftDecision =>
    Object.freeze({
      ok: true,
      lift: retained.filter((name) => names.includes(name)),
      keep: retained.filter((name) => !names.includes(name)),
    });
  // Looking the text up in the list also narrows its type to the known reasons, so the switch
  // below needs no default. A new reason in the list needs its own case there.
  const reason = PLUGIN_TOMBSTONE_LIFT_REASONS.find((known) => known === request.reason);
  if (!reason) return stays('this is not a reason to drop a tombstone');
  // The ids are compared only if the request names one.
  if (installationId !== undefined && installationId !== tombstone.installationId) {
    return refusal('tombstone_foreign_installation', {
      reason: 'a tombstone belongs to the installation that left it, and a reinstall is a different one',
    });
  }
  // A refusal here has the code 'tombstone_retained', and its text says why the reason was not
  // enough.
  switch (reason) {
    case 'package-install':
      return stays('reinstalling the same id is not consent to drop what it left');
    case 'cache-gc': {
      // The window is open up to, but not including, its end: with an end of 1100, 1099 is too
      // early and 1100 is not. A request without a time counts as 0, so it is too early for any
      // end above 0.
      const canBeUndone = retained.includes('package') && now < (packageRetainedUntil ?? 0);
      // A cache sweep reaches the package only; secrets and data stay even after the window has
      // closed.
      return canBeUndone ? stays('the undo window has not closed') : lift(['package']);
    }
    case 'profile-removed':
      // The one reason that lifts everything without naming classes.
      return lift(retained);
    case 'retention-policy':
      return request.disclosedBeforeUninstall
        ? lift(classes)
        : stays('a retention policy counts only if it was shown first');
    case 'explicit-choice':
      // An empty list is refused rather than answered with an empty lift, so that a choice of
      // nothing doesn't look like success.
      return classes.length > 0 ? lift(classes) : stays('an explicit choice names its classes');
  }
}
