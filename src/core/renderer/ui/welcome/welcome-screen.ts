/*
 * Fills the empty editor area with buttons to open something, the folders used lately and a list
 * of keys. The frame is built once in the constructor; the folders and keys are drawn anew by
 * `refresh`, which runs each time the screen is shown and after a folder is forgotten. What the
 * person chooses goes out through the ports, as a command or as a call about a folder.
 */
import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { MenuAction } from '#core/shared/settings/commands.ts';
import { element } from '../kit/element.ts';
import { icon, type IconName } from '../kit/icon.ts';
import { kitButton } from '../kit/kit-button.ts';
import { applyDomTranslations } from '../kit/translate-page.ts';
import type { CommandPorts, FolderPorts } from '../titlebar/contract.ts';
import { folderLabel } from '../titlebar/folder-label.ts';
import { productMark } from '../titlebar/product-mark.ts';
import { MAX_WELCOME_FOLDERS } from './limits.ts';
import './welcome.css';

/**
 * The rows appear in this order; one that is not offered or has no key is left out when drawn.
 */
const SHORTCUTS: readonly (readonly [action: MenuAction, labelKey: MessageKey])[] = [
  ['new-file', 'welcome.shortcuts.newFile'],
  ['open-file', 'welcome.shortcuts.openFile'],
  ['open-folder', 'welcome.shortcuts.openFolder'],
  ['save', 'welcome.shortcuts.save'],
  ['toggle-preview', 'welcome.shortcuts.preview'],
  ['new-terminal', 'welcome.shortcuts.terminal'],
  ['settings', 'welcome.shortcuts.settings'],
];

export interface WelcomePorts {
  readonly commands: CommandPorts;
  readonly folders: FolderPorts;
}

/** What a window without tabs shows in place of the editor groups. */
export class WelcomeScreen {
  readonly #area: HTMLElement;
  readonly #groups: HTMLElement;
  readonly #ports: WelcomePorts;
  /**
   * Hidden from the start, so no bare heading shows before the folders have been read.
   */
  readonly #recent = element('div', { id: 'welcome-recent', class: 'hidden' });
  readonly #recentList = element('div', { id: 'welcome-recent-list' });
  readonly #shortcuts = element('ul', { class: 'welcome-shortcuts' });

  constructor(area: HTMLElement, groups: HTMLElement, ports: WelcomePorts) {
    this.#area = area;
    this.#groups = groups;
    this.#ports = ports;
    this.#recent.append(element('h2', { 'data-i18n': 'welcome.recent' }), this.#recentList);
    const actions = element(
      'div',
      { class: 'welcome-actions' },
      this.#actionButton('welcome-open-file', 'file', 'welcome.openFile', 'open-file'),
      this.#actionButton('welcome-open-folder', 'folder-open', 'welcome.openFolder', 'open-folder'),
    );
    // Whatever the area held before is replaced, so it must belong to this screen alone.
    area.replaceChildren(
      element(
        'div',
        { class: 'welcome-inner' },
        productMark('welcome-logo'),
        element('h1', { class: 'welcome-name' }, 'Vorn'),
        element('p', { class: 'welcome-tagline', 'data-i18n': 'app.tagline' }),
        actions,
        this.#recent,
        element('h2', { 'data-i18n': 'welcome.shortcuts.title' }),
        this.#shortcuts,
      ),
    );
    // Comes after the tree is in place, since the elements marked with `data-i18n` have no text
    // until then.
    applyDomTranslations(area);
  }

  /** Takes the place of the editor groups, or gives it back to them. */
  setShown(shown: boolean): void {
    this.#area.classList.toggle('hidden', !shown);
    // The two classes are always set as opposites, so exactly one of the two places is without
    // `hidden`.
    this.#groups.classList.toggle('hidden', shown);
    // Not waited for: the screen appears at once and the folders follow when they are read.
    if (shown) void this.refresh();
  }

  /** Call it when the recent folders, the keys or the language changed. */
  async refresh(): Promise<void> {
    // Drawn before the wait, so the keys do not depend on how the reading of the folders goes.
    this.#drawShortcuts();
    // Taken off the port and called without it, so these functions must not rely on `this`.
    const { recentFolders, currentFolder } = this.#ports.folders;
    let recent: readonly string[] = [];
    try {
      recent = await recentFolders();
    } catch (error) {
      // The list stays empty then, which hides its section; the rest of the screen works on.
      console.error('[welcome] the recent folders could not be read:', error);
    }
    // The open folder is taken out before the cut, so it uses up no place: of six folders with the
    // open one among them, the other five are shown.
    const others = recent.filter((path) => path !== currentFolder()).slice(0, MAX_WELCOME_FOLDERS);
    this.#recentList.replaceChildren(...others.map((path) => this.#recentFolder(path)));
    this.#recent.classList.toggle('hidden', others.length === 0);
  }

  #drawShortcuts(): void {
    const { commands } = this.#ports;
    // Asked at each drawing, because both the offer and the key can change while the window is
    // open.
    const rows = SHORTCUTS.filter(([action]) => commands.isOffered(action) && commands.keybinding(action) !== '');
    this.#shortcuts.replaceChildren(
      ...rows.map(([action, labelKey]) =>
        element('li', {}, element('span', {}, t(labelKey)), element('kbd', {}, commands.keybinding(action))),
      ),
    );
  }

  #recentFolder(path: string): HTMLElement {
    const { homeDir, openRecentFolder } = this.#ports.folders;
    // The button shows the short name and the parent, and its `title` keeps the full path, which
    // tells apart folders of the same name.
    const { name, parent } = folderLabel(path, homeDir);
    return element(
      'div',
      { class: 'welcome-folder' },
      element(
        'button',
        { type: 'button', title: path, onclick: () => openRecentFolder(path) },
        element('span', {}, name),
        element('small', {}, parent),
      ),
      kitButton({ label: t('welcome.forget', { name }), icon: 'close', onClick: () => void this.#forget(path) }),
    );
  }

  async #forget(path: string): Promise<void> {
    // Read before the refresh, which builds the list anew. It counts the rows shown, so the open
    // folder does not matter here.
    const isLast = this.#recentList.childElementCount === 1;
    await this.#ports.folders.forgetRecentFolder(path);
    // Waited for, so that the search for the next button sees the new rows and not the removed
    // ones.
    await this.refresh();
    // The pressed button is gone with its row, and the focus with it. It moves to the first folder
    // left, or, after the last one, to the first button of the whole area.
    const next = isLast ? this.#area.querySelector('button') : this.#recentList.querySelector('button');
    next?.focus();
  }

  /**
   * The action is run through the command port, the same one that supplies the keys, and the label
   * is only a key until the translations are applied.
   */
  #actionButton(id: string, name: IconName, labelKey: MessageKey, action: MenuAction): HTMLButtonElement {
    return element(
      'button',
      { id, type: 'button', class: 'welcome-btn', onclick: () => this.#ports.commands.run(action) },
      icon(name),
      element('span', { 'data-i18n': labelKey }),
    );
  }
}
