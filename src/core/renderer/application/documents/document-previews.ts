import { t } from '#contracts/shared/i18n/translation.ts';
import { looksLikeApiSpec, mayBeApiFile } from '../../workbench/editor/openapi/api-file.ts';
import { API_SNIFF_TYPING_UNITS, API_SNIFF_UNITS } from '../../workbench/editor/openapi/limits.ts';
import { nextTabId, type EditorGroup, type Tab } from '../../workbench/tabs/contract.ts';
import type { DocumentPorts } from './contract.ts';

/** How long a preview waits after a change for more of them. */
const PREVIEW_DELAY_MS = 250;

type PreviewPorts = Pick<
  DocumentPorts,
  'groups' | 'sessions' | 'createPreview' | 'closeTab' | 'updateStatus' | 'tabChanged'
>;

/** The previews beside the documents whose text they show. */
export class DocumentPreviews {
  readonly #ports: PreviewPorts;

  constructor(ports: PreviewPorts) {
    this.#ports = ports;
  }

  /** Whether a tab's preview can be shown, and whether it is open. */
  stateOf(tab: Tab | undefined): { readonly visible: boolean; readonly pressed: boolean } {
    const isPreview = tab?.kind === 'preview' && tab.sourceTabId !== undefined;
    const canPreview = tab?.kind === 'file' && tab.previewable === true && this.#ports.createPreview !== undefined;
    const isOpen = canPreview && this.#ports.groups.findPreviewFor(tab.id) !== undefined;
    return { visible: isPreview || canPreview, pressed: isPreview || isOpen };
  }

  /** Opens or closes the preview of a group's active tab; from a preview it leads back to the text. */
  toggle(group: EditorGroup = this.#ports.groups.active): void {
    const { groups } = this.#ports;
    const tab = group.tabManager.active;
    if (tab?.kind === 'preview' && tab.sourceTabId !== undefined) {
      groups.activateTab(tab.sourceTabId);
      return;
    }
    if (tab?.kind !== 'file' || !tab.previewable) return;
    const open = groups.findPreviewFor(tab.id);
    if (open) this.#ports.closeTab(open.tab.id);
    else this.#open(tab, group);
  }

  /** The document of a tab has been read, or has another name now. */
  sourceOpened(sourceTabId: string): void {
    this.#recognizeApi(sourceTabId, API_SNIFF_UNITS);
    this.sourceChanged(sourceTabId);
  }

  /** The text of a tab changed. */
  sourceChanged(sourceTabId: string): void {
    const { groups, sessions } = this.#ports;
    this.#recognizeApi(sourceTabId, API_SNIFF_TYPING_UNITS);
    if (!groups.findPreviewFor(sourceTabId)) return;
    sessions.schedulePreview(sourceTabId, () => this.#refresh(sourceTabId), PREVIEW_DELAY_MS);
  }

  /** Draws all previews anew, after a change of the rules by which they are drawn. */
  rerenderPreviews(): void {
    for (const { tab } of this.#ports.groups.allTabs()) {
      if (tab.kind === 'preview' && tab.sourceTabId !== undefined) this.#refresh(tab.sourceTabId);
    }
  }

  /** A tab stays previewable while its text is broken for a while. */
  #recognizeApi(tabId: string, units: number): void {
    const { groups, sessions, tabChanged } = this.#ports;
    const tab = groups.findTab(tabId)?.tab;
    const doc = sessions.getEditor(tabId)?.view.state.doc;
    if (tab?.kind !== 'file' || tab.previewable || !tab.filePath || !doc || !mayBeApiFile(tab.filePath)) return;
    tab.previewable = looksLikeApiSpec(tab.filePath, doc.sliceString(0, units));
    if (tab.previewable) tabChanged?.();
  }

  #open(source: Tab, group: EditorGroup): void {
    const { groups, sessions, createPreview, updateStatus } = this.#ports;
    if (!createPreview) return;
    const beside = groups.count === 1 ? groups.split('right', group) : groups.rightNeighborOf(group);
    const preview = createPreview(source.filePath, source.id);
    const id = nextTabId();
    const titleVars = { name: source.title };
    preview.element.classList.add('pane');
    sessions.setPreview(id, preview);
    (beside ?? group).tabManager.addTab({
      id,
      kind: 'preview',
      title: t('tabs.previewTitle', titleVars),
      titleKey: 'tabs.previewTitle',
      titleVars,
      dirty: false,
      sourceTabId: source.id,
      pane: preview.element,
    });
    this.#refresh(source.id);
    groups.setActive(group);
    updateStatus();
  }

  #refresh(sourceTabId: string): void {
    const { groups, sessions } = this.#ports;
    const preview = groups.findPreviewFor(sourceTabId);
    const editor = sessions.getEditor(sourceTabId);
    if (preview && editor) sessions.getPreview(preview.tab.id)?.update(editor.view.state.doc);
  }
}
