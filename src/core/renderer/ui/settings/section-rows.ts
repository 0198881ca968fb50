import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { GlobSwitches, SettingKey, SettingsSnapshot } from '#contracts/shared/settings/snapshot.ts';
import { element } from '../kit/element.ts';
import type { SettingOf, SettingsForm } from './contract.ts';
import {
  checkBox,
  type Choice,
  numberInput,
  type NumberBounds,
  select,
  type TextFieldOptions,
  textInput,
} from './controls.ts';
import { globMapEditor } from './glob-map-editor.ts';

/** The settings whose values are some of a few words. */
type ChoiceKey = SettingOf<string>;

interface TextRowOptions extends TextFieldOptions {
  /** A blank entry gives way to the value before it. */
  readonly required?: boolean;
  /** Turns what was typed into the value to store. */
  readonly tidy?: (text: string) => string;
}

/** Fills a section of the settings screen, row by row. A setting that nothing follows gets no row. */
export class SectionRows {
  readonly form: SettingsForm;
  readonly #parent: HTMLElement;
  #heading: HTMLElement | undefined;

  constructor(form: SettingsForm, parent: HTMLElement) {
    this.form = form;
    this.#parent = parent;
  }

  toggle(key: SettingOf<boolean>, label: MessageKey, hint?: MessageKey): void {
    this.row(key, label, hint, () => {
      const box = checkBox(this.form.current()[key], (checked) => this.form.emit({ [key]: checked }));
      return element('span', { class: 'v-check' }, box);
    });
  }

  choice<Key extends ChoiceKey>(
    key: Key,
    label: MessageKey,
    choices: readonly Choice<SettingsSnapshot[Key]>[],
    hint?: MessageKey,
  ): void {
    this.row(key, label, hint, () =>
      select<SettingsSnapshot[Key]>(choices, this.form.current()[key], (value) => this.form.emit({ [key]: value })),
    );
  }

  number(key: SettingOf<number>, label: MessageKey, bounds: NumberBounds, hint?: MessageKey): void {
    this.row(key, label, hint, () =>
      numberInput(this.form.current()[key], bounds, (value) => this.form.emit({ [key]: value })),
    );
  }

  text(key: ChoiceKey, label: MessageKey, { required = false, tidy, ...options }: TextRowOptions = {}): void {
    this.row(key, label, undefined, () => {
      const change = (typed: string): string | null => {
        const text = tidy?.(typed) ?? typed;
        if (required && text === '') return null;
        this.form.emit({ [key]: text });
        return text;
      };
      return textInput(this.form.current()[key], change, options);
    });
  }

  /** A list in one text field, its items set apart by commas or blanks. */
  list<Key extends SettingOf<readonly (string | number)[]>>(
    key: Key,
    label: MessageKey,
    parse: (items: readonly string[]) => SettingsSnapshot[Key] | null,
    placeholder: MessageKey,
  ): void {
    this.row(key, label, undefined, () => {
      const change = (text: string): string | null => {
        const parsed = parse(text.split(/[\s,]+/).filter(Boolean));
        if (parsed) this.form.emit({ [key]: parsed });
        return parsed && parsed.join(', ');
      };
      return textInput(this.form.current()[key].join(', '), change, { placeholder: t(placeholder) });
    });
  }

  globs(key: SettingOf<GlobSwitches>, label: MessageKey, hint?: MessageKey): void {
    this.row(key, label, hint, () =>
      globMapEditor(this.form.current()[key], (globs) => this.form.emit({ [key]: globs })),
    );
  }

  /** Any other control for a setting. */
  row(key: SettingKey, label: MessageKey, hint: MessageKey | undefined, control: () => HTMLElement): void {
    if (this.form.offers(key)) this.add(this.form.row(t(label), control(), key), hint);
  }

  /** A row, or a block, that belongs to no single setting. */
  add(row: HTMLElement, hint?: MessageKey): void {
    if (this.#heading) this.#parent.append(this.#heading);
    this.#heading = undefined;
    this.#parent.append(row);
    if (hint) this.#parent.append(element('p', { class: 'settings-hint' }, t(hint)));
  }

  /** Heads the rows that follow; without any it is not drawn. */
  subheading(label: MessageKey): void {
    this.#heading = element('h3', { class: 'settings-subsection' }, t(label));
  }
}
