import {
  DECLARED_PLUGIN_STYLESHEET,
  declaredPluginArtifactKinds,
} from '#contracts/plugin-api/packages/artifacts/references.ts';
import type { PluginEntry } from '../../plugin-host/activation/contract.ts';
import { mountDeclaredStyles, pluginStyleElements } from '../../plugin-host/chrome/declared-styles.ts';
import type { PluginHostFeature } from '../../plugin-host/feature.ts';
import type { PluginHost } from '../../plugin-host/host.ts';
import type { WorkbenchServices } from '../features/contract.ts';

/** A builtin package has only the files that its manifest names. */
function hasStylesheet({ builtin, manifest }: Pick<PluginEntry, 'builtin' | 'manifest'>): boolean {
  return builtin && declaredPluginArtifactKinds(manifest).has(DECLARED_PLUGIN_STYLESHEET);
}

/** A builtin plugin's style sheet is in the page for as long as its chrome is. */
export function composeStyles({ hostApi }: WorkbenchServices, { lifecycle }: PluginHost): PluginHostFeature {
  let shown = new Set<string>();
  function keepOnly(entries: readonly PluginEntry[]): void {
    shown = new Set(entries.map(({ id }) => id));
    for (const [id, style] of pluginStyleElements()) if (!shown.has(id)) style.remove();
  }
  /** The host reads by the declaration only until the plugin's code is admitted. */
  async function read({ id, principal, declarationTag }: Pick<PluginEntry, 'id' | 'principal' | 'declarationTag'>) {
    if (principal !== undefined) return hostApi.pluginsReadFile(principal, DECLARED_PLUGIN_STYLESHEET);
    return declarationTag === undefined ? null : hostApi.pluginsReadDeclaredStylesheet(id, declarationTag);
  }
  const options = { read, isLive: () => !lifecycle.isDisposed, isWaiting: (id: string) => shown.has(id) };
  return {
    syncDeclared(entries) {
      keepOnly(entries);
      void mountDeclaredStyles(entries.filter(hasStylesheet), options);
    },
    worker: (worker) => ({ activated: () => mountDeclaredStyles([worker].filter(hasStylesheet), options) }),
    dispose: () => keepOnly([]),
  };
}
