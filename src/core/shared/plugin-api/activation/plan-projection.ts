/** The host plans the activation and sends the plan by ids. A window takes it only if it fits the catalogue it holds. */
import { PLUGIN_ACTIVATION_GRAPH_LIMITS } from '#contracts/plugin-api/activation/limits.ts';
import type { ProjectedPluginActivationPlan } from '#contracts/plugin-api/activation/runtime-plan.ts';
import { isPluginCodePending, type PluginCodeState } from './code-preparation.ts';

export interface PluginPlanEntry extends PluginCodeState {
  readonly id: string;
  readonly enabled: boolean;
  readonly principal?: string | undefined;
}

export type { ProjectedPluginActivationPlan };

/**
 * `ordered` holds the window's own entry objects, while the maps and sets are new.
 */
export interface AdoptedPluginActivationPlan<Entry, Blocked = unknown, Awaited = unknown> {
  readonly ordered: Entry[];
  readonly blocked: Map<string, Blocked>;
  readonly awaiting: Map<string, Awaited>;
  readonly deferred: Set<string>;
  readonly dependencies: Map<string, string[]>;
}

/** Throws one error for every defect. The answer shares nothing with the projection. */
export function adoptPluginActivationPlan<Entry extends PluginPlanEntry, Blocked, Awaited>(
  entries: readonly Entry[],
  projected: ProjectedPluginActivationPlan<Blocked, Awaited>,
): AdoptedPluginActivationPlan<Entry, Blocked, Awaited> {
  // Entries with the same id collapse into one in the map, so a smaller size than the list reveals
  // a duplicate.
  const byId = new Map(entries.map((entry) => [entry.id, entry]));
  if (byId.size !== entries.length || !fits(projected, byId)) throw new Error('plugin_activation_projection_invalid');
  return {
    ordered: projected.ordered.map((id) => byId.get(id)!),
    blocked: new Map(structuredClone(projected.blocked)),
    awaiting: new Map(structuredClone(projected.awaiting)),
    deferred: new Set(projected.deferred),
    dependencies: new Map(projected.dependencies.map(([id, needed]) => [id, [...needed]])),
  };
}

function fits(plan: ProjectedPluginActivationPlan, byId: ReadonlyMap<string, PluginPlanEntry>): boolean {
  // Ids must be distinct and known to the catalogue. The length is compared first, so an oversized
  // list is refused before a set is built from it.
  const isAcceptable = (ids: readonly string[]): boolean =>
    ids.length <= byId.size && new Set(ids).size === ids.length && ids.every((id) => byId.has(id));
  const idsOf = (pairs: readonly (readonly [string, unknown])[]): string[] => pairs.map(([id]) => id);
  const { ordered, deferred, dependencies } = plan;
  const heldBack = [idsOf(plan.blocked), idsOf(plan.awaiting)];
  if (ordered.length > PLUGIN_ACTIVATION_GRAPH_LIMITS.manifests) return false;
  // This has to pass before the checks below, which look up entries by id and take it that they
  // exist.
  if (![ordered, deferred, idsOf(dependencies), ...heldBack].every(isAcceptable)) return false;
  const places = new Map(ordered.map((id, place) => [id, place]));
  // A plugin without a place makes this false on either side: a missing first counts as Infinity,
  // a missing second as -1. With base at 0 and user at 1, base comes before user. A plugin never
  // comes before itself, and since every need must point backwards, no cycle can pass.
  const comesBefore = (first: string, second: string): boolean =>
    (places.get(first) ?? Infinity) < (places.get(second) ?? -1);
  // A blocked or waiting plugin may not be ordered as well, whereas a deferred one must be.
  // Dependencies may be given only for ordered plugins, and whatever they need must be ordered
  // too.
  return (
    ordered.every((id) => canBeOrdered(byId.get(id)!)) &&
    !heldBack.flat().some((id) => places.has(id)) &&
    deferred.every((id) => places.has(id)) &&
    dependencies.every(
      ([id, needed]) => places.has(id) && isAcceptable(needed) && needed.every((other) => comesBefore(other, id)),
    )
  );
}

/**
 * Pending code is accepted only without a principal, and any other runtime only with one. A row
 * that is pending and has a principal is therefore refused.
 */
function canBeOrdered(entry: PluginPlanEntry): boolean {
  if (!entry.enabled || !entry.manifest) return false;
  return entry.runtime === 'code-pending' ? isPluginCodePending(entry) : Boolean(entry.principal);
}
