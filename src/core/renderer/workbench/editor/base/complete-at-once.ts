import { autocompletion, startCompletion } from '@codemirror/autocomplete';
import { Prec, type Extension } from '@codemirror/state';
import { keymap, ViewPlugin, type EditorView } from '@codemirror/view';

/**
 * The completion component waits 50 ms before it asks its sources, also after the key that asks for a list, and has no
 * setting for that. Its plugin's own step ends the wait. A version without that step would only wait again.
 */
function completeAtOnce(view: EditorView): boolean {
  if (!startCompletion(view)) return false;
  const plugin = [autocompletion()].flat().find((part) => part instanceof ViewPlugin);
  const running = plugin && (view.plugin(plugin) as { startUpdate?: () => void } | null);
  running?.startUpdate?.();
  return true;
}

/** Goes before `autocompletion`, whose own keys rank as high. */
export const completeAtOnceKeys: Extension = Prec.highest(
  keymap.of([
    { key: 'Ctrl-Space', run: completeAtOnce },
    { key: 'Mod-Space', run: completeAtOnce },
  ]),
);
