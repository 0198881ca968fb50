import { comparePositions } from '#contracts/shared/lsp/protocol.ts';
import type { LspDiagnostic } from '#contracts/shared/lsp/records.ts';

export type SeverityName = 'error' | 'warning' | 'info' | 'hint';

/** The worst first. */
export const SEVERITY_NAMES: readonly SeverityName[] = ['error', 'warning', 'info', 'hint'];
export const SEVERITY_RANK: Readonly<Record<SeverityName, number>> = { error: 0, warning: 1, info: 2, hint: 3 };

export interface DiagnosticCounts {
  errors: number;
  warnings: number;
  infos: number;
  hints: number;
}

const COUNTED_AS = { error: 'errors', warning: 'warnings', info: 'infos', hint: 'hints' } as const;

/** Without a known severity a finding is an error. */
export function severityName({ severity }: { readonly severity?: number | undefined }): SeverityName {
  return SEVERITY_NAMES[(severity ?? 1) - 1] ?? 'error';
}

const FADING_TAGS = { 1: 'unused', 2: 'outdated' } as const;
export type FadingName = (typeof FADING_TAGS)[keyof typeof FADING_TAGS];

/** How code shows that nobody uses, or that shall not be used any more. */
export function fadingName({ tags }: Pick<LspDiagnostic, 'tags'>): FadingName | undefined {
  return tags?.includes(1) ? FADING_TAGS[1] : tags?.includes(2) ? FADING_TAGS[2] : undefined;
}

/** A hint that says only that is seen in the text. It is no problem to list or to count. */
export function onlyFades(diagnostic: LspDiagnostic): boolean {
  return severityName(diagnostic) === 'hint' && fadingName(diagnostic) !== undefined;
}

export function emptyCounts(): DiagnosticCounts {
  return { errors: 0, warnings: 0, infos: 0, hints: 0 };
}

export function countDiagnostic(counts: DiagnosticCounts, diagnostic: LspDiagnostic): void {
  if (!onlyFades(diagnostic)) counts[COUNTED_AS[severityName(diagnostic)]] += 1;
}

export function addCounts(sum: DiagnosticCounts, counts: DiagnosticCounts, sign: 1 | -1): void {
  for (const name of Object.values(COUNTED_AS)) sum[name] += sign * counts[name];
}

/** By where they start; at one place the worst first. */
export function compareDiagnostics(first: LspDiagnostic, second: LspDiagnostic): number {
  return (
    comparePositions(first.range.start, second.range.start) ||
    SEVERITY_RANK[severityName(first)] - SEVERITY_RANK[severityName(second)]
  );
}
