/*
 * Runs one embedded page as a frame in the window's document, and turns calls on it into requests
 * to the frame's layer and its browser session. A load starts in `#go`, waits in `#navigate` until
 * the frame is added, and its state then follows the navigation's answer, the frame's `navigated`
 * call and the notes from the page. That state decides together with the bounds whether the frame
 * is shown, so `#place` runs after changes to either. Closing is final: later loads are refused
 * and late notes dropped.
 */
import type {
  ChildView,
  Clone,
  ConsoleLevel,
  KeyInput,
  Port,
  Rect,
  Remove,
  ViewEvent,
  ViewLogin,
  ViewOptions,
  ViewPicture,
  ViewState,
} from '#contracts/shared/shell/index.ts';
import { nextPageId } from '../browser/page-ids.ts';
import { BRIDGE_WORLD } from '../browser/page-scripts.ts';
import { allowLocalNetwork } from '../browser/permissions.ts';
import type { ProtocolSession, Result } from '../browser/protocol.ts';
import { Emitter } from '../emitter.ts';
import { closeAll } from '../ports/page-ports.ts';
import type { Arrival, ViewNote } from '../wire/view-notes.ts';
import { ViewAddresses } from './view-addresses.ts';
import { captureArea, frameAttributes, stepForKey } from './view-details.ts';
import { ViewFrame } from './view-frame.ts';
import { afterInput, type FrameOwner, type ViewLayer } from './view-layer.ts';
import { StrayKeys } from './stray-keys.ts';
import { type HostLoad, ViewLoads } from './view-loads.ts';
import { ViewRequests } from './view-requests.ts';

type Events = Record<ViewEvent, []> & {
  gone: [reason: string, exitCode: number];
  console: [level: ConsoleLevel, text: string];
};

/** What the browser answers for a load that left the frame as it was. */
const ABORTED = 'net::ERR_ABORTED';

