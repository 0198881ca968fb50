/*
 * Builds the menu entries for the icon that holds the target. It reads the order of the bar and
 * expresses each move as "before this key", with null for the end of a side; the moving itself is
 * left to `move`.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import type { MenuEntry } from '../menus/context-menu.ts';
import type { ActivityBar } from './activity-bar.ts';
import type { PanelSide } from './contract.ts';

type Move = (keys: readonly string[], side: PanelSide, beforeKey: string | null) => void;

/** Moves an icon without a pointer: up, down, and to the other side. Empty for an icon that has a fixed place. */
export function iconMenu(
  bars: Readonly<Record<PanelSide, ActivityBar>>,
  target: Node,
  move: Move,
): readonly MenuEntry[] {
  const side = bars.left.el.contains(target) ? 'left' : 'right';
  const { groups } = bars[side];
  const at = groups.findIndex(({ el }) => el.contains(target));
  const icon = groups[at];
  if (!icon) return [];
  const keyAt = (position: number): string | null => groups[position]?.keys[0] ?? null;
  const other = side === 'left' ? 'right' : 'left';
  return [
    { label: t('panels.moveUp'), disabled: at === 0, action: () => move(icon.keys, side, keyAt(at - 1)) },
    {
      label: t('panels.moveDown'),
      disabled: at === groups.length - 1,
      // The icon has to pass its neighbour, so it goes before the one after that. For the last but
      // one there is none, and null puts it at the end.
      action: () => move(icon.keys, side, keyAt(at + 2)),
    },
    'sep',
    {
      label: t(other === 'left' ? 'panels.moveLeft' : 'panels.moveRight'),
      action: () => move(icon.keys, other, null),
    },
  ];
}
