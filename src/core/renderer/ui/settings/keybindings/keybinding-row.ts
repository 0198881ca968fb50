/*
 * Builds one row for a command: its name and category, a conflict note, and the buttons that
 * record, reset or clear its keys. It keeps no state and stores nothing: clicks go to the
 * callbacks in the options, and the caller draws a new row when the keys change. Reset and clear
 * are offered only where they would have an effect.
 */
import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { formatAccelerator } from '#contracts/shared/settings/accelerators.ts';
import { COMMAND_CATEGORY_KEYS, COMMAND_LABEL_KEYS, type MenuAction } from '#core/shared/settings/commands.ts';
import { element } from '../../kit/element.ts';
import { kitButton } from '../../kit/kit-button.ts';

export interface KeybindingRowOptions {
  readonly action: MenuAction;
  /** Empty for a command without keys. */
  readonly accelerator: string;
  readonly isMac: boolean;
  /** Whether the person chose these keys, or chose none. */
  readonly isChanged: boolean;
  /** What else has the same keys. */
  readonly conflicts: readonly MessageKey[];
  readonly record: (button: HTMLButtonElement) => void;
  readonly clear: () => void;
  readonly reset: () => void;
}

/** A command with its keys: a click on them records new ones. */
export function keybindingRow(options: KeybindingRowOptions): HTMLElement {
  const { action, accelerator, conflicts } = options;
  const name = t(COMMAND_LABEL_KEYS[action]);
  // The formatted text is for display and the spoken label alone; the emptiness checks below use
  // the stored accelerator, because a command without keys still gets a text here.
  const keys = accelerator === '' ? t('settings.keysNone') : formatAccelerator(accelerator, options.isMac);
  const button = element(
    'button',
    {
      type: 'button',
      class: accelerator === '' ? 'settings-key none' : 'settings-key',
      title: t('settings.keysRecord'),
      'aria-label': `${name}: ${keys}`,
      // The button itself is handed over, since recording listens on it and changes its text.
      onclick: () => options.record(button),
    },
    keys,
  );
  const others = conflicts.map((each) => t(each)).join(', ');
  // The note and the two extra buttons give way to `false` when they don't apply.
  return element(
    'div',
    { class: 'settings-row settings-key-row', 'data-command': action },
    element(
      'span',
      { class: 'settings-label' },
      name,
      element('span', { class: 'settings-key-category' }, t(COMMAND_CATEGORY_KEYS[action])),
    ),
    others !== '' &&
      element('span', { class: 'settings-key-conflict' }, t('settings.keysConflict', { commands: others })),
    options.isChanged && kitButton({ label: t('settings.keysReset'), icon: 'undo', onClick: options.reset }),
    accelerator !== '' && kitButton({ label: t('settings.keysClear'), icon: 'close', onClick: options.clear }),
    button,
  );
}
