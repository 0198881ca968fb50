/** How the settings screen shows one setting of a plugin. Its key, type, default and title have a rule of their own. */
import { isLocalizedText } from '../../contracts/localized-text.ts';
import { isBoolean, isNumber, isRecord, isString } from '../../workers/argument-primitives/primitives.ts';
import { distinct, listOf } from '../../workers/argument-primitives/shapes.ts';

export const MAX_PLUGIN_SETTING_OPTIONS = 64;
const MAX_OPTION_VALUE_LENGTH = 256;

function isOption(option: unknown): option is { readonly value: string } {
  return isRecord(option) && isString(option['value'], MAX_OPTION_VALUE_LENGTH) && isLocalizedText(option['title']);
}

/**
 * An "options" list must have at least one entry, and no two entries may have the same value;
 * equal titles are allowed.
 */
const areOptions = distinct(listOf(isOption, 1, MAX_PLUGIN_SETTING_OPTIONS), ({ value }) => value);

/** Null, or the name of the faulty field. */
export function pluginSettingPresentationIssue(
  setting: unknown,
): 'description' | 'hidden' | 'options' | 'default' | 'minimum' | 'maximum' | null {
  // Something that is no record leaves every field undefined and so passes here; settingFault in
  // the settings' own rule refuses it.
  const { type, default: initial, description, hidden, options, minimum, maximum } = isRecord(setting) ? setting : {};
  if (description !== undefined && !isLocalizedText(description)) return 'description';
  if (hidden !== undefined && !isBoolean(hidden)) return 'hidden';
  if (options !== undefined) {
    if (type !== 'string' || !areOptions(options)) return 'options';
    // The default must be one of the choices: with the values "a" and "b", a default of "c" is
    // faulty.
    if (!options.some(({ value }) => value === initial)) return 'default';
  }
  if (minimum !== undefined && (type !== 'number' || !isNumber(minimum))) return 'minimum';
  if (maximum !== undefined && (type !== 'number' || !isNumber(maximum))) return 'maximum';
  // A missing bound becomes infinite, so the comparisons below need no case for it.
  const low = isNumber(minimum) ? minimum : -Infinity;
  const high = isNumber(maximum) ? maximum : Infinity;
  // Equal bounds pass and admit a single number. Crossed ones, such as 10 and 5, are blamed on the
  // maximum.
  if (low > high) return 'maximum';
  // Both bounds belong to the range: with 1 and 10, a default of 10 passes and 0 is faulty.
  return typeof initial === 'number' && (initial < low || initial > high) ? 'default' : null;
}
