import type { Terminal } from '@xterm/xterm';
import { CursorBlink } from '../../../ui/kit/cursor-blink.ts';

/**
 * Lets the cursor of a terminal that has the keyboard blink, until nobody types any more. Answers the end of it. The
 * graphics card's renderer blinks by itself, but would never rest.
 */
export function blinkCursor(term: Terminal, box: HTMLElement, isWanted: () => boolean): () => void {
  const blink = new CursorBlink(
    (isShown) => box.classList.toggle('cursor-off', !isShown),
    () => (term.options.cursorBlink = false),
  );
  const restart = (): void => {
    // The terminal also answers programs by itself, whoever has the keyboard.
    if (!isWanted() || !box.contains(document.activeElement)) return;
    term.options.cursorBlink = true;
    blink.restart();
  };
  box.addEventListener('focusin', restart);
  box.addEventListener('focusout', () => blink.stop());
  term.onData(restart);
  return () => blink.stop();
}
