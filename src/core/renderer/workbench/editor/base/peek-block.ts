import { StateEffect, StateField } from '@codemirror/state';
import { Decoration, EditorView, WidgetType, type DecorationSet } from '@codemirror/view';

interface PeekOwner {
  readonly dom: HTMLElement;
  readonly displaced: (() => void) | undefined;
}

const owners = new WeakMap<EditorView, PeekOwner>();

/** An element of its owner's, shown between two lines. The editor neither changes it nor listens to it. */
class PeekBlock extends WidgetType {
  readonly dom: HTMLElement;
  readonly height: number;
  readonly attached: () => void;

  constructor(dom: HTMLElement, height: number, attached: () => void) {
    super();
    this.dom = dom;
    this.height = height;
    this.attached = attached;
  }

  override eq(other: PeekBlock): boolean {
    return other.dom === this.dom;
  }

  override toDOM(): HTMLElement {
    queueMicrotask(this.attached);
    return this.dom;
  }

  override get estimatedHeight(): number {
    return this.height;
  }

  override ignoreEvent(): boolean {
    return true;
  }
}

const openPeek = StateEffect.define<{ readonly offset: number; readonly widget: PeekBlock }>();
const closePeek = StateEffect.define();

const peekField = StateField.define<DecorationSet>({
  create: () => Decoration.none,
  update(current, { changes, effects, newDoc }) {
    let block = current.map(changes);
    for (const effect of effects) {
      if (effect.is(closePeek)) block = Decoration.none;
      if (!effect.is(openPeek)) continue;
      const { offset, widget } = effect.value;
      const line = newDoc.lineAt(Math.max(0, Math.min(offset, newDoc.length)));
      block = Decoration.set(Decoration.widget({ widget, block: true, side: 1 }).range(line.to));
    }
    return block;
  },
  provide: (field) => EditorView.decorations.from(field),
});

/**
 * Shows an element under the line at an offset. A view has one such place: whoever held it is told by `displaced`.
 * `attached` runs each time the element has been put into the page, also after it was scrolled away and back.
 */
export function showPeekBlock(
  view: EditorView,
  offset: number,
  dom: HTMLElement,
  height: number,
  attached: () => void,
  displaced?: () => void,
): void {
  const previous = owners.get(view);
  if (previous && previous.dom !== dom) {
    owners.delete(view);
    previous.displaced?.();
  }
  owners.set(view, { dom, displaced });
  if (!view.state.field(peekField, false)) view.dispatch({ effects: StateEffect.appendConfig.of(peekField) });
  view.dispatch({ effects: openPeek.of({ offset, widget: new PeekBlock(dom, height, attached) }) });
}

/** Closes the view's block without telling its owner. With `dom`, only if that element is the one shown. */
export function hidePeekBlock(view: EditorView, dom?: HTMLElement): void {
  const owner = owners.get(view);
  if (!owner || (dom && owner.dom !== dom)) return;
  owners.delete(view);
  view.dispatch({ effects: closePeek.of(null) });
}
