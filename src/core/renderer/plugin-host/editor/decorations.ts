/*
 * Draws a plugin's published ranges into CodeMirror editors as marks, hidden text or label
 * widgets, and posts hovers and clicks on the labels to its worker. A publication stores the
 * revision and the list for a path. The list reaches the editor through a state field, from which
 * the decoration set is computed anew when the field changes and, for sets that the caret reveals,
 * when the selection does. All sets record their labels in one weak map, by which an event handler
 * tells its own from those of others.
 */
import type { EditorState, Extension, Range } from '@codemirror/state';
import { Decoration, EditorView, WidgetType, type DecorationSet } from '@codemirror/view';
import type { DecorationSpec, PluginDecoration } from '#contracts/plugin-api/workers/argument-primitives/editor.ts';
import { element } from '../../ui/kit/element.ts';
import type { EditorHooks } from './contract.ts';
import { PathLists } from './drawing.ts';

export type BindLabel = (label: HTMLElement, decoration: PluginDecoration, sourceRevision: number) => void;

/** Beside the element, since not every key of a label's data can be the name of an attribute. */
const labels = new WeakMap<Element, { readonly owner: object; readonly data: object }>();

class Label extends WidgetType {
  readonly decoration: PluginDecoration;
  readonly #drawn: (label: HTMLElement) => void;

  constructor(decoration: PluginDecoration, drawn: (label: HTMLElement) => void) {
    super();
    this.decoration = decoration;
    this.#drawn = drawn;
  }

  override eq(other: Label): boolean {
    // Compares the objects, not their contents. The editor keeps the drawn element while the list
    // holds the same decoration, and an equal one from a new publication is drawn again.
    return other.decoration === this.decoration;
  }

  override toDOM(): HTMLElement {
    const { class: classes = 'cm-plugin-label', title, text = '' } = this.decoration;
    const label = element('span', { class: classes, title, 'data-vorn-decoration': '' }, text);
    this.#drawn(label);
    return label;
  }

  override ignoreEvent(): boolean {
    // Lets the editor handle events from inside the label. Otherwise the hover and click handlers
    // of this extension would not be called for it.
    return false;
  }
}

/** Of ranges that overlap, the one that starts first is shown, then the shortest. */
function shownDecorations(
  list: readonly PluginDecoration[],
  { doc, selection }: EditorState,
  revealOnCaret: boolean,
  labelOf: (decoration: PluginDecoration) => Label,
): DecorationSet {
  const ranges = list.flatMap((decoration): Range<Decoration> | [] => {
    // A list may reach beyond the text as it is now. In a document of 10 characters, a range from
    // 8 to 14 becomes 8 to 10.
    const [from, to] = [Math.min(decoration.from, doc.length), Math.min(decoration.to, doc.length)];
    // The line where the range starts decides on revealing: a selection that touches it, even at
    // either end, drops the decoration until it leaves.
    const line = doc.lineAt(from);
    if (
      to < from ||
      (revealOnCaret && selection.ranges.some((range) => range.from <= line.to && range.to >= line.from))
    )
      return [];
    if (decoration.kind === 'mark') {
      return from < to && decoration.class ? Decoration.mark({ class: decoration.class }).range(from, to) : [];
    }
    // Only marks may run on past the line. A hidden range or a label that does is left out.
    if (to > line.to) return [];
    if (decoration.kind === 'hide') return from < to ? Decoration.replace({}).range(from, to) : [];
    const widget = labelOf(decoration);
    // With a range, the label stands in place of the text. With an empty one it is inserted, and
    // side 1 puts it after a caret at the same position.
    return from < to
      ? Decoration.replace({ widget }).range(from, to)
      : Decoration.widget({ widget, side: 1 }).range(from);
  });
  const kept: Range<Decoration>[] = [];
  for (const range of ranges.sort((first, second) => first.from - second.from || first.to - second.to)) {
    // Ranges may touch but not overlap: of 0–5, 3–4 and 5–9, the first and the last stay.
    if (range.from >= (kept.at(-1)?.to ?? 0)) kept.push(range);
  }
  // The editor also wants ranges that start together ordered by side, which the sort above doesn't
  // look at, so it is told to sort again.
  return Decoration.set(kept, true);
}

/** A plugin's marks, hidden ranges and labels in the text of every file. */
export function createPluginDecorations(spec: DecorationSpec, hooks: EditorHooks, bindLabel: BindLabel | undefined) {
  const { id: setId, revealOnCaret = false } = spec;
  const lists = new PathLists<PluginDecoration>({ emptiedByEdits: true });
  const revisions = new Map<string, number>();

  function buildDecorationExtension(path: string): Extension {
    const labelOf = (decoration: PluginDecoration): Label =>
      new Label(decoration, (label) => {
        // The revision is read when the label is drawn, and is 0 for a path without a publication.
        bindLabel?.(label, decoration, revisions.get(path) ?? 0);
        labels.set(label, { owner: spec, data: decoration.data ?? {} });
      });
    /** Other sets, also those of other plugins, draw labels into the same text. */
    const onLabel =
      (report: (about: object, label: Element) => boolean) =>
      ({ target }: Event, view: EditorView): boolean => {
        const label = target instanceof Element ? target.closest('[data-vorn-decoration]') : null;
        const known = label && labels.get(label);
        // The owner is the spec object itself, so two sets with the same id are still told apart.
        if (!label || known?.owner !== spec) return false;
        // Asks the editor where the label stands now, as edits may have moved it since it was
        // published.
        return report({ setId, path, from: view.posAtDOM(label), data: known.data }, label);
      };
    const hovering = {
      mouseover: onLabel((about, label) => {
        const { left, bottom } = label.getBoundingClientRect();
        hooks.post({ type: 'decoration-hover', ...about, x: Math.round(left), y: Math.round(bottom), open: true });
        return false;
      }),
      mouseout: onLabel((about) => {
        hooks.post({ type: 'decoration-hover', ...about, data: {}, x: 0, y: 0, open: false });
        return false;
      }),
    };
    const mousedown = onLabel((about) => {
      // The gesture begins before the worker hears of the click.
      hooks.beginGesture(spec.actionSlots);
      hooks.post({ type: 'decoration-click', ...about });
      // Tells the editor that the press is dealt with, so it neither moves the caret nor starts a
      // selection.
      return true;
    });
    return [
      lists.extensionFor(path),
      EditorView.decorations.compute(revealOnCaret ? [lists.field, 'selection'] : [lists.field], (state) =>
        shownDecorations(state.field(lists.field), state, revealOnCaret, labelOf),
      ),
      EditorView.domEventHandlers({ ...(spec.hoverable && hovering), ...(spec.clickable && { mousedown }) }),
    ];
  }

  const registration = hooks.register(buildDecorationExtension);
  return {
    publish(path: string, decorations: readonly PluginDecoration[], sourceRevision = 0): void {
      // Set before the list, since publishing that may draw labels, which read the revision.
      revisions.set(path, sourceRevision);
      lists.publish(path, decorations);
    },
    dispose: (): void => registration.dispose(),
  };
}
