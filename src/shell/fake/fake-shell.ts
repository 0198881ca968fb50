import type {
  Appearance,
  Clipboard,
  HiddenPageOptions,
  KeyInput,
  MenuItem,
  MessageBoxOptions,
  MovablePath,
  Notice,
  OpenDialogOptions,
  PathName,
  Port,
  PrintOptions,
  ProcessMetrics,
  Rect,
  Remove,
  SaveDialogOptions,
  Session,
  Shell,
  ShellWindow,
  Vault,
  Veto,
  WindowOptions,
} from '#contracts/shared/shell/index.ts';
import { Emitter } from '../emitter.ts';
import { Sessions } from '../hidden/sessions.ts';
import { ChannelTable } from '../messages/host-messages.ts';
import { ShellPaths } from '../paths.ts';
import { createChannel } from '../ports/host-port.ts';
import { QuitSequence } from '../quit.ts';
import { isPng } from '../services/clipboard.ts';
import { itemForKey } from '../services/menu/shortcuts.ts';
import { forkUtilityProcess } from '../services/utility-process.ts';
import { createVault } from '../services/vault/vault.ts';
import { FakeHiddenPage } from './fake-isolated-pages.ts';
import { FakeWindow } from './fake-window.ts';

/** How the person answers dialogs. A dialog for which nothing is prepared fails the test that caused it. */
export interface PreparedAnswers {
  messageBox?(options: MessageBoxOptions): number | Promise<number>;
  openDialog?(options: OpenDialogOptions): readonly string[] | null;
  saveDialog?(options: SaveDialogOptions): string | null;
  print?(options: PrintOptions): boolean | Promise<boolean>;
}

export interface FakeShellOptions {
  /** The home folder, below which all other paths lie. */
  readonly home?: string;
  readonly workArea?: Rect;
  readonly platform?: NodeJS.Platform;
  /** False for a system that can't encrypt. */
  readonly vaultAvailable?: boolean;
}

/** What the host asked of the operating system, in order. */
export interface SystemCall {
  readonly call: 'trash' | 'reveal' | 'openPath' | 'openExternal';
  readonly target: string;
}

/**
 * The whole desktop shell in memory, for tests of the host: no browser, no files, no timers. Messages are copied as on
 * the real way, vetoes and the order of a quit are the real ones. Tests play the person and the pages.
 */
export class FakeShell implements Shell {
  readonly info = { packaged: false, name: 'Vorn', version: '0.0.0', engine: 'Fake/1', runtime: '1.0.0' };
  readonly ipc = new ChannelTable();
  readonly clipboard = memoryClipboard();
  readonly vault: Vault;
  /** A real process, unless a test puts its own here. */
  fork: Shell['fork'] = forkUtilityProcess;
  readonly answers: PreparedAnswers = {};
  readonly systemCalls: SystemCall[] = [];
  /** Every hidden page that was made, also those that are destroyed. */
  readonly pages: FakeHiddenPage[] = [];
  /** By process id, what `metrics` answers in place of the figures of an idle page. */
  readonly figures = new Map<number, Partial<ProcessMetrics>>();
  readonly #sessions = new Sessions();
  readonly #events = new Emitter<{ page: [page: FakeHiddenPage] }>();
  readonly #options: FakeShellOptions;
  readonly #paths: ShellPaths;
  readonly #quit = new QuitSequence({ windows: () => this.#windows, end: () => void (this.ended = true) });
  #windows: readonly FakeWindow[] = [];
  #menu: readonly MenuItem[] = [];
  #isReady = false;
  appearance: Appearance | null = null;
  /** Those that the person still sees. A test clicks one by its `click`. */
  readonly notices = new Set<Notice>();
  badge = 0;
  /** The process would have ended by now. */
  ended = false;

