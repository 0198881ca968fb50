/*
 * Opens a text box below the selection and turns what the person does there into one promise.
 * Enter, Escape, a loss of focus and the editor's removal from the page all end in `finish`, which
 * takes the box away and answers once.
 */
import './inline-rename.css';
import type { EditorView } from '@codemirror/view';
import { t } from '#contracts/shared/i18n/translation.ts';
import { element } from '../../../ui/kit/element.ts';

export interface RenameInput {
  readonly name: string;
  /** The person wants to look through the edit first. */
  readonly preview: boolean;
}

/** The least distance from the window's edges. */
const MARGIN = 4;

/** Asks for a new name in a box at the selection. Null when the person leaves it, or the text has changed meanwhile. */
export function inlineRenameInput(
  view: EditorView,
  placeholder: string,
  isCurrent: () => boolean,
): Promise<RenameInput | null> {
  const { promise, resolve } = Promise.withResolvers<RenameInput | null>();
  const { doc, selection } = view.state;
  const title = t('language.renameTitle', { name: placeholder });
  const input = element('input', {
    type: 'text',
    class: 'v-input',
    value: placeholder,
    spellcheck: false,
    autocomplete: 'off',
    'aria-label': title,
    onblur: () => finish(null),
    onkeydown(event) {
      event.stopPropagation();
      // Enter that confirms an input method's composition must not submit the name.
      if (event.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return;
      event.preventDefault();
      const name = input.value.trim();
      // Editor documents are immutable, so the same object means that nothing was typed meanwhile.
      const isSubmitted = event.key === 'Enter' && name !== '' && isCurrent() && view.state.doc === doc;
      finish(isSubmitted ? { name, preview: event.shiftKey } : null);
      view.focus();
    },
  });
  const hint = element('div', { class: 'inline-rename-hint' }, t('refactorPreview.renameHint'));
  const box = element('div', { class: 'inline-rename', role: 'dialog', 'aria-label': title }, input, hint);
  // Watches the whole body, since the editor may go along with any of its ancestors.
  const departure = new MutationObserver(() => view.dom.isConnected || finish(null));
  let isFinished = false;

  function finish(answer: RenameInput | null): void {
    if (isFinished) return;
    // Set before the box goes: removing a focused input can fire blur, whose null would otherwise
    // win over the answer.
    isFinished = true;
    departure.disconnect();
    box.remove();
    resolve(answer);
  }

  const corner = view.dom.getBoundingClientRect();
  const { left, bottom } = view.coordsAtPos(selection.main.from) ?? { left: corner.left, bottom: corner.top };
  // The box has a size to measure only once it is in the page.
  document.body.append(box);
  // With a window 800 wide and a box of 200, a left of 700 becomes 596.
  box.style.left = `${Math.max(MARGIN, Math.min(left, innerWidth - box.offsetWidth - MARGIN))}px`;
  box.style.top = `${Math.max(MARGIN, Math.min(bottom, innerHeight - box.offsetHeight - MARGIN))}px`;
  departure.observe(document.body, { childList: true, subtree: true });
  input.focus();
  input.select();
  return promise;
}
