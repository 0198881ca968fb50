import { Facet } from '@codemirror/state';

export type DiagnosticSeverity = 'error' | 'warning' | 'info' | 'hint';

/** The diagnostics of an editor's text. A new value stands for changed diagnostics. */
export interface DiagnosticRanges {
  /** The worst severity in a span; strictly, only of diagnostics that share text with it. */
  severity(from: number, to: number, strict: boolean): DiagnosticSeverity | null;
  /** Where a diagnostic begins now; undefined for one that is not there, or not any more. */
  placeOf(diagnostic: object): number | undefined;
}

/** Where language features put an editor's diagnostics; null without any. */
export const diagnosticRanges = Facet.define<DiagnosticRanges, DiagnosticRanges | null>({
  combine: (values) => values[0] ?? null,
});
