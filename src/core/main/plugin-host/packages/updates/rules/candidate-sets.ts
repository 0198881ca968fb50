/** Packages that change together, and whom their change leaves without something they need. */
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { PLUGIN_UPDATE_SET_LIMITS as LIMITS } from '../limits.ts';
import { byPluginId, isName, refusal, sortedDistinct, type UpdateRefusal } from './basics.ts';
import type { InstallationRow, PluginUpdateCandidate } from './candidates.ts';
import {
  capabilityIssue,
  type CapabilityRow,
  lossReason,
  needIdentity,
  servedBy,
  type ServingOffer,
  soundNeeds,
  type UpdateNeed,
  worldOf,
} from './capabilities.ts';

/**
 * `Required` makes the defaults explicit: a need that says nothing more is stored with version 1,
 * not optional and provider null.
 */
export interface UpdateLoss extends Required<UpdateNeed> {
  readonly consumerId: string;
  /** Null when nothing served the need before either. */
  readonly was: ServingOffer | null;
  readonly reason: string;
}

export interface CandidateSet {
  readonly ok: true;
  readonly members: readonly string[];
  readonly candidates: readonly PluginUpdateCandidate[];
}

export interface UpdateResolution {
  readonly ok: true;
  readonly members: readonly string[];
  /** Of required needs. */
  readonly breaks: readonly UpdateLoss[];
  /** Of optional needs. */
  readonly degrades: readonly UpdateLoss[];
  /**
   * Ids of the packages with a loss of either sort, each once and sorted.
   */
  readonly consumers: readonly string[];
}

export interface PresenceRow {
  readonly pluginId: string;
  readonly dialogs: number;
  readonly drafts: number;
}

export interface CandidatesAgainstInstalled {
  readonly candidates: readonly PluginUpdateCandidate[];
  readonly installed: readonly InstallationRow[];
}

/**
 * Answers the first thing wrong, or null. Absent fields take defaults that pass, so a candidate
 * with nothing but a `pluginId` is sound.
 */
export function pluginUpdateCandidateIssue(candidate: unknown): string | null {
  if (!isPlainRecord(candidate)) return 'a candidate must be an object';
  const { pluginId, installationId, removed = false, schema = {}, offers = [], needs = [] } = candidate;
  if (!isName(pluginId)) return 'a candidate names the package it replaces';
  if (installationId !== undefined && !isName(installationId)) return 'a candidate installation id is a string';
  if (typeof removed !== 'boolean') return 'a candidate is removed or it is not';
  if (!isPlainRecord(schema)) return 'a candidate schema is an object';
  return listIssue(offers, 'offer', LIMITS.offers) ?? listIssue(needs, 'need', LIMITS.needs);
}

function listIssue(list: unknown, role: 'offer' | 'need', max: number): string | null {
  if (!Array.isArray(list)) return `a candidate's ${role}s must be a list`;
  if (list.length > max) return `a candidate declares at most ${max} ${role}s`;
  // `Array.from` also visits the holes of a sparse list, as undefined, and so reports them; `map`
  // on the list would skip them.
  return Array.from(list, (entry) => capabilityIssue(entry, role)).find(Boolean) ?? null;
}

/**
 * Each candidate is checked before its ids are compared, so the comparison can rely on their
 * types. Neither a package nor an installation may appear twice.
 */
export function pluginUpdateCandidateSetIssue(set: unknown): string | null {
  if (!Array.isArray(set) || set.length === 0) return 'a candidate set names at least one package';
  if (set.length > LIMITS.candidates) return `a candidate set holds at most ${LIMITS.candidates} packages`;
  const packages = new Set<string>();
  const installations = new Set<string | undefined>();
  for (const candidate of set as readonly PluginUpdateCandidate[]) {
    const issue = pluginUpdateCandidateIssue(candidate);
    if (issue) return issue;
    const { pluginId, installationId } = candidate;
    if (packages.has(pluginId)) return `two candidates are both ${pluginId}`;
    // Several candidates may leave out their installation id; those don't count as duplicates of
    // each other.
    if (installationId && installations.has(installationId)) {
      return `two candidates are both installation ${installationId}`;
    }
    packages.add(pluginId);
    installations.add(installationId);
  }
  return null;
}

function invalid(reason: string): UpdateRefusal<{ reason: string }> {
  return refusal('update_candidate_set_invalid', { reason });
}

/**
 * `members` and `candidates` are sorted copies, so the order in which the caller lists the
 * packages doesn't show in the lists and the caller's array stays as it was.
 */
export function composePluginUpdateCandidateSet(
  candidates: readonly PluginUpdateCandidate[],
): CandidateSet | UpdateRefusal<{ reason: string }> {
  const issue = pluginUpdateCandidateSetIssue(candidates);
  if (issue) return invalid(issue);
  const members = Object.freeze(sortedDistinct(candidates.map(({ pluginId }) => pluginId)));
  return Object.freeze({ ok: true, members, candidates: Object.freeze(candidates.toSorted(byPluginId)) });
}

