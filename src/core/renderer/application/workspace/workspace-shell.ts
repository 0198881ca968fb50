import type { FolderChanges } from '#contracts/shared/files/file-records.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { GroupManager, Tab } from '../../workbench/tabs/contract.ts';
import { baseName } from '#core/shared/files/base-name.ts';
import { retargetPath } from '#core/shared/files/moved-path.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import type { PathComparison } from '#core/shared/platform/path-comparison.ts';
import { ProjectSwitch, type ProjectSwitchPorts } from './project-switch.ts';
import type { RootsSnapshot } from './roots.ts';
import { WorkspaceController, type RootsChange, type WorkspaceControllerPorts } from './workspace-controller.ts';

export interface WorkspaceShellPorts extends ProjectSwitchPorts, WorkspaceControllerPorts {
  readonly paths: PathComparison;
  readonly groups: GroupManager;
  readonly signal: AbortSignal;
  readonly projectRootsChanged: (current: RootsSnapshot, primaryChanged: boolean) => void;
  readonly updateStatus: () => void;
  readonly chooseFolder: () => Promise<string | null>;
  /** Whether a folder opens beside the present one or in its place; null for neither. */
  readonly chooseOpenMode: (current: string, next: string) => Promise<'attach' | 'replace' | null>;
  /** Shows the explorer and the folder in it. */
  readonly revealRoot: (folder: string) => void;
  /** Closes a tab without a question. */
  readonly closeTab: (tabId: string) => void;
  /** Closes tabs as the person does, with their questions; false when one stays. */
  readonly requestCloseTabs: (tabs: readonly Tab[]) => Promise<boolean>;
  /** Asks about everything that would be lost with the open tabs; true when nothing holds the person back. */
  readonly confirmCloseTabs: () => Promise<boolean>;
  /** Releases what is left of a closed project. */
  readonly clearProjectState: () => void;
  /** Told before the documents. */
  readonly pathMoved: (oldPath: string, newPath: string) => void;
  /** A document's file has another path now. */
  readonly retargetDocument: (tab: Tab, path: string) => void;
  readonly applyFolderChanges: (changes: FolderChanges) => void;
  /** Tells others than the explorer. */
  readonly fireFolderChanges: (changes: FolderChanges) => void;
}

/** The window's folders, and what they mean for its tabs. */
export class WorkspaceShellController {
  readonly #ports: WorkspaceShellPorts;
  readonly #roots: WorkspaceController;
  readonly #switch: ProjectSwitch;
  readonly #stopListening: () => void;
  #disposed = false;

