/*
 * Keeps one pane and one tab for each web preview, both under the id that the host gives the
 * preview. Opening asks the host first and adds the tab from its answer, while snapshots from the
 * host's listener update panes or remove tabs. A preview can end from the tab, the host or
 * disposal, and all of these meet in the removal from the pane map, which succeeds once and so
 * decides who acts further.
 */
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { WebPreviewContext, WebPreviewSnapshot } from '#contracts/shared/web-preview.ts';
import { settleAll } from '#core/shared/lifecycle/settle-all.ts';
import { WebPreviewPane } from '../../ui/web-preview/web-preview-pane.ts';
import type { Tab } from '../../workbench/tabs/contract.ts';

export interface WebPreviewTabPorts {
  readonly api: Omit<HostApi['webPreview'], 'sealCapture'>;
  /** `onClosed` runs once, however the tab ends. */
  addTab(tab: Tab, onClosed: () => void): void;
  removeTab(id: string): void;
  activateTab(id: string): boolean;
  stage(context: WebPreviewContext): Promise<void>;
}

/** A tab for each web preview. No session keeps them: their servers end with the window. */
export class WebPreviewTabController {
  readonly #ports: WebPreviewTabPorts;
  readonly #panes = new Map<string, WebPreviewPane>();
  /** One for each preview that is being opened: what was heard before its id was known. */
  readonly #openings = new Set<Map<string, WebPreviewSnapshot>>();
  readonly #stopListening: () => void;
  #enabled = true;
  #disposal: Promise<void> | undefined;

  constructor(ports: WebPreviewTabPorts) {
    this.#ports = ports;
    this.#stopListening = ports.api.onChanged((snapshot) => this.#changed(snapshot));
  }

  /** Answers the id of the tab, which is that of the preview. */
  async open(url: string): Promise<string> {
    if (this.#disposal) throw new Error('web_preview_closed');
    if (!this.#enabled) throw new Error('web_preview_disabled');
    const heard = new Map<string, WebPreviewSnapshot>();
    this.#openings.add(heard);
    // The listener may report on this preview before the call answers, so the map collects
    // snapshots until then; it is also dropped when opening fails.
    const first = await this.#ports.api.open(url).finally(() => this.#openings.delete(heard));
    const { id } = first;
    try {
      // Checked again because previews may have been disabled or the controller disposed during
      // the wait; the host's new preview is then closed and the caller gets the error.
      if (!this.#isOpenForTabs) throw new Error('web_preview_closed');
      this.#addTab(first, new URL(url).host);
    } catch (error) {
      this.#forget(id);
      await this.#ports.api.close(id);
      throw error;
    }
    // A snapshot heard during opening is newer than the answer. If it says 'closed', the tab just
    // added is removed again.
    this.#changed(heard.get(id) ?? first);
    return id;
  }

  focus(tabId: string): boolean {
    return this.#panes.has(tabId) && this.#ports.activateTab(tabId);
  }

  setEnabled(enabled: boolean): void {
    this.#enabled = enabled;
    for (const pane of this.#panes.values()) pane.setEnabled(enabled);
  }

  refreshLabels(): void {
    for (const pane of this.#panes.values()) pane.refreshLabels();
  }

  async close(tabId: string): Promise<void> {
    // The pane is forgotten before the host is asked, so a second call, such as the one from the
    // tab's own closing, does nothing.
    if (this.#forget(tabId)) await this.#ports.api.close(tabId);
  }

  dispose(): Promise<void> {
    // Repeated calls share one promise, and its presence also makes later openings fail.
    return (this.#disposal ??= this.#closeAll());
  }

  get #isOpenForTabs(): boolean {
    return this.#enabled && !this.#disposal;
  }

  async #closeAll(): Promise<void> {
    this.#stopListening();
    await settleAll(
      'web_preview_cleanup_failed',
      Array.from(this.#panes.keys(), (id) => this.close(id)),
    );
  }

  #addTab(snapshot: WebPreviewSnapshot, host: string): void {
    const { id } = snapshot;
    const pane = new WebPreviewPane(snapshot, this.#ports);
    this.#panes.set(id, pane);
    const tab: Tab = {
      id,
      kind: 'preview',
      title: `Web: ${host}`,
      dirty: false,
      pane: pane.el,
      onActivate(takesFocus) {
        pane.setVisible(true);
        if (takesFocus) pane.focus();
      },
      onVisibilityChanged: (visible) => pane.setVisible(visible),
    };
    // What the host can't close now goes with the window.
    this.#ports.addTab(tab, () => void this.close(id).catch(() => {}));
  }

  #forget(id: string): boolean {
    this.#panes.get(id)?.dispose();
    return this.#panes.delete(id);
  }

  #changed(snapshot: WebPreviewSnapshot): void {
    const { id, status } = snapshot;
    // The id of a pending opening is unknown, so each one records every snapshot, the latest for
    // each id, and later picks its own.
    for (const heard of this.#openings) heard.set(id, snapshot);
    this.#panes.get(id)?.update(snapshot);
    // Forgetting first means that the tab's closing callback finds no pane and doesn't ask the
    // host to close a preview that has ended.
    if (status === 'closed' && this.#forget(id)) this.#ports.removeTab(id);
  }
}
