/** How the shell's own dialogs look, so that they fit the windows they belong to. */
export interface Appearance {
  readonly scheme: 'dark' | 'light';
  /** CSS variables of the current theme, such as "--bg". The scheme's own colours stand in for missing ones. */
  readonly variables?: ReadonlyMap<string, string>;
}
