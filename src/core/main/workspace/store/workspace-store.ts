import { existsSync } from 'node:fs';
import path from 'node:path';
import type { PluginDocumentAddress } from '#contracts/plugin-api/views/documents/address.ts';
import type { PluginDocumentReservation } from '#contracts/shared/channels/plugins/plugins.ts';
import type { LongText } from '#contracts/shared/channels/long-text.ts';
import {
  type KeptDraftPieces,
  MAX_TABS,
  type PluginTextsAfterRemoval,
  type SessionSaveResult,
  type SessionSnapshot,
  type TextsAlong,
} from '#contracts/shared/workspace/session.ts';
import { CrossProcessFileLease } from '../../filesystem/durable/file-lease.ts';
import { type AdoptionPorts, adoptMovedState } from './adoption.ts';
import { PluginDocumentReservations } from './document-reservations.ts';
import { DraftFiles, type StoredPieces } from './drafts.ts';
import { takeTexts } from './texts-along.ts';
import { WorkspaceLastFolder } from './last-folder.ts';
import { describeFolder, workspaceMetaDocument } from './meta.ts';
import {
  assertSentPluginRecovery,
  mergePluginRecovery,
  recoveryListsOf,
  recoveryRecordsOf,
  withoutRemovedPluginViews,
  withStoredPluginLists,
} from './plugin-recovery.ts';
import { PluginRecoveryBudget } from './recovery-budget.ts';
import { sanitizeSession, type StoredSession, type StoredTab } from './sanitize-session.ts';
import { serialised, sessionDocument, SessionFile } from './session-file.ts';
import { stateKey } from './state-directory.ts';
import { handedOver, NOBODY, withOthersPluginTabs, withoutTextsOf } from './text-owners.ts';
import { readUninstallMarker } from './uninstall-decisions.ts';

/** What a person let the windows use. A session gives it to its window again at the next start. */
export interface SessionRights {
  mayOpenFolder(folder: string): boolean;
  allowFolder(folder: string): void;
  isPicked(file: string): boolean;
  pick(file: string): void;
}

export interface WorkspaceStorePorts extends AdoptionPorts {
  readonly rights: () => SessionRights;
  /** Whether the window with this owner id still runs, in this process or another. */
  readonly isOwnerAlive: (owner: string) => boolean;
  /** False when no window of this process has plugins, and so none can open their texts. */
  readonly hasPlugins?: boolean;
}

const reportOwners = (error: unknown): void =>
  console.error('[workspace] could not note whose the unsaved texts are:', error);

/**
 * Everything that the workbench keeps for a project, in one private directory per folder: its session with
 * the unsaved texts, its settings and secrets. Several windows and processes may work in one project;
 * none of them can drop another's unsaved text.
 */
export class WorkspaceStore {
  readonly root: string;
  readonly documentReservations = new PluginDocumentReservations();
  readonly #recoveryBudget: PluginRecoveryBudget;
  readonly #ports: WorkspaceStorePorts;
  readonly #lastFolder: WorkspaceLastFolder;
  /** The drafts for which a window answers: those it wrote and those it restored. */
  readonly #draftsOfOwner = new Map<string, Set<string>>();
  /** What the drafts that were written in this run consist of. */
  readonly #draftPieces = new Map<string, StoredPieces>();
  /** Folders whose description is up to date in this run. */
  readonly #described = new Set<string>();
  /** The project that each window restored or stored last. */
  readonly #projects = new Map<string, string | null>();
  #tail: Promise<unknown> = Promise.resolve();

  constructor(userDataDirectory: string, ports: WorkspaceStorePorts) {
    this.root = path.join(userDataDirectory, 'workspaces');
    this.#ports = ports;
    this.#recoveryBudget = new PluginRecoveryBudget(this.root, (file) => sessionDocument(file).read().value);
    this.#lastFolder = new WorkspaceLastFolder(this.root);
  }

  directoryFor(folder: string | null): string {
    return path.join(this.root, stateKey(folder));
  }

  settingsFileFor(folder: string | null): string {
    return path.join(this.directoryFor(folder), 'settings.json');
  }

  lastFolderSync(): string | null {
    return this.#lastFolder.readSync();
  }

