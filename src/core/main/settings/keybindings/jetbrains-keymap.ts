/*
 * Turns the XML text of a JetBrains keymap into a map from commands to accelerators. Each action's
 * id is looked up in the command table, and its child elements are then reduced to a single
 * accelerator. Whatever has to be left out is added to the tally that the caller passes in and
 * reads afterwards.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import type { Platform } from '#contracts/shared/settings/accelerators.ts';
import { accelerator } from './foreign-accelerator.ts';
import { JETBRAINS_KEYBINDING_COMMANDS } from './keymap-commands.ts';
import type { KeymapCandidates, KeymapTally } from './keymap-reading.ts';
import { MAX_KEYMAP_ITEMS } from './limits.ts';
import { parseXml, type XmlElement } from './xml-document.ts';

/** Reads the actions of a keymap document. What can't be taken over is counted. */
export function parseJetBrains(text: string, platform: Platform, tally: KeymapTally): KeymapCandidates {
  const keymap = parseXml(text);
  const actions = keymap.children.filter(({ name }) => name === 'action');
  // This check comes before any counting, so a refused document leaves the tally as it was.
  if (keymap.name !== 'keymap' || actions.length > MAX_KEYMAP_ITEMS) {
    throw new Error(t('settings.keysImportInvalidXml'));
  }
  const candidates: KeymapCandidates = new Map();
  for (const { attributes, children } of actions) {
    const action = JETBRAINS_KEYBINDING_COMMANDS.get(attributes['id'] ?? '');
    if (!action) {
      tally.skippedUnknown += 1;
      continue;
    }
    // An action without children takes the keys away. One whose children are all skipped gives
    // null and stays out of the map, so the command keeps its present keys.
    const keys = children.length === 0 ? '' : firstShortcut(children, platform, tally);
    if (keys !== null) candidates.set(action, keys);
  }
  return candidates;
}

/** A command has one accelerator here, so that further shortcuts of an action are left out. */
function firstShortcut(shortcuts: readonly XmlElement[], platform: Platform, tally: KeymapTally): string | null {
  let selected: string | null = null;
  for (const { name, attributes } of shortcuts) {
    if (name !== 'keyboard-shortcut') {
      tally.skippedUnsupported += 1;
      continue;
    }
    if (attributes['second-keystroke']) {
      tally.skippedChord += 1;
      continue;
    }
    const keys = accelerator((attributes['first-keystroke'] ?? '').trim().split(/\s+/), platform);
    // An invalid shortcut counts as invalid even after one has been selected.
    if (keys === null) tally.skippedInvalid += 1;
    else if (selected === null) selected = keys;
    else tally.skippedUnsupported += 1;
  }
  return selected;
}
