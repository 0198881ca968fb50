import { element } from './element.ts';
import './search-field.css';

/** A button that stays pressed, as the options of a search: it shows its sign and says its name. */
export function toggleButton(title: string, text: string, onToggle: () => void): HTMLButtonElement {
  const button = element(
    'button',
    {
      type: 'button',
      class: 'search-toggle',
      'aria-pressed': false,
      onclick() {
        setPressed(button, !isPressed(button));
        onToggle();
      },
    },
    text,
  );
  labelButton(button, title);
  return button;
}

export function isPressed(button: HTMLButtonElement): boolean {
  return button.classList.contains('active');
}

export function setPressed(button: HTMLButtonElement, pressed: boolean): void {
  button.classList.toggle('active', pressed);
  button.setAttribute('aria-pressed', String(pressed));
}

/** Tooltip and accessible name, which always say the same. */
export function labelButton(control: HTMLElement, label: string): void {
  control.title = label;
  control.setAttribute('aria-label', label);
}
