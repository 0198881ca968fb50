/*
 * Bundles the companion sample with a manifest that pins three host services and a native profile,
 * and puts a descriptor beside it. The same descriptor yields the pinned `memory` entry and the
 * content of `host.json`, so the two agree.
 */
import { join } from 'node:path';
import { writeFileSync } from 'node:fs';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { MANAGED_AGENT_RUNTIME_CONTRACT, SSH_AGENT_CONTRACT } from '#contracts/plugin-api/services/host-contracts.ts';
import { RUNTIME_PROFILE } from '#product/main/managed-runtime/testing.ts';
import { productHostEntries } from '#product/main/quorvane/descriptor.ts';
import { quorvaneDescriptor } from '#product/main/quorvane/testing.ts';
import { bundleSamplePlugin } from '../bundle.ts';

/** The package with the contracts that it pins. Answers its folder. */
export async function bundleCompanion(parent: string): Promise<string> {
  const descriptor = quorvaneDescriptor('sample.companion', 20_000);
  const [memory] = productHostEntries(descriptor);
  // Each key becomes the `id` of its service. The contract's `coordinate` is renamed to `catalog`,
  // and its other fields are left out.
  const hostServices = Object.entries({
    memory: memory!,
    keys: SSH_AGENT_CONTRACT,
    runtime: MANAGED_AGENT_RUNTIME_CONTRACT,
  }).map(([id, { coordinate: catalog, contractDigest, operations }]) => ({ id, catalog, contractDigest, operations }));
  const changes = { dependencies: { hostServices }, nativeProfiles: [RUNTIME_PROFILE] } as unknown as PluginManifest;
  const { folder } = await bundleSamplePlugin('companion', parent, changes);
  writeFileSync(join(folder, 'host.json'), JSON.stringify(descriptor));
  return folder;
}
