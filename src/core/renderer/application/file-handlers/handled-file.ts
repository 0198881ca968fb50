/*
 * Gives the tab of a file to the plugin whose handler was chosen, and gives it back to the text
 * editor when the handler fails, ends with work left in the tab or asks for it. The tab's unsaved
 * text, if there is any, is loaded before the handler draws. From then on one object per tab
 * stands between plugin and tab: it tells a mark set by the plugin from text that really changed,
 * by comparing revisions, and a single abort signal stands for its end.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import { element } from '../../ui/kit/element.ts';
import type { Tab } from '../../workbench/tabs/contract.ts';
import type { OpenFileOptions } from '../documents/editor-tabs.ts';
import type { HandledDocument } from '../documents/handled-document.ts';
import type { HandledFileSource } from '../documents/handled-file-source.ts';
import type { Tabs } from '../tabs/compose-tabs.ts';
import { fileTab } from '../tabs/file-tabs.ts';
import type { FileHandlerRegistration, HandledFile } from './file-handlers.ts';

export interface HandledFilePorts extends Pick<
  Tabs,
  'groups' | 'sessions' | 'persistence' | 'sync' | 'editorTabs' | 'saves' | 'session'
> {
  readonly isRunning: () => boolean;
  readonly notify: (message: string, isError?: boolean) => void;
  readonly updateStatus: () => void;
}

/**
 * Has a plugin draw a file. The tab stays a file's tab, so its text is saved, followed on disk and kept by the session
 * like any other. A handler that fails leaves the file to the text editor.
 */
export async function openHandledFile(
  ports: HandledFilePorts,
  handler: FileHandlerRegistration,
  path: string,
  { restored, group, activate = true, focus = true }: OpenFileOptions,
): Promise<string> {
  const { groups, editorTabs, sessions } = ports;
  const tab = restored ?? fileTab(path);
  if (!restored) (group ?? groups.active).tabManager.addTab(tab, false);
  // Unsaved text comes back through the editor, which then stands behind the view.
  const hasText = tab.dirty || sessions.getEditor(tab.id) !== undefined;
  // Loading takes time, in which the tab may be closed. Then, or when the text can't be loaded, no
  // plugin is put in front of the tab.
  if ((hasText && !(await editorTabs.openings.load(tab.id))) || !groups.findTab(tab.id)) return tab.id;
  const file = new HandledFileTab(ports, tab, handler.pluginId);
  try {
    if (hasText) await file.document();
    await handler.spec.open(file.visual, file);
  } catch (error) {
    file.showAsText();
    ports.notify(t('pluginTabs.notOpened', { title: tab.title, error: failureText(error) }), true);
  }
  // Comes after the handler's `open`, so that focus goes to a view that has been drawn, or to the
  // editor if that failed.
  if (activate && !restored) groups.activateTab(tab.id, focus);
  return tab.id;
}

class HandledFileTab implements HandledFile {
  readonly visual = element('div', { class: 'plugin-file-view', tabindex: -1 });
  readonly #ports: HandledFilePorts;
  readonly #tab: Tab;
  readonly #ended = new AbortController();
  #source: Promise<HandledFileSource> | undefined;
  /**
   * Set once `#source` has resolved, so that the steps that can't wait, such as `showAsText`, can
   * reach the document.
   */
  #attached: HandledFileSource | undefined;
  /** The text's revision when the plugin alone marked the tab unsaved. */
  #markedAt: number | undefined;
  /**
   * Counts marks, also those on a tab that is unsaved already, so that a save can notice one that
   * was set while it ran.
   */
  #marks = 0;

