/** The references between the declarations of one manifest, as a graph that must be whole, typed and without a cycle. */
import { freezeTree } from '../../contracts/freeze-tree.ts';
import { canonicalPluginServiceName } from '../../contracts/service-names.ts';
import { pluginProvidedServiceNames } from '../../services/declarations.ts';
import { manifestIssue, type PluginManifestIssue } from '../manifest-issue.ts';
import { pluginConfigTargets } from './configuration.ts';
import { pluginHostServices } from './host-services.ts';

/**
 * Turns host services, config targets and provided services into nodes, and the references that
 * host services hold into edges, then judges any graph of that shape. The rule check takes nodes
 * and edges as plain data, so it does not depend on how they were made. It tests sizes first, then
 * each edge against its target, then fan-out, and walks for cycles last, when every target is
 * known to exist. Node ids are the link between the two halves: an edge finds its node only if
 * both were named by the same id function.
 */
export interface PluginManifestGraphLimits {
  readonly nodes: number;
  readonly edges: number;
  /** Edges that leave one node. */
  readonly fanOut: number;
}

/**
 * The defaults; pluginManifestGraphRuleIssue takes other limits as its second argument. A count
 * equal to the limit still passes.
 */
export const PLUGIN_MANIFEST_GRAPH_LIMITS: PluginManifestGraphLimits = Object.freeze({
  nodes: 512,
  edges: 1024,
  fanOut: 64,
});

export interface PluginManifestGraphNode {
  readonly id: string;
  /** Null for a placeholder. */
  readonly kind: string | null;
  /** What a person calls it. */
  readonly label: string;
  /** Declared elsewhere, so that its kind is only what the edges take it for. */
  readonly external: boolean;
}

/**
 * "to" is the node id that is looked up, while "reference" is kept for messages, since the two can
 * differ in prefix and in spelling.
 */
export interface PluginManifestGraphEdge {
  readonly graph: string;
  readonly from: string;
  /** The field that holds the reference. */
  readonly slot: string;
  readonly to: string;
  /** As written. */
  readonly reference: string;
  /** The kind that the target must have. */
  readonly expects: string;
}

export interface PluginManifestGraph {
  readonly nodes?: readonly PluginManifestGraphNode[];
  readonly edges?: readonly PluginManifestGraphEdge[];
}

export const PLUGIN_HOST_SERVICE_GRAPH = 'host-services';
/**
 * Maps the field of a host service row to the kind its target must have. The values have to equal
 * the kinds given in pluginHostServiceGraphNodes, or every such edge would fail on its kind.
 */
export const PLUGIN_HOST_SERVICE_BINDING_SLOTS = Object.freeze({ configTarget: 'config-target', service: 'service' });

/**
 * The prefix keeps the kinds apart: a host service "main" and a config target "main" become
 * "host-service:main" and "config-target:main".
 */
export const hostServiceNodeId = (id: string): string => `host-service:${id}`;
export const configTargetNodeId = (id: string): string => `config-target:${id}`;
/**
 * The name is made canonical for nodes and edges alike, so a reference meets its service by
 * canonical name and not by exact spelling.
 */
export const serviceNodeId = (name: string): string => `service:${canonicalPluginServiceName(name)}`;

export function pluginHostServiceGraphNodes(manifest: unknown): readonly PluginManifestGraphNode[] {
  const node = (kind: string, id: string, label: string) => ({ id, kind, label, external: false });
  return freezeTree([
    ...pluginHostServices(manifest).map(({ id }) => node('host-service', hostServiceNodeId(id), id)),
    ...pluginConfigTargets(manifest).map(({ id }) => node('config-target', configTargetNodeId(id), id)),
    ...pluginProvidedServiceNames(manifest).map((name) => node('service', serviceNodeId(name), name)),
  ]);
}

export function pluginHostServiceGraphEdges(manifest: unknown): readonly PluginManifestGraphEdge[] {
  const edges = pluginHostServices(manifest).flatMap((row) =>
    (['configTarget', 'service'] as const).flatMap((slot) => {
      const reference = row[slot];
      // A slot that is not filled makes no edge, so a row gives between zero and two.
      if (reference === undefined) return [];
      const from = hostServiceNodeId(row.id);
      const to = slot === 'service' ? serviceNodeId(reference) : configTargetNodeId(reference);
      const expects = PLUGIN_HOST_SERVICE_BINDING_SLOTS[slot];
      return [{ graph: PLUGIN_HOST_SERVICE_GRAPH, from, slot, to, reference, expects }];
    }),
  );
  return freezeTree(edges);
}

