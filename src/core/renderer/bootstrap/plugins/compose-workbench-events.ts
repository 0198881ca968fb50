import type { PluginHostFeature } from '../../plugin-host/feature.ts';
import type { PluginHost } from '../../plugin-host/host.ts';
import type { WorkbenchServices } from '../features/contract.ts';

/** Tells the plugin host what happens in the workbench. */
export function composeWorkbenchEvents({ join, tabs }: WorkbenchServices, host: PluginHost): PluginHostFeature {
  /** The payload is the tab's id; the partition is the file's path, or that id for a text without a file. */
  const publishDocument = (kind: 'fileOpen' | 'fileSave' | 'doc') => (tabId: string) => {
    if (!host.contributions.hasSubscribers(kind)) return;
    const path = tabs.groups.findTab(tabId)?.tab.filePath;
    if (path !== undefined || kind === 'doc') host.publish(kind, tabId, path ?? tabId);
  };
  join({
    code: {
      documentOpened: publishDocument('fileOpen'),
      documentChanged: publishDocument('doc'),
      documentSaved: publishDocument('fileSave'),
    },
    projectChanged({ folders, primary }, primaryChanged) {
      host.publish('folders', folders);
      if (primaryChanged) host.publish('folder', primary);
    },
    folderChanged: (changes) => host.publish('fsChanged', changes),
  });
  return {};
}
