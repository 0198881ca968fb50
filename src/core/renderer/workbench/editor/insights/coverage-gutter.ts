/*
 * Draws a column that shows which lines tests reach, and can offer a test for a line that none
 * reaches. A push puts the coverage into a state field; the field then carries the lines along
 * with edits, and the gutter makes its marks from it. The column sits in its slot only while there
 * is something to show. Assistant bindings are kept per view outside the editor state, so a change
 * in their answer needs a redraw of its own.
 */
import { Prec, StateEffect, StateField } from '@codemirror/state';
import { type EditorView, gutter, GutterMarker } from '@codemirror/view';
import { t } from '#contracts/shared/i18n/translation.ts';
import { element } from '../../../ui/kit/element.ts';
import { lineMoves } from '../base/text/moved-lines.ts';
import { CoverageLineIndex, type CoveredLine, retainedCoverageIndex } from './coverage-index.ts';
import { coverageSlot, fillSlot } from './gutter-slots.ts';
import { icon } from '../../../ui/kit/icon.ts';
import './insights.css';

export interface CoverageProjection {
  readonly state: 'current' | 'stale';
  readonly lines: readonly CoveredLine[];
}

/** An assistant's offer to write a test for a line that none reaches. */
export interface CoverageAiBinding {
  enabled(): boolean;
  offer(line: number, point: { readonly x: number; readonly y: number }): void;
}

interface GutterCoverage {
  readonly stale: boolean;
  /** As it was measured. */
  readonly source: CoverageLineIndex;
  /** Where its lines are now. */
  readonly index: CoverageLineIndex;
  /** How many of the lines lie within the document. */
  readonly count: number;
}

type CoverageKind = CoveredLine['status'] | 'stale';

const LABEL_KEYS = { covered: 'insights.covered', uncovered: 'insights.uncovered', stale: 'insights.stale' } as const;
const EMPTY = new CoverageLineIndex([]);
const NO_COVERAGE: GutterCoverage = Object.freeze({ stale: false, source: EMPTY, index: EMPTY, count: 0 });
const aiBindings = new WeakMap<EditorView, CoverageAiBinding>();
const setCoverage = StateEffect.define<GutterCoverage>();
/** The marks are made anew although the coverage is the same. */
const redraw = StateEffect.define();
const coverage = StateField.define<GutterCoverage>({
  create: () => NO_COVERAGE,
  update(value, transaction) {
    // The last pushed value wins and is taken as it is, without being moved by the same
    // transaction.
    const pushed = transaction.effects.findLast((effect) => effect.is(setCoverage));
    const lineNow = pushed || value.count === 0 ? null : lineMoves(transaction);
    // When no line moves, the very same object is returned. The gutter compares field values by
    // identity, so a fresh copy would make it renew its marks on each transaction.
    return pushed?.value ?? (lineNow ? movedCoverage(value, lineNow, transaction.newDoc.lines) : value);
  },
});

function movedCoverage(
  { stale, source, index, count }: GutterCoverage,
  lineNow: (line: number) => number | undefined,
  lastLine: number,
): GutterCoverage {
  const lines: CoveredLine[] = [];
  for (const covered of index.prefix(count)) {
    const line = lineNow(covered.line);
    if (line !== undefined && line > (lines.at(-1)?.line ?? 0)) lines.push({ ...covered, line });
  }
  const moved = new CoverageLineIndex(lines);
  // `source` stays the index that was pushed, which lets a later push of the same report be
  // recognised although the lines have moved.
  return { stale, source, index: moved, count: moved.countThrough(lastLine) };
}

function createCoverageMarkerElement(kind: CoverageKind, ai: boolean): HTMLElement {
  const label = t(ai ? 'insights.aiCover' : LABEL_KEYS[kind]);
  const classes = `cm-coverage-status cm-coverage-status-${kind}`;
  const attributes = { class: classes, role: 'img', title: label, 'aria-label': label, 'data-offer': ai };
  // A machine without a font for emoji has no glyph for the sparkle.
  return element('span', attributes, ai ? icon('sparkle') : kind === 'stale' ? '▏' : '▌');
}

class CoverageMarker extends GutterMarker {
  readonly kind: CoverageKind;
  readonly ai: boolean;

  constructor(kind: CoverageKind, ai = false) {
    super();
    this.kind = kind;
    this.ai = ai;
  }

