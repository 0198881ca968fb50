import { setTimeout as pause } from 'node:timers/promises';
import type { Rect } from '#contracts/shared/shell/index.ts';
import { handOver } from './hand-over.ts';
import { type BrowserEnd, type BrowserOptions, type BrowserProcess, startBrowser } from './browser-process.ts';
import { Metrics } from './metrics.ts';
import type { Protocol, ProtocolSession, Result } from './protocol.ts';

/** Far longer than any start takes; a browser that needs more is stuck. */
const OPEN_TIMEOUT_MS = 60_000;
const CLOSE_TIMEOUT_MS = 3_000;
/** A process's last words come through another pipe than the news of its end. */
const LAST_WORDS_MS = 50;

export interface WindowPlace {
  readonly title: string;
  readonly background: string;
  readonly bounds: Rect;
}

/** A window of the system with its one page. */
export interface BrowserWindow {
  readonly session: ProtocolSession;
  /** Names the page, and its main frame as well. */
  readonly target: string;
}

export interface BrowserWindowEvents {
  gone(): void;
  crashed(reason: string, exitCode: number): void;
}

export interface BrowserEvents {
  started(session: ProtocolSession): void;
  /** The browser ended although windows were open. */
  died(end: BrowserEnd): void;
}

interface Opening {
  readonly place: WindowPlace;
  readonly events: BrowserWindowEvents;
  readonly window: PromiseWithResolvers<BrowserWindow>;
}

/** The window with which the browser starts, until somebody asks for one. */
interface ExpectedWindow {
  readonly opening: Opening;
  owner: BrowserWindowEvents | null;
  /** Whether the person has closed it already. */
  isClosed: boolean;
}

/**
 * The browser as a maker of windows. It starts with the first one and ends with the last, as browsers do;
 * a later window starts it again.
 */
export class Browser {
  readonly #options: BrowserOptions;
  readonly #events: BrowserEvents;
  readonly #windows = new Map<string, BrowserWindowEvents>();
  /** The page of each protocol session. */
  readonly #targets = new Map<string, string>();
  /** The targets of the developer tools that `openTools` opened. */
  readonly #tools = new Set<Promise<string | null>>();
  /** Who is told of the crash of a hidden page or a frame. */
  readonly #crashListeners = new Map<string, BrowserWindowEvents['crashed']>();
  readonly metrics = new Metrics({
    platform: process.platform,
    listProcesses: async () => (await this.protocol.browser.ask('SystemInfo.getProcessInfo'))['processInfo'],
  });
  #process: BrowserProcess | null = null;
  #opening: Opening | null = null;
  #expected: ExpectedWindow | null = null;
  /** Whether the running browser has shown that it works. */
  #hadWindow = false;
  #last: Promise<unknown> = Promise.resolve();

  constructor(options: BrowserOptions, events: BrowserEvents) {
    this.#options = options;
    this.#events = events;
  }

  /**
   * Starts the browser, which takes longer than all else, with a window that the next `open` gets. When the browser
   * fails before, `open` starts anew and tells what fails. A window that the person closes before does not come back.
   */
  expect(place: WindowPlace): void {
    const expected: ExpectedWindow = {
      opening: {
        place,
        events: {
          gone: () => (expected.owner ? expected.owner.gone() : (expected.isClosed = true)),
          crashed: (reason, exitCode) => expected.owner?.crashed(reason, exitCode),
        },
        window: Promise.withResolvers(),
      },
      owner: null,
      isClosed: false,
    };
    this.#expected = expected;
    this.#opening = expected.opening;
    expected.opening.window.promise.then(
      ({ session }) => {
        session.tell('Runtime.runIfWaitingForDebugger');
        // Until it has an owner, keys would be commands to the browser.
        if (!expected.owner) session.tell('Input.setIgnoreInputEvents', { ignore: true });
      },
      () => null,
    );
    this.#start(place);
  }

