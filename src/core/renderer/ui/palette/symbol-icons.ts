import type { IconName } from '../kit/icon.ts';

/** By the numbers that the language server protocol gives the kinds of symbols. */
const ICONS: Readonly<Record<number, IconName>> = {
  1: 'file',
  2: 'symbol-module',
  3: 'symbol-module',
  4: 'package',
  5: 'symbol-class',
  6: 'symbol-function',
  7: 'symbol-field',
  8: 'symbol-field',
  9: 'symbol-function',
  10: 'symbol-type',
  11: 'symbol-type',
  12: 'symbol-function',
  13: 'symbol-variable',
  14: 'symbol-constant',
  15: 'outline',
  20: 'key',
  22: 'symbol-constant',
  23: 'symbol-class',
  24: 'zap',
  26: 'symbol-type',
};

export function symbolIcon(kind: number): IconName {
  return ICONS[kind] ?? 'symbol-variable';
}
