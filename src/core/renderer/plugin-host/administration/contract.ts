import type { PluginPackageEntry } from '#contracts/plugin-api/packages/list-entry.ts';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { PluginSettingStore } from '../../ui/settings/plugins/contract.ts';

export type Notify = (text: string, isError?: boolean) => void;

/** Nothing when the person cancelled. */
export type InstalledPackages = PluginPackageEntry | readonly PluginPackageEntry[] | null | undefined;

export interface PluginAdministrationApi extends Pick<
  HostApi,
  | 'platform'
  | 'pluginsList'
  | 'pluginsDisabled'
  | 'pluginsSetEnabled'
  | 'pluginsUninstall'
  | 'pluginConfigOrigins'
  | 'pluginsPermissions'
  | 'pluginsPermissionDecide'
  | 'pluginUpdateStandings'
  | 'pluginUpdateDecide'
> {
  pluginsInstallZip(): Promise<InstalledPackages>;
  pluginsInstallFolder(): Promise<InstalledPackages>;
}

/** A text that was kept for the person when its plugin was replaced or removed. */
export interface RetainedDocumentSummary {
  readonly key: string;
  readonly slotId: string;
  readonly bytes: number;
  readonly installationId: string;
}

/** The unsaved text of a tab that comes back once its plugin runs. */
export interface WaitingDocumentSummary extends RetainedDocumentSummary {
  readonly pluginId: string;
}

export interface RetainedDocuments {
  waitingDocumentSummaries(): readonly WaitingDocumentSummary[];
  exportWaitingDocument(key: string): Promise<boolean>;
  retainedDocumentSummaries(): readonly RetainedDocumentSummary[];
  exportRetainedDocument(key: string): Promise<boolean>;
  discardRetainedDocument(key: string): boolean;
}

/** The window's plugins, as the screens see them. */
export interface AdministeredPlugins extends PluginSettingStore, RetainedDocuments {
  isActive(pluginId: string): boolean;
  getFailure(pluginId: string): string | undefined;
  getHoldReason(pluginId: string): string | undefined;
  /** The keys that the plugin declares and doesn't get, as people read them. */
  refusedKeys(pluginId: string): readonly string[];
  /** The titles of files whose unsaved changes only this plugin has. */
  unsavedInPlugin(pluginId: string): readonly string[];
  reload(pluginId: string): Promise<void>;
  /** The plugin is stopped while `change` runs, and goes on if it may still run. */
  stoppedDuring(pluginId: string, change: () => Promise<void>): Promise<void>;
  syncEnabled(): Promise<void>;
  /** Runs what switches plugins on or off, then starts and stops them, once. */
  switchEnabled(change: () => Promise<unknown>): Promise<void>;
}

export interface PluginAdministration {
  readonly api: PluginAdministrationApi;
  readonly host: AdministeredPlugins;
  readonly notify: Notify;
}
