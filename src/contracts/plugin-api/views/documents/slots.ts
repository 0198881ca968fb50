/** The places that a tab view declares for texts which the host keeps for it. */
import { isContributionId } from '../../contracts/identity.ts';
import { asText } from '../../contracts/own.ts';
import { isRecord } from '../../workers/argument-primitives/primitives.ts';
import { listOf, oneOf, text, wholeNumber, type Tested } from '../../workers/argument-primitives/shapes.ts';
import { MAX_PLUGIN_DOCUMENT_LANGUAGE_LENGTH, PLUGIN_DOCUMENT_BUFFER_LIMITS as LIMITS } from './limits.ts';

export const isPluginDocumentLanguage = text(1, MAX_PLUGIN_DOCUMENT_LANGUAGE_LENGTH);
export const isPluginDocumentSize = wholeNumber(LIMITS.minSlotBytes, LIMITS.maxSlotBytes);
export const isPluginDocumentDirtyMode = oneOf('tracked', 'ephemeral');
export const isPluginDocumentRecoveryMode = oneOf('none', 'host-session');

export interface PluginDocumentSlot {
  readonly id: string;
  readonly languages: readonly string[];
  readonly defaultLanguage: string;
  readonly maxBytes: number;
  readonly dirty: Tested<typeof isPluginDocumentDirtyMode>;
  readonly recovery: Tested<typeof isPluginDocumentRecoveryMode>;
}

/**
 * Beyond the count, this puts every member through the language check, so the `defaultLanguage`
 * test below only ever compares with checked ids.
 */
const areLanguages = listOf(isPluginDocumentLanguage, 1, LIMITS.languages);

/**
 * Returns the first fault found as a sentence, or null for a sound slot. The id is checked first
 * because every later message quotes it.
 */
export function pluginDocumentSlotIssue(slot: unknown): string | null {
  if (!isRecord(slot)) return 'a document slot is an object';
  const { id, languages, defaultLanguage, maxBytes, dirty, recovery } = slot;
  if (!isContributionId(id)) return 'a slot needs a contribution id';
  if (!Array.isArray(languages) || languages.length === 0 || languages.length > LIMITS.languages) {
    return `slot ${id} declares 1 to ${LIMITS.languages} languages`;
  }
  if (!areLanguages(languages)) return `slot ${id} has no language id`;
  // A set keeps each language once, so ['sql', 'sql'] gives 1 < 2 and is refused.
  if (new Set(languages).size < languages.length) return `slot ${id} declares a language twice`;
  // `includes` compares strictly against checked ids, so a missing or non-string default fails
  // here too and needs no check of its own.
  if (!languages.includes(defaultLanguage)) return `slot ${id} defaults to an undeclared language`;
  if (!isPluginDocumentSize(maxBytes)) {
    return `slot ${id} asks for ${asText(maxBytes)} bytes, outside the declared range`;
  }
  if (!isPluginDocumentDirtyMode(dirty)) return `slot ${id} declares no dirty mode`;
  if (!isPluginDocumentRecoveryMode(recovery)) return `slot ${id} declares no recovery mode`;
  // Three of the four pairs pass: tracked text with host-session recovery, and ephemeral text with
  // either recovery mode.
  return dirty === 'tracked' && recovery === 'none' ? `slot ${id} tracks dirty text with no recovery` : null;
}

/**
 * An absent list is no fault, and neither is an empty one. The first faulty slot ends the check.
 */
export function pluginDocumentSlotsIssue(slots: unknown): string | null {
  if (slots === undefined) return null;
  if (!Array.isArray(slots)) return 'documentSlots is a list of slot declarations';
  if (slots.length > LIMITS.slotsPerTemplate) return `a template declares at most ${LIMITS.slotsPerTemplate} slots`;
  const seen = new Set<string>();
  for (const slot of slots) {
    const issue = pluginDocumentSlotIssue(slot);
    if (issue) return issue;
    // The cast holds because the slot has just passed its own check. Reading the id any earlier
    // could fail on a slot that is no object.
    const { id } = slot as PluginDocumentSlot;
    if (seen.has(id)) return `slot ${id} is declared twice`;
    seen.add(id);
  }
  return null;
}

/**
 * Absence is excluded here although the issue check accepts it, since the predicate promises
 * callers a list.
 */
export function isPluginDocumentSlots(slots: unknown): slots is readonly PluginDocumentSlot[] {
  return slots !== undefined && pluginDocumentSlotsIssue(slots) === null;
}
