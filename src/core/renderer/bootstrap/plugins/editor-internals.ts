/*
 * Lets plugins write files, extend editors, mark git status and read terminal profiles through the
 * workbench's own services. A write first looks for an open editor of the path, so that text in a
 * tab and text on disk do not part ways; without one it goes to the file through the host. Git
 * status is kept for each plugin and shown merged, and editor extensions are remembered for each
 * tab.
 */
import type { Extension } from '@codemirror/state';
import { t } from '#contracts/shared/i18n/translation.ts';
import { terminalProfileGeneration } from '#core/shared/plugin-api/workers/terminal-profile-generation.ts';
import type { PluginEditorInternals, WriteTarget } from '../../plugin-host/editor/contract.ts';
import { persistPluginTextWrite } from '../../plugin-host/editor/text-writes.ts';
import { writeTargetOf } from '../../plugin-host/editor/write-target.ts';
import type { Tab } from '../../workbench/tabs/contract.ts';
import type { WorkbenchServices } from '../features/contract.ts';

/** The documents, the editors and the explorer, as plugins may use them. */
export function createEditorInternals(services: WorkbenchServices): PluginEditorInternals {
  const { hostApi, tabs, settings, sidebar, editorExtFactories, refreshEditorExtensions } = services;
  // The last non-empty status of each plugin. The sidebar takes one merged list, so the shares
  // must be kept apart here to replace or drop one of them.
  const gitStatus = new Map<string, Parameters<PluginEditorInternals['setGitStatus']>[1]>();
  const assertRunning = (): void => {
    if (!services.pluginHost()) throw new Error('The plugin host is not running');
  };
  const fileTabOf = (path: string): Tab | undefined => {
    // A protected tab counts as no tab, so neither a write nor a load goes through it.
    const tab = tabs.groups.findFileTab(path)?.tab;
    return tab?.kind === 'protected' ? undefined : tab;
  };
  // An open editor gives a target that saves through its tab. No file tab, or one owned by a
  // plugin, gives null. Any other tab without an editor throws, since its text is not there to be
  // changed yet.
  function resolveWriteTarget(path: string): WriteTarget | null {
    const tab = fileTabOf(path);
    const editor = tab && tabs.sessions.getEditor(tab.id);
    if (editor) return writeTargetOf(tab, editor, () => tabs.saves.saveText(tab));
    if (!tab || tab.ownerPluginId !== undefined) return null;
    throw new Error(t('pluginWrite.loading', { title: tab.title }));
  }
  /** A restored tab reads its file only when it is first needed. */
  async function load(path: string): Promise<void> {
    const tab = fileTabOf(path);
    if (tab?.kind === 'file' && !tabs.sessions.getEditor(tab.id)) await tabs.editorTabs.openings.load(tab.id);
  }

  return {
    writeTarget: resolveWriteTarget,
    async writeFileText(path, content, options, principal) {
      assertRunning();
      await persistPluginTextWrite(path, content, {
        resolve: resolveWriteTarget,
        // The host's check comes before the load, so a path it refuses does not cause a tab to be
        // loaded.
        assertWritable: () => hostApi.assertFileWritable(path, principal).then(() => load(path)),
        writeClosedFile: () => hostApi.writeFile(path, content, options?.secret ? { secret: true } : {}, principal),
        // A tab for this path can appear while the file is being written. It is loaded before the
        // lookup, because the lookup throws for a tab that has no editor.
        resolveAfterClosedWrite: () => load(path).then(() => resolveWriteTarget(path)),
      });
    },
    registerEditorExtension(pluginId, factory) {
      assertRunning();
      // Every refresh asks all factories. An extension made anew would lose what it shows, and tell its plugin so.
      const made = new WeakMap<Tab, { filePath: string | undefined; extension: Extension | null | undefined }>();
      const unregister = editorExtFactories.register(pluginId, (editor) => {
        const tab = tabs.groups.findTab(editor.tabId)?.tab;
        const known = tab && made.get(tab);
        // The record is tested, not the extension, so a factory that answered null or undefined is
        // not asked again either. A tab whose file path has changed gets a new extension.
        if (known && known.filePath === editor.filePath) return known.extension;
        const extension = factory(editor);
        if (tab) made.set(tab, { filePath: editor.filePath, extension });
        return extension;
      });
      refreshEditorExtensions();
      return {
        dispose() {
          // The factory must be gone before the refresh, or the refresh would ask it again.
          unregister();
          refreshEditorExtensions();
        },
      };
    },
    bindMarkdownPreviewAnchor(label, anchor) {
      // The preview code is imported on demand, so this returns before the anchor is bound, and a
      // failed import is reported instead of thrown.
      import('../../workbench/editor/preview/rules/hover-previews.ts')
        .then((previews) => previews.bindMarkdownPreviewAnchor(label, anchor))
        .catch((error: unknown) => services.reportBackgroundError('load hover previews', error));
    },
    setGitStatus(pluginId, paths) {
      // Two empty lists withdraw the plugin's share. If it had none, the sidebar stays untouched.
      // With x modified by one plugin and y added by another, an empty report from the second
      // leaves x modified and nothing added.
      if (paths.modified.length + paths.added.length > 0) gitStatus.set(pluginId, paths);
      else if (!gitStatus.delete(pluginId)) return;
      const all = [...gitStatus.values()];
      sidebar.setGitStatus(
        all.flatMap(({ modified }) => modified),
        all.flatMap(({ added }) => added),
      );
    },
    terminalProfiles() {
      const { terminalProfiles, defaultTerminalProfile } = settings.current;
      const system = { id: 'system', name: t('terminal.systemProfile'), command: '', args: [] };
      const profiles = terminalProfiles.length > 0 ? terminalProfiles : [system];
      // An empty setting falls back to the first profile. A setting that names an id outside the
      // list leaves no profile marked as default.
      const defaultId = defaultTerminalProfile || profiles[0]?.id;
      return profiles.map((profile) => ({
        id: profile.id,
        name: profile.name,
        isDefault: profile.id === defaultId,
        generation: terminalProfileGeneration(profile),
      }));
    },
  };
}
