import { setTimeout } from 'node:timers/promises';
import type { Rect } from '#contracts/shared/shell/index.ts';
import { ProtocolEnded, type ProtocolSession, type Result } from '../browser/protocol.ts';

export type PlacementState = 'normal' | 'maximized' | 'minimized' | 'fullscreen';

export interface Placement {
  /** The place of the normal window, kept while it is in another state. */
  readonly normal: Rect;
  /** Where the window is now. */
  readonly actual: Rect;
  readonly state: PlacementState;
}

/** While a window changes, the system names places that it only passes: two equal readings count. */
const SETTLE_MS = 60;
const SETTLE_READINGS = 10;
/** A busy window manager takes its time to minimize or to maximize; some never do. */
const STATE_READINGS = 100;

/** Where one system window is, as last heard, and the commands that change it. */
export class WindowPlacement {
  readonly #session: ProtocolSession;
  readonly #target: string;
  readonly #changed: (before: Placement, after: Placement) => void;
  readonly #window: Promise<number>;
  #current: Placement;
  #reading: Promise<void> | null = null;
  #isOutdated = false;
  /** Commands run one after the other, each on the state that the one before has left. */
  #last: Promise<unknown> = Promise.resolve();
  /** Commands that wait for the one before them. */
  #queued = 0;
  #isGone = false;

  constructor(
    session: ProtocolSession,
    target: string,
    start: Placement,
    changed: (before: Placement, after: Placement) => void,
  ) {
    this.#session = session;
    this.#target = target;
    this.#current = start;
    this.#changed = changed;
    this.#window = this.#ask().then(({ windowId }) => windowId as number);
    this.#window.catch(() => null);
  }

  get current(): Placement {
    return this.#current;
  }

  /** Answers when the mirror is up to date. */
  read(): Promise<void> {
    this.#isOutdated = true;
    this.#reading ??= this.#readAll().finally(() => {
      this.#reading = null;
    });
    return this.#reading;
  }

  /** Whoever asks during a reading may have heard of something that it missed. */
  async #readAll(): Promise<void> {
    while (this.#isOutdated) {
      this.#isOutdated = false;
      await this.#settle();
    }
  }

  move({ x, y, width, height }: Rect): Promise<void> {
    return this.#do(() => this.#set({ left: x, top: y, width, height }));
  }

  enter(state: PlacementState): Promise<void> {
    return this.#do(async () => {
      // The browser changes from one special state to another only through the normal one.
      if (state !== 'normal' && this.#current.state !== 'normal') await this.#set({ windowState: 'normal' });
      await this.#set({ windowState: state });
    });
  }

  #do(command: () => Promise<void>): Promise<void> {
    this.#queued++;
    const done = this.#last.then(() => {
      this.#queued--;
      return command();
    });
    this.#last = done;
    return done;
  }

  async #set(bounds: Result): Promise<void> {
    try {
      await this.#session.ask('Browser.setWindowBounds', { windowId: await this.#window, bounds });
    } catch (error) {
      if (!(error instanceof ProtocolEnded)) console.error('[shell] a window could not be moved:', error);
    }
    await this.#reading;
    await this.read();
    if (bounds['windowState']) await this.#reach(bounds['windowState']);
  }

  /** No event says when the window manager has done its part. Commands that follow need not wait for it. */
  async #reach(state: PlacementState): Promise<void> {
    for (let reading = 0; reading < STATE_READINGS; reading++) {
      if (this.#current.state === state || this.#queued > 0 || this.#isGone) return;
      await setTimeout(SETTLE_MS, null, { ref: false });
      await this.read();
    }
  }

  #ask(): Promise<Result> {
    return this.#session.ask('Browser.getWindowForTarget', { targetId: this.#target });
  }

  async #settle(): Promise<void> {
    try {
      let last = placementOf((await this.#ask())['bounds'], this.#current);
      for (let reading = 0; !isSame(last, this.#current) && reading < SETTLE_READINGS; reading++) {
        await setTimeout(SETTLE_MS, null, { ref: false });
        const next = placementOf((await this.#ask())['bounds'], this.#current);
        if (isSame(next, last)) break;
        last = next;
      }
      const before = this.#current;
      this.#current = last;
      if (!isSame(before, last)) this.#changed(before, last);
    } catch {
      // The window's last place stays known.
      this.#isGone = true;
    }
  }
}

function placementOf({ left, top, width, height, windowState }: Result, before: Placement): Placement {
  const actual = { x: left, y: top, width, height };
  return { actual, normal: windowState === 'normal' ? actual : before.normal, state: windowState };
}

function isSame(one: Placement, other: Placement): boolean {
  return one.state === other.state && isSameRect(one.actual, other.actual);
}

export function isSameRect(one: Rect, other: Rect): boolean {
  return one.x === other.x && one.y === other.y && one.width === other.width && one.height === other.height;
}
