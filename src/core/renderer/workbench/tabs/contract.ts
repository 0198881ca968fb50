import type { FileEncoding } from '#contracts/shared/files/encodings.ts';
import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import type { LocalizedText } from '#contracts/shared/i18n/localized-text.ts';
import type { MessageVariables } from '#contracts/shared/i18n/message-format.ts';
import type { LineEnding } from '#core/shared/text/line-endings.ts';

export type { TabManager } from './tab-manager.ts';
export type { EditorGroup } from './editor-group.ts';
export type { GroupManager, TabPlace } from './group-manager.ts';
export { groupNumberKeys } from './group-keys.ts';
export { nextTabId } from './tab-ids.ts';
export { tellTabsApart } from './tab-places.ts';

/** Whether the file behind a tab moved on without the editor's text. */
export type DiskState = 'in-sync' | 'changed-on-disk' | 'removed-on-disk';

/**
 * One tab. Whoever opens it makes the record; from then on the tab's group changes title, dirty mark and disk state
 * through its `TabManager`, which keeps the tab bar in step.
 */
export interface Tab {
  /** Unique in the window. */
  readonly id: string;
  /** "file" (without `filePath` untitled), "preview", "plugin", "protected", "terminal", … */
  kind: string;
  title: string;
  /** With one of these the title follows the language. */
  titleKey?: MessageKey | undefined;
  titleVars?: MessageVariables | undefined;
  localizedTitle?: LocalizedText | undefined;
  /** Unsaved changes. */
  dirty: boolean;
  /** The content. Its group shows it only while the tab is active; otherwise it has the class "hidden". */
  readonly pane: HTMLElement;
  filePath?: string | undefined;
  /** Where the file lies, as far as it takes to tell it apart from the others of its name. */
  folder?: string | undefined;
  /** A preview of the file can be opened. */
  previewable?: boolean | undefined;
  ownerPluginId?: string | undefined;
  /** The file lies outside the project. */
  external?: boolean | undefined;
  diskState?: DiskState | undefined;
  /** A double click renames the tab in place. */
  renamable?: boolean | undefined;
  /** "background": closing may park the tab, so that what runs behind it goes on. */
  closeBehavior?: 'background' | undefined;
  /** The tab whose text a preview shows, or a comparison with an earlier or stored version. */
  sourceTabId?: string | undefined;
  encoding?: FileEncoding | undefined;
  eol?: LineEnding | undefined;
  fileSize?: number | undefined;

  /** Runs on every activation, also of the tab that is active already: editors take the focus here, if they may. */
  onActivate?: ((takesFocus: boolean) => void) | undefined;
  onVisibilityChanged?: ((visible: boolean) => void) | undefined;
  onBackgrounded?: (() => void) | undefined;
  onRestored?: (() => void) | undefined;
}

/** Where a menu opens, in the window's coordinates. */
export interface MenuPoint {
  readonly x: number;
  readonly y: number;
}

export interface TabManagerCallbacks {
  onActiveChanged(tab: Tab | undefined): void;
  onEmpty(): void;
  onNotEmpty(): void;
  /** The person wants to close a tab; whoever answers asks about unsaved changes. */
  onCloseRequest(tab: Tab): void;
  /** A press on a tab that may become a drag. */
  onTabPointerDown?(tab: Tab, event: PointerEvent): void;
  onTabContextMenu?(tab: Tab, at: MenuPoint): void;
}
