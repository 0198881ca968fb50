/*
 * Builds a read-only editor around the given text, registers it under a new tab id and adds a tab
 * of kind `plugin` to the active group, owned by the plugin that asked.
 */
import { resolveLocalizedText, type LocalizedText } from '#contracts/shared/i18n/localized-text.ts';
import { element } from '../../ui/kit/element.ts';
import { isMarkdownFile } from '../../workbench/editor/contract.ts';
import { nextTabId } from '../../workbench/tabs/contract.ts';
import type { DocumentPorts } from './contract.ts';

export interface CodeViewerOptions {
  readonly content: string;
  /** Tells the language. */
  readonly fileName?: string | undefined;
  readonly title: LocalizedText;
}

/** Opens a tab with text that nobody can change and answers its id. */
export function openCodeViewerTab(
  ports: DocumentPorts,
  pluginId: string,
  { content, fileName, title }: CodeViewerOptions,
  largeFile: boolean,
): string {
  const { createEditor, groups, sessions, settings, theme, updateStatus } = ports;
  const id = nextTabId();
  const pane = element('div', { class: 'pane editor-pane' });
  // With `readOnly` set there are no edits to follow, and cursor moves are not reported either.
  const ignore = (): void => undefined;
  const editor = createEditor({
    parent: pane,
    doc: content,
    fileName,
    largeFile,
    readOnly: true,
    settings: settings(),
    theme: theme(),
    onDocChanged: ignore,
    onCursor: ignore,
  });
  // Registered before the tab is added, so that whatever adding it sets off can already find the
  // editor by its id.
  sessions.setEditor(id, editor);
  groups.active.tabManager.addTab({
    id,
    kind: 'plugin',
    title: resolveLocalizedText(title),
    localizedTitle: title,
    dirty: false,
    pane,
    ownerPluginId: pluginId,
    previewable: fileName !== undefined && isMarkdownFile(fileName),
    // When the tab is activated without taking focus, the focus stays where it is.
    onActivate: (takesFocus) => takesFocus && editor.focus(),
  });
  updateStatus();
  return id;
}
