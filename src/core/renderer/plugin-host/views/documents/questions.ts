/** What the person is asked about a tab's unsaved texts. */
import type { PluginDocumentBuffer } from '#contracts/plugin-api/views/documents/buffer.ts';
import {
  closePluginDocumentBuffer,
  planPluginDocumentBufferDisposition,
  type PluginDocumentCloseOutcome,
  type PluginDocumentUninstallOutcome,
} from '#contracts/plugin-api/views/documents/outcomes.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { ViewDocumentPorts } from './contract.ts';

function exportText({ io }: ViewDocumentPorts, { slotId, text }: PluginDocumentBuffer): Promise<boolean> {
  return io.exportDocumentText(`${slotId}.txt`, text);
}

/** Answers whether the texts are to be kept; null leaves the tab open. It asks again when a text changed meanwhile. */
export async function prepareViewDocumentClose(
  ports: ViewDocumentPorts,
  title: string,
  dirtyBuffers: () => readonly PluginDocumentBuffer[],
): Promise<boolean | null> {
  for (let asked = dirtyBuffers(); asked.length > 0; asked = dirtyBuffers()) {
    // One text that can stay is enough to offer keeping, even when others of the tab can't.
    const canKeep = asked.some((each) => closePluginDocumentBuffer(each, 'keep-in-session').ok);
    const keep = { id: 'keep-in-session', label: () => t('pluginTabs.keep'), primary: true } as const;
    const outcome = await ports.choose<PluginDocumentCloseOutcome>(() => t('pluginTabs.closeTitle', { title }), {
      hint: () => t(canKeep ? 'pluginTabs.closeHint' : 'pluginTabs.closeHintNoKeep'),
      options: [
        ...(canKeep ? [keep] : []),
        { id: 'export', label: () => t('plugins.recovered.export'), primary: !canKeep },
        { id: 'discard', label: () => t('plugins.recovered.discard'), danger: true },
      ],
      dismissId: 'cancel',
    });
    if (outcome === 'cancel') return null;
    if (outcome !== 'export') return outcome === 'keep-in-session';
    // Read again after the dialog, so the export writes the texts as they are now and not as they
    // were when the question appeared.
    const exported = dirtyBuffers();
    for (const buffer of exported) {
      // Leaving the file picker without a file passes `saved: false`. The first refused close ends
      // the loop with null, and the remaining texts are not exported.
      if (!closePluginDocumentBuffer(buffer, outcome, { saved: await exportText(ports, buffer) }).ok) return null;
    }
    // An edit puts a new buffer object in the store. If B is edited while the picker for A is
    // open, the new B is not among the exported ones, and the question comes again.
    if (dirtyBuffers().every((buffer) => exported.includes(buffer))) break;
  }
  // Reached after a full export, or when nothing is unsaved any more; in both cases there is
  // nothing to keep.
  return false;
}

/** Of a text that the plugin's next package can't open. Answers whether to retain it; null stops the replacement. */
export async function askAboutReplacedText(ports: ViewDocumentPorts, key: string): Promise<boolean | null> {
  // Retaining is offered just for a text that the session may store.
  const canRetain = ports.documentBuffers.require(key).recovery === 'host-session';
  const retain = { id: 'retain', label: () => t('plugins.recovered.retain'), primary: true } as const;
  const outcome = await ports.choose<PluginDocumentUninstallOutcome>(() => t('plugins.recovered.title'), {
    hint: () => t('plugins.recovered.hint'),
    options: [
      ...(canRetain ? [retain] : []),
      { id: 'export', label: () => t('plugins.recovered.export') },
      { id: 'discard', label: () => t('plugins.recovered.discard'), danger: true },
    ],
    dismissId: 'cancel',
  });
  const answered = ports.documentBuffers.get(key);
  // The tab may have closed while the dialog was open, and then there is no text left to decide
  // about.
  if (!answered) return null;
  const saved = outcome === 'export' && (await exportText(ports, answered));
  // Read once more because an export takes time. If the answer was given at revision 4 and an edit
  // made it 5, the plan receives both numbers and can tell that the exported text is not the
  // latest.
  const now = ports.documentBuffers.get(key) ?? answered;
  const plan = planPluginDocumentBufferDisposition(now, { outcome, expectedRevision: answered.revision, saved });
  return plan.ok && !plan.cancelled ? plan.retained : null;
}
