/*
 * Builds and connects what stands behind one window's editor tabs: sessions, persistence, disk
 * sync, editor tabs, comparisons and saves. The parts need one another in circles, so most links
 * are closures that look up a later constant only when called; none of them may run before
 * composition is finished. Disk events go from the host to sync, which calls back into the editor
 * tabs, while edits lead to a stored session and an auto-save. A finished save and a match with
 * the disk both end in becameClean. The host subscriptions and the focus listener last until
 * dispose.
 */
import type { Extension } from '@codemirror/state';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { SettingsSnapshot } from '#contracts/shared/settings/snapshot.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import type { SessionDrafts } from '../session/session-drafts.ts';
import type { chooseDialog } from '../../ui/dialogs/choose-dialog.ts';
import type { ComputeDiff } from '../../workbench/editor/diff/diff-jobs.ts';
import { isMarkdownFile, type EditorFactory, type EditorTheme } from '../../workbench/editor/contract.ts';
import type { DiskState, GroupManager, Tab } from '../../workbench/tabs/contract.ts';
import { baseName } from '#core/shared/files/base-name.ts';
import type { PathComparison } from '#core/shared/platform/path-comparison.ts';
import { Comparisons, type ComparisonPorts } from './comparisons.ts';
import { noCodeFeatures, type CodeFeatures, type DocumentPorts, type PreviewPane } from './contract.ts';
import { DocumentComparisons } from './document-comparisons.ts';
import { DocumentPersistenceController } from './document-persistence.ts';
import { DocumentSaves } from './document-saves.ts';
import { DocumentSessionStore } from './document-sessions.ts';
import { DocumentSyncController } from './document-sync.ts';
import { EditorTabService } from './editor-tabs.ts';
import { readDocument, type DocumentReadHost } from './read-document.ts';
import { SavedTexts } from './saved-texts.ts';

export type DocumentsHost = DocumentReadHost &
  Pick<HostApi, 'writeFile' | 'readDraft' | 'watchDocuments' | 'onDocumentsChanged' | 'onWatchUnavailable'>;

/** What the documents of a window need of it. */
export interface DocumentsWindow {
  readonly host: DocumentsHost;
  readonly clock: Clock;
  /**
   * A function rather than a value, so that each use sees the settings of that moment: an empty
   * file takes the default line ending when its opening finishes, not the one in force when the
   * window was composed.
   */
  readonly settings: () => SettingsSnapshot;
  readonly theme: () => EditorTheme;
  readonly createEditor: EditorFactory;
  /** Absent in a window without language features. */
  readonly code?: CodeFeatures | undefined;
  readonly pluginEditorExtensions?: ((tabId: string, filePath: string | undefined) => readonly Extension[]) | undefined;
  readonly openWithHandler?: DocumentPorts['openWithHandler'];
  readonly createPreview?: ((filePath: string | undefined, sourceTabId: string) => PreviewPane) | undefined;
  /** Absent as long as nothing can compare texts. */
  readonly computeDiff?: ComputeDiff | undefined;
  readonly setSideBySide?: ComparisonPorts['setSideBySide'];
  readonly lifecycle: { readonly isRunning: boolean; readonly signal: AbortSignal };
  readonly choose: typeof chooseDialog;
  /** A path for a document that is saved under a new name. The dialog asks before a file is replaced. */
  readonly chooseSavePath: (suggestion: { readonly name: string; readonly near?: string }) => Promise<string | null>;
  readonly notify: (message: string, isError?: boolean) => void;
  readonly reportBackgroundError: (label: string, error: unknown) => void;
  /** The status bar has something new to tell. Called within keystrokes. */
  readonly updateStatus: () => void;
  readonly documentSaved?: (() => void) | undefined;
}

export interface DocumentsPorts extends DocumentsWindow {
  readonly groups: GroupManager;
  readonly paths: PathComparison;
  readonly drafts: SessionDrafts;
  readonly closeTab: (tabId: string) => void;
  readonly scheduleSession: () => void;
  /** A tab shows another file now. */
  readonly tabChanged: () => void;
}