  /** The store's part of showing a folder in a window. Only a window that moved on makes it fail. */
  async activate(folder: string | null, assertCurrent: () => void): Promise<void> {
    if (folder !== null) {
      await adoptMovedState(this.root, this.directoryFor(folder), folder, this.#ports).catch((error: unknown) =>
        console.error('[workspace] could not take over the state of a moved folder:', error),
      );
      assertCurrent();
      // Without a description its settings and secrets would stay behind when the folder is renamed.
      if (!existsSync(this.#metaFile(folder))) await this.#describe(folder);
    }
    await this.#remember(folder, assertCurrent);
    assertCurrent();
  }

  /** Stores a window's session with the project of its first folder, and tells what could not be kept. */
  async saveSession(snapshot: SessionSnapshot, owner: string): Promise<SessionSaveResult> {
    const own = sanitizeSession(snapshot);
    if (!own) throw new TypeError('workspace_session_invalid');
    const folder = own.folders[0] ?? null;
    const commitRecovery = this.documentReservations.captureRecoveryCommit(owner, recoveryRecordsOf(own));
    this.#projects.set(owner, folder);
    const result = await this.#queued(folder, async (file) => {
      const stored = await file.read();
      const drafts = new DraftFiles(this.directoryFor(folder));
      const answersFor = this.#draftsFor(owner);
      for (const tab of own.tabs) if (tab.draft) answersFor.add(tab.draft.id);
      const others = (stored?.tabs ?? []).filter(
        (tab) => tab.draft && tab.owner !== owner && !answersFor.has(tab.draft.id),
      );
      const tabs: StoredTab[] = [...own.tabs.map((tab) => ({ ...tab, owner })), ...others];
      const { merged, ...refusal } = this.#withPluginRecovery(snapshot, own, stored);
      const session = withOthersPluginTabs(merged, { own, stored, owner });
      await file.publish({ ...session, tabs, ...this.#rightsOf(own, others, stored) });
      this.#recoveryBudget.forget(this.directoryFor(folder));
      if (refusal.pluginRefusal === undefined) commitRecovery(recoveryRecordsOf(merged));
      const kept = new Set(tabs.map((tab) => tab.draft?.id));
      const gone = [...answersFor].filter((id) => !kept.has(id));
      await drafts.remove(gone);
      for (const id of gone) {
        answersFor.delete(id);
        this.#draftPieces.delete(id);
      }
      return { ...(await this.#whatWasLost(snapshot, own, drafts)), ...refusal };
    });
    if (folder !== null) await this.#describe(folder);
    await this.#remember(folder);
    return result;
  }

  /**
   * The stored session of a project, for a window that restores it. Unsaved texts in other windows that still run stay
   * with them; the rest is this window's from now on, and what it had of its last project is anybody's but for what it
   * takes along.
   */
  readSession(folder: string | null, owner: string, along: TextsAlong | null = null): Promise<SessionSnapshot | null> {
    const previous = this.#projects.has(owner) ? (this.#projects.get(owner) ?? null) : folder;
    this.#projects.set(owner, folder);
    const isTaken = this.#isTakenFrom(owner);
    // Two windows that change places would each hold the project that the other takes its texts from.
    const moving = new CrossProcessFileLease(path.join(this.root, 'texts-along'));
    void this.#inTurn(() => moving.acquire().catch(reportOwners));
    const session = this.#queued(folder, async (file) => {
      const place = { folder, directory: this.directoryFor(folder), session: file };
      const take = (from: string | null, isMeant: (tab: StoredTab) => boolean): Promise<void> =>
        takeTexts({ folder: from, directory: this.directoryFor(from) }, place, isMeant).catch((error: unknown) =>
          console.error('[workspace] could not take unsaved texts along:', error),
        );
      // Otherwise those without a project would be out of sight as long as any is open.
      if (folder !== null) await take(null, (tab) => !isTaken(tab.owner));
      const ids = new Set(along?.drafts);
      if (ids.size > 0 && stateKey(along!.folder) !== stateKey(folder))
        await take(along!.folder, ({ draft }) => ids.has(draft!.id));
      const stored = await file.read();
      if (!stored) return null;
      const free = withoutTextsOf(stored, isTaken);
      const answersFor = this.#draftsFor(owner);
      for (const tab of free.tabs) if (tab.draft) answersFor.add(tab.draft.id);
      await this.#handOver(file, stored, (holder) => !isTaken(holder), owner);
      const { pickedFiles = [], pluginOwners: _owners, ...session } = withoutRemovedPluginViews(this.root, free);
      const rights = this.#ports.rights();
      for (const further of session.folders.slice(1)) rights.allowFolder(further);
      for (const picked of pickedFiles) rights.pick(picked);
      await new DraftFiles(this.directoryFor(folder)).sweep(new Set(stored.tabs.map((tab) => tab.draft?.id ?? '')));
      return { ...session, tabs: session.tabs.map(({ owner: _owner, ...tab }) => tab) };
    }).finally(() => moving.release());
    if (stateKey(previous) !== stateKey(folder)) void this.#leave(previous, owner);
    return session;
  }

  /** Unlike `readSession`, it hands nothing over to the window that asks. */
  pluginTextsAfterRemoval(folder: string | null, installations: readonly string[]): Promise<PluginTextsAfterRemoval> {
    return this.#queued(folder, async (file) => {
      const { active, retained } = recoveryListsOf(await file.read());
      const removed = installations.filter((id) => readUninstallMarker(path.dirname(this.root), id));
      return { removed, retained, hasUnsaved: active.some(({ dirty }) => dirty) };
    });
  }

