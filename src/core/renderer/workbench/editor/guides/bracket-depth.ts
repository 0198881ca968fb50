import { language, syntaxTree } from '@codemirror/language';
import type { EditorState } from '@codemirror/state';
import type { ViewUpdate } from '@codemirror/view';
import type { SyntaxTree } from '../base/syntax-nodes.ts';
import { CHECKPOINT_LINES } from './limits.ts';

/** The same index names both brackets of a kind. */
export const OPENERS = '([{';
export const CLOSERS = ')]}';

/** Told of a bracket: how many pairs lie around it, or -1 for a closer without an opener. */
export type BracketVisitor = (position: number, depth: number, unexpected: boolean) => void;

/** What the grammars call strings and comments, and other text in which a bracket is just a sign. */
const TEXT_NODE =
  /[sS]tring|[cC]omment|^(?:RegExp|Char|CharLiteral|CharacterLiteral|Rune|TextBlock|PropertyName|(?:JSX)?(?:Text|AttributeValue)|Cdata|Literal|QuotedLiteral|BlockLiteralContent|ParenthesizedContent)$/;

const textTypes = new WeakMap<SyntaxTree['type'], boolean>();

function isStringOrComment(type: SyntaxTree['type']): boolean {
  let isText = textTypes.get(type);
  if (isText === undefined) textTypes.set(type, (isText = TEXT_NODE.test(type.name)));
  return isText;
}

/** The strings and comments that touch a stretch, as start, end, start, end, …; without the code inside them. */
export function excludedRanges(tree: SyntaxTree, from: number, to: number): number[] {
  if (from >= tree.length) return [];
  const spans: Array<readonly [start: number, end: number]> = [];
  /** For each node around the walk: where its current run of text began, or null for code. */
  const runs: Array<number | null> = [];
  const close = (start: number, end: number): void => {
    if (end > start) spans.push([start, end]);
  };
  tree.iterate({
    from,
    to,
    enter(node) {
      const around = runs.at(-1) ?? null;
      if (around === null) {
        runs.push(isStringOrComment(node.type) ? node.from : null);
        return true;
      }
      if (!node.node.firstChild) return false;
      close(around, node.from);
      runs.push(null);
      return true;
    },
    leave(node) {
      const run = runs.pop() ?? null;
      if (run !== null) close(run, node.to);
      else if ((runs.at(-1) ?? null) !== null) runs[runs.length - 1] = node.to;
    },
  });
  return spans.sort((left, right) => left[0] - right[0]).flat();
}

/** Visits the brackets of a stretch that are code. Text that the grammar has not reached counts as code. */
export function forEachCodeBracket(
  state: EditorState,
  from: number,
  to: number,
  visit: (position: number, character: string) => void,
): void {
  if (to <= from) return;
  const spans = excludedRanges(syntaxTree(state), from, to);
  let span = 0;
  for (const found of state.doc.sliceString(from, to).matchAll(/[()[\]{}]/g)) {
    const position = from + found.index;
    while (span < spans.length && spans[span + 1]! <= position) span += 2;
    if (span >= spans.length || spans[span]! > position) visit(position, found[0]);
  }
}

/** The brackets that are open at `to`, outermost first, given those at `from`. A closer also ends what its pair left open. */
export function scanBrackets(
  state: EditorState,
  from: number,
  to: number,
  stack: string,
  visit?: BracketVisitor,
): string {
  let open = stack;
  forEachCodeBracket(state, from, to, (position, character) => {
    const kind = CLOSERS.indexOf(character);
    if (kind < 0) {
      visit?.(position, open.length, false);
      open += character;
      return;
    }
    const depth = open.lastIndexOf(OPENERS[kind]!);
    if (depth >= 0) open = open.slice(0, depth);
    visit?.(position, depth, depth < 0);
  });
  return open;
}

/** Knows the open brackets anywhere in one editor's text without reading all that comes before. It must see every update. */
export class BracketDepthIndex {
  /** Those at the start of every `CHECKPOINT_LINES`th line, from the first on and without a gap. */
  readonly #stacks = [''];

  get checkpoints(): number {
    return this.#stacks.length;
  }

  stackAt(state: EditorState, position: number): string {
    this.fill(state, position);
    const checkpoint = checkpointAt(state, position);
    return scanBrackets(state, startOf(state, checkpoint), position, this.#stacks[checkpoint]!);
  }

  /** Makes the checkpoints up to a position. False when `deadline`, a time of the page's clock, came first. */
  fill(state: EditorState, position: number, deadline = Number.POSITIVE_INFINITY): boolean {
    const wanted = checkpointAt(state, position);
    for (let last = this.#stacks.length - 1; last < wanted; last++) {
      this.#stacks.push(scanBrackets(state, startOf(state, last), startOf(state, last + 1), this.#stacks[last]!));
      if (last + 1 < wanted && performance.now() > deadline) return false;
    }
    return true;
  }

  /** Drops the checkpoints that an update made stale. Answers whether text, tree or language changed. */
  invalidate({ startState, state, changes }: Pick<ViewUpdate, 'startState' | 'state' | 'changes'>): boolean {
    let changedAt = startState.facet(language) === state.facet(language) ? Number.POSITIVE_INFINITY : 0;
    changes.iterChangedRanges((_oldFrom, _oldTo, from) => (changedAt = Math.min(changedAt, from)));
    const oldTree = syntaxTree(startState);
    const treeChanged = oldTree !== syntaxTree(state);
    if (treeChanged && oldTree.length < startState.doc.length) {
      changedAt = Math.min(changedAt, changes.mapPos(oldTree.length, -1));
    }
    if (changedAt === Number.POSITIVE_INFINITY) return treeChanged;
    this.#stacks.splice(checkpointAt(state, Math.min(changedAt, state.doc.length)) + 1);
    return true;
  }
}

/** Where the reading for a position begins once the checkpoints are made. */
export function checkpointBefore(state: EditorState, position: number): number {
  return startOf(state, checkpointAt(state, position));
}

function checkpointAt({ doc }: EditorState, position: number): number {
  return Math.floor((doc.lineAt(position).number - 1) / CHECKPOINT_LINES);
}

function startOf({ doc }: EditorState, checkpoint: number): number {
  return doc.line(checkpoint * CHECKPOINT_LINES + 1).from;
}
