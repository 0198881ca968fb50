/*
 * Builds the object through which the session saves and restores plugin tabs and their texts.
 * Saving joins the held tabs with the open ones and asks the document buffers for the current
 * project's records. Restoring hands the entries to the layout, then starts the admitted plugins
 * whose tabs still wait. Those starts are kept in `activations`, which `settled` awaits before it
 * asks the layout.
 */
import { readPluginViewLayout, type PluginViewLayoutEntry } from '#contracts/plugin-api/views/layout.ts';
import type { PluginLayoutPorts } from '../../../application/session/restore-targets.ts';
import type { PluginWindowLayout } from './window-layout.ts';

export interface PluginViewLayoutHost {
  readonly layout: PluginWindowLayout;
  /** Tabs came back whose plugins don't run: the plugins that may run are to be looked at once more. */
  tabsHeld(): void;
  readonly startup: {
    prepareViews(entries: readonly unknown[]): Promise<unknown>;
    captureRestoreCurrent(): () => boolean;
    canActivateRestoredView(entry: PluginViewLayoutEntry): boolean;
  };
  /** Never fails. */
  activateForView(pluginId: string, templateId: string): Promise<unknown>;
  projectSessionId(): string;
}

/** The plugins' part of the workbench's session. The host refuses a list that holds a record of another project. */
export function pluginViewLayoutPorts(host: PluginViewLayoutHost): PluginLayoutPorts {
  const { layout, startup, projectSessionId: project } = host;
  const { documentBuffers } = layout;
  let activations: Promise<unknown> = Promise.resolve();
  return {
    pluginViews() {
      const { entries, dropped } = readPluginViewLayout([...layout.heldViews(), ...layout.persistableViews()]);
      if (dropped > 0) console.warn(`[session] ${dropped} plugin tab(s) left out of the layout`);
      return [...entries];
    },
    pluginDocuments: () => documentBuffers.persistable(project()),
    pluginDocumentRetained: () => documentBuffers.retained(project()),
    pluginDocumentRemoved: () => documentBuffers.removedActive(project()),
    pluginDocumentRetainedRemoved: () => documentBuffers.removedRetained(project()),
    restorePluginDocuments: (records) => documentBuffers.hydrate(records),
    restorePluginDocumentRetained: (records) => documentBuffers.hydrateRetained(records),
    preparePluginViews: (entries) => startup.prepareViews(entries),
    captureRestoreCurrent: () => startup.captureRestoreCurrent(),
    restorePluginViews(entries) {
      const { opened, waiting } = layout.restoreViews(entries);
      if (layout.heldViews().length > 0) host.tabsHeld();
      // Read again from the layout, so it covers what is held after the restore, not the raw
      // `entries`.
      const admitted = layout.heldViews().filter((entry) => startup.canActivateRestoredView(entry));
      const started = new Map<string, Promise<unknown>>();
      for (const { pluginId, templateId } of waiting) {
        const isAdmitted = admitted.some((it) => it.pluginId === pluginId && it.record.templateId === templateId);
        // One start per plugin, by its first admitted template. If templates x and y of one plugin
        // wait and y alone is admitted, x is passed over and y starts it.
        if (!isAdmitted || started.has(pluginId)) continue;
        // Opens everything held for the plugin, not just the tab of this template.
        const activation = host.activateForView(pluginId, templateId).then(() => layout.openHeld(pluginId));
        started.set(pluginId, activation);
      }
      // Not awaited here: the caller gets the opened tabs at once and learns of the rest through
      // `settled`.
      activations = Promise.all(started.values());
      return opened;
    },
    settled: () => activations.then(() => layout.settled()),
  };
}
