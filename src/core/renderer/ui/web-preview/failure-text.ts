/*
 * Turns whatever was thrown into a translated sentence. The message is matched against a table of
 * code patterns; a miss falls back on the caller's own sentence or on the message itself.
 */
import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { t } from '#contracts/shared/i18n/translation.ts';

/**
 * The first match wins, so the exact `web_preview_count_budget` has to stand above the pattern
 * that takes any other `_budget` code.
 */
const SENTENCES: readonly (readonly [RegExp, MessageKey])[] = [
  [/^web_preview_url_invalid$/, 'webPreview.invalidAddress'],
  [/^web_preview_disabled$/, 'webPreview.switchedOff'],
  [/^web_preview_not_shared$/, 'ai.context.never'],
  [/^web_preview_operation_timeout$/, 'webPreview.timedOut'],
  [/^web_preview_context_stale$/, 'webPreview.stale'],
  [/^web_preview_count_budget$/, 'webPreview.tooMany'],
  [/^\w+(?:_budget|_too_large)$/, 'webPreview.tooLarge'],
  [
    /^(?:web_preview|task_ingress)_unavailable$|^\w+_(?:no_consumer|consumer_(?:unavailable|missing|denied))$/,
    'webPreview.noAgent',
  ],
  [/^\w+_ambiguous$/, 'webPreview.severalAgents'],
];

/** A sentence for the person, also where the failure is only a code. */
export function webPreviewFailureText(error: unknown, otherwise: MessageKey): string {
  // Null and undefined become an empty object here and so end in `otherwise`, as does a thrown
  // string, which has no `message`.
  const { message } = (error ?? {}) as { readonly message?: unknown };
  if (typeof message !== 'string' || message === '') return t(otherwise);
  const key = SENTENCES.find(([codes]) => codes.test(message))?.[1];
  if (key) return t(key);
  // One unbroken word is taken for a code and put in brackets after the sentence; a message with
  // spaces is shown as it is.
  return /^\w+$/.test(message) ? `${t(otherwise)} (${message})` : message;
}
