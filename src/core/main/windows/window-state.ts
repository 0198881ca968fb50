import { isRecord } from '#contracts/shared/records/members.ts';
import type { Rect, Shell, ShellWindow } from '#contracts/shared/shell/index.ts';
import { jsonVersion } from '../filesystem/durable/json-version.ts';
import {
  DEFAULT_WINDOW_SIZE,
  MAX_ABSOLUTE_COORDINATE,
  MAX_WINDOW_DIMENSION,
  MIN_WINDOW_SIZE,
  WINDOW_STATE_DELAY_MS,
} from './limits.ts';

export const WINDOW_STATE_FILE = 'window-state.json';

/** Where a window was when it was last seen. */
export interface WindowState {
  readonly version: 1;
  readonly bounds: Rect;
  readonly maximized: boolean;
}

/** The durable document that holds the state of the last window. */
export interface WindowStateDocument {
  read(): { readonly status: string; readonly value: WindowState | null };
  publishSync(text: string): { readonly ok: boolean };
}

const isCoordinate = (value: unknown): value is number =>
  Number.isSafeInteger(value) && Math.abs(value as number) <= MAX_ABSOLUTE_COORDINATE;
const isExtent = (value: unknown, least: number): value is number =>
  Number.isSafeInteger(value) && (value as number) >= least && (value as number) <= MAX_WINDOW_DIMENSION;

/** A copy with exactly the known members, or null for anything that is no window state. */
export function sanitizeWindowState(value: unknown): WindowState | null {
  if (!isRecord(value) || value['version'] !== 1 || !isRecord(value['bounds'])) return null;
  const { x, y, width, height } = value['bounds'];
  if (!isCoordinate(x) || !isCoordinate(y)) return null;
  if (!isExtent(width, MIN_WINDOW_SIZE.width) || !isExtent(height, MIN_WINDOW_SIZE.height)) return null;
  return { version: 1, bounds: { x, y, width, height }, maximized: value['maximized'] === true };
}

/** The schema of the window state document, for the store that keeps it. */
export const windowStateSchema = {
  version: 1,
  storedVersion: jsonVersion,
  parse: (text: string): WindowState | null => sanitizeWindowState(JSON.parse(text)),
};

/** The saved geometry. A file that this build can't read counts as none. */
export class WindowStateStore {
  readonly #document: WindowStateDocument;

  constructor(document: WindowStateDocument) {
    this.#document = document;
  }

  load(): WindowState | null {
    try {
      const { status, value } = this.#document.read();
      return status === 'current' ? value : null;
    } catch {
      return null;
    }
  }

  save(state: WindowState): boolean {
    const valid = sanitizeWindowState(state);
    if (!valid) return false;
    try {
      return this.#document.publishSync(`${JSON.stringify(valid, null, 2)}\n`).ok;
    } catch (error) {
      console.error('[window-state] failed to persist window geometry:', error);
      return false;
    }
  }
}

/** Saves a window's geometry whenever it has rested for a moment. */
export class WindowStateTracker {
  readonly #window: ShellWindow;
  readonly #store: WindowStateStore;
  readonly #removers: readonly (() => void)[];
  #timer: NodeJS.Timeout | undefined;
  #disposed = false;

  constructor(window: ShellWindow, store: WindowStateStore) {
    this.#window = window;
    this.#store = store;
    const events = ['move', 'resize', 'maximize', 'unmaximize'] as const;
    this.#removers = events.map((event) => window.on(event, () => this.#schedule()));
  }

  /** Saves now; answers whether the geometry is stored. */
  flush(): boolean {
    this.#stopTimer();
    if (this.#disposed || this.#window.destroyed) return false;
    try {
      return this.#store.save({
        version: 1,
        bounds: this.#window.normalBounds(),
        maximized: this.#window.maximized(),
      });
    } catch (error) {
      console.error('[window-state] failed to snapshot window geometry:', error);
      return false;
    }
  }

  dispose(): void {
    this.#disposed = true;
    this.#stopTimer();
    for (const remove of this.#removers) remove();
  }

  #schedule(): void {
    this.#stopTimer();
    if (!this.#disposed) this.#timer = setTimeout(() => this.flush(), WINDOW_STATE_DELAY_MS);
  }

  #stopTimer(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
  }
}

/** Moves and shrinks saved bounds so that the whole window lies on a display that is still there. */
export function fitIntoWorkArea(bounds: Rect, area: Rect): Rect {
  const width = Math.max(MIN_WINDOW_SIZE.width, Math.min(bounds.width, area.width));
  const height = Math.max(MIN_WINDOW_SIZE.height, Math.min(bounds.height, area.height));
  const within = (start: number, length: number, areaStart: number, areaLength: number): number =>
    Math.max(areaStart, Math.min(start, areaStart + areaLength - length));
  return {
    x: within(bounds.x, width, area.x, area.width),
    y: within(bounds.y, height, area.y, area.height),
    width,
    height,
  };
}

export function defaultBounds(shell: Pick<Shell, 'workArea'>): Rect {
  const area = shell.workArea({ x: 0, y: 0, ...DEFAULT_WINDOW_SIZE });
  const centred = {
    x: area.x + Math.round((area.width - DEFAULT_WINDOW_SIZE.width) / 2),
    y: area.y + Math.round((area.height - DEFAULT_WINDOW_SIZE.height) / 2),
    ...DEFAULT_WINDOW_SIZE,
  };
  return fitIntoWorkArea(centred, area);
}
