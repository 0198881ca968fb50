/*
 * Publishes the save of a protected document as a secret text change and turns the publication's
 * answer into the answer of a save. The owner is looked up first, and without one nothing is
 * published. A saved document gets its new identity revision from the text that the publication
 * staged.
 */
import type { ProtectedConfigSaveOwner } from '../catalog/target-ports.ts';
import type { createTextPublication } from '../publication/text-publication.ts';
import { protectedIdentityRevision } from './document-registry.ts';
import type { ProtectedSavePublisher, ProtectedSaveRequest } from './editor-service.ts';

/** A protected document is saved as a plugin's change is. The person has asked for it. */
export function createProtectedSavePublisher(
  publish: ReturnType<typeof createTextPublication>,
  ownerOf: (
    pluginId: string,
    localId: string,
    request: Pick<ProtectedSaveRequest, 'targetKey' | 'targetPath'>,
  ) => ProtectedConfigSaveOwner | null,
): ProtectedSavePublisher {
  return {
    async save(request) {
      const { documentId, documentRevision, pluginId, localId, targetPath, source, content } = request;
      const owner = ownerOf(pluginId, localId, request);
      if (!owner) return { outcome: 'unavailable' };
      const answer = await publish({
        context: { pluginId, ...owner },
        localId,
        targetPath,
        before: source,
        text: content,
        secret: true,
        requests: { documentId, documentRevision },
      });
      if (answer.outcome === 'applied') {
        return { outcome: 'saved', identityRevision: protectedIdentityRevision(answer.stage.staged) };
      }
      // Only a stale text is told apart, as 'conflict'. Each other answer short of 'applied'
      // becomes 'unavailable', so its own reason ends here.
      return { outcome: answer.outcome === 'stale' ? 'conflict' : 'unavailable' };
    },
  };
}
