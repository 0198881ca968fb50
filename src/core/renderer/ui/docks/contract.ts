import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import type { LocalizedText } from '#contracts/shared/i18n/localized-text.ts';
import type { IconName } from '../kit/icon.ts';

export type PanelSide = 'left' | 'right';

/** The activity bar of one side, and the panel beside it. */
export interface DockElements {
  readonly bar: HTMLElement;
  readonly panel: HTMLElement;
  readonly title: HTMLElement;
  readonly content: HTMLElement;
  readonly close: HTMLElement;
}

/** The keys of each side's icons as the person arranged them, with those of plugins that are not there now. */
export type PanelOrder = Readonly<Record<PanelSide, readonly string[]>>;

export interface PanelOrderStore {
  get(side: PanelSide): readonly string[];
  /** Stores the sides that changed, both in one step: in between an icon would be on no side. */
  set(changed: Partial<PanelOrder>): void;
}

/** What a plugin does with its panel. */
export interface PanelBehavior {
  render(body: HTMLElement): void;
  onShow?(): void;
}

export interface PanelSpec extends PanelBehavior {
  readonly id: string;
  readonly title: LocalizedText;
  /** A name of the icon catalogue, or a short text. */
  readonly icon: string;
}

/** An icon that does something in place of opening a panel. */
export interface ActionSpec {
  readonly id: string;
  readonly title: LocalizedText;
  readonly icon: string;
  readonly onClick: () => void;
}

/** A view that the workbench draws itself beside the editors, in the place of the side's dock panel. */
export interface HostViewSpec {
  readonly id: string;
  readonly titleKey: MessageKey;
  readonly icon: IconName;
  readonly defaultSide: PanelSide;
  /** Moves the view's element to a side. */
  place(side: PanelSide): void;
  show(): void;
  hide(): void;
  /** Its icon was pressed while it is open: true when it showed itself in place of something that stood in it. */
  uncover?(): boolean;
}

export interface HostViewHandle {
  /** Tells the dock that the view went on or off screen by itself; the dock does not call back. */
  setShown(visible: boolean): void;
  dispose(): void;
}

/** An icon at the bottom of a bar, which no person moves. */
export interface PinnedActionSpec {
  readonly id: string;
  readonly titleKey: MessageKey;
  readonly icon: IconName;
  readonly side?: PanelSide | undefined;
  readonly onClick: () => void;
}

export interface PinnedActionHandle {
  setActive(isActive: boolean): void;
  dispose(): void;
}

/** What a plugin's manifest says of its icons. They are there before the plugin runs. */
export interface DeclaredChrome {
  readonly pluginId: string;
  readonly pluginName?: LocalizedText | undefined;
  readonly panels: readonly (Omit<PanelSpec, keyof PanelBehavior> & { readonly prewarm?: boolean | undefined })[];
  readonly actions: readonly (ActionSpec & { readonly placement?: string | undefined })[];
}

/** A declared panel that was opened, or is prepared, before its plugin said how to draw it. */
export interface UnboundPanel {
  readonly pluginId: string;
  readonly pluginName: string;
  readonly viewId: string;
  /** For a sign of progress, or what went wrong. The plugin's own drawing replaces it. */
  readonly body: HTMLElement;
  /** A person asked for it, and not a restored layout. */
  readonly interactive: boolean;
  /** Its plugin has stopped while it was open. Nothing starts it again unasked. */
  readonly isAbandoned: boolean;
  /** Whether it is still open, and still waits. */
  isWaiting(): boolean;
}

export interface SidePanelDockPorts {
  readonly order: PanelOrderStore;
  /** Starts the plugin of an unbound panel, which then registers the panel. It may answer when that start is over. */
  activate(panel: UnboundPanel): unknown;
}

/** The owner of the workbench's own views: their keys begin with it. */
export const HOST_VIEW_OWNER = 'workbench';

export function hostViewKey(id: string): string {
  return `${HOST_VIEW_OWNER}:${id}`;
}
