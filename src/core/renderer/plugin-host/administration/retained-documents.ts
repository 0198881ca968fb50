import { t } from '#contracts/shared/i18n/translation.ts';
import { pluginErrorText } from '#core/shared/plugin-api/workers/error-text.ts';
import { confirmDialog } from '../../ui/dialogs/confirm-dialog.ts';
import { element } from '../../ui/kit/element.ts';
import { kitButton } from '../../ui/kit/kit-button.ts';
import type { PluginAdministration, RetainedDocumentSummary } from './contract.ts';

const DISCARD = 'Удалить / Discard';
const SHOWN_INSTALLATION_CHARS = 12;

/** The texts whose plugins don't run: those that outlived them, to export or discard, and those that wait for them. */
export function renderRetainedDocuments(
  { host, notify }: PluginAdministration,
  nameOf: (pluginId: string) => string,
  onDiscarded: () => void,
): HTMLElement | undefined {
  const showFailure = (error: unknown): void => notify(pluginErrorText(error), true);
  async function discardRetained(key: string): Promise<void> {
    const accepted = await confirmDialog('Удалить сохранённый текст? / Discard retained text?', {
      ok: DISCARD,
      danger: true,
    });
    if (accepted && host.discardRetainedDocument(key)) onDiscarded();
  }
  const row = (
    { slotId, bytes }: RetainedDocumentSummary,
    where: string,
    exportText: () => Promise<unknown>,
    ...more: readonly HTMLElement[]
  ): HTMLElement =>
    element(
      'div',
      { class: 'plugin-retained-row' },
      element('span', {}, `${slotId} · ${bytes} bytes · ${where}`),
      kitButton({ label: 'Экспорт / Export', onClick: () => void exportText().catch(showFailure) }),
      ...more,
    );
  const rows = [
    ...host.retainedDocumentSummaries().map((text) => {
      const discard = (): void => void discardRetained(text.key).catch(showFailure);
      return row(
        text,
        text.installationId.slice(0, SHOWN_INSTALLATION_CHARS),
        () => host.exportRetainedDocument(text.key),
        kitButton({ label: DISCARD, variant: 'danger', onClick: discard }),
      );
    }),
    ...host
      .waitingDocumentSummaries()
      .map((text) =>
        row(text, t('pluginTabs.textWaits', { plugin: nameOf(text.pluginId) }), () =>
          host.exportWaitingDocument(text.key),
        ),
      ),
  ];
  if (rows.length === 0) return undefined;
  const heading = element('h3', { class: 'v-card-title' }, 'Сохранённые тексты плагинов / Retained plugin documents');
  return element('section', { class: 'v-card plugin-retained' }, heading, ...rows);
}
