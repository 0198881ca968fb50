import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { FileWriteOptions, WrittenFile } from '#contracts/shared/files/file-records.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { SettingsSnapshot } from '#contracts/shared/settings/snapshot.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import type { GroupManager, Tab } from '../../workbench/tabs/contract.ts';
import { baseName } from '#core/shared/files/base-name.ts';
import { applySaveRulesToEditor } from './apply-save-rules.ts';
import type { DocumentPersistenceController } from './document-persistence.ts';
import type { DocumentSessionStore } from './document-sessions.ts';
import type { DocumentSyncController } from './document-sync.ts';
import { ProtectedSaveRefusedError } from './protected-config/protected-config-tab.ts';
import type { SavedTexts } from './saved-texts.ts';
import { askAboutConflict, askAboutEncoding, askAboutMissingFolder, type ChooseQuestion } from './save-questions.ts';
import { showSaving } from './saving-progress.ts';

export interface DocumentSavePorts {
  readonly clock: Clock;
  readonly settings: () => SettingsSnapshot;
  readonly groups: GroupManager;
  readonly sessions: DocumentSessionStore;
  readonly persistence: DocumentPersistenceController;
  readonly sync: DocumentSyncController;
  readonly savedTexts: SavedTexts;
  readonly writeFile: HostApi['writeFile'];
  /** Answers whether the tab's document is in an editor. */
  readonly load: (tabId: string) => Promise<boolean>;
  /** The last changes to a text that a person saves; undefined when there is nothing to wait for. */
  readonly prepare: (tabId: string) => Promise<unknown> | undefined;
  readonly choose: ChooseQuestion;
  readonly chooseSavePath: (suggestion: { readonly name: string; readonly near?: string }) => Promise<string | null>;
  /** Shows the unsaved text beside the file; absent as long as nothing can. */
  readonly compareWithDisk?: ((tab: Tab) => Promise<void>) | undefined;
  /** A document became another file. */
  readonly retarget: (tab: Tab, path: string) => void;
  readonly closeTab: (tabId: string) => void;
  readonly notify: (message: string, isError?: boolean) => void;
  /** A tab became clean. */
  readonly saved: (tabId: string) => void;
}

interface Target {
  readonly path: string;
  readonly options: () => FileWriteOptions;
  readonly persisted: (written: WrittenFile) => void;
}

/** Saves documents, and asks before anything on disk that the person has not seen is replaced. */
export class DocumentSaves {
  readonly #ports: DocumentSavePorts;
  /** The ends of the edits that are changing or moving files now. */
  readonly #fileChanges = new Set<Promise<unknown>>();
  readonly #writes = new Set<Promise<unknown>>();

  constructor(ports: DocumentSavePorts) {
    this.#ports = ports;
  }

