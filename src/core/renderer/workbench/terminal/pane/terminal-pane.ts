import type { CreatedPty } from '#contracts/shared/channels/terminal.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { element } from '../../../ui/kit/element.ts';
import type { TerminalLaunch, TerminalLifecycle, TerminalWindow } from '../contract.ts';
import { TerminalProcessController } from '../process/process-controller.ts';
import { TerminalRenderer } from '../render/terminal-renderer.ts';
import { terminalAppearance, terminalTheme } from './appearance.ts';
import { followBenchmarkInput } from './benchmark-input.ts';
import { blinkCursor } from './cursor-blink.ts';
import { createEmulator, type Emulator } from './emulator.ts';
import { TerminalFindBar } from './find-bar.ts';
import { bindGestures } from './gestures.ts';
import { terminalLinks } from './links.ts';
import { leaveProgramModes, notice } from './notices.ts';
import { PaneCommands } from './pane-commands.ts';
import { createTerminalPaneProcessEvents } from './process-events.ts';
import { attachTerminalSessionTitleMetadata } from './session-titles.ts';
import './terminal.css';

export interface TerminalPaneOptions {
  readonly window: TerminalWindow;
  readonly launch: TerminalLaunch;
  readonly lifecycle?: TerminalLifecycle | undefined;
}

/** One terminal: its emulator and the process behind it. When the process has ended, its output stays to be read. */
export class TerminalPane {
  /** Has the class "running" while a program takes the keys. */
  readonly el: HTMLElement;
  readonly #options: TerminalPaneOptions;
  readonly #box = element('div', { class: 'terminal-box' });
  readonly #emulator: Emulator;
  readonly #renderer: TerminalRenderer;
  readonly #findBar: TerminalFindBar;
  readonly #commands: PaneCommands;
  readonly #sizeObserver = new ResizeObserver(() => this.#scheduleRepaint());
  readonly #stopBenchmark: () => void;
  readonly #stopBlinking: () => void;
  readonly #forgetScreenReader: () => void;
  #process: TerminalProcessController;
  #visible = false;
  #repaintFrame = 0;
  #disposal: Promise<void> | undefined;

