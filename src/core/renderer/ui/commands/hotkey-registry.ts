import { canonicalAccelerator, canonicalKeyName, type Platform } from '#contracts/shared/settings/accelerators.ts';
import { onMenuKey } from './menu-key.ts';

export interface HotkeyPorts {
  readonly platform: Platform;
  /** Answers whether the command applied; only then do its keys mean nothing else. */
  readonly run: (action: string) => boolean;
  /** Whether a key press belongs to what has the focus, such as Control+W to a shell. */
  readonly isTakenByFocus: (event: KeyboardEvent) => boolean;
  /** Alt alone was pressed. */
  readonly openMenu?: (() => void) | undefined;
}

/** The keys of the window's commands. They work wherever the focus is, before any part of the page sees them. */
export class HotkeyRegistry {
  readonly #ports: HotkeyPorts;
  readonly #listeners = new AbortController();
  #actions: ReadonlyMap<string, readonly string[]> = new Map();

  constructor(ports: HotkeyPorts) {
    this.#ports = ports;
    const options = { capture: true, signal: this.#listeners.signal };
    // Before the commands, which keep their keys from all that listens later.
    if (ports.openMenu) onMenuKey(ports.openMenu, options.signal);
    window.addEventListener('keydown', (event) => this.#onKey(event), options);
  }

  /** Replaces all bindings: pairs of accelerator and action. Where two share keys, the first that applies runs. */
  setBindings(bindings: Iterable<readonly [accelerator: string, action: string]>): void {
    const actions = new Map<string, string[]>();
    for (const [accelerator, action] of bindings) {
      const keys = canonicalAccelerator(accelerator, this.#ports.platform);
      if (keys) actions.set(keys, [...(actions.get(keys) ?? []), action]);
    }
    this.#actions = actions;
  }

  dispose(): void {
    this.#listeners.abort();
  }

  #onKey(event: KeyboardEvent): void {
    if (event.defaultPrevented || event.isComposing || isAskedInDialog(event.target)) return;
    const actions = acceleratorsOf(event, this.#ports.platform).flatMap((keys) => this.#actions.get(keys) ?? []);
    if (actions.length === 0 || this.#ports.isTakenByFocus(event)) return;
    if (!actions.some((action) => this.#ports.run(action))) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  }
}

/** A dialog wants its answer before anything else happens. */
function isAskedInDialog(target: EventTarget | null): boolean {
  return target instanceof Element && target.closest('.app-modal') !== null;
}

const PHYSICAL_KEY = /^(?:Key|Digit)(.)$/;
const PHYSICAL_SIGNS: Readonly<Record<string, string>> = {
  Backquote: '`',
  Backslash: '\\',
  BracketLeft: '[',
  BracketRight: ']',
  Comma: ',',
  Equal: '=',
  Minus: '-',
  Period: '.',
  Quote: "'",
  Semicolon: ';',
  Slash: '/',
};

/** Undo, the clipboard and Select all go by their letters alone, or Undo would close a tab on a French keyboard. */
const TEXT_KEY = /^[acvxyz]$/i;

/**
 * What a key press can mean, in canonical form, the likelier first: by the character on the key, and by its place on
 * the keyboard, since layouts may have no Latin letters, Shift changes signs, and keys are recorded by their place.
 */
export function acceleratorsOf(event: KeyboardEvent, platform: Platform): readonly string[] {
  const modifiers = [
    event.metaKey && (platform === 'darwin' ? 'Command' : 'Super'),
    event.ctrlKey && 'Control',
    event.altKey && 'Alt',
    event.shiftKey && 'Shift',
  ].filter((modifier) => modifier !== false);
  const physical = PHYSICAL_KEY.exec(event.code)?.[1] ?? PHYSICAL_SIGNS[event.code];
  const keys = [event.key === '+' ? 'Plus' : event.key, TEXT_KEY.test(event.key) ? undefined : physical];
  const accelerators = keys.flatMap((key) => {
    if (key === undefined || canonicalKeyName(key) === null) return [];
    return canonicalAccelerator([...modifiers, key].join('+'), platform) ?? [];
  });
  return [...new Set(accelerators)];
}