/** Those of the packages in which a person is in the middle of something. */
export function pluginUpdatePresenceRows(installed: readonly InstallationRow[], ids: readonly string[]): PresenceRow[] {
  // A generation that is absent counts as zero, and a row with zero for both is left out.
  const count = (value: unknown): number => (typeof value === 'number' ? value : 0);
  return installed
    .filter(({ pluginId }) => ids.includes(pluginId))
    .map((row) => ({
      pluginId: row.pluginId,
      dialogs: count(row.dialogGeneration),
      drafts: count(row.draftGeneration),
    }))
    .filter(({ dialogs, drafts }) => dialogs > 0 || drafts > 0)
    .toSorted(byPluginId);
}

type ProjectedRow = Required<CapabilityRow> & { readonly before?: CapabilityRow };

/**
 * The rows as they are and as they would be after the set. Installed packages keep their order,
 * without the removed ones, and new packages follow in the order of the set.
 */
export function projectSet(
  set: CandidateSet,
  installed: readonly CapabilityRow[],
): { readonly before: readonly ProjectedRow[]; readonly after: readonly ProjectedRow[] } {
  const rowOf = ({ pluginId, offers = [], needs = [] }: CapabilityRow): ProjectedRow => ({ pluginId, offers, needs });
  const before = installed.map(rowOf);
  const changes = new Map(set.candidates.map((candidate) => [candidate.pluginId, candidate]));
  const kept = before.flatMap((row): ProjectedRow[] => {
    // The defaults come from the installed row: a candidate without `needs` keeps the old ones,
    // while an empty list drops them all. A row that no candidate names passes unchanged.
    const { removed, offers = row.offers, needs = row.needs } = changes.get(row.pluginId) ?? {};
    return removed ? [] : [{ pluginId: row.pluginId, offers, needs, before: row }];
  });
  // Removing a package that isn't installed adds nothing.
  const isNew = ({ pluginId, removed }: PluginUpdateCandidate): boolean =>
    !removed && !before.some((row) => row.pluginId === pluginId);
  return { before, after: [...kept, ...set.candidates.filter(isNew).map(rowOf)] };
}

/**
 * Goes through the needs of each row after the change and asks both worlds who serves them.
 * Consumers outside the set are checked too, for they are the ones that a changed provider can
 * break.
 */
export function resolvePluginUpdateCandidateSet({
  candidates,
  installed,
}: CandidatesAgainstInstalled): UpdateResolution | UpdateRefusal<{ reason: string }> {
  const set = composePluginUpdateCandidateSet(candidates);
  if (!set.ok) return set;
  if (installed.length > LIMITS.consumers) {
    return invalid(`a set is resolved against at most ${LIMITS.consumers} consumers`);
  }
  const { before, after } = projectSet(set, installed);
  const [worldBefore, worldAfter] = [worldOf(before), worldOf(after)];
  const losses: UpdateLoss[] = [];
  for (const row of after) {
    // Identities that the row needed before; empty for a new package. The minimum version is part
    // of an identity, so raising it from 1 to 2 makes the need a new one.
    const known = new Set(row.before && soundNeeds(row.before).map(needIdentity));
    for (const need of soundNeeds(row)) {
      if (servedBy(worldAfter, need)) continue;
      const { kind, id, minVersion = 1, optional = false, provider = null } = need;
      // The need as it is now, put to the old world. Say a provider served 1 to 2 and now serves 3
      // to 3: a need for version 2 was served, isn't any more, and becomes a loss with `was` 1 to
      // 2. A new required need that nobody serves is a loss too, with `was` null.
      const was = servedBy(worldBefore, need) ?? null;
      // What was missing all along is not this change's doing.
      if (!was && (optional || known.has(needIdentity(need)))) continue;
      const reason = lossReason(worldAfter, need);
      losses.push(Object.freeze({ consumerId: row.pluginId, kind, id, minVersion, optional, provider, was, reason }));
    }
  }
  // Sorted before the split, so that `breaks` and `degrades` both come out in this order.
  losses.sort(byUpdateLoss);
  return Object.freeze({
    ok: true,
    members: set.members,
    breaks: Object.freeze(losses.filter(({ optional }) => !optional)),
    degrades: Object.freeze(losses.filter(({ optional }) => optional)),
    consumers: Object.freeze(sortedDistinct(losses.map(({ consumerId }) => consumerId))),
  });
}

/** The same on every machine: the lines made from losses are hashed. */
export function byUpdateLoss(one: UpdateLoss, other: UpdateLoss): number {
  const keyOf = ({ consumerId, kind, id, minVersion, optional, provider }: UpdateLoss): string =>
    [consumerId, kind, id, minVersion, optional, provider].join('\0');
  // Compares by code units, not with `localeCompare`, whose order depends on the locale. Versions
  // are compared as text, so 10 comes before 2. The result is 1, -1 or 0.
  return Number(keyOf(one) > keyOf(other)) - Number(keyOf(one) < keyOf(other));
}
