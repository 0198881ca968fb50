import { NO_BREAKPOINTS, type OwnedSessionLists, type SessionSnapshot } from '#contracts/shared/workspace/session.ts';
import {
  pluginViewsRestoreTarget,
  type BreakpointPorts,
  type PluginLayoutPorts,
  type RestoreTarget,
} from './restore-targets.ts';

export interface SessionOwnerPorts {
  /** Each answers undefined in a window without that owner. */
  readonly breakpoints?: (() => BreakpointPorts | undefined) | undefined;
  readonly pluginLayout?: (() => PluginLayoutPorts | undefined) | undefined;
  /** What comes back after the plugins' views. */
  readonly restoreTargets?: (() => readonly RestoreTarget[]) | undefined;
}

/**
 * The lists of a session that others own. One goes into a snapshot, empty or not, only while its owner is there and has
 * got what was stored; otherwise it is left out, and the host keeps what it has.
 */
export class SessionOwners {
  readonly #ports: SessionOwnerPorts;
  /** The lists that the running or last restore has not handed to their owners. */
  #owed = new Set<'breakpoints' | 'documents' | 'views'>();

  constructor(ports: SessionOwnerPorts) {
    this.#ports = ports;
  }

  capture(): OwnedSessionLists {
    const layout = this.#ports.pluginLayout?.();
    const debug = this.#ports.breakpoints?.();
    return {
      ...this.#read('breakpoints', () => debug && { breakpoints: debug.breakpoints() ?? NO_BREAKPOINTS }),
      ...this.#read('views', () => layout && { pluginViews: layout.pluginViews() }),
      ...this.#read(
        'documents',
        () =>
          layout && {
            pluginDocuments: layout.pluginDocuments(),
            pluginDocumentRetained: layout.pluginDocumentRetained(),
            pluginDocumentRemoved: layout.pluginDocumentRemoved(),
            pluginDocumentRetainedRemoved: layout.pluginDocumentRetainedRemoved(),
          },
      ),
    };
  }

  /** A restore begins: what the owners hold is of another project, or nothing. */
  beginRestore(): void {
    this.#owed = new Set(['breakpoints', 'documents', 'views']);
  }

  restoreBreakpoints(snapshot: SessionSnapshot | null): void {
    try {
      this.#ports.breakpoints?.()?.restoreBreakpoints(snapshot?.breakpoints ?? NO_BREAKPOINTS);
      this.#owed.delete('breakpoints');
    } catch (error) {
      console.error('[session] failed to restore breakpoints:', error);
    }
  }

  /** What comes back after the file tabs, in its order. */
  targets(): readonly RestoreTarget[] {
    return [...this.pluginTargets(), ...(this.#ports.restoreTargets?.() ?? [])];
  }

  /** None in a window without plugins. */
  pluginTargets(): readonly RestoreTarget[] {
    const owed = this.#owed;
    const layout = this.#ports.pluginLayout?.();
    const progress = { documentsRestored: () => owed.delete('documents'), viewsRestored: () => owed.delete('views') };
    return layout ? [pluginViewsRestoreTarget(layout, progress)] : [];
  }

  unsavedInPlugins(): readonly string[] {
    return this.#ports.pluginLayout?.()?.unsavedInPlugins?.() ?? [];
  }

  async pluginTabsSettled(): Promise<void> {
    await this.#ports.pluginLayout?.()?.settled?.();
  }

  /** Undefined in a window without plugins. */
  capturePluginHost(): (() => boolean) | undefined {
    return this.#ports.pluginLayout?.()?.captureRestoreCurrent();
  }

  /** Whether a snapshot of this moment carries the plugins' documents. */
  get storesPluginDocuments(): boolean {
    return !this.#owed.has('documents');
  }

  /** An owner that fails must not keep the person's unsaved text from being stored. */
  #read(list: 'breakpoints' | 'documents' | 'views', read: () => OwnedSessionLists | undefined): OwnedSessionLists {
    try {
      return (this.#owed.has(list) ? undefined : read()) ?? {};
    } catch (error) {
      console.error(`[session] failed to capture ${list}:`, error);
      return {};
    }
  }
}