  override eq(other: CoverageMarker): boolean {
    return other.kind === this.kind && other.ai === this.ai;
  }

  override toDOM(): Node {
    return createCoverageMarkerElement(this.kind, this.ai);
  }
}

class CoverageSpacer extends GutterMarker {
  override eq(): boolean {
    return true;
  }

  override toDOM(): Node {
    return element('span', { class: 'cm-coverage-spacer', 'aria-hidden': true }, '▌');
  }
}

function markerAt(view: EditorView, position: number): CoverageMarker | null {
  const { stale, index, count } = view.state.field(coverage);
  const found = count > 0 ? index.at(view.state.doc.lineAt(position).number) : undefined;
  if (!found) return null;
  // Stale coverage hides the status and returns before the offer is considered: only an uncovered
  // line of current coverage can carry it.
  if (stale) return new CoverageMarker('stale');
  return new CoverageMarker(found.status, found.status === 'uncovered' && aiBindings.get(view)?.enabled() === true);
}

const column = [
  coverage,
  Prec.high(
    gutter({
      class: 'cm-coverage-gutter',
      // The spacer gives the column its width from the start, even when no line in view has a
      // mark.
      initialSpacer: () => new CoverageSpacer(),
      lineMarker: (view, { from }) => markerAt(view, from),
      // In the transaction that installs the column, the start state has no such field yet.
      // Passing `false` gives undefined there, where a plain read would throw.
      lineMarkerChange: ({ startState, state, transactions }) =>
        startState.field(coverage, false) !== state.field(coverage) ||
        transactions.some(({ effects }) => effects.some((effect) => effect.is(redraw))),
      domEventHandlers: {
        contextmenu(view, { from }, event) {
          // The marker is worked out anew at the click, so the binding's present answer decides,
          // not the one from the last drawing. Returning false leaves the event to other handlers
          // and the usual menu.
          if (!(event instanceof MouseEvent) || !markerAt(view, from)?.ai) return false;
          event.preventDefault();
          event.stopPropagation();
          aiBindings.get(view)?.offer(view.state.doc.lineAt(from).number, { x: event.clientX, y: event.clientY });
          return true;
        },
      },
    }),
  ),
];

function sameCoverage(current: GutterCoverage, next: GutterCoverage): boolean {
  // Two empty coverages are the same whether stale or not, since neither draws a mark.
  if (current.count !== next.count || (next.count > 0 && current.stale !== next.stale)) return false;
  if (current.index === next.index) return true;
  return next.index.prefix(next.count).every(({ line, status }) => current.index.at(line)?.status === status);
}

/** Answers whether the editor's coverage changed. Null clears it. */
export function pushCoverageGutter(view: EditorView, projection: CoverageProjection | null): boolean {
  const { state } = view;
  // Undefined means that this editor was set up without the slot; a slot that is merely empty
  // gives an empty list.
  if (coverageSlot.get(state) === undefined) return false;
  const shown = state.field(coverage, false) ?? NO_COVERAGE;
  let next = NO_COVERAGE;
  if (projection) {
    // An index made earlier for this very array is found again, which keeps `source` identical
    // from push to push. Otherwise the array is copied, because the index freezes the one it gets.
    const source = retainedCoverageIndex(projection.lines) ?? new CoverageLineIndex([...projection.lines]);
    const stale = projection.state === 'stale';
    // Of a text that was edited since, the editor knows better where the lines are.
    const index = stale && source === shown.source ? shown.index : source;
    next = Object.freeze({ stale, source, index, count: index.countThrough(state.doc.lines) });
  }
  if (sameCoverage(shown, next)) return false;
  // Null takes the field away together with the column, so the next push starts from
  // `NO_COVERAGE`.
  fillSlot(view, coverageSlot, column, next.count > 0 ? setCoverage.of(next) : null);
  return true;
}

/** Shows that an editor's binding has another answer to `enabled` now. */
export function redrawCoverageGutter(view: EditorView): void {
  if (view.state.field(coverage, false)) view.dispatch({ effects: redraw.of(null) });
}

/** Answers what ends the binding. */
export function bindCoverageAi(view: EditorView, binding: CoverageAiBinding): () => void {
  aiBindings.set(view, binding);
  redrawCoverageGutter(view);
  return () => {
    // A newer binding may have taken this one's place, and ending the old one must not remove it.
    if (aiBindings.get(view) === binding) aiBindings.delete(view);
  };
}