export function pluginManifestGraphRuleIssue(
  { nodes = [], edges = [] }: PluginManifestGraph,
  limits = PLUGIN_MANIFEST_GRAPH_LIMITS,
): PluginManifestIssue | null {
  if (nodes.length > limits.nodes) return manifestIssue('manifestGraphNodeLimit', { max: limits.nodes });
  if (edges.length > limits.edges) return manifestIssue('manifestGraphEdgeLimit', { max: limits.edges });
  // If two nodes share an id, the later one is kept; duplicates are not reported here.
  const byId = new Map(nodes.map((node) => [node.id, node]));
  const labelOf = (id: string): string => byId.get(id)?.label ?? id;
  const demands = new Map<string, string>();
  const outgoing = new Map<string, string[]>();
  for (const { from, slot, to, reference, expects } of edges) {
    const target = byId.get(to);
    const where = { id: labelOf(from), slot, reference };
    if (!target) return manifestIssue('manifestGraphDangling', where);
    // The kind of an external node is not compared, because it may be a null placeholder. The
    // check on demands below covers it.
    if (!target.external && target.kind !== expects) {
      return manifestIssue('manifestGraphKind', { ...where, expected: expects, actual: target.kind });
    }
    // All edges to one target must expect the same kind. Declared targets have met this already,
    // so it bites on external ones: if the first edge takes X for a "service" and a later one for
    // a "config-target", the second is refused.
    const expected = demands.get(to) ?? expects;
    if (expected !== expects) return manifestIssue('manifestGraphRole', { reference, expected, actual: expects });
    demands.set(to, expects);
    // Repeated edges to the same target are kept, so each one counts towards the fan-out.
    outgoing.set(from, [...(outgoing.get(from) ?? []), to]);
  }
  for (const [from, targets] of outgoing) {
    const max = limits.fanOut;
    if (targets.length > max) return manifestIssue('manifestGraphFanOut', { id: labelOf(from), max });
  }
  const closing = firstCycle(outgoing);
  return closing === null ? null : manifestIssue('manifestGraphCycle', { id: labelOf(closing) });
}

/** The cycles that a depth-first walk closes, each begun at the node where it closes. */
export function* cyclesIn(outgoing: ReadonlyMap<string, readonly string[]>): Generator<readonly string[], void, void> {
  const marks = new Map<string, 'visiting' | 'done'>();
  for (const root of outgoing.keys()) {
    // Reached from an earlier root, so its edges have been walked already.
    if (marks.has(root)) continue;
    marks.set(root, 'visiting');
    // An explicit stack in place of recursion, so a long chain cannot exhaust the call stack. With
    // a→b, b→c and c→b the path grows to a, b, c; the edge from c finds b still "visiting", and
    // the part from b on, [b, c], is yielded.
    const path = [{ node: root, next: 0 }];
    for (let frame = path.at(-1); frame; frame = path.at(-1)) {
      // The increment is stored in the frame, so a node resumes at its next edge once a child is
      // popped. A node without outgoing edges gives undefined at once and is marked done.
      const target = outgoing.get(frame.node)?.[frame.next++];
      if (target === undefined) {
        marks.set(frame.node, 'done');
        path.pop();
      } else if (!marks.has(target)) {
        marks.set(target, 'visiting');
        path.push({ node: target, next: 0 });
      } else if (marks.get(target) === 'visiting') {
        // Only a target still on the path closes a cycle. One that is "done" is passed over, so
        // two nodes that share a target make none. The walk goes on after the yield.
        yield path.slice(path.findIndex(({ node }) => node === target)).map(({ node }) => node);
      }
    }
  }
}

/** The node at which the first of them closes, or null. */
export function firstCycle(outgoing: ReadonlyMap<string, readonly string[]>): string | null {
  // Returning from the loop stops the generator, so the rest of the graph is not walked.
  for (const [node] of cyclesIn(outgoing)) return node ?? null;
  return null;
}
