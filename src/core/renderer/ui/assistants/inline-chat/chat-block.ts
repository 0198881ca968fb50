import { type EditorState, StateEffect, StateField } from '@codemirror/state';
import { Decoration, EditorView, WidgetType, type DecorationSet } from '@codemirror/view';
import { element } from '../../kit/element.ts';
import { keepLineBlockFitted } from '../../kit/line-block.ts';

const ROOM = { indent: 8, rightMargin: 8, mostWidth: 720 };

/** By the place of each block that the editor draws. */
const observers = new WeakMap<HTMLElement, ResizeObserver>();

class ChatBlock extends WidgetType {
  readonly dom: HTMLElement;

  constructor(dom: HTMLElement) {
    super();
    this.dom = dom;
  }

  override eq(other: ChatBlock): boolean {
    return other.dom === this.dom;
  }

  override toDOM(view: EditorView): HTMLElement {
    const { dom } = this;
    const place = element('div', { class: 'inline-chat-place' }, dom);
    observers.set(place, keepLineBlockFitted(view, dom, ROOM));
    return place;
  }

  override destroy(place: HTMLElement): void {
    observers.get(place)?.disconnect();
  }

  override ignoreEvent(): boolean {
    return true;
  }
}

export const showChatBlock = StateEffect.define<{ readonly offset: number; readonly dom: HTMLElement }>();
export const hideChatBlock = StateEffect.define();

/** At most one element, above the line that it was opened on. It moves with the text. */
export const chatBlockField = StateField.define<DecorationSet>({
  create: () => Decoration.none,
  update(current, { changes, effects, newDoc }) {
    let block = current.map(changes);
    for (const effect of effects) {
      if (effect.is(hideChatBlock)) block = Decoration.none;
      if (!effect.is(showChatBlock)) continue;
      const { offset, dom } = effect.value;
      const widget = new ChatBlock(dom);
      block = Decoration.set(Decoration.widget({ widget, block: true, side: -1 }).range(newDoc.lineAt(offset).from));
    }
    return block;
  },
  provide: (field) => EditorView.decorations.from(field),
});

/** Whether the element is the one that the editor holds, also while the editor itself is out of sight. */
export function holdsChatBlock(state: EditorState, dom: HTMLElement): boolean {
  const widget: unknown = state.field(chatBlockField, false)?.iter().value?.spec.widget;
  return widget instanceof ChatBlock && widget.dom === dom;
}