  /** Forgets what a window had open in a project; other windows' unsaved text stays. */
  async clearSession(folder: string | null, owner: string): Promise<void> {
    await this.saveSession(
      { version: 1, savedAt: Date.now(), folders: folder === null ? [] : [folder], tabs: [], activeGroup: 0 },
      owner,
    );
  }

  /** A draft may keep pieces of the one that was written last under its id. */
  async writeDraft(
    folder: string | null,
    id: string,
    parts: readonly (Uint8Array | KeptDraftPieces)[],
    owner: string,
  ): Promise<void> {
    const before = this.#draftPieces.get(id);
    this.#draftPieces.delete(id);
    this.#draftPieces.set(id, await new DraftFiles(this.directoryFor(folder)).write(id, parts, before));
    this.#draftsFor(owner).add(id);
  }

  readDraft(folder: string | null, id: string): Promise<LongText | null> {
    return new DraftFiles(this.directoryFor(folder)).read(id);
  }

  /** Forgets a window that is gone. Its stored texts wait for whoever opens the project next. */
  releaseOwner(owner: string): void {
    for (const id of this.#draftsOfOwner.get(owner) ?? []) this.#draftPieces.delete(id);
    this.#draftsOfOwner.delete(owner);
    this.#projects.delete(owner);
  }

  /** Holds room for a plugin's documents before their tab opens. It sees every save that was accepted before it. */
  reservePluginDocuments(windowId: string, requests: readonly PluginDocumentReservation[]): Promise<void> {
    return this.#inTurn(() =>
      this.documentReservations.reserve(windowId, requests, this.#recoveryBudget.storedPluginRecovery()),
    );
  }

  releasePluginDocuments(
    windowId: string,
    addresses: readonly PluginDocumentAddress[],
    disposition?: 'keep-in-session',
  ): Promise<void> {
    return this.#inTurn(() => this.documentReservations.release(windowId, addresses, disposition));
  }

  /** In turn too, so that a reservation which still waits doesn't outlive its window. */
  releasePluginDocumentWindow(windowId: string): void {
    void this.#inTurn(() => this.documentReservations.releaseWindow(windowId));
  }

  #isTakenFrom(owner: string): (holder?: string) => boolean {
    const alive = new Map<string, boolean>();
    return (holder = NOBODY) => {
      if (holder === NOBODY || holder === owner) return false;
      const isAlive = alive.get(holder) ?? this.#ports.isOwnerAlive(holder);
      alive.set(holder, isAlive);
      return isAlive;
    };
  }

