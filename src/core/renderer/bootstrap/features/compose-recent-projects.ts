import type { WindowFeature, WorkbenchServices } from './contract.ts';

type Services = Pick<WorkbenchServices, 'hostApi' | 'tabs' | 'runBackground'>;

/** Opens the folder that a person picked among the recent ones of the application menu. */
export function composeRecentProjects({ hostApi, tabs, runBackground }: Services): WindowFeature {
  return {
    dispose: hostApi.onMenuOpenProject((folder) =>
      runBackground('open folder', () => tabs.workspace.openFolder(folder)),
    ),
  };
}
