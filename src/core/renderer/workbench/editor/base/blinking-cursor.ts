import type { Extension } from '@codemirror/state';
import { ViewPlugin } from '@codemirror/view';

/** Slow enough to stay calm, and the pace that people know from other programs. */
const HALF_BLINK_MS = 530;

/** Ten seconds after the last key the cursor stays in sight: a window at rest draws nothing. */
const CHANGES_AT_REST = 20;

/**
 * Lets the cursor blink while the editor has the focus. The editor component's own way is an animation, for which the
 * browser draws the window sixty times a second for as long as it is open.
 */
export function blinkingCursor(): Extension {
  return ViewPlugin.define((view) => {
    let timer = 0;
    let changes = 0;
    const show = (isShown: boolean): void => {
      const layer = view.scrollDOM.querySelector<HTMLElement>('.cm-cursorLayer');
      if (layer) layer.style.visibility = isShown ? '' : 'hidden';
    };
    const stop = (): void => {
      window.clearInterval(timer);
      if (changes % 2 === 1) show(true);
      changes = 0;
    };
    const blink = (): void => {
      changes += 1;
      show(changes % 2 === 0);
      if (changes === CHANGES_AT_REST) stop();
    };
    const restart = (): void => {
      stop();
      if (view.hasFocus) timer = window.setInterval(blink, HALF_BLINK_MS);
    };
    restart();
    return {
      update({ docChanged, selectionSet, focusChanged }) {
        if (docChanged || selectionSet || focusChanged) restart();
      },
      destroy: stop,
    };
  });
}
