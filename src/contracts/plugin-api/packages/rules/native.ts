/** The rules of the programs that a plugin runs outside its worker. */
import { pluginNativeChildrenCatalogueIssue } from '../../native/children.ts';
import { pluginNativeOperationsIssue } from '../../native/operations/catalogue-rule.ts';
import { extractNativeProfileGraph } from '../../native/profile-graph.ts';
import { pluginNativeProfiles, pluginNativeProfilesIssue } from '../../native/profiles.ts';
import { pluginSidecarsIssue } from '../../sidecars/rule.ts';
import {
  pluginHostServiceGraphEdges,
  pluginHostServiceGraphNodes,
  pluginManifestGraphRuleIssue,
} from '../dependencies/graph.ts';
import { manifestIssue } from '../manifest-issue.ts';
import type { PluginManifestRule } from './rule.ts';

/**
 * The check function is the rule's issue as it stands, so it receives the manifest and the context
 * directly.
 */
export const nativeProfilesRule: PluginManifestRule = { issue: pluginNativeProfilesIssue };

export const nativeOperationsRule: PluginManifestRule = {
  issue({ nativeOperations }) {
    // Null means that the block passes. Otherwise the returned name becomes the field variable of
    // a single message.
    const field = pluginNativeOperationsIssue(nativeOperations);
    return field === null ? null : manifestIssue('nativeOperations', { field });
  },
};

export const sidecarsRule: PluginManifestRule = {
  // entryExists may be undefined here and is handed on as it is, so the sidecar check must also
  // work without a file lookup.
  issue: ({ sidecars }, { entryExists }) => pluginSidecarsIssue(sidecars, entryExists),
};

export const nativeChildrenRule: PluginManifestRule = {
  issue(manifest) {
    // This check takes the whole manifest, not one block, and its answer goes into the message as
    // detail.
    const detail = pluginNativeChildrenCatalogueIssue(manifest);
    return detail === null ? null : manifestIssue('nativeChildrenCatalogue', { detail });
  },
};

/** Dependencies and profiles make one graph: a listener names configuration targets. */
export const graphRule: PluginManifestRule = {
  issue(manifest) {
    // The table lists nativeProfilesRule earlier, so the profiles read here have already passed.
    // Keep that order.
    const native = extractNativeProfileGraph(pluginNativeProfiles(manifest));
    // Both sources go into one call, since two calls would each see half of the graph.
    return pluginManifestGraphRuleIssue({
      nodes: [...pluginHostServiceGraphNodes(manifest), ...native.nodes],
      edges: [...pluginHostServiceGraphEdges(manifest), ...native.edges],
    });
  },
};
