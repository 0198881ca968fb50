/** Judges the installed set as a whole. An issue blocks only the packages that it is about. */
import { cyclesIn } from '#contracts/plugin-api/packages/dependencies/graph.ts';
import type { PluginPackageEntry } from '#contracts/plugin-api/packages/list-entry.ts';
import {
  manifestIssue,
  manifestIssueText,
  type PluginManifestIssue,
} from '#contracts/plugin-api/packages/manifest-issue.ts';
import { type InstallationRow, type PluginInstallationGraph, pluginInstallationGraph } from './installation-graph.ts';

/** Room for every package of a catalogue with a few hundred declarations each. */
export const PLUGIN_INSTALLATION_GRAPH_LIMITS = Object.freeze({ nodes: 65_536, edges: 131_072 });

/** The core has no catalogues; a product passes its own. */
export const PRODUCT_CATALOGUE_COORDINATES: readonly string[] = Object.freeze([]);

type Limits = { readonly nodes: number; readonly edges: number };
/**
 * Nodes in walking order. The step from the last back to the first is implied, so a node that
 * leads to itself is a cycle of one.
 */
type Cycle = readonly string[];

/**
 * `issue` is the first one found, not a full list, and `blocked` names the packages blamed for it.
 * Deferred cycles are reported beside it and block nobody.
 */
export interface PluginInstallationAdmission {
  readonly graph: PluginInstallationGraph;
  readonly issue: PluginManifestIssue | null;
  readonly blocked: readonly string[];
  readonly deferredCycles: readonly Cycle[];
}

/**
 * Puts an empty list in place of a part that isn't an array, so the functions below can run on a
 * malformed graph.
 */
function partsOf({ nodes, edges }: PluginInstallationGraph): Required<PluginInstallationGraph> {
  return { nodes: Array.isArray(nodes) ? nodes : [], edges: Array.isArray(edges) ? edges : [] };
}

/** One cycle for each back edge of a depth-first walk, each begun at its smallest node. */
export function cycles(edges: readonly { readonly from: string; readonly to: string }[]): readonly Cycle[] {
  const outgoing = Map.groupBy(edges, ({ from }) => from)
    .entries()
    .map(([from, own]) => [from, own.map(({ to }) => to)] as const);
  const found = new Map<string, Cycle>();
  for (const ring of cyclesIn(new Map(outgoing))) {
    // Turns the ring without changing its order: `b, c, a` has its smallest node at index 2 and
    // becomes `a, b, c`.
    const first = ring.indexOf(ring.toSorted()[0]!);
    const cycle = Object.freeze([...ring.slice(first), ...ring.slice(0, first)]);
    // The joined path is the key, so a ring that the walk reports twice from different starts is
    // kept once.
    found.set(cycle.join('>'), cycle);
  }
  return Object.freeze([...found.values()]);
}

/** Cycles with a step that forces no order. They are allowed. */
export function pluginInstallationGraphDeferredCycles(graph: PluginInstallationGraph): readonly Cycle[] {
  const { edges } = partsOf(graph);
  // Holds steps, not edges: if two nodes are joined by both a forcing and a non-forcing edge, the
  // step counts as forced.
  const forcing = new Set(edges.filter(({ ordering }) => ordering).map(({ from, to }) => `${from}>${to}`));
  // Edges that force no order take part only if their graph's name starts with `installation-`;
  // others can't form a deferred cycle.
  const all = cycles(edges.filter((edge) => edge.ordering || edge.graph.startsWith('installation-')));
  // The remainder wraps the last node round to the first. For `a, b` the steps tested are `a>b`
  // and `b>a`, and one that isn't forced is enough to defer the cycle.
  return Object.freeze(
    all.filter((cycle) => cycle.some((node, at) => !forcing.has(`${node}>${cycle[(at + 1) % cycle.length]}`))),
  );
}

/**
 * Takes the first forced cycle alone; the others come up in later rounds of
 * `admitInstalledPluginSet`. Nodes that aren't packages are left out of the labels, and undefined
 * means that there is no cycle.
 */
function packagesInFirstCycle({ nodes, edges }: Required<PluginInstallationGraph>): string[] | undefined {
  const [cycle] = cycles(edges.filter(({ ordering }) => ordering));
  const labels = cycle?.flatMap((id) => nodes.find((node) => node.id === id && node.kind === 'package')?.label ?? []);
  return labels && [...new Set(labels)];
}

/**
 * Returns the first issue in a fixed order: size, then each edge's target, then cycles. An earlier
 * kind hides later ones until its packages are removed and the graph is judged again.
 */
