import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';

export type PaletteMode = 'files' | 'commands' | 'symbols' | 'workspaceSymbols' | 'intent' | 'line';

/** What the input begins with in each mode. */
export const PREFIX: Readonly<Record<PaletteMode, string>> = {
  files: '',
  commands: '>',
  symbols: '@',
  workspaceSymbols: '#',
  intent: '#?',
  line: ':',
};

export const PLACEHOLDERS: Readonly<Record<PaletteMode, MessageKey>> = {
  files: 'palette.filePlaceholder',
  commands: 'palette.commandPlaceholder',
  symbols: 'language.symbolPlaceholder',
  workspaceSymbols: 'language.workspaceSymbolPlaceholder',
  intent: 'ai.intent.placeholder',
  line: 'palette.linePlaceholder',
};

/** The longest prefix counts before a shorter one with which it begins. */
const MODES = (Object.keys(PREFIX) as PaletteMode[]).toSorted(
  (one, other) => PREFIX[other].length - PREFIX[one].length,
);

/** Splits the input into its mode and what follows the prefix. */
export function modeOf(input: string): { readonly mode: PaletteMode; readonly text: string } {
  const mode = MODES.find((candidate) => input.startsWith(PREFIX[candidate])) ?? 'files';
  return { mode, text: input.slice(PREFIX[mode].length) };
}