  constructor(ports: WorkspaceShellPorts) {
    this.#ports = ports;
    this.#roots = new WorkspaceController(ports);
    this.#switch = new ProjectSwitch(this.#roots, ports);
    this.#stopListening = this.#roots.onChange(({ current, primaryChanged }: RootsChange) => {
      ports.projectRootsChanged(current, primaryChanged);
      ports.updateStatus();
    });
  }

  get current(): RootsSnapshot {
    return this.#roots.current;
  }
  get folders(): readonly string[] {
    return this.current.folders;
  }
  get primary(): string | null {
    return this.current.primary;
  }

  async openFolderViaDialog(): Promise<void> {
    const folder = await this.#ports.chooseFolder();
    if (folder === null) return;
    try {
      await this.openFolder(folder);
    } catch (error) {
      this.#ports.notify(t('notify.folderOpenFailed', { name: baseName(folder), error: failureText(error) }), true);
    }
  }

  /** Opens a folder, after a question when another one is open. One that is open already is shown. */
  async openFolder(folder: string): Promise<void> {
    if (this.#ended) return;
    await this.#switch.transition(async ({ primary }) => {
      if (this.#isRoot(folder)) {
        this.#ports.notify(t('workspace.alreadyOpen', { name: baseName(folder) }));
        return null;
      }
      if (primary === null) return { type: 'replace', folder };
      const mode = await this.#ports.chooseOpenMode(baseName(primary), baseName(folder));
      return mode === null || this.#ended ? null : { type: mode, folder };
    });
    if (!this.#ended && this.#isRoot(folder)) this.#ports.revealRoot(folder);
  }

  async closeFolder(folder: string): Promise<void> {
    const { paths, requestCloseTabs } = this.#ports;
    if (this.#ended || !this.#isRoot(folder)) return;
    const [primary, ...further] = this.folders;
    if (!paths.isSame(folder, primary!)) {
      const staying = [primary!, ...further.filter((each) => !paths.isSame(each, folder))];
      const isLeft = ({ filePath }: Tab): boolean => !staying.some((each) => paths.isInside(filePath!, each));
      // The window may not save them any more once the folder is gone.
      if (!(await requestCloseTabs(this.#tabsAt(folder).filter(isLeft)))) return;
    }
    await this.#switch.transition(() => ({ type: 'close', folder }));
  }

  /** Leaves the window as it starts without a project. */
  async closeProject(): Promise<void> {
    const { clearProjectState, closeTab, confirmCloseTabs, groups } = this.#ports;
    if (this.#ended || this.folders.length === 0 || !(await confirmCloseTabs())) return;
    const before = groups.allTabs().map(({ tab }) => tab);
    if (!(await this.#switch.transition(() => ({ type: 'replace', folder: null })))) return;
    if (this.#ended || this.folders.length > 0) return;
    // What the session keeps is closed by now. Text that somebody typed since the question stays open.
    for (const tab of before) if (tab.kind !== 'file' || !tab.dirty) closeTab(tab.id);
    clearProjectState();
  }

  /** For the window's start, which takes over the project's settings and tabs by itself. */
  async restoreReplace(folder: string): Promise<void> {
    await this.#roots.apply({ type: 'replace', folder });
  }

  async restoreAttach(folder: string): Promise<void> {
    await this.#roots.apply({ type: 'attach', folder });
  }

  adoptProjectConfiguration(): Promise<void> {
    return this.#switch.adoptConfiguration();
  }

  /** Whether documents at a path or below it are open, and whether one of them has unsaved changes. */
  getFileTabState(path: string): { readonly open: boolean; readonly dirty: boolean } {
    const tabs = this.#tabsAt(path);
    return { open: tabs.length > 0, dirty: tabs.some((tab) => tab.dirty) };
  }

  /** After a confirmed deletion: no tab may write the path again. */
  closeTabsForPath(path: string): void {
    for (const tab of this.#tabsAt(path)) this.#ports.closeTab(tab.id);
  }

  /** After a deletion that the person can take back: unsaved text stays, and says that its file is gone. */
  closeSavedTabsForPath(path: string): void {
    for (const tab of this.#tabsAt(path)) if (!tab.dirty) this.#ports.closeTab(tab.id);
  }

  /** Every move of a file or folder by this window ends here. */
  retargetTabsForRename(oldPath: string, newPath: string): void {
    this.#ports.pathMoved(oldPath, newPath);
    for (const tab of this.#tabsAt(oldPath)) {
      this.#ports.retargetDocument(tab, retargetPath(tab.filePath!, oldPath, newPath));
    }
    this.#ports.updateStatus();
  }

  acceptFolderChanges(changes: FolderChanges): void {
    if (this.#disposed || !this.folders.includes(changes.path)) return;
    this.#ports.applyFolderChanges(changes);
    this.#ports.fireFolderChanges(changes);
  }

  dispose(): void {
    this.#disposed = true;
    this.#stopListening();
    this.#roots.dispose();
  }

  get #ended(): boolean {
    return this.#disposed || this.#ports.signal.aborted;
  }

  #isRoot(folder: string): boolean {
    return this.folders.some((each) => this.#ports.paths.isSame(each, folder));
  }

  #tabsAt(path: string): readonly Tab[] {
    return this.#ports.groups
      .allTabs()
      .map(({ tab }) => tab)
      .filter(
        ({ kind, filePath }) => kind === 'file' && filePath !== undefined && this.#ports.paths.isInside(filePath, path),
      );
  }
}