export function pluginInstallationGraphIssue(
  graph: PluginInstallationGraph,
  limits: Limits = PLUGIN_INSTALLATION_GRAPH_LIMITS,
): PluginManifestIssue | null {
  const { nodes, edges } = partsOf(graph);
  // Comes first so that an oversized graph is neither indexed nor walked for cycles. Sizes equal
  // to the limits pass.
  if (nodes.length > limits.nodes || edges.length > limits.edges) {
    // Blames the package with the most edges, even if it is the number of nodes that is too high.
    const [largest] = [...Map.groupBy(edges, ({ pluginId }) => pluginId)].sort((a, b) => b[1].length - a[1].length);
    const max = nodes.length > limits.nodes ? limits.nodes : limits.edges;
    return manifestIssue('installationGraphLimit', { plugin: largest?.[0] ?? '', max });
  }
  const byId = new Map(nodes.map((node) => [node.id, node]));
  for (const { pluginId: plugin, to, reference, expects } of edges) {
    const target = byId.get(to);
    if (!target) return manifestIssue('installationGraphDangling', { plugin, reference });
    // The kind of an external target isn't compared with what the edge expects; it is enough that
    // the node exists.
    if (target.external || target.kind === expects) continue;
    return manifestIssue('installationGraphKind', { plugin, reference, expected: expects, actual: target.kind });
  }
  const ring = packagesInFirstCycle({ nodes, edges });
  return ring ? manifestIssue('installationGraphCycle', { plugin: ring[0] ?? '', cycle: ring.join(', ') }) : null;
}

/**
 * Blames all packages of a cycle, but one package for other issues. The name must match a package
 * node of the graph, so an issue that names nobody known gives an empty list.
 */
export function blamedPackages(graph: PluginInstallationGraph, issue: PluginManifestIssue | null): string[] {
  if (!issue) return [];
  const parts = partsOf(graph);
  if (issue.key === 'installationGraphCycle') return packagesInFirstCycle(parts) ?? [];
  const named = issue.vars['plugin'] ?? issue.vars['id'];
  return parts.nodes.filter(({ kind, label }) => kind === 'package' && label === named).map(({ label }) => label);
}

export function pluginInstallationGraphAdmission(
  rows: readonly InstallationRow[],
  options: { readonly catalogue?: Iterable<string>; readonly limits?: Limits } = {},
): PluginInstallationAdmission {
  const graph = pluginInstallationGraph(rows, options);
  // Undefined limits fall back to the default of `pluginInstallationGraphIssue`.
  const issue = pluginInstallationGraphIssue(graph, options.limits);
  const blocked = Object.freeze(blamedPackages(graph, issue));
  return Object.freeze({ graph, issue, blocked, deferredCycles: pluginInstallationGraphDeferredCycles(graph) });
}

/** The rest is judged again without what an issue has blocked, so that one faulty package can't hide another. */
export function admitInstalledPluginSet<Entry extends Pick<PluginPackageEntry, 'id' | 'manifest' | 'enabled'>>(
  entries: readonly Entry[],
  coordinates: Iterable<string> = PRODUCT_CATALOGUE_COORDINATES,
): { entries: readonly Entry[]; deferredCycles: readonly Cycle[] } {
  // Copied because an iterable may be spent after one pass, while `judge` needs the coordinates in
  // every round.
  const catalogue = [...coordinates];
  // Shared by the steps below: `judge` leaves out the ids in it, the loop adds to it, and `admit`
  // reads the text from it.
  const errors = new Map<string, string>();
  const judge = (): PluginInstallationAdmission => {
    // Entries without a manifest take no part in the graph and come back unchanged.
    const rows = entries.flatMap(({ id, manifest }) => (manifest && !errors.has(id) ? [{ id, manifest }] : []));
    return pluginInstallationGraphAdmission(rows, { catalogue });
  };
  const whole = judge();
  // Ends when no issue is left or when an issue can be pinned on nobody. With the rings `p, q` and
  // `x, y`, the first round blocks one pair, the second finds the other, and the third finds
  // nothing.
  for (let last = whole; last.issue && last.blocked.length > 0; last = judge()) {
    for (const id of last.blocked) errors.set(id, manifestIssueText(last.issue));
  }
  // Blocked entries are copied, so the caller's objects keep their state.
  const admit = (entry: Entry): Entry =>
    errors.has(entry.id) ? { ...entry, enabled: false, runtime: 'blocked', error: errors.get(entry.id) } : entry;
  // Without errors the caller's own array is returned. Deferred cycles come from the first round,
  // so they may include packages that were blocked afterwards.
  return { entries: errors.size === 0 ? entries : entries.map(admit), deferredCycles: whole.deferredCycles };
}
