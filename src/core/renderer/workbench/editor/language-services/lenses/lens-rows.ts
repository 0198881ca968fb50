/*
 * Draws the lens rows above their lines as block widgets of the editor. `pushCodeLenses` sends
 * lines and a click handler as an effect, the state field turns them into decorations, and the
 * widgets render them. Between pushes the field moves the decorations along with edits. A click
 * reports the item's key, not its action, so the receiver must look the action up.
 */
import { countColumn, StateEffect, StateField, type EditorState } from '@codemirror/state';
import { Decoration, EditorView, WidgetType, type DecorationSet } from '@codemirror/view';
import { element } from '../../../../ui/kit/element.ts';
import type { LensItem, LensLine } from './lens-lines.ts';
import { CODE_LENS_ROW_HEIGHT_PX } from './limits.ts';

type Activate = (view: EditorView, key: string) => void;

interface CodeLensState {
  readonly lines: readonly LensLine[];
  readonly decorations: DecorationSet;
}

/** The row above one line. Its height never depends on its text, so that resolving a lens moves no code. */
class CodeLensWidget extends WidgetType {
  readonly items: readonly LensItem[];
  readonly indent: number;
  readonly activate: Activate;

  constructor(items: readonly LensItem[], indent: number, activate: Activate) {
    super();
    this.items = items;
    this.indent = indent;
    this.activate = activate;
  }

  /**
   * Equal widgets keep their DOM. An action is compared by presence alone, since the element
   * passes on just the key and the action is looked up at the click.
   */
  override eq({ items, indent }: CodeLensWidget): boolean {
    const isSame = ({ key, title, tooltip, action }: LensItem, index: number): boolean => {
      const own = this.items[index]!;
      return key === own.key && title === own.title && tooltip === own.tooltip && !action === !own.action;
    };
    return indent === this.indent && items.length === this.items.length && items.every(isSame);
  }

  override get estimatedHeight(): number {
    return CODE_LENS_ROW_HEIGHT_PX;
  }

  override toDOM(view: EditorView): HTMLElement {
    const row = element('div', { class: 'cm-code-lens', '--indent': this.indent });
    for (const item of this.items.filter(({ title }) => title !== '')) {
      if (row.firstChild) row.append(element('span', { class: 'cm-code-lens-separator' }, ' | '));
      row.append(this.#itemElement(view, item));
    }
    // A row whose items all lack a title still needs content to have a line of text; a
    // non-breaking space supplies it.
    if (!row.firstChild) row.append('\u00a0');
    return row;
  }

  override ignoreEvent(): boolean {
    // Leaves events in the row to the elements' own handlers; the editor does not treat them.
    return true;
  }

  #itemElement(view: EditorView, { key, title, tooltip, action }: LensItem): HTMLElement {
    if (!action) return element('span', { class: 'cm-code-lens-item', title: tooltip }, title);
    return element(
      'span',
      {
        class: 'cm-code-lens-item cm-code-lens-action',
        role: 'button',
        title: tooltip,
        'data-key': key,
        // Keeps the press from moving the focus or the selection.
        onmousedown: (event) => event.preventDefault(),
        onclick: () => this.activate(view, key),
      },
      title,
    );
  }
}

/**
 * One shared object: the field and `pushCodeLenses` recognise the empty state by identity.
 */
const NO_LENSES: CodeLensState = { lines: [], decorations: Decoration.none };

const setCodeLenses = StateEffect.define<{ readonly lines: readonly LensLine[]; readonly activate: Activate }>();

export const codeLensField = StateField.define<CodeLensState>({
  create: () => NO_LENSES,
  update(current, transaction) {
    const pushed = transaction.effects.findLast((effect) => effect.is(setCodeLenses))?.value;
    if (pushed?.lines.length === 0) return NO_LENSES;
    if (pushed) return { ...pushed, decorations: decorationsFor(transaction.state, pushed.lines, pushed.activate) };
    if (!transaction.docChanged || current === NO_LENSES) return current;
    // The rows shift with the text, while `lines` keeps the numbers of the last push.
    return { lines: current.lines, decorations: current.decorations.map(transaction.changes) };
  },
  provide: (field) => EditorView.decorations.from(field, ({ decorations }) => decorations),
});

export function pushCodeLenses(view: EditorView, lines: readonly LensLine[], activate: Activate): void {
  if (lines.length === 0 && view.state.field(codeLensField) === NO_LENSES) return;
  view.dispatch({ effects: setCodeLenses.of({ lines, activate }) });
}

function decorationsFor({ doc, tabSize }: EditorState, lines: readonly LensLine[], activate: Activate): DecorationSet {
  // Lines outside the document are dropped, because `doc.line` throws for them.
  const rows = lines
    .filter(({ line, items }) => line >= 1 && line <= doc.lines && items.length > 0)
    .map(({ line, items }) => {
      const { from, text } = doc.line(line);
      // The indent is counted in columns: a tab and two spaces at a tab size of 4 give 6.
      const widget = new CodeLensWidget(items, countColumn(/^\s*/.exec(text)![0], tabSize), activate);
      return Decoration.widget({ widget, block: true, side: -1 }).range(from);
    });
  return Decoration.set(rows, true);
}
