import { LazyView } from '../../ui/panels/lazy-view.ts';
import { hasEnded } from '../../ui/views/running/running-work.ts';
import type { WindowFeature, WorkbenchServices } from './contract.ts';

type Services = Pick<WorkbenchServices, 'docks' | 'runningWork' | 'runBackground'>;

/** The bottom tab with the running work of all features, and its count. */
export function composeRunning({ docks, runningWork: work, runBackground }: Services): WindowFeature {
  const view = new LazyView(async () => {
    const { RunningView } = await import('../../ui/views/running/running-view.ts');
    // The host asks before it gives an address to the system's browser.
    return new RunningView({ work, runBackground, openUrl: (url) => void window.open(url, '_blank', 'noopener') });
  });
  return {
    bottomViews: [{ id: 'running', titleKey: 'running.title', view }],
    dispose: work.onChange(() =>
      docks.panels.bottomTab('running').setCount(work.entries().filter(({ row }) => !hasEnded(row)).length),
    ),
  };
}
