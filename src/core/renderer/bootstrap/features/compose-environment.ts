/*
 * Builds the window's toolchain controller over the host API and hangs three followers on it: the
 * status section, the pickers and the controller that restarts Python servers. When the project
 * changes, the controller follows the new folder at once, while the request for that folder's
 * snapshot waits for a timer. Cleanup takes the reverse order of construction: first the timer,
 * then the servers' controller, then the environment that it was built on.
 */
import type { EnvironmentLanguage } from '#contracts/shared/developer/environment.ts';
import { type CancelTimer, systemClock } from '#core/shared/lifecycle/clock.ts';
import { ProjectEnvironmentController } from '../../model/developer/environment/environment-controller.ts';
import { environmentSummary } from '../../model/developer/environment/environment-models.ts';
import { LspEnvironmentController } from '../../model/developer/environment/lsp-environment-controller.ts';
import type { Code } from './compose-code.ts';
import type { WindowFeature, WorkbenchServices } from './contract.ts';

export interface Environment extends WindowFeature {
  readonly environment: ProjectEnvironmentController;
  /** For a run or a test that was refused because its language has no toolchain selected. */
  readonly pickEnvironmentCandidate: (root: string, language: EnvironmentLanguage) => Promise<void>;
}

/** The search starts a dozen programs, which should not compete with the project's first files. */
const SEARCH_DELAY_MS = 1500;

/** The project's toolchains: their section of the status bar, its pickers, and the Python servers that follow them. */
export function composeEnvironment(services: WorkbenchServices, { hub }: Pick<Code, 'hub'>): Environment {
  const { hostApi, tabs, status, lifecycle, notify, runBackground } = services;
  // The first workspace folder stands for the project, and null means that no folder is open. It
  // is read at every call, so a later change of folders is seen without new wiring.
  const projectRoot = (): string | null => tabs.workspace.folders[0] ?? null;
  const environment = new ProjectEnvironmentController({
    snapshot: (root) => hostApi.devEnvSnapshot(root),
    refresh: (root) => hostApi.devEnvRefresh(root),
    select: (root, patch) => hostApi.devEnvSelect(root, patch),
    onChanged: (listener) => hostApi.onDevEnvChanged(listener),
  });
  environment.onDidChange(() => status.update());
  const pythonServers = new LspEnvironmentController(environment, {
    workspaceRoot: projectRoot,
    restartServer: (serverId, root) => hostApi.lspRestartServer(serverId, root),
    clearWorkspace: (root) => hub.refreshPythonLanguageServers(root, hostApi.platform),
  });
  pythonServers.start();

  // Imported when somebody first picks a toolchain, so the window starts without the code of the
  // pickers.
  const pickers = () => import('../../ui/developer/environment-pickers.ts');
  const ports = { environment, signal: lifecycle.signal, notify };
  const action = (): void =>
    runBackground('choose a toolchain', async () => {
      const root = projectRoot();
      if (root !== null) await (await pickers()).openEnvironmentLanguagePicker(ports, root);
    });
  let cancelSearch: CancelTimer | undefined;

  return {
    environment,
    pickEnvironmentCandidate: async (root, language) =>
      (await pickers()).pickEnvironmentCandidate(ports, root, language),
    statusSections() {
      const summary = environmentSummary(environment.snapshot());
      return summary ? [{ id: 'project-environment', ...summary, action }] : [];
    },
    projectChanged({ primary }) {
      environment.follow(primary);
      status.update();
      // A new project drops the search that still waits for the last one. Moving from A to B after
      // 400 ms cancels A's timer, and B's search starts 1500 ms after the move. With no project
      // left, the cancel still happens and nothing new is planned.
      cancelSearch?.();
      if (primary === null) return;
      cancelSearch = systemClock.after(SEARCH_DELAY_MS, () => {
        environment.snapshotFor(primary).catch((error: unknown) => {
          // A search can fail after the window has moved on. The warning is then left out, because
          // it would speak of a project that is no longer open.
          if (primary === projectRoot()) console.warn('[dev-env] workspace environment refresh failed:', error);
        });
      });
    },
    cleanups: {
      environment() {
        cancelSearch?.();
        pythonServers.dispose();
        environment.dispose();
      },
    },
  };
}
