/*
 * Plays a page that talks to the host through a bridge, with no browser behind it. The test acts
 * as the page: calls through `bridge` go to the channel table, and what the host sends comes back
 * to the bridge's listeners. Values are copied on the way in each direction, so neither side
 * shares objects with the other. Each load starts a new document with its own number, listeners
 * and ports.
 */
import type {
  BridgeSide,
  Clone,
  ConsoleLevel,
  KeyInput,
  MessageEvent,
  Page,
  PageGuard,
  PagePreferences,
  Port,
  Remove,
} from '#contracts/shared/shell/index.ts';
import { nextPageId } from '../browser/page-ids.ts';
import { Emitter } from '../emitter.ts';
import type { ChannelTable } from '../messages/host-messages.ts';
import { isStoppedKey } from '../wire/key-patterns.ts';
import { copyAnswer, copyBulk, copyEvent, copyValues } from './crossing.ts';
import { type DeliveryListener, FakePorts } from './fake-ports.ts';

interface Events {
  'ready-to-show': [];
  reloaded: [];
  destroyed: [];
  gone: [reason: string, exitCode: number];
  given: [path: string];
  console: [level: ConsoleLevel, text: string];
}

/** A page without a browser. A test plays its part through `bridge` and the functions named after what happens. */
export class FakePage implements Page {
  readonly id = nextPageId();
  readonly #preferences: PagePreferences;
  readonly #channels: ChannelTable;
  readonly #events = new Emitter<Events>();
  readonly #ports = new FakePorts();
  #toBridge = new Emitter<Record<string, Clone[]>>();
  #documents = 0;
  #guard: PageGuard | null = null;
  destroyed = false;
  /**
   * Filled by `processId` and cleared when a document ends, so it stays null until somebody has
   * asked.
   */
  knownProcessId: number | null = null;
  /** The address of the document that is loaded now. */
  url: string | null = null;
  /** What the bridge gave to the page's own world. */
  readonly exposed = new Map<string, unknown>();
  /** The paths of files that the person dropped. */
  readonly paths = new Map<object, string>();

  constructor(preferences: PagePreferences, channels: ChannelTable) {
    this.#preferences = preferences;
    this.#channels = channels;
  }

  get documentId(): string {
    // The count goes up with each load: page 3 has `3.0` before its first document, `3.1` with it
    // and `3.2` after a reload.
    return `${this.id}.${this.#documents}`;
  }

  /** The page's end of the messages, for the document that is loaded now. */
  get bridge(): BridgeSide {
    const event: MessageEvent = { sender: this, documentId: this.documentId };
    // Event and emitter are fixed when the bridge is taken. One kept over a reload still speaks
    // for its old document and hears nothing sent to the new one, so take `bridge` again after a
    // load.
    const received = this.#toBridge;
    const invoke = async (channel: string, values: readonly Clone[]): Promise<Clone> => {
      const [answer] = copyAnswer([(await this.#channels.request(event, channel, values)) as Clone]);
      return answer;
    };
    return {
      arguments: this.#preferences.bridgeArguments ?? [],
      // The copy is made before the asynchronous part, so a value that can't travel throws at the
      // call itself instead of rejecting the promise.
      invoke: (channel, ...values) => invoke(channel, copyValues(values)),
      invokeBulk: (channel, ...values) => invoke(channel, copyBulk(values)),
      send: (channel, ...values) => this.#channels.notify(event, channel, copyValues(values)),
      on: (channel, listener) => received.on(channel, listener),
      expose: (name, value) => void this.exposed.set(name, value),
      pathOf: async (file) => {
        const path = this.paths.get(file) ?? null;
        // Files are found by identity. An object that isn't a key of `paths` gives null and no
        // event.
        if (path !== null) this.#events.emit('given', path);
        return path;
      },
    };
  }

  async processId(): Promise<number | null> {
    return (this.knownProcessId = this.url === null || this.destroyed ? null : 1_000 + this.id);
  }

  async load(url: string): Promise<void> {
    if (this.destroyed) throw new Error('The page is gone');
    const isFirst = this.url === null;
    this.url = url;
    this.#documents++;
    // The old document ends before the new ports open; the other way round, the new connection
    // would be closed at once. As nothing here waits, the new document is in place when the call
    // returns, even for callers that drop the promise.
    this.#endDocument();
    this.#ports.open();
    this.exposed.clear();
    this.#events.emit(isFirst ? 'ready-to-show' : 'reloaded');
  }

  reload(): void {
    if (this.url !== null) void this.load(this.url);
  }

  send(channel: string, ...values: Clone[]): void {
    this.#toBridge.emit(channel, ...copyEvent(values));
  }

  postMessage(value: unknown, ports: readonly Port[]): void {
    this.#ports.deliver(null, value, ports);
  }

  /** Told of the ports that the page is given. */
  onDelivery(listener: DeliveryListener): Remove {
    return this.#ports.onDelivery(listener);
  }

  guard(guard: PageGuard): void {
    this.#guard = guard;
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

  /** The page wants to go elsewhere. Answers whether it may. */
  goTo(url: string): boolean {
    // Without a guard the page may go nowhere.
    const isAllowed = this.#guard?.navigate(url) ?? false;
    if (isAllowed) void this.load(url);
    return isAllowed;
  }

  openWindow(url: string): void {
    this.#guard?.popup(url);
  }

  /** Answers whether the page saw the key press. */
  press(key: string, held: Partial<Omit<KeyInput, 'key'>> = {}): boolean {
    // `key` comes last, so nothing in `held` can replace it; modifiers that aren't named count as
    // not pressed.
    const input: KeyInput = { control: false, meta: false, shift: false, alt: false, ...held, key };
    if (!isStoppedKey(this.#guard?.stoppedKeys ?? [], input)) return true;
    this.#guard?.keyStopped?.(input);
    return false;
  }

  log(level: ConsoleLevel, text: string): void {
    this.#events.emit('console', level, text);
  }

  /** The page's process is lost. */
  crash(reason = 'crashed', exitCode = 1): void {
    // `url` stays, so `reload` can bring the same address back after a crash.
    this.#endDocument();
    this.#events.emit('gone', reason, exitCode);
  }

  destroy(): void {
    if (this.destroyed) return;
    this.destroyed = true;
    this.#endDocument();
    this.#events.emit('destroyed');
  }

  #endDocument(): void {
    // A new emitter cuts off the listeners of earlier bridges in one step.
    this.#toBridge = new Emitter();
    this.knownProcessId = null;
    this.#ports.close();
  }
}
