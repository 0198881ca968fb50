/*
 * Builds one card with a row for each plugin text the host still holds. A drawing asks the host
 * for both kinds of summaries and returns the former element if they are unchanged. The buttons
 * hand the text's key back to the host, failures become notifications, and a completed discard
 * calls back so that the owner draws again.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { pluginErrorText } from '#core/shared/plugin-api/workers/error-text.ts';
import { confirmDialog } from '../../ui/dialogs/confirm-dialog.ts';
import { element } from '../../ui/kit/element.ts';
import { kitButton } from '../../ui/kit/kit-button.ts';
import type { PluginAdministration, RetainedDocumentSummary } from './contract.ts';

const DISCARD = 'Удалить / Discard';
/**
 * Cuts only what is shown. The comparison in render uses the whole id, so two ids with the same
 * first 12 characters still count as different.
 */
const SHOWN_INSTALLATION_CHARS = 12;

/** The texts whose plugins don't run: those that outlived them, to export or discard, and those that wait for them. */
export class RetainedDocuments {
  readonly #ports: PluginAdministration;
  readonly #onDiscarded: () => void;
  #shown = { texts: '', el: undefined as HTMLElement | undefined };

  constructor(ports: PluginAdministration, onDiscarded: () => void) {
    this.#ports = ports;
    this.#onDiscarded = onDiscarded;
  }

  /** The same card as long as the texts are the same: a press on a button of it must find that button again. */
  render(nameOf: (pluginId: string) => string): HTMLElement | undefined {
    const { host } = this.#ports;
    const retained = host.retainedDocumentSummaries();
    const waiting = host
      .waitingDocumentSummaries()
      .map((text) => ({ ...text, where: t('pluginTabs.textWaits', { plugin: nameOf(text.pluginId) }) }));
    // The translated place is part of the comparison, so a renamed plugin or another language
    // rebuilds the card while texts are waiting.
    const texts = JSON.stringify([retained, waiting]);
    if (texts === this.#shown.texts) return this.#shown.el;
    // Retained texts can be exported or discarded, waiting ones only exported.
    const rows = [
      ...retained.map((text) =>
        this.#row(
          text,
          text.installationId.slice(0, SHOWN_INSTALLATION_CHARS),
          () => host.exportRetainedDocument(text.key),
          kitButton({ label: DISCARD, variant: 'danger', onClick: () => this.#try(this.#discard(text.key)) }),
        ),
      ),
      ...waiting.map((text) => this.#row(text, text.where, () => host.exportWaitingDocument(text.key))),
    ];
    const heading = element('h3', { class: 'v-card-title' }, 'Сохранённые тексты плагинов / Retained plugin documents');
    // Without rows there is no card, and that result is remembered like the others.
    const el = rows.length > 0 ? element('section', { class: 'v-card plugin-retained' }, heading, ...rows) : undefined;
    this.#shown = { texts, el };
    return el;
  }

  #row(
    { slotId, bytes }: RetainedDocumentSummary,
    where: string,
    exportText: () => Promise<unknown>,
    ...more: readonly HTMLElement[]
  ): HTMLElement {
    return element(
      'div',
      { class: 'plugin-retained-row' },
      element('span', {}, `${slotId} · ${bytes} bytes · ${where}`),
      kitButton({ label: 'Экспорт / Export', onClick: () => this.#try(exportText()) }),
      ...more,
    );
  }

  async #discard(key: string): Promise<void> {
    const accepted = await confirmDialog('Удалить сохранённый текст? / Discard retained text?', {
      ok: DISCARD,
      danger: true,
    });
    // The callback runs only if the person agreed and the host reports the text discarded, so by
    // then a new drawing finds other summaries.
    if (accepted && this.#ports.host.discardRetainedDocument(key)) this.#onDiscarded();
  }

  #try(done: Promise<unknown>): void {
    void done.catch((error: unknown) => this.#ports.notify(pluginErrorText(error), true));
  }
}
