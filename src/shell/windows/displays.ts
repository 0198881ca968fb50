/*
 * Keeps the usable area of each screen that the browser reports and picks the one for a window.
 * `areaFor` works on the last completed `read`; before that, or with no screens reported, it
 * answers a fixed area.
 */
import type { Rect } from '#contracts/shared/shell/index.ts';
import type { ProtocolSession, Result } from '../browser/protocol.ts';

/** Assumed until the first window has told what there is. */
const USUAL_DISPLAY: Rect = { x: 0, y: 0, width: 1440, height: 900 };

/** The parts of the displays that windows may cover, as last heard. */
export class Displays {
  #areas: readonly Rect[] = [];

  async read(session: ProtocolSession): Promise<void> {
    const { screenInfos } = await session.ask('Emulation.getScreenInfos');
    this.#areas = screenInfos.map(({ availLeft, availTop, availWidth, availHeight }: Result) => ({
      x: availLeft,
      y: availTop,
      width: availWidth,
      height: availHeight,
    }));
  }

  areaFor(bounds: Rect): Rect {
    // Only a strictly larger share replaces it, so the first area wins a tie and also takes a
    // window that lies outside them all.
    let best = this.#areas[0] ?? USUAL_DISPLAY;
    for (const area of this.#areas) if (sharedArea(area, bounds) > sharedArea(best, bounds)) best = area;
    return best;
  }
}

function sharedArea(one: Rect, other: Rect): number {
  const width = Math.min(one.x + one.width, other.x + other.width) - Math.max(one.x, other.x);
  const height = Math.min(one.y + one.height, other.y + other.height) - Math.max(one.y, other.y);
  // Each side is clamped by itself, since two negative ones would multiply to a positive area.
  return Math.max(0, width) * Math.max(0, height);
}
