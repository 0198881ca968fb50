/** The stopped program's values beside the code, and the exception below its line. */
import { syntaxTree } from '@codemirror/language';
import { StateEffect, StateField, type EditorState, type Extension } from '@codemirror/state';
import { Decoration, EditorView, ViewPlugin, WidgetType, type DecorationSet, type ViewUpdate } from '@codemirror/view';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import type { DebugPresentation, ExceptionPresentation, InlineValue } from '../../../model/developer/debug/contract.ts';
import { element } from '../../../ui/kit/element.ts';
import { keepLineBlockFitted } from '../../../ui/kit/line-block.ts';
import { lineMoves } from '../base/text/moved-lines.ts';

/**
 * Grammars name their nodes differently, so the longer words match anywhere in a node name and in
 * any case, while `Name` and `ident` must be the whole of it. `PropertyName` doesn't match, which
 * keeps a property from showing the value of a variable with the same name.
 */
const IDENTIFIER_NODE = /VariableName|VariableDefinition|Identifier|^Name$|^ident$/i;
/**
 * Anchored at both ends: `FunctionDeclaration` matches, `FunctionType` does not.
 */
const FUNCTION_NODE =
  /^(?:Function(?:Declaration|Expression|Definition|Item|Decl|Literal)|ArrowFunction|Method(?:Declaration|Decl|Definition)|ConstructorDeclaration|LambdaExpression|ClosureExpression)$/;

type Tree = ReturnType<typeof syntaxTree>;

const setDebugPresentation = StateEffect.define<DebugPresentation | null>();

const presentation = StateField.define<DebugPresentation | null>({
  create: () => null,
  update(value, { effects }) {
    const effect = effects.findLast((each) => each.is(setDebugPresentation));
    // Null is a value of its own, meaning nothing to show, so the test is for the effect and not
    // for what it carries.
    return effect ? effect.value : value;
  },
});

/** Where the text of a line is now; 0 for nowhere. */
const followedLine = (lineOf: (shown: DebugPresentation) => number | undefined): StateField<number> =>
  StateField.define<number>({
    create: () => 0,
    update(line, transaction) {
      const pushed = transaction.effects.findLast((each) => each.is(setDebugPresentation));
      // A push starts again from the line it names; a null push, or one without such a line, gives
      // 0.
      if (pushed) return (pushed.value && lineOf(pushed.value)) ?? 0;
      const lineNow = line > 0 ? lineMoves(transaction) : null;
      return lineNow ? (lineNow(line) ?? 0) : line;
    },
  });

const exceptionLine = followedLine(({ exception }) => exception?.line);
const stoppedLine = followedLine(({ line }) => line);

/**
 * Identity is tried first to spare the serialising. The order of keys counts, so equal data built
 * in another order is taken as different.
 */
function isSameJson(left: unknown, right: unknown): boolean {
  return left === right || JSON.stringify(left) === JSON.stringify(right);
}

class ValueWidget extends WidgetType {
  readonly values: readonly InlineValue[];

  constructor(values: readonly InlineValue[]) {
    super();
    this.values = values;
  }

  /**
   * Decorations are rebuilt on scrolling and typing; equal widgets let CodeMirror keep the
   * elements already on the page.
   */
  override eq(other: ValueWidget): boolean {
    return isSameJson(this.values, other.values);
  }

  override toDOM(): HTMLElement {
    const values = this.values.map(({ name, value, changed }) =>
      element('span', { class: changed ? 'cm-debug-value changed' : 'cm-debug-value' }, `${name} = ${value}`),
    );
    return element('span', { class: 'cm-debug-values' }, ...values);
  }
}

/** A stack trace reads better in its own lines than as one JSON text. */
function readableDetails(details: string): string {
  // Expects JSON text, as parsing throws on anything else. Details that are no record are shown
  // unchanged, and an empty record gives an empty string.
  const parsed: unknown = JSON.parse(details);
  if (!isPlainRecord(parsed)) return details;
  const { stackTrace, ...others } = parsed;
  if (typeof stackTrace !== 'string') return Object.keys(parsed).length > 0 ? details : '';
  // The trace comes first, without the indentation before "at", then the remaining fields as JSON.
  // A trace of "Error" and "    at f" with a `code` of 1 becomes "Error", "at f" and an indented
  // record that holds only `code`.
  return [
    stackTrace.replace(/^ +(?=at )/gm, '').trimEnd(),
    ...(Object.keys(others).length > 0 ? [JSON.stringify(others, null, 2)] : []),
  ].join('\n');
}

const EXCEPTION_ROOM = { rightMargin: 12, mostWidth: 900 };
/**
 * Kept by element and not in the widget: CodeMirror may reuse the element for an equal widget, so
 * the instance asked to destroy it need not be the one that made it.
 */
const exceptionSizes = new WeakMap<HTMLElement, ResizeObserver>();

class ExceptionWidget extends WidgetType {
  readonly exception: ExceptionPresentation;

  constructor(exception: ExceptionPresentation) {
    super();
    this.exception = exception;
  }

  override eq(other: ExceptionWidget): boolean {
    return isSameJson(this.exception, other.exception);
  }

