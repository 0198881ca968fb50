/*
 * Draws breakpoints in a gutter and marks the line at which the debugger stands. The store owns
 * the breakpoints; the editor state has only the copy that `pushBreakpoints` sends in. Gestures go
 * the other way, from the gutter to the store, and show up here with the next push. When the text
 * changes, a listener moves the lines in the store, while the state field itself follows the line
 * of the stop.
 */
import { Prec, RangeSet, StateEffect, StateField, type EditorState, type Extension } from '@codemirror/state';
import { Decoration, EditorView, gutter, gutterLineClass, GutterMarker } from '@codemirror/view';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { Breakpoint, BreakpointStore } from '../../../model/developer/debug/breakpoints/breakpoint-store.ts';
import { element } from '../../../ui/kit/element.ts';
import type { MenuCommand } from '../../../ui/menus/context-menu.ts';
import { externalRevision, restoredDraft } from '../base/editor-document.ts';
import { lineAfterEdit, lineMoves } from '../base/text/moved-lines.ts';
import './debugging.css';

interface EditorBreakpoints {
  readonly lines: readonly Breakpoint[];
  /** Where the debugger has stopped; 0 for nowhere in this file. */
  readonly activeLine: number;
}

const setBreakpoints = StateEffect.define<EditorBreakpoints>();

/**
 * `pushed` stays exactly as it was sent, so that the next push can be compared with it; only
 * `activeNow` drifts with the edits.
 */
interface ShownBreakpoints {
  readonly pushed: EditorBreakpoints;
  /** Where the active line's text is since the debugger stopped there; 0 for nowhere. */
  readonly activeNow: number;
}

const breakpointState = StateField.define<ShownBreakpoints>({
  create: () => ({ pushed: { lines: [], activeLine: 0 }, activeNow: 0 }),
  update(value, transaction) {
    const lineNow = value.activeNow > 0 ? lineMoves(transaction) : null;
    // A line whose text is gone becomes 0 and is no longer followed; the mark returns only with a
    // push that names another line.
    const activeNow = lineNow ? (lineNow(value.activeNow) ?? 0) : value.activeNow;
    const pushed = transaction.effects.findLast((effect) => effect.is(setBreakpoints))?.value;
    if (pushed) {
      const isSameStop = pushed.activeLine === value.pushed.activeLine;
      return { pushed, activeNow: isSameStop ? activeNow : pushed.activeLine };
    }
    // Returns the same object if nothing moved, because the gutter and the computed decorations
    // take a new object for a change.
    return activeNow === value.activeNow ? value : { ...value, activeNow };
  },
});

class BreakpointMarker extends GutterMarker {
  readonly variant: 'on' | 'unverified' | 'off';

  constructor(variant: BreakpointMarker['variant']) {
    super();
    this.variant = variant;
  }

  /**
   * Lets CodeMirror keep the element in the gutter when an equal marker is made anew.
   */
  override eq(other: BreakpointMarker): boolean {
    return other.variant === this.variant;
  }

  override toDOM(): Node {
    return element('span', { class: `cm-breakpoint cm-breakpoint-${this.variant}` }, '●');
  }
}

class ActiveLineMarker extends GutterMarker {
  override elementClass = 'cm-debug-line';
}

const activeLineMarker = new ActiveLineMarker();
const activeLineDecoration = Decoration.line({ class: 'cm-debug-line' });

/** One position, or none. */
function activeLineStart(state: EditorState): readonly number[] {
  const { activeNow } = state.field(breakpointState);
  // `doc.line` throws for a number outside the document, and a pushed line may lie beyond its end,
  // so such a line gets no mark.
  return activeNow >= 1 && activeNow <= state.doc.lines ? [state.doc.line(activeNow).from] : [];
}

export interface BreakpointGestures {
  readonly onToggle: (line: number) => void;
  readonly onContextMenu?: (line: number, x: number, y: number) => void;
}

