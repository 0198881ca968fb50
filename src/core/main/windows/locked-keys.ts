import type { KeyInput, KeyPattern, MenuItem } from '#contracts/shared/shell/index.ts';

const command = ['control', 'meta'] as const;
const variant = ['shift', 'alt'] as const;

/** The browser's keys for reloading a page and for its developer tools, which of a workbench only a running terminal gets. */
export const LOCKED_KEYS: readonly KeyPattern[] = [
  { key: 'F5' },
  { key: 'R', held: [command] },
  { key: 'I', held: [command, variant] },
  { key: 'J', held: [command, variant] },
];

/** A key press as an accelerator, as the application menu would write it. */
function acceleratorOf(input: KeyInput, platform: NodeJS.Platform): string {
  const parts = [
    input.meta && (platform === 'darwin' ? 'Command' : 'Super'),
    input.control && 'Control',
    input.shift && 'Shift',
    input.alt && 'Alt',
    input.key,
  ];
  return parts.filter(Boolean).join('+');
}

export interface ProductShortcutPorts {
  readonly platform: NodeJS.Platform;
  /** The action that a menu item's id stands for, or null. */
  readonly actionOf: (id: string) => string | null;
  readonly acceleratorsEqual: (left: string, right: string, platform: NodeJS.Platform) => boolean;
  /** Actions whose shortcut may be one of the locked keys. */
  readonly actions: ReadonlySet<string>;
}

/** The menu action that a locked key press stands for, or null: F5 may start a run, but never a reload. */
export function productShortcutAction(
  items: readonly MenuItem[],
  input: KeyInput,
  ports: ProductShortcutPorts,
): string | null {
  const pressed = acceleratorOf(input, ports.platform);
  for (const item of items) {
    const action = item.id === undefined ? null : ports.actionOf(item.id);
    const matches =
      action !== null &&
      ports.actions.has(action) &&
      item.enabled !== false &&
      item.accelerator !== undefined &&
      ports.acceleratorsEqual(item.accelerator, pressed, ports.platform);
    if (matches) return action;
    const below = item.submenu ? productShortcutAction(item.submenu, input, ports) : null;
    if (below !== null) return below;
  }
  return null;
}
