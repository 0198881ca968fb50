export interface FolderLabel {
  readonly name: string;
  /** The folder it lies in, with the person's home as "~"; empty for the root of a drive. */
  readonly parent: string;
}

/** A folder the way lists of folders show it: its name first, then where it lies. */
export function folderLabel(path: string, homeDir: string): FolderLabel {
  const trimmed = path.replace(/(?<=[^/\\:])[/\\]+$/, '');
  const end = Math.max(trimmed.lastIndexOf('/'), trimmed.lastIndexOf('\\'));
  const name = trimmed.slice(end + 1);
  if (end < 0 || name === '') return { name: trimmed, parent: '' };
  return { name, parent: shortenHome(trimmed.slice(0, end) || trimmed.slice(0, 1), homeDir) };
}

function shortenHome(path: string, homeDir: string): string {
  if (homeDir === '' || !path.startsWith(homeDir)) return path;
  const rest = path.slice(homeDir.length);
  return rest === '' || /^[/\\]/.test(rest) ? `~${rest}` : path;
}
