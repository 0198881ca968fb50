/** The keys that a plugin binds to its commands. */
import { isRecord } from '../../workers/argument-primitives/primitives.ts';
import { manifestIssue, unknownFieldIssue, type PluginManifestIssue } from '../manifest-issue.ts';
import { isDeclaredCommand, isRepeat, optionalListIssue } from './rows.ts';
import { pluginWhenClauseIssue } from './when-clauses.ts';

export const MAX_PLUGIN_KEYBINDINGS = 64;
/**
 * Counted after the outer white space is trimmed; spaces around the inner "+" signs still count.
 */
const MAX_KEYBINDING_LENGTH = 64;

/**
 * The order matters: `pluginKeybindingChord` writes the modifiers in this order, whatever order
 * the manifest used.
 */
const MODIFIERS = ['cmd', 'ctrl', 'alt', 'shift'] as const;
const LETTER_OR_DIGIT = /^[a-z0-9]$/;
/**
 * Accepts f1 to f24; "f0", "f01" and "f25" fail.
 */
const FUNCTION_KEY = /^f(?:[1-9]|1[0-9]|2[0-4])$/;

export const PLUGIN_KEYBINDING_NAMED_KEYS: readonly string[] = Object.freeze([
  'enter',
  'escape',
  'tab',
  'space',
  'backspace',
  'delete',
  'insert',
  'home',
  'end',
  'pageup',
  'pagedown',
  'up',
  'down',
  'left',
  'right',
]);
/**
 * "+" can't be among them, since `parsePluginKeybinding` splits at each "+": "ctrl++" becomes
 * "ctrl" and two empty parts.
 */
export const PLUGIN_KEYBINDING_PUNCTUATION_KEYS: readonly string[] = Object.freeze("`-=[]\\;',./".split(''));

export interface PluginKeybinding {
  readonly shift: boolean;
  readonly alt: boolean;
  readonly ctrl: boolean;
  readonly cmd: boolean;
  /** In lower case. */
  readonly key: string;
}

export interface PluginKeybindingDeclaration {
  readonly command: string;
  readonly key: string;
  /** Takes the place of `key` on macOS. */
  readonly mac?: string;
  readonly when?: string;
}

/** Reads "Ctrl+Shift+K". Only a function key may go without a modifier. */
export function parsePluginKeybinding(value: unknown): PluginKeybinding | null {
  if (typeof value !== 'string' || value.trim().length > MAX_KEYBINDING_LENGTH) return null;
  // " Ctrl + Shift + K " becomes "ctrl", "shift", "k". Trimming and lowering here let the later
  // tests compare exact names.
  const modifiers = value.split('+').map((part) => part.trim().toLowerCase());
  // The last part is the key and leaves the array, so that only modifiers remain. Splitting an
  // empty string still gives one empty part, which the key test below refuses.
  const key = modifiers.pop() ?? '';
  // An empty part is no known modifier, so "+f1" is refused here although "f1" alone is valid.
  if (!allModifiersKnown(modifiers)) return null;
  // "f12" passes bare, "k" lacks a modifier, and "ctrl+kk" has one but no known key. "ctrl+shift"
  // fails as well, because "shift" stands in the place of the key.
  if (!FUNCTION_KEY.test(key) && (modifiers.length === 0 || !isTypingKey(key))) return null;
  // Looks only for presence, so a modifier written twice counts once.
  const has = (modifier: (typeof MODIFIERS)[number]): boolean => modifiers.includes(modifier);
  return { shift: has('shift'), alt: has('alt'), ctrl: has('ctrl'), cmd: has('cmd'), key };
}

function allModifiersKnown(names: readonly string[]): boolean {
  return names.every((name) => MODIFIERS.some((modifier) => modifier === name));
}

function isTypingKey(key: string): boolean {
  return (
    LETTER_OR_DIGIT.test(key) ||
    PLUGIN_KEYBINDING_NAMED_KEYS.includes(key) ||
    PLUGIN_KEYBINDING_PUNCTUATION_KEYS.includes(key)
  );
}

/** One spelling for equal bindings, such as "ctrl+shift+k". It knows no platform: don't match events by it. */
export function pluginKeybindingChord(binding: PluginKeybinding): string {
  // Filters the fixed list, not the input, so "Shift+Ctrl+K" and "ctrl+shift+k" both give
  // "ctrl+shift+k".
  return [...MODIFIERS.filter((modifier) => binding[modifier]), binding.key].join('+');
}

/**
 * `commandIds` are the commands that an entry may name, so the caller has to collect them first.
 */
export function pluginKeybindingContributionIssue(
  keybindings: unknown,
  commandIds: ReadonlySet<string> = new Set(),
): PluginManifestIssue | null {
  const chords = new Set<string>();
  const rule = { invalid: 'keybindingsArray', tooLong: 'keybindingsLimit', max: MAX_PLUGIN_KEYBINDINGS } as const;
  return optionalListIssue(keybindings, rule, (entry) => {
    if (!isRecord(entry)) return manifestIssue('keybindingShape');
    const unknown = unknownFieldIssue(entry, ['command', 'key', 'mac', 'when'], 'contributes.keybindings[]');
    if (unknown) return unknown;
    const { command, key, mac, when } = entry;
    if (!isDeclaredCommand(command, commandIds)) return manifestIssue('keybindingUnknownCommand', { command });
    const binding = parsePluginKeybinding(key);
    if (!binding) return manifestIssue('keybindingKey', { key, command });
    if (mac !== undefined && !parsePluginKeybinding(mac)) return manifestIssue('keybindingMac', { key: mac, command });
    const whenIssue = pluginWhenClauseIssue(when);
    if (whenIssue) return whenIssue;
    // Repeats are sought by chord, not by the written text, so a different case or order of
    // modifiers doesn't hide one. The chord comes from `key`; `mac` is tested for its form alone.
    const chord = pluginKeybindingChord(binding);
    return isRepeat(chords, chord) ? manifestIssue('keybindingDuplicate', { key: chord, command }) : null;
  });
}
