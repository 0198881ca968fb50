import { syntaxTree } from '@codemirror/language';
import { Prec, RangeSetBuilder } from '@codemirror/state';
import { Decoration, ViewPlugin, type DecorationSet, type EditorView, type ViewUpdate } from '@codemirror/view';
import { highlightTree } from '@lezer/highlight';
import { codeHighlighters } from './code-highlight.ts';
import { changedTree, type Tree } from './tree.ts';

const marks = new Map<string, Decoration>();

/**
 * Colours the code in view. The editor component's own extension passes every statement before the view with each key:
 * some milliseconds in the middle of a long text.
 */
class ViewColours {
  decorations: DecorationSet;
  #tree: Tree;
  #colouredTo: number;

  constructor(view: EditorView) {
    this.#tree = syntaxTree(view.state);
    this.#colouredTo = view.viewport.to;
    this.decorations = colour(view, this.#tree);
  }

  update({ changes, state, view, viewportChanged }: ViewUpdate): void {
    const tree = syntaxTree(state);
    const { to } = view.viewport;
    const colouredTo = changes.mapPos(this.#colouredTo, 1);
    // While the grammar is behind, the old colours are better than none.
    if (tree.length < to && tree.type === this.#tree.type && colouredTo >= to) {
      this.decorations = this.decorations.map(changes);
      this.#colouredTo = colouredTo;
    } else if (tree !== this.#tree || viewportChanged) {
      this.#tree = tree;
      this.#colouredTo = to;
      this.decorations = colour(view, tree);
    }
  }
}

export const codeColours = Prec.high(
  ViewPlugin.fromClass(ViewColours, { decorations: (colours) => colours.decorations }),
);

function colour(view: EditorView, tree: Tree): DecorationSet {
  const builder = new RangeSetBuilder<Decoration>();
  // Neighbours of one colour are one element: a thousand brackets in a row would take longer to lay out than a key may.
  let run = { from: 0, to: 0, classes: '' };
  const endRun = (): void => {
    if (run.to > run.from) builder.add(run.from, run.to, markOf(run.classes));
  };
  const put = (from: number, to: number, classes: string): void => {
    if (from === run.to && classes === run.classes) run.to = to;
    else {
      endRun();
      run = { from, to, classes };
    }
  };
  for (const { from, to } of view.visibleRanges) highlightTree(partOf(tree, from, to), codeHighlighters, put, from, to);
  endRun();
  return builder.finish();
}

function markOf(classes: string): Decoration {
  let mark = marks.get(classes);
  if (!mark) marks.set(classes, (mark = Decoration.mark({ class: classes })));
  return mark;
}

/** A tree with only those statements that lie in a range. Nodes without a name group them, and are passed by whole. */
function partOf(tree: Tree, from: number, to: number): Tree {
  const children: Array<Tree['children'][number]> = [];
  const positions: number[] = [];
  for (const [index, child] of tree.children.entries()) {
    const start = tree.positions[index]!;
    if (start >= to || start + child.length <= from) continue;
    children.push('children' in child && child.type.isAnonymous ? partOf(child, from - start, to - start) : child);
    positions.push(start);
  }
  return changedTree(tree, { children, positions });
}
