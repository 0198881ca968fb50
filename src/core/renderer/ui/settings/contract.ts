import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import type { SettingKey, SettingsPatch, SettingsSnapshot } from '#contracts/shared/settings/snapshot.ts';

/** Through this the sections of the settings screen read and change settings. */
export interface SettingsForm {
  current(): SettingsSnapshot;
  /** Stores these settings and leaves all others alone: they may have changed elsewhere meanwhile. */
  emit(patch: SettingsPatch): void;
  /** A row with a label, a mark when the value is not the person's own, and the control. */
  row(label: string, control: HTMLElement, key?: SettingKey): HTMLElement;
  readonly notify: (message: string, isError?: boolean) => void;
  /** Whether the part of the application that follows a setting is there. */
  offers(key: SettingKey): boolean;
  /** Draws the whole screen anew, after a change of many values at once. */
  rebuild(): void;
  /** Calls back once, when what is drawn now goes. */
  whenGone(end: () => void): void;
  /** A section's rows came after it was drawn: lets the search see them. */
  rowsChanged(parent: HTMLElement): void;
}

/** One page of the settings screen. */
export interface SettingsSection {
  readonly id: string;
  readonly title: MessageKey;
  /** Fills the section. One that stays empty is not shown. */
  render(form: SettingsForm, parent: HTMLElement): void;
  /** Called before the section is drawn anew, and when the screen closes. */
  leave?(): void;
}

/** Rows at the end of a section that another part owns. */
export interface SettingsBlock extends Pick<SettingsSection, 'render' | 'leave'> {
  /** The section's id. */
  readonly section: string;
}

/** What a feature adds to the settings screen. */
export interface SettingsAdditions {
  readonly sections?: readonly SettingsSection[];
  readonly blocks?: readonly SettingsBlock[];
  /** Draws the rows of the semantic index, below their heading in the AI section. */
  readonly renderSemanticIndex?: SettingsSection['render'] | undefined;
}

/** The settings whose values are of one type. */
export type SettingOf<Value> = {
  [Key in SettingKey]: SettingsSnapshot[Key] extends Value ? Key : never;
}[SettingKey];