  /** Lets saves wait until files are changed or moved, and these for saves: one would miss or spoil the other. */
  async whileFilesChange<Result>(change: () => Promise<Result>): Promise<Result> {
    const { promise, resolve } = Promise.withResolvers<void>();
    this.#fileChanges.add(promise);
    try {
      await Promise.allSettled(this.#writes);
      return await change();
    } finally {
      this.#fileChanges.delete(promise);
      resolve();
    }
  }

  /** Answers whether the text was written. Whoever needs a clean tab looks again: the person may have typed on. */
  async save(tab: Tab): Promise<boolean> {
    const saver = this.#ports.sessions.getSaver(tab.id);
    if (saver) {
      await saver();
      return !tab.dirty;
    }
    return this.saveText(tab);
  }

  /** Saves what the editor holds, without asking a plugin that draws the file. */
  async saveText(tab: Tab): Promise<boolean> {
    if (tab.kind !== 'file') return !tab.dirty;
    if (!(await this.#ports.load(tab.id))) return false;
    if (tab.filePath === undefined) return this.saveAs(tab);
    const preparing = this.#ports.prepare(tab.id);
    if (preparing) await preparing;
    while (this.#fileChanges.size > 0) await Promise.all(this.#fileChanges);
    return this.#ports.groups.findTab(tab.id) ? this.#saveFile(tab) : false;
  }

  /** Saves under a name that the person chooses; from then on the tab shows that file. */
  async saveAs(tab: Tab): Promise<boolean> {
    const { groups, sync, retarget, closeTab, notify, load } = this.#ports;
    if (tab.kind !== 'file' || !(await load(tab.id))) return false;
    const near = tab.filePath;
    // A document without a file is a note, and stays one under its new name.
    const suggestion = near === undefined ? { name: `${tab.title}.md` } : { name: tab.title, near };
    const path = await this.#ports.chooseSavePath(suggestion);
    if (path === null || !groups.findTab(tab.id)) return false;
    const other = groups.allTabs().find((each) => each.tab !== tab && groups.showsFile(each.tab, path));
    if (other?.tab.dirty) {
      notify(t('saving.openUnsaved', { name: baseName(path) }), true);
      return false;
    }
    return this.#write(tab, false, {
      path,
      // The dialog asked already whether to replace what stands there.
      options: () => ({}),
      persisted: ({ contentRevision }) => {
        retarget(tab, path);
        sync.track(tab.id, path, contentRevision, tab.encoding);
        if (other) closeTab(other.tab.id);
      },
    });
  }

  /** Saves everything that has unsaved changes, one after another. */
  async saveAll(): Promise<void> {
    for (const { tab } of this.#ports.groups.allTabs()) {
      if (!tab.dirty || !this.#ports.groups.findTab(tab.id)) continue;
      await this.save(tab).catch((error: unknown) => {
        if (!(error instanceof ProtectedSaveRefusedError)) throw error;
      });
    }
  }

  /** Waits for a pause in typing, when that is how documents save themselves. */
  scheduleAutoSave(tabId: string): void {
    const { autoSave, autoSaveMode, autoSaveDelayMs } = this.#ports.settings();
    if (!autoSave || autoSaveMode !== 'afterDelay') return;
    this.#ports.sessions.scheduleAutoSave(tabId, () => void this.autoSave(tabId), autoSaveDelayMs);
  }

  /** The focus left these tabs, or the whole window. */
  async saveOnFocusLoss(reason: 'editor' | 'window', tabIds: readonly string[]): Promise<void> {
    const { autoSave, autoSaveMode } = this.#ports.settings();
    const wanted = autoSaveMode === 'onFocusChange' || (autoSaveMode === 'onWindowChange' && reason === 'window');
    if (autoSave && wanted) await Promise.all(tabIds.map((tabId) => this.autoSave(tabId)));
  }

  /** Saves without a question, and so never over a file that changed. */
  async autoSave(tabId: string): Promise<void> {
    while (this.#fileChanges.size > 0) await Promise.all(this.#fileChanges);
    const tab = this.#ports.groups.findTab(tabId)?.tab;
    if (!tab?.dirty || tab.kind !== 'file' || tab.filePath === undefined) return;
    if (!isInSync(tab) || !this.#ports.sessions.getEditor(tabId)) return;
    await this.#writeKnownFile(tab, true);
  }

  async #saveFile(tab: Tab): Promise<boolean> {
    const { sync } = this.#ports;
    if (!isInSync(tab) || sync.baseRevision(tab.id) === null) await sync.check(tab.id);
    if (tab.diskState === 'changed-on-disk') return this.#settleConflict(tab);
    if (tab.diskState === 'removed-on-disk') return this.#replaceFile(tab);
    return tab.dirty ? this.#writeKnownFile(tab, false) : true;
  }

  async #settleConflict(tab: Tab): Promise<boolean> {
    const { choose, compareWithDisk, sync } = this.#ports;
    const answer = await askAboutConflict(choose, tab.title, compareWithDisk !== undefined);
    if (answer === 'save-as') return this.saveAs(tab);
    if (answer === 'compare') await compareWithDisk?.(tab);
    if (answer === 'reload') return (await sync.reload(tab.id)) === 'reloaded';
    return answer === 'overwrite' && this.#replaceFile(tab);
  }

  /** Replaces what was last seen on disk, and nothing newer. */
  #replaceFile(tab: Tab): Promise<boolean> {
    const seen = this.#ports.sync.revisionOnDisk(tab.id);
    return this.#writeTo(tab, false, () => (seen === null ? {} : { expectedRevision: seen }));
  }

  async #writeKnownFile(tab: Tab, automatic: boolean): Promise<boolean> {
    const { notify, sync } = this.#ports;
    if (sync.baseRevision(tab.id) === null) {
      notify(t('editor.reloadFailed', { name: tab.title }), true);
      return false;
    }
    // An earlier save may still run: what is expected then is what that one leaves.
    return this.#writeTo(tab, automatic, () => ({ expectedRevision: sync.baseRevision(tab.id)! }));
  }

  #writeTo(tab: Tab, automatic: boolean, options: () => FileWriteOptions): Promise<boolean> {
    return this.#write(tab, automatic, { path: tab.filePath!, options, persisted: () => undefined });
  }

