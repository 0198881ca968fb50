import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import type { PluginPackageFold } from '#contracts/shared/product/policy.ts';

/**
 * The stored "plugins" with the states of removed packages under their successors. Options that the
 * successor has itself win. Answers the same value when nothing applies.
 */
export function applyPluginPackageFolds(plugins: unknown, folds: readonly PluginPackageFold[]): unknown {
  if (!isPlainRecord(plugins)) return plugins;
  const applicable = folds.filter(({ removed }) => Object.hasOwn(plugins, removed));
  if (applicable.length === 0) return plugins;
  const folded = { ...plugins };
  for (const { removed, into } of applicable) {
    const state = folded[removed];
    delete folded[removed];
    const successor = Object.hasOwn(folded, into) ? folded[into] : { config: {} };
    if (!isPlainRecord(successor)) continue;
    folded[into] = { ...successor, config: { ...configOf(state), ...configOf(successor) } };
  }
  return folded;
}

function configOf(state: unknown): Record<string, unknown> {
  return isPlainRecord(state) && isPlainRecord(state['config']) ? state['config'] : {};
}

/** A panel order without the panels of removed packages. */
export function withoutFoldedPanels(order: readonly string[], folds: readonly PluginPackageFold[]): readonly string[] {
  return order.filter((panel) => !folds.some(({ removed }) => panel.startsWith(`${removed}:`)));
}

/** The key under which a removed package stored the secret that now has the given key, if any. */
export function foldedSecretKey(
  key: string,
  scope: 'machine' | 'project',
  folds: readonly PluginPackageFold[],
): string | null {
  for (const { removed, into, secretScope, secretNamespaces } of folds) {
    if (secretScope !== scope) continue;
    if (secretNamespaces.some((namespace) => key.startsWith(`${into}:${namespace}:`))) {
      return removed + key.slice(into.length);
    }
  }
  return null;
}
