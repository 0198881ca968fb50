/** The column of an editor that marks where tests start. */
import { type Extension, Prec, StateEffect, StateField } from '@codemirror/state';
import { type EditorView, gutter, GutterMarker } from '@codemirror/view';
import type { TestStatus } from '#contracts/shared/developer/test/results.ts';
import { currentLanguage, t } from '#contracts/shared/i18n/translation.ts';
import { element } from '../../../ui/kit/element.ts';
import type { MenuEntry } from '../../../ui/menus/context-menu.ts';
import './test-gutter.css';

/**
 * `ready` is for a line where a test may start but which has no result.
 */
export type TestGutterStatus = TestStatus | 'ready';

export interface TestGutterLine {
  readonly line: number;
  readonly status: TestGutterStatus;
}

export interface TestGutterOptions {
  readonly runCursor: (line: number) => void;
  readonly showMenu?: (line: number, x: number, y: number) => void;
}

/**
 * `lines` and `byLine` hold the same marks: the list is what readers get, the map serves the
 * lookup for each drawn line.
 */
interface GutterState {
  readonly revision: string | null;
  readonly lines: readonly TestGutterLine[];
  readonly byLine: ReadonlyMap<number, TestGutterStatus>;
}

const GLYPHS = { ready: '▷', passed: '✓', skipped: '○', failed: '×', errored: '×' };
const GUTTER_LABEL_KEYS = {
  ready: 'tests.runTest',
  passed: 'tests.nodeStatus.passed',
  skipped: 'tests.nodeStatus.skipped',
  failed: 'tests.nodeStatus.failed',
  errored: 'tests.nodeStatus.errored',
} as const;
/**
 * One shared object, so that a comparison by identity can tell that there were no marks and still
 * are none.
 */
const EMPTY: GutterState = Object.freeze({ revision: null, lines: Object.freeze([]), byLine: new Map() });

const setGutterState = StateEffect.define<GutterState>();
const gutterState = StateField.define<GutterState>({
  create: () => EMPTY,
  // The last effect wins, even in a transaction that also edits the text. An edit without one
  // empties the marks, since their line numbers may no longer fit. Otherwise the same object
  // stays, which the identity checks below rely on.
  update: (state, { effects, docChanged }) =>
    effects.findLast((effect) => effect.is(setGutterState))?.value ?? (docChanged ? EMPTY : state),
});

class TestStatusMarker extends GutterMarker {
  readonly status: TestGutterStatus;
  /**
   * Read when the marker is made, so that after a change of language a new marker differs from the
   * old one and its label is drawn again.
   */
  readonly language = currentLanguage();

  constructor(status: TestGutterStatus) {
    super();
    this.status = status;
  }

  /**
   * CodeMirror keeps the element of a marker that equals the new one, so whatever alters the
   * drawing has to be compared here.
   */
  override eq(other: TestStatusMarker): boolean {
    return other.status === this.status && other.language === this.language;
  }

  override toDOM(): HTMLElement {
    return createTestGutterMarkerElement(this.status);
  }
}

function createTestGutterMarkerElement(status: TestGutterStatus): HTMLElement {
  const label = t(GUTTER_LABEL_KEYS[status]);
  const attributes = {
    class: `cm-test-status cm-test-status-${status}`,
    role: 'img',
    'aria-label': label,
    title: label,
  };
  return element('span', attributes, GLYPHS[status]);
}

export function testGutterExtension({ runCursor, showMenu }: TestGutterOptions): Extension {
  const markAt = ({ state }: EditorView, offset: number) => {
    const line = state.doc.lineAt(offset).number;
    const status = state.field(gutterState).byLine.get(line);
    return status && { line, status };
  };
  const column = gutter({
    class: 'cm-test-gutter',
    lineMarker(view, { from }) {
      const mark = markAt(view, from);
      return mark ? new TestStatusMarker(mark.status) : null;
    },
    // The field may be absent from the state before the transaction that adds this extension;
    // `false` then gives undefined instead of an error, which counts as a change.
    lineMarkerChange: ({ startState, state }) => startState.field(gutterState, false) !== state.field(gutterState),
    // Gives the column its width even while no line is marked.
    initialSpacer: () => new TestStatusMarker('ready'),
    domEventHandlers: {
      mousedown(view, { from }, event) {
        const mark = markAt(view, from);
        // With Control a press opens the menu on a Mac.
        if (!mark || !(event instanceof MouseEvent) || event.button !== 0 || event.ctrlKey) return false;
        // Returning true marks the press as handled, so the browser's default action is prevented;
        // the false above leaves it to others.
        runCursor(mark.line);
        return true;
      },
      contextmenu(view, { from }, event) {
        const mark = markAt(view, from);
        if (!mark || !showMenu || !(event instanceof MouseEvent)) return false;
        event.stopPropagation();
        showMenu(mark.line, event.clientX, event.clientY);
        return true;
      },
    },
  });
  // The higher precedence places this column ahead of gutters with the default one.
  return [gutterState, Prec.high(column)];
}

export function hasTestGutter(view: EditorView): boolean {
  return view.state.field(gutterState, false) !== undefined;
}

/** Null takes the marks away. */
export function pushTestGutter(view: EditorView, projection: Pick<GutterState, 'revision' | 'lines'> | null): void {
  const lines = Object.freeze(projection?.lines.filter(({ line }) => line <= view.state.doc.lines) ?? []);
  const byLine = new Map(lines.map(({ line, status }) => [line, status]));
  const state = projection ? Object.freeze({ revision: projection.revision, lines, byLine }) : EMPTY;
  // Taking marks away where there are none dispatches nothing. A projection makes a new state each
  // time, so it is dispatched even with equal marks.
  if (state !== view.state.field(gutterState, false)) view.dispatch({ effects: setGutterState.of(state) });
}

/** The same list until the marks change. */
export function testGutterLines(view: EditorView): readonly TestGutterLine[] {
  // An editor without the column gets the shared empty list, so its answer stays the same object
  // too.
  return (view.state.field(gutterState, false) ?? EMPTY).lines;
}

export interface TestRunMenuOptions {
  readonly runFile?: (filePath: string) => void;
  readonly runCursor?: (filePath: string, line: number) => void;
  readonly filePath: string;
  readonly line: number;
}

export function testRunMenuItems({ runFile, runCursor, filePath, line }: TestRunMenuOptions): readonly MenuEntry[] {
  // With one of the two callbacks both entries show, and the one that lacks its callback is
  // disabled.
  if (!runFile && !runCursor) return [];
  return [
    { label: t('menu.runTestsInFile'), disabled: !runFile, action: () => runFile?.(filePath) },
    { label: t('menu.runTestAtCursor'), disabled: !runCursor, action: () => runCursor?.(filePath, line) },
  ];
}
