/*
 * Looks through the project's folders for files that match the globs of deferred plugins, and
 * activates those that match. One pass probes the plugins one after another but lets their starts
 * run side by side, and it stops probing once the project or the plugin generation has moved on.
 */
import { readDirectoryListing } from '#contracts/shared/files/directory-listing.ts';
import { probeWorkspaceRoots } from '../../plugin-host/activation/workspace-probes.ts';
import type { PluginHostFeature } from '../../plugin-host/feature.ts';
import type { PluginHost } from '../../plugin-host/host.ts';
import type { WorkbenchServices } from '../features/contract.ts';

/** Starts the plugins that wait for a file in the project: after each pass, and when a folder is attached. */
export function composeWorkspaceProbes(
  services: WorkbenchServices,
  { deferred, lifecycle }: PluginHost,
): PluginHostFeature {
  const { hostApi, tabs } = services;

  async function probe(): Promise<void> {
    // Both are taken before the first await, so that each later check compares against the state
    // the pass began with.
    const generation = lifecycle.currentGeneration;
    const roots = tabs.workspace.folders;
    const listings = new Map<string, Promise<string>>();
    const ports = {
      now: Date.now,
      startedAt: Date.now(),
      async readDir(path: string) {
        // The promise is kept, not its result, so plugins that ask for the same directory share
        // one host call. The map lives for one pass, and the next pass reads afresh.
        const listing = listings.get(path) ?? hostApi.readDir(path);
        listings.set(path, listing);
        return readDirectoryListing(await listing);
      },
    };
    const starts: Promise<void>[] = [];
    for (const { entry, globs } of deferred.workspaceProbes()) {
      const { matched } = await probeWorkspaceRoots(ports, roots, globs);
      // Breaking off ends the probing only; starts already pushed are still awaited below.
      if (!lifecycle.isLive(generation) || tabs.workspace.folders[0] !== roots[0]) break;
      // Each start reports its own failure, so one that fails does not reject the wait for the
      // others.
      if (matched) starts.push(deferred.activateForEvent([entry.id]).catch(report));
    }
    await Promise.all(starts);
  }
  const report = (error: unknown): void => services.reportBackgroundError('probe the project for plugins', error);

  services.join({
    projectChanged(_roots, primaryChanged) {
      if (!primaryChanged) probe().catch(report);
    },
  });
  return { afterFirstFrame: () => void probe().catch(report) };
}
