import { checkControl } from '../../../filesystem/reads/read-control.ts';
import type { CallControl, PluginResourceRecord } from '../contract.ts';
import { PluginResourceError, unknownResource } from '../errors.ts';

export interface OwnedReadPorts {
  record(ownerId: string, ref: unknown): PluginResourceRecord;
  read(ownerId: string, ref: unknown, installationId: string, control?: CallControl): Promise<Buffer>;
}

/** How other parts of the host take the bytes of a snapshot that a plugin names, each under a ceiling of its own. */
export function createOwnedResourceReads(ports: OwnedReadPorts) {
  return {
    async read(
      ownerId: string,
      installationId: string,
      ref: unknown,
      maxBytes: number,
      control?: CallControl,
    ): Promise<Buffer> {
      checkControl(control);
      const record = ports.record(ownerId, ref);
      if (record.pluginId !== installationId) throw unknownResource('this snapshot is not held by this package');
      if (record.bytes > maxBytes)
        throw new PluginResourceError('resource_too_large', 'that snapshot is too large here');
      return ports.read(ownerId, ref, installationId, control);
    },

    /** For the clipboard, which takes only what the host itself has drawn. */
    async generatedPng(ownerId: string, installationId: string, ref: unknown, maxBytes: number): Promise<Buffer> {
      const { pluginId, kind, spoolEntry, bytes } = ports.record(ownerId, ref);
      if (pluginId !== installationId || kind !== 'generated' || spoolEntry?.mediaType !== 'image/png') {
        throw unknownResource('this is not a generated PNG of the package');
      }
      if (bytes > maxBytes) throw new PluginResourceError('resource_too_large', 'the image is too large for clipboard');
      return ports.read(ownerId, ref, installationId);
    },
  };
}
