import type { SessionPanels, TextsAlong } from '#contracts/shared/workspace/session.ts';
import { LEAVING_ROUNDS } from './limits.ts';
import type { OpenTab, SessionPorts } from './session-controller.ts';

type MovePorts = Pick<SessionPorts, 'closeTab' | 'drafts' | 'isInside' | 'openTabs' | 'panels'>;

/**
 * A window on its way from one project to another. What the person has opened since they decided for the other one
 * belongs there already, and stays open: notes, and files of that project.
 */
export class ProjectMove {
  /** The folders that the window leaves, and its panels as they were there. */
  readonly folders: readonly string[];
  readonly panels: SessionPanels | undefined;
  readonly #ports: MovePorts;
  readonly #before: ReadonlySet<string>;

  constructor(folders: readonly string[], ports: MovePorts) {
    this.folders = folders;
    this.panels = ports.panels?.capture();
    this.#ports = ports;
    this.#before = new Set(ports.openTabs().map(({ tabId }) => tabId));
  }

  /** Closes the tabs of the project that the window leaves. One whose latest text can't be stored stays. */
  async closeTabs(
    folder: string | null,
    storeAll: () => Promise<unknown>,
    storeTexts: () => Promise<unknown>,
  ): Promise<void> {
    const { closeTab, drafts, openTabs } = this.#ports;
    const staying = (): readonly OpenTab[] => openTabs().filter((tab) => !this.#comesAlong(tab, folder));
    const isKept = ({ tabId, unsaved }: OpenTab): boolean => !unsaved || drafts.isStored(tabId, unsaved, this.#project);
    const isListed = ({ tabId, unsaved }: OpenTab): boolean =>
      !unsaved || drafts.referenceTo(tabId, unsaved, this.#project) !== undefined;
    // Somebody may have typed on while the folders changed, and may still: the list takes longer than a few words.
    for (let round = 0; round < LEAVING_ROUNDS && !staying().every(isKept); round++)
      await (staying().every(isListed) ? storeTexts() : storeAll());
    for (const tab of staying()) if (isKept(tab)) closeTab(tab.tabId);
  }

  /** The stored texts of the tabs that are still open, for the host to take along. */
  textsAlong(): TextsAlong {
    const { drafts, openTabs } = this.#ports;
    const stored = openTabs().flatMap(({ tabId, unsaved }) =>
      unsaved ? (drafts.referenceTo(tabId, unsaved, this.#project) ?? []) : [],
    );
    return { folder: this.#project, drafts: stored.map(({ id }) => id) };
  }

  get #project(): string | null {
    return this.folders[0] ?? null;
  }

  #comesAlong({ path, tabId, unsaved }: OpenTab, folder: string | null): boolean {
    // Unsaved text without a project goes to the one that opens, however old it is.
    if (this.#project === null && unsaved) return true;
    if (this.#before.has(tabId)) return false;
    return path === undefined || (folder !== null && this.#ports.isInside(path, folder));
  }
}
