import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import {
  reserveGeneratedResource,
  sealGeneratedResource,
  type GeneratedResourceApi,
} from '../../api/documents/generated-resources.ts';
import type { TransferIo } from './contract.ts';

export type TransferHostApi = GeneratedResourceApi &
  Pick<HostApi, 'pathForFile' | 'adoptDroppedRoot' | 'closeDroppedRoot' | 'adoptDroppedFile' | 'closeFileTarget'>;

/** The plugin only hears that there was no room; the reason is for the console. */
function refused(error: unknown): null {
  console.warn('[plugins] a transfer was refused:', error);
  return null;
}

/** Paths pass from the platform to the host here, and go nowhere else. */
export function pluginViewTransferIo(api: TransferHostApi, principal: PluginPrincipal): TransferIo {
  const closeResource = (resource: PluginRef) => void api.closeResource(resource, principal).catch(refused);

  async function adopt(file: File, channel: 'adoptDroppedRoot' | 'adoptDroppedFile'): Promise<PluginRef | null> {
    const path = await api.pathForFile(file).catch(refused);
    return path ? api[channel](path, principal).catch(refused) : null;
  }

  return {
    adoptFile: (file) => adopt(file, 'adoptDroppedFile'),
    adoptRoot: (folder) => adopt(folder, 'adoptDroppedRoot'),
    // By content and not by path: a pasted file has none, and one that changed since it was measured can't be read.
    async snapshotFiles(files) {
      const sealed: PluginRef[] = [];
      try {
        for (const file of files) {
          sealed.push(
            await sealGeneratedResource(api, { byteLength: file.size, bytes: () => file.bytes() }, principal),
          );
        }
        return sealed;
      } catch (error) {
        for (const resource of sealed) closeResource(resource);
        return refused(error);
      }
    },
    async reserveBytes(bytes) {
      const room = await reserveGeneratedResource(api, bytes, principal).catch(refused);
      return room && { seal: (content) => room.fill(content).catch(refused), abort: () => void room.abort() };
    },
    closeFile: (target) => void api.closeFileTarget(target, principal).catch(refused),
    closeRoot: (root) => void api.closeDroppedRoot(root, principal).catch(refused),
    closeResource,
  };
}
