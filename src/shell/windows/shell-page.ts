import {
  type Clone,
  type ConsoleLevel,
  type KeyInput,
  type Page,
  type PageGuard,
  type PagePreferences,
  type Port,
  type Remove,
} from '#contracts/shared/shell/index.ts';
import type { Browser } from '../browser/browser.ts';
import { mirrorConsole } from '../browser/page-console.ts';
import { nextPageId } from '../browser/page-ids.ts';
import { DocumentProcess } from '../browser/page-process.ts';
import { BRIDGE_WORLD, installScripts, type PageScripts } from '../browser/page-scripts.ts';
import { setHostPermission } from '../browser/permissions.ts';
import type { ProtocolSession, Result } from '../browser/protocol.ts';
import { Emitter } from '../emitter.ts';
import type { ChannelTable } from '../messages/host-messages.ts';
import type { MessageServer } from '../messages/message-server.ts';
import { PageConnection } from '../messages/page-connection.ts';
import { closeAll } from '../ports/page-ports.ts';
import { ViewLayer } from '../views/view-layer.ts';
import { FILE_PATH, FOCUS, KEY_LEFT, KEY_STOPPED, NOTE_PREFIX, PING, PONG, POPUP, STOP_KEYS } from '../wire/notes.ts';
import { gateRequests } from './request-gate.ts';
import type { ServedFiles } from './served-files.ts';

/** A page that has spoken so recently is alive. */
const SIGN_OF_LIFE_MS = 5_000;

export interface ShellPagePorts {
  readonly browser: Browser;
  readonly scripts: PageScripts;
  readonly server: MessageServer;
  readonly files: ServedFiles;
  readonly channels: ChannelTable;
  /** The layer's own notes that concern the window rather than the page. */
  note(channel: string, values: readonly Clone[]): void;
}

/** The document that the page shows now, from its first moment to its replacement. */
interface PageDocument {
  readonly id: string;
  readonly context: string;
  readonly connection: PageConnection;
  readonly process: DocumentProcess;
  readonly origin: string;
  views: ViewLayer | null;
}

interface Events {
  'ready-to-show': [];
  reloaded: [];
  destroyed: [];
  gone: [reason: string, exitCode: number];
  given: [path: string];
  console: [level: ConsoleLevel, text: string];
  pong: [];
}

export class ShellPage implements Page {
  readonly id = nextPageId();
  readonly #preferences: PagePreferences;
  readonly #ports: ShellPagePorts;
  readonly #events = new Emitter<Events>();
  #session: ProtocolSession | null = null;
  #frame = '';
  #document: PageDocument | null = null;
  #documents = 0;
  #guard: PageGuard | null = null;
  /** The address that the host itself is loading: no guard is asked about it. */
  #loading: string | null = null;
  #wanted: { readonly url: string; readonly loaded: PromiseWithResolvers<void> } | null = null;
  #isReady = false;
  destroyed = false;

  constructor(preferences: PagePreferences, ports: ShellPagePorts) {
    this.#preferences = preferences;
    this.#ports = ports;
  }

  get documentId(): string {
    return `${this.id}.${this.#documents}`;
  }

  /** Whether the host itself is replacing the document, so that leaving it needs no question. */
  get isLoading(): boolean {
    return this.#loading !== null;
  }

