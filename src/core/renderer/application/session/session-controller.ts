import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { StartupFolder } from '#contracts/shared/channels/workspace.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import {
  type SessionDraft,
  type SessionLayout,
  type SessionPanels,
  type SessionSnapshot,
  type SessionTab,
  type TextsAlong,
} from '#contracts/shared/workspace/session.ts';
import type { CancelTimer, Clock } from '#core/shared/lifecycle/clock.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import { DraftSaves } from './draft-saves.ts';
import { FLUSH_ROUNDS, SESSION_RETRY_DELAY_MS, SESSION_SAVE_DELAY_MS } from './limits.ts';
import { ListSaves } from './list-saves.ts';
import { ProjectMove } from './project-move.ts';
import { runRestoreTargets, type RestoreContext } from './restore-targets.ts';
import type { SessionDrafts, UnsavedText } from './session-drafts.ts';
import { SessionOwners, type SessionOwnerPorts } from './session-owners.ts';
import { unsavedPartOf, withUnopened } from './unsaved-part.ts';

/** An open tab that a session keeps. */
export interface OpenTab extends Omit<SessionTab, 'draft'> {
  readonly tabId: string;
  readonly unsaved?: UnsavedText | undefined;
  /** The stored text of a restored tab that nobody looked at yet. */
  readonly unread?: (SessionDraft & { readonly folder: string | null }) | undefined;
}

/** The panels around the tabs. */
export interface PanelsPort {
  readonly capture: () => SessionPanels;
  readonly restore: (panels: SessionPanels) => void;
}

export interface SessionPorts {
  readonly host: Pick<HostApi, 'saveSession' | 'loadSession' | 'clearSession'>;
  readonly drafts: SessionDrafts;
  readonly clock: Clock;
  /** Whether all tabs of a session come back. Those with unsaved text do in any case. */
  readonly reopensTabs: () => boolean;
  readonly isInside: (path: string, folder: string) => boolean;
  readonly isRunning: () => boolean;
  readonly runBackground: (label: string, operation: () => Promise<unknown>) => void;
  /** The window's roots, primary first. */
  readonly folders: () => readonly string[];
  readonly openTabs: () => readonly OpenTab[];
  readonly activeGroupIndex: () => number;
  readonly layout: () => SessionLayout | undefined;
  /** The indices of the groups without tabs. */
  readonly emptyGroups: () => readonly number[];
  /** Absent in a window that has nothing but tabs. */
  readonly panels?: PanelsPort | undefined;
  readonly sessionOwners?: SessionOwnerPorts | undefined;
  /** Waits for the documents that are being saved: what the host has not written by then, it gives up with the project. */
  readonly settleSaves: () => Promise<unknown>;
  /** Puts a restored document into an editor, so that its text can be stored with another project. */
  readonly readTab: (tabId: string) => Promise<unknown>;

  readonly startupFolder: () => Promise<StartupFolder>;
  readonly replaceFolder: (folder: string) => Promise<void>;
  readonly attachFolder: (folder: string) => Promise<void>;
  /** Closes a tab without a question. */
  readonly closeTab: (tabId: string) => void;
  /** Opens the tabs of a snapshot that was stored with the folder, and answers how many. */
  readonly restoreTabs: (snapshot: SessionSnapshot, folder: string | null) => number;
  /** The plugins' tabs of the restored session are open, as far as they will be. */
  readonly pluginTabsRestored?: (() => void) | undefined;
  readonly notify: (message: string, isError?: boolean) => void;
}

/** What is left of a restore once the file tabs stand. Saves go on beside it. */
type RestOfRestore = (() => Promise<void>) | undefined;

/**
 * Stores what the window has open, a moment after every change, and opens it again with its project. Every unsaved text
 * passes here, whatever the settings say: a project may be left, a plugin stopped and a process killed at any time.
 */
export class SessionController {
  readonly #ports: SessionPorts;
  readonly #owners: SessionOwners;
  #timer: CancelTimer | undefined;
  #retry: CancelTimer | undefined;
  #saving: Promise<unknown> = Promise.resolve();
  #savesInFlight = 0;
  #restoration: Promise<unknown> | undefined;
  #leaving: ProjectMove | undefined;
  #isMoving = false;
  /**
   * What the project's session has beside the open tabs: those that are still to open, or closed already because the
   * window leaves. Whoever types meanwhile stores both.
   */
  #unopened: SessionSnapshot | undefined;
  /** A session is being read: a save would replace it. */
  #isReading = false;
  #coldStartDone = false;
  /** The last restore, when the window had no plugins to give their part of it to. */
  #owedToPlugins: RestoreContext | undefined;
  readonly #draftSaves: DraftSaves;
  readonly #listSaves: ListSaves;
  /** Counts the restores: a later one ends what is left of an earlier. */
  #restores = 0;
  /** Something changed while nothing could be saved. */
  #changed = false;
  /** When the first such change came; its wait has begun then. */
  #missedAt: number | undefined;

