import { element } from '../../../../ui/kit/element.ts';
import { POPUP_MIN_SIZE, POPUP_WINDOW_MARGIN } from '../limits.ts';

interface Size {
  readonly width: number;
  readonly height: number;
}

/** Grips on a popup's right edge, its bottom and the corner between them. The size that they give it stays. */
export function resizeGrips(popup: HTMLElement): HTMLElement[] {
  return (['e', 's', 'se'] as const).map((edge) => {
    const grip = element('div', { class: `find-popup-resize find-popup-resize-${edge}` });
    grip.addEventListener('pointerdown', (press) => {
      if (press.button !== 0) return;
      press.preventDefault();
      capture(grip, press.pointerId);
      const start = popup.getBoundingClientRect();
      const released = new AbortController();
      const { signal } = released;
      const follow = ({ clientX, clientY }: PointerEvent): void =>
        place(popup, start, {
          width: start.width + (edge === 's' ? 0 : clientX - press.clientX),
          height: start.height + (edge === 'e' ? 0 : clientY - press.clientY),
        });
      window.addEventListener('pointermove', follow, { signal });
      window.addEventListener('pointerup', () => released.abort(), { signal });
      window.addEventListener('pointercancel', () => released.abort(), { signal });
    });
    return grip;
  });
}

function capture(grip: HTMLElement, pointerId: number): void {
  try {
    grip.setPointerCapture(pointerId);
  } catch {
    // The window still tells where the pointer goes.
  }
}

/** The top left corner stays, so that the grip stays under the pointer, for as long as the popup fits the window. */
function place(popup: HTMLElement, { left, top }: DOMRect, wanted: Size): void {
  const fitted = (size: number, least: number, room: number): number =>
    Math.round(Math.min(Math.max(size, least), room - POPUP_WINDOW_MARGIN));
  popup.classList.add('placed');
  popup.style.setProperty('--width', `${fitted(wanted.width, POPUP_MIN_SIZE.width, window.innerWidth)}px`);
  popup.style.setProperty('--height', `${fitted(wanted.height, POPUP_MIN_SIZE.height, window.innerHeight)}px`);
  popup.style.setProperty('--left', `${Math.round(left)}px`);
  popup.style.setProperty('--top', `${Math.round(top)}px`);
}
