/*
 * Turns key presses on the tree into moves, opened or closed folders and actions on a row. `onKey`
 * asks the accelerators first, then `#walk`, then `#type`; whichever takes the key ends the
 * search, and the event goes no further. The row acted on comes from the selection, since focus
 * lies on the tree element itself. The letters typed so far and their time are kept between
 * presses, and `#walk` reads them too, because a space may be part of a name.
 */
import { canonicalAccelerator, type Platform } from '#contracts/shared/settings/accelerators.ts';
import { acceleratorsOf } from '../../commands/hotkey-registry.ts';
import { TREE_ROW_HEIGHT_PX, TYPE_AHEAD_MS } from '../limits.ts';
import { treeAccelerators, type TreeActions, type TreeCommand } from './actions.ts';
import type { TreeNavigation } from './navigation.ts';
import type { TreeRow } from './rows.ts';
import type { TreeSelection } from './selection.ts';

interface TreeKeyPorts {
  readonly tree: HTMLElement;
  readonly platform: Platform;
  readonly navigation: TreeNavigation;
  readonly selection: TreeSelection;
  readonly actions: TreeActions;
  showMenu(row: TreeRow): void;
}

/** The keyboard in the tree: arrows walk, open and close; letters jump to a name; the rest acts on the chosen rows. */
export class TreeKeys {
  readonly #ports: TreeKeyPorts;
  readonly #commands: ReadonlyMap<string, (row: TreeRow) => void>;
  #typed = '';
  #typedAt = 0;