  /** Gives the page the system's window. Everything here is sent at once and done before the first load. */
  attach(session: ProtocolSession, frame: string): void {
    this.#session = session;
    this.#frame = frame;
    session.on('Runtime.executionContextCreated', ({ context }) => this.#meetDocument(context));
    session.on('Page.windowOpen', ({ url }) => this.#guard?.popup(url));
    session.on('Page.lifecycleEvent', (event) => this.#follow(event));
    mirrorConsole(session, (level, text) => this.#events.emit('console', level, text));
    const installed = Promise.withResolvers<void>();
    gateRequests({
      session,
      installed: installed.promise.catch(() => null),
      files: this.#ports.files,
      mainFrame: frame,
      isOfView: (paused) => this.#document?.views?.takes(paused) ?? false,
      hostPort: this.#ports.server.port,
      mayNavigate: (url) => url === this.#loading || (this.#guard?.navigate(this.#ports.files.toFileUrl(url)) ?? false),
    });
    session.tell('Page.enable');
    session.tell('Page.setLifecycleEventsEnabled', { enabled: true });
    session.tell('Runtime.enable');
    installed.resolve(installScripts(session, this.#ports.scripts, this.#ports.server.port, this.#preferences));
    if (this.#wanted) this.#navigate(this.#wanted.url, this.#wanted.loaded);
  }

  load(url: string): Promise<void> {
    const loaded = Promise.withResolvers<void>();
    if (this.destroyed) loaded.reject(new Error('The page is gone'));
    else if (this.#session) this.#navigate(url, loaded);
    else this.#wanted = { url, loaded };
    return loaded.promise;
  }

  reload(): void {
    if (!this.#wanted) return;
    this.load(this.#wanted.url).catch((error: unknown) =>
      console.error('[shell] a page could not be reloaded:', error),
    );
  }

  send(channel: string, ...values: Clone[]): void {
    this.#document?.connection.send(channel, values);
  }

  postMessage(value: unknown, ports: readonly Port[]): void {
    if (this.#document) this.#document.connection.ports.deliver(null, value, ports);
    else closeAll(ports);
  }

  /** Asks the page for a sign of life unless it has just given one. Answers false while there is no page to ask. */
  ping(): boolean {
    const connection = this.#document?.connection;
    if (!connection?.hasSpoken) return false;
    if (performance.now() - connection.heardAt < SIGN_OF_LIFE_MS) {
      // Like the page's own answer, it comes after the question.
      queueMicrotask(() => this.#events.emit('pong'));
    } else this.send(PING);
    return true;
  }

  onPong(listener: () => void): Remove {
    return this.#events.on('pong', listener);
  }

  /**
   * Has the browser give back the memory that the document no longer needs, which holds the page for a moment. Answers
   * false, and leaves the page alone, while the person uses it.
   */
  async tidy(): Promise<boolean> {
    // True for some seconds after each key and click.
    if ((await this.runOwn('navigator.userActivation.isActive')) !== false) return false;
    this.#session?.tell('HeapProfiler.collectGarbage');
    return true;
  }

  guard(guard: PageGuard): void {
    this.#guard = guard;
    this.#sendStoppedKeys();
  }

  async processId(): Promise<number | null> {
    return this.#document?.process.read() ?? null;
  }

  get knownProcessId(): number | null {
    return this.#document?.process.known ?? null;
  }

  on(event: 'ready-to-show' | 'reloaded' | 'destroyed', listener: () => void): Remove {
    return this.#events.on(event, listener);
  }

  onGone(listener: (reason: string, exitCode: number) => void): Remove {
    return this.#events.on('gone', listener);
  }

  onFileGiven(listener: (path: string) => void): Remove {
    return this.#events.on('given', listener);
  }

  onConsole(listener: (level: ConsoleLevel, text: string) => void): Remove {
    return this.#events.on('console', listener);
  }

  /** The page's process is lost; the window shows the browser's own error until a load. */
  lost(reason: string, exitCode: number): void {
    this.#endDocument();
    this.#events.emit('gone', reason, exitCode);
  }

  destroy(): void {
    if (this.destroyed) return;
    this.destroyed = true;
    this.#endDocument();
    this.#wanted?.loaded.reject(new Error('The page is gone'));
    this.#events.emit('destroyed');
  }

  /** The layer for the views of the present document; null while there is none. */
  views(): ViewLayer | null {
    const document = this.#document;
    if (!document || !this.#session) return null;
    const { browser, scripts, note } = this.#ports;
    return (document.views ??= new ViewLayer({
      browser,
      scripts,
      session: this.#session,
      context: document.context,
      origin: document.origin,
      windowProcessId: () => document.process.read(),
      keyLeft: (input) => note(KEY_LEFT, [input as unknown as Clone]),
      // The page hears nothing of the window's focus while the keyboard is in a view.
      focusChanged: () => void this.runOwn('document.hasFocus()').then((hasFocus) => note(FOCUS, [hasFocus === true])),
    }));
  }

  /** Runs code in the shell's own world of the page. Answers its value, or undefined when the page left meanwhile. */
  async runOwn(code: string): Promise<unknown> {
    if (!this.#document || !this.#session) return undefined;
    const parameters = { expression: code, uniqueContextId: this.#document.context, awaitPromise: true };
    const answer = await this.#session
      .ask('Runtime.evaluate', { ...parameters, returnByValue: true })
      .catch(() => null);
    if (answer?.['exceptionDetails']) throw new Error(answer['exceptionDetails'].exception?.description);
    return answer?.['result'].value;
  }

  #navigate(url: string, loaded: PromiseWithResolvers<void>): void {
    const session = this.#session as ProtocolSession;
    this.#wanted = { url, loaded };
    const address = new URL(this.#ports.files.toPageUrl(url));
    // Requests name no place within the document.
    const requested = address.href.slice(0, address.href.length - address.hash.length);
    this.#loading = requested;
    void setHostPermission(this.#ports.browser.protocol.browser, address.origin, 'granted');
    session
      .ask('Page.navigate', { url: address.href })
      .then(({ errorText }) => {
        if (errorText) throw new Error(`${url} could not be loaded: ${errorText}`);
        loaded.resolve();
      })
      .catch(loaded.reject)
      .finally(() => {
        if (this.#loading === requested) this.#loading = null;
      });
  }

  /** The page's document is there, before any of its scripts: the one that may speak to the host from now on. */
  #meetDocument({ name, origin, uniqueId, auxData }: Result): void {
    if (name !== BRIDGE_WORLD || auxData.frameId !== this.#frame || !this.#ports.files.isOwnOrigin(origin)) return;
    this.#endDocument();
    this.#documents++;
    const connection = new PageConnection({
      server: this.#ports.server,
      origin,
      giveToken: (token) => this.#giveToken(token, uniqueId),
      request: (channel, values) => this.#request(document, channel, values),
      notify: (channel, values) => this.#notify(document, channel, values),
      broken: () => this.lost('unreadable', 0),
    });
    const process = new DocumentProcess(this.#ports.browser, this.#session as ProtocolSession, this.#frame);
    const document: PageDocument = { id: this.documentId, context: uniqueId, origin, connection, process, views: null };
    this.#document = document;
    this.#sendStoppedKeys();
    if (this.#documents > 1) this.#events.emit('reloaded');
  }

  #giveToken(token: string, context: string): void {
    const giving = this.#session?.ask('Runtime.evaluate', {
      expression: `shellAccept(${JSON.stringify(token)})`,
      uniqueContextId: context,
      // The browser asks only a page that was touched whether it may be closed.
      userGesture: true,
    });
    // A socket also closes when its document goes, which needs no other.
    giving?.catch(() => null);
  }

  #endDocument(): void {
    const document = this.#document;
    this.#document = null;
    document?.connection.close();
    document?.views?.close();
  }

  #request(document: PageDocument, channel: string, values: readonly Clone[]): unknown {
    if (channel === FILE_PATH) return this.#pathOf(document, values[0] as number);
    return this.#ports.channels.request({ sender: this, documentId: document.id }, channel, values);
  }

  #notify(document: PageDocument, channel: string, values: readonly Clone[]): void {
    if (!channel.startsWith(NOTE_PREFIX)) {
      this.#ports.channels.notify({ sender: this, documentId: document.id }, channel, values);
    } else if (channel === KEY_STOPPED) this.#guard?.keyStopped?.(values[0] as unknown as KeyInput);
    else if (channel === POPUP) this.#guard?.popup(values[0] as string);
    else if (channel === PONG) this.#events.emit('pong');
    else this.#ports.note(channel, values);
  }

  async #pathOf(document: PageDocument, file: number): Promise<string | null> {
    const session = this.#session as ProtocolSession;
    const { result } = await session.ask('Runtime.evaluate', {
      expression: `shellFiles.get(${Number(file)})`,
      uniqueContextId: document.context,
    });
    if (!result.objectId) return null;
    const { path } = await session.ask('DOM.getFileInfo', { objectId: result.objectId });
    session.tell('Runtime.releaseObject', { objectId: result.objectId });
    if (!path) return null;
    this.#events.emit('given', path);
    return path;
  }

  #sendStoppedKeys(): void {
    this.send(STOP_KEYS, (this.#guard?.stoppedKeys ?? []) as unknown as Clone, this.#guard?.stoppedKeyTakers);
  }

  #follow({ frameId, name }: Result): void {
    if (this.#isReady || frameId !== this.#frame || name !== 'firstPaint' || !this.#document) return;
    this.#isReady = true;
    this.#events.emit('ready-to-show');
  }
}
