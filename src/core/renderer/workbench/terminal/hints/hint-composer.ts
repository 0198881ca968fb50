/*
 * A text field with a send button, through which the hint card takes further questions. Typing,
 * showing and clearing each work out anew whether the button is disabled, and that state alone
 * decides whether a click or Enter sends.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { element } from '../../../ui/kit/element.ts';
import { kitButton, setKitButtonContent } from '../../../ui/kit/kit-button.ts';

export interface HintComposerPorts {
  readonly send: (question: string) => void;
  readonly resized: () => void;
}

/** The field for a further question to an agent. What is typed while an answer is on its way stays, and waits. */
export class HintComposer {
  readonly el: HTMLElement;
  readonly #ports: HintComposerPorts;
  readonly #field: HTMLTextAreaElement;
  /**
   * The label is empty until showing fills it in with the translation of that moment.
   */
  readonly #button = kitButton({ label: '', onClick: () => this.#send() });
  #isPending = false;

  constructor(ports: HintComposerPorts) {
    this.#ports = ports;
    this.#field = element('textarea', {
      class: 'v-input',
      rows: 1,
      oninput: () => this.#changed(),
      onkeydown: (event) => {
        // Stops here, so that handlers further out do not act on an Escape typed in the field.
        if (event.key === 'Escape') event.stopPropagation();
        // Shift+Enter keeps its default, a new line; an Enter during composition belongs to the
        // input method.
        if (event.key !== 'Enter' || event.shiftKey || event.altKey || event.isComposing) return;
        event.preventDefault();
        this.#send();
      },
    });
    this.#button.addEventListener('mousedown', (event) => event.preventDefault());
    this.el = element('div', { class: 'terminal-hint-composer', hidden: true }, this.#field, this.#button);
  }

  show(isAvailable: boolean, isPending: boolean): void {
    this.el.hidden = !isAvailable;
    this.#isPending = isPending;
    this.#field.placeholder = t('terminal.hintFollowUpPlaceholder');
    this.#field.setAttribute('aria-label', this.#field.placeholder);
    setKitButtonContent(this.#button, { label: t('terminal.hintFollowUpSend') });
    this.#enable();
  }

  /**
   * Drops the draft as well, so the next hint starts with an empty field.
   */
  clear(): void {
    this.#field.value = '';
    this.el.hidden = true;
    this.#enable();
  }

  #enable(): void {
    // Blanks alone count as nothing: "  " is trimmed to an empty text and cannot be sent.
    this.#button.disabled = this.#isPending || this.#field.value.trim() === '';
  }

  #changed(): void {
    this.#enable();
    this.#ports.resized();
  }

  #send(): void {
    const question = this.#field.value.trim();
    // Enter gets here without the button, so the state is checked again. While an answer is
    // pending, the draft stays in the field.
    if (this.#button.disabled) return;
    // Emptied before the port is called, so a view shown in response finds the field already
    // clear.
    this.#field.value = '';
    this.#changed();
    this.#ports.send(question);
  }
}
