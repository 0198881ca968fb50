import { systemClock } from '#core/shared/lifecycle/clock.ts';

const HALF_PERIOD_MS = 600;

/**
 * Lets the cursor blink by two changes a second. Left to itself the emulator's animation would have the browser compute
 * every frame of it, also while nothing else happens. Answers the end of it.
 */
export function blinkCursor(box: HTMLElement, enabled: () => boolean): () => void {
  return systemClock.every(HALF_PERIOD_MS, () => {
    if (enabled() && box.contains(document.activeElement)) box.classList.toggle('cursor-off');
  });
}
