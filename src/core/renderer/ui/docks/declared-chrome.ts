/*
 * Flattens the declarations of plugins into one map from "pluginId:id" to an icon's data. Panels
 * and actions share these keys, and an item without onClick is a panel.
 */
import type { LocalizedText } from '#contracts/shared/i18n/localized-text.ts';
import type { DeclaredChrome } from './contract.ts';

export interface DeclaredItem {
  readonly pluginId: string;
  readonly title: LocalizedText;
  readonly icon: string;
  readonly onClick: (() => void) | undefined;
  readonly placement: string | undefined;
  readonly prewarm?: boolean | undefined;
}

/** The icons that manifests declare, by key. Of two with one key the later counts. */
export function declaredItems(declarations: readonly DeclaredChrome[]): ReadonlyMap<string, DeclaredItem> {
  const items = new Map<string, DeclaredItem>();
  for (const { pluginId, panels, actions } of declarations) {
    for (const { id, title, icon, prewarm } of panels) {
      items.set(`${pluginId}:${id}`, { pluginId, title, icon, prewarm, onClick: undefined, placement: undefined });
    }
    // Actions come after panels, so an action replaces a panel of the same plugin and id, in the
    // panel's place in the order.
    for (const { id, title, icon, onClick, placement } of actions) {
      items.set(`${pluginId}:${id}`, { pluginId, title, icon, onClick, placement });
    }
  }
  return items;
}
