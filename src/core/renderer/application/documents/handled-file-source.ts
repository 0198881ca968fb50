/*
 * Pairs a plugin's view of a file with a text editor in the same tab pane, showing one of the two
 * at a time. If the tab already has an editor, its elements move into a hidden container;
 * otherwise the file is read and an editor is made there. The plugin then gets a document whose
 * text, revision and conflict state are looked up at each call, so it works on the live editor.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { element } from '../../ui/kit/element.ts';
import { kitButton } from '../../ui/kit/kit-button.ts';
import type { EditorHandle } from '../../workbench/editor/contract.ts';
import type { DocumentPorts } from './contract.ts';
import type { FileDocument } from './file-document-editor.ts';
import { HandledDocumentOwner, type HandledDocument } from './handled-document.ts';

export interface HandledFileSource {
  readonly document: HandledDocument;
  readonly onDocumentInvalidated: (listener: () => void) => () => void;
  /** The view goes, and the text editor stays. */
  readonly showSourceAlone: () => void;
  readonly dispose: () => void;
}

export interface HandledFilePorts extends Pick<
  DocumentPorts,
  'groups' | 'sessions' | 'persistence' | 'sync' | 'readFile' | 'isRunning'
> {
  readonly createEditor: (document: Omit<FileDocument, 'largeFile'>, size: number) => EditorHandle;
  readonly publish: (tabId: string, owner: HandledDocumentOwner) => void;
  readonly forget: (tabId: string) => void;
}

/** Puts a hidden text editor behind the view that a plugin draws of a file. */
export async function attachHandledFileSource(
  ports: HandledFilePorts,
  tabId: string,
  visual: HTMLElement,
  reload: () => Promise<boolean>,
  signal: AbortSignal,
): Promise<HandledFileSource> {
  const { groups, sessions, persistence, sync } = ports;
  const tab = groups.findTab(tabId)?.tab;
  const path = tab?.filePath;
  if (!tab || path === undefined) throw notLive();
  const source = element('div', { class: 'plugin-file-source hidden' });
  if (sessions.getEditor(tabId)) {
    // Appending moves the nodes out of the pane, whose `children` is a live collection, so it is
    // copied first. The container joins the pane only afterwards and so can't be asked to hold
    // itself.
    source.append(...[...tab.pane.children].filter((child) => child !== visual));
    tab.pane.append(source);
  } else {
    sync.track(tabId, path, null);
    const read = await ports.readFile(path, { signal });
    // The tab may have closed, been replaced or changed its path during the read; the text would
    // then belong to another document.
    const isSame = groups.findTab(tabId)?.tab === tab && tab.filePath === path;
    if (!isSame || signal.aborted || !ports.isRunning()) throw notLive();
    if (read.status !== 'read') throw read.status === 'failed' ? read.error : notLive();
    const { text, oddBreaks, lossy, size, encoding, eol, revision } = read.content;
    tab.pane.append(source);
    // A lossy read gives a read-only editor, and the owner answers a plugin's edits to it with
    // 'invalid'.
    ports.createEditor({ tabId, pane: source, text, oddBreaks, filePath: path, readOnly: lossy }, size);
    Object.assign(tab, { encoding, eol, fileSize: size });
    sync.track(tabId, path, revision, encoding);
  }
  const show = (shown: 'source' | 'visual'): void => {
    source.classList.toggle('hidden', shown === 'visual');
    visual.classList.toggle('hidden', shown === 'source');
  };
  const bar = element(
    'div',
    { class: 'v-toolbar plugin-file-source-bar' },
    kitButton({ label: t('editor.visualMode'), onClick: () => show('visual') }),
  );
  source.prepend(bar);

  const owner = new HandledDocumentOwner({
    editor: () => sessions.getEditor(tabId),
    revision: () => persistence.getRevision(tabId),
    // A tab without a disk state counts as having no conflict.
    hasConflict: () => tab.diskState !== undefined && tab.diskState !== 'in-sync',
    showSource() {
      if (!groups.findTab(tabId)) return false;
      show('source');
      sessions.getEditor(tabId)?.focus();
      return true;
    },
    reload,
  });
  ports.publish(tabId, owner);
  return {
    document: owner.api,
    onDocumentInvalidated: (listener) => owner.onInvalidated(listener),
    showSourceAlone() {
      show('source');
      // The bar holds the button that leads back to the view, so it goes too.
      bar.remove();
    },
    dispose() {
      // Drops the plugin's listeners; the text editor and its container stay in the pane.
      owner.dispose();
      ports.forget(tabId);
    },
  };
}

function notLive(): Error {
  return new Error('file_view_not_live');
}
