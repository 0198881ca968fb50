import { t } from '#contracts/shared/i18n/translation.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import type { OpenTab, SessionPorts } from './session-controller.ts';

/** Stores the unsaved texts of what is open, and tells the person of those that could not be. */
export class DraftSaves {
  readonly #ports: Pick<SessionPorts, 'drafts' | 'notify' | 'openTabs' | 'readTab'>;
  /** Documents whose unsaved text could not be stored, as the person knows. */
  readonly #failing = new Set<string>();

  constructor(ports: SessionPorts) {
    this.#ports = ports;
  }

  get hasFailures(): boolean {
    return this.#failing.size > 0;
  }

  /** Sends every unsaved text that changed. Answers whether one is left for a later save. */
  async store(folder: string | null, isUrgent: boolean): Promise<boolean> {
    const { drafts, openTabs, readTab } = this.#ports;
    let isLeft = false;
    for (const { tabId, unread } of openTabs()) {
      if (unread && unread.folder !== folder) await readTab(tabId);
    }
    this.#forgetMendedFailures();
    for (const { tabId, title, unsaved } of openTabs()) {
      if (!unsaved || drafts.isStored(tabId, unsaved, folder)) continue;
      if (!isUrgent && drafts.isResting(tabId)) {
        isLeft = true;
        continue;
      }
      await drafts.store(tabId, unsaved, folder).then(
        () => this.#failing.delete(tabId),
        (error: unknown) => this.#reportFailure(tabId, title, error),
      );
    }
    return isLeft;
  }

  isComplete(folder: string | null): boolean {
    return this.#unstored(folder).length === 0;
  }

  /** Of a document that is only ahead because somebody types in it, the rest is stored by a later save. */
  failedTitles(folder: string | null): readonly string[] {
    return this.#unstored(folder).flatMap(({ tabId, title }) => (this.#failing.has(tabId) ? [title] : []));
  }

  /** The documents whose latest text the host does not have. */
  #unstored(folder: string | null): readonly OpenTab[] {
    const { drafts, openTabs } = this.#ports;
    return openTabs().filter(({ tabId, unsaved }) => unsaved && !drafts.isStored(tabId, unsaved, folder));
  }

  /** Of a document that was saved or closed meanwhile nothing is left to store. */
  #forgetMendedFailures(): void {
    const unsaved = new Set(this.#ports.openTabs().flatMap((tab) => (tab.unsaved ? [tab.tabId] : [])));
    for (const tabId of this.#failing) if (!unsaved.has(tabId)) this.#failing.delete(tabId);
  }

  /** Once for each document: the person may go on typing for long. */
  #reportFailure(tabId: string, name: string, error: unknown): void {
    if (this.#failing.has(tabId)) return;
    this.#failing.add(tabId);
    this.#ports.notify(t('session.notStored', { name, error: failureText(error) }), true);
  }
}