/** The first column of an editor, and the mark of the line at which the debugger stands. */
export function breakpointExtension({ onToggle, onContextMenu }: BreakpointGestures): Extension {
  const column = gutter({
    class: 'cm-breakpoint-gutter',
    renderEmptyElements: true,
    lineMarker({ state }, { from }) {
      const { lines } = state.field(breakpointState).pushed;
      const line = lines.length > 0 ? state.doc.lineAt(from).number : 0;
      const breakpoint = lines.find((each) => each.line === line);
      if (!breakpoint) return null;
      // Disabled wins over unverified. Below, only an explicit false counts as unverified; a
      // breakpoint with no answer yet is shown as on.
      if (!breakpoint.enabled) return new BreakpointMarker('off');
      return new BreakpointMarker(breakpoint.verified === false ? 'unverified' : 'on');
    },
    lineMarkerChange: ({ startState, state }) => startState.field(breakpointState) !== state.field(breakpointState),
    domEventHandlers: {
      mousedown({ state }, { from }, event) {
        // False leaves other buttons to other handlers, so a right click still leads to the
        // context menu.
        if ((event as MouseEvent).button !== 0) return false;
        onToggle(state.doc.lineAt(from).number);
        return true;
      },
      contextmenu({ state }, { from }, event) {
        if (!onContextMenu) return false;
        const { clientX, clientY } = event as MouseEvent;
        // Keeps listeners further up the page from answering the same click with a menu of their
        // own. Returning true then suppresses the browser's menu.
        event.stopPropagation();
        onContextMenu(state.doc.lineAt(from).number, clientX, clientY);
        return true;
      },
    },
  });
  return [
    breakpointState,
    EditorView.decorations.compute([breakpointState, 'doc'], (state) =>
      Decoration.set(activeLineStart(state).map((from) => activeLineDecoration.range(from))),
    ),
    gutterLineClass.compute([breakpointState, 'doc'], (state) =>
      RangeSet.of(activeLineStart(state).map((from) => activeLineMarker.range(from))),
    ),
    Prec.high(column),
  ];
}

type EditBreakpoint = (filePath: string, line: number) => void;

export interface BreakpointBinding {
  readonly store: BreakpointStore;
  /** Asked at each gesture: files are renamed. */
  readonly filePath: () => string | null;
  readonly showContextMenu: (x: number, y: number, items: readonly MenuCommand[]) => void;
  readonly editBreakpoint?: EditBreakpoint | undefined;
}

export function breakpointGutterFor({
  store,
  filePath,
  showContextMenu,
  editBreakpoint,
}: BreakpointBinding): Extension {
  const followEdits = EditorView.updateListener.of(({ docChanged, changes, startState, state, transactions }) => {
    // The path is asked for only if the text changed, so plain cursor moves cost nothing here.
    const path = docChanged ? filePath() : null;
    if (path === null || store.for(path).length === 0) return;
    // A restored draft changes the text but leaves the stored lines as they are.
    if (transactions.some((each) => each.annotation(restoredDraft))) return;
    store.move(path, (line) => lineAfterEdit(line, changes, startState.doc, state.doc));
    // An external change came from outside the editor. `saved` has to follow `move`, so that it
    // applies to the lines as they are after the change.
    if (transactions.some((each) => each.annotation(externalRevision))) store.saved(path);
  });
  const gutterOfFile = breakpointExtension({
    onToggle(line) {
      const path = filePath();
      if (path !== null) store.toggle(path, line);
    },
    onContextMenu(line, x, y) {
      const path = filePath();
      if (path !== null) showContextMenu(x, y, breakpointMenuItems(store, path, line, editBreakpoint));
    },
  });
  return [gutterOfFile, followEdits];
}

export function breakpointMenuItems(
  store: BreakpointStore,
  filePath: string,
  line: number,
  editBreakpoint?: EditBreakpoint,
): readonly MenuCommand[] {
  const breakpoint = store.at(filePath, line);
  const label = t(breakpoint ? 'debug.breakpointEdit' : 'debug.breakpointAddConditional');
  // Without an edit callback the entry is left out, and the menu consists of the other items
  // alone.
  const edit = editBreakpoint ? [{ label, action: () => editBreakpoint(filePath, line) }] : [];
  if (!breakpoint)
    return [{ label: t('debug.breakpointAdd'), action: () => void store.toggle(filePath, line) }, ...edit];
  // Read when the menu is built, so the action does what its label said even if the breakpoint was
  // switched meanwhile.
  const { enabled } = breakpoint;
  return [
    ...edit,
    {
      label: t(enabled ? 'debug.breakpointDisable' : 'debug.breakpointEnable'),
      action: () => void store.setEnabled(filePath, line, !enabled),
    },
    { label: t('debug.breakpointRemoveAction'), action: () => store.remove(filePath, line) },
  ];
}

/** An editor without the gutter, or one that shows this already, is left alone. */
export function pushBreakpoints(view: EditorView, lines: readonly Breakpoint[], activeLine = 0): void {
  const shown = view.state.field(breakpointState, false)?.pushed;
  const wanted = { lines, activeLine };
  // Compared by content, since a caller may pass a new array with the same breakpoints. The
  // comparison is with what was last pushed, not with `activeNow`, so a stop line moved by typing
  // doesn't count as a difference.
  if (shown && JSON.stringify(shown) !== JSON.stringify(wanted)) view.dispatch({ effects: setBreakpoints.of(wanted) });
}
