import type { EditorView } from '@codemirror/view';
import { t } from '#contracts/shared/i18n/translation.ts';
import { element } from '../../../../ui/kit/element.ts';
import './inline-rename.css';

export interface RenameAnswer {
  readonly name: string;
  /** The person wants to see the edit before it is made. */
  readonly preview: boolean;
}

/** The least distance from the window's edges. */
const MARGIN_PX = 4;

/** Asks for a new name in a box below the selection. Null when the person leaves it, or the text changed meanwhile. */
export function inlineRenameInput(
  view: EditorView,
  placeholder: string,
  isCurrent: () => boolean,
): Promise<RenameAnswer | null> {
  const { doc } = view.state;
  const label = t('language.renameTitle', { name: placeholder });
  const input = element('input', {
    type: 'text',
    class: 'v-input',
    value: placeholder,
    spellcheck: false,
    autocomplete: 'off',
    'aria-label': label,
  });
  const hint = element('div', { class: 'inline-rename-hint' }, t('refactorPreview.renameHint'));
  const box = element('div', { class: 'inline-rename', role: 'dialog', 'aria-label': label }, input, hint);
  const { promise, resolve } = Promise.withResolvers<RenameAnswer | null>();
  const open = new AbortController();
  const { signal } = open;
  // An editor that is taken off the page, or hidden, has no size any more.
  const sizes = new ResizeObserver(() => {
    if (!view.dom.checkVisibility()) finish(null);
  });

  function finish(preview: boolean | null): void {
    if (signal.aborted) return;
    open.abort();
    sizes.disconnect();
    box.remove();
    const name = input.value.trim();
    const isAnswer = preview !== null && name !== '' && isCurrent() && view.state.doc === doc;
    resolve(isAnswer ? { name, preview } : null);
  }

  const onKey = (event: KeyboardEvent): void => {
    event.stopPropagation();
    if (event.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return;
    event.preventDefault();
    finish(event.key === 'Enter' ? event.shiftKey : null);
    view.focus();
  };
  input.addEventListener('keydown', onKey, { signal });
  input.addEventListener('blur', () => finish(null), { signal });
  sizes.observe(view.dom);
  document.body.append(box);
  place(box, view);
  input.focus();
  input.select();
  return promise;
}

function place(box: HTMLElement, view: EditorView): void {
  const name = view.coordsAtPos(view.state.selection.main.from);
  const corner = view.dom.getBoundingClientRect();
  const { left, top, bottom } = name ?? { left: corner.left, top: corner.top, bottom: corner.top };
  const fitsBelow = bottom + box.offsetHeight + MARGIN_PX <= window.innerHeight;
  box.style.left = `${Math.max(MARGIN_PX, Math.min(left, window.innerWidth - box.offsetWidth - MARGIN_PX))}px`;
  box.style.top = `${Math.max(MARGIN_PX, fitsBelow ? bottom : top - box.offsetHeight)}px`;
}
