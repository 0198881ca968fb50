/*
 * Builds the registries for roots, snapshots, text readers, text streams and targets, and wires
 * together those that share limits. The snapshot registry comes before the text readers, which
 * read through it, and also supplies the count of streams. One release function offers a ref to
 * each holder in turn, so its caller need not know the kind.
 */
import { PluginTransferBufferBudget } from '../../../plugin-host/resources/buffer-budget.ts';
import { PluginResourceRegistry } from '../../../plugin-host/resources/registry.ts';
import { PluginRootRegistry } from '../../../plugin-host/resources/roots/registry.ts';
import { PluginTextStreamRegistry } from '../../../plugin-host/resources/streams/registry.ts';
import { PluginTargetRegistry } from '../../../plugin-host/resources/targets/registry.ts';
import { PluginResourceTextIndexes } from '../../../plugin-host/resources/text/indexes.ts';

/**
 * Derived from the returned object, so a registry added there becomes part of the services without
 * a second declaration.
 */
export type PluginResourceComposition = ReturnType<typeof createPluginResourceComposition>;

/** The host's one set of registries. They share one budget of bytes in flight and one count of text streams. */
export function createPluginResourceComposition(
  spoolRoot: () => string,
  openFolders?: (ownerId: string) => readonly string[] | null,
) {
  const pluginRoots = new PluginRootRegistry(openFolders);
  const pluginBufferBudget = new PluginTransferBufferBudget();
  const pluginResources = new PluginResourceRegistry(spoolRoot, pluginBufferBudget);
  // Both text registries below get this same object; a separate one for each would let them exceed
  // the common count together.
  const room = pluginResources.textStreams;
  const pluginResourceText = new PluginResourceTextIndexes(pluginResources, room, undefined, pluginBufferBudget);
  const pluginTextStreams = new PluginTextStreamRegistry(room, undefined, pluginBufferBudget);
  const pluginTargets = new PluginTargetRegistry();
  return {
    pluginRoots,
    pluginBufferBudget,
    pluginResources,
    pluginResourceText,
    pluginTextStreams,
    pluginTargets,
    /** Releases a ref of whatever kind: each holder ignores one that is not its own, or not that plugin's. */
    retireRef: (ownerId: string, pluginId: string, installationId: string, ref: unknown): void => {
      // The holders differ in the order of their arguments and in whether they take the plugin id,
      // the installation id or both. These ids are plain strings, so the compiler does not notice
      // when they are swapped.
      pluginResources.close(ownerId, ref, installationId);
      pluginResources.closeStream(ownerId, ref, installationId);
      pluginResourceText.close(ownerId, installationId, ref);
      pluginTextStreams.close(ownerId, installationId, ref);
      pluginRoots.closeProduct(ownerId, pluginId, installationId, ref);
      pluginRoots.closeTransfer(ownerId, pluginId, ref);
      pluginTargets.close(ownerId, ref, pluginId);
    },
  };
}
