import { StateEffect, StateField, type EditorState } from '@codemirror/state';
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

const noLayers: readonly CodeLayer[] = [];
const replaceLayers = StateEffect.define<readonly CodeLayer[]>();

export const codeLayersField = StateField.define<readonly CodeLayer[]>({
  create: () => noLayers,
  update: (layers, { effects }) => effects.findLast((effect) => effect.is(replaceLayers))?.value ?? layers,
});

/** The same list for as long as nobody pushes another. */
export function codeLayersOf(state: EditorState): readonly CodeLayer[] {
  return state.field(codeLayersField, false) ?? noLayers;
}

export function codeLayersIn(view: EditorView): readonly CodeLayer[] {
  return codeLayersOf(view.state);
}

/** Replaces an editor's layers. False, and nothing happens, when it has the same ones or can't show any. */
export function pushCodeLayers(view: EditorView, layers: readonly CodeLayer[]): boolean {
  const current = view.state.field(codeLayersField, false);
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
