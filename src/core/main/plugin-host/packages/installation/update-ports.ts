/*
 * Adapts what the install coordinator was given to the ports that the update coordinator expects.
 * Most calls go on to an optional set of update ports, looked up at the moment of the call, and
 * fall back to a harmless answer when it or one of its methods is absent. Handover is the
 * exception and throws. Discarding a folder is done here, in the background, and a failure is
 * reported instead of thrown.
 */
import { rm } from 'node:fs/promises';
import path from 'node:path';
import { isOwnEntry } from '../../../platform/paths/real-path.ts';
import { PLUGIN_STAGING_RE } from '../admission/cache/storage/layout.ts';
import type { PluginUpdatePorts } from '../updates/contract.ts';
import { installedDirectoryGraph } from '../updates/recovery.ts';
import type { DiscloseImpact, PluginInstallCoordinatorPorts } from './contract.ts';
import { isPresent } from './journal/working-directories.ts';

/** The update coordinator's ports, from those of the install coordinator. */
export function updateCoordinatorPorts(
  ports: PluginInstallCoordinatorPorts,
  disclosures: ReadonlyMap<string, DiscloseImpact>,
  generation: () => number,
): PluginUpdatePorts {
  const { update, instances, pluginsDir, userDataDir } = ports;
  return {
    ...(instances && { instances }),
    // Without an installations port, the graph is built from the plugin directory, with the
    // generation asked for anew on each call.
    installations: () => update?.installations() ?? installedDirectoryGraph(pluginsDir, generation()),
    now: () => Date.now(),
    exists: isPresent,
    discard(folder) {
      // Both conditions guard a recursive delete: the name must have the staging form, and the
      // folder must be an entry of the user data directory. Anything else is left alone without a
      // word.
      if (!PLUGIN_STAGING_RE.test(path.basename(folder)) || !isOwnEntry(folder, userDataDir)) return;
      const collect = async (): Promise<void> => {
        // With force, a folder that is already gone counts as collected. The notice after it is
        // sent only once the removal has succeeded.
        await rm(folder, { recursive: true, force: true });
        await update?.onRetainedDiscarded?.();
      };
      // The update stands all the same, and the next start sweeps.
      void collect().catch((error: unknown) =>
        ports.report(`${path.basename(folder)} was not collected: ${String(error)}`),
      );
    },
    holdRetained: (folder) => update?.holdRetained?.(folder) ?? { release() {} },
    holdRetainedAhead: async (folder) => (await update?.holdRetainedAhead?.(folder)) ?? null,
    rollBack: (plan) => update?.rollBack?.(plan) ?? Promise.resolve(false),
    report: (line) => ports.report(line),
    lacksPermission: (pluginId) => update?.lacksPermission?.(pluginId) ?? false,
    returned: (pluginIds) => update?.returned?.(pluginIds),
    handover: {
      apply(plan) {
        if (!update?.handover) throw new Error('plugin_update_handover_unavailable');
        return update.handover.apply(plan);
      },
    },
    quiesce: (notice) => update?.quiesce?.(notice),
    // With nobody to ask, the candidate counts as opened, unlike the permission question above,
    // which falls back to false.
    candidateOpened: (pluginId) => update?.candidateOpened?.(pluginId) ?? true,
    candidate: (pluginId) => update?.candidate?.(pluginId) ?? null,
    disclose(impact, opId) {
      // A disclosure remembered for this operation wins over the general port. Its answer is final
      // even when it is null; the port is asked only if none was remembered.
      const remembered = disclosures.get(opId);
      return remembered ? remembered(impact) : (update?.disclose?.(impact, opId) ?? null);
    },
  };
}
