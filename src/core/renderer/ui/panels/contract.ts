import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';

/** A view of the workbench: its element, and what its owner tells it. Each view releases what it holds in `dispose`. */
export interface WorkbenchView {
  readonly el: HTMLElement;
  /** The view was brought on screen: paint what changed meanwhile. */
  refresh(): void;
  refreshLabels(): void;
  /** Takes the keyboard focus; without it the first control of the view does. */
  focus?(): void;
  dispose(): void;
}

export interface BottomPanelTab {
  readonly id: string;
  readonly titleKey: MessageKey;
  readonly view: WorkbenchView;
}

export interface BottomPanelTabHandle {
  /** A number beside the title; 0 shows none. */
  setCount(count: number): void;
  /** Takes the tab away. The view stays with its owner. */
  dispose(): void;
}
