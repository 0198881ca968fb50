/*
 * Shows the watch expressions above a form that adds another. Each render makes all rows anew from
 * the controller, while the form is built once and only has its texts renewed. Values are shown,
 * and can be edited where the adapter allows it, only while the session is stopped. Adding and
 * removing go to the controller, which holds the list.
 */
import { MAX_DEBUG_EVALUATE_EXPRESSION_CHARS } from '#contracts/shared/debug/limits.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { DebugController } from '../../../model/developer/debug/debug-controller.ts';
import { element } from '../../kit/element.ts';
import { kitButton, setKitButtonContent } from '../../kit/kit-button.ts';
import { button, editableDebugValue, keepOneStop, listOfRows, valueElement, withFocusKey } from './controls.ts';

const WATCH = '.debug-watch';

/** The watch expressions with their values, and the field for another. What is typed there outlives a paint. */
export class WatchRows {
  readonly el: HTMLElement;
  readonly #controller: DebugController;
  readonly #rows = listOfRows(WATCH);
  readonly #input = withFocusKey(
    element('input', { class: 'v-input', spellcheck: false, maxlength: MAX_DEBUG_EVALUATE_EXPRESSION_CHARS }),
    'watch-input',
  );
  /**
   * The click itself does nothing: as a submit button it sets off the form's handler, which Enter
   * in the field reaches too.
   */
  readonly #submit = kitButton({ label: '', icon: 'add', onClick: () => undefined });

  constructor(controller: DebugController) {
    this.#controller = controller;
    this.#input.required = true;
    this.#submit.type = 'submit';
    const onsubmit = (event: Event): void => {
      // Without this the browser would send the form and load a page.
      event.preventDefault();
      const expression = this.#input.value.trim();
      if (!expression) return;
      // Emptied before the controller starts its work, so that what is typed meanwhile is not
      // wiped.
      this.#input.value = '';
      void controller.addWatch(expression);
    };
    const form = element('form', { class: 'debug-watch-form', onsubmit }, this.#input, this.#submit);
    // The browser's own bubble for an empty field would speak the browser's language.
    form.noValidate = true;
    this.el = element('div', {}, this.#rows, form);
  }

  render(): void {
    this.#input.placeholder = t('debug.watchPlaceholder');
    this.#input.ariaLabel = this.#input.placeholder;
    setKitButtonContent(this.#submit, { label: t('debug.addWatch'), icon: 'add' });
    this.#rows.replaceChildren(...this.#controller.watchExpressions.map((expression) => this.#row(expression)));
    keepOneStop(this.#rows, WATCH);
  }

  #row(expression: string): HTMLElement {
    const controller = this.#controller;
    // The revision is that of the values in this row; the edit below compares it with the one at
    // the time of confirming.
    const { isStopped, valuesRevision } = controller;
    const value = valueElement(isStopped ? controller.watchValue(expression) : t('debug.watchOnPause'));
    value.classList.toggle('absent', !isStopped);
    if (isStopped && controller.features.supports('setExpression')) {
      editableDebugValue(
        withFocusKey(value, `watch-${expression}`),
        () => controller.watchValue(expression),
        async (wanted) => {
          // If the session has moved on since the row was drawn, the new value was meant for
          // another state, so it is refused.
          if (valuesRevision !== controller.valuesRevision) throw new Error(t('debug.frameChanged'));
          return controller.features.setExpression(expression, wanted);
        },
      );
    }
    const remove = button('×', t('debug.removeWatch'), () => {
      controller.removeWatch(expression);
      // The button goes away with its row, so the keyboard is given a place that stays.
      this.#input.focus();
    });
    return element(
      'div',
      { class: 'debug-row debug-watch' },
      element('span', { class: 'debug-name', title: expression }, expression),
      value,
      withFocusKey(remove, `remove-watch-${expression}`),
    );
  }
}
