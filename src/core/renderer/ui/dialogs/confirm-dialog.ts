import { t } from '#contracts/shared/i18n/translation.ts';
import type { DialogText } from './dialog-text.ts';
import { openDialog } from './open-dialog.ts';

export interface ConfirmDialogOptions {
  readonly hint?: DialogText | undefined;
  readonly details?: string | undefined;
  readonly pluginName?: DialogText | undefined;
  /** What the accepting button says: the deed, not "yes". */
  readonly ok?: DialogText | undefined;
  readonly cancel?: DialogText | undefined;
  /** What is accepted can't be undone. */
  readonly danger?: boolean | undefined;
  /** A third button that leaves the dialog open. */
  readonly extra?: { readonly label: DialogText; readonly action: () => void } | undefined;
  readonly signal?: AbortSignal | undefined;
}

/** Whether the person accepts. */
export function confirmDialog(title: DialogText, options: ConfirmDialogOptions = {}): Promise<boolean> {
  const { ok = () => t('dialogs.continue'), cancel = () => t('dialogs.cancel'), danger, extra } = options;
  return openDialog({ ...options, title, cancelled: false }, ({ answer, button, addActions }) => {
    const accept = button(ok, () => answer(true), danger ? 'app-danger' : 'app-primary');
    addActions(
      button(cancel, () => answer(false)),
      extra && button(extra.label, extra.action),
      accept,
    );
    accept.focus();
  });
}
