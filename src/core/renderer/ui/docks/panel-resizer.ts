import { t } from '#contracts/shared/i18n/translation.ts';
import { setAttribute } from '../kit/element.ts';
import { RESIZE_KEY_STEP_PX } from './limits.ts';

export interface PanelResizerOptions {
  readonly panel: HTMLElement;
  /** The handle at the panel's edge. */
  readonly resizer: HTMLElement;
  readonly minPx: number;
  /** The panel stands at the right, so that it grows as the handle moves left. */
  readonly fromRight?: boolean | (() => boolean) | undefined;
  /** Sizes the height of a panel at the bottom. */
  readonly vertical?: boolean | undefined;
  /** The size that a double click restores. */
  defaultPx(): number;
  persist(px: number): void;
}

export interface PanelResizer {
  /** Shows a stored size, within the window's bounds, without storing it again. */
  apply(px: number): void;
  dispose(): void;
}

/** Lets a person move the edge of a panel with pointer or arrow keys. No panel takes more than half of the window. */
export function installPanelResizer(options: PanelResizerOptions): PanelResizer {
  const { panel, resizer, minPx, vertical = false } = options;
  const listeners = new AbortController();
  const { signal } = listeners;
  let endDrag: (() => void) | undefined;
  for (const [name, value] of Object.entries({
    role: 'separator',
    tabindex: 0,
    'aria-orientation': vertical ? 'horizontal' : 'vertical',
    'data-i18n-aria': 'panels.resize',
    'aria-label': t('panels.resize'),
    'aria-valuenow': minPx,
  })) {
    setAttribute(resizer, name, value);
  }

  function resize(px: number): number {
    const half = (vertical ? window.innerHeight : window.innerWidth) / 2;
    const size = Math.round(Math.min(Math.max(px, minPx), half));
    panel.style[vertical ? 'height' : 'width'] = `${size}px`;
    resizer.ariaValueNow = String(size);
    return size;
  }

  const growsBackwards = (): boolean => vertical || isFromRight(options);
  const currentSize = (): number => {
    const { width, height } = panel.getBoundingClientRect();
    return vertical ? height : width;
  };

  resizer.addEventListener(
    'pointerdown',
    (press) => {
      if (press.button !== 0) return;
      endDrag?.();
      press.preventDefault();
      const position = (event: PointerEvent): number => (vertical ? event.clientY : event.clientX);
      const startSize = currentSize();
      const sign = growsBackwards() ? -1 : 1;
      const sizeAt = (event: PointerEvent): number => startSize + sign * (position(event) - position(press));
      endDrag = trackPointer(resizer, press, vertical, {
        move: (event) => void resize(sizeAt(event)),
        end: (event) => options.persist(resize(sizeAt(event))),
      });
    },
    { signal },
  );
  resizer.addEventListener(
    'keydown',
    (event) => {
      const [back, forward] = vertical ? ['ArrowUp', 'ArrowDown'] : ['ArrowLeft', 'ArrowRight'];
      if (event.key !== back && event.key !== forward) return;
      event.preventDefault();
      const step = (event.key === forward) === growsBackwards() ? -RESIZE_KEY_STEP_PX : RESIZE_KEY_STEP_PX;
      options.persist(resize(currentSize() + step));
    },
    { signal },
  );
  resizer.addEventListener('dblclick', () => options.persist(resize(options.defaultPx())), { signal });

  return {
    apply(px) {
      if (!signal.aborted) resize(px);
    },
    dispose() {
      listeners.abort();
      endDrag?.();
    },
  };
}

function isFromRight({ fromRight = false }: PanelResizerOptions): boolean {
  return typeof fromRight === 'function' ? fromRight() : fromRight;
}

interface DragListener {
  move(event: PointerEvent): void;
  end(event: PointerEvent): void;
}

/** Follows a pressed pointer until it is released or taken away. Answers the function that ends the drag early. */
function trackPointer(handle: HTMLElement, press: PointerEvent, vertical: boolean, listener: DragListener): () => void {
  const drag = new AbortController();
  const { signal } = drag;
  const bodyClasses = ['split-dragging', vertical ? 'drag-row' : 'drag-col'];
  try {
    handle.setPointerCapture(press.pointerId);
  } catch {
    // The pointer is gone already; its events reach the handle as long as it is above it.
  }
  handle.classList.add('drag');
  document.body.classList.add(...bodyClasses);
  signal.addEventListener('abort', () => {
    handle.classList.remove('drag');
    document.body.classList.remove(...bodyClasses);
  });
  const finish = (event: PointerEvent): void => {
    drag.abort();
    listener.end(event);
  };
  handle.addEventListener('pointermove', (event) => listener.move(event), { signal });
  handle.addEventListener('pointerup', finish, { signal });
  handle.addEventListener('pointercancel', finish, { signal });
  return () => drag.abort();
}
