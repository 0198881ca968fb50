/** Where a visual's element is, and what lies behind it. */
import type { VisualBounds } from './contract.ts';

const CLIPPING = new Set(['hidden', 'clip', 'auto', 'scroll']);
const CHANNELS = /^rgba?\(\s*([\d.]+)[\s,]+([\d.]+)[\s,]+([\d.]+)(?:[\s,/]+([\d.]+)%?)?\s*\)$/;

function* upward(from: HTMLElement | null): Generator<HTMLElement, void, undefined> {
  for (let element = from; element; element = element.parentElement) yield element;
}

/** A view that is only kept out of sight until its first drawing is whole counts as visible: it waits for its visuals. */
export function visualElementVisible(element: HTMLElement): boolean {
  const staged = element.closest('[data-view-staging]');
  return (
    element.isConnected &&
    upward(element).every((each) => {
      const { display, visibility } = getComputedStyle(each);
      return !each.hasAttribute('hidden') && display !== 'none' && (visibility !== 'hidden' || staged?.contains(each));
    })
  );
}

/** The part of the element that the window, the view and the scrollers around it leave to be seen. */
export function measureVisualBounds(element: HTMLElement, contentRoot: HTMLElement): VisualBounds {
  const own = element.getBoundingClientRect();
  let [left, right] = [Math.max(0, own.left), Math.min(innerWidth, own.right)];
  let [top, bottom] = [Math.max(0, own.top), Math.min(innerHeight, own.bottom)];
  for (const ancestor of upward(element.parentElement)) {
    const { overflowX, overflowY } = getComputedStyle(ancestor);
    const [clipsX, clipsY] = [overflowX, overflowY].map((value) => ancestor === contentRoot || CLIPPING.has(value));
    if (!clipsX && !clipsY) continue;
    const box = ancestor.getBoundingClientRect();
    if (clipsX) [left, right] = [Math.max(left, box.left), Math.min(right, box.right)];
    if (clipsY) [top, bottom] = [Math.max(top, box.top), Math.min(bottom, box.bottom)];
  }
  return { x: left, y: top, width: Math.max(0, right - left), height: Math.max(0, bottom - top) };
}

export function measureVisualBackdrop(element: HTMLElement): string | undefined {
  for (const each of upward(element)) {
    const match = CHANNELS.exec(getComputedStyle(each).backgroundColor);
    if (!match || Number(match[4] ?? 1) <= 0) continue;
    const channels = Uint8Array.from(match.slice(1, 4), (channel) => Math.min(255, Math.round(Number(channel))));
    return `#${channels.toHex()}`;
  }
  return undefined;
}
