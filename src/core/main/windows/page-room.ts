import type { ControlRecord } from '#contracts/shared/channels/host.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { DefaultResourceScope, Disposable } from '#core/shared/lifecycle/resource-scope.ts';

/** Work that a plugin started through its window. Its starter takes it out of the room when it ends by itself. */
export interface PluginWork {
  readonly pluginId: string;
  readonly controller: AbortController;
}

export interface ExecJobOwner {
  /** Absent for the workbench's own jobs. */
  readonly pluginId?: string | undefined;
}

/** What the host runs for one life of a page ends with it. Start nothing in a room that is disposed. */
export interface PageRoom extends ControlRecord {
  readonly sender: Page;
  /** Names this life of the page; a page that is loaded anew gets another. */
  readonly lifecycleId: string;
  readonly disposed: boolean;
  readonly scope: DefaultResourceScope;
  /** Plugins' HTTP streams by stream id. */
  readonly streams: Map<string, PluginWork>;
  /** Plugins' HTTP requests by request id. */
  readonly requests: Map<string, PluginWork>;
  readonly execJobs: Map<AbortController, ExecJobOwner>;
  /** The window's language-server manager, from its first use. Whoever replaces it disposes the one before. */
  lsp: Disposable | null;
}
