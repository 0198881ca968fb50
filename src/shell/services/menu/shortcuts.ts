import { canonicalAccelerator, canonicalKeyName, modifierFor } from '#contracts/shared/settings/accelerators.ts';
import type { KeyInput, MenuItem } from '#contracts/shared/shell/index.ts';

/** The letters and digits that a physical key has on a Latin keyboard. */
const LATIN_KEY = /^(?:Key|Digit)(\w)$/;

/**
 * The enabled item that a key press stands for. Shortcuts are written in Latin letters: on a keyboard of another
 * script the key's place decides, and with Shift the character printed below the typed one counts as well.
 */
export function itemForKey(items: readonly MenuItem[], input: KeyInput, platform: string): MenuItem | null {
  const pressed = new Set([spell(input, input.key, platform), spell(input, latinKey(input), platform)]);
  return find(items, (item) => {
    const accelerator = canonicalAccelerator(item.accelerator ?? '', platform);
    return !!accelerator && pressed.has(accelerator) && item.enabled !== false;
  });
}

function latinKey({ key, code = '' }: KeyInput): string {
  const isLatin = /^[a-z]$/i.test(key);
  return isLatin ? key : (LATIN_KEY.exec(code)?.[1] ?? key);
}

function spell(input: KeyInput, key: string, platform: string): string | null {
  const name = key === '+' ? 'plus' : canonicalKeyName(key);
  if (name === null) return null;
  const held = (['control', 'meta', 'alt', 'shift'] as const).filter((modifier) => input[modifier]);
  const modifiers = held.map((modifier) => modifierFor(modifier, platform));
  return canonicalAccelerator([...modifiers, name].join('+'), platform);
}

function find(items: readonly MenuItem[], isWanted: (item: MenuItem) => boolean): MenuItem | null {
  for (const item of items) {
    const found = item.submenu ? find(item.submenu, isWanted) : isWanted(item) ? item : null;
    if (found) return found;
  }
  return null;
}
