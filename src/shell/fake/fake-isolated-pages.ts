/*
 * Plays isolated pages, both hidden ones and views, without a browser. A shared base keeps the
 * process number, the events and the ports, and asks the session for addresses. A hidden page
 * loads one document and holds its messages until that document is there. A view can load again
 * and again, and leaves its history and pending loads to `ViewLoads`. Having a process is what
 * `pid` stands for: it is set when a document arrives and cleared when the process ends, whereas
 * `destroyed` is final.
 */
import type {
  ChildView,
  Clone,
  ConsoleLevel,
  HiddenPage,
  HiddenPageOptions,
  IsolatedPage,
  Port,
  Rect,
  Remove,
  SchemeResponse,
  Session,
  ViewEvent,
  ViewLogin,
  ViewOptions,
  ViewPicture,
  ViewState,
} from '#contracts/shared/shell/index.ts';
import { nextPageId } from '../browser/page-ids.ts';
import { Emitter } from '../emitter.ts';
import type { ShellSession } from '../hidden/sessions.ts';
import { ViewAddresses } from '../views/view-addresses.ts';
import { ViewLoads } from '../views/view-loads.ts';
import type { Arrival } from '../wire/view-notes.ts';
import { type DeliveryListener, FakePorts } from './fake-ports.ts';

type Events = Record<ViewEvent, []> & {
  gone: [reason: string, exitCode: number];
  console: [level: ConsoleLevel, text: string];
};

/** What hidden pages and views share. A test plays the page through `onDelivery`, `request`, `evaluate`, `log`, `lose`. */
abstract class FakeIsolatedPage implements IsolatedPage {
  readonly id = nextPageId();
  readonly sandboxed = true;
  protected readonly events = new Emitter<Events>();
  protected readonly ports = new FakePorts();
  readonly #session: Session | undefined;
  destroyed = false;
  /** Its process; null while it has none. */
  pid: number | null = null;
  /** Answers `run`. */
  evaluate: (script: string, world?: string) => Clone | Promise<Clone> = () => undefined;

  constructor(session: Session | undefined) {
    this.#session = session;
  }

  async processId(): Promise<number | null> {
    return this.pid;
  }

  /**
   * Without a held or open connection the given ports are closed at once. A view therefore drops
   * what is posted before its first document, while a hidden page keeps it.
   */
  postMessage(value: unknown, ports: readonly Port[]): void {
    this.ports.deliver(null, value, ports);
  }

  sendPorts(channel: string, value: unknown, ports: readonly Port[]): void {
    this.ports.deliver(channel, value, ports);
  }

  async run(script: string, world?: string): Promise<Clone> {
    if (this.pid === null) throw new Error('The page is gone');
    return this.evaluate(script, world);
  }

  abstract close(): void;

  on(event: ViewEvent, listener: () => void): Remove {
    return this.events.on(event, listener);
  }

  onGone(listener: (reason: string, exitCode: number) => void): Remove {
    return this.events.on('gone', listener);
  }

  onConsole(listener: (level: ConsoleLevel, text: string) => void): Remove {
    return this.events.on('console', listener);
  }

  /** Told of the ports that the page is given. */
  onDelivery(listener: DeliveryListener): Remove {
    return this.ports.onDelivery(listener);
  }

  /** The page, or a worker of it, asks for an address. Null stands for a network error. */
  async request(url: string, method = 'GET'): Promise<SchemeResponse | null> {
    // A page without a session gets null too, so to the caller it looks like a network error.
    return (this.#session as ShellSession | undefined)?.answer({ url, method }, this.id) ?? null;
  }

  log(level: ConsoleLevel, text: string): void {
    this.events.emit('console', level, text);
  }

  /** The page's process ends by itself. */
  lose(reason = 'crashed', exitCode = 1): void {
    // The process ends before the event, so a listener of `gone` already finds `pid` null. The
    // page isn't destroyed by this, and a view can load again.
    this.endProcess();
    this.events.emit('gone', reason, exitCode);
  }

  protected endProcess(): void {
    this.pid = null;
    this.ports.close();
  }

  protected destroy(): void {
    if (this.destroyed) return;
    // Set before the event goes out, so a listener that closes the page once more causes no second
    // `destroyed`.
    this.destroyed = true;
    this.endProcess();
    this.events.emit('destroyed');
  }
}

export class FakeHiddenPage extends FakeIsolatedPage implements HiddenPage {
  readonly options: HiddenPageOptions;
  url: string | null = null;
  /** What ends the process: a test sets `crash` or `nothing` for one that hangs. */
  endsBy: 'close' | 'crash' | 'nothing' = 'close';
  /** While true, no ping is answered. */
  isBusy = false;
  isInspected = false;
  #isClosing = false;

  constructor(options: HiddenPageOptions) {
    super(options.session);
    this.options = options;
    // Messages posted before `load` has its document wait here until `open`.
    this.ports.hold();
  }

  async inspect(): Promise<() => void> {
    this.isInspected = true;
    return () => void (this.isInspected = false);
  }

