import { t } from '#contracts/shared/i18n/translation.ts';
import { MAX_TABS, type SessionSaveResult, type SessionSnapshot } from '#contracts/shared/workspace/session.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import type { SessionPorts } from './session-controller.ts';

/** Stores the list of what is open, and tells the person of what it could not keep. */
export class ListSaves {
  readonly #ports: Pick<SessionPorts, 'host' | 'notify' | 'openTabs'>;
  /** The list could not be stored, as the person knows. */
  #isFailing = false;
  /** The person knows that there are more tabs than a session keeps. */
  #isDroppingTold = false;
  /** Why the host did not take the plugins' lists at the last save. */
  #pluginRefusal: string | undefined;

  constructor(ports: Pick<SessionPorts, 'host' | 'notify' | 'openTabs'>) {
    this.#ports = ports;
  }

  get isFailing(): boolean {
    return this.#isFailing;
  }

  /** The last save took everything. */
  get isWhole(): boolean {
    return !this.#isFailing && this.#pluginRefusal === undefined;
  }

  /** Answers the titles of documents that the next start would not find. `isTold`: the person knows of a failure already. */
  async store(snapshot: SessionSnapshot, isTold: boolean): Promise<readonly string[]> {
    const { host, notify, openTabs } = this.#ports;
    try {
      const { lostDrafts, droppedTabs, pluginRefusal }: SessionSaveResult = isNothing(snapshot)
        ? await host.clearSession(null).then(() => ({ lostDrafts: [], droppedTabs: 0 }))
        : await host.saveSession(snapshot);
      this.#isFailing = false;
      if (droppedTabs > 0 && !this.#isDroppingTold) notify(t('session.tabsDropped', { limit: MAX_TABS }));
      this.#isDroppingTold = droppedTabs > 0;
      if (pluginRefusal !== undefined && pluginRefusal !== this.#pluginRefusal)
        notify(t('session.pluginTextsNotSaved', { error: pluginRefusal }), true);
      this.#pluginRefusal = pluginRefusal;
      const hasPluginTexts = !!snapshot.pluginDocuments?.length || !!snapshot.pluginDocumentRetained?.length;
      return pluginRefusal !== undefined && hasPluginTexts ? [...lostDrafts, t('session.pluginTexts')] : lostDrafts;
    } catch (error) {
      if (!this.#isFailing && !isTold) notify(t('session.notSaved', { error: failureText(error) }), true);
      this.#isFailing = true;
      return openTabs().flatMap(({ title, unread, unsaved }) => ((unsaved ?? unread) ? [title] : []));
    }
  }
}

/** An owner's empty list is something: it takes the place of the stored one. */
function isNothing({ folders, tabs, breakpoints, pluginViews, pluginDocuments }: SessionSnapshot): boolean {
  return folders.length === 0 && tabs.length === 0 && !breakpoints && !pluginViews && !pluginDocuments;
}
