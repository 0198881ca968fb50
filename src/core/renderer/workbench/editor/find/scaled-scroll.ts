import { MAX_SCROLL_PIXELS } from './limits.ts';

/**
 * Maps a content of any length onto a scroll range that a browser can hold, along one axis. Within the
 * limit both are the same.
 */
export interface ScrollScale {
  /** The size that the scrolled element gets. */
  readonly physicalSize: number;
  /** The place in the content that a scroll position shows. */
  toLogical(position: number): number;
  toPhysical(offset: number): number;
}

export function scrollScale(logicalSize: number, viewSize: number): ScrollScale {
  const physicalSize = Math.min(MAX_SCROLL_PIXELS, logicalSize);
  const logicalRange = Math.max(0, logicalSize - viewSize);
  const physicalRange = Math.max(0, physicalSize - viewSize);
  return {
    physicalSize,
    toLogical: (position) =>
      physicalRange === 0 ? 0 : (clamp(position, physicalRange) * logicalRange) / physicalRange,
    toPhysical: (offset) => (logicalRange === 0 ? 0 : (clamp(offset, logicalRange) * physicalRange) / logicalRange),
  };
}

function clamp(value: number, highest: number): number {
  return Math.min(highest, Math.max(0, value));
}