  constructor(ports: SessionPorts) {
    this.#ports = ports;
    this.#owners = new SessionOwners(ports.sessionOwners ?? {});
    this.#draftSaves = new DraftSaves(ports);
    this.#listSaves = new ListSaves(ports);
  }

  /** The first folder of the project that the session is saved with. */
  get projectFolder(): string | null {
    return this.#folders()[0] ?? null;
  }

  /** The window is on its way to other folders. */
  get isLeaving(): boolean {
    return this.#leaving !== undefined;
  }

  /** The tabs of one project are closed, or about to, and those of another still to open. */
  get isMoving(): boolean {
    return this.#isMoving;
  }

  /** The open documents whose text is in no file yet. */
  unsavedDocuments(): readonly OpenTab[] {
    return this.#ports.openTabs().filter(({ unsaved, unread }) => unsaved ?? unread);
  }

  /** The window has got its first plugin. Nothing of plugins is stored before they have what was stored. */
  pluginLayoutJoined(): void {
    const context = this.#owedToPlugins;
    this.#owedToPlugins = undefined;
    // In a later turn: the plugin host is still being built.
    const restore = async (owed: RestoreContext) => runRestoreTargets(this.#owners.pluginTargets(), owed);
    if (context) this.#ports.runBackground('restore session', () => Promise.resolve(context).then(restore));
  }

  /** Something that the session keeps has changed. Further changes don't put the save off. */
  schedule(): void {
    const { clock, isRunning, runBackground } = this.#ports;
    if (this.#timer || !isRunning()) return;
    if (this.#isReading || this.#savesInFlight > 0) {
      this.#changed = true;
      this.#missedAt ??= clock.monotonic();
      return;
    }
    const waited = this.#missedAt === undefined ? 0 : clock.monotonic() - this.#missedAt;
    this.#missedAt = undefined;
    this.#timer = clock.after(Math.max(0, SESSION_SAVE_DELAY_MS - waited), () => {
      this.#timer = undefined;
      runBackground('save session', () => this.#save(this.#folders(), 1));
    });
  }

  cancel(): void {
    this.#timer?.();
    this.#timer = undefined;
    this.#retry?.();
    this.#retry = undefined;
  }

  /** Stores the session now, with the project of the first folder. Answers whose unsaved text could not be kept. */
  async flush(folders?: readonly string[]): Promise<readonly string[]> {
    await this.#settle();
    if (!this.#ports.isRunning()) return [];
    const lost = await this.#save(folders ?? this.#folders(), FLUSH_ROUNDS);
    return [...lost, ...this.#owners.unsavedInPlugins()];
  }

  /**
   * A flush for the project and the plugin host of this moment, by which a plugin's closed document is stored with the
   * project that it was written in. It fails once either is gone, and when the session was not stored.
   */
  captureDocumentPublication(): () => Promise<void> {
    const folders = this.#folders();
    const isSameHost = this.#owners.capturePluginHost();
    const assertCurrent = (): void => {
      const isSameProject = this.#folders()[0] === folders[0] && this.#owners.storesPluginDocuments;
      if (isSameHost?.() && isSameProject && this.#ports.isRunning()) return;
      throw new Error('document_retirement_unavailable: publication context ended');
    };
    return async () => {
      assertCurrent();
      await this.#settle();
      assertCurrent();
      await this.#save(this.#folders(), FLUSH_ROUNDS);
      assertCurrent();
      if (!this.#listSaves.isWhole) throw new Error('document_retirement_unavailable: the session was not stored');
    };
  }

  snapshot(folders: readonly string[] = this.#folders()): SessionSnapshot {
    const { activeGroupIndex, clock, emptyGroups, layout, openTabs } = this.#ports;
    const division = layout();
    const panels = this.#leaving ? this.#leaving.panels : this.#ports.panels?.capture();
    const snapshot: SessionSnapshot = {
      version: 1,
      savedAt: clock.now(),
      folders,
      tabs: openTabs().flatMap((tab) => this.#entryOf(tab, folders[0] ?? null)),
      activeGroup: activeGroupIndex(),
      ...(division === undefined ? {} : { layout: division, emptyGroups: emptyGroups() }),
      ...(panels === undefined ? {} : { panels }),
      ...this.#owners.capture(),
    };
    return this.#unopened ? withUnopened(snapshot, this.#unopened) : snapshot;
  }

  /** Opens at the window's start what its project had open. `beforeTabs` runs once the folders are in place. */
  async restore(beforeTabs: () => Promise<void>): Promise<void> {
    if (!this.#coldStartDone) {
      this.#coldStartDone = true;
      const rest = await this.#withoutSaves(() => this.#coldStart(beforeTabs));
      await rest?.();
    } else await this.#restoration;
  }

  /**
   * Lets the window move to another project, if it may leave its own. `move` calls `closeTabsBehind` and `adopt`. Answers
   * whether the window has moved.
   */
  async leave(folder: string | null, mayLeave: () => Promise<boolean>, move: () => Promise<void>): Promise<boolean> {
    const leaving = new ProjectMove(this.#ports.folders(), folder, this.#ports);
    if (!(await mayLeave())) return false;
    this.#leaving = leaving;
    this.#isMoving = true;
    try {
      await move();
    } catch (error) {
      if (this.#unopened) await this.adopt(leaving.project);
      throw error;
    } finally {
      this.#leaving = undefined;
      this.#isMoving = false;
    }
    return true;
  }

  /** Call it as soon as the host has left the project: the window may neither read nor write its files any more. */
  async closeTabsBehind(folder: string | null): Promise<void> {
    const leaving = this.#leaving;
    if (leaving?.target !== folder || this.#unopened) return;
    await leaving.storeTabs(
      () => this.#save(leaving.folders, FLUSH_ROUNDS),
      () => this.#draftSaves.store(leaving.project, true),
    );
    const closing = leaving.closingTabs();
    const tabs = closing.flatMap((tab) => this.#entryOf(tab, leaving.project));
    this.#unopened = { ...this.snapshot(leaving.folders), tabs };
    for (const { tabId } of closing) this.#ports.closeTab(tabId);
  }

  /** Opens the tabs of the window's new project. */
  async adopt(folder: string | null): Promise<void> {
    const rest = await this.#withoutSaves(async () => {
      await this.#saving;
      const along = this.#leaving?.textsAlong();
      this.#leaving = undefined;
      this.#unopened = undefined;
      return this.#restoreFrom(folder, true, async () => undefined, along);
    });
    // A plugin that takes its time must not hold up the next change of the folders.
    if (rest) this.#ports.runBackground('restore session', rest);
  }

  async #settle(): Promise<void> {
    await this.#ports.settleSaves();
    while (this.#restoration) await this.#restoration.catch(() => undefined);
    this.cancel();
  }

  /** A save that began in the middle of a restore would replace what is stored by what is there already. */
  async #withoutSaves(restore: () => Promise<RestOfRestore>): Promise<RestOfRestore> {
    this.cancel();
    this.#isReading = true;
    const restoration = Promise.resolve().then(restore);
    this.#restoration = restoration;
    try {
      return await restoration;
    } catch (error) {
      // What is stored stays as it is until the person changes something.
      this.#changed = false;
      throw error;
    } finally {
      this.#restoration = undefined;
      this.#unopened = undefined;
      this.#isReading = false;
      this.#scheduleMissed();
    }
  }

  /** The folders of the project that the open tabs belong to. */
  #folders(): readonly string[] {
    return this.#leaving?.folders ?? this.#ports.folders();
  }

  async #coldStart(beforeTabs: () => Promise<void>): Promise<RestOfRestore> {
    const { replaceFolder, startupFolder } = this.#ports;
    const { folder, isAlone } = await startupFolder();
    if (folder !== null) await replaceFolder(folder);
    return this.#restoreFrom(folder, !isAlone, beforeTabs);
  }

  async #restoreFrom(
    folder: string | null,
    withFurther: boolean,
    beforeTabs: () => Promise<void>,
    along: TextsAlong | null = null,
  ): Promise<RestOfRestore> {
    const { attachFolder, drafts, folders, host, isInside, notify, reopensTabs, replaceFolder } = this.#ports;
    const restore = ++this.#restores;
    this.#owners.beginRestore();
    const loaded = await host.loadSession(folder, along);
    const isOpen = ({ draft }: SessionTab): boolean => draft !== undefined && drafts.moved(draft.id, folder);
    const stored = loaded && { ...loaded, tabs: loaded.tabs.filter((tab) => !isOpen(tab)) };
    const isWhole = reopensTabs();
    const snapshot = stored && (isWhole ? stored : unsavedPartOf(stored));
    this.#owners.restoreBreakpoints(snapshot);
    if (snapshot) {
      const [first, ...further] = snapshot.folders;
      const isNew = folders().length === 0;
      if (isNew && first !== undefined) await replaceFolder(first);
      // The tabs come back also without one of the folders.
      const tell = (error: unknown): void => notify(failureText(error), true);
      const holdsText = (each: string): boolean =>
        snapshot.tabs.some(({ path, draft }) => draft && path !== undefined && isInside(path, each));
      for (const each of further) {
        // Unsaved text could not be saved without the folder of its file.
        if ((isWhole && (isNew || withFurther)) || holdsText(each)) await attachFolder(each).catch(tell);
      }
    }
    // Without a stored session the owners still learn that nothing of the last project is wanted.
    const given = snapshot ?? { version: 1, savedAt: 0, folders: folders(), tabs: [], activeGroup: 0 };
    // From here on saves need not wait for the tabs.
    this.#unopened = stored ?? given;
    this.#isReading = false;
    this.#scheduleMissed();
    const [primary] = folders();
    const isSameProject = (): boolean => this.#restores === restore && folders()[0] === primary;
    let count = 0;
    try {
      await beforeTabs();
    } finally {
      this.#unopened = undefined;
      // Whatever failed: unsaved text that is in no tab would be given up by the next save.
      if (snapshot && isSameProject()) count = this.#restoreFileTabs(snapshot, folder);
    }
    const isSameHost = this.#owners.capturePluginHost() ?? (() => true);
    const current = (): boolean => isSameProject() && isSameHost();
    const targets = this.#owners.targets();
    const context = { snapshot: given, current };
    this.#owedToPlugins = this.#owners.pluginTargets().length === 0 ? context : undefined;
    return async () => {
      if (targets.length > 0) count += await runRestoreTargets(targets, context);
      void this.#owners.pluginTabsSettled().then(() => isSameProject() && this.#ports.pluginTabsRestored?.());
      if (current() && count > 0 && !given.isRescued) notify(t('session.restored', { count }));
    };
  }

  /** The first target of every restore, and the only one that saves wait for. */
  #restoreFileTabs(snapshot: SessionSnapshot, folder: string | null): number {
    const { notify, panels, restoreTabs } = this.#ports;
    try {
      if (snapshot.panels) panels?.restore(snapshot.panels);
      const count = restoreTabs(snapshot, folder);
      if (snapshot.isRescued) notify(t('session.rescued'), true);
      return count;
    } catch (error) {
      console.error('[session] failed to restore file-tabs:', error);
      notify(failureText(error), true);
      // What is stored stays as it is until the person changes something.
      this.#changed = false;
      return 0;
    }
  }

  /** One save runs at a time, so that none overtakes a later one. */
  #save(folders: readonly string[], rounds: number): Promise<readonly string[]> {
    this.#savesInFlight += 1;
    const save = this.#saving.then(() => this.#store(folders, rounds));
    this.#saving = save
      .catch(() => undefined)
      .then(() => {
        this.#savesInFlight -= 1;
        this.#scheduleMissed();
      });
    return save;
  }

  async #store(folders: readonly string[], rounds: number): Promise<readonly string[]> {
    const folder = folders[0] ?? null;
    for (let round = 0; round < rounds; round++) {
      if (await this.#draftSaves.store(folder, rounds > 1)) this.#changed = true;
      if (this.#draftSaves.isComplete(folder)) break;
    }
    const failed = this.#draftSaves.failedTitles(folder);
    const snapshot = this.snapshot(folders);
    const lost = await this.#listSaves.store(snapshot, this.#draftSaves.hasFailures);
    if (this.#draftSaves.hasFailures || this.#listSaves.isFailing) this.#tryAgainLater();
    return [...new Set([...failed, ...lost])];
  }

  /** The disk may have room again although nobody types. */
  #tryAgainLater(): void {
    this.#retry?.();
    this.#retry = this.#ports.clock.after(SESSION_RETRY_DELAY_MS, () => {
      this.#retry = undefined;
      this.schedule();
    });
  }

  #entryOf(tab: OpenTab, folder: string | null): SessionTab[] {
    const { tabId, unsaved, unread, ...entry } = tab;
    const draft = unsaved ? this.#ports.drafts.referenceTo(tabId, unsaved, folder) : unread && withoutFolder(unread);
    // An empty document without a file holds nothing to come back to.
    if (entry.kind === 'untitled' && !draft) return [];
    return [{ ...entry, ...(draft ? { draft } : {}) }];
  }

  #scheduleMissed(): void {
    if (!this.#changed || this.#isReading || this.#savesInFlight > 0) return;
    this.#changed = false;
    this.schedule();
  }
}

function withoutFolder({ id, baseRevision, encoding, eol, afterCursor }: SessionDraft): SessionDraft {
  return { id, baseRevision, encoding, eol, afterCursor };
}
