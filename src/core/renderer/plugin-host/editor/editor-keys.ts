import { Prec, type Extension } from '@codemirror/state';
import { EditorView } from '@codemirror/view';
import { canonicalAccelerator } from '#contracts/shared/settings/accelerators.ts';
import { acceleratorsOf } from '../../ui/commands/hotkey-registry.ts';

/**
 * Keys that a plugin names as the editor spells them, such as "Mod-ArrowRight". They stay out of the editor's keymap,
 * which fails as a whole on a name that it can't read; here such a name is just never pressed.
 */
export function pluginKeys(
  names: readonly string[],
  platform: string,
  run: (name: string, view: EditorView) => boolean,
): Extension {
  const chords = names.map((name) => {
    const accelerator = name.replace(/\bMod-/, 'CmdOrCtrl-').replaceAll(/-(?!$)/g, '+');
    return { name, chord: canonicalAccelerator(accelerator, platform) };
  });
  return Prec.high(
    EditorView.domEventHandlers({
      keydown(event, view) {
        const pressed = event.isComposing ? [] : acceleratorsOf(event, platform);
        return chords.some(({ name, chord }) => chord !== null && pressed.includes(chord) && run(name, view));
      },
    }),
  );
}
