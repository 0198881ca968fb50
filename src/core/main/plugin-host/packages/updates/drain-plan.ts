/** The order in which packages are brought to rest, so that none runs while something that it requires is stopped. */

interface Capability {
  readonly kind: string;
  readonly id: string;
}

/** What is read here of an installation's row. */
export interface PluginDrainRow {
  readonly pluginId: string;
  readonly offers?: readonly Capability[] | undefined;
  readonly needs?: readonly (Capability & { readonly optional?: boolean | undefined })[] | undefined;
  /** Packages that consume this one although no need says so. */
  readonly consumedBy?: readonly string[] | undefined;
}

export interface PluginDrainNode {
  readonly id: string;
  readonly consumes: readonly string[];
}

export type PluginDrainPlan =
  | { readonly ok: true; readonly stop: readonly string[]; readonly resume: readonly string[] }
  | { readonly ok: false; readonly code: 'update_drain_invalid'; readonly reason: string }
  | {
      readonly ok: false;
      readonly code: 'update_drain_cycle';
      readonly cycle: readonly string[];
      readonly blocked: readonly string[];
    };

type Edges = ReadonlyMap<string, ReadonlySet<string>>;

/** The members and all who consume them. An optional need widens the scope but imposes no order. */
export function pluginScopedDrainNodes(members: readonly string[], rows: readonly PluginDrainRow[]): PluginDrainNode[] {
  const known = () => new Map(rows.map(({ pluginId, consumedBy }) => [pluginId, new Set(consumedBy)]));
  const consumers = known();
  const ordering = known();
  const coordinateOf = ({ kind, id }: Capability): string => `${kind}\0${id}`;
  const offers = rows.flatMap(({ pluginId, offers = [] }) => offers.map((offer) => ({ pluginId, offer })));
  const world = Map.groupBy(offers, ({ offer }) => coordinateOf(offer));
  for (const { pluginId: consumer, needs = [] } of rows) {
    for (const need of needs) {
      for (const { pluginId: provider } of world.get(coordinateOf(need)) ?? []) {
        if (provider === consumer) continue;
        consumers.get(provider)!.add(consumer);
        if (need.optional !== true) ordering.get(provider)!.add(consumer);
      }
    }
  }
  const reached = new Set(members);
  for (const id of reached) for (const consumer of consumers.get(id) ?? []) reached.add(consumer);
  const ids = [...reached];
  return ids.map((id) => ({ id, consumes: ids.filter((provider) => ordering.get(provider)?.has(id)) }));
}

/** Consumers stop first; among those that are ready, the smallest id. */
export function planPluginDrain(nodes: readonly PluginDrainNode[]): PluginDrainPlan {
  const invalid = (reason: string) => Object.freeze({ ok: false, code: 'update_drain_invalid', reason } as const);
  const providers = new Map<string, Set<string>>();
  for (const { id, consumes } of nodes) {
    if (typeof id !== 'string' || id === '') return invalid('a drain node needs an id');
    if (providers.has(id)) return invalid(`two drain nodes are both called ${id}`);
    providers.set(id, new Set(consumes.filter((provider) => provider !== id)));
  }
  const running = new Set([...providers.keys()].toSorted());
  const stop: string[] = [];
  while (running.size > 0) {
    const needed = new Set([...running].flatMap((id) => [...providers.get(id)!]));
    const next = running.values().find((id) => !needed.has(id));
    if (next === undefined) {
      const cycle = findDrainCycle(providers, running);
      return Object.freeze({ ok: false, code: 'update_drain_cycle', cycle, blocked: [...running] });
    }
    running.delete(next);
    stop.push(next);
  }
  return Object.freeze({ ok: true, stop, resume: stop.toReversed() });
}

/** One cycle among the ids that could not be placed: each consumes the one before it, and the first the last. */
export function findDrainCycle(providers: Edges, residue: ReadonlySet<string>): string[] {
  const ids = [...residue].toSorted();
  const walk: string[] = [];
  for (let id = ids[0]; id !== undefined; id = ids.find((consumer) => providers.get(consumer)?.has(walk.at(-1)!))) {
    if (walk.includes(id)) return walk.slice(walk.indexOf(id));
    walk.push(id);
  }
  throw new Error('The drain cycle has an unconnected residue');
}
