/** One entry of the application menu; with a `submenu` it is a menu of its own. */
export interface MenuItem {
  readonly id?: string;
  /** Empty for a line between groups. */
  readonly label: string;
  /** Tokens joined by "+": CmdOrCtrl, Command, Control, Alt, AltGr, Shift, Super, then one key. */
  readonly accelerator?: string;
  /** True when absent. */
  readonly enabled?: boolean;
  readonly click?: () => void;
  readonly submenu?: readonly MenuItem[];
}
