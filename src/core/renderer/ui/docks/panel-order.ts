import type { PanelOrder, PanelSide } from './contract.ts';

interface Ordered {
  readonly key: string;
  readonly pluginId: string;
}

/** The side on which a person put an icon. The left list wins when both name it. */
export function savedSide(order: PanelOrder, key: string): PanelSide | undefined {
  if (order.left.includes(key)) return 'left';
  return order.right.includes(key) ? 'right' : undefined;
}

/**
 * The icons of one side in the saved order, those it does not name at the end. The icons of a plugin stand together at
 * the place of the first.
 */
export function groupInOrder<Entry extends Ordered>(
  entries: readonly Entry[],
  saved: readonly string[],
  standsAlone: (entry: Entry) => boolean,
): readonly (readonly Entry[])[] {
  const rank = new Map(saved.map((key, position) => [key, position]));
  const rankOf = ({ key }: Entry): number => rank.get(key) ?? saved.length;
  const sorted = entries.toSorted((one, other) => rankOf(one) - rankOf(other));
  const groups = Map.groupBy(sorted, (entry) => (standsAlone(entry) ? entry.key : entry.pluginId));
  return [...groups.values()];
}

/**
 * The order after some icons were put before another one, or at the end. `shown` holds the icons in the bars now; those
 * that only the saved order names keep their neighbours.
 */
export function moveKeys(
  saved: PanelOrder,
  shown: PanelOrder,
  moved: readonly string[],
  side: PanelSide,
  beforeKey: string | null,
): PanelOrder {
  const known = new Set([...shown.left, ...shown.right]);
  const arrange = (at: PanelSide): readonly string[] => {
    const keys = shown[at].filter((key) => !moved.includes(key));
    if (at === side) {
      const position = beforeKey === null ? -1 : keys.indexOf(beforeKey);
      keys.splice(position < 0 ? keys.length : position, 0, ...moved);
    }
    saved[at].forEach((key, position, all) => {
      if (!known.has(key)) keys.splice(keys.indexOf(all[position - 1] ?? '') + 1, 0, key);
    });
    return keys;
  };
  return { left: arrange('left'), right: arrange('right') };
}
