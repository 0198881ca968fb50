/*
 * Turns the state of the semantic index into one sentence for the person, by mapping reason codes
 * to message keys and translating those. A disabled index is looked up in the settings' own table
 * first, then in the general one. A reason that neither table knows is shown as it came.
 */
import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { SEMANTIC_INDEX_REASONS, type SemanticIndexState } from '#contracts/shared/intelligence/semantic-index.ts';

const REASONS = new Map<string, MessageKey>([
  [SEMANTIC_INDEX_REASONS.unconfigured, 'ai.index.setUp'],
  [SEMANTIC_INDEX_REASONS.setUp, 'ai.index.setUp'],
  [SEMANTIC_INDEX_REASONS.consent, 'ai.index.needsConsent'],
  [SEMANTIC_INDEX_REASONS.insideProject, 'ai.index.insideProject'],
  [SEMANTIC_INDEX_REASONS.silent, 'ai.index.silent'],
  [SEMANTIC_INDEX_REASONS.keyMissing, 'ai.index.keyMissing'],
  [SEMANTIC_INDEX_REASONS.otherSize, 'ai.index.otherSize'],
]);

/** In the settings nobody is sent to the settings. */
const REASONS_IN_SETTINGS = new Map<string, MessageKey>([
  [SEMANTIC_INDEX_REASONS.unconfigured, 'ai.index.notSetUp'],
  [SEMANTIC_INDEX_REASONS.setUp, 'ai.index.notSetUp'],
  [SEMANTIC_INDEX_REASONS.consent, 'ai.index.notAllowed'],
]);

/** The host's reason in the person's language; others say what a service or a file answered. */
export function semanticIndexReason(reason: string): string {
  const known = REASONS.get(reason);
  // The tables hold keys, not texts, so the translation happens at each call.
  return known ? t(known) : reason;
}

/** For the settings. */
export function semanticIndexStateText(state: SemanticIndexState): string {
  switch (state.kind) {
    case 'ready':
      // A truncated index still counts as ready and gets the same two numbers, only with another
      // message.
      return t(state.truncated ? 'ai.index.truncated' : 'ai.index.ready', {
        files: state.files,
        symbols: state.symbols,
      });
    case 'building':
      return t('ai.intent.building', { count: state.completed });
    case 'failed':
      return t('ai.index.failed', { reason: semanticIndexReason(state.reason) });
    case 'disabled': {
      // `unconfigured` gives `ai.index.notSetUp` here, but `ai.index.setUp` through
      // `semanticIndexReason`, which a failed index uses directly.
      const known = REASONS_IN_SETTINGS.get(state.reason);
      return known ? t(known) : semanticIndexReason(state.reason);
    }
  }
}