  override toDOM(view: EditorView): HTMLElement {
    const { title, description } = this.exception;
    const details = readableDetails(this.exception.details);
    // Opening or closing the block changes its height, so the view has to measure again or its
    // idea of the line positions would be off.
    const block = element(
      'details',
      { class: 'v-section cm-debug-exception', open: true, ontoggle: () => view.requestMeasure() },
      element('summary', {}, title),
      description && element('p', {}, description),
      details && element('pre', {}, details),
    );
    const row = element('div', { class: 'cm-debug-exception-row' }, block);
    exceptionSizes.set(row, keepLineBlockFitted(view, block, EXCEPTION_ROOM));
    return row;
  }

  override destroy(row: HTMLElement): void {
    exceptionSizes.get(row)?.disconnect();
  }

  /**
   * True makes the editor ignore events inside the block, so the browser handles folding it and
   * selecting its text.
   */
  override ignoreEvent(): boolean {
    return true;
  }
}

/** The innermost function around the line at which the program stands, or all the text: elsewhere a name means another. */
function stoppedFunction(state: EditorState): { readonly from: number; readonly to: number } {
  const line = state.field(stoppedLine);
  if (line < 1 || line > state.doc.lines) return { from: 0, to: state.doc.length };
  const { from, text } = state.doc.line(line);
  // Looks from the first character that isn't blank, as the indentation may belong to an outer
  // node. For "    return x;" the offset is 4; on a blank line the search finds the line's end.
  // The loop then climbs to the nearest function.
  let node: ReturnType<Tree['resolveInner']> | null = syntaxTree(state).resolveInner(from + text.search(/\S|$/), 1);
  while (node && !FUNCTION_NODE.test(node.name)) node = node.parent;
  return node ?? { from: 0, to: state.doc.length };
}

function valueDecorations({ state, visibleRanges }: EditorView): DecorationSet {
  // Without a presentation the map is empty. If a name occurs twice among the values, the later
  // one wins.
  const values = new Map(state.field(presentation)?.values.map((value) => [value.name, value]));
  if (values.size === 0) return Decoration.none;
  // Keyed by the position of the line's end, where the widget goes. The set keeps a value once per
  // line, in order of appearance: `a = a + b` shows `a` and `b` once each.
  const byLineEnd = new Map<number, Set<InlineValue>>();
  const stopped = stoppedFunction(state);
  for (const range of visibleRanges) {
    syntaxTree(state).iterate({
      from: Math.max(range.from, stopped.from),
      to: Math.min(range.to, stopped.to),
      enter({ name, from, to }) {
        // Skips functions nested in the stopped one, where a name may mean something else. With
        // the stop in 100–500, a function at 200–300 is skipped, while the stopped function itself
        // and one around it at 0–900 are entered. For a stop outside functions the range is the
        // whole text, so function bodies are passed over.
        if (FUNCTION_NODE.test(name) && (from > stopped.from || to < stopped.to)) return false;
        const value = IDENTIFIER_NODE.test(name) ? values.get(state.sliceDoc(from, to)) : undefined;
        if (!value) return undefined;
        const end = state.doc.lineAt(from).to;
        byLineEnd.set(end, (byLineEnd.get(end) ?? new Set<InlineValue>()).add(value));
        return undefined;
      },
    });
  }
  const widgets = [...byLineEnd].map(([end, ofLine]) =>
    Decoration.widget({ widget: new ValueWidget([...ofLine]), side: 1 }).range(end),
  );
  return Decoration.set(widgets, true);
}

function exceptionDecorations(state: EditorState): DecorationSet {
  const exception = state.field(presentation)?.exception;
  const line = state.field(exceptionLine);
  if (!exception || line < 1 || line > state.doc.lines) return Decoration.none;
  // Side 2 puts the block after the inline values, which have side 1 at the same position.
  const widget = Decoration.widget({ widget: new ExceptionWidget(exception), side: 2, block: true });
  return Decoration.set(widget.range(state.doc.line(line).to));
}

const inlineValues = ViewPlugin.fromClass(
  class {
    decorations = Decoration.none;

    update({ view, state, startState, docChanged, viewportChanged }: ViewUpdate): void {
      const isOther = state.field(presentation) !== startState.field(presentation);
      // With nothing shown before or after, there is nothing to compute; a change to null still
      // goes on, to clear the old values.
      if (!isOther && state.field(presentation) === null) return;
      // The grammar of a file that the stop has just opened comes later than the values.
      if (isOther || docChanged || viewportChanged || syntaxTree(state) !== syntaxTree(startState))
        this.decorations = valueDecorations(view);
    }
  },
  { decorations: (plugin) => plugin.decorations },
);

/**
 * The exception is computed from the state, since CodeMirror doesn't accept block decorations from
 * a view plugin. The inline values come from a plugin because they depend on the visible ranges.
 */
const extension = [
  presentation,
  exceptionLine,
  stoppedLine,
  inlineValues,
  EditorView.decorations.compute([presentation, 'doc'], exceptionDecorations),
];

export function debugPresentationExtension(): Extension {
  return extension;
}

export function pushDebugPresentation(view: EditorView, value: DebugPresentation | undefined): void {
  // Undefined means that the editor lacks this extension and is left alone; null means that it has
  // it and shows nothing.
  const shown = view.state.field(presentation, false);
  if (shown !== undefined && !isSameJson(shown, value ?? null))
    view.dispatch({ effects: setDebugPresentation.of(value ?? null) });
}
