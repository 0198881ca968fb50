/*
 * Draws the hairlines of indentation as line decorations whose inline style hands a list of
 * background images and positions to the stylesheet. The plugin keeps the cursor's block and the
 * decorations for the lines in view; an update works out the block first, since building reads it,
 * and rebuilds only when something drawn could differ. Levels and blocks come from
 * indent-levels.ts, while finished decorations are kept in a map shared by all editors.
 */
import { RangeSetBuilder, type EditorState, type Extension } from '@codemirror/state';
import { Decoration, ViewPlugin, type DecorationSet, type EditorView, type ViewUpdate } from '@codemirror/view';
import type { EditorContext } from '../contract.ts';
import './guides.css';
import { activeIndentBlock, guideLevels, indentUnitColumns, type IndentBlock } from './indent-levels.ts';

/** The class of a line that has guides drawn behind it. */
export const GUIDE_CLASS = 'cm-vorn-guides';

const NO_GUIDE = -1;

/** Hairlines at each level of indentation; the one of the cursor's block is stronger. */
export function indentGuides({ settings }: EditorContext): Extension {
  return settings.guidesIndentation ? indentGuidePlugin : [];
}

/** A hairline as a background image. */
export function guideImage(color: string): string {
  return `linear-gradient(${color}, ${color})`;
}

/** The first and last line of each stretch in view. Stretches around a fold share a line; it goes to the first. */
export function visibleLineSpans({ visibleRanges, state }: EditorView): Array<readonly [first: number, last: number]> {
  const spans: Array<readonly [number, number]> = [];
  let covered = 0;
  for (const { from, to } of visibleRanges) {
    const first = Math.max(covered + 1, state.doc.lineAt(from).number);
    covered = state.doc.lineAt(to).number;
    if (first <= covered) spans.push([first, covered]);
  }
  return spans;
}

class IndentGuideView {
  decorations: DecorationSet;
  #block: IndentBlock | null;

  constructor(view: EditorView) {
    this.#block = activeIndentBlock(view.state);
    this.decorations = this.#build(view);
  }

  update({ startState, state, view, docChanged, selectionSet, viewportChanged }: ViewUpdate): void {
    const indentChanged =
      startState.tabSize !== state.tabSize || indentUnitColumns(startState) !== indentUnitColumns(state);
    const before = this.#block;
    // Moving along one line can't change the block, which depends on the cursor's line and not on
    // its column.
    if (docChanged || indentChanged || (selectionSet && cursorLine(startState) !== cursorLine(state))) {
      this.#block = activeIndentBlock(state);
    }
    // A block worked out anew is a new object even when nothing moved, so the two are compared by
    // value.
    if (docChanged || viewportChanged || indentChanged || !sameBlock(before, this.#block)) {
      this.decorations = this.#build(view);
    }
  }

  #build(view: EditorView): DecorationSet {
    const { doc, tabSize } = view.state;
    const unit = indentUnitColumns(view.state);
    const block = this.#block;
    const builder = new RangeSetBuilder<Decoration>();
    for (const [first, last] of visibleLineSpans(view)) {
      for (const [index, levels] of guideLevels(doc, first, last, tabSize, unit).entries()) {
        if (levels === 0) continue;
        const line = first + index;
        // A guide with index 2 exists only on lines with 3 levels or more.
        const isActive = block !== null && line >= block.from && line <= block.to && levels > block.guide;
        const { from } = doc.line(line);
        // The builder takes ranges in ascending order only, which the spans and the lines in them
        // keep.
        builder.add(from, from, guideDecoration(levels, isActive ? block.guide : NO_GUIDE, unit));
      }
    }
    return builder.finish();
  }
}

const indentGuidePlugin = ViewPlugin.fromClass(IndentGuideView, { decorations: (guides) => guides.decorations });

const decorations = new Map<string, Decoration>();

/**
 * With unit 4, levels 3 and active 1 the key is 4:3:1, the second image is the stronger one, and
 * the positions are 0ch, 4ch and 8ch.
 */
function guideDecoration(levels: number, active: number, unit: number): Decoration {
  const key = `${unit}:${levels}:${active}`;
  let decoration = decorations.get(key);
  if (decoration) return decoration;
  const guides = Array.from({ length: levels }, (_, index) => index);
  const images = guides.map((index) => guideImage(`var(--indent-guide${index === active ? '-active' : ''})`));
  const positions = guides.map((index) => `${index * unit}ch 0`);
  const style = `--indent-guides-image: ${images.join(', ')}; --indent-guides-position: ${positions.join(', ')}`;
  decoration = Decoration.line({ class: GUIDE_CLASS, attributes: { style } });
  decorations.set(key, decoration);
  return decoration;
}

function cursorLine({ doc, selection }: EditorState): number {
  return doc.lineAt(selection.main.head).number;
}

function sameBlock(one: IndentBlock | null, other: IndentBlock | null): boolean {
  return one?.guide === other?.guide && one?.from === other?.from && one?.to === other?.to;
}
