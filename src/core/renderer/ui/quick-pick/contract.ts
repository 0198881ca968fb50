import type { IconName } from '../kit/icon.ts';

export interface QuickPickItem {
  readonly id: string;
  /** The main text. Typed letters are sought in it first and marked there. */
  readonly label: string;
  /** Dimmed, behind the label; sought where the label does not match. */
  readonly description?: string | undefined;
  /** Sought in place of the description, and never shown. */
  readonly searchText?: string | undefined;
  /** A second line. */
  readonly detail?: string | undefined;
  /** From the icon catalogue, or the icon of a file by its name. */
  readonly icon?: IconName | { readonly file: string } | undefined;
  /** Keys as people read them. */
  readonly keybinding?: string | undefined;
  /** The caption under which it stands. */
  readonly group?: string | undefined;
  /** It can't be chosen, and what is typed hides it. */
  readonly disabled?: boolean | undefined;
  /** It stands above all others whatever is typed: notices, and ways to another kind of list. */
  readonly pinned?: boolean | undefined;
}

/** Either a list, or something like one that makes its items when they are asked for. */
export type QuickPickList<Item extends QuickPickItem> =
  | readonly Item[]
  | { readonly length: number; itemAt(index: number): Item };

/** Is asked again with every change of the input. The signal tells when the answer is no longer wanted. */
export type QuickPickSource<Item extends QuickPickItem> = (
  text: string,
  signal: AbortSignal,
) => Promise<QuickPickList<Item>>;

export interface QuickPickOptions<Item extends QuickPickItem> {
  readonly placeholder: string;
  readonly value?: string | undefined;
  readonly items: QuickPickList<Item> | QuickPickSource<Item>;
  /** The item that holds now: it is highlighted at first. */
  readonly selected?: string | undefined;
  /** The source has chosen and sorted its items already. */
  readonly preFiltered?: boolean | undefined;
  /** The part of the input by which the items are ranked. */
  readonly filterText?: ((text: string) => string) | undefined;
  readonly emptyText?: string | undefined;
  /** Calls back when the source has other items for the same text. Answers the function that ends this. */
  readonly onItemsChanged?: ((changed: () => void) => () => void) | undefined;
  /** Hears of every change of the highlighted item; undefined for none. */
  readonly onHighlight?: ((item: Item | undefined) => void) | undefined;
}

export interface ScoredRow<Item extends QuickPickItem = QuickPickItem> {
  readonly item: Item;
  readonly score: number;
  /** Where the typed letters stand in the label, ascending. */
  readonly matches: readonly number[];
}
