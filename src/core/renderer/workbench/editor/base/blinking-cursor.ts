/*
 * A view plugin gives `CursorBlink` a callback that hides and shows the layer of drawn cursors,
 * and restarts it with each edit, selection or focus change.
 */
import type { Extension } from '@codemirror/state';
import { ViewPlugin } from '@codemirror/view';
import { CursorBlink } from '../../../ui/kit/cursor-blink.ts';

/** Lets the cursor blink while the editor has the focus. */
export function blinkingCursor(): Extension {
  return ViewPlugin.define((view) => {
    const blink = new CursorBlink((isShown) => {
      // Looked up at each call; without a layer nothing happens.
      const layer = view.scrollDOM.querySelector<HTMLElement>('.cm-cursorLayer');
      if (layer) layer.style.visibility = isShown ? '' : 'hidden';
    });
    const restart = (): void => {
      if (view.hasFocus) blink.restart();
      else blink.stop();
    };
    restart();
    return {
      update({ docChanged, selectionSet, focusChanged }) {
        if (docChanged || selectionSet || focusChanged) restart();
      },
      destroy: () => blink.stop(),
    };
  });
}
