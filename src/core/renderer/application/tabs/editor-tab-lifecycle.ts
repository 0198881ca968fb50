/*
 * Describes to the rest of the window how document and preview tabs are stored, restored, saved,
 * focused and guarded. For a document, `inputFor` turns the tab into an identity and a state, and
 * `restore` turns these back into a tab through the ports. A preview gives no input.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import type { EditorGroup, Tab } from '../../workbench/tabs/contract.ts';
import type { EditorReceipt } from '../documents/editor-file-index.ts';
import type { EditorInput, TabLifecycle } from './tab-lifecycles.ts';

export interface EditorLifecyclePorts {
  readonly stateOf: (tab: Tab) => EditorInput['state'];
  readonly restoreTab: (path: string | undefined, state: EditorInput['state'], group: EditorGroup) => Tab;
  readonly saveTab: (tab: Tab) => Promise<boolean>;
  readonly activateTab: (tabId: string) => boolean;
  readonly closed: (tab: Tab, receipt: EditorReceipt | undefined) => void;
}

/** The lifecycle of documents: "file" for files and untitled ones, "protected" for guarded configurations. */
export function createEditorTabLifecycle(kind: 'file' | 'protected', ports: EditorLifecyclePorts): TabLifecycle {
  return {
    kind,
    inputFor(tab) {
      // Guarded configurations get no input, so a session has nothing to restore them from, and
      // `restore` refuses that kind as well.
      if (tab.kind !== 'file') return undefined;
      // An untitled document has the key null; `restore` turns it back into an undefined path.
      return { identity: { kind: 'file', key: tab.filePath ?? null }, state: ports.stateOf(tab) };
    },
    restore({ identity, state }, group) {
      if (kind !== 'file' || identity.kind !== 'file') return undefined;
      // An empty document without a file holds nothing to come back to.
      if (identity.key === null && !state.draft) return undefined;
      return ports.restoreTab(identity.key ?? undefined, state, group);
    },
    isDirty: (tab) => tab.dirty,
    save: (tab) => ports.saveTab(tab),
    focus: (tab) => ports.activateTab(tab.id),
    // A text means that closing must ask first; undefined lets it go ahead.
    closeGuard: (tab) => (tab.dirty ? t('dialogs.unsavedMessage', { title: tab.title }) : undefined),
    onClosed: (tab, receipt) => ports.closed(tab, receipt),
  };
}

/** Previews follow their source and come back with it. */
export function createPreviewTabLifecycle(activateTab: (tabId: string) => boolean): TabLifecycle {
  return {
    kind: 'preview',
    inputFor: () => undefined,
    restore: () => undefined,
    isDirty: () => false,
    // False because a preview has no text of its own to write.
    save: async () => false,
    focus: (tab) => activateTab(tab.id),
  };
}
