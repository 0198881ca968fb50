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
/** A person who is typing the name has noticed by then that there is nothing to rename. */
const QUIET_MS = 1_000;

/**
 * Asks for a new name in a box below the selection. Null when the person leaves it, or the text changed meanwhile. Where
 * the present name is still being asked for, `prepared` brings it; an empty one ends the box.
 */
export function inlineRenameInput(
  view: EditorView,
  placeholder: string,
  isCurrent: () => boolean,
  prepared?: Promise<string>,
): Promise<RenameAnswer | null> {
  const { doc } = view.state;
  const labelFor = (name: string): string => t('language.renameTitle', { name });
  const label = labelFor(placeholder);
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

  const leave = (preview: boolean | null): void => {
    finish(preview);
    view.focus();
  };
  let quiet = 0;
  /** Takes what is typed on for a name that there isn't, so that it changes no code. */
  const endWhenQuiet = (): void => {
    clearTimeout(quiet);
    quiet = window.setTimeout(() => !signal.aborted && leave(null), QUIET_MS);
  };
  const showPrepared = (name: string): void => {
    if (signal.aborted) return;
    if (name === '') {
      input.readOnly = true;
      hint.remove();
      endWhenQuiet();
    } else if (name !== placeholder) {
      for (const one of [box, input]) one.ariaLabel = labelFor(name);
      if (input.value !== placeholder) return;
      input.value = name;
      input.select();
    }
  };

  const onKey = (event: KeyboardEvent): void => {
    event.stopPropagation();
    if (input.readOnly) endWhenQuiet();
    if (event.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return;
    event.preventDefault();
    leave(event.key === 'Enter' && !input.readOnly ? event.shiftKey : null);
  };
  input.addEventListener('keydown', onKey, { signal });
  input.addEventListener('blur', () => finish(null), { signal });
  sizes.observe(view.dom);
  document.body.append(box);
  place(box, view);
  input.focus();
  input.select();
  // Somebody who types in the code by now has given it up.
  if (document.activeElement !== input) finish(null);
  prepared?.then(showPrepared, () => showPrepared(''));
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
