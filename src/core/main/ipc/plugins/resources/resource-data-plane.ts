/*
 * Builds the family of methods with which a plugin runtime reaches files, roots, snapshots,
 * streams and packaged assets. The outer call takes the shared services; the function it returns
 * is called with the identity of one runtime and binds the methods to it. Refs made for an answer
 * are remembered until that answer is delivered or dropped, so that an undelivered one can be
 * released.
 */
import { pluginAssetTarget } from '#contracts/plugin-api/packages/artifacts/entries.ts';
import { pluginAssetTextPage } from '#contracts/plugin-api/packages/asset-pages.ts';
import { isPluginRelativePath } from '#contracts/plugin-api/packages/paths.ts';
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { BulkFileEffects } from '../../../filesystem/effects/bulk-file-effects.ts';
import type { PathFileEffects } from '../../../filesystem/effects/path-file-effects.ts';
import { binderOf, firstBinderOf } from '../../../plugin-host/resources/broker/binder.ts';
import { bindMainPluginPathFiles } from '../../../plugin-host/resources/broker/path-files.ts';
import { bindMainPluginResources } from '../../../plugin-host/resources/broker/resources.ts';
import { bindMainPluginFiles } from '../../../plugin-host/resources/broker/root-files.ts';
import type { PluginManager } from '../../../plugin-host/manager/plugin-manager.ts';
import { PluginResourceError, pluginResourceFailureCode } from '../../../plugin-host/resources/errors.ts';
import type { PluginDataPlaneFamily } from '../../../plugin-host/runtime/broker/contract.ts';
import type { PluginResourceServices } from './resource-calls.ts';

/** What the plugin manager knows of the installed packages. */
type PackageTexts = Pick<PluginManager, 'readManifest' | 'readPackageText'>;

/** The methods on files, roots and snapshots, which the host serves without the window. */
export function createPluginResourceFamily(
  services: PluginResourceServices,
  pathFiles: PathFileEffects,
  bulkFiles: BulkFileEffects,
  packages: PackageTexts,
): PluginDataPlaneFamily {
  const {
    pluginRoots,
    pluginResourceText: lines,
    pluginTextStreams: streams,
    files,
    effects,
    targetEffects,
  } = services;
  // These two hold nothing of a single runtime, so they are made once and reused for each; the
  // other binders close over the runtime's own ids or refs.
  const fileBinders = [bindMainPluginPathFiles(pathFiles, bulkFiles), bindMainPluginFiles(files)];
  return ({ ownerId, pluginId, installationId, generation }) => {
    const retire = (ref: unknown): void => services.retireRef(ownerId, pluginId, installationId, ref);
    // Not every ref in an answer is fresh: a root may be in use from an earlier one.
    const freshRefs = new WeakMap<object, PluginRef>();
    // Notes the new ref under the very answer object that carries it. The answer must be passed on
    // as the same object, since a copy would not be found again.
    const minted = <Answer extends object>(answer: Answer, ref: PluginRef): Answer => {
      freshRefs.set(answer, ref);
      return answer;
    };
    const binders = [
      ...fileBinders,
      bindMainPluginResources({ effects, targetEffects, lines, streams, minted }),
      binderOf({
        'workspace.roots': () => pluginRoots.list(ownerId),
        'storage.getProductRoot': (actor, [declaredPath]) => services.admitDeclaredRoot(actor, declaredPath),
        'resource.release': (_actor, [ref]) => retire(ref),
        'resource.readAsset': async (_actor, [asset, offset]) => {
          const { path } = pluginAssetTarget(packages.readManifest(pluginId), asset);
          // A target outside the package's relative paths is never read; it goes to the paging
          // step as null.
          const text = isPluginRelativePath(path) ? await packages.readPackageText(pluginId, path) : null;
          try {
            // Only the paging is guarded here: a failure to read the manifest or the package text
            // keeps its own error.
            return pluginAssetTextPage(text, offset);
          } catch {
            throw new PluginResourceError(
              'plugin_asset_page_invalid',
              'the text is too long, or ends before that page',
            );
          }
        },
      }),
    ];
    return {
      bind: firstBinderOf(binders),
      onUndeliveredResult(value) {
        // Only objects can be keys of the weak map. An answer that brought no new ref yields
        // undefined, so a root that was merely listed again is not closed.
        if (typeof value === 'object' && value !== null) retire(freshRefs.get(value));
      },
      failureCode: pluginResourceFailureCode,
      // Forgets what the roots hold for this generation only, so the same installation's other
      // generations are left alone.
      dispose: () => pluginRoots.forgetGeneration(ownerId, installationId, generation),
    };
  };
}
