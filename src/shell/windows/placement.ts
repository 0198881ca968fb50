import type { Rect } from '#contracts/shared/shell/index.ts';
import type { ProtocolSession, Result } from '../browser/protocol.ts';

export type PlacementState = 'normal' | 'maximized' | 'minimized' | 'fullscreen';

export interface Placement {
  /** The place of the normal window, kept while it is in another state. */
  readonly normal: Rect;
  readonly state: PlacementState;
}

/** A move of a window raises no event, so its place is asked for. */
const POLL_MS = 400;

/** Where one system window is, as last heard, and the commands that change it. */
export class WindowPlacement {
  readonly #session: ProtocolSession;
  readonly #target: string;
  readonly #changed: (before: Placement, after: Placement) => void;
  readonly #timer: NodeJS.Timeout;
  #window: Promise<number>;
  #current: Placement;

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
    this.#window = session
      .ask('Browser.getWindowForTarget', { targetId: target })
      .then(({ windowId }) => windowId as number);
    this.#window.catch(() => null);
    this.#timer = setInterval(() => void this.read(), POLL_MS).unref();
  }

  get current(): Placement {
    return this.#current;
  }

  async read(): Promise<void> {
    const answer = await this.#session.ask('Browser.getWindowForTarget', { targetId: this.#target }).catch(() => null);
    if (answer) this.#update(answer['bounds'] as Result);
  }

  move(bounds: Rect): Promise<void> {
    const { x, y, width, height } = bounds;
    return this.#set({ left: x, top: y, width, height });
  }

  async enter(state: PlacementState): Promise<void> {
    // The browser changes from one special state to another only through the normal one.
    if (state !== 'normal' && this.#current.state !== 'normal') await this.#set({ windowState: 'normal' });
    await this.#set({ windowState: state });
  }

  dispose(): void {
    clearInterval(this.#timer);
  }

  async #set(bounds: Result): Promise<void> {
    try {
      await this.#session.ask('Browser.setWindowBounds', { windowId: await this.#window, bounds });
    } catch (error) {
      console.error('[shell] a window could not be moved:', error);
    }
    await this.read();
  }

  #update({ left, top, width, height, windowState }: Result): void {
    const before = this.#current;
    const normal = windowState === 'normal' ? { x: left, y: top, width, height } : before.normal;
    this.#current = { normal, state: windowState };
    if (before.state !== windowState || !isSameRect(before.normal, normal)) this.#changed(before, this.#current);
  }
}

export function isSameRect(one: Rect, other: Rect): boolean {
  return one.x === other.x && one.y === other.y && one.width === other.width && one.height === other.height;
}
