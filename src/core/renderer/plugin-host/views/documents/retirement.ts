import type { PluginDocumentBuffer } from '#contracts/plugin-api/views/documents/buffer.ts';
import type { PluginRefRegistry } from '../../api/ref-registry.ts';
import type { ViewDocument, ViewDocumentPorts } from './contract.ts';

export interface RetirementPorts extends ViewDocumentPorts {
  readonly refs: PluginRefRegistry;
  reportBlocked(message: string): void;
}

export function holdsUnsavedText(buffer: PluginDocumentBuffer | undefined): boolean {
  return buffer?.dirty === true && buffer.dirtyMode === 'tracked';
}

/** Whether the buffer's text stays in the session when its view goes. `selectedKeep` is the person's answer, if any. */
export function staysInSession(buffer: PluginDocumentBuffer | undefined, selectedKeep: boolean | undefined): boolean {
  return buffer?.recovery === 'host-session' && (selectedKeep ?? holdsUnsavedText(buffer));
}

/**
 * Releases a view's documents in the window and on the host, and stores what is kept. Never fails, and answers whether
 * all of it was done. The buffers of a plugin that stops stay live for its next generation.
 */
export async function retireViewDocuments(
  documents: readonly ViewDocument[],
  ports: RetirementPorts,
  selectedKeep: boolean | undefined,
  disposed: boolean,
): Promise<boolean> {
  const { documentBuffers, io, refs } = ports;
  const kept = documents.filter(({ key }) => staysInSession(documentBuffers.get(key), disposed || selectedKeep));
  const publish = !disposed && kept.length > 0 ? capturePublication(ports) : async () => ports.layoutChanged();
  const releases = documents.map((document) => {
    const keep = kept.includes(document);
    if (!disposed) documentBuffers.release(document.address, keep);
    refs.release('DocumentRef', document.dto);
    // Also for a plugin that stops: nobody could give the room back later, and the host removes no plugin that has it.
    return Promise.try(() => io.releaseDocumentSlots([document.address], keep ? 'keep-in-session' : undefined));
  });
  const isReleased = (await Promise.allSettled(releases)).every(({ status }) => status === 'fulfilled');
  if (disposed || documents.length === 0) return false;
  const report = (reason: string): false => (ports.reportBlocked(`document_retirement_unavailable: ${reason}`), false);
  if (!isReleased) return report('MAIN still holds the buffer');
  return publish().then(
    () => true,
    () => report('recovery publication did not complete'),
  );
}

/** Before anything is released, so that the text is stored with the project that it was written in. */
function capturePublication(ports: RetirementPorts): () => Promise<void> {
  try {
    return ports.captureDocumentPublication();
  } catch (error) {
    return () => Promise.reject(error);
  }
}