  /** Windows open one after the other, since nothing but the order tells which is which. */
  open(place: WindowPlace, events: BrowserWindowEvents): Promise<BrowserWindow> {
    const opening = this.#last.then(() => this.#open(place, events));
    this.#last = opening.catch(() => null);
    return opening;
  }

  /** For what needs more of the browser than its windows. */
  get protocol(): Protocol {
    if (!this.#process) throw new Error('The browser runs only while a window is open');
    return this.#process.protocol;
  }

  get isSandboxed(): boolean {
    return !this.#options.isRoot;
  }

  /** For a target that is no window's page. */
  onCrash(target: string, listener: BrowserWindowEvents['crashed']): () => void {
    this.#crashListeners.set(target, listener);
    return () => this.#crashListeners.delete(target);
  }

  /** The browser's reason for a crash, or "oom" where the process itself has said more. */
  async explainCrash(reason: string, processId: number | null): Promise<string> {
    const running = this.#process;
    await pause(LAST_WORDS_MS);
    return processId !== null && running?.ranOutOfMemory(processId) ? 'oom' : reason;
  }

  /** Closes without asking the page. */
  closeWindow({ target }: BrowserWindow): void {
    this.#process?.protocol.browser.tell('Target.closeTarget', { targetId: target });
  }

  /** Ends the browser and answers when it is gone. */
  async close(): Promise<void> {
    const running = this.#process;
    if (!running) return;
    this.#windows.clear();
    running.protocol.browser.tell('Browser.close');
    const timer = setTimeout(() => running.kill(), CLOSE_TIMEOUT_MS);
    await running.ended;
    clearTimeout(timer);
  }

  async #open(place: WindowPlace, events: BrowserWindowEvents): Promise<BrowserWindow> {
    if (this.#expected) return await this.#takeExpected(this.#expected, place, events);
    const opening: Opening = { place, events, window: Promise.withResolvers() };
    this.#opening = opening;
    const running = this.#process;
    if (running) void handOver(this.#options, [`--app=${firstDocument(place)}`], () => this.#process === running);
    else this.#start(place);
    return await this.#opened(opening);
  }

  async #takeExpected(
    expected: ExpectedWindow,
    { background }: WindowPlace,
    events: BrowserWindowEvents,
  ): Promise<BrowserWindow> {
    this.#expected = null;
    if (expected.isClosed) {
      events.gone();
      throw new Error('The window was closed before it was ready');
    }
    expected.owner = events;
    const window = await this.#opened(expected.opening);
    window.session.tell('Input.setIgnoreInputEvents', { ignore: false });
    if (background !== expected.opening.place.background) {
      const expression = `document.body.style.background = ${JSON.stringify(background)}`;
      window.session.tell('Runtime.evaluate', { expression });
    }
    return window;
  }

  async #opened(opening: Opening): Promise<BrowserWindow> {
    const timer = setTimeout(() => this.#giveUp(opening), OPEN_TIMEOUT_MS);
    try {
      return await opening.window.promise;
    } finally {
      clearTimeout(timer);
    }
  }

  #giveUp(opening: Opening): void {
    // A browser without any window has failed as a whole, and its end is reported as such.
    if (this.#windows.size === 0) this.#process?.kill();
    else {
      this.#opening = null;
      opening.window.reject(new Error('The browser opened no window'));
    }
  }

  #start(place: WindowPlace): void {
    const { x, y, width, height } = place.bounds;
    const started = startBrowser(this.#options, [
      `--app=${firstDocument(place)}`,
      `--window-position=${x},${y}`,
      `--window-size=${width},${height}`,
    ]);
    this.#process = started;
    this.#hadWindow = false;
    const { browser } = started.protocol;
    browser.on('Target.attachedToTarget', (event) => this.#attached(started, event));
    browser.on('Target.detachedFromTarget', ({ sessionId }) => this.#detached(started, sessionId));
    browser.on('Target.targetCrashed', ({ targetId, status, errorCode }) => {
      this.#windows.get(targetId)?.crashed(status, errorCode);
      this.#crashListeners.get(targetId)?.(status, errorCode);
    });
    browser.on('Target.targetCreated', ({ targetInfo }) => {
      // Keys pressed before a page takes them open the browser's own tools.
      if (targetInfo.url.startsWith('devtools:')) this.#closeUnasked(started, targetInfo.targetId);
    });
    browser.tell('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: 'page' }],
    });
    browser.tell('Target.setDiscoverTargets', {
      discover: true,
      filter: [{ type: 'page' }, { type: 'other' }, { type: 'iframe' }],
    });
    void started.ended.then((end) => this.#ended(end));
    this.#events.started(browser);
  }

  /** Opens the developer tools on a target, and answers what closes them. */
  async openTools(targetId: string): Promise<() => void> {
    const { browser } = this.protocol;
    const opened = browser.ask('Target.openDevTools', { targetId }).then((tools): string => tools.targetId);
    const known = opened.catch(() => null);
    this.#tools.add(known);
    const tools = await opened;
    return () => {
      if (this.#tools.delete(known)) browser.tell('Target.closeTarget', { targetId: tools });
    };
  }

  /** Tools that were asked for appear before the answer that names them. */
  #closeUnasked(browser: BrowserProcess, targetId: string): void {
    const close = (): void => browser.protocol.browser.tell('Target.closeTarget', { targetId });
    if (this.#tools.size === 0) close();
    else void Promise.all(this.#tools).then((tools) => tools.includes(targetId) || close());
  }

  #attached(browser: BrowserProcess, { sessionId, targetInfo }: Result): void {
    // Hidden pages belong to whoever made them.
    if (targetInfo.type !== 'page') return;
    const session = browser.protocol.session(sessionId);
    const opening = this.#opening;
    if (targetInfo.openerId || !opening) {
      // A page opened this window. Its guard hears of the address elsewhere. The page itself may stand still
      // as long as the new one waits.
      session.tell('Runtime.runIfWaitingForDebugger');
      this.#closeUnasked(browser, targetInfo.targetId);
      return;
    }
    this.#opening = null;
    this.#windows.set(targetInfo.targetId, opening.events);
    this.#targets.set(sessionId, targetInfo.targetId);
    this.#hadWindow = true;
    opening.window.resolve({ session, target: targetInfo.targetId });
  }

  #detached(browser: BrowserProcess, sessionId: string): void {
    browser.protocol.endSession(sessionId);
    const target = this.#targets.get(sessionId);
    if (target === undefined) return;
    this.#targets.delete(sessionId);
    const events = this.#windows.get(target);
    this.#windows.delete(target);
    events?.gone();
  }

  #ended(end: BrowserEnd): void {
    const opening = this.#opening;
    const windows = [...this.#windows.values(), ...(opening ? [opening.events] : [])];
    this.#process = null;
    this.#targets.clear();
    if (this.#expected) {
      if (!this.#expected.isClosed) this.#expected = null;
      this.#opening = null;
      this.#windows.clear();
      return;
    }
    // A browser ends with its last window, also when the next one is just being asked for.
    if (opening && this.#windows.size === 0 && this.#hadWindow && end.status === 0) {
      this.#start(opening.place);
      return;
    }
    this.#windows.clear();
    this.#opening = null;
    if (windows.length > 0) this.#events.died(end);
    for (const events of windows) events.gone();
    opening?.window.reject(new Error('The browser ended'));
  }
}

/** Shown until the page is loaded: the window appears in its title and colour. */
function firstDocument({ title, background }: WindowPlace): string {
  const document = `<title>${escapeText(title)}</title><body style="background:${escapeText(background)}">`;
  return `data:text/html;charset=utf-8,${encodeURIComponent(document)}`;
}

function escapeText(text: string): string {
  return text.replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`);
}
