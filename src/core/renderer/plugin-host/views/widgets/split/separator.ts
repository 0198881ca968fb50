/*
 * Makes the draggable line of a split and turns pointer and key input into ratios in thousandths.
 * While a drag lasts, each move only draws; its regular end settles the ratio, and a lost capture
 * draws the one from before. Keys and double clicks settle at once. The separator holds no ratio
 * outside a drag and reads the pane's current values at each event.
 */
import type { PluginViewSplitPane } from '#contracts/plugin-api/views/operations/widget-properties.ts';
import { element } from '../../../../ui/kit/element.ts';

const KEY_STEP_PERMILLE = 20;
/** What the person does to a separator is no event of the plugin's view. */
const KEPT_EVENTS = ['pointerdown', 'pointermove', 'pointerup', 'click', 'dblclick', 'focusin', 'focusout'];

export interface SeparatedPane {
  readonly element: HTMLElement;
  readonly confirmed: PluginViewSplitPane;
  readonly provisional: number;
  /** Both clamp the ratio. */
  draw(ratio: number): void;
  settle(ratio: number): void;
}

/** The line between a split's two children, moved by pointer and by keys. */
export function createSeparator(pane: SeparatedPane): HTMLElement {
  const separator = element('div', { role: 'separator', tabindex: 0 });
  let drag: { readonly from: number; readonly ratio: number; readonly extent: number } | undefined;
  const isRow = (): boolean => pane.confirmed.orientation === 'horizontal';
  const placeOf = (event: PointerEvent): number => (isRow() ? event.clientX : event.clientY);

  function endDrag(isKept: boolean): void {
    // Releasing the pointer also loses its capture, so this is called twice after a normal drag.
    // The first call clears the drag, and the second, which would undo it, stops here.
    if (!drag) return;
    const { ratio } = drag;
    drag = undefined;
    separator.classList.remove('drag');
    if (isKept) pane.settle(pane.provisional);
    else pane.draw(ratio);
  }

  for (const type of KEPT_EVENTS) separator.addEventListener(type, (event) => event.stopPropagation());
  separator.addEventListener('pointerdown', (event) => {
    if (event.button !== 0) return;
    event.preventDefault();
    const extent = isRow() ? pane.element.clientWidth : pane.element.clientHeight;
    // Moves are measured from this start, not from the last move, so rounding and clamping don't
    // add up. At least 1, as the extent is a divisor.
    drag = { from: placeOf(event), ratio: pane.provisional, extent: Math.max(1, extent) };
    separator.setPointerCapture(event.pointerId);
    separator.classList.add('drag');
  });
  separator.addEventListener('pointermove', (event) => {
    // With an extent of 500px, a move of 50px adds 100 thousandths: from 400 to 500.
    if (drag) pane.draw(drag.ratio + ((placeOf(event) - drag.from) * 1000) / drag.extent);
  });
  separator.addEventListener('pointerup', () => endDrag(true));
  separator.addEventListener('lostpointercapture', () => endDrag(false));
  separator.addEventListener('dblclick', () => pane.settle(pane.confirmed.defaultRatioPermille));
  separator.addEventListener('keydown', (event) => {
    // Built at each key press, because the orientation decides which arrows count. Home and End
    // name the outer ends, and the pane's clamp turns them into its own limits.
    const ratios: Record<string, number> = {
      [isRow() ? 'ArrowLeft' : 'ArrowUp']: pane.provisional - KEY_STEP_PERMILLE,
      [isRow() ? 'ArrowRight' : 'ArrowDown']: pane.provisional + KEY_STEP_PERMILLE,
      Home: 0,
      End: 1000,
      Enter: pane.confirmed.defaultRatioPermille,
    };
    const ratio = ratios[event.key];
    // Other keys, such as Tab and the arrows of the other direction, keep their usual effect and
    // go on to the view.
    if (ratio === undefined) return;
    event.preventDefault();
    event.stopPropagation();
    pane.settle(ratio);
  });
  return separator;
}
