import { RangeSet, RangeValue, StateEffect, StateField, type EditorState, type Text } from '@codemirror/state';
import type { EditorView } from '@codemirror/view';
import { MAX_CODE_LAYERS, MAX_LAYER_ENTRIES } from './limits.ts';

export type CodeLayerKind = 'coverage' | 'cpu' | 'failure' | 'owner' | 'review' | 'churn';

export interface CodeLayerLines<Source = unknown> {
  /** First and last line, counted from one. The last may lie beyond the text's end. */
  readonly from: number;
  readonly to: number;
  /** From 0 to 1. */
  readonly intensity: number;
  readonly label: string;
  /** The provider's own; it gets it back when the person opens the marker. */
  readonly source: Source;
}

/** A measure of whole lines, such as how well tests cover them. */
export interface CodeLayer<Source = unknown> {
  readonly kind: CodeLayerKind;
  readonly legend: { readonly label: string; readonly minimum: number; readonly maximum: number };
  readonly lines: readonly CodeLayerLines<Source>[];
}

/** The theme's variable that colours each kind, in the text, the gutter, the legend and the minimap. */
export const CODE_LAYER_COLORS: Readonly<Record<CodeLayerKind, `--${string}`>> = {
  coverage: '--status-success',
  cpu: '--hl-tag',
  failure: '--status-error',
  owner: '--hl-link',
  review: '--hl-keyword',
  churn: '--hl-type',
};

/** The lines of one entry, as a stretch of text that moves with edits. */
export class LayerRun extends RangeValue {
  readonly kind: CodeLayerKind;
  readonly entry: CodeLayerLines;
  /** Its place among all entries of all layers. */
  readonly order: number;
  // An empty line is a run without length, and must outlast edits elsewhere.
  override startSide = -1;
  override endSide = 1;

  constructor(kind: CodeLayerKind, entry: CodeLayerLines, order: number) {
    super();
    this.kind = kind;
    this.entry = entry;
    this.order = order;
  }
}

interface PlacedLayers {
  readonly layers: readonly CodeLayer[];
  readonly runs: RangeSet<LayerRun>;
}

const noLayers: PlacedLayers = { layers: [], runs: RangeSet.empty };
const replaceLayers = StateEffect.define<readonly CodeLayer[]>();

export const codeLayersField = StateField.define<PlacedLayers>({
  create: () => noLayers,
  update(placed, { changes, docChanged, effects, newDoc }) {
    const layers = effects.findLast((effect) => effect.is(replaceLayers))?.value;
    if (layers) return { layers, runs: runsOf(layers, newDoc) };
    return docChanged && placed.runs.size > 0 ? { ...placed, runs: placed.runs.map(changes) } : placed;
  },
});

function runsOf(layers: readonly CodeLayer[], doc: Text): RangeSet<LayerRun> {
  const entries = layers.flatMap(({ kind, lines }) => lines.map((entry) => ({ kind, entry })));
  const runs = entries.map(({ kind, entry }, order) => {
    const { from } = doc.line(entry.from);
    return new LayerRun(kind, entry, order).range(from, doc.line(Math.min(entry.to, doc.lines)).to);
  });
  return RangeSet.of(runs, true);
}

/** The same list for as long as nobody pushes another. */
export function codeLayersOf(state: EditorState): readonly CodeLayer[] {
  return (state.field(codeLayersField, false) ?? noLayers).layers;
}

/** Where the text of each entry is now. */
export function layerRunsOf(state: EditorState): RangeSet<LayerRun> {
  return (state.field(codeLayersField, false) ?? noLayers).runs;
}

export function codeLayersIn(view: EditorView): readonly CodeLayer[] {
  return codeLayersOf(view.state);
}

/** Replaces an editor's layers. False, and nothing happens, when it has the same ones or can't show any. */
export function pushCodeLayers(view: EditorView, layers: readonly CodeLayer[]): boolean {
  const current = view.state.field(codeLayersField, false)?.layers;
  if (!current) return false;
  const lastLine = view.state.doc.lines;
  const bounded = layers.slice(0, MAX_CODE_LAYERS).map((layer) => ({
    ...layer,
    lines: layer.lines.slice(0, MAX_LAYER_ENTRIES).filter((entry) => isValid(entry, lastLine)),
  }));
  if (sameLayers(current, bounded)) return false;
  view.dispatch({ effects: replaceLayers.of(bounded) });
  return true;
}

function isValid({ from, to, intensity }: CodeLayerLines, lastLine: number): boolean {
  const hasLines = Number.isInteger(from) && Number.isInteger(to) && from >= 1 && from <= lastLine && to >= from;
  return hasLines && Number.isFinite(intensity) && intensity >= 0 && intensity <= 1;
}

function sameLayers(left: readonly CodeLayer[], right: readonly CodeLayer[]): boolean {
  return sameLists(
    left,
    right,
    (one, other) =>
      one.kind === other.kind &&
      one.legend.label === other.legend.label &&
      one.legend.minimum === other.legend.minimum &&
      one.legend.maximum === other.legend.maximum &&
      sameLists(one.lines, other.lines, sameEntry),
  );
}

function sameEntry(one: CodeLayerLines, other: CodeLayerLines): boolean {
  return (
    one.from === other.from &&
    one.to === other.to &&
    one.intensity === other.intensity &&
    one.label === other.label &&
    one.source === other.source
  );
}

function sameLists<Item>(
  left: readonly Item[],
  right: readonly Item[],
  same: (one: Item, other: Item) => boolean,
): boolean {
  return left.length === right.length && left.every((item, index) => same(item, right[index]!));
}
