/** The small pieces that the plugins' screens are made of. */
import { element, type ElementAttributes, type ElementChild } from '../../ui/kit/element.ts';
import { icon } from '../../ui/kit/icon.ts';
import { kitButton } from '../../ui/kit/kit-button.ts';
import './administration.css';

export type Tone = 'v-ok' | 'v-warn' | 'v-err' | 'v-info' | '';

export function badge(text: string, tone: Tone = ''): HTMLElement {
  return element('span', { class: `v-badge ${tone}` }, text);
}

export function collapsible(
  title: ElementChild,
  attributes: ElementAttributes,
  ...content: readonly ElementChild[]
): HTMLDetailsElement {
  // The class comes after the spread, so the caller's class is added to `v-section` instead of
  // replacing it.
  return element(
    'details',
    { ...attributes, class: `v-section ${attributes.class ?? ''}` },
    element('summary', {}, title),
    element('div', { class: 'v-section-body' }, ...content),
  );
}

export function searchField(onInput: () => void) {
  const input = element('input', {
    type: 'search',
    class: 'v-input',
    autocomplete: 'off',
    spellcheck: false,
    oninput: onInput,
  });
  return {
    input,
    el: element('label', { class: 'v-search' }, icon('search'), input),
    // The field is made without a placeholder or an accessible name, so this has to be called
    // before it is shown. The typed text stays as it is.
    setLabel(label: string): void {
      input.placeholder = label;
      input.ariaLabel = label;
    },
  };
}

/** A button that shows and hides a section, which starts hidden. */
export function disclosure(label: string, section: HTMLElement, id: string, onOpen: () => void): HTMLButtonElement {
  // The id links the button to the section through `aria-controls`, so it must be unique in the
  // document; callers build it from the plugin's id.
  section.id = id;
  section.hidden = true;
  const button = kitButton({
    label,
    variant: 'ghost',
    onClick() {
      const expanded = button.classList.toggle('active');
      section.hidden = !expanded;
      button.ariaExpanded = String(expanded);
      // Called at every opening, after the section is visible. A caller that fills the section
      // must check for itself whether that was done.
      if (expanded) onOpen();
    },
  });
  button.setAttribute('aria-controls', id);
  button.ariaExpanded = 'false';
  return button;
}

/** A value as JSON, written out when it is first opened. */
export function technicalDocument(label: string, value: unknown): HTMLDetailsElement {
  const details = collapsible(label, { class: 'plugin-documents' });
  details.addEventListener('toggle', () => {
    // `toggle` fires on closing as well, and the `pre` shows that the text is already there. The
    // value is read at the first opening, so later changes to it don't appear.
    if (!details.open || details.querySelector('pre')) return;
    // Relies on `collapsible` putting the body after the summary, as the last child.
    details.lastElementChild?.append(element('pre', { class: 'v-mono', tabindex: 0 }, JSON.stringify(value, null, 2)));
  });
  return details;
}
