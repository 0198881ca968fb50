import type { SessionBreakpoints, SessionSnapshot } from '#contracts/shared/workspace/session.ts';

export interface RestoreContext {
  readonly snapshot: SessionSnapshot;
  /** Whether the restore is still wanted. Ask after every wait. */
  current(): boolean;
}

/** A part of the window that comes back with the session, after the file tabs. Unsaved text is stored meanwhile. */
export interface RestoreTarget {
  readonly name: string;
  /** Answers how many tabs it opened. */
  restore(context: RestoreContext): Promise<number> | number;
}

/** The debugger's part of a session. */
export interface BreakpointPorts {
  /** Undefined when there are none. An owner whose code is not loaded yet answers what it was given. */
  breakpoints(): SessionBreakpoints | undefined;
  restoreBreakpoints(payload: SessionBreakpoints): void;
}

/** The plugins' part of a session: their tabs, and the unsaved text of their documents. */
export interface PluginLayoutPorts {
  /** The titles of files whose unsaved changes only a plugin has. */
  unsavedInPlugins?(): readonly string[];
  pluginViews(): readonly unknown[];
  pluginDocuments(): readonly unknown[];
  pluginDocumentRetained(): readonly unknown[];
  pluginDocumentRemoved(): readonly unknown[];
  pluginDocumentRetainedRemoved(): readonly unknown[];
  restorePluginDocuments(records: readonly unknown[]): void;
  restorePluginDocumentRetained(records: readonly unknown[]): void;
  /** Readies the plugins whose views come back. */
  preparePluginViews(entries: readonly unknown[]): Promise<unknown>;
  /** Answers how many it opened now; the others wait for their plugins. */
  restorePluginViews(entries: readonly unknown[]): number;
  /** Settles when the tabs that waited for their plugins are open, or won't be. Never fails. */
  settled?(): Promise<unknown>;
  /** Answers a check that fails once the plugin host of this moment is gone. */
  captureRestoreCurrent(): () => boolean;
}

export interface PluginViewsProgress {
  documentsRestored(): void;
  viewsRestored(): void;
}

/** Documents come back before the views, so that a view finds its unsaved text. */
export function pluginViewsRestoreTarget(ports: PluginLayoutPorts, progress?: PluginViewsProgress): RestoreTarget {
  return {
    name: 'plugin-views',
    async restore({ snapshot, current }) {
      const { pluginViews = [], pluginDocuments = [], pluginDocumentRetained = [] } = snapshot;
      ports.restorePluginDocuments(pluginDocuments);
      ports.restorePluginDocumentRetained(pluginDocumentRetained);
      progress?.documentsRestored();
      try {
        await ports.preparePluginViews(pluginViews);
      } catch (error) {
        console.error('[session] failed to prepare restored plugin owners:', error);
      }
      if (!current()) return 0;
      try {
        const count = ports.restorePluginViews(pluginViews);
        progress?.viewsRestored();
        return count;
      } catch (error) {
        console.error('[session] failed to restore plugin tabs:', error);
        return 0;
      }
    },
  };
}

/** Runs targets in their order while the restore is wanted. One that fails leaves the others to theirs. */
export async function runRestoreTargets(targets: readonly RestoreTarget[], context: RestoreContext): Promise<number> {
  let count = 0;
  for (const target of targets) {
    if (!context.current()) break;
    try {
      count += await target.restore(context);
    } catch (error) {
      console.error(`[session] failed to restore ${target.name}:`, error);
    }
  }
  return count;
}
