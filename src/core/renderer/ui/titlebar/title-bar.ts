import { t } from '#contracts/shared/i18n/translation.ts';
import { visibleText } from '#core/shared/text/visible-text.ts';
import { showContextMenu } from '../menus/context-menu.ts';
import type { Skeleton } from '../skeleton.ts';
import type { TitleBarPorts } from './contract.ts';
import { folderLabel } from './folder-label.ts';
import { mainMenuEntries } from './main-menu.ts';
import { switchProject } from './project-switcher.ts';

/** The window's title bar: main menu, project switcher, and the way to the settings. */
export class TitleBar {
  readonly #elements: Skeleton['titlebar'];
  readonly #ports: TitleBarPorts;
  readonly #listeners = new AbortController();
  #projectName: string | undefined;
  #tabTitle: string | undefined;

  constructor(elements: Skeleton['titlebar'], ports: TitleBarPorts) {
    const { signal } = this.#listeners;
    this.#elements = elements;
    this.#ports = ports;
    // The editor keeps the focus, so that commands find it, and Enter doesn't press the button again.
    for (const button of [elements.menu, elements.project, elements.settings])
      button.addEventListener('mousedown', (event) => event.preventDefault(), { signal });
    elements.menu.addEventListener('click', () => this.openMainMenu(), { signal });
    elements.project.addEventListener('click', () => void switchProject(ports.folders, ports.commands), { signal });
    elements.settings.addEventListener('click', () => ports.commands.run('settings'), { signal });
    this.refresh();
  }

  openMainMenu(): void {
    const { left, bottom } = this.#elements.menu.getBoundingClientRect();
    showContextMenu(left, bottom + 4, mainMenuEntries(this.#ports.commands));
  }

  /** Call it when the window's folder or the language changed. */
  refresh(): void {
    const { project, projectName } = this.#elements;
    const { homeDir, currentFolder } = this.#ports.folders;
    const folder = currentFolder();
    const name = folder === null ? t('titlebar.noProject') : folderLabel(folder, homeDir).name;
    projectName.textContent = name;
    project.title = folder ?? t('titlebar.switchProject');
    this.#projectName = folder === null ? undefined : name;
    this.#nameWindow();
  }

  /** Call it whenever another tab is in front, or none. */
  tabShown(title: string | undefined): void {
    this.#tabTitle = title;
    this.#nameWindow();
  }

  dispose(): void {
    this.#listeners.abort();
  }

  #nameWindow(): void {
    const title = visibleText([this.#tabTitle, this.#projectName, 'Vorn'].filter(Boolean).join(' – '));
    if (document.title !== title) document.title = title;
  }
}
