/*
 * Holds one browser, its profile and the message server together, and makes windows and hidden
 * pages on top of them. ready() has to finish before createWindow, createPage or protocol is used,
 * as these throw until then. The browser's start is reported separately, and only then are
 * permissions refused and the displays read, which displaysKnown waits for. The quit sequence
 * hears of the last closed window and of giveUp; its end callback takes everything down and exits
 * with the status gathered on the way.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { type MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import type { MessageVariables } from '#contracts/shared/i18n/message-format.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type {
  HiddenPage,
  HiddenPageOptions,
  KeyInput,
  ProcessMetrics,
  WindowOptions,
} from '#contracts/shared/shell/index.ts';
import { Browser } from './browser/browser.ts';
import type { BrowserEnd } from './browser/browser-process.ts';
import { findBrowser } from './browser/find-browser.ts';
import { createPageScripts, type PageScripts } from './browser/page-scripts.ts';
import { refuseAll } from './browser/permissions.ts';
import { createProfile, type Profile } from './browser/profile.ts';
import { ProtocolEnded, type ProtocolSession } from './browser/protocol.ts';
import { createDialogOpener } from './dialogs/dialog-window.ts';
import type { OpenShellDialog } from './dialogs/shell-dialog.ts';
import { Emitter } from './emitter.ts';
import { ShellHiddenPage } from './hidden/hidden-page.ts';
import { Sessions } from './hidden/sessions.ts';
import { ChannelTable } from './messages/host-messages.ts';
import { type MessageServer, startMessageServer } from './messages/message-server.ts';
import type { DesktopOptions } from './options.ts';
import { ShellPaths } from './paths.ts';
import { QuitSequence } from './quit.ts';
import { ApplicationWindow } from './windows/application-window.ts';
import { Displays } from './windows/displays.ts';
import { Keyboard } from './windows/keyboard.ts';
import { ServedFiles } from './windows/served-files.ts';

/** The first version with everything that the shell uses. */
const OLDEST_BROWSER = 140;

/** A browser that tells nothing for so long gets its window where a usual display would have it. */
const DISPLAYS_MS = 30_000;

interface Running {
  readonly browser: Browser;
  readonly profile: Profile;
  readonly server: MessageServer;
}

interface Events {
  'key-left': [window: ApplicationWindow, input: KeyInput];
  window: [window: ApplicationWindow];
}

