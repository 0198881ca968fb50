/*
 * Turns the keys that plugins declare into live hotkeys of the window. `sync` keeps the
 * declarations as one flat list, and `applyKeys` splits it into bound and refused keys by the
 * chords that the window's own commands hold at that moment, so it has to run again when those
 * settings change. The hotkey registry knows a binding only by its position in the bound list; at
 * the press that position leads back to the command and to its `when`.
 */
import type { PluginKeybinding } from '#contracts/plugin-api/packages/contributions/keybindings.ts';
import { canonicalAccelerator, formatAccelerator, type Platform } from '#contracts/shared/settings/accelerators.ts';
import { CONFIGURABLE_COMMANDS } from '#core/shared/settings/commands.ts';
import { keybindingFor } from '#core/shared/settings/keybindings.ts';
import { HotkeyRegistry } from '../../ui/commands/hotkey-registry.ts';
import { isKeptChord } from './kept-chords.ts';
import type { DeclaredKeybinding } from './projections.ts';
import { whenHolds, type ContextReader } from './workbench-context.ts';

type Overrides = Parameters<typeof keybindingFor>[0];

/** The chords that the window's own commands hold under the person's settings. */
export function coreChordsOf(overrides: Overrides, platform: Platform): string[] {
  // An action whose accelerator has no canonical form gives an empty array, which `flatMap` drops,
  // so the result holds no empty chord.
  return CONFIGURABLE_COMMANDS.flatMap(
    (action) => canonicalAccelerator(keybindingFor(overrides, action), platform) || [],
  );
}

/**
 * `cmd` becomes Command on a Mac and Control elsewhere, where `cmd` and `ctrl` together still give
 * a single Control. With `cmd`, `shift` and the key "k" the result is "Command+Shift+K" on a Mac
 * and "Control+Shift+K" elsewhere.
 */
function acceleratorOf({ cmd, ctrl, alt, shift, key }: PluginKeybinding, isMac: boolean): string {
  const modifiers = [cmd && isMac && 'Command', (ctrl || (cmd && !isMac)) && 'Control', alt && 'Alt', shift && 'Shift'];
  return [...modifiers.filter(Boolean), key.charAt(0).toUpperCase() + key.slice(1)].join('+');
}

export interface PluginKeybindingPorts {
  readonly platform: Platform;
  overrides(): Overrides;
  readonly readContext: ContextReader;
  readonly isTakenByFocus: (event: KeyboardEvent) => boolean;
  runCommand(commandId: string): void;
}

interface BoundKey extends DeclaredKeybinding {
  readonly pluginId: string;
  readonly accelerator: string;
}

/**
 * The keys that plugins declare. A chord of the window's own commands, of text fields or of the browser is never theirs;
 * of two plugins the first wins.
 */
export class PluginKeybindingDispatcher {
  readonly #ports: PluginKeybindingPorts;
  readonly #hotkeys: HotkeyRegistry;
  #declared: readonly (DeclaredKeybinding & Pick<BoundKey, 'pluginId'>)[] = [];
  #bound: readonly BoundKey[] = [];
  #refused: readonly BoundKey[] = [];

  constructor(ports: PluginKeybindingPorts) {
    this.#ports = ports;
    this.#hotkeys = new HotkeyRegistry({
      platform: ports.platform,
      isTakenByFocus: ports.isTakenByFocus,
      run: (index) => {
        const binding = this.#bound[Number(index)];
        // The condition is read at the press, not when the keys are bound, so a change of context
        // needs no new `applyKeys`.
        if (!binding || !whenHolds(binding.when, ports.readContext)) return false;
        ports.runCommand(binding.command);
        return true;
      },
    });
  }

  sync(plugins: readonly { readonly pluginId: string; readonly keybindings: readonly DeclaredKeybinding[] }[]): void {
    this.#declared = plugins.flatMap(({ pluginId, keybindings }) => keybindings.map((key) => ({ ...key, pluginId })));
    this.applyKeys();
  }

  /** The person may have given one of the chords to a command of the window. */
  applyKeys(): void {
    const { platform } = this.#ports;
    const isMac = platform === 'darwin';
    const core = new Set(coreChordsOf(this.#ports.overrides(), platform));
    const isFree = ({ accelerator }: BoundKey): boolean => {
      const chord = canonicalAccelerator(accelerator, platform) ?? '';
      return !core.has(chord) && !isKeptChord(chord, platform);
    };
    // On a Mac the `mac` key replaces the general one when it is declared; elsewhere it is
    // ignored.
    const all = this.#declared.map((binding) => ({
      ...binding,
      accelerator: acceleratorOf((isMac && binding.mac) || binding.key, isMac),
    }));
    this.#bound = all.filter(isFree);
    this.#refused = all.filter((binding) => !isFree(binding));
    // The ids are positions in `#bound`, so both have to be replaced together: an id from an older
    // list would run another command.
    this.#hotkeys.setBindings(this.#bound.map(({ accelerator }, index) => [accelerator, String(index)]));
  }

  /** As people read them. */
  keysOf(commandId: string): string | undefined {
    // Only bound keys are searched, so a refused key isn't shown beside its command.
    const binding = this.#bound.find(({ command }) => command === commandId);
    return binding && this.#shown(binding);
  }

  /** The keys that a plugin declares and doesn't get. */
  refusedKeys(pluginId: string): readonly string[] {
    return this.#refused.filter((binding) => binding.pluginId === pluginId).map((binding) => this.#shown(binding));
  }

  #shown({ accelerator }: BoundKey): string {
    return formatAccelerator(accelerator, this.#ports.platform === 'darwin');
  }

  dispose(): void {
    this.#hotkeys.dispose();
  }
}
