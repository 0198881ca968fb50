import { setTimeout as pause } from 'node:timers/promises';
import type { Rect } from '#contracts/shared/shell/index.ts';
import type { Browser, BrowserWindow } from '../browser/browser.ts';
import type { ProtocolSession } from '../browser/protocol.ts';
import type { ApplicationWindow } from '../windows/application-window.ts';
import { backgroundOf } from '../windows/background.ts';
import type { Keyboard } from '../windows/keyboard.ts';
import type { Displays } from '../windows/displays.ts';
import type { OpenShellDialog, ShellDialog, ShellDialogOptions } from './shell-dialog.ts';

const ADDRESS = 'https://dialog.invalid/';

/** Even on a machine that has much else to do, a dialog can take keys by then. */
const APPEARS_MS = 5_000;
const LOOK_MS = 25;

const KEYS_ARRIVED = 'new Promise((done) => setTimeout(done, 100))';

export interface DialogPorts {
  readonly browser: () => Browser;
  readonly displays: Displays;
  readonly keyboard: Keyboard;
  /** The built script that gives dialogs their `shellDialog`. */
  readonly script: () => string;
}

/** Makes the function that opens the shell's own dialogs. */
export function createDialogOpener(ports: DialogPorts): OpenShellDialog {
  return (options) => new DialogWindow(options, ports);
}

class DialogWindow implements ShellDialog {
  readonly #options: ShellDialogOptions;
  readonly #keyboard: Keyboard;
  readonly #closed = Promise.withResolvers<void>();
  readonly #loaded = Promise.withResolvers<ProtocolSession>();
  readonly closed = this.#closed.promise;
  #freeParent: (() => void) | null = null;
  /** Another window has the keyboard until the dialog can take keys. */
  readonly #comesOverTyping: boolean;

