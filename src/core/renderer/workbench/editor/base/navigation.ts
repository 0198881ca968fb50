import type { Extension } from '@codemirror/state';
import { EditorView, keymap, ViewPlugin } from '@codemirror/view';
import type { EditorOptions } from '../contract.ts';
import { hyperlinkField, setHyperlinkRange } from './hyperlink.ts';
import { editorPointerOffset } from './text/pointer-offset.ts';

type NavigationPorts = Pick<EditorOptions, 'onNavigate' | 'onHyperlinkNavigate' | 'onNavigationMenu'>;

const onMac = /Mac|iP(hone|ad)/.test(navigator.platform);

/** Go-to key, command-click and context menu, which leave the text for another place; nothing for ports that are absent. */
export function navigation({ onNavigate, onHyperlinkNavigate, onNavigationMenu }: NavigationPorts): Extension {
  return [
    onNavigate ? goToDefinition(onNavigate) : [],
    onHyperlinkNavigate ? [hyperlinkField, followLinks(onHyperlinkNavigate)] : [],
    onNavigationMenu ? openMenu(onNavigationMenu) : [],
  ];
}

/** Whether the key is held that turns a click into a jump. */
export function jumpsOnClick(event: MouseEvent | KeyboardEvent): boolean {
  return onMac ? event.metaKey : event.ctrlKey;
}

function goToDefinition(navigate: NonNullable<NavigationPorts['onNavigate']>): Extension {
  const run = ({ state }: EditorView): boolean => {
    navigate('textDocument/definition', state.selection.main.head);
    return true;
  };
  return keymap.of([{ key: 'F12', run }]);
}

function openMenu(open: (offset: number, x: number, y: number) => void): Extension {
  return EditorView.domEventHandlers({
    contextmenu(event, view) {
      const { head } = view.state.selection.main;
      // The menu key means the cursor, wherever the pointer is.
      const place = event.button === 2 || event.ctrlKey ? null : view.coordsAtPos(head);
      if (place) open(head, place.left, place.bottom);
      else open(editorPointerOffset(view, event, event) ?? head, event.clientX, event.clientY);
      return true;
    },
  });
}

/** Underlines the word under the pointer while the key is held, and follows it on a click. */
function followLinks(follow: (offset: number) => void): Extension {
  return ViewPlugin.define(() => ({}), {
    eventHandlers: {
      mousemove(event, view) {
        underlineWord(view, jumpsOnClick(event) ? editorPointerOffset(view, event, event) : null);
      },
      mouseleave: (_event, view) => underlineWord(view, null),
      keyup: (_event, view) => underlineWord(view, null),
      blur: (_event, view) => underlineWord(view, null),
      mousedown(event, view) {
        if (event.button !== 0 || event.shiftKey || event.altKey || !jumpsOnClick(event)) return false;
        const offset = editorPointerOffset(view, event, event);
        if (offset === null) return false;
        underlineWord(view, null);
        follow(offset);
        return true;
      },
    },
  });
}

function underlineWord(view: EditorView, offset: number | null): void {
  const word = offset === null ? null : view.state.wordAt(offset);
  const shown = view.state.field(hyperlinkField).iter();
  if (word ? shown.value && shown.from === word.from && shown.to === word.to : !shown.value) return;
  view.dispatch({ effects: setHyperlinkRange.of(word && { from: word.from, to: word.to }) });
}
