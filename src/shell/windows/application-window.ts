import type {
  ChildView,
  Clone,
  KeyInput,
  Rect,
  Remove,
  ShellWindow,
  Size,
  Veto,
  ViewOptions,
  WindowEvent,
  WindowOptions,
} from '#contracts/shared/shell/index.ts';
import type { Browser, BrowserWindow } from '../browser/browser.ts';
import { Emitter } from '../emitter.ts';
import { FOCUS, RESIZED } from '../wire/notes.ts';
import { askVeto } from '../veto.ts';
import { ShellView } from '../views/child-view.ts';
import { backgroundOf } from './background.ts';
import type { Keyboard } from './keyboard.ts';
import { isSameRect, type Placement, type PlacementState, WindowPlacement } from './placement.ts';
import { ShellPage, type ShellPagePorts } from './shell-page.ts';

export interface WindowPorts {
  readonly browser: Browser;
  readonly page: Omit<ShellPagePorts, 'note'>;
  readonly keyboard: Keyboard;
  focused(window: ApplicationWindow): void;
  /** A key press that the page left alone. */
  keyLeft(window: ApplicationWindow, input: KeyInput): void;
}

/** A dialog that must be answered before the window goes on. */
export interface WaitingDialog {
  focus(): void;
  close(): void;
}

type Events = Record<WindowEvent, []> & { close: [attempt: Veto] };

let lastWindow = 0;

export class ApplicationWindow implements ShellWindow {
  readonly id = ++lastWindow;
  readonly page: ShellPage;
  readonly #options: WindowOptions;
  readonly #ports: WindowPorts;
  readonly #events = new Emitter<Events>();
  #opened: BrowserWindow | null = null;
  #placement: WindowPlacement | null = null;
  /** What is asked for while there is no system window yet. */
  #wanted: { visible: boolean; state: PlacementState } = { visible: false, state: 'normal' };
  #content: Size;
  /** Dialogs that wait for an answer before the window may be used again, the latest last. */
  #dialogs: readonly WaitingDialog[] = [];
  /** Before the page has its guards, key presses would be commands to the browser. */
  #isGuarded = false;
  #closing = false;
  #isFocused = false;
  destroyed = false;

