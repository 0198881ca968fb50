/** The resource registry for callers that know a plugin by its id: transfers, and the import of secrets. */
import { open } from 'node:fs/promises';
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import { GENERATED_RESOURCE_CHUNK_BYTES } from '#contracts/plugin-api/resources/records.ts';
import { checkControl } from '../../filesystem/reads/read-control.ts';
import type { CallControl, PluginResourceLabel } from './contract.ts';
import type { PluginResourceRegistry } from './registry.ts';

/** Throws for a plugin that has none. */
type InstallationOf = (pluginId: string) => string;

export function createPluginTransferResources(resources: PluginResourceRegistry, installationOf: InstallationOf) {
  return {
    /** Release it before `publish`, which takes its own room. */
    reserve: (ownerId: string, pluginId: string, bytes: number) =>
      resources.reserveSpoolRoom(ownerId, installationOf(pluginId), bytes),

    /** Copies a finished file, which stays the caller's. Bytes that differ from what was announced mint no ref. */
    async publish(
      ownerId: string,
      pluginId: string,
      file: string,
      bytes: number,
      digest: string,
      label: PluginResourceLabel,
      control?: CallControl,
    ): Promise<PluginRef> {
      checkControl(control);
      const installationId = installationOf(pluginId);
      const ticket = resources.beginGenerated(ownerId, installationId, bytes);
      try {
        await appendFile(file, control, (sequence, chunk) =>
          resources.appendGenerated(ownerId, installationId, ticket, sequence, chunk),
        );
        checkControl(control);
        return resources.sealGenerated(ownerId, installationId, ticket, digest, label);
      } catch (error) {
        resources.abortGenerated(ownerId, installationId, ticket);
        throw error;
      }
    },

    close: (ownerId: string, pluginId: string, ref: unknown) => resources.close(ownerId, ref, installationOf(pluginId)),
  };
}

async function appendFile(
  path: string,
  control: CallControl | undefined,
  append: (sequence: number, chunk: Uint8Array) => void,
): Promise<void> {
  await using file = await open(path, 'r');
  const buffer = Buffer.allocUnsafe(GENERATED_RESOURCE_CHUNK_BYTES);
  for (let sequence = 0; ; sequence += 1) {
    const { bytesRead } = await file.read(buffer);
    checkControl(control);
    if (bytesRead === 0) return;
    append(sequence, buffer.subarray(0, bytesRead));
  }
}

/** The bytes of a snapshot, with the name under which the person is asked about it. */
export function createPluginResourceBytes(resources: PluginResourceRegistry, installationOf: InstallationOf) {
  return async (ownerId: string, pluginId: string, ref: unknown, maxBytes: number, control?: CallControl) => {
    const installationId = installationOf(pluginId);
    const { displayName } = resources.stat(ownerId, ref, installationId);
    return { bytes: await resources.readOwned(ownerId, installationId, ref, maxBytes, control), displayName };
  };
}
