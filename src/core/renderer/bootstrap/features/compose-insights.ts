/*
 * Keeps the insights workbench behind a lazy loader and gives the window what has to exist before
 * it: gutter extensions, command routes, conditions and the port for profile files. A command
 * loads the workbench and then acts on it, and so does coverage that a test run hands over. The
 * conditions look at a workbench that is already there, so asking whether a command applies loads
 * no code.
 */
import { profileFormat } from '#core/shared/developer/insights/profile-format.ts';
import { lazy, type Lazy } from '#core/shared/lifecycle/lazy.ts';
import type { AppDeveloperWorkflowUi } from '../../application/developer/insights/developer-workflow-ui.ts';
import type { InsightsActions } from '../../application/developer/insights/insights-actions.ts';
import { coverageGutterExtension, profileGutterExtension } from '../../workbench/editor/insights/gutter-slots.ts';
import type { Code } from './compose-code.ts';
import type { Environment } from './compose-environment.ts';
import type { WindowFeature, WorkbenchServices } from './contract.ts';
import type { InsightsWorkbench } from './workbenches/insights-workbench.ts';

export interface Insights extends WindowFeature {
  readonly workbench: Lazy<InsightsWorkbench>;
  /** Marks the lines that a test run reached, as long as `runCurrent` holds. */
  readonly acceptTestCoverage: AppDeveloperWorkflowUi['acceptTestCoverage'];
}

/** Coverage in the editors, profile runs, and the viewer of profile files. */
export function composeInsights(
  services: WorkbenchServices,
  { hub }: Pick<Code, 'hub'>,
  toolchains: Environment,
): Insights {
  const { tabs, lifecycle, join, runBackground } = services;
  const workbench = lazy(
    () => import('./workbenches/insights-workbench.ts'),
    ({ buildAppInsights }) => join(buildAppInsights(services, toolchains)),
    lifecycle.signal,
  );
  // Turns an action into a command handler. The load happens inside the background task, so a
  // failed import is handled there together with a failure of the action itself.
  const route = (label: string, act: (actions: InsightsActions) => Promise<unknown>) => (): void =>
    runBackground(label, async () => act((await workbench.load()).ui.actions));
  // Undefined until something has loaded the workbench. Stop, reveal and open are therefore off at
  // first, which fits: a profile that was never started in this window can't be stopped.
  const profiling = () => workbench.current?.ui.insights.profiling.snapshot(tabs.workspace.primary ?? '');
  const hasProject = (): boolean => tabs.workspace.primary !== null;
  const hasArtifact = (): boolean => Boolean(profiling()?.current?.artifactPath);
  // Connected at once rather than with the workbench, so editors opened before its first use have
  // the extensions too.
  hub.connect({ coverageGutterExtension, profileGutterExtension });

  return {
    workbench,
    acceptTestCoverage: async (...values) => (await workbench.load()).ui.acceptTestCoverage(...values),
    routes: {
      'import-coverage': route('import coverage', (actions) => actions.importCoverage()),
      'profile-current-file': route('profile', (actions) => actions.profileCurrentFile()),
      'profile-stop': route('stop profiling', (actions) => actions.stopProfile()),
      'profile-reveal': route('reveal profile', (actions) => actions.revealProfile()),
      'profile-open': route('open profile', (actions) => actions.openProfile()),
      'select-py-spy': route('select py-spy', (actions) => actions.selectPySpy()),
    },
    conditions: {
      'import-coverage': hasProject,
      'profile-current-file': hasProject,
      'profile-stop': () => Boolean(profiling()?.running),
      'profile-reveal': hasArtifact,
      'profile-open': hasArtifact,
    },
    ports: {
      // The format is checked before anything loads. For a path that is no profile the answer is a
      // plain undefined and not a promise, so the caller knows at once that the file is not taken
      // here.
      openProfileFile: (path, options) =>
        profileFormat(path) ? workbench.load().then(({ profiles }) => profiles.openPath(path, options)) : undefined,
    },
  };
}
