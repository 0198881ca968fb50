/*
 * Collects the host descriptors with the schema 'config-targets@1' from the given packages and
 * passes them on in one batch. Packages without such a descriptor are dropped first, the rest are
 * prepared if the caller asks for it, then the descriptors are captured one by one and adopted
 * together. A refused adoption and an exception on the way both end in `refused`.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { PluginHostDescriptor, PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import type { HostDescriptorCapture } from './held-artifacts.ts';

export interface KnownDescriptorPorts {
  manifest(id: string): PluginManifest | null;
  capture(id: string, descriptorId: string): HostDescriptorCapture | null;
  adopt(sources: readonly HostDescriptorCapture[]): DescriptorAdoption | Promise<DescriptorAdoption>;
  refused(error: Error): void;
}

type DescriptorAdoption = { readonly ok: boolean; readonly code?: string } | void;

/** Hands the descriptors of configuration targets to their catalogue, all at once. Never rejects. */
export async function adoptKnownHostDescriptors(
  ids: readonly string[],
  ports: KnownDescriptorPorts,
  prepare?: (ids: readonly string[]) => Promise<unknown>,
): Promise<void> {
  const knownOf = (id: string): PluginHostDescriptor[] =>
    (ports.manifest(id)?.hostDescriptors ?? []).filter(({ schema }) => schema === 'config-targets@1');
  try {
    const owners = ids.filter((id) => knownOf(id).length > 0);
    // A package that could not be prepared fails its own capture below.
    if (owners.length > 0) await prepare?.(owners).catch(() => {});
    const sources: HostDescriptorCapture[] = [];
    for (const id of owners) {
      // The manifest is asked again, since the preparation in between may have changed what it
      // declares.
      for (const descriptor of knownOf(id)) {
        const source = ports.capture(id, descriptor.id);
        if (source) sources.push(source);
        // A capture is synchronous, so other work gets a turn after each one.
        await nextTurn();
      }
    }
    if (sources.length === 0) return;
    const outcome = await ports.adopt(sources);
    // An adoption that answers nothing counts as a success.
    if (outcome?.ok === false) ports.refused(new Error(outcome.code));
  } catch (cause) {
    ports.refused(new Error('config_descriptor_adoption_refused', { cause }));
  }
}
