/** What the host tells the script that draws the application menu: plain JSON. */
export interface MenuEntryData {
  /** Where the entry is in the template, which is what a choice answers. */
  readonly position: string;
  /** Empty for a line between groups. */
  readonly label: string;
  readonly shortcut: string;
  readonly enabled: boolean;
  readonly entries: readonly MenuEntryData[] | null;
}

export interface MenuData {
  readonly entries: readonly MenuEntryData[];
  readonly x: number;
  readonly y: number;
  /** A style sheet for the menu alone: the page's own rules don't reach it. */
  readonly styles: string;
}
