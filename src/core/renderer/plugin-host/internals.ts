import type { PluginDataScope } from '#contracts/plugin-api/packages/manifest.ts';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { ThemeType } from '#core/shared/themes/theme.ts';
import type { CodeViewerOptions } from '../application/documents/code-viewer-tab.ts';
import type { chooseDialog } from '../ui/dialogs/choose-dialog.ts';
import type { confirmDialog } from '../ui/dialogs/confirm-dialog.ts';
import type { pickDialog, pickManyDialog } from '../ui/dialogs/pick-dialog.ts';
import type { promptDialog } from '../ui/dialogs/prompt-dialog.ts';
import type { MenuEntry } from '../ui/menus/context-menu.ts';
import type { EnvironmentJournal } from '../ui/views/environment/journal.ts';
import type { PluginLogRecord } from '../ui/views/plugin-log/plugin-log-store.ts';
import type { PluginEditorInternals } from './editor/contract.ts';

export type PluginConfig = Readonly<Record<string, unknown>>;

/** The workbench as the plugin host sees it. `createHostInternals` makes it, once for a window. */
export interface PluginHostInternals extends PluginEditorInternals {
  readonly api: HostApi;
  /** The plugin host's own notices. */
  notify(text: string, isError?: boolean): void;
  /** What a plugin has to say, which the person may have silenced. */
  notifyFromPlugin(text: string, isError: boolean): void;
  readonly reportEnvironment: EnvironmentJournal['report'];
  reportPluginLog(line: PluginLogRecord): void;
  currentFolders(): readonly string[];
  activeTabId(): string | undefined;
  language(): string;
  themeType(): ThemeType;
  display(): { readonly hidden: boolean; readonly devicePixelRatio: number };

  getPluginConfig(pluginId: string): PluginConfig;
  /** With a principal, the write is the plugin's own and the host checks it as such. */
  setPluginConfig(
    pluginId: string,
    key: string,
    value: unknown,
    scope: PluginDataScope,
    principal?: PluginPrincipal,
  ): Promise<void>;

  readonly pick: typeof pickDialog;
  readonly pickMany: typeof pickManyDialog;
  readonly prompt: typeof promptDialog;
  readonly confirm: typeof confirmDialog;
  readonly choose: typeof chooseDialog;
  /** Opens at the point, or where the pointer last was. Answers how to close it. */
  showMenu(entries: readonly MenuEntry[], at: { x: number; y: number } | undefined, onClose: () => void): () => void;
  /** Asks about unsaved changes, as when the person closes it. */
  requestCloseTab(tabId: string): Promise<unknown>;
  /** Answers the tab's id. */
  openCodeViewer(pluginId: string, viewer: CodeViewerOptions): string;
}
