/*
 * Keeps a window's bounds, state and focus in plain fields and tells listeners of changes as a
 * desktop would. The window owns a page and the views made in it, and ends the views when the
 * page's document ends. It reports focus and closing to its maker through `FakeWindowPorts`, which
 * is how the shell keeps one window focused and notices that the last one is gone. Closing takes
 * two steps: listeners may veto at once, and the end itself follows in a microtask.
 */
import type {
  Rect,
  Remove,
  ShellWindow,
  Size,
  Veto,
  ViewOptions,
  WindowEvent,
  WindowOptions,
} from '#contracts/shared/shell/index.ts';
import { Emitter } from '../emitter.ts';
import type { ChannelTable } from '../messages/host-messages.ts';
import { askVeto } from '../veto.ts';
import { FakeView } from './fake-isolated-pages.ts';
import { FakePage } from './fake-page.ts';

type Events = Record<WindowEvent, []> & { close: [attempt: Veto] };

export interface FakeWindowPorts {
  readonly channels: ChannelTable;
  focused(window: FakeWindow): void;
  closed(window: FakeWindow): void;
}

/**
 * Counted for the module, not for each shell, so windows of two shells never share an id.
 */
let lastWindow = 0;

/** A window that only remembers its state. `close` is also what the person's click on the close button does. */
export class FakeWindow implements ShellWindow {
  readonly id = ++lastWindow;
  readonly page: FakePage;
  readonly options: WindowOptions;
  readonly #ports: FakeWindowPorts;
  readonly #events = new Emitter<Events>();
  #bounds: Rect;
  #state: 'normal' | 'maximized' | 'minimized' = 'normal';
  #isFocused = false;
  #isClosing = false;
  /** Every view that was made, also those that are destroyed. */
  readonly views: FakeView[] = [];
  visible = false;
  destroyed = false;

  constructor(options: WindowOptions, ports: FakeWindowPorts) {
    this.options = options;
    this.#ports = ports;
    this.#bounds = options.bounds;
    this.page = new FakePage(options.page, ports.channels);
    // Reads `this.views` when it runs, so it reaches views that were made after the constructor.
    const closeViews = (): void => this.views.forEach((view) => view.close());
    this.page.on('reloaded', closeViews);
    this.page.on('destroyed', closeViews);
    this.page.onGone(closeViews);
  }

  show(): void {
    this.visible = true;
    this.#events.emit('shown');
    this.focus();
  }

  hide(): void {
    this.visible = false;
    this.#isFocused = false;
  }

  close(): void {
    this.tryClose();
  }

  /** Answers whether the window may close. As in a real one, that happens after this turn. */
  tryClose(): boolean {
    // A second call while the end is pending answers true without asking the listeners again or
    // queueing a second end.
    if (this.destroyed || this.#isClosing) return true;
    // After a veto this is false again, so the next attempt asks anew.
    this.#isClosing = askVeto((attempt) => this.#events.emit('close', attempt));
    if (this.#isClosing) queueMicrotask(() => this.#gone());
    return this.#isClosing;
  }

  focus(): void {
    if (this.#isFocused || this.destroyed) return;
    // Must come before the flag is set: the shell answers by blurring all its windows, this one
    // included.
    this.#ports.focused(this);
    this.#isFocused = true;
    this.#events.emit('focus');
  }

  /** Another window or program has the focus now. */
  blur(): void {
    this.#isFocused = false;
  }

  restore(): void {
    // Read before the state changes, as `unmaximize` is told only to a window that was maximized,
    // not to one that was minimized.
    const wasMaximized = this.maximized();
    this.#state = 'normal';
    if (wasMaximized) this.#events.emit('unmaximize');
  }

  maximize(): void {
    this.#state = 'maximized';
    this.#events.emit('maximize');
  }

  minimize(): void {
    this.#state = 'minimized';
  }

  /** The person moves or resizes the window. */
  place(bounds: Rect): void {
    // A window of 900 by 600 placed elsewhere at 900 by 600 tells `move`. Any other width or
    // height tells `resize`, even if the position changed too.
    const { width, height } = this.#bounds;
    this.#bounds = bounds;
    this.#events.emit(width === bounds.width && height === bounds.height ? 'move' : 'resize');
  }

  normalBounds(): Rect {
    // `maximize` and `minimize` leave the bounds alone, so these are still the ones to restore to.
    return this.#bounds;
  }

  contentSize(): Size {
    return { width: this.#bounds.width, height: this.#bounds.height };
  }

  maximized(): boolean {
    return this.#state === 'maximized';
  }

  minimized(): boolean {
    return this.#state === 'minimized';
  }

  focused(): boolean {
    return this.#isFocused;
  }

  createView(options: ViewOptions): FakeView {
    const view = new FakeView(options);
    this.views.push(view);
    // Without a document the view has nothing to live in. It closes a microtask later, so the
    // caller can still listen for `destroyed`.
    if (this.page.url === null || this.destroyed) queueMicrotask(() => view.close());
    return view;
  }

  on(event: WindowEvent, listener: () => void): Remove {
    return this.#events.on(event, listener);
  }

  onClose(listener: (attempt: Veto) => void): Remove {
    return this.#events.on('close', listener);
  }

  /**
   * The order matters: listeners of `closed` already find the window destroyed and its views
   * closed, and the shell hears last, so `will-quit` comes after `closed`.
   */
  #gone(): void {
    this.destroyed = true;
    this.#isFocused = false;
    this.page.destroy();
    this.#events.emit('closed');
    this.#ports.closed(this);
  }
}
