import type { Rect } from '#contracts/shared/shell/index.ts';
import { xdotool } from './xdotool.ts';

/** What a person does with the windows of a display, through its window manager. */
export class Person {
  readonly display: string;

  constructor(display: string) {
    this.display = display;
  }

  /** The application's windows that are in sight, the oldest first. */
  async windows(application = 'Vorn'): Promise<string[]> {
    const text = await this.#xdotool('search', '--onlyvisible', '--class', application).catch(() => '');
    return text.split('\n').filter(Boolean);
  }

  /** Moves and resizes a window by its frame. */
  async place(window: string, { x, y, width, height }: Rect): Promise<void> {
    await this.#xdotool('windowsize', '--sync', window, String(width), String(height));
    await this.#xdotool('windowmove', '--sync', window, String(x), String(y));
  }

  /** Where the inside of a window is on the screen. */
  async placeOf(window: string): Promise<Rect> {
    const text = await this.#xdotool('getwindowgeometry', '--shell', window);
    const [x, y, width, height] = ['X', 'Y', 'WIDTH', 'HEIGHT'].map((name) =>
      Number(new RegExp(`^${name}=(-?\\d+)$`, 'm').exec(text)?.[1]),
    ) as [number, number, number, number];
    return { x, y, width, height };
  }

  /** Presses keys, named as in "ctrl+shift+p", in the window that has the focus. */
  async press(...keys: string[]): Promise<void> {
    await this.#xdotool('key', '--clearmodifiers', ...keys);
  }

  async minimize(window: string): Promise<void> {
    await this.#xdotool('windowminimize', '--sync', window);
  }

  async close(window: string): Promise<void> {
    await this.#xdotool('windowactivate', '--sync', window);
    await this.press('alt+F4');
  }

  #xdotool(...parameters: string[]): Promise<string> {
    return xdotool(this.display, ...parameters);
  }
}