  constructor(options: WindowOptions, ports: WindowPorts) {
    this.#options = options;
    this.#ports = ports;
    this.#content = options.bounds;
    this.page = new ShellPage(options.page, { ...ports.page, note: (channel, values) => this.#note(channel, values) });
    this.page.on('ready-to-show', () => {
      if (this.#opened && this.#wanted.visible) void ports.keyboard.handOn(this.#opened.session);
    });
    // The new document does not get it by itself, even in the window that is in front.
    this.page.on('reloaded', () => {
      if (this.#isFocused) this.focus();
    });
    // Whoever creates a window also shows and maximizes it in this turn: it then opens that way.
    queueMicrotask(() => {
      this.#open().catch((error: unknown) => {
        if (this.destroyed) return;
        console.error('[shell] a window could not be opened:', error);
        this.#gone();
      });
    });
  }

  show(): void {
    this.#wanted.visible = true;
    if (!this.#opened) return;
    this.#opened.session.tell('Emulation.setFocusEmulationEnabled', { enabled: false });
    void this.#placement?.enter(this.#wanted.state).then(() => this.focus());
    this.#events.emit('shown');
  }

  hide(): void {
    this.#wanted.visible = false;
    this.#isFocused = false;
    if (!this.#placement || !this.#opened) return;
    const { state } = this.#placement.current;
    if (state !== 'minimized') this.#wanted.state = state;
    // A page that believes to have the focus keeps its timers and frames although nobody sees it.
    this.#opened.session.tell('Emulation.setFocusEmulationEnabled', { enabled: true });
    void this.#placement.enter('minimized');
  }

  close(): void {
    this.tryClose();
  }

  get isClosing(): boolean {
    return this.#closing;
  }

  /** Closes a window whose page no longer answers, as if its process were lost. */
  abandon(): void {
    this.page.lost('unresponsive', 0);
    this.tryClose();
  }

  /** Answers whether the window may close, and closes it then. */
  tryClose(): boolean {
    if (this.destroyed || this.#closing) return true;
    if (!this.#mayClose()) return false;
    this.#closing = true;
    this.#closeSystemWindow();
    return true;
  }

  focus(): void {
    if (!this.#opened) return;
    // A page that believed to have the focus while it was hidden tells nothing new when it gets it.
    void this.#ports.keyboard.give(this.#opened.session).then((hasIt) => hasIt && this.#note(FOCUS, [true]));
  }

  /** Types where the caret of its page stands, also while a dialog waits. */
  insertText(text: string): void {
    this.#opened?.session.tell('Input.insertText', { text });
  }

  restore(): void {
    this.#enter('normal');
  }

  maximize(): void {
    this.#enter('maximized');
  }

  normalBounds(): Rect {
    return this.#placement?.current.normal ?? this.#options.bounds;
  }

  actualBounds(): Rect {
    return this.#placement?.current.actual ?? this.#options.bounds;
  }

  contentSize(): Size {
    return this.#content;
  }

  maximized(): boolean {
    return this.#state() === 'maximized';
  }

  minimized(): boolean {
    return this.#state() === 'minimized';
  }

  focused(): boolean {
    return this.#isFocused;
  }

  createView(options: ViewOptions): ChildView {
    return new ShellView(options, this.page.views());
  }

  on(event: WindowEvent, listener: () => void): Remove {
    return this.#events.on(event, listener);
  }

  onClose(listener: (attempt: Veto) => void): Remove {
    return this.#events.on('close', listener);
  }

  /** Takes no input until the answered function is called. */
  yieldTo(dialog: WaitingDialog): () => void {
    this.#dialogs = [...this.#dialogs, dialog];
    if (this.destroyed) dialog.close();
    this.#ignoreInput();
    return () => {
      this.#dialogs = this.#dialogs.filter((one) => one !== dialog);
      this.#ignoreInput();
      if (this.#dialogs.length === 0) this.focus();
    };
  }

  #ignoreInput(): void {
    const ignore = !this.#isGuarded || this.#dialogs.length > 0;
    this.#opened?.session.tell('Input.setIgnoreInputEvents', { ignore });
  }

  #state(): PlacementState {
    return this.#placement?.current.state ?? this.#wanted.state;
  }

  #enter(state: PlacementState): void {
    this.#wanted.state = state;
    void this.#placement?.enter(state);
  }

  #closeSystemWindow(): void {
    if (this.#opened) this.#ports.browser.closeWindow(this.#opened);
  }

  #mayClose(): boolean {
    return askVeto((attempt) => this.#events.emit('close', attempt));
  }

  async #open(): Promise<void> {
    const { bounds, title, background } = this.#options;
    const opened = await this.#ports.browser.open(
      { bounds, title, background },
      {
        gone: () => this.#gone(),
        crashed: (reason, exitCode) => this.page.lost(reason, exitCode),
      },
    );
    this.#opened = opened;
    const { session, target } = opened;
    session.tell('Runtime.runIfWaitingForDebugger');
    session.on('Page.javascriptDialogOpening', ({ type }) => void this.#answerDialog(type));
    session.tell('Emulation.setDefaultBackgroundColorOverride', { color: backgroundOf(background) });
    this.#ignoreInput();
    if (this.#wanted.visible) this.focus();
    this.page.attach(session, target);
    const start: Placement = { normal: bounds, actual: bounds, state: 'normal' };
    const placement = new WindowPlacement(session, target, start, (before, after) => this.#moved(before, after));
    this.#placement = placement;
    if (this.#closing) this.#closeSystemWindow();
    await placement.move(bounds);
    if (!this.#wanted.visible) this.hide();
    else {
      if (this.#wanted.state !== 'normal') await placement.enter(this.#wanted.state);
      this.#events.emit('shown');
    }
  }

  /** The page asks before it is left, which is how a click on the window's close button is heard of. */
  async #answerDialog(type: string): Promise<void> {
    let accept = type === 'beforeunload';
    if (accept && !this.page.isLoading && !this.#closing) {
      // Whoever lets the window close wants to know where it was.
      await this.#placement?.read();
      const dialog = this.#dialogs.at(-1);
      accept = this.#closing || (!dialog && this.#mayClose());
      this.#closing = accept;
      if (!accept) dialog?.focus();
    }
    this.#opened?.session.tell('Page.handleJavaScriptDialog', { accept });
  }

  #moved(before: Placement, after: Placement): void {
    if (before.normal.width !== after.normal.width || before.normal.height !== after.normal.height) {
      this.#events.emit('resize');
      this.#keepMinimum(after);
    } else if (!isSameRect(before.normal, after.normal)) this.#events.emit('move');
    if (before.state === after.state) return;
    if (after.state === 'maximized') this.#events.emit('maximize');
    else if (before.state === 'maximized' && after.state === 'normal') this.#events.emit('unmaximize');
  }

  /** The system knows no smallest size for the browser's windows, so one made smaller grows back. */
  #keepMinimum({ normal }: Placement): void {
    const { minimum } = this.#options;
    if (normal.width >= minimum.width && normal.height >= minimum.height) return;
    const width = Math.max(normal.width, minimum.width);
    const height = Math.max(normal.height, minimum.height);
    void this.#placement?.move({ ...normal, width, height });
  }

  #note(channel: string, values: readonly Clone[]): void {
    if (channel === FOCUS) {
      const hadFocus = this.#isFocused;
      // The page of a hidden window only believes to have the focus.
      this.#isFocused = values[0] === true && this.#wanted.visible;
      void this.#placement?.read();
      if (!this.#isFocused || hadFocus) return;
      this.#ports.focused(this);
      this.#dialogs.at(-1)?.focus();
      this.#events.emit('focus');
    } else if (channel === RESIZED) {
      if (!this.#isGuarded) {
        this.#isGuarded = true;
        this.#ignoreInput();
      }
      this.#content = { width: Number(values[0]), height: Number(values[1]) };
      void this.#placement?.read();
    } else this.#ports.keyLeft(this, values[0] as unknown as KeyInput);
  }

  #gone(): void {
    if (this.destroyed) return;
    this.destroyed = true;
    this.#isFocused = false;
    for (const dialog of this.#dialogs) dialog.close();
    this.page.destroy();
    this.#events.emit('closed');
  }
}
