/*
 * Binds the document work of plugin views to the host API under one plugin's principal, so that
 * callers pass refs, addresses and text but not the owner. Resource text is read through a small
 * reader that both fetches the base64 and closes the ref.
 */
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { PluginRefRegistry } from '../../api/ref-registry.ts';
import { takeResourceText, type PluginResourceReader } from '../markdown/diagram-snapshot.ts';
import type { ViewDocumentIo } from './contract.ts';

const MAX_RESOURCE_BASE64_LENGTH = 22_400_000;

export function createViewDocumentIo(api: HostApi, owner: PluginPrincipal, refs: PluginRefRegistry): ViewDocumentIo {
  const resources: PluginResourceReader = {
    readResourceBase64: (ref) => api.readResourceBase64(ref, owner),
    closeResource(ref) {
      // The ref leaves the registry before the host is asked to close it, so a close that fails
      // doesn't keep it registered.
      refs.release('ResourceRef', ref);
      return api.closeResource(ref, owner);
    },
  };
  return {
    reserveDocumentSlots: (requests) => api.pluginsDocumentReserve(owner, requests),
    releaseDocumentSlots: (addresses, disposition) => api.pluginsDocumentRelease(owner, addresses, disposition),
    readResourceText: (ref) =>
      takeResourceText(resources, ref, MAX_RESOURCE_BASE64_LENGTH, 'resource text exceeds the view limit'),
    // With the window's rights: the text is the person's, also in a plugin that may write no file.
    async exportDocumentText(name, text) {
      const path = await api.chooseSavePath({ name });
      // A null path writes nothing and answers false; a failed write rejects instead.
      if (path !== null) await api.writeFile(path, text);
      return path !== null;
    },
  };
}
