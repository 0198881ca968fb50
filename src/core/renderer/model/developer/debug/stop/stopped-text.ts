/*
 * Turns the reason that a debug adapter gives for a stop into a translated status text.
 */
import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { t } from '#contracts/shared/i18n/translation.ts';

/** The reasons that debug adapters share. */
const REASONS = new Map<string, MessageKey>([
  ['step', 'debug.stopReasons.step'],
  ['breakpoint', 'debug.stopReasons.breakpoint'],
  ['exception', 'debug.stopReasons.exception'],
  ['pause', 'debug.stopReasons.pause'],
  ['entry', 'debug.stopReasons.entry'],
  ['goto', 'debug.stopReasons.goto'],
  ['function breakpoint', 'debug.stopReasons.functionBreakpoint'],
  ['data breakpoint', 'debug.stopReasons.dataBreakpoint'],
  ['instruction breakpoint', 'debug.stopReasons.instructionBreakpoint'],
]);

/** That a program stands, and why, if that is known. */
export function stoppedText(reason = ''): string {
  // Adapters may send reasons beyond this table; such a reason is shown untranslated, just as it
  // came.
  const key = REASONS.get(reason);
  // Without a reason the text can end in a colon, which is cut off together with the spaces after
  // it.
  return t('debug.stopped', { reason: key ? t(key) : reason }).replace(/:\s*$/, '');
}
