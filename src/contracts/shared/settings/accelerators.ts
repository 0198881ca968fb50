/** The name of the operating system as the host reports it. */
export type Platform = 'darwin' | 'win32' | 'linux' | (string & {});

/** The order of the modifiers in a canonical accelerator. Plugin chords are built in it too. */
const MODIFIER_ORDER = ['command', 'control', 'alt', 'altgr', 'shift', 'super'] as const;

export type Modifier = (typeof MODIFIER_ORDER)[number];

const MODIFIERS: ReadonlyMap<string, Modifier> = new Map([
  ['cmd', 'command'],
  ['command', 'command'],
  ['ctrl', 'control'],
  ['control', 'control'],
  ['alt', 'alt'],
  ['option', 'alt'],
  ['altgr', 'altgr'],
  ['shift', 'shift'],
]);

const COMMAND_OR_CONTROL: ReadonlySet<string> = new Set([
  'cmdorctrl',
  'cmdorcontrol',
  'commandorctrl',
  'commandorcontrol',
  'ctrlorcmd',
  'ctrlorcommand',
  'controlorcmd',
  'controlorcommand',
]);

/** Other spellings of a key, each with the one name that canonical accelerators use. */
const KEY_ALIASES: ReadonlyMap<string, string> = new Map([
  ['enter', 'return'],
  ['esc', 'escape'],
  ['del', 'delete'],
  ['ins', 'insert'],
  ['arrowup', 'up'],
  ['arrowdown', 'down'],
  ['arrowleft', 'left'],
  ['arrowright', 'right'],
  ['spacebar', 'space'],
  [' ', 'space'],
]);

const NAMED_KEYS: ReadonlySet<string> = new Set(
  (
    'plus space tab capslock numlock scrolllock backspace delete insert return ' +
    'up down left right home end pageup pagedown escape printscreen pause contextmenu ' +
    'numadd numsub nummult numdiv numdec'
  ).split(' '),
);

const NUMBERED_KEY = /^(?:f(?:[1-9]|1\d|2[0-4])|num\d)$/;

/** The modifier that one word of an accelerator means, or null when it names none. */
export function modifierFor(token: string, platform: Platform): Modifier | null {
  const word = token.trim().toLowerCase();
  if (COMMAND_OR_CONTROL.has(word)) return platform === 'darwin' ? 'command' : 'control';
  if (word === 'meta' || word === 'super') return platform === 'darwin' ? 'command' : 'super';
  return MODIFIERS.get(word) ?? null;
}

/**
 * One spelling for every accelerator that means the same keys, for comparing only. The empty
 * accelerator stays empty; one that can't be read gives null.
 */
export function canonicalAccelerator(accelerator: string, platform: Platform): string | null {
  if (accelerator.trim() === '') return '';
  const modifiers = new Set<Modifier>();
  let key: string | null = null;
  for (const part of accelerator.split('+')) {
    const token = part.trim();
    if (token === '') return null;
    const modifier = modifierFor(token, platform);
    if (modifier !== null) {
      modifiers.add(modifier);
    } else if (key === null) {
      key = canonicalKeyName(token);
      if (key === null) return null;
    } else {
      return null;
    }
  }
  if (key === null) return null;
  return [...MODIFIER_ORDER.filter((modifier) => modifiers.has(modifier)), key].join('+');
}

/** The lower-case name of a key, or null when no keyboard has it. */
export function canonicalKeyName(key: string): string | null {
  const lower = key.toLowerCase();
  const name = KEY_ALIASES.get(lower) ?? lower;
  const known = /^.$/su.test(name) || NAMED_KEYS.has(name) || NUMBERED_KEY.test(name);
  return known ? name : null;
}

/** Whether both name the same keys. Without keys there is nothing to be equal. */
export function acceleratorsEqual(first: string, second: string, platform: Platform): boolean {
  const canonical = canonicalAccelerator(first, platform);
  return !!canonical && canonical === canonicalAccelerator(second, platform);
}

/** What a person reads on each system: the sign on a Mac, the word elsewhere. */
const SHOWN: ReadonlyMap<string, readonly [mac: string, other: string]> = new Map([
  ['CmdOrCtrl', ['⌘', 'Ctrl']],
  ['Command', ['⌘', 'Ctrl']],
  ['Control', ['⌃', 'Ctrl']],
  ['Ctrl', ['⌃', 'Ctrl']],
  ['Super', ['⌘', 'Super']],
  ['Meta', ['⌘', 'Super']],
  ['Alt', ['⌥', 'Alt']],
  ['Option', ['⌥', 'Alt']],
  ['Shift', ['⇧', 'Shift']],
]);

/** A stored accelerator the way menus and lists show it. */
export function formatAccelerator(accelerator: string, isMac: boolean): string {
  return accelerator
    .split('+')
    .map((token) => SHOWN.get(token)?.[isMac ? 0 : 1] ?? token)
    .join(isMac ? '' : '+');
}