export interface Documents {
  readonly code: CodeFeatures;
  readonly persistence: DocumentPersistenceController;
  readonly sessions: DocumentSessionStore;
  readonly sync: DocumentSyncController;
  readonly editorTabs: EditorTabService;
  readonly saves: DocumentSaves;
  /**
   * Undefined exactly when computeDiff is absent, and documentComparisons with it.
   */
  readonly comparisons: Comparisons | undefined;
  readonly documentComparisons: DocumentComparisons | undefined;
  /** A document's file has another path now: it was renamed, or saved under a new name. */
  readonly retarget: (tab: Tab, path: string) => void;
  readonly dispose: () => void;
}

/** Joins everything that stands behind the window's editor tabs. */
export function composeDocuments(ports: DocumentsPorts): Documents {
  const { clock, code = noCodeFeatures, drafts, groups, host, lifecycle, notify, paths, reportBackgroundError } = ports;
  const persistence = new DocumentPersistenceController();
  const sessions = new DocumentSessionStore({
    comparablePath: paths.comparable,
    clock,
    reportCleanup: (kind, error) => reportBackgroundError(`release ${kind}`, error),
  });

  const sync: DocumentSyncController = new DocumentSyncController({
    clock,
    // Nothing waits for the watching to be set up, so a failure has to be caught here and
    // reported.
    follow: (files) =>
      void host.watchDocuments(files).catch((error: unknown) => reportBackgroundError('watch documents', error)),
    // The window's signal stands after the spread and replaces one in the options, so these reads
    // end with the window.
    read: (path, options) => readDocument(host, path, { ...options, signal: lifecycle.signal }),
    // Gives a falsy value while the tab has no editor or belongs to no group. The text is
    // CodeMirror's immutable document, so handing it out builds no string.
    buffer(tabId) {
      const editor = sessions.getEditor(tabId);
      const tab = groups.findTab(tabId)?.tab;
      return editor && tab && { dirty: tab.dirty, text: editor.view.state.doc };
    },
    load: (tabId) => void editorTabs.openings.load(tabId),
    mayReplace: (tabId, content) => editorTabs.mayReplaceText(tabId, content),
    adopt: (tabId, content, undoable) => editorTabs.adoptExternalContent(tabId, content, undoable),
    // Unlike adopt, this also clears the dirty mark and forgets the draft, as the document has
    // nothing unsaved left.
    matched(tabId, content) {
      editorTabs.adoptExternalContent(tabId, content, false);
      becameClean(tabId);
    },
    state: showDiskState,
    report: reportBackgroundError,
    samePath: paths.isSame,
  });

  const savedTexts = new SavedTexts((tabId) => sync.baseRevision(tabId));
  // The named entries follow the spread because they must win: in ports, code and
  // pluginEditorExtensions may be undefined, while the service expects both.
  const editorTabs: EditorTabService = new EditorTabService({
    ...ports,
    savedTexts,
    becameClean,
    code,
    persistence,
    sessions,
    sync,
    pluginEditorExtensions: ports.pluginEditorExtensions ?? (() => []),
    // An opening brings a signal of its own, aborted when its tab closes or shows something else,
    // so the options pass through unchanged.
    readFile: (path, options) => readDocument(host, path, options),
    readDraft: ({ folder, id }) => host.readDraft(folder, id),
    // An opening calls this after it has put the draft into the editor, so the revision read here
    // already belongs to the restored text. A tab without a revision counts as 0.
    draftRestored: (tabId, { id, folder, baseRevision }) =>
      drafts.adopt(tabId, { id, folder, baseRevision, revision: persistence.getRevision(tabId) ?? 0 }),
    signal: lifecycle.signal,
    // Asked anew at each call; a copied boolean would keep its value from composition.
    isRunning: () => lifecycle.isRunning,
    textChanged: () => comparisons?.textChanged(),
    cursorMoved: ports.scheduleSession,
    documentEdited(tabId) {
      ports.scheduleSession();
      saves.scheduleAutoSave(tabId);
    },
  });

  const comparisons = ports.computeDiff && new Comparisons({ ...ports, compute: ports.computeDiff });
  const documentComparisons =
    comparisons &&
    new DocumentComparisons({
      comparisons,
      groups,
      sessions,
      notify,
      load: (tabId) => editorTabs.openings.load(tabId),
      read: (path, options) => readDocument(host, path, { ...options, signal: lifecycle.signal }),
    });
  // Must come after documentComparisons, which is tested right here and not inside a callback.
  // Without it, saves get no compareWithDisk.
  const saves: DocumentSaves = new DocumentSaves({
    ...ports,
    savedTexts,
    persistence,
    sessions,
    sync,
    writeFile: host.writeFile,
    load: (tabId) => editorTabs.openings.load(tabId),
    prepare: (tabId) => code.prepareSave(tabId),
    compareWithDisk: documentComparisons && ((tab) => documentComparisons.compareWithDisk(tab)),
    retarget,
    saved(tabId) {
      becameClean(tabId);
      code.documentSaved(tabId);
      ports.documentSaved?.();
    },
  });

  // Also runs when editing brings back the file's text. The tab may be gone by then, for example
  // when it closes during a save; its draft is forgotten all the same.
  function becameClean(tabId: string): void {
    groups.findTab(tabId)?.group.tabManager.setDirty(tabId, false);
    drafts.forget(tabId);
    ports.scheduleSession();
    ports.updateStatus();
  }

  function showDiskState(tabId: string, state: DiskState): void {
    const found = groups.findTab(tabId);
    if (!found) return;
    // Read before the new state is set, so that a file's return counts as well as its removal.
    // Going from removed to changed calls documentOpened again; a change to a file that was there
    // doesn't.
    const wasRemoved = found.tab.diskState === 'removed-on-disk';
    found.group.tabManager.setDiskState(tabId, state);
    editorTabs.notifyHandledDocument(tabId);
    // To language servers a deleted file is closed.
    if (wasRemoved || state === 'removed-on-disk') code.documentOpened(tabId);
    const name = found.tab.title;
    if (state === 'changed-on-disk') notify(t('editor.changedOnDisk', { name }));
    if (state === 'removed-on-disk') notify(t('editor.removedOnDisk', { name }));
  }

  // Tells the language features of a close under the old path and an opening under the new one. A
  // tab without an editor skips both and gets only its path, labels and sync entry changed.
  function retarget(tab: Tab, path: string): void {
    const place = groups.findTab(tab.id);
    if (!place) return;
    const receipt = sessions.captureEditor(tab.id);
    if (receipt) {
      // Has to run while tab.filePath still holds the old path, which both calls pass on.
      code.documentClosed(tab.id, tab.filePath, receipt);
      sessions.setEditorPath(tab.id, path, receipt, tab.filePath);
    }
    const title = baseName(path);
    // The title now comes from the file name, so the translated title's key and variables are
    // cleared. Saving notes.txt as notes.md makes the tab previewable.
    Object.assign(tab, {
      filePath: path,
      titleKey: undefined,
      titleVars: undefined,
      previewable: isMarkdownFile(path),
    });
    place.group.tabManager.setTitle(tab.id, title);
    sync.moved(tab.id, path);
    const preview = groups.findPreviewFor(tab.id);
    // A preview carries its source's name in its own title variables, and its group has to be told
    // to show the new one.
    if (preview) {
      preview.tab.titleVars = { name: title };
      preview.group.tabManager.refreshLabels();
    }
    if (receipt) {
      sessions.getEditor(tab.id)?.setFileName(path);
      editorTabs.refreshEditorExtensions(tab.id);
      // Gets only the tab's id, so the tab and its editor must carry the new path before this
      // call.
      code.documentOpened(tab.id);
      editorTabs.previews.sourceOpened(tab.id);
    }
    ports.tabChanged();
  }

  // Set once and never reset: after the first report that watching is unavailable, each return to
  // the window checks all documents.
  let hasUnseenChanges = false;
  // Each subscription gives back the function that ends it; dispose calls them.
  const removers = [
    host.onDocumentsChanged(({ path }) => sync.fileChanged(path)),
    host.onWatchUnavailable(() => (hasUnseenChanges = true)),
  ];
  const listeners = new AbortController();
  // Where changes can't be followed, the person's return to the window is the moment to look.
  const returned = (): void => {
    if (hasUnseenChanges) sync.checkAll();
    // One of its files may lie outside the window's folders.
    comparisons?.filesChanged(() => true);
  };
  window.addEventListener('focus', returned, { signal: listeners.signal });

  return {
    code,
    persistence,
    sessions,
    sync,
    editorTabs,
    saves,
    comparisons,
    documentComparisons,
    retarget,
    // Events are cut off before the sessions go, so that neither a focus nor a host message
    // reaches documents that are already released.
    dispose() {
      comparisons?.dispose();
      listeners.abort();
      for (const remove of removers) remove();
      sessions.disposeAll();
      persistence.dispose();
    },
  };
}
