import type { SessionDraft, SessionPanels, TextsAlong } from '#contracts/shared/workspace/session.ts';
import { LEAVING_ROUNDS } from './limits.ts';
import type { OpenTab, SessionPorts } from './session-controller.ts';

type MovePorts = Pick<SessionPorts, 'drafts' | 'isInside' | 'openTabs' | 'panels'>;

/**
 * A window on its way from one project to another. What the person has opened since they decided for the other one
 * belongs there already, and stays open: notes, and files of that project.
 */
export class ProjectMove {
  /** The folders that the window leaves, and its panels as they were there. */
  readonly folders: readonly string[];
  readonly panels: SessionPanels | undefined;
  /** The project to which it goes. */
  readonly target: string | null;
  readonly #ports: MovePorts;
  readonly #before: ReadonlySet<string>;

  constructor(folders: readonly string[], target: string | null, ports: MovePorts) {
    this.folders = folders;
    this.panels = ports.panels?.capture();
    this.target = target;
    this.#ports = ports;
    this.#before = new Set(ports.openTabs().map(({ tabId }) => tabId));
  }

  get project(): string | null {
    return this.folders[0] ?? null;
  }

  /** Stores what is left behind, also of somebody who types on. The whole list takes longer than a few words. */
  async storeTabs(storeAll: () => Promise<unknown>, storeTexts: () => Promise<unknown>): Promise<void> {
    const isListed = (tab: OpenTab): boolean => !tab.unsaved || this.#draftOf(tab) !== undefined;
    for (let round = 0; round < LEAVING_ROUNDS && !this.#leftBehind().every((tab) => this.#isKept(tab)); round++)
      await (this.#leftBehind().every(isListed) ? storeTexts() : storeAll());
  }

  /** The tabs that close, the ones in front last: no other comes up only to close. One that can't be stored stays. */
  closingTabs(): readonly OpenTab[] {
    const closing = this.#leftBehind().filter((tab) => this.#isKept(tab));
    return closing.toSorted((one, other) => Number(one.active) - Number(other.active));
  }

  /** The stored texts of the tabs that are still open, for the host to take along. */
  textsAlong(): TextsAlong {
    const stored = this.#ports.openTabs().flatMap((tab) => this.#draftOf(tab) ?? []);
    return { folder: this.project, drafts: stored.map(({ id }) => id) };
  }

  #leftBehind(): readonly OpenTab[] {
    return this.#ports.openTabs().filter((tab) => !this.#comesAlong(tab));
  }

  #comesAlong({ path, tabId, unsaved }: OpenTab): boolean {
    // Unsaved text without a project goes to the one that opens, however old it is.
    if (this.project === null && unsaved) return true;
    if (this.#before.has(tabId)) return false;
    return path === undefined || (this.target !== null && this.#ports.isInside(path, this.target));
  }

  #isKept({ tabId, unsaved }: OpenTab): boolean {
    return !unsaved || this.#ports.drafts.isStored(tabId, unsaved, this.project);
  }

  #draftOf({ tabId, unsaved }: OpenTab): SessionDraft | undefined {
    return unsaved && this.#ports.drafts.referenceTo(tabId, unsaved, this.project);
  }
}
