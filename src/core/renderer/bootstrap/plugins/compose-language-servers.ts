import { pluginLanguageServerConfigs } from '#core/shared/lsp/plugin-servers.ts';
import type { PluginEntry } from '../../plugin-host/activation/contract.ts';
import type { PluginHostFeature } from '../../plugin-host/feature.ts';
import type { WorkbenchServices } from '../features/contract.ts';
import type { PluginNeighbours } from './features.ts';

const serversOf = ({ id, manifest }: PluginEntry) => pluginLanguageServerConfigs(id, manifest);

/** A plugin's language servers serve their files by the declaration alone: its worker need not run. */
export function composeLanguageServers({ hostApi }: WorkbenchServices, { code }: PluginNeighbours): PluginHostFeature {
  let serving: readonly PluginEntry[] = [];
  return {
    syncDeclared(entries) {
      serving = entries
        .filter((entry) => serversOf(entry).length > 0)
        .toSorted((first, second) => (first.id < second.id ? -1 : 1));
      code.setPluginServers(serving.flatMap(serversOf));
    },
    // After a new permission or version the servers are declared as before, but may now run, or are other programs.
    dispose: hostApi.onPluginsQuiesce(({ phase, committed, order }) => {
      if (phase === 'released' && committed !== false && serving.some(({ id }) => order.includes(id)))
        code.hub.restart();
    }),
  };
}
