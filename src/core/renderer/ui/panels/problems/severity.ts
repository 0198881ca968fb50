/*
 * Gives severities their glyphs and words the counts of problems for the summary line.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import type { SeverityName } from '../../../model/diagnostics/severity.ts';
import type { ProblemCounts } from './contract.ts';

export { severityName, type SeverityName } from '../../../model/diagnostics/severity.ts';

export const SEVERITY_GLYPHS: Readonly<Record<SeverityName, string>> = {
  error: '●',
  warning: '▲',
  info: '■',
  hint: '•',
};

/** "1 error, 2 warnings": what there is none of is left out. */
export function describeCounts({ errors, warnings, infos = 0, hints = 0 }: ProblemCounts): string {
  // Infos and hints are told as one number: 1 info and 2 hints count as 3 notes. Either may be
  // missing and is then zero.
  const notes = infos + hints;
  return [
    errors > 0 && t('problems.errors', { count: errors }),
    warnings > 0 && t('problems.warnings', { count: warnings }),
    notes > 0 && t('problems.notes', { count: notes }),
  ]
    .filter(Boolean)
    .join(', ');
}
