import { t } from '#contracts/shared/i18n/translation.ts';
import { label, type DialogText } from './dialog-text.ts';
import { openDialog } from './open-dialog.ts';
import { PickList, type PickOption } from './pick-list.ts';

export interface PickDialogSettings {
  readonly hint?: DialogText | undefined;
  readonly pluginName?: DialogText | undefined;
  /** Buttons side by side, for two or three short options. */
  readonly inline?: boolean | undefined;
  /** The value in force. */
  readonly current?: string | undefined;
  /** Whether the list can be filtered; long ones can when this is left out. */
  readonly filter?: boolean | undefined;
  readonly signal?: AbortSignal | undefined;
}

/** The value of the option that the person chooses; null for none. */
export function pickDialog(
  title: DialogText,
  options: readonly PickOption[],
  settings: PickDialogSettings = {},
): Promise<string | null> {
  let list: PickList | undefined;
  const goBack = (): boolean => list?.back() ?? false;
  return openDialog<string | null>({ ...settings, title, cancelled: null, goBack }, (dialog) => {
    const { answer, button } = dialog;
    const dismiss = (): void => answer(null);
    if (settings.inline) {
      const buttons = options.map((option) => {
        const made = button(option.label, () => answer(option.value));
        dialog.onLanguageChange(() => (made.title = option.hint === undefined ? '' : label(option.hint)));
        return made;
      });
      dialog.addChoices(...buttons);
      dialog.addActions(button(() => t('dialogs.cancel'), dismiss));
      buttons[0]?.focus();
      return;
    }
    const choices = new PickList(
      options,
      { isMarked: ({ value }) => value === settings.current, activate: ({ value }) => answer(value) },
      settings.filter,
    );
    list = choices;
    choices.mount(dialog.box);
    dialog.onLanguageChange(() => choices.refresh());
    dialog.addActions(button(() => t('dialogs.cancel'), dismiss));
  });
}

export interface PickManySettings {
  readonly hint?: DialogText | undefined;
  /** The values chosen at the start. */
  readonly selected?: readonly string[] | undefined;
  /** The most values that may be chosen. */
  readonly max?: number | undefined;
  /** Further buttons, each an answer of its own. */
  readonly actions?: readonly { readonly id: string; readonly label: DialogText }[] | undefined;
}

export type PickManyAnswer = { readonly values: readonly string[] } | { readonly action: string } | null;

/** The values that the person chooses, or the further button they press; null for neither. */
export function pickManyDialog(
  title: DialogText,
  options: readonly PickOption[],
  { hint, selected = [], max = Number.POSITIVE_INFINITY, actions = [] }: PickManySettings = {},
): Promise<PickManyAnswer> {
  const chosen = new Set(selected);
  let list: PickList | undefined;
  const goBack = (): boolean => list?.back() ?? false;
  return openDialog<PickManyAnswer>({ title, hint, cancelled: null, goBack }, (dialog) => {
    const { answer, button } = dialog;
    const dismiss = (): void => answer(null);
    const choices = new PickList(options, {
      isMarked: ({ value }) => chosen.has(value),
      activate({ value }) {
        if (!chosen.delete(value) && chosen.size < max) chosen.add(value);
        choices.refresh();
      },
    });
    list = choices;
    choices.mount(dialog.box);
    dialog.onLanguageChange(() => choices.refresh());
    const shownValues = (): string[] => options.map(({ value }) => value).filter((value) => chosen.has(value));
    dialog.addActions(
      button(() => t('dialogs.cancel'), dismiss),
      ...actions.map((action) => button(action.label, () => answer({ action: action.id }))),
      button(
        () => t('dialogs.choose'),
        () => answer({ values: shownValues() }),
        'app-primary',
      ),
    );
  });
}
