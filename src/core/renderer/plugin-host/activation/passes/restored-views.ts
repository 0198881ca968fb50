/** The plugins whose tabs come back with the session. */
import { pluginDeclaredViews } from '#contracts/plugin-api/views/declarations.ts';
import { readPluginViewLayout, type PluginViewLayoutEntry } from '#contracts/plugin-api/views/layout.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import type { PluginEntry } from '../contract.ts';
import type { DeferredActivation } from '../deferred/deferred-activation.ts';
import type { PluginLifecycleCoordinator } from '../lifecycle/coordinator.ts';
import { RESTORED_VIEW_WAIT_MS } from '../limits.ts';
import type { PluginActivationPasses } from './passes.ts';

/** Whether the plugin, as it is now, can open the tab. */
export function ownsRestoredView(
  entry: PluginEntry,
  { pluginId, installation, record }: PluginViewLayoutEntry,
): boolean {
  // The installation tag must match as well as the id, so a tab recorded under another
  // installation of the same plugin is refused. A view with the right id on a surface other than
  // `tab` does not count.
  return (
    entry.id === pluginId &&
    entry.enabled &&
    entry.installationTag === installation &&
    pluginDeclaredViews(entry.manifest).some(({ id, surface }) => id === record.templateId && surface === 'tab')
  );
}

export function restoredPluginViewOwners(runnable: readonly PluginEntry[], layout: unknown): string[] {
  const { entries } = readPluginViewLayout(layout);
  // Filtering the plugins, not the tabs, keeps the order of `runnable` and names an owner once
  // even if it has three tabs in the layout.
  return runnable.filter((entry) => entries.some((tab) => ownsRestoredView(entry, tab))).map(({ id }) => id);
}

export interface PluginViewStartupPorts {
  readonly lifecycle: PluginLifecycleCoordinator;
  readonly passes: PluginActivationPasses;
  readonly deferred: DeferredActivation;
  readonly clock: Clock;
}

/** What the session's layout of plugin tabs asks of the activation. */
export function createPluginViewStartup({ lifecycle, passes, deferred, clock }: PluginViewStartupPorts) {
  return {
    /** Starts the tabs' owners, and waits a little for them. */
    async prepareViews(layout: readonly unknown[]): Promise<void> {
      // The plan is read only after this wait, so the owners are taken from it as it stands once
      // the passes are prepared.
      await passes.prepared();
      const started = deferred.activateForEvent(restoredPluginViewOwners(deferred.plan.ordered, layout));
      await new Promise<void>((resolve, reject) => {
        // Whichever comes first ends the wait, and `finally` cancels the timer once the start has
        // settled. When the timer wins, the activation goes on by itself, and a later rejection
        // has no effect here; an earlier one reaches the caller.
        started.finally(clock.after(RESTORED_VIEW_WAIT_MS, resolve)).then(resolve, reject);
      });
    },
    captureRestoreCurrent(): () => boolean {
      // Fixed at the time of the call, so the returned check turns false once this generation is
      // no longer live.
      const generation = lifecycle.currentGeneration;
      return () => lifecycle.isLive(generation);
    },
    canActivateRestoredView(tab: PluginViewLayoutEntry): boolean {
      const entry = deferred.plan.entry(tab.pluginId);
      // Ownership alone is not enough: an owner that is no longer pending answers false.
      return entry !== undefined && ownsRestoredView(entry, tab) && deferred.isPending(entry.id);
    },
  };
}
