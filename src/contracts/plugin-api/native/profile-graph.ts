/** What native profiles refer to, as nodes and edges of the manifest's graph. */
import { freezeTree } from '../contracts/freeze-tree.ts';
import { asText } from '../contracts/own.ts';
import {
  configTargetNodeId,
  type PluginManifestGraph,
  type PluginManifestGraphEdge,
  type PluginManifestGraphNode,
} from '../packages/dependencies/graph.ts';
import { manifestValues } from '../packages/manifest-reading.ts';
import { isRecord, membersOf } from '../workers/argument-primitives/primitives.ts';

/**
 * Each kind has its own prefix, so equal names of different kinds stay apart in the one node map:
 * "db" is "native-binding:db" as a binding and "source-use:db" as a source use. The ids carry no
 * profile, so profiles that name the same thing meet at one node.
 */
const GRAPH_NODE_ID = {
  originScope: (id: string) => `origin-scope:${id}`,
  parameter: (id: string) => `native-parameter:${id}`,
  targetPolicy: (id: string) => `target-policy:${id}`,
  binding: (id: string) => `native-binding:${id}`,
  sourceUse: (id: string) => `source-use:${id}`,
  configTarget: configTargetNodeId,
};
type SlotKind = keyof typeof GRAPH_NODE_ID;
type Slots = Readonly<Record<string, SlotKind>>;

/**
 * Keys are members of the listener, values the kind that their entries refer to.
 */
const LISTENER_GRAPH_SLOTS: Slots = { consumerBindingIds: 'binding', configTargetIds: 'configTarget' };

/**
 * `KINDS` must cover each key of `GRAPH_NODE_ID`, since an edge looks up there what its reference
 * expects.
 */
export interface NativeProfileGraphPolicy {
  readonly isRecord: (value: unknown) => value is Readonly<Record<string, unknown>>;
  readonly KINDS: Readonly<Record<'profile' | 'networkTarget' | SlotKind, string>>;
  readonly TARGET_GRAPH_SLOTS: Slots;
  readonly PLUGIN_NATIVE_AUTHORITY_GRAPH: string;
  readonly PLUGIN_NATIVE_LISTENER_GRAPH: string;
}

export const NATIVE_PROFILE_GRAPH_POLICY: NativeProfileGraphPolicy = freezeTree({
  isRecord,
  KINDS: {
    profile: 'native-profile',
    networkTarget: 'network-target',
    originScope: 'origin-scope',
    parameter: 'launch-parameter',
    targetPolicy: 'target-policy',
    binding: 'endpoint-binding',
    sourceUse: 'source-use',
    configTarget: 'config-target',
  },
  TARGET_GRAPH_SLOTS: {
    originScopeIds: 'originScope',
    parameterIds: 'parameter',
    targetPolicyIds: 'targetPolicy',
    bindingIds: 'binding',
    sourceUseIds: 'sourceUse',
  },
  PLUGIN_NATIVE_AUTHORITY_GRAPH: 'native-authority',
  PLUGIN_NATIVE_LISTENER_GRAPH: 'native-listener',
});

/**
 * The rows are of unknown shape, so members are read through the tolerant helpers and turned to
 * text.
 */
export function extractNativeProfileGraph(
  rows: readonly unknown[],
  policy = NATIVE_PROFILE_GRAPH_POLICY,
): Required<PluginManifestGraph> {
  const nodes = new Map<string, PluginManifestGraphNode>();
  const edges: PluginManifestGraphEdge[] = [];

  // The first node under an id stays, and a later call changes neither its kind nor its label. A
  // null kind marks something that is only referred to here, hence external. The id comes back for
  // use as the end of an edge.
  function addNode(id: string, kind: string | null, label: string): string {
    if (!nodes.has(id)) nodes.set(id, { id, kind, label, external: kind === null });
    return id;
  }

  function addEdges(graph: string, from: string, holder: Readonly<Record<string, unknown>>, slots: Slots): void {
    for (const [slot, kind] of Object.entries(slots)) {
      // A reference listed twice gives two edges but one node.
      for (const reference of Array.from(manifestValues(holder[slot]), asText)) {
        const to = GRAPH_NODE_ID[kind](reference);
        // A configuration target must meet the manifest's own declaration, or it dangles.
        if (kind !== 'configTarget') addNode(to, null, reference);
        // The edge carries the expected kind, because the node it points to may have none: "db" in
        // `bindingIds` leads to "native-binding:db" and expects "endpoint-binding".
        edges.push({ graph, from, slot, to, reference, expects: policy.KINDS[kind] });
      }
    }
  }

  for (const row of rows) {
    const { id, platform, profile } = membersOf(row);
    // The platform belongs to the node id, so one profile id on darwin and linux makes two nodes
    // with the same label.
    const variant = `${asText(id)}/${asText(platform)}`;
    const profileNode = addNode(`native:${variant}`, policy.KINDS.profile, asText(id));
    const { network, listener } = membersOf(profile);
    for (const target of manifestValues(membersOf(network)['targets'])) {
      // Without a text id no node id can be formed, so such a target is left out together with its
      // references.
      if (!policy.isRecord(target) || typeof target['id'] !== 'string') continue;
      const from = addNode(
        `native-target:${variant}:${target['id']}`,
        policy.KINDS.networkTarget,
        `${asText(id)}/${target['id']}`,
      );
      // The edges start at the target. None joins it to its profile; only the shared variant in
      // both ids does.
      addEdges(policy.PLUGIN_NATIVE_AUTHORITY_GRAPH, from, target, policy.TARGET_GRAPH_SLOTS);
    }
    // Other listener modes add no edges. A listener has no node of its own, so its references
    // start at the profile.
    if (policy.isRecord(listener) && listener['mode'] === 'private-service') {
      addEdges(policy.PLUGIN_NATIVE_LISTENER_GRAPH, profileNode, listener, LISTENER_GRAPH_SLOTS);
    }
  }
  return freezeTree({ nodes: [...nodes.values()], edges });
}