  constructor(options: TerminalPaneOptions) {
    this.#options = options;
    const { window, lifecycle } = options;
    const { host, openLink, theme } = window;
    this.#emulator = createEmulator(window, terminalLinks(this.#box, host.platform === 'darwin', openLink));
    const { term, search } = this.#emulator;
    this.#findBar = new TerminalFindBar({ search, theme, onClose: () => term.focus() });
    const stage = element('div', { class: 'terminal-stage' }, this.#box);
    this.el = element('div', { class: 'terminal-pane' }, this.#findBar.el, stage);
    const commands = new PaneCommands({
      term,
      window,
      pane: this.el,
      stage,
      box: this.#box,
      process: () => this.#process,
    });
    this.#commands = commands;
    this.el.append(commands.badges.el);
    this.#renderer = new TerminalRenderer(term);
    this.#process = this.#createProcess();

    const noteInput = attachTerminalSessionTitleMetadata(term, lifecycle);
    const send = (input: string): void => {
      noteInput(input);
      commands.input.note(input);
      this.#process.send(input);
    };
    term.onData(send);
    term.onBinary((report) => this.#process.sendBytes(report));
    term.onResize(({ cols, rows }) => this.#process.resize(cols, rows));
    bindGestures({
      term,
      box: this.#box,
      window,
      find: () => this.find(),
      restart: () => this.#restart(),
      commandItems: () => commands.menuItems(),
    });
    this.#stopBlinking = blinkCursor(term, this.#box, () => window.settings().terminalCursorBlink);
    // What the emulator draws says nothing to a reader; its text for one would slow everybody else down.
    this.#forgetScreenReader = window.onScreenReader((isActive) => (term.options.screenReaderMode = isActive));
    this.#stopBenchmark = host.automation
      ? followBenchmarkInput((id, command) => {
          if (id === this.#process.ptyId) this.run(command);
        })
      : () => {};
  }

  /** Draws the terminal into its element, which must be in the page, and starts its process. */
  async start(): Promise<void> {
    this.#emulator.term.open(this.#box);
    this.refreshLabels();
    this.#renderer.ready();
    this.#sizeObserver.observe(this.#box);
    this.#fit();
    await this.#startProcess();
  }

  /** Call it whenever the pane comes into sight or goes. Output is taken in all the same. */
  setVisible(visible: boolean): void {
    if (visible === this.#visible || (visible && this.#disposal)) return;
    this.#visible = visible;
    if (visible) {
      this.#renderer.acquire();
      this.#scheduleRepaint();
    } else {
      this.#renderer.release();
      cancelAnimationFrame(this.#repaintFrame);
    }
  }

  /** Whether a program would be ended with the terminal. A shell that waits for a command is none. */
  async isBusy(): Promise<boolean> {
    return this.#isRestartable ? await this.#process.isBusy() : this.#process.ptyId !== undefined;
  }

  focus(): void {
    this.#emulator.term.focus();
  }

  /** Takes text as if the person typed it. */
  type(text: string): void {
    this.#emulator.term.input(text);
  }

  /** Types a command line and Enter. */
  run(command: string): void {
    this.#commands.input.note(`${command}\r`);
    this.#process.run(command);
  }

  /** Ends the process; its output stays to be read. Resolves when it is gone. */
  stop(): Promise<void> {
    return this.#process.stop();
  }

  find(): void {
    this.#findBar.open(this.#emulator.term.getSelection());
  }

  applySettings(): void {
    const { settings, theme } = this.#options.window;
    Object.assign(this.#emulator.term.options, terminalAppearance(settings()), { theme: terminalTheme(theme()) });
    this.#commands.applySettings();
    this.#scheduleRepaint();
  }

  refreshLabels(): void {
    this.#findBar.refreshLabels();
    this.#commands.refreshLabels();
    this.#emulator.term.textarea?.setAttribute('aria-label', t('terminal.input'));
  }

  /** Ends the process and releases everything. Always answers the same promise: that of the process's end. */
  dispose(): Promise<void> {
    return (this.#disposal ??= this.#dispose());
  }

  #dispose(): Promise<void> {
    this.setVisible(false);
    this.#renderer.dispose();
    const ended = this.#process.dispose();
    this.#commands.dispose();
    this.#stopBenchmark();
    this.#stopBlinking();
    this.#forgetScreenReader();
    this.#sizeObserver.disconnect();
    this.#emulator.term.dispose();
    this.#options.lifecycle?.disposed?.();
    return ended;
  }

  #createProcess(): TerminalProcessController {
    const { window, lifecycle } = this.#options;
    return new TerminalProcessController({
      host: window.host,
      ...createTerminalPaneProcessEvents({
        term: this.#emulator.term,
        commands: this.#commands,
        lifecycle,
        isClosing: () => this.#disposal !== undefined,
        created: (created) => this.#created(created),
        ended: (text) => this.#ended(text),
      }),
    });
  }

  async #startProcess(): Promise<void> {
    const { cols, rows } = this.#emulator.term;
    await this.#process.start({ ...this.#options.launch, cols, rows });
  }

  #created(created: CreatedPty): void {
    const { window, launch } = this.#options;
    const { fallback, shell, windowsPty, shellIntegration, controlGeneration } = created;
    this.#commands.watchShell(created, launch.cwd);
    this.el.classList.add('running');
    this.#options.lifecycle?.running?.(shell);
    if (windowsPty) this.#emulator.term.options.windowsPty = windowsPty;
    if (fallback) this.#write(notice('warning', t('terminal.ptyFallback')));
    // Of a prepared program nobody expects marks.
    const isPlainShell = this.#isRestartable && !shellIntegration && controlGeneration === undefined;
    if (isPlainShell && window.settings().terminalShellIntegration !== 'off') {
      this.#write(notice('muted', t('terminal.noShellIntegration', { shell: shell || '?' })));
    }
  }

  #ended(text: string): void {
    this.el.classList.remove('running');
    this.#write(leaveProgramModes(this.#emulator.term) + text);
    if (this.#isRestartable) this.#write(notice('muted', t('terminal.restartHint')));
  }

  #write(text: string): void {
    if (!this.#disposal) this.#emulator.term.write(text);
  }

  /** A prepared launch serves once; whoever prepared it starts it anew. */
  get #isRestartable(): boolean {
    return this.#options.launch.launch === undefined;
  }

  #restart(): boolean {
    if (!this.#process.hasEnded || !this.#isRestartable) return false;
    this.#process = this.#createProcess();
    this.#write('\r\n');
    void this.#startProcess();
    return true;
  }

  /** Gives the emulator, and with it the process, as many rows and columns as there is room for. */
  #fit(): void {
    const { fit, term } = this.#emulator;
    const size = this.#box.clientWidth > 0 ? fit.proposeDimensions() : undefined;
    if (size) term.resize(size.cols, size.rows);
  }

  #scheduleRepaint(): void {
    cancelAnimationFrame(this.#repaintFrame);
    this.#repaintFrame = requestAnimationFrame(() => {
      if (!this.#visible || this.#disposal) return;
      this.#fit();
      this.#emulator.term.refresh(0, this.#emulator.term.rows - 1);
      this.#commands.hints.card.place();
    });
  }
}
