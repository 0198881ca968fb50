/*
 * Shows in the placeholder of a folded range how many lines it hides and whether errors or
 * warnings lie within. The editor prepares a summary from the state, and the placeholder is built
 * and painted from it. After edits or new diagnostics, the plugin reads fresh summaries in a
 * measure phase and repaints the existing elements in the write phase.
 */
import { foldedRanges } from '@codemirror/language';
import type { EditorState } from '@codemirror/state';
import { ViewPlugin, type EditorView } from '@codemirror/view';
import { t } from '#contracts/shared/i18n/translation.ts';
import { element } from '../../../ui/kit/element.ts';
import { diagnosticRanges } from '../base/text/diagnostic-ranges.ts';

/** What a folded range hides. */
export interface FoldSummary {
  readonly lines: number;
  readonly severity: 'error' | 'warning' | null;
}

interface Span {
  readonly from: number;
  readonly to: number;
}

export function foldSummary(state: EditorState, { from, to }: Span): FoldSummary {
  const severity = state.facet(diagnosticRanges)?.severity(from, to, true) ?? null;
  return {
    lines: state.doc.lineAt(to).number - state.doc.lineAt(from).number,
    severity: severity === 'error' || severity === 'warning' ? severity : null,
  };
}

/** The element that stands for a folded range; a click unfolds it. */
export function placeholderDOM(
  _view: EditorView,
  unfold: (event: Event) => void,
  prepared: FoldSummary | null,
): HTMLElement {
  const placeholder = element(
    'span',
    { class: 'cm-foldPlaceholder cm-fold-summary', onclick: unfold },
    element('span', { class: 'cm-fold-summary-dots' }, '⋯'),
    element('span', { class: 'cm-fold-summary-lines' }),
    element('span', { class: 'cm-fold-summary-marker', 'aria-hidden': true }, '●'),
  );
  paintSummary(placeholder, prepared ?? { lines: 0, severity: null });
  return placeholder;
}

function paintSummary(placeholder: HTMLElement, { lines, severity }: FoldSummary): void {
  // Relies on the order in which placeholderDOM adds the children: dots, count, marker.
  const [, count, marker] = placeholder.children as unknown as HTMLElement[];
  const countText = t('lspPresentation.foldedLines', { lines });
  const problem =
    severity === null
      ? ''
      : t(severity === 'error' ? 'lspPresentation.foldedErrors' : 'lspPresentation.foldedWarnings');
  const unfold = t('lspPresentation.unfold');
  placeholder.dataset['lines'] = String(lines);
  placeholder.dataset['severity'] = severity ?? '';
  placeholder.classList.toggle('cm-fold-summary-error', severity === 'error');
  placeholder.classList.toggle('cm-fold-summary-warning', severity === 'warning');
  placeholder.title = problem ? `${problem}\n${unfold}` : unfold;
  placeholder.setAttribute('aria-label', problem ? `${countText}. ${problem}` : countText);
  count!.textContent = countText;
  marker!.hidden = severity === null;
}

/** Keeps the placeholders in view true after edits and new diagnostics. */
export const foldSummaryRefresh = ViewPlugin.define((view) => {
  // Requests with the same key replace one another until the next measure, so a burst of updates
  // leads to one read. The function serves here only as a unique key.
  const measure = {
    key: foldSummary,
    read: () => readSummaries(view),
    write: (found: ReadonlyArray<readonly [HTMLElement, FoldSummary]>) => {
      for (const [placeholder, summary] of found) paintSummary(placeholder, summary);
    },
  };
  return {
    update({ docChanged, startState, state }) {
      // Facet values are compared by identity, so diagnostics count as new when the facet yields
      // another object.
      if (docChanged || startState.facet(diagnosticRanges) !== state.facet(diagnosticRanges)) {
        view.requestMeasure(measure);
      }
    },
  };
});

function readSummaries(view: EditorView): Array<readonly [HTMLElement, FoldSummary]> {
  const folded = foldedRanges(view.state);
  const found: Array<readonly [HTMLElement, FoldSummary]> = [];
  for (const placeholder of view.contentDOM.querySelectorAll<HTMLElement>('.cm-fold-summary')) {
    const offset = positionOf(view, placeholder);
    if (offset === null) continue;
    folded.between(offset, offset, (from, to) => {
      // Ranges that only touch the offset are reported too: with folds 2–5 and 5–9, the
      // placeholder at 5 belongs to the second. Returning false below ends the search after the
      // match.
      if (from !== offset) return;
      found.push([placeholder, foldSummary(view.state, { from, to })]);
      return false;
    });
  }
  return found;
}

/** Null for an element that the editor has just let go of. */
function positionOf(view: EditorView, target: HTMLElement): number | null {
  try {
    return view.posAtDOM(target);
  } catch {
    return null;
  }
}
