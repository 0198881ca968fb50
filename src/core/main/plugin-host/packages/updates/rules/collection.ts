/** Which of the folders that updates leave behind may go. */
import { PLUGIN_UPDATE_LIMITS } from '#contracts/plugin-api/updates/limits.ts';

export interface CollectionState {
  /** The generation in use. */
  readonly active?: string | null;
  readonly generations: readonly {
    readonly id: string;
    readonly revision?: number;
    readonly holders?: number;
    /** A rollback may need it. */
    readonly rollback?: boolean;
  }[];
  /** So many of the newest stay beside those that something protects. */
  readonly keepPrevious?: number;
  readonly healthSettled?: boolean;
}

export interface CollectionPlan {
  readonly collect: readonly string[];
  readonly retain: readonly { readonly id: string; readonly reason: 'active' | 'held' | 'rollback' | 'kept' }[];
}

export function planPluginCowCollection(state: CollectionState): CollectionPlan {
  const { active, generations, healthSettled = false } = state;
  const collect: string[] = [];
  const retain: CollectionPlan['retain'][number][] = [];
  let room = state.keepPrevious ?? PLUGIN_UPDATE_LIMITS.previousGenerations;
  const newestFirst = generations.toSorted(
    (one, other) => (other.revision ?? 0) - (one.revision ?? 0) || one.id.localeCompare(other.id),
  );
  for (const { id, holders = 0, rollback } of newestFirst) {
    if (id === active) retain.push({ id, reason: 'active' });
    else if (holders > 0) retain.push({ id, reason: 'held' });
    else if (rollback && !healthSettled) retain.push({ id, reason: 'rollback' });
    else if (room-- > 0) retain.push({ id, reason: 'kept' });
    else collect.push(id);
  }
  return { collect, retain };
}

export interface WorkingDirectory {
  readonly path: string;
  /** Its modification time. */
  readonly revision: number;
  /** By an open operation. */
  readonly claim: 'staging' | 'retired' | null;
}

/** The paths to remove: those that no operation claims and no health window retains. */
export function collectPluginUpdateStaging(
  leftovers: readonly WorkingDirectory[],
  retained: ReadonlySet<string>,
): readonly string[] {
  const generations = leftovers.map(({ path, revision, claim }) => ({
    id: path,
    revision,
    holders: claim === 'staging' || retained.has(path) ? 1 : 0,
    rollback: claim === 'retired',
  }));
  return planPluginCowCollection({ generations, keepPrevious: 0 }).collect;
}
