import type { PluginKeybinding } from '#contracts/plugin-api/packages/contributions/keybindings.ts';
import { canonicalAccelerator, formatAccelerator, type Platform } from '#contracts/shared/settings/accelerators.ts';
import { CONFIGURABLE_COMMANDS } from '#core/shared/settings/commands.ts';
import { keybindingFor } from '#core/shared/settings/keybindings.ts';
import { HotkeyRegistry } from '../../ui/commands/hotkey-registry.ts';
import type { DeclaredKeybinding } from './projections.ts';
import { whenHolds, type ContextReader } from './workbench-context.ts';

type Overrides = Parameters<typeof keybindingFor>[0];

/** The chords that the window's own commands hold under the person's settings. */
export function coreChordsOf(overrides: Overrides, platform: Platform): string[] {
  return CONFIGURABLE_COMMANDS.flatMap(
    (action) => canonicalAccelerator(keybindingFor(overrides, action), platform) || [],
  );
}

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

/** The keys that plugins declare. A chord of the window's own commands is never theirs; of two plugins the first wins. */
export class PluginKeybindingDispatcher {
  readonly #ports: PluginKeybindingPorts;
  readonly #hotkeys: HotkeyRegistry;
  #declared: readonly DeclaredKeybinding[] = [];
  #bound: readonly (DeclaredKeybinding & { readonly accelerator: string })[] = [];

  constructor(ports: PluginKeybindingPorts) {
    this.#ports = ports;
    this.#hotkeys = new HotkeyRegistry({
      platform: ports.platform,
      isTakenByFocus: ports.isTakenByFocus,
      run: (index) => {
        const binding = this.#bound[Number(index)];
        if (!binding || !whenHolds(binding.when, ports.readContext)) return false;
        ports.runCommand(binding.command);
        return true;
      },
    });
  }

  sync(plugins: readonly { readonly keybindings: readonly DeclaredKeybinding[] }[]): void {
    this.#declared = plugins.flatMap(({ keybindings }) => keybindings);
    this.applyKeys();
  }

  /** The person may have given one of the chords to a command of the window. */
  applyKeys(): void {
    const { platform } = this.#ports;
    const isMac = platform === 'darwin';
    const core = new Set(coreChordsOf(this.#ports.overrides(), platform));
    this.#bound = this.#declared
      .map((binding) => ({ ...binding, accelerator: acceleratorOf((isMac && binding.mac) || binding.key, isMac) }))
      .filter(({ accelerator }) => !core.has(canonicalAccelerator(accelerator, platform) ?? ''));
    this.#hotkeys.setBindings(this.#bound.map(({ accelerator }, index) => [accelerator, String(index)]));
  }

  /** As people read them. */
  keysOf(commandId: string): string | undefined {
    const binding = this.#bound.find(({ command }) => command === commandId);
    return binding && formatAccelerator(binding.accelerator, this.#ports.platform === 'darwin');
  }

  dispose(): void {
    this.#hotkeys.dispose();
  }
}
