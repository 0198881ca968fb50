import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { resolveLocalizedText, type LocalizedText } from '#contracts/shared/i18n/localized-text.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { element } from '../kit/element.ts';
import { icon, isIconName } from '../kit/icon.ts';
import type { HostViewSpec, PanelBehavior, PanelSide } from './contract.ts';

/** One icon of the activity bars, and what it opens or does. The dock alone changes it. */
export interface DockEntry {
  /** "plugin:panel", unique in the dock. */
  readonly key: string;
  readonly pluginId: string;
  readonly defaultSide: PanelSide;
  /** Mounted from a manifest, so that the plugin may bind it later. */
  readonly isDeclared: boolean;
  readonly button: HTMLButtonElement;
  side: PanelSide;
  title: { readonly titleKey: MessageKey } | { readonly text: LocalizedText };
  icon: string;
  /** Of a declared action that the person can't move. */
  placement?: string | undefined;
  /** Of a declared panel that is to be drawn before it is opened. */
  prewarm?: boolean | undefined;
  behavior?: PanelBehavior | undefined;
  onClick?: (() => void) | undefined;
  readonly external?: HostViewSpec | undefined;
  /** Made when the panel is first shown; it moves with the icon. */
  body?: HTMLElement | undefined;
}

export function entryLabel({ title }: DockEntry): string {
  return 'titleKey' in title ? t(title.titleKey) : resolveLocalizedText(title.text);
}

export function createIconButton(onClick: () => void): HTMLButtonElement {
  return element('button', { type: 'button', class: 'activity-btn', onclick: onClick });
}

export function labelButton(button: HTMLElement, label: string): void {
  button.title = label;
  button.setAttribute('aria-label', label);
}

export function drawEntryButton(entry: DockEntry): void {
  labelButton(entry.button, entryLabel(entry));
  applyPluginIcon(entry.button, entry.icon);
}

/** Draws an icon of the catalogue; any other value is shown as the text it is. */
export function applyPluginIcon(target: HTMLElement, value: string): void {
  const name = value.trim();
  target.replaceChildren(isIconName(name) ? icon(name) : name);
}
