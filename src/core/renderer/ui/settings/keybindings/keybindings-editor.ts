/*
 * Lists the offered commands with their keys, marks keys that are used twice, and turns clicks
 * into changes of the stored overrides. `render` keeps the form and the parent element, which
 * later callbacks need. A recorded, cleared or reset key goes through `#setKeys`, which emits the
 * whole new map, has the form rebuild and puts the focus back. Accelerators are compared in
 * canonical form, so two spellings of the same keys count as equal.
 */
import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { canonicalAccelerator, type Platform } from '#contracts/shared/settings/accelerators.ts';
import {
  COMMAND_LABEL_KEYS,
  CONFIGURABLE_COMMANDS,
  DEFAULT_KEYBINDINGS,
  menuActionCommandId,
  type MenuAction,
} from '#core/shared/settings/commands.ts';
import { keybindingFor } from '#core/shared/settings/keybindings.ts';
import { confirmDialog } from '../../dialogs/confirm-dialog.ts';
import { element } from '../../kit/element.ts';
import { kitButton } from '../../kit/kit-button.ts';
import type { SettingsForm, SettingsSection } from '../contract.ts';
import { EDITOR_KEYS } from './editor-keys.ts';
import { recordKeys } from './key-recorder.ts';
import { keybindingRow } from './keybinding-row.ts';
import { type ImportKeybindings, KeymapImportControls } from './keymap-import.ts';

export interface KeybindingsEditorPorts {
  readonly platform: Platform;
  /** Whether the window has a command at all. */
  readonly isOffered: (action: MenuAction) => boolean;
  readonly importKeybindings?: ImportKeybindings | undefined;
}

/** The section of the settings screen in which a person gives commands their keys. */
export class SettingsKeybindingsEditor implements SettingsSection {
  readonly id = 'keybindings';
  readonly title = 'settings.sectionKeybindings';
  readonly #ports: KeybindingsEditorPorts;
  readonly #import: KeymapImportControls | undefined;
  #form: SettingsForm | undefined;
  #rows: HTMLElement | undefined;
  /**
   * Set only while a button records, so it also serves as the flag for that.
   */
  #stopKeyRecording: (() => void) | undefined;

  constructor(ports: KeybindingsEditorPorts) {
    this.#ports = ports;
    const { importKeybindings } = ports;
    this.#import =
      importKeybindings &&
      new KeymapImportControls({
        importKeybindings,
        // The form is read at the time of the call, as there is none before the first `render`.
        changed: () => this.#form?.rebuild(),
        reportError: (message) => this.#form?.notify(message, true),
      });
  }

  render(form: SettingsForm, parent: HTMLElement): void {
    this.#form = form;
    this.#rows = parent;
    const resetAll = async (): Promise<void> => {
      const isSure = await confirmDialog(() => t('settings.keysResetAllConfirm'), {
        hint: () => t('settings.keysResetAllHint'),
        ok: () => t('settings.keysResetAll'),
        danger: true,
      });
      if (!isSure) return;
      // An empty map drops the overrides of unknown commands too, not just those listed here.
      form.emit({ keybindings: {} });
      form.rebuild();
    };
    const commands = CONFIGURABLE_COMMANDS.filter((action) => this.#ports.isOffered(action));
    const keysOf = (action: MenuAction): string => this.#canonical(keybindingFor(form.current(), action));
    // Commands with the same keys fall into one group: if save and another command both have F7,
    // each finds the other there.
    const byKeys = Map.groupBy(commands, keysOf);
    const rows = commands.map((action) => {
      const keys = keysOf(action);
      const commandsToo = (byKeys.get(keys) ?? []).filter((other) => other !== action);
      const ofEditor = EDITOR_KEYS.filter(([accelerator]) => this.#canonical(accelerator) === keys);
      const conflicts = [
        ...commandsToo.map((other) => COMMAND_LABEL_KEYS[other]),
        ...ofEditor.map(([, label]) => label),
      ];
      // Commands without keys all share the group of the empty string; without this check they
      // would be shown as conflicting with one another.
      return this.#row(form, action, keys ? conflicts : []);
    });
    parent.append(
      element('p', { class: 'settings-hint' }, t('settings.keysHint')),
      ...(this.#import ? [this.#import.render()] : []),
      ...rows,
      element('div', {}, kitButton({ label: t('settings.keysResetAll'), onClick: () => void resetAll() })),
    );
  }

  leave(): void {
    this.stopRecording();
  }

  stopRecording(): void {
    // This ends the recording without keys; the callback given to `recordKeys` then empties the
    // field.
    this.#stopKeyRecording?.();
  }

  /** Equal for all accelerators that mean the same keys; empty for none. */
  #canonical(accelerator: string): string {
    return canonicalAccelerator(accelerator, this.#ports.platform) ?? '';
  }

  #isDefault(action: MenuAction, accelerator: string): boolean {
    return this.#canonical(accelerator) === this.#canonical(DEFAULT_KEYBINDINGS[action]);
  }

  #row(form: SettingsForm, action: MenuAction, conflicts: readonly MessageKey[]): HTMLElement {
    const accelerator = keybindingFor(form.current(), action);
    const isMac = this.#ports.platform === 'darwin';
    return keybindingRow({
      action,
      accelerator,
      isMac,
      isChanged: !this.#isDefault(action, accelerator),
      conflicts,
      record: (button) => {
        // A second click on the recording button ends it and must not start another one.
        if (this.#stopKeyRecording) {
          this.stopRecording();
          return;
        }
        const label = button.textContent;
        button.textContent = t('settings.keysPress');
        // The field is emptied first, so that the next click can record again. The label has to be
        // restored here because an ending without keys leads to no rebuild.
        this.#stopKeyRecording = recordKeys(button, isMac, (recorded) => {
          this.#stopKeyRecording = undefined;
          button.textContent = label;
          if (recorded !== null) this.#setKeys(form, action, recorded);
        });
      },
      // Empty keys are stored as an override, which keeps the default from applying; a reset
      // removes the override instead.
      clear: () => this.#setKeys(form, action, ''),
      reset: () => this.#setKeys(form, action, DEFAULT_KEYBINDINGS[action]),
    });
  }

  /** Overrides are stored by command id; one that an older build stored by the action goes. */
  #setKeys(form: SettingsForm, action: MenuAction, accelerator: string): void {
    const id = menuActionCommandId(action);
    // Entries of other commands are carried over because the emitted map is complete: one left out
    // here would be lost.
    const others = Object.entries(form.current().keybindings).filter(([key]) => key !== id && key !== action);
    const isDefault = this.#isDefault(action, accelerator);
    // Defaults are not stored. With { save: 'F7' }, recording Control+N leaves only the entry
    // under the command id, and choosing the default leaves none.
    form.emit({ keybindings: Object.fromEntries(isDefault ? others : [...others, [id, accelerator]]) });
    form.rebuild();
    // The rebuild can replace the button that was used, so the one now standing for the command is
    // looked up.
    this.#rows?.querySelector<HTMLElement>(`[data-command="${action}"] .settings-key`)?.focus({ preventScroll: true });
  }
}
