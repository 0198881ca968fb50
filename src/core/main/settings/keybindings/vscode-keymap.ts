/*
 * Turns the text of a VS Code keybindings file into a map from commands to accelerators. The text
 * is parsed as JSON after its comments are stripped, and the rules are then taken in file order.
 * Each rule sets a command's keys, marks them for removal or adds to one count of the caller's
 * tally.
 */
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { stripJsonComments } from '#contracts/shared/json/comments.ts';
import type { Platform } from '#contracts/shared/settings/accelerators.ts';
import type { MenuAction } from '#core/shared/settings/commands.ts';
import { accelerator } from './foreign-accelerator.ts';
import { VSCODE_KEYBINDING_COMMANDS } from './keymap-commands.ts';
import type { KeymapCandidates, KeymapTally } from './keymap-reading.ts';
import { MAX_KEYMAP_ITEMS } from './limits.ts';

/** Reads the rules of a "keybindings.json". What can't be taken over is counted. */
export function parseVscode(text: string, platform: Platform, tally: KeymapTally): KeymapCandidates {
  const candidates: KeymapCandidates = new Map();
  // Removals wait until all rules are read, so a rule that gives keys wins wherever it stands.
  const removed = new Set<MenuAction>();
  for (const rule of keymapRules(text)) {
    if (!isPlainRecord(rule) || typeof rule['command'] !== 'string' || typeof rule['key'] !== 'string') {
      tally.skippedInvalid += 1;
      continue;
    }
    const { command, key, when } = rule as { command: string; key: string; when?: unknown };
    const isRemoval = command.startsWith('-');
    const action = VSCODE_KEYBINDING_COMMANDS.get(isRemoval ? command.slice(1) : command);
    const strokes = key.trim().split(/\s+/);
    // The order of these checks decides which count a rule falls under. A removal comes before the
    // test for several strokes, so its key is never looked at.
    if (!action) tally.skippedUnknown += 1;
    else if (typeof when === 'string' && when.trim() !== '') tally.skippedConditional += 1;
    else if (isRemoval) removed.add(action);
    else if (strokes.length > 1) tally.skippedChord += 1;
    else {
      const keys = accelerator(strokeParts(strokes[0] ?? ''), platform);
      // A later valid rule for the same command replaces the earlier one; an invalid one leaves it
      // in place.
      if (keys === null) tally.skippedInvalid += 1;
      else candidates.set(action, keys);
    }
  }
  for (const action of removed) if (!candidates.has(action)) candidates.set(action, '');
  return candidates;
}

function strokeParts(stroke: string): readonly string[] {
  return stroke.split('+');
}

function keymapRules(text: string): readonly unknown[] {
  let value: unknown;
  try {
    value = JSON.parse(stripJsonComments(text));
  } catch (error) {
    throw new Error(t('settings.keysImportInvalidJson', { reason: (error as Error).message }), { cause: error });
  }
  // A value that is no list and a list beyond the limit fail with the same message.
  if (Array.isArray(value) && value.length <= MAX_KEYMAP_ITEMS) return value;
  throw new Error(t('settings.keysImportInvalidJson', { reason: t('settings.keysImportInvalidShape') }));
}
