/*
 * Runs one document in a browser target of its own and links it to the host by a single socket
 * that carries ports. `load` opens the target, watches it, installs the scripts, navigates, waits
 * for the socket and then connects the ports; requests are held and answered from the session
 * meanwhile. Every wait in `load` is raced against `#over`, so a lost or closed page ends it at
 * any step. Losing a page and closing it both pass through `#end`, but only `close` goes on to
 * remove the target and tell `destroyed`.
 */
import type { WebSocket } from 'ws';
import {
  type Clone,
  type ConsoleLevel,
  type HiddenPage,
  type HiddenPageOptions,
  type Port,
  type Remove,
  toSchemeUrl,
  toServedUrl,
} from '#contracts/shared/shell/index.ts';
import type { Browser } from '../browser/browser.ts';
import { mirrorConsole } from '../browser/page-console.ts';
import { nextPageId } from '../browser/page-ids.ts';
import { DocumentProcess } from '../browser/page-process.ts';
import { installIsolatedScripts, type PageScripts } from '../browser/page-scripts.ts';
import { setHostPermission } from '../browser/permissions.ts';
import type { ProtocolSession, Result } from '../browser/protocol.ts';
import { answerRequest, holdRequests, refuseRequest } from '../browser/requests.ts';
import { runScript } from '../browser/run-script.ts';
import { Emitter } from '../emitter.ts';
import type { Admission, MessageServer } from '../messages/message-server.ts';
import { PagePorts } from '../ports/page-ports.ts';
import { PORT_FRAME_BYTES } from '../wire/limits.ts';
import { closeHiddenTarget, type HiddenTarget, killProcess, openHiddenTarget } from './hidden-target.ts';
import { withHostSocket, withServedPolicy } from './policies.ts';
import type { ShellSession } from './sessions.ts';

/** A page's socket closes before the browser tells of its crash, which says more. */
const CRASH_NEWS_MS = 1_000;

export interface HiddenPagePorts {
  readonly browser: Browser;
  readonly server: MessageServer;
  readonly scripts: PageScripts;
}

interface Events {
  destroyed: [];
  gone: [reason: string, exitCode: number];
  console: [level: ConsoleLevel, text: string];
}

export class ShellHiddenPage implements HiddenPage {
  readonly id = nextPageId();
  readonly sandboxed: boolean;
  readonly #options: HiddenPageOptions;
  readonly #ports: HiddenPagePorts;
  readonly #events = new Emitter<Events>();
  readonly #pagePorts = new PagePorts();
  /** Rejects when the page is lost or closed: whatever waits for the page ends then. */
  readonly #over = Promise.withResolvers<never>();
  /**
   * Set by the first `load` and never cleared, so it also marks the page as used. `#destroy` needs
   * it to reach a target that was still opening when the page was closed.
   */
  #opening: Promise<HiddenTarget> | null = null;
  #target: HiddenTarget | null = null;
  #process: DocumentProcess | null = null;
  #admission: Admission | null = null;
  #socket: WebSocket | null = null;
  /**
   * Set once the session's answer is accepted. From then on, requests for another document are
   * refused.
   */
  #hasDocument = false;
  #hasCrashed = false;
  #isOver = false;
  #isClosing = false;
  destroyed = false;

  constructor(options: HiddenPageOptions, ports: HiddenPagePorts) {
    this.#options = options;
    this.#ports = ports;
    this.sandboxed = ports.browser.isSandboxed;
    // The page may end while nobody waits for it, and the rejection would then count as unhandled.
    this.#over.promise.catch(() => null);
  }

