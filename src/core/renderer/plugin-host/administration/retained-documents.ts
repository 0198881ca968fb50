import { pluginErrorText } from '#core/shared/plugin-api/workers/error-text.ts';
import { confirmDialog } from '../../ui/dialogs/confirm-dialog.ts';
import { element } from '../../ui/kit/element.ts';
import { kitButton } from '../../ui/kit/kit-button.ts';
import type { PluginAdministration } from './contract.ts';

const DISCARD = 'Удалить / Discard';
const SHOWN_INSTALLATION_CHARS = 12;

/** The texts that outlived their plugins, to export or discard. Nothing when there is none. */
export function renderRetainedDocuments(
  { host, notify }: PluginAdministration,
  onDiscarded: () => void,
): HTMLElement | undefined {
  const documents = host.retainedDocumentSummaries();
  if (documents.length === 0) return undefined;
  const showFailure = (error: unknown): void => notify(pluginErrorText(error), true);
  async function discardRetained(key: string): Promise<void> {
    const accepted = await confirmDialog('Удалить сохранённый текст? / Discard retained text?', {
      ok: DISCARD,
      danger: true,
    });
    if (accepted && host.discardRetainedDocument(key)) onDiscarded();
  }
  const rows = documents.map(({ key, slotId, bytes, installationId }) =>
    element(
      'div',
      { class: 'plugin-retained-row' },
      element('span', {}, `${slotId} · ${bytes} bytes · ${installationId.slice(0, SHOWN_INSTALLATION_CHARS)}`),
      kitButton({ label: 'Экспорт / Export', onClick: () => void host.exportRetainedDocument(key).catch(showFailure) }),
      kitButton({ label: DISCARD, variant: 'danger', onClick: () => void discardRetained(key).catch(showFailure) }),
    ),
  );
  const heading = element('h3', { class: 'v-card-title' }, 'Сохранённые тексты плагинов / Retained plugin documents');
  return element('section', { class: 'v-card plugin-retained' }, heading, ...rows);
}