  constructor(options: ShellDialogOptions, ports: DialogPorts) {
    this.#options = options;
    this.#keyboard = ports.keyboard;
    this.#loaded.promise.catch(() => null);
    void this.closed.then(() => this.#loaded.reject(new Error('The dialog is closed')));
    const parent = options.parent as ApplicationWindow | undefined;
    // What is typed on arrives there until the dialog can take it.
    const begins = options.typedFor ? this.#loaded.promise : Promise.resolve();
    if (parent) begins.then(() => (this.#freeParent = parent.yieldTo(this))).catch(() => null);
    void this.closed.then(() => this.#free());
    const { title, background } = options;
    const bounds = placeOf(options, ports.displays);
    const crashed = (): void =>
      void this.#loaded.promise.then((session) => session.tell('Page.close')).catch(() => null);
    const events = { gone: () => this.#closed.resolve(), crashed };
    const typedFor = options.typedFor as ApplicationWindow | undefined;
    this.#comesOverTyping = typedFor?.focused() === true;
    if (this.#comesOverTyping) void keepKeyboard(typedFor!, this.#loaded.promise);
    const opened = ports.browser().open({ title, background, bounds }, events);
    opened.then((window) => this.#prepare(window, bounds, ports)).catch(() => this.#closed.resolve());
  }

  send(value: unknown): void {
    const expression = `shellDialog.onMessage?.(${JSON.stringify(value)})`;
    this.#loaded.promise.then((session) => session.tell('Runtime.evaluate', { expression })).catch(() => null);
  }

  close(): void {
    this.#loaded.promise.then((session) => this.#leave(session)).catch(() => null);
  }

  /** Comes before the window that waits for its answer. */
  focus(): void {
    this.#loaded.promise.then((session) => this.#keyboard.give(session)).catch(() => null);
  }

  /** While a window closes nobody gets the keys, so the one below takes the keyboard first. */
  async #leave(session: ProtocolSession): Promise<void> {
    const typedFor = this.#options.typedFor as ApplicationWindow | undefined;
    const answer = typedFor && (await session.ask('Runtime.evaluate', { expression: 'document.hasFocus()' }));
    if (answer?.['result'].value === true) {
      this.#free();
      typedFor?.focus();
      // Keys that are still on their way to the dialog are handed on before it goes.
      await session.ask('Runtime.evaluate', { expression: KEYS_ARRIVED, awaitPromise: true }).catch(() => null);
    }
    session.tell('Page.close');
  }

  #free(): void {
    this.#freeParent?.();
    this.#freeParent = null;
  }

  async #prepare({ session, target }: BrowserWindow, bounds: Rect, ports: DialogPorts): Promise<void> {
    session.tell('Runtime.runIfWaitingForDebugger');
    const typedFor = this.#options.typedFor as ApplicationWindow | undefined;
    if (!this.#comesOverTyping) void this.#keyboard.give(session);
    // A running browser opens its windows in the size of the last one.
    const { windowId } = await session.ask('Browser.getWindowForTarget', { targetId: target });
    const { x: left, y: top, width, height } = bounds;
    session.tell('Browser.setWindowBounds', { windowId, bounds: { left, top, width, height } });
    session.on('Fetch.requestPaused', ({ requestId, request }) => this.#answer(session, requestId, request.url));
    session.on('Runtime.bindingCalled', ({ payload }) => this.#receive(JSON.parse(payload)));
    // The window's first, empty document may still be loading.
    let isOwnDocument = false;
    session.on('Page.frameNavigated', ({ frame }) => {
      isOwnDocument = frame.url === ADDRESS;
    });
    let isLoaded = false;
    session.on('Page.loadEventFired', () => {
      if (!isOwnDocument) return;
      isLoaded = true;
      this.#loaded.resolve(session);
      if (typedFor) this.focus();
      else void this.#keyboard.handOn(session);
    });
    let isAsking = false;
    /** The browser takes an early Escape for "Stop", which would leave an empty window for good. */
    const load = async (): Promise<void> => {
      isAsking = true;
      while ((await session.ask('Page.navigate', { url: ADDRESS })).errorText === 'net::ERR_ABORTED');
      isAsking = false;
    };
    session.on('Page.frameStoppedLoading', () => {
      if (isOwnDocument && !isLoaded && !isAsking) load().catch(() => null);
    });
    const color = backgroundOf(this.#options.background);
    session.tell('Emulation.setDefaultBackgroundColorOverride', { color });
    session.tell('Fetch.enable', { patterns: [{ urlPattern: '*' }] });
    session.tell('Page.enable');
    session.tell('Runtime.enable');
    await session.ask('Runtime.addBinding', { name: 'shellDialogSend' });
    await session.ask('Page.addScriptToEvaluateOnNewDocument', { source: ports.script() });
    await load();
  }

  #receive(value: unknown): void {
    const { typed } = Object(value) as { readonly typed?: string };
    if (typed === undefined) this.#options.onMessage(value, this);
    else (this.#options.typedFor as ApplicationWindow | undefined)?.insertText(typed);
  }

  #answer(session: ProtocolSession, requestId: string, url: string): void {
    if (url !== ADDRESS) {
      session.tell('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' });
      return;
    }
    session.tell('Fetch.fulfillRequest', {
      requestId,
      responseCode: 200,
      responseHeaders: [{ name: 'content-type', value: 'text/html; charset=utf-8' }],
      body: Buffer.from(this.#options.html).toString('base64'),
    });
  }
}

/** A new window comes with the keyboard, at some moment before its page can take a key. */
async function keepKeyboard(window: ApplicationWindow, loaded: Promise<unknown>): Promise<void> {
  let isOver = false;
  const end = (): void => void (isOver = true);
  loaded.then(end, end);
  for (let time = 0; time < APPEARS_MS && !isOver; time += LOOK_MS) {
    window.focus();
    await pause(LOOK_MS);
  }
}

/** At the asked point of the parent or in its middle, and always on the screen as a whole. */
function placeOf({ size, parent, at }: ShellDialogOptions, displays: Displays): Rect {
  const around = (parent as ApplicationWindow | undefined)?.actualBounds() ?? displays.areaFor({ x: 0, y: 0, ...size });
  const x = around.x + (at ? at.x : Math.round((around.width - size.width) / 2));
  const y = around.y + (at ? at.y : Math.round((around.height - size.height) / 2));
  const area = displays.areaFor(around);
  return {
    ...size,
    x: Math.max(area.x, Math.min(x, area.x + area.width - size.width)),
    y: Math.max(area.y, Math.min(y, area.y + area.height - size.height)),
  };
}