/** Windows, their messages and the end of the application: what the services of the shell stand on. */
export class Desktop {
  readonly paths: ShellPaths;
  readonly ipc = new ChannelTable();
  /**
   * Windows are passed as a function because the array is replaced at each change: one handed over
   * here would stay empty.
   */
  readonly quit = new QuitSequence({ windows: () => this.windows, end: () => void this.#end() });
  readonly sessions = new Sessions();
  readonly displays = new Displays();
  readonly openDialog: OpenShellDialog;
  readonly #options: DesktopOptions;
  readonly #files: ServedFiles;
  readonly #scripts: PageScripts;
  readonly #keyboard = new Keyboard();
  readonly #events = new Emitter<Events>();
  /**
   * Resolved once the displays were read or could not be, and never rejected, so a waiter needs no
   * catch.
   */
  readonly #displaysRead = Promise.withResolvers<void>();
  /**
   * Keeping the promise lets overlapping calls of ready() share one browser and one profile. A
   * failed preparation is kept too, so later calls reject with the same error.
   */
  #running: Promise<Running> | null = null;
  /**
   * The finished preparation, for members that can't await. It is null again as soon as the end
   * begins.
   */
  #ready: Running | null = null;
  #windows: readonly ApplicationWindow[] = [];
  #focused: ApplicationWindow | null = null;
  #status = 0;
  engine = '';

  constructor(options: DesktopOptions) {
    this.#options = options;
    const { name, app, resources } = options;
    this.#files = new ServedFiles(name);
    this.#scripts = createPageScripts(options.pageScripts);
    this.openDialog = createDialogOpener({
      // Looked up at use, since no browser exists yet while the constructor runs.
      browser: () => this.#needReady().browser,
      displays: this.displays,
      keyboard: this.#keyboard,
      script: () => this.#scripts('dialog'),
    });
    this.paths = new ShellPaths({ name, app, resources, platform: process.platform, environment: process.env });
  }

  get windows(): readonly ApplicationWindow[] {
    return this.#windows;
  }

  get focusedWindow(): ApplicationWindow | null {
    // The stored window counts only while it still says itself that it has the focus.
    return this.#focused?.focused() ? this.#focused : null;
  }

  async ready(): Promise<void> {
    this.sessions.fix();
    this.#running ??= this.#prepare();
    this.#ready = await this.#running;
  }

  /** Only a browser that starts before its first window is asked for can tell them in time. */
  async displaysKnown(): Promise<void> {
    // Without a first window announced to the browser in advance there is nothing to wait for.
    if (!this.#options.firstWindow) return;
    await Promise.race([this.#displaysRead.promise, wait(DISPLAYS_MS, undefined, { ref: false })]);
  }

  /** A shortcut that the page left alone. */
  onKeyLeft(listener: (window: ApplicationWindow, input: KeyInput) => void): () => void {
    return this.#events.on('key-left', listener);
  }

  /** Told of each new window. */
  onWindow(listener: (window: ApplicationWindow) => void): () => void {
    return this.#events.on('window', listener);
  }

  get protocol(): Browser['protocol'] {
    return this.#needReady().browser.protocol;
  }

  /** Ends the application in order after a failure that nothing can mend. */
  giveUp(): void {
    // Set before the sequence starts, so that #end finds it however soon it is reached.
    this.#status = 1;
    this.quit.start();
  }

  createWindow(options: WindowOptions): ApplicationWindow {
    const { browser, server } = this.#needReady();
    const window = new ApplicationWindow(options, {
      browser,
      keyboard: this.#keyboard,
      page: { browser, scripts: this.#scripts, server, files: this.#files, channels: this.ipc },
      focused: (focused) => {
        this.#focused = focused;
      },
      keyLeft: (from, input) => this.#events.emit('key-left', from, input),
    });
    // A new array instead of a push: a reader looping over an earlier one isn't disturbed by
    // windows that open or close meanwhile.
    this.#windows = [...this.#windows, window];
    window.on('closed', () => {
      // The list shrinks before its length is tested, so the quit sequence no longer sees the
      // closed window.
      this.#windows = this.#windows.filter((one) => one !== window);
      if (this.#windows.length === 0) this.quit.lastWindowClosed();
    });
    // Emitted after the window has joined the list, so a listener finds it in `windows`.
    this.#events.emit('window', window);
    return window;
  }

  createPage(options: HiddenPageOptions): HiddenPage {
    const { browser, server } = this.#needReady();
    return new ShellHiddenPage(options, { browser, server, scripts: this.#scripts });
  }

  metrics(processIds?: readonly number[]): readonly ProcessMetrics[] {
    // Before the start and after the end this answers an empty list, where `protocol` would throw.
    return this.#ready?.browser.metrics.read(processIds) ?? [];
  }

  /** Where an outside driver joins, as the browser wrote it down. */
  automationEndpoint(): string | null {
    if (!this.#options.automation || !this.#ready) return null;
    const file = join(this.#ready.profile.directory, 'DevToolsActivePort');
    // The port is the file's first line: "41233\nrest" gives 41233. Until the browser has written
    // the file the answer is null.
    return existsSync(file) ? `http://127.0.0.1:${readFileSync(file, 'utf8').split('\n')[0]}` : null;
  }

  #needReady(): Running {
    if (!this.#ready) throw new Error('Windows can be made only when the shell is ready');
    return this.#ready;
  }

  async #prepare(): Promise<Running> {
    // Looked for first, so that a failed search throws before any profile folder is made.
    const executable = this.#findBrowser();
    const profile = createProfile(this.paths.get('userData'));
    const browser = new Browser(
      {
        executable,
        profile: profile.directory,
        applicationName: this.#options.name,
        automation: this.#options.automation,
        isRoot: process.getuid?.() === 0,
      },
      { started: (session) => void this.#browserStarted(session), died: (end) => this.#browserDied(end) },
    );
    const { name, firstWindow } = this.#options;
    // The spread comes last, so a title among the first window's own values would win over the
    // application's name.
    if (firstWindow) browser.expect({ title: name, ...firstWindow() });
    return { browser, profile, server: await startMessageServer() };
  }

  #findBrowser(): string {
    const { browser: setting } = this.#options;
    const { platform, env } = process;
    const found = findBrowser({ setting, environment: env, platform });
    if (!found) throw this.#refuseStart(setting ? 'browser.wrongSetting' : 'browser.missing', { path: setting ?? '' });
    // An empty variable counts as no display, just like a missing one.
    const hasDisplay = platform !== 'linux' || env['DISPLAY'] || env['WAYLAND_DISPLAY'];
    if (!hasDisplay) throw this.#refuseStart('browser.noDisplay');
    return found;
  }

  async #browserStarted(session: ProtocolSession): Promise<void> {
    // Sent before the first await, so the refusals go out ahead of the question for the version.
    refuseAll(session);
    try {
      this.engine = (await session.ask('Browser.getVersion'))['product'];
      // Takes the digits after the first slash that has some: "Name/141.0.2" gives 141. Without
      // such digits the result is NaN, which is not below the limit.
      const version = Number(/\/(\d+)/.exec(this.engine)?.[1]);
      if (version < OLDEST_BROWSER) {
        // The returned error is dropped here, as nobody awaits this method; the message and the
        // exit have already happened inside the call.
        this.#refuseStart('browser.tooOld', { needed: `${OLDEST_BROWSER}`, found: this.engine });
      } else await this.displays.read(session);
    } catch (error) {
      // A browser that ended meanwhile is reported as such.
      if (!(error instanceof ProtocolEnded)) console.error('[shell] the displays could not be read:', error);
    } finally {
      // Runs on each path, so a browser that is too old or gone doesn't keep displaysKnown waiting
      // until its time limit.
      this.#displaysRead.resolve();
    }
  }

  /** The host goes on to its orderly end: its windows count as closed. */
  #browserDied({ status, lastWords }: BrowserEnd): void {
    // The last line the browser wrote: "a\nb\n" gives "b". Blank output leaves an empty string,
    // which falls through to the status.
    const reason = lastWords.trim().split('\n').at(-1) || `status ${status}`;
    console.error(t('browser.died', { reason }));
    this.#status = 1;
  }

  /** For what makes a start impossible, before there is anything to lose. */
  #refuseStart(key: MessageKey, variables?: MessageVariables): Error {
    const sentence = t(key, variables);
    console.error(sentence);
    this.#options.exit(1);
    return new Error(sentence);
  }

  async #end(): Promise<void> {
    const running = this.#ready;
    // Cleared before the await, so nothing new can be made while the browser closes. The profile
    // goes after the browser, which may write to it until it has ended. If no preparation had
    // finished, only the exit is left to do.
    this.#ready = null;
    await running?.browser.close();
    running?.server.close();
    running?.profile.remove();
    this.#options.exit(this.#status);
  }
}
