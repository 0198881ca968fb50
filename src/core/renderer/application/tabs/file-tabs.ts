import { t } from '#contracts/shared/i18n/translation.ts';
import { baseName } from '#core/shared/files/base-name.ts';
import { element } from '../../ui/kit/element.ts';
import { isMarkdownFile } from '../../workbench/editor/contract.ts';
import { nextTabId, type Tab } from '../../workbench/tabs/contract.ts';

/** A new tab for a file, with nothing in it yet. */
export function fileTab(path: string): Tab {
  return {
    id: nextTabId(),
    kind: 'file',
    title: baseName(path),
    dirty: false,
    pane: editorPane(),
    filePath: path,
    previewable: isMarkdownFile(path),
  };
}

/** A new tab for a document without a file. */
export function untitledTab(index: number): Tab {
  const titleVars = { index };
  return {
    id: nextTabId(),
    kind: 'file',
    title: t('tabs.untitledTitle', titleVars),
    titleKey: 'tabs.untitledTitle',
    titleVars,
    dirty: false,
    pane: editorPane(),
    fileSize: 0,
  };
}

function editorPane(): HTMLElement {
  return element('div', { class: 'pane editor-pane' });
}