  constructor(ports: HandledFilePorts, tab: Tab, pluginId: string) {
    const { sessions, editorTabs } = ports;
    this.#ports = ports;
    this.#tab = tab;
    editorTabs.openings.cancel(tab.id);
    if (!sessions.getEditor(tab.id)) tab.pane.replaceChildren();
    tab.pane.append(this.visual);
    tab.ownerPluginId = pluginId;
    tab.onActivate = (takesFocus) => {
      if (!takesFocus || tab.pane.contains(document.activeElement)) return;
      (this.visual.classList.contains('hidden') ? sessions.getEditor(tab.id) : this.visual)?.focus();
    };
    sessions.setPluginDisposer(tab.id, () => this.#end());
  }

  get tabId(): string {
    return this.#tab.id;
  }

  get path(): string {
    return this.#tab.filePath!;
  }

  async document(): Promise<HandledDocument> {
    const { editorTabs, sync } = this.#ports;
    const reload = async (): Promise<boolean> => (await sync.reload(this.tabId)) === 'reloaded';
    // Calls that overlap share one attachment. A failed one is forgotten below, so that the next
    // call tries again.
    this.#source ??= editorTabs.attachHandledDocument(this.tabId, this.visual, reload, this.#ended.signal);
    try {
      this.#attached = await this.#source;
    } catch (error) {
      this.#source = undefined;
      throw error;
    }
    this.#ports.updateStatus();
    return this.#attached.document;
  }

  setDirty(dirty: boolean): void {
    if (dirty) this.#marks += 1;
    // Marked at revision 4, the tab is the plugin's to clear while the text stays at 4. Once the
    // text is at 5, `setDirty(false)` does nothing.
    if (dirty && !this.#tab.dirty) this.#markedAt = this.#revision;
    // The plugin can't call unsaved text saved.
    else if (dirty || !this.isOnlyMarked) return;
    this.#ports.groups.findTab(this.tabId)?.group.tabManager.setDirty(this.tabId, dirty);
    this.#ports.session.schedule();
    this.#ports.updateStatus();
  }

  /** The plugin first, which may bring its last edits into the text; then the text. */
  onSave(savePluginPart: () => Promise<void>): void {
    const { sessions, saves, notify } = this.#ports;
    sessions.setSaver(this.tabId, async () => {
      const marks = this.#marks;
      try {
        await savePluginPart();
      } catch (error) {
        // If the plugin's part fails, the text is not saved either and the tab stays unsaved.
        return notify(t('saving.failed', { name: this.#tab.title, error: failureText(error) }), true);
      }
      if (this.isOnlyMarked) this.setDirty(false);
      else if (sessions.getEditor(this.tabId)) await saves.saveText(this.#tab);
      // With 3 marks before the save and 4 after it, the plugin changed something meanwhile, so
      // the tab is unsaved again.
      if (this.#marks !== marks && !this.#ended.signal.aborted) this.setDirty(true);
    });
  }

  onDispose(listener: () => void): void {
    this.#ended.signal.addEventListener('abort', listener);
  }

  /**
   * A tab without unsaved work is left alone here. It keeps its owner, by which the end of the
   * handler's registration finds it and asks to close it.
   */
  handlerEnding(): void {
    // A project that is being left keeps all its tabs in its session.
    if (this.#ports.isRunning() && (this.#tab.dirty || this.#ports.session.isLeaving)) this.showAsText();
  }

  showAsText(): void {
    const { editorTabs, groups, sessions } = this.#ports;
    const tab = this.#tab;
    if (this.#ended.signal.aborted) return;
    // Clears a mark that only the plugin could have saved; changed text stays unsaved. This and
    // the next step need the document, so they come before `#end`, which disposes of it.
    this.setDirty(false);
    this.#attached?.showSourceAlone();
    this.#end();
    const editor = sessions.getEditor(tab.id);
    if (editor) tab.onActivate = (takesFocus) => takesFocus && editor.focus();
    else editorTabs.openings.add(tab, {});
    if (groups.findTab(tab.id)?.group.tabManager.active === tab) tab.onActivate?.(false);
  }

  get #revision(): number {
    return this.#ports.persistence.getRevision(this.tabId) ?? 0;
  }

  get isOnlyMarked(): boolean {
    return this.#tab.dirty && this.#markedAt === this.#revision;
  }

  #end(): void {
    // The plugin's listeners run first, while the document and the view are still there.
    this.#ended.abort();
    this.#attached?.dispose();
    this.#ports.sessions.removeSaver(this.tabId);
    this.#tab.ownerPluginId = undefined;
    this.visual.remove();
  }
}