  async load(url: string): Promise<void> {
    if (this.#isOver) throw new Error('The page is gone');
    if (this.#opening) throw new Error('A hidden page loads one document only');
    const { browser, server } = this.#ports;
    const address = new URL(toServedUrl(url));
    this.#opening = openHiddenTarget(browser.protocol, server.port);
    // If the page is closed during this wait, `load` rejects at once, though the target may still
    // open. `#destroy` waits for it and closes it.
    const target = await this.#unlessOver(this.#opening);
    this.#watch(target);
    const socket = await this.#unlessOver(this.#navigate(target, address));
    // The open socket stays. Only from here on may foreign code come, which it does through the ports.
    await this.#unlessOver(setHostPermission(target.browser, address.origin, 'denied', target.context));
    this.#process = new DocumentProcess(browser, target.session, target.id);
    // Reading the id now makes it `known`, so that `crash` and `#destroy` can later use it without
    // asking a page that may no longer answer.
    await this.#unlessOver(this.#process.read());
    // Ports and messages handed over before this wait in `#pagePorts` and go out once it is
    // connected.
    this.#pagePorts.connect((frame) => socket.send(frame));
  }

  async processId(): Promise<number | null> {
    return this.#process && !this.#isOver ? this.#process.read() : null;
  }

  postMessage(value: unknown, ports: readonly Port[]): void {
    this.#pagePorts.deliver(null, value, ports);
  }

  sendPorts(channel: string, value: unknown, ports: readonly Port[]): void {
    this.#pagePorts.deliver(channel, value, ports);
  }

  /**
   * Possible as soon as `#watch` has set the target, which is before the document is there.
   */
  async run(script: string, world?: string): Promise<Clone> {
    if (!this.#target || this.#isOver) throw new Error('The page is gone');
    return runScript(this.#target.session, this.#target.id, script, world);
  }

  async ping(): Promise<void> {
    // The answer comes from the page's own script engine, so a page that spins in a loop leaves
    // this waiting.
    await this.run('0');
  }

  async inspect(): Promise<Remove> {
    if (!this.#target || this.#isOver) throw new Error('The page is gone');
    return this.#ports.browser.openTools(this.#target.id);
  }

  crash(): void {
    if (this.#hasCrashed || this.destroyed) return;
    const processId = this.#process?.known;
    // A signal ends a stopped process too. The command is never answered.
    if (processId) killProcess(processId);
    else this.#target?.session.ask('Page.crash').catch(() => null);
  }

  close(): void {
    // This asks for `#isClosing` and not `#isOver`: a page that was lost is already over, but its
    // target must still be removed and `destroyed` told.
    if (this.#isClosing) return;
    this.#isClosing = true;
    this.#end(new Error('The page is gone'));
    void this.#destroy();
  }

  on(event: 'destroyed', listener: () => void): Remove {
    return this.#events.on(event, listener);
  }

  onGone(listener: (reason: string, exitCode: number) => void): Remove {
    return this.#events.on('gone', listener);
  }

  onConsole(listener: (level: ConsoleLevel, text: string) => void): Remove {
    return this.#events.on('console', listener);
  }

  async #unlessOver<Value>(step: Promise<Value>): Promise<Value> {
    // `#over` stands first, so it wins if both have settled. The step itself isn't cancelled; only
    // the waiting ends.
    return Promise.race([this.#over.promise, step]);
  }

  #watch(target: HiddenTarget): void {
    const { session } = target;
    this.#target = target;
    const stopWatching = this.#ports.browser.onCrash(target.id, (reason, exitCode) => {
      // Set before the explanation is awaited, so that the timer of the closed socket finds it and
      // doesn't tell `disconnected` first.
      this.#hasCrashed = true;
      void this.#ports.browser
        .explainCrash(reason, this.#process?.known ?? null)
        .then((explained) => this.#lose(explained, exitCode));
    });
    session.onEnd(() => {
      stopWatching();
      // The browser ends with its last window, which is no failure of this page.
      this.close();
    });
    // An open dialog stops the page's script until it is answered, and nobody sees a hidden page
    // to do that.
    session.on('Page.javascriptDialogOpening', () => session.tell('Page.handleJavaScriptDialog', { accept: false }));
    mirrorConsole(session, (level, text) => this.#events.emit('console', level, text));
    holdRequests(session, (paused) => this.#answer(session, paused));
  }

  /** Answers the page's socket, once its scripts have started. */
  async #navigate({ browser, context, id, session }: HiddenTarget, address: URL): Promise<WebSocket> {
    const { server, scripts } = this.#ports;
    const { origin } = address;
    const connected = Promise.withResolvers<WebSocket>();
    // The server must expect the page before it navigates, since the isolated script may connect
    // while the document is still loading. The token in `setup` belongs to this admission.
    this.#admission = server.expect(origin, (socket) => connected.resolve(this.#adopt(socket)), PORT_FRAME_BYTES);
    const setup = { origin, port: server.port, token: this.#admission.token };
    const parsed = Promise.withResolvers<void>();
    // A new target can report the end of its empty first document. That doesn't count, as
    // `#hasDocument` is still false then.
    session.on('Page.domContentEventFired', () => this.#hasDocument && parsed.resolve());
    // All of this has to be in place before the navigation: scripts installed later would miss the
    // document's start, and events told before `Page.enable` would be lost.
    await Promise.all([
      setHostPermission(browser, origin, 'granted', context),
      // What a page stores lies in the browser's process, where no limit of the page's own would see it.
      session.ask('Storage.overrideQuotaForOrigin', { origin, quotaSize: 1 }),
      session.ask('Page.enable'),
      session.ask('Runtime.enable'),
      installIsolatedScripts(session, scripts, 'hidden-world', setup, this.#options.preferences),
    ]);
    const { errorText } = await session.ask('Page.navigate', { url: address.href, frameId: id });
    // A refused document ends here too: for a 404, `#answer` refuses the request and the browser
    // reports the failed navigation.
    if (errorText) throw new Error(`${toSchemeUrl(address.href)} could not be loaded: ${errorText}`);
    await parsed.promise;
    return connected.promise;
  }

  async #answer(session: ProtocolSession, paused: Result): Promise<void> {
    const isDocument = paused['resourceType'] === 'Document';
    const { url, method } = paused['request'];
    const served = this.#options.session as ShellSession;
    // A second document isn't even asked for from the session, so a page that sets `location`
    // stays where it is.
    const answer =
      isDocument && this.#hasDocument ? null : await served.answer({ url: toSchemeUrl(url), method }, this.id);
    // `#isOver` is looked at after the wait, as the page may have ended meanwhile. A status other
    // than 200 is refused only for the document; a script or image with 404 is passed on as it is.
    if (!answer || this.#isOver || (isDocument && answer.status !== 200)) {
      refuseRequest(session, paused);
      return;
    }
    this.#hasDocument = true;
    const response = withServedPolicy(answer, toServedUrl);
    // Only the document's policy has to name the host's socket, as the page connects from there.
    answerRequest(session, paused, isDocument ? withHostSocket(response, this.#ports.server.port) : response);
  }

  /** The connection carries ports and nothing else. It is never replaced: the page may open no second one. */
  #adopt(socket: WebSocket): WebSocket {
    this.#socket = socket;
    socket.on('message', (frame: Buffer) => {
      try {
        if (!this.#isOver) this.#pagePorts.accept(frame);
      } catch {
        // A frame that can't be read ends the whole page, not just one port.
        this.#lose('unreadable', 0);
      }
    });
    socket.once('close', () => {
      // `#hasCrashed` is read when the timer fires: news of a crash 200 ms after the closing still
      // wins, and without any the page counts as disconnected after 1,000 ms. `unref` keeps the
      // timer from holding the host's process open.
      if (!this.#isOver) setTimeout(() => this.#hasCrashed || this.#lose('disconnected', 0), CRASH_NEWS_MS).unref();
    });
    return socket;
  }

  /** The reason is told before the ports close, so that nobody takes their closing for it. */
  #lose(reason: string, exitCode: number): void {
    // The first ending counts. After `close`, or after an earlier loss, no reason is told.
    if (this.#isOver) return;
    this.#end(new Error(`The page is gone: ${reason}`));
    this.#events.emit('gone', reason, exitCode);
  }

  #end(error: Error): void {
    // Must be set before the socket is terminated, or its `close` handler would start the timer
    // for a loss. Closing a lost page runs all this a second time; the repeated rejection has no
    // effect.
    this.#isOver = true;
    this.#over.reject(error);
    this.#admission?.withdraw();
    this.#socket?.terminate();
    this.#pagePorts.close();
  }

  async #destroy(): Promise<void> {
    // A page that never loaded has no target, and one whose opening failed gives null. Both skip
    // the closing but still tell `destroyed`.
    const target = await this.#opening?.catch(() => null);
    // The id of a process that is gone may be another's by now.
    if (target) await closeHiddenTarget(target, this.#hasCrashed ? null : (this.#process?.known ?? null));
    this.destroyed = true;
    this.#events.emit('destroyed');
  }
}
