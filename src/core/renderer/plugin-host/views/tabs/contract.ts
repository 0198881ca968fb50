import type { PluginViewLayoutEntry, PluginViewSnapshot } from '#contracts/plugin-api/views/layout.ts';
import type { PluginViewOptions } from '../../../application/tabs/publish-plugin-view.ts';

/** An open tab that a session can keep. */
export interface PersistableView {
  readonly tabId: string;
  readonly record: PluginViewSnapshot;
}

/** The workbench, as the tabs of one plugin use it. */
export interface PluginTabWorkbench {
  /** Answers the tab's id. A tab that can't be drawn is disposed, and the failure is thrown. */
  openPluginTab(options: PluginViewOptions): string;
  activatePluginTab(tabId: string, takesFocus: boolean): unknown;
  /** As when the person closes it. */
  requestCloseTab(tabId: string): Promise<unknown>;
  /** Without a question. */
  closeTab(tabId: string): void;
  setDirty(tabId: string, dirty: boolean): void;
}

/** The plugin's tabs that are in the session's layout without being open. */
export interface HeldPluginTabs {
  all(): readonly PluginViewLayoutEntry[];
  /** Hands out each once. */
  take(): readonly PluginViewLayoutEntry[];
  hold(entry: PluginViewLayoutEntry): void;
  /** Holds tabs that are open now, with their places. */
  capture(views: readonly PersistableView[]): void;
  drop(recordId: string): void;
}

export interface TabInstancePorts {
  readonly workbench: PluginTabWorkbench;
  readonly held: HeldPluginTabs;
  layoutChanged(): void;
  /** A stored tab will never open again, so its texts have no way back. */
  tabsGivenUp(): void;
}
