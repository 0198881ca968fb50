import { element } from './element.ts';
import { fileIconName, fileIconUrl, type IconThemeKind } from './file-icon-theme.ts';
import { icon } from './icon.ts';

/** Puts the icon of a file into its slot, unless it is there already. */
export function paintFileIcon(slot: HTMLElement, fileName: string, kind: IconThemeKind = currentIconTheme()): void {
  const address = fileIconUrl(fileIconName(fileName), kind);
  if (slot.dataset['iconUrl'] === address) return;
  slot.dataset['iconUrl'] = address;
  slot.replaceChildren(fileIconImage(fileName, kind));
}

/** A new image with the icon of a file. */
export function fileIconImage(fileName: string, kind: IconThemeKind = currentIconTheme()): HTMLImageElement {
  const address = fileIconUrl(fileIconName(fileName), kind);
  return element('img', { class: 'tree-icon-img', src: address, alt: '', draggable: false });
}

/** A new icon slot for a file or a folder, as every row that names one shows it. */
export function workspaceEntryIcon(name: string, directory: boolean, kind?: IconThemeKind): HTMLElement {
  const slot = element('span', { class: `tree-icon ${directory ? 'directory' : 'file'}`, 'aria-hidden': true });
  if (directory) slot.append(icon('folder'));
  else paintFileIcon(slot, name, kind);
  return slot;
}

function currentIconTheme(): IconThemeKind {
  return document.documentElement.dataset['theme'] === 'light' ? 'light' : 'dark';
}
