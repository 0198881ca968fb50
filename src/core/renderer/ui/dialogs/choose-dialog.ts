import { t } from '#contracts/shared/i18n/translation.ts';
import type { DialogText } from './dialog-text.ts';
import { openDialog } from './open-dialog.ts';

export interface DialogChoice<Id extends string> {
  readonly id: Id;
  readonly label: DialogText;
  /** The safe main answer: it takes the focus. */
  readonly primary?: boolean | undefined;
  /** It can't be undone. */
  readonly danger?: boolean | undefined;
}

export interface ChooseDialogOptions<Id extends string> {
  readonly hint?: DialogText | undefined;
  readonly details?: string | undefined;
  readonly options: readonly DialogChoice<Id>[];
  /** The answer of a person who dismisses the dialog. */
  readonly dismissId: Id;
  readonly dismissLabel?: DialogText | undefined;
}

/** The id of the answer that the person chooses. */
export function chooseDialog<Id extends string>(title: DialogText, settings: ChooseDialogOptions<Id>): Promise<Id> {
  const { hint, details, options, dismissId, dismissLabel = () => t('dialogs.cancel') } = settings;
  return openDialog({ title, hint, details, cancelled: dismissId }, ({ answer, button, addChoices, addActions }) => {
    const buttons = options.map(({ id, label, primary, danger }) =>
      button(label, () => answer(id), danger ? 'app-danger' : primary ? 'app-primary' : undefined),
    );
    addChoices(...buttons);
    const dismiss = button(dismissLabel, () => answer(dismissId));
    // An option that only dismisses stands once.
    if (!options.some(({ id }) => id === dismissId)) addActions(dismiss);
    const preferred = buttons[options.findIndex((option) => option.primary)] ?? buttons[0] ?? dismiss;
    preferred.focus();
  });
}

/** What to do with text that is not saved. */
export function confirmUnsavedDialog(title: DialogText, hint?: DialogText): Promise<'save' | 'discard' | 'cancel'> {
  return chooseDialog<'save' | 'discard' | 'cancel'>(title, {
    hint,
    options: [
      { id: 'save', label: () => t('dialogs.save'), primary: true },
      { id: 'discard', label: () => t('dialogs.dontSave'), danger: true },
    ],
    dismissId: 'cancel',
  });
}
