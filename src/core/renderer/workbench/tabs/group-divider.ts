import { t } from '#contracts/shared/i18n/translation.ts';
import { element } from '../../ui/kit/element.ts';
import { DIVIDER_KEY_STEP_PX } from './limits.ts';

export interface DividerPorts {
  readonly direction: 'column' | 'row';
  /** Called once at the start of a drag; answers how to move the divider by so many pixels from there. */
  begin(): (deltaPx: number) => void;
  /** The part of both groups' room that lies before the divider, from 0 to 1. */
  share(): number;
}

/** The strip between two groups, moved with the pointer or the arrow keys. */
export function groupDivider({ direction, begin, share }: DividerPorts): HTMLElement {
  const isColumn = direction === 'column';
  const position = (event: PointerEvent): number => (isColumn ? event.clientX : event.clientY);
  const [back, forward] = isColumn ? ['ArrowLeft', 'ArrowRight'] : ['ArrowUp', 'ArrowDown'];

  const tellShare = (): void => {
    divider.ariaValueNow = String(Math.round(share() * 100));
  };
  const divider = element('div', {
    class: `group-divider ${isColumn ? 'group-divider-column' : 'group-divider-row'}`,
    role: 'separator',
    tabindex: 0,
    'aria-orientation': isColumn ? 'vertical' : 'horizontal',
    'aria-label': t('tabs.resize'),
    'data-i18n-aria': 'tabs.resize',
    onkeydown: (event) => {
      if (event.key !== back && event.key !== forward) return;
      event.preventDefault();
      begin()(event.key === back ? -DIVIDER_KEY_STEP_PX : DIVIDER_KEY_STEP_PX);
      tellShare();
    },
    onpointerdown: (event) => {
      if (event.button !== 0) return;
      event.preventDefault();
      drag(event);
    },
  });

  tellShare();

  function drag(press: PointerEvent): void {
    const start = position(press);
    const moveBy = begin();
    const classes = ['split-dragging', isColumn ? 'drag-col' : 'drag-row'];
    const ended = new AbortController();
    const { signal } = ended;
    const end = (): void => {
      ended.abort();
      divider.classList.remove('drag');
      document.body.classList.remove(...classes);
      tellShare();
    };
    try {
      divider.setPointerCapture(press.pointerId);
    } catch {
      // The pointer is gone already; its release still ends the drag.
    }
    divider.classList.add('drag');
    document.body.classList.add(...classes);
    divider.addEventListener('pointermove', (event) => moveBy(position(event) - start), { signal });
    for (const type of ['pointerup', 'pointercancel', 'lostpointercapture'] as const) {
      divider.addEventListener(type, end, { signal });
    }
  }
  return divider;
}
