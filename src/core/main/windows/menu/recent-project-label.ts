const TRAILING_SEPARATORS = /[\\/]+$/;

/** A folder's name and, behind a dash, where it lies: "site  —  ~/work". */
export function recentProjectLabel(folder: string, homeDirectory = ''): string {
  const trimmed = folder.replace(TRAILING_SEPARATORS, '');
  const cut = Math.max(trimmed.lastIndexOf('/'), trimmed.lastIndexOf('\\'));
  // A root has no name, and an empty label would be a line in the menu.
  const name = trimmed.slice(cut + 1) || folder;
  if (cut <= 0) return name;
  const parent = trimmed.slice(0, cut);
  const home = homeDirectory.replace(TRAILING_SEPARATORS, '');
  const isAtHome = home !== '' && parent.startsWith(home) && /^([\\/]|$)/.test(parent.slice(home.length));
  return `${name}  \u2014  ${isAtHome ? `~${parent.slice(home.length)}` : parent}`;
}
