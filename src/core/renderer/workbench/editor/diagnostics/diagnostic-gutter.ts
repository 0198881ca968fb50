import { Facet, type Extension, type RangeSet } from '@codemirror/state';
import { gutter, GutterMarker } from '@codemirror/view';
import type { SeverityName } from '../../../model/diagnostics/severity.ts';
import { element } from '../../../ui/kit/element.ts';
import { editorDiagnosticsField } from './editor-diagnostics.ts';

const GLYPHS: Readonly<Record<SeverityName, string>> = { error: '●', warning: '▲', info: '·', hint: '·' };

export class DiagnosticGutterMarker extends GutterMarker {
  readonly severity: SeverityName;

  constructor(severity: SeverityName) {
    super();
    this.severity = severity;
  }

  override eq(other: DiagnosticGutterMarker): boolean {
    return other.severity === this.severity;
  }

  override toDOM(): Node {
    return element('span', { class: `cm-lsp-gutter-marker cm-lsp-gutter-${this.severity}` }, GLYPHS[this.severity]);
  }
}

/** Markers that stand in the place of a line's severity, so that they need no column of their own. */
export const diagnosticGutterGuests = Facet.define<RangeSet<GutterMarker>>();

/** The worst finding of each line, beside its number. */
export const diagnosticGutter: Extension = gutter({
  class: 'cm-lsp-diagnostic-gutter',
  markers: (view) => view.state.facet(diagnosticGutterGuests),
  lineMarker({ state }, line, others) {
    // Markers that only colour the line, as the cursor's does, draw nothing.
    const isTaken = others.some((marker) => marker.toDOM !== undefined);
    const severity = !isTaken && state.field(editorDiagnosticsField).severity(line.from, line.to);
    return severity ? new DiagnosticGutterMarker(severity) : null;
  },
  lineMarkerChange: ({ startState, state }) =>
    startState.field(editorDiagnosticsField) !== state.field(editorDiagnosticsField),
});
