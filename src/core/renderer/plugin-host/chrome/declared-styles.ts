import { element } from '../../ui/kit/element.ts';
import type { PluginEntry } from '../activation/contract.ts';

export interface DeclaredStyleOptions<Entry> {
  isLive(): boolean;
  /** Whether the plugin still wants the sheet that `read` gives. */
  isWaiting(pluginId: string): boolean;
  read(entry: Entry): Promise<string | null>;
}

/** By plugin id. The page's head has at most one for each. */
export function pluginStyleElements(): Map<string, HTMLStyleElement> {
  const styles = document.head.querySelectorAll<HTMLStyleElement>('style[data-plugin]');
  return new Map(Array.from(styles, (style) => [style.dataset['plugin'] ?? '', style]));
}

/** Only a builtin plugin may style the window. One whose sheet can't be read goes without. */
export async function mountDeclaredStyles<Entry extends Pick<PluginEntry, 'id' | 'builtin'>>(
  entries: readonly Entry[],
  options: DeclaredStyleOptions<Entry>,
): Promise<void> {
  const isWanted = (id: string): boolean => options.isLive() && options.isWaiting(id) && !pluginStyleElements().has(id);
  for (const entry of entries) {
    if (!entry.builtin || !isWanted(entry.id)) continue;
    const text = await options.read(entry).catch(() => null);
    if (!text || !isWanted(entry.id)) continue;
    document.head.append(element('style', { 'data-plugin': entry.id, 'data-declared': '1' }, text));
  }
}