  async #write(tab: Tab, automatic: boolean, target: Target): Promise<boolean> {
    const { clock, groups, persistence, sessions, settings, sync, writeFile } = this.#ports;
    const editor = sessions.getEditor(tab.id);
    if (!editor) return false;
    sessions.cancelAutoSave(tab.id);
    // What stands for bytes without a meaning would be written in their place.
    if (editor.view.state.readOnly) {
      this.#ports.notify(t('saving.noText', { name: tab.title }), true);
      return false;
    }
    applySaveRulesToEditor(editor, settings(), automatic);
    const endProgress = showSaving(clock, tab);
    this.#ports.savedTexts.forget(tab);
    const text = editor.packFileText(tab.eol ?? settings().defaultEol);
    const endWrite = sync.beginWrite(tab.id);
    let encoding = tab.encoding;
    try {
      const writing = persistence.save(tab.id, {
        async write() {
          const given = await text;
          encoding = tab.encoding ?? 'utf8';
          return writeFile(target.path, given, { encoding, ...target.options() });
        },
        onPersisted: (written) => {
          tab.fileSize = written.size;
          endWrite({ revision: written.contentRevision, encoding });
          target.persisted(written);
        },
        onClean: () => {
          groups.findTab(tab.id)?.group.tabManager.setDirty(tab.id, false);
          this.#ports.saved(tab.id);
        },
      });
      this.#writes.add(writing);
      const result = await writing.finally(() => this.#writes.delete(writing));
      return result.status !== 'removed';
    } catch (error) {
      endWrite();
      return this.#recover(tab, automatic, target, error);
    } finally {
      endWrite();
      endProgress();
    }
  }

  async #recover(tab: Tab, automatic: boolean, target: Target, error: unknown): Promise<boolean> {
    const { choose, notify, sync } = this.#ports;
    const { code, message } = error as { code?: unknown; message?: unknown };
    if (code === 'ESTALE' && target.path === tab.filePath) {
      await sync.check(tab.id);
      if (automatic || !tab.dirty) return !tab.dirty;
      if (!isInSync(tab)) return this.#saveFile(tab);
    }
    if (code === 'EILSEQ' && !automatic) {
      const answer = await askAboutEncoding(choose, tab.title, tab.encoding ?? 'utf8');
      if (answer === 'cancel') return false;
      if (answer === 'utf8') tab.encoding = 'utf8';
      const allowLossyEncoding = answer === 'replace';
      return this.#write(tab, automatic, {
        ...target,
        options: () => ({ ...target.options(), ...(allowLossyEncoding ? { allowLossyEncoding } : {}) }),
      });
    }
    if (code === 'ENOENT' && !automatic) return (await askAboutMissingFolder(choose, tab.title)) && this.saveAs(tab);
    notify(t('saving.failed', { name: tab.title, error: String(message ?? error) }), true);
    return false;
  }
}

function isInSync(tab: Tab): boolean {
  return tab.diskState === undefined || tab.diskState === 'in-sync';
}
