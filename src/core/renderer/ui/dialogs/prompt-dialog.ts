/*
 * Asks for one text in a dialog with a single field, either an input or a textarea. The options
 * pass through to openDialog, which shows the dialog and settles the promise. The button and the
 * Enter key share one submit function, so both apply the same trimming and the same rule for empty
 * text.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { element } from '../kit/element.ts';
import { label, type DialogText } from './dialog-text.ts';
import { openDialog } from './open-dialog.ts';

export interface PromptDialogOptions {
  readonly hint?: DialogText | undefined;
  readonly pluginName?: DialogText | undefined;
  readonly value?: string | undefined;
  readonly placeholder?: DialogText | undefined;
  readonly ok?: DialogText | undefined;
  readonly multiline?: boolean | undefined;
  readonly password?: boolean | undefined;
  /** Nothing typed is an answer too. */
  readonly allowEmpty?: boolean | undefined;
  /** Runs before Shift+Enter submits. */
  readonly onShiftEnter?: (() => void) | undefined;
  readonly signal?: AbortSignal | undefined;
}

/** The text that the person enters, without blanks around it; null for none. A password keeps its blanks. */
export function promptDialog(title: DialogText, options: PromptDialogOptions = {}): Promise<string | null> {
  const { value = '', placeholder = '', ok = () => t('dialogs.save'), multiline, password, onShiftEnter } = options;
  return openDialog<string | null>({ ...options, title, cancelled: null }, (dialog) => {
    const { answer, button } = dialog;
    const attributes = { class: 'v-input app-modal-input', 'aria-labelledby': 'app-modal-title', value };
    const field = multiline
      ? element('textarea', { ...attributes, class: 'v-textarea v-prose app-modal-input', rows: 4 })
      : element('input', {
          ...attributes,
          type: password ? 'password' : 'text',
          spellcheck: false,
          autocomplete: 'off',
        });
    dialog.onLanguageChange(() => (field.placeholder = label(placeholder)));

    const submit = (): void => {
      // "  ab " becomes "ab", while a password typed that way is answered unchanged. A multiline
      // field is trimmed even when password is set.
      const text = password && !multiline ? field.value : field.value.trim();
      // Blanks alone trim to "" and so count as cancelling, unless allowEmpty is set.
      answer(text === '' && !options.allowEmpty ? null : text);
    };
    field.addEventListener('keydown', (event) => {
      // An Enter that confirms an input method's composition must not submit.
      if (!(event instanceof KeyboardEvent) || event.key !== 'Enter' || event.isComposing) return;
      // In a textarea plain Enter starts a new line; Ctrl or Meta with Enter submits.
      if (multiline && !event.ctrlKey && !event.metaKey) return;
      event.preventDefault();
      // Runs before the answer settles the promise, so the caller can note the choice before its
      // await goes on.
      if (!multiline && event.shiftKey) onShiftEnter?.();
      submit();
    });

    dialog.box.append(field);
    dialog.addActions(
      button(
        () => t('dialogs.cancel'),
        () => answer(null),
      ),
      button(ok, submit, 'app-primary'),
    );
    // The field must be in the box before it can take the focus. Selecting lets typing replace the
    // given value.
    field.focus();
    field.select();
  });
}
