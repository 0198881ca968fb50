import { t } from '#contracts/shared/i18n/translation.ts';
import type { FindResult } from './folder-searches.ts';

/** What a search came to, in one sentence: its error, or how much it found and what it left out. */
export function describeResult({ merged, model }: FindResult): string {
  const { error = '', errorCode, hits, truncated, skippedLargeFiles } = merged;
  if (errorCode === 'invalid_pattern') {
    return t('findInFiles.badPattern', { error: error.replace(/^Invalid regular expression: \/.*\/\w*: /s, '') });
  }
  if (errorCode !== undefined) return t('findInFiles.searchFailed', { error });
  const summary =
    hits.length === 0
      ? t('findInFiles.noResults')
      : truncated
        ? t('findInFiles.truncated', { hits: hits.length })
        : t('findInFiles.results', { hits: hits.length, files: model.groups.length });
  if (skippedLargeFiles === undefined) return summary;
  return `${summary} · ${t('findInFiles.skippedLargeFiles', { files: skippedLargeFiles })}`;
}
