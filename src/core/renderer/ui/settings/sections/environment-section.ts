/*
 * Builds the settings section for language servers, debug adapters and developer tool paths. Both
 * kinds of list follow one cycle: a control works out a complete new value from `form.current()`,
 * emits it under the setting's key, and then redraws its own lines from the form. The form holds
 * the state and the DOM is rebuilt from it, so the emit has to come before the redraw. The
 * registry lists can be edited and reset, while the lists of chosen paths can only have entries
 * cleared.
 */
import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { DEFAULT_SETTINGS } from '#core/shared/settings/defaults.ts';
import { PREFERENCE_LIMITS } from '#core/shared/settings/limits.ts';
import { element } from '../../kit/element.ts';
import { kitButton } from '../../kit/kit-button.ts';
import type { SettingsForm } from '../contract.ts';
import { checkBox, textInput } from '../controls.ts';
import { redraw } from '../redraw.ts';
import { SectionRows } from '../section-rows.ts';

export function renderEnvironmentSection(form: SettingsForm, parent: HTMLElement): void {
  const rows = new SectionRows(form, parent);
  renderRegistry(rows, 'languageServers', 'settings.languageServers', 'settings.languageServersHint');
  // `allowZero` is added in a new object, so the shared limits stay as they are for other readers.
  rows.number(
    'lspIdleShutdownMinutes',
    'settings.lspIdleShutdown',
    { ...PREFERENCE_LIMITS.lspIdleShutdownMinutes, allowZero: true },
    'settings.lspIdleShutdownHint',
  );
  renderRegistry(rows, 'debugAdapters', 'settings.debugAdapters');
  rows.subheading('settings.subsectionRuntimes');
  renderSelections(rows, 'developerEnvironments', 'settings.developerEnvironmentsHint');
  renderSelections(rows, 'developerProfilers');
}

interface Program {
  readonly id: string;
  readonly label?: string;
  readonly command: string;
  readonly enabled: boolean;
}

/** The programs of one kind: each switched on or off, with the command that starts it. */
function renderRegistry(
  rows: SectionRows,
  key: 'languageServers' | 'debugAdapters',
  label: MessageKey,
  hint?: MessageKey,
): void {
  const { form } = rows;
  rows.row(key, label, hint, () => {
    const lines = element('div');
    // The emitted value is the whole list under its key, not the one changed program. `draw` reads
    // the form again, so the new value must have reached `form.current()` by the time the redraw
    // starts.
    const apply = (next: readonly Program[]): void => {
      form.emit({ [key]: next });
      redraw(lines, '.settings-line', draw);
    };
    const line = (program: Program, index: number): HTMLElement => {
      // `||` rather than `??`, so an empty label falls back to the id just as a missing one does.
      const name = program.label || program.id;
      // Starts from the form's present list, so changes to other programs since this line was
      // drawn are kept. `with` returns a copy: for index 1 of three programs, the first and third
      // are carried over and the array in the settings is not mutated.
      const replace = (change: Partial<Program>): void =>
        apply((form.current()[key] as readonly Program[]).with(index, { ...program, ...change }));
      const box = checkBox(program.enabled, (enabled) => replace({ enabled }));
      box.setAttribute('aria-label', name);
      const command = textInput(program.command, (text) => {
        // An empty command emits nothing, so the stored command stays in the settings.
        if (text === '') return null;
        replace({ command: text });
        return text;
      });
      command.setAttribute('aria-label', t('settings.registryCommand', { name }));
      return element(
        'div',
        { class: 'settings-line' },
        element('label', { class: 'v-check' }, box, element('span', {}, name)),
        command,
      );
    };
    const draw = (): void => lines.replaceChildren(...(form.current()[key] as readonly Program[]).map(line));
    draw();
    // The defaults are a shared module value, so the form is given a deep copy and later changes
    // can't reach them. The reset replaces the whole list, including the on and off switches.
    const reset = (): void => apply(structuredClone(DEFAULT_SETTINGS[key]) as readonly Program[]);
    const button = kitButton({ label: t('settings.registryReset'), onClick: reset });
    return element('div', { class: 'settings-block' }, lines, button);
  });
}

/** The paths that a person chose for tools, by the name of each. */
function renderSelections(
  rows: SectionRows,
  key: 'developerEnvironments' | 'developerProfilers',
  hint?: MessageKey,
): void {
  const { form } = rows;
  rows.row(key, `settings.${key}`, hint, () => {
    const lines = element('div', { class: 'settings-block' });
    const clear = (name: string): void => {
      // Builds a new record without this name instead of deleting from the current one. With
      // entries for `a` and `b`, clearing `a` emits a record that holds just `b`.
      form.emit({ [key]: Object.fromEntries(Object.entries(form.current()[key]).filter(([each]) => each !== name)) });
      redraw(lines, '.settings-line', draw);
    };
    const draw = (): void => {
      // A name stored with an empty path counts as not chosen. If no other entries remain, the
      // hint for an empty list is shown.
      const chosen = Object.entries(form.current()[key]).filter(([, path]) => path !== '');
      const drawn = chosen.map(([name, path]) =>
        element(
          'div',
          { class: 'settings-line' },
          element('span', {}, name),
          element('code', { title: path }, path),
          kitButton({ label: t('settings.selectionClear'), variant: 'ghost', onClick: () => clear(name) }),
        ),
      );
      lines.replaceChildren(
        ...(drawn.length > 0 ? drawn : [element('p', { class: 'settings-hint' }, t('settings.selectionsEmpty'))]),
      );
    };
    draw();
    return lines;
  });
}