  async load(url: string): Promise<void> {
    if (this.url !== null) throw new Error('A hidden page loads one document only');
    // Taken before the answer is known, so a failed load uses up the page as well.
    this.url = url;
    const document = await this.request(url);
    // `close` may have come while the request was under way. Going on would give a closed page a
    // process and open ports.
    if (this.#isClosing) throw new Error('The page is gone');
    if (document?.status !== 200) throw new Error(`${url} could not be loaded`);
    this.pid = 1_000 + this.id;
    this.ports.open();
  }

  async ping(): Promise<void> {
    if (this.pid === null) throw new Error('The page is gone');
    // A promise that never settles plays the hanging page; the caller needs a time limit of its
    // own.
    if (this.isBusy) await new Promise(() => {});
  }

  crash(): void {
    if (this.endsBy === 'nothing' || this.pid === null) return;
    // The end comes after the caller's own code, as a process doesn't die within the call. With
    // `endsBy` set to `crash`, `close` leaves a loaded page standing and a following `crash`
    // destroys it; without that `close`, it counts as lost with code 9.
    queueMicrotask(() => (this.#isClosing ? this.destroy() : this.lose('killed', 9)));
  }

  close(): void {
    this.#isClosing = true;
    this.ports.close();
    // Without a process nothing can hang, so the page goes even when `endsBy` is `nothing`.
    if (this.endsBy === 'close' || this.pid === null) queueMicrotask(() => this.destroy());
  }
}

export class FakeView extends FakeIsolatedPage implements ChildView {
  readonly options: ViewOptions;
  readonly #addresses = new ViewAddresses();
  readonly #loads = new ViewLoads((event) => this.events.emit(event));
  bounds: Rect = { x: 0, y: 0, width: 0, height: 0 };
  visible = false;
  /** The network of a view without a session: the title of the page at an address, or null where no server answers. */
  server: (url: string) => string | null | Promise<string | null> = () => '';
  /** What `capture` answers while the view is in sight. */
  picture: ViewPicture | null = null;

  constructor(options: ViewOptions) {
    super(options.session);
    this.options = options;
  }

  load(url: string): Promise<void> {
    return this.#go(url, 'push');
  }

  reload(): void {
    const { url } = this.state();
    // `reload` has no promise to give back, so a failed load is swallowed here instead of becoming
    // an unhandled rejection.
    if (url !== '') this.#go(url, 'reload').catch(() => null);
  }

  async history(step: -1 | 1): Promise<void> {
    const entry = this.#loads.history.beside(step);
    if (entry) await this.#go(entry.url, entry.place);
  }

  /** The last one for each origin. */
  readonly logins = new Map<string, ViewLogin>();

  signIn(origin: string, login: ViewLogin): void {
    this.logins.set(origin, login);
    this.reload();
  }

  state(): ViewState {
    return this.#loads.state;
  }

  setBounds(bounds: Rect, visible: boolean): void {
    this.bounds = bounds;
    // An area without width or height counts as out of sight: 300 by 0 makes `visible` false even
    // when true was asked for, and `capture` then answers null.
    this.visible = visible && bounds.width > 0 && bounds.height > 0;
  }

  focus(): void {
    this.events.emit('focus');
  }

  async capture(): Promise<ViewPicture | null> {
    return this.visible && this.#loads.hasPage && !this.destroyed ? this.picture : null;
  }

  servedUrl(url: string): string {
    return this.options.session ? this.#addresses.toServed(url) : url;
  }

  close(): void {
    this.#loads.abandon(new Error('The view is gone'));
    this.destroy();
  }

  override lose(reason?: string, exitCode?: number): void {
    // Listeners of `gone` run before the loads learn of the loss.
    super.lose(reason, exitCode);
    this.#loads.lost();
  }

  /** The page itself goes to another address. Answers whether it may. */
  async goTo(url: string): Promise<boolean> {
    // True means that the move was allowed, not that a page came: when the fetch gives null, the
    // load is marked as failed and the answer is still true.
    if (!this.options.mayNavigate(url, true)) return false;
    this.#show(url, await this.#fetch(url));
    return true;
  }

  openWindow(url: string): void {
    this.options.popup?.(url);
  }

  async #go(url: string, arrival: Arrival | number): Promise<void> {
    if (this.destroyed) throw new Error('The view is gone');
    const load = this.#loads.begin(url, arrival);
    if (this.options.mayNavigate(url, true)) {
      // An answer may come after its load has been given up, for example by `close`. Without the
      // check for a pending load, a late page would show up in a closed view.
      void this.#fetch(url).then((title) => this.#loads.isPending(load) && this.#show(url, title));
    } else this.#loads.endWithoutDocument(load, new Error(`${url} could not be loaded`));
    await load.done.promise;
  }

  async #fetch(url: string): Promise<string | null> {
    if (!this.options.session) return this.server(url);
    // With a session only status 200 counts as a page. Null is the sign of failure for `#show`;
    // any string is a title.
    return (await this.request(url))?.status === 200 ? '' : null;
  }

  #show(url: string, title: string | null): void {
    // The old document's process and ports end first, even if the new address fails, so a failed
    // load leaves the view with `pid` null.
    this.endProcess();
    if (title === null) {
      this.#loads.failed(url);
      return;
    }
    this.pid = 1_000 + this.id;
    if (this.options.session) this.ports.open();
    this.#loads.committed();
    this.#loads.entered(url, 'push');
    this.#loads.titled(title);
    this.#loads.loaded();
  }
}
