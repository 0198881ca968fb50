/*
 * Draws a swatch at the start of colours that a language server reported, and opens a picker from
 * it. pushDocumentColors turns the server's ranges into offsets and stores them in one state
 * field, from which the swatches are drawn. A press on a swatch copies its entry into a second
 * field, and the picker tooltip is derived from that. Choosing a presentation edits the document
 * and empties the second field in a single transaction. Colours can be pushed only to a view that
 * has the extension, because the field is read without a fallback.
 */
import { isolateHistory } from '@codemirror/commands';
import { Prec, StateEffect, StateField, type EditorState, type Extension } from '@codemirror/state';
import {
  closeHoverTooltips,
  Decoration,
  EditorView,
  keymap,
  showTooltip,
  WidgetType,
  type Tooltip,
} from '@codemirror/view';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { LspColorInformation, LspColorPresentation } from '#contracts/shared/lsp/presentation.ts';
import type { LspColor } from '#contracts/shared/lsp/protocol.ts';
import { element } from '../../../../ui/kit/element.ts';
import type { Span } from '../../contract.ts';
import { colorPicker, cssColor } from './color-picker.ts';
import { editChanges, rangeOf, spanOf } from './spans.ts';

interface ColorEntry extends Span {
  readonly color: LspColor;
}

export type ColorPresentationSource = (
  view: EditorView,
  color: LspColor,
  span: Span,
) => Promise<readonly LspColorPresentation[]>;

const setColors = StateEffect.define<readonly ColorEntry[]>();
const setPicker = StateEffect.define<ColorEntry | null>();

class ColorSwatch extends WidgetType {
  readonly color: string;

  constructor(color: LspColor) {
    super();
    this.color = cssColor(color);
  }

  override eq({ color }: ColorSwatch): boolean {
    return color === this.color;
  }

  override toDOM(view: EditorView): HTMLElement {
    const fill = element('span', { class: 'cm-lsp-color-swatch-fill' });
    fill.style.background = this.color;
    const label = t('lspPresentation.pickColor');
    const onmousedown = (event: MouseEvent): void => {
      event.preventDefault();
      event.stopPropagation();
      // The offset is read at the press, since the swatch may have moved after it was drawn. If no
      // entry starts there, nothing opens.
      const offset = view.posAtDOM(swatch);
      const entry = view.state.field(colorsField).find(({ from }) => from === offset);
      if (entry) view.dispatch({ effects: [setPicker.of(entry), closeHoverTooltips] });
    };
    const attributes = { class: 'cm-lsp-color-swatch', role: 'button', title: label, 'aria-label': label, onmousedown };
    const swatch: HTMLElement = element('span', attributes, fill);
    return swatch;
  }

  /**
   * The swatch handles its own press, so the editor must not also take it for a click in the text.
   */
  override ignoreEvent(): boolean {
    return true;
  }
}

const colorsField = StateField.define<readonly ColorEntry[]>({
  create: () => [],
  update(entries, { effects, docChanged, changes }) {
    // Pushed entries replace the old ones unmapped, so they must be offsets in the document as it
    // is after the transaction.
    const pushed = effects.findLast((effect) => effect.is(setColors));
    if (pushed) return pushed.value;
    if (!docChanged || entries.length === 0) return entries;
    // Both ends map inwards, so text typed at an edge stays outside. For a colour at 10 to 17, two
    // characters inserted at 10 give 12 to 19, and two inserted at 17 change nothing. A colour
    // that is deleted whole has no length left and is dropped.
    return entries
      .map(({ from, to, color }) => ({ from: changes.mapPos(from, 1), to: changes.mapPos(to, -1), color }))
      .filter(({ from, to }) => from < to);
  },
  provide: (field) =>
    EditorView.decorations.from(field, (entries) =>
      Decoration.set(
        entries.map(({ from, color }) => Decoration.widget({ widget: new ColorSwatch(color), side: 1 }).range(from)),
        true,
      ),
    ),
});

/** The presentations in a picker are edits of the text that it was opened on. */
const pickerField = StateField.define<ColorEntry | null>({
  create: () => null,
  update(entry, { effects, docChanged, selection }) {
    // An effect wins over the reset below, so a transaction can both set a selection and open a
    // picker.
    const pushed = effects.findLast((effect) => effect.is(setPicker));
    if (pushed) return pushed.value;
    return docChanged || selection ? null : entry;
  },
});

/** Meanwhile no hover shows: the pointer rests at the colour, and on its way to the picker it would close and move that. */
export function isPickingColor(state: EditorState): boolean {
  // The loose comparison also covers undefined, which the lookup gives in an editor without the
  // field.
  return state.field(pickerField, false) != null;
}

export function pushDocumentColors(view: EditorView, colors: readonly LspColorInformation[]): void {
  const entries = colors.flatMap(({ range, color }) => {
    const span = spanOf(view.state.doc, range);
    return span && span.from < span.to ? [{ ...span, color }] : [];
  });
  // An empty answer is dispatched only when there are old swatches to remove.
  if (entries.length > 0 || view.state.field(colorsField).length > 0) view.dispatch({ effects: setColors.of(entries) });
}

/** Rewrites a colour as a step of undo of its own. Answers whether it did. */
export function applyColorPresentation(view: EditorView, target: Span, presentation: LspColorPresentation): boolean {
  const { label, textEdit, additionalTextEdits = [] } = presentation;
  // Without an edit of its own, a presentation replaces the target with its label.
  const main = textEdit ?? { range: rangeOf(view.state.doc, target), newText: label };
  const changes = view.state.readOnly ? null : editChanges(view.state, [main, ...additionalTextEdits]);
  if (!changes) return false;
  view.dispatch({
    changes,
    effects: setPicker.of(null),
    userEvent: 'input.color',
    annotations: isolateHistory.of('full'),
  });
  return true;
}

function closePicker(view: EditorView): boolean {
  // False lets Escape go on to other key bindings when no picker is open.
  if (!view.state.field(pickerField)) return false;
  view.dispatch({ effects: setPicker.of(null) });
  view.focus();
  return true;
}

export function documentColorsExtension(source: ColorPresentationSource): Extension {
  const tooltipOf = (entry: ColorEntry): Tooltip => ({
    pos: entry.from,
    create: (view) => ({
      dom: colorPicker(entry.color, {
        // The entry keeps the offsets it was opened with. They stay right because an edit closes
        // the picker.
        presentations: (color) => source(view, color, entry),
        choose: (presentation) => applyColorPresentation(view, entry, presentation) && view.focus(),
        close: () => closePicker(view),
      }),
    }),
  });
  return [
    colorsField,
    pickerField,
    // Other tooltips make way for it.
    Prec.highest(showTooltip.from(pickerField, (entry) => entry && tooltipOf(entry))),
    Prec.high(keymap.of([{ key: 'Escape', run: closePicker }])),
  ];
}
