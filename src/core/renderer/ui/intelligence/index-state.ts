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

/** The host's reason in the person's language; others say what a service or a file answered. */
export function semanticIndexReason(reason: string): string {
  const known = REASONS.get(reason);
  return known ? t(known) : reason;
}

export function semanticIndexStateText(state: SemanticIndexState): string {
  switch (state.kind) {
    case 'ready':
      return t(state.truncated ? 'ai.index.truncated' : 'ai.index.ready', {
        files: state.files,
        symbols: state.symbols,
      });
    case 'building':
      return t('ai.intent.building', { count: state.completed });
    case 'failed':
      return t('ai.index.failed', { reason: semanticIndexReason(state.reason) });
    case 'disabled':
      return semanticIndexReason(state.reason);
  }
}
