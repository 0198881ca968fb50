import type { ChildView, ViewOptions } from './isolated-pages.ts';
import type { Page, PagePreferences } from './page.ts';
import type { Rect, Remove, Size, Veto } from './values.ts';

export interface WindowOptions {
  /** The normal, not maximized, place. */
  readonly bounds: Rect;
  readonly minimum: Size;
  /** A CSS colour, drawn until the page paints its own. */
  readonly background: string;
  /** Shown by the system until the page's document has a title. */
  readonly title: string;
  readonly page: PagePreferences;
}

export type WindowEvent = 'shown' | 'move' | 'resize' | 'maximize' | 'unmaximize' | 'focus' | 'closed';

/**
 * A window in the system's own frame. It is created hidden. All readings answer at once, from the
 * state last heard of; all calls take effect in the order made.
 */
export interface ShellWindow {
  readonly id: number;
  readonly page: Page;
  readonly destroyed: boolean;
  show(): void;
  /** The page of a hidden window runs on at full speed. */
  hide(): void;
  /** Asks the close listeners, then closes. The page is not asked. */
  close(): void;
  focus(): void;
  restore(): void;
  maximize(): void;
  /** Where the window is when it is neither maximized nor minimized. */
  normalBounds(): Rect;
  contentSize(): Size;
  maximized(): boolean;
  minimized(): boolean;
  focused(): boolean;
  /** Answers at once. In a window without a document the view is destroyed right after this turn. */
  createView(options: ViewOptions): ChildView;
  on(event: WindowEvent, listener: () => void): Remove;
  /** Told of every attempt to close the window, the person's and the host's own. */
  onClose(listener: (attempt: Veto) => void): Remove;
}