  constructor(ports: TreeKeyPorts) {
    this.#ports = ports;
    const { actions, platform } = ports;
    const runs: Readonly<Record<TreeCommand, (row: TreeRow) => void>> = {
      copy: (row) => actions.copy(row, false),
      cut: (row) => actions.copy(row, true),
      paste: (row) => actions.paste(row),
      chooseAll: () => this.#chooseAll(),
      rename: (row) => actions.rename(row),
      trash: (row) => actions.trash(row),
      menu: (row) => ports.showMenu(row),
    };
    const accelerators = Object.entries(treeAccelerators(platform)) as [TreeCommand, string][];
    // `onKey` looks up what `acceleratorsOf` returns, so both sides must spell a combination
    // alike. Keys without a canonical form are kept as written.
    this.#commands = new Map(
      accelerators.map(([command, keys]) => [canonicalAccelerator(keys, platform) ?? keys, runs[command]]),
    );
  }

  onKey(event: KeyboardEvent): void {
    const { navigation, platform, selection, tree } = this.#ports;
    // Keys pressed in an element within the tree, such as an input, bubble up to here and are left
    // to it.
    if (event.target !== tree || event.isComposing || navigation.rows.length === 0) return;
    const row = selection.activeRow ?? navigation.rows[0]!;
    const command = acceleratorsOf(event, platform)
      .map((keys) => this.#commands.get(keys))
      .find(Boolean);
    // Commands come before the check for modifiers, since some of them need one. Other
    // combinations with Ctrl, Meta or Alt pass through untouched.
    if (command) command(row);
    else if (event.ctrlKey || event.metaKey || event.altKey) return;
    else if (!this.#walk(event, row) && !this.#type(event)) return;
    event.preventDefault();
    event.stopPropagation();
  }

  #walk({ key, shiftKey }: KeyboardEvent, row: TreeRow): boolean {
    const { navigation, selection, tree } = this.#ports;
    // This is -1 without an active row, so that ArrowDown leads to row 0.
    const at = selection.activeIndex;
    // One row less than fits, but at least one: with room for ten rows a page is nine.
    const page = Math.max(1, Math.floor(tree.clientHeight / TREE_ROW_HEIGHT_PX) - 1);
    const target = {
      ArrowDown: at + 1,
      ArrowUp: at - 1,
      PageDown: at + page,
      PageUp: at - page,
      Home: 0,
      End: navigation.rows.length - 1,
    }[key];
    // Compared with undefined because Home gives 0. An index may lie beyond either end, as with
    // ArrowDown on the last row, and is handed to `moveTo` as it is.
    if (target !== undefined) {
      navigation.moveTo(target, shiftKey);
      return true;
    }
    const isFolder = row.entry.type === 'directory';
    switch (key) {
      case 'ArrowRight':
        // The first press opens a folder, the next one goes to its first entry. An open folder
        // without entries has no such row below, so nothing moves, but the key still counts as
        // used.
        if (isFolder && !row.expanded) void navigation.setExpanded(row, true);
        else if (navigation.rows[at + 1]?.parentPath === row.entry.path) navigation.moveTo(at + 1);
        return true;
      case 'ArrowLeft':
        // Closes an open folder first; on any other row it goes up to the parent, and a closed
        // root stays put.
        if (row.expanded) void navigation.setExpanded(row, false);
        else if (row.parentPath !== undefined) navigation.moveTo(this.#parentIndex(at));
        return true;
      case ' ':
        // Soon after a letter the space belongs to the name, as in `my file`, so it is left to
        // `#type`.
        if (this.#isTyping()) return false;
        this.#ports.actions.open(row, true);
        return true;
      case 'Enter':
        this.#ports.actions.open(row, false);
        return true;
      case 'ContextMenu':
        this.#ports.showMenu(row);
        return true;
      case 'Escape':
        this.#ports.actions.cancel();
        return true;
      default:
        return false;
    }
  }

  /** Goes to the next row whose name begins with the letters typed in one go, or else with the last of them. */
  #type(event: KeyboardEvent): boolean {
    // Named keys such as `Tab` or `F5` have longer texts and are no letters.
    if (event.key.length !== 1) return false;
    const letter = event.key.toLowerCase();
    const { navigation, selection } = this.#ports;
    const at = Math.max(0, selection.activeIndex);
    const typed = (this.#isTyping() ? this.#typed : '') + letter;
    // More letters may fit the row that the first ones found.
    const found = typed === letter ? -1 : this.#indexOfName(typed, at);
    // Typing `r` twice looks for `rr` first. If no name begins so, only `r` is remembered and the
    // search starts one row further down, so repeating a letter walks through its names.
    this.#typed = found < 0 ? letter : typed;
    this.#typedAt = performance.now();
    const index = found < 0 ? this.#indexOfName(letter, at + 1) : found;
    if (index >= 0) navigation.moveTo(index);
    return true;
  }

  /** Looks from a row on, and after the last one from the top. */
  #indexOfName(start: string, from: number): number {
    const { rows } = this.#ports.navigation;
    const begins = ({ entry }: TreeRow): boolean => entry.name.toLowerCase().startsWith(start);
    // A start beyond the last row finds nothing here, and the search from the top takes over. The
    // result is -1 only if no row fits at all.
    const below = rows.findIndex((row, at) => at >= from && begins(row));
    return below < 0 ? rows.findIndex(begins) : below;
  }

  #isTyping(): boolean {
    return this.#typed !== '' && performance.now() - this.#typedAt < TYPE_AHEAD_MS;
  }

  /** The nearest row above that is one level higher. */
  #parentIndex(at: number): number {
    const { rows } = this.#ports.navigation;
    // With depths 0, 1, 2, 2 and `at` 3, row 2 is passed over as equally deep, and row 1 is the
    // answer.
    let index = at - 1;
    while (index > 0 && rows[index]!.depth >= rows[at]!.depth) index -= 1;
    return index;
  }

  #chooseAll(): void {
    const { navigation, selection } = this.#ports;
    // Takes what has a row now, without the roots; entries in closed folders aren't among them.
    selection.setSelection(navigation.rows.filter(({ isRoot }) => !isRoot).map(({ entry }) => entry.path));
    navigation.repaint();
  }
}
