/*
 * Keeps the newest control of each subscription kind that a worker has sent, and turns the
 * window's events into messages for that worker. The listeners are registered once, when the
 * bridge is made, and look up the control at each event, so a new control takes effect without
 * subscribing again. A control for the theme or the folders is answered at once with the current
 * state, while one for file saves or folder changes only brings what happens later.
 */
import {
  pluginWorkerSubscriptionMatches,
  type PluginWorkerSubscriptionControl,
  type PluginWorkerSubscriptionFilter,
} from '#contracts/plugin-api/workers/subscriptions.ts';
import { MAX_FS_CHANGED_PATHS } from '#contracts/plugin-api/workers/limits.ts';
import type { FolderChanges } from '#contracts/shared/files/file-records.ts';
import { selectRootForPath } from '#core/shared/platform/workspace-roots.ts';
import type { PluginContributionRegistry } from '../../contributions/registry.ts';
import type { PluginWorkerRecord } from '../../feature.ts';
import type { PluginHostInternals } from '../../internals.ts';

type Control = PluginWorkerSubscriptionControl;

/**
 * Serves a worker's subscriptions to the theme, the folders and files, in a window whose host doesn't. Only the host
 * knows what a root's ref stands for, so a filter that names one is refused here.
 */
export function createWorkerSubscriptionBridge(
  worker: PluginWorkerRecord,
  internals: PluginHostInternals,
  contributions: PluginContributionRegistry,
): (control: Control) => void {
  const controls = new Map<Control['kind'], Control>();
  const { workspaceAccess } = worker;
  // A control with no entries ends the subscription, but stays in the map so that its revision
  // still bars older ones.
  const active = (kind: Control['kind']): Control | undefined => {
    const control = controls.get(kind);
    return control?.entries.length ? control : undefined;
  };
  const matches = (path: string, filter: PluginWorkerSubscriptionFilter | undefined): boolean => {
    const selection = selectRootForPath(internals.currentFolders(), path, internals.api.platform);
    if (selection.state !== 'selected') return false;
    // For the root `C:\w`, the path `C:\w\src\a.ts` leaves `\src\a.ts`, and the filter gets
    // `src/a.ts`.
    const relative = path.slice(selection.root.path.length).replaceAll('\\', '/').replace(/^\//, '');
    return pluginWorkerSubscriptionMatches(relative, filter);
  };
  const postState = (kind: 'theme' | 'folders', more?: { initial: true }): void => {
    const subscriptionRevision = active(kind)?.revision;
    if (subscriptionRevision === undefined) return;
    const stamp = { subscriptionRevision, ...more };
    if (kind === 'theme') worker.post({ type: 'theme-changed', theme: internals.themeType(), ...stamp });
    else worker.post({ type: 'workspace-changed', folders: [...internals.currentFolders()], ...stamp });
  };

  contributions.subscribeTo(worker.id, 'theme', () => postState('theme'));
  contributions.subscribeTo(worker.id, 'folders', () => postState('folders'));
  contributions.subscribeTo(worker.id, 'fileSave', ({ partition: path }) => {
    const { entries = [], revision: subscriptionRevision } = active('fileSave') ?? {};
    for (const { id, filter } of entries) {
      if (matches(path, filter)) worker.post({ type: 'file-saved', subscriptionRevision, subscriptionId: id, path });
    }
  });
  contributions.subscribeTo(worker.id, 'fsChanged', ({ payload, dropped }) => {
    const changes = payload as FolderChanges;
    const { entries = [], revision: subscriptionRevision } = active('fs') ?? {};
    for (const { id, filter } of entries) {
      const paths = changes.paths.filter((path) => matches(path, filter));
      // A bulk message names no paths. It goes out even when no path matches, since what was
      // dropped can't be held against the filter.
      const bulk = changes.bulk || dropped > 0 || paths.length > MAX_FS_CHANGED_PATHS;
      if (!bulk && paths.length === 0) continue;
      worker.post({ type: 'fs-changed', subscriptionRevision, subscriptionId: id, paths: bulk ? [] : paths, bulk });
    }
  });

  return (control) => {
    const { kind, revision, entries } = control;
    // A revision must be above the last one accepted for its kind: after 3, another 3 or a 2 is
    // ignored, and so is a first control with 0.
    if (revision <= (controls.get(kind)?.revision ?? 0)) return;
    const isState = kind === 'theme' || kind === 'folders';
    if (entries.some(({ filter }) => filter?.root)) throw new Error('plugin_subscription_main_required');
    if (!isState && workspaceAccess === 'denied') return;
    if (!isState && workspaceAccess === 'undeclared' && entries.length > 0)
      throw new Error('plugin_subscription_refused');
    // A control that was refused above never gets here, so the earlier one stays in force. This
    // comes before `postState`, which reads the revision from the map.
    controls.set(kind, control);
    if (isState) postState(kind, { initial: true });
  };
}