export class ShellView implements ChildView {
  readonly id = nextPageId();
  readonly sandboxed: boolean;
  readonly #options: ViewOptions;
  readonly #layer: ViewLayer | null;
  readonly #events = new Emitter<Events>();
  readonly #addresses = new ViewAddresses();
  readonly #requests: ViewRequests;
  /**
   * Whether the frame is in sight depends on `hasPage`, so it is placed anew before listeners hear
   * of the event.
   */
  readonly #loads = new ViewLoads((event) => {
    this.#place();
    this.#events.emit(event);
  });
  readonly #strayKeys = new StrayKeys({
    leftAt: async () => (await this.#layer?.leftAt(this.id)) ?? null,
    hasKeyboard: async () => this.#frame?.run(afterInput('document.hasFocus()'), BRIDGE_WORLD),
    wait: (keys) => this.#layer?.tell('wait', keys),
    type: () => this.#layer?.tell('type'),
  });
  readonly #owner: FrameOwner = {
    attached: (session) => this.#attached(session),
    decide: (session, paused) => void this.#requests.decide(session, paused, paused['frameId'] === this.#frameId),
    navigated: (frame) => this.#navigated(frame),
    destroy: () => this.close(),
  };
  /**
   * A failure to add the frame is caught and closes the view, so `#navigate` can await this
   * without meeting that error.
   */
  readonly #added: Promise<unknown>;
  #frameId = '';
  #frame: ViewFrame | null = null;
  /**
   * Set by the first load of a view with a session and kept from then on, even when later loads go
   * to another origin. Frames get it when they attach.
   */
  #origin: string | null = null;
  #bounds: Rect = { x: 0, y: 0, width: 0, height: 0 };
  #isWanted = false;
  /**
   * What the layer was last told, joined to one string. Empty matches no real place, so the first
   * one is told.
   */
  #placed = '';
  destroyed = false;

  /** Without a layer the window has no document. */
  constructor(options: ViewOptions, layer: ViewLayer | null) {
    this.#options = options;
    this.#layer = layer;
    this.#requests = new ViewRequests(this.id, options, this.#addresses);
    this.sandboxed = layer?.ports.browser.isSandboxed ?? false;
    // Even when `#add` fails at once, `close` runs only after the constructor has returned, so a
    // listener added right away still hears `destroyed`.
    this.#added = this.#add().catch(() => this.close());
  }

  load(url: string): Promise<void> {
    return this.#go(url, 'push');
  }

  reload(): void {
    void this.#reload();
  }

  async history(step: -1 | 1): Promise<void> {
    const entry = this.#loads.history.beside(step);
    if (entry) await this.#go(entry.url, entry.place);
  }

  state(): ViewState {
    return this.#loads.state;
  }

  setBounds(bounds: Rect, visible: boolean): void {
    this.#bounds = bounds;
    // An area of 0 by 600 counts as hidden, whatever `visible` says.
    this.#isWanted = visible && bounds.width > 0 && bounds.height > 0;
    this.#place();
  }

  focus(): void {
    this.#layer?.tell('focus', this.id);
  }

  async capture(): Promise<ViewPicture | null> {
    return this.#layer && this.#isInSight() ? captureArea(this.#layer, this.#bounds) : null;
  }

  signIn(origin: string, login: ViewLogin): void {
    this.#requests.signIn(origin, login);
    this.reload();
  }

  servedUrl(url: string): string {
    return this.#options.session ? this.#addresses.toServed(url) : url;
  }

  async processId(): Promise<number | null> {
    return this.#frame?.processId() ?? null;
  }

  postMessage(value: unknown, ports: readonly Port[]): void {
    if (this.#frame) this.#frame.deliver(null, value, ports);
    else closeAll(ports);
  }

  sendPorts(channel: string, value: unknown, ports: readonly Port[]): void {
    if (this.#frame) this.#frame.deliver(channel, value, ports);
    else closeAll(ports);
  }

  async run(script: string, world?: string): Promise<Clone> {
    if (!this.#frame || !this.#loads.hasPage) throw new Error('The view has no page');
    return this.#frame.run(script, world);
  }

  close(): void {
    if (this.destroyed) return;
    // Set first, so that a second call returns at once and a `gone` that comes from ending the
    // document is not passed on. Listeners hear `destroyed` last, when the frame is already let
    // go.
    this.destroyed = true;
    this.#loads.abandon(new Error('The view is gone'));
    this.#frame?.endDocument();
    this.#frame = null;
    this.#layer?.forget(this.#owner);
    this.#layer?.tell('remove', this.id);
    this.#events.emit('destroyed');
  }

  on(event: ViewEvent, listener: () => void): Remove {
    return this.#events.on(event, listener);
  }

  onGone(listener: (reason: string, exitCode: number) => void): Remove {
    return this.#events.on('gone', listener);
  }

  onConsole(listener: (level: ConsoleLevel, text: string) => void): Remove {
    return this.#events.on('console', listener);
  }

  async #add(): Promise<void> {
    if (!this.#layer) throw new Error('The window has no document');
    const { browser, origin } = this.#layer.ports;
    if (!this.#options.session) allowLocalNetwork(browser.protocol.browser, origin);
    this.#frameId = await this.#layer.add(this.#owner, this.id, frameAttributes(this.#options));
  }

  #isInSight(): boolean {
    // The browser's error pages have no guard for their keys.
    return this.#isWanted && this.#loads.hasPage && !this.destroyed;
  }

  #place(): void {
    const { x, y, width, height } = this.#bounds;
    const place = [x, y, width, height, this.#isInSight()] as const;
    // Bounds of 800 by 600 at 0, 0 in sight give `0,0,800,600,true`. The same again is not sent,
    // but a change of sight alone turns the last part to `false` and is.
    if (this.#placed !== place.join()) this.#layer?.tell('place', this.id, ...place);
    this.#placed = place.join();
  }

  async #go(url: string, arrival: Arrival | number): Promise<void> {
    if (this.destroyed) throw new Error('The view is gone');
    const address = new URL(this.servedUrl(url));
    // Any other would be loaded without a request, and so without a guard.
    if (!/^https?:$/.test(address.protocol)) throw new TypeError(`A view can't load ${url}`);
    if (this.#options.session) this.#origin ??= address.origin;
    const load = this.#loads.begin(this.#addresses.toOwn(address.href), arrival);
    // The caller waits for `done` and not for the navigation itself, so an error in `#navigate`
    // has to be handed to the loads, or the rejection would go unhandled.
    this.#navigate(load, address.href).catch((error: Error) => this.#loads.endWithoutDocument(load, error));
    await load.done.promise;
  }

  async #navigate(load: HostLoad, url: string): Promise<void> {
    await this.#added;
    await this.#endIfHanging();
    // Both waits above leave time for a newer load or a close, and an outdated load must not
    // navigate the frame any more.
    if (!this.#layer || !this.#loads.isPending(load)) return;
    // An answer without `loaderId` means that the frame stayed in its document, as for a jump to a
    // fragment, so no new document will come to end this load.
    const { errorText, loaderId } = await this.#layer.ports.session.ask('Page.navigate', {
      url,
      frameId: this.#frameId,
    });
    // After any other error the browser's error page comes.
    if (errorText === ABORTED) throw new Error(`${load.url} could not be loaded: ${errorText}`);
    // The load is not ended here: the error page arrives as a navigation with `unreachableUrl`,
    // and `#navigated` reports the failure then.
    if (errorText) load.errorText = errorText;
    else if (!loaderId) this.#loads.endWithoutDocument(load, null);
  }

  async #endIfHanging(): Promise<void> {
    if (!this.#requests.isAwaitingServer) await this.#frame?.endIfHanging();
  }

  async #reload(): Promise<void> {
    await this.#endIfHanging();
    // Read after the wait, so an address that changed meanwhile is the one that counts.
    const { url } = this.state();
    try {
      // A load of an address with a fragment would only scroll there.
      if (this.#frame?.hasDocument && this.#loads.hasPage && !this.#requests.isAwaitingServer)
        await this.run('location.reload()', BRIDGE_WORLD);
      else if (url !== '') await this.#go(url, 'reload');
    } catch {
      // How it ended is told by the events.
    }
  }

  #attached(session: ProtocolSession): void {
    if (!this.#layer) return;
    const frame = new ViewFrame(session, this.#frameId, {
      layer: this.#layer.ports,
      options: this.#options,
      origin: this.#origin,
      hold: (held) => this.#requests.hold(held, (paused) => this.#owner.decide(held, paused)),
      navigated: this.#owner.navigated,
      note: (note) => this.#note(note),
      keysHeld: (inner, settle) => this.#strayKeys.asked(inner, settle),
      console: (level, text) => this.#events.emit('console', level, text),
      gone: (reason, exitCode) => {
        if (this.destroyed) return;
        this.#events.emit('gone', reason, exitCode);
        if (!frame.hasDocument) this.#loads.lost();
      },
    });
    this.#frame = frame;
    session.onEnd(() => {
      // A new session may attach before the old one ends, and that late end must not drop the
      // newer frame.
      if (this.#frame === frame) this.#frame = null;
    });
  }

  #navigated({ url, unreachableUrl }: Result): void {
    if (this.destroyed) return;
    if (unreachableUrl) this.#loads.failed(this.#addresses.toOwn(unreachableUrl));
    else if (/^https?:/.test(url)) this.#loads.committed();
    this.#place();
  }

  #note(note: ViewNote): void {
    if (this.destroyed) return;
    if (note[0] === 'entry') this.#loads.entered(this.#addresses.toOwn(note[1]), note[2]);
    else if (note[0] === 'title') this.#loads.titled(String(note[1]));
    else if (note[0] === 'loaded') this.#loads.loaded();
    else if (note[0] === 'key') this.#press(note[1]);
    else if (note[0] === 'pressed') this.#layer?.tell('pressed', this.id, note[1]);
    else if (note[0] === 'focus') {
      // The keyboard may only have moved to another frame of the same page, so `StrayKeys` checks
      // that before it has keys typed.
      if (!note[1]) this.#strayKeys.left();
      this.#layer?.ports.focusChanged();
      if (note[1]) this.#events.emit('focus');
    }
  }

  #press(input: KeyInput): void {
    // With a session no key is a step, so F5 goes to the window like any other. Without one, Alt
    // with ArrowLeft gives -1 and goes back, and F5 gives 0 and reloads.
    const step = this.#options.session ? null : stepForKey(input);
    if (step === null) this.#layer?.ports.keyLeft(input);
    else if (step === 0) this.reload();
    // How it ended is told by the events.
    else this.history(step).catch(() => null);
  }
}