  #leave(folder: string | null, owner: string): Promise<void> {
    return this.#queued(folder, async (file) => {
      const stored = await file.read();
      if (!stored) return;
      await this.#handOver(file, stored, (holder) => holder === owner, NOBODY);
      // Else its next save here would remove texts that are another window's by then.
      for (const { draft } of stored.tabs) if (draft) this.#draftsOfOwner.get(owner)?.delete(draft.id);
    }).catch(reportOwners);
  }

  /** Without it a text may come back in two windows: no reason to keep it from the person. */
  async #handOver(
    file: SessionFile,
    stored: StoredSession,
    isMeant: (holder?: string) => boolean,
    owner: string,
  ): Promise<void> {
    const session = handedOver(stored, isMeant, owner, this.#ports.hasPlugins ?? true);
    if (session !== stored) await file.publish(session).catch(reportOwners);
  }

  #withPluginRecovery(
    sent: SessionSnapshot,
    own: StoredSession,
    stored: StoredSession | null,
  ): { merged: StoredSession; pluginRefusal?: string } {
    const folder = own.folders[0] ?? null;
    try {
      assertSentPluginRecovery(sent, folder);
      const merged = mergePluginRecovery(this.root, stored, own);
      this.#recoveryBudget.reservePluginRecoveryForWrite(this.directoryFor(folder), merged);
      return { merged };
    } catch (error) {
      return { merged: withStoredPluginLists(stored, own), pluginRefusal: (error as Error).message };
    }
  }

  /** A page may name any path in its snapshot: only what the person gave it is stored as given. */
  #rightsOf(
    own: StoredSession,
    others: readonly StoredTab[],
    stored: StoredSession | null,
  ): Pick<StoredSession, 'folders' | 'pickedFiles'> {
    const rights = this.#ports.rights();
    const pathsOf = (tabs: readonly StoredTab[]): string[] => tabs.flatMap((tab) => tab.path ?? []);
    const pickedByOthers = pathsOf(others).filter((file) => stored?.pickedFiles?.includes(file));
    return {
      folders: own.folders.filter((folder, index) => index === 0 || rights.mayOpenFolder(folder)),
      pickedFiles: [...new Set([...pathsOf(own.tabs).filter((file) => rights.isPicked(file)), ...pickedByOthers])],
    };
  }

  #draftsFor(owner: string): Set<string> {
    const known = this.#draftsOfOwner.get(owner) ?? new Set();
    this.#draftsOfOwner.set(owner, known);
    return known;
  }

  /** One writer at a time, in this process by the queue and among processes by the file's lease. */
  #queued<T>(folder: string | null, work: (file: SessionFile) => Promise<T>): Promise<T> {
    const file = new SessionFile(folder, this.directoryFor(folder));
    return this.#inTurn(() => file.underLease(() => work(file)));
  }

  #inTurn<T>(work: () => T | Promise<T>): Promise<T> {
    const run = this.#tail.then(work);
    this.#tail = run.catch(() => undefined);
    return run;
  }

  #metaFile(folder: string): string {
    return path.join(this.directoryFor(folder), 'meta.json');
  }

  async #whatWasLost(sent: SessionSnapshot, kept: StoredSession, drafts: DraftFiles): Promise<SessionSaveResult> {
    const unsaved = kept.tabs.filter((tab) => tab.draft);
    const stored = await Promise.all(unsaved.map((tab) => drafts.exists(tab.draft!.id)));
    return {
      lostDrafts: unsaved.filter((_tab, index) => !stored[index]).map((tab) => tab.title),
      droppedTabs: Math.max(0, sent.tabs.length - Math.max(MAX_TABS, kept.tabs.length)),
    };
  }

  /** A convenience for the next start: whatever goes wrong with it must not cost the session. */
  async #remember(folder: string | null, assertCurrent?: () => void): Promise<void> {
    await this.#lastFolder.write(folder, assertCurrent).catch(() => undefined);
  }

  /** Once a run: it asks the version control for the repository. */
  async #describe(folder: string): Promise<void> {
    if (this.#described.has(folder)) return;
    this.#described.add(folder);
    try {
      const meta = await describeFolder(folder, await this.#ports.repositoryOf(folder));
      await workspaceMetaDocument(this.#metaFile(folder)).publish(serialised(meta));
    } catch (error) {
      console.error('[workspace] could not describe the project directory:', error);
    }
  }
}