  constructor(options: FakeShellOptions = {}) {
    const { home = '/home/person', vaultAvailable = true } = options;
    this.#options = options;
    const environment = { XDG_CONFIG_HOME: `${home}/.config` };
    this.#paths = new ShellPaths({
      name: 'Vorn',
      app: '/app',
      resources: '/resources',
      platform: 'linux',
      environment,
    });
    this.#paths.set('home', home);
    this.vault = memoryVault(vaultAvailable);
  }

  setPath(name: MovablePath, directory: string): void {
    this.#paths.set(name, directory);
  }

  getPath(name: PathName): string {
    return this.#paths.get(name);
  }

  async ready(): Promise<void> {
    this.#sessions.fix();
    this.#isReady = true;
  }

  quit(): void {
    this.#quit.start();
  }

  on(event: 'before-quit' | 'will-quit', listener: (quit: Veto) => void): Remove {
    return this.#quit.on(event, listener);
  }

  createWindow(options: WindowOptions): FakeWindow {
    if (!this.#isReady) throw new Error('Windows can be made only when the shell is ready');
    const window = new FakeWindow(options, {
      channels: this.ipc,
      focused: () => this.#windows.forEach((other) => other.blur()),
      closed: (closed) => {
        this.#windows = this.#windows.filter((other) => other !== closed);
        if (this.#windows.length === 0) this.#quit.lastWindowClosed();
      },
    });
    this.#windows = [...this.#windows, window];
    return window;
  }

  windows(): readonly FakeWindow[] {
    return this.#windows;
  }

  focusedWindow(): FakeWindow | null {
    return this.#windows.find((window) => window.focused()) ?? null;
  }

  workArea(): Rect {
    return this.#options.workArea ?? { x: 0, y: 0, width: 1920, height: 1080 };
  }

  async displaysKnown(): Promise<void> {}

  registerSchemes(names: readonly string[]): void {
    this.#sessions.register(names);
  }

  session(partition: string): Session {
    return this.#sessions.get(partition);
  }

  createPage(options: HiddenPageOptions): FakeHiddenPage {
    if (!this.#isReady) throw new Error('Pages can be made only when the shell is ready');
    const page = new FakeHiddenPage(options);
    this.pages.push(page);
    this.#events.emit('page', page);
    return page;
  }

  /** Told of each new hidden page before its maker has it, so that a test can play its scripts. */
  onPage(listener: (page: FakeHiddenPage) => void): Remove {
    return this.#events.on('page', listener);
  }

  channel(): [Port, Port] {
    return createChannel();
  }

  metrics(): readonly ProcessMetrics[] {
    const isolated = [...this.pages, ...this.#windows.flatMap(({ views }) => views)];
    return [...this.#windows.map(({ page }) => page.knownProcessId), ...isolated.map(({ pid }) => pid)]
      .filter((pid) => pid !== null)
      .map((pid) => ({ pid, workingSetKiB: 22 * 1024, cpuSeconds: 0, createdAt: 1, ...this.figures.get(pid) }));
  }

  setMenu(items: readonly MenuItem[]): void {
    this.#menu = items;
  }

  menu(): readonly MenuItem[] {
    return this.#menu;
  }

  popupMenu(): void {}

  /** The person presses keys that no page kept. Answers whether the menu has a shortcut for them. */
  press(key: string, held: Partial<Omit<KeyInput, 'key'>> = {}): boolean {
    const input: KeyInput = { control: false, meta: false, shift: false, alt: false, ...held, key };
    const item = itemForKey(this.#menu, input, this.#options.platform ?? 'linux');
    item?.click?.();
    return item !== null;
  }

  setAppearance(appearance: Appearance): void {
    this.appearance = appearance;
  }

  async messageBox(options: MessageBoxOptions, _window?: ShellWindow): Promise<number> {
    return await prepared(this.answers.messageBox, options.message)(options);
  }

  async openDialog(options: OpenDialogOptions, _window?: ShellWindow): Promise<readonly string[] | null> {
    return prepared(this.answers.openDialog, options.title)(options);
  }

  async saveDialog(options: SaveDialogOptions, _window?: ShellWindow): Promise<string | null> {
    return prepared(this.answers.saveDialog, options.title)(options);
  }

  async print(options: PrintOptions, _window?: ShellWindow): Promise<boolean> {
    return await prepared(this.answers.print, options.title)(options);
  }

  notify(notice: Notice): { close(): void } {
    this.notices.add(notice);
    return { close: () => void this.notices.delete(notice) };
  }

  setBadge(count: number): void {
    this.badge = count;
  }

  async trash(path: string): Promise<void> {
    this.systemCalls.push({ call: 'trash', target: path });
  }

  async reveal(path: string): Promise<void> {
    this.systemCalls.push({ call: 'reveal', target: path });
  }

  async openPath(path: string): Promise<string> {
    this.systemCalls.push({ call: 'openPath', target: path });
    return '';
  }

  async openExternal(url: string): Promise<void> {
    this.systemCalls.push({ call: 'openExternal', target: url });
  }

  async hasScreenReader(): Promise<boolean> {
    return false;
  }

  automationEndpoint(): string | null {
    return null;
  }
}

function prepared<Answer>(answer: Answer | undefined, question: string): Answer {
  if (!answer) throw new Error(`No answer is prepared for «${question}»`);
  return answer;
}

function memoryClipboard(): Clipboard & { readonly png: () => Uint8Array | null } {
  let content: string | Uint8Array = '';
  return {
    png: () => (typeof content === 'string' ? null : content),
    readText: async () => (typeof content === 'string' ? content : ''),
    hasImage: async () => typeof content !== 'string',
    async writeText(text) {
      content = text;
    },
    async writePng(png) {
      if (!isPng(png)) throw new TypeError('The bytes are no PNG image');
      content = new Uint8Array(png);
    },
  };
}

function memoryVault(isAvailable: boolean): Vault {
  const key = { id: '00'.repeat(8), place: 'file', secret: Buffer.alloc(32, 7) } as const;
  const vault = createVault({ current: () => key, find: (id) => (id === key.id ? key.secret : null) });
  return { ...vault, available: () => isAvailable };
}
