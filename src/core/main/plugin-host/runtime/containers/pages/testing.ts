/*
 * Builds what tests of container pages start from: runtime records that fit a given source, and
 * the spawn spec of a dedicated plugin.
 */
import { randomUUID } from 'node:crypto';
import { digestOf } from '../assets/pinned-reads.ts';
import type { PluginRuntimeAssets } from '../assets/runtime-publication.ts';
import type { PluginContainerSpawnSpec } from './contract.ts';

export const RUNTIME_FILE = 'runtime.mjs';

/** The records of three runtimes that are all this one module, in `RUNTIME_FILE`. */
export function runtimesOf(source: string): PluginRuntimeAssets {
  // The length counts UTF-8 bytes and not characters: "é" is one character but two bytes.
  const runtime = { file: RUNTIME_FILE, digest: digestOf(source), length: Buffer.byteLength(source) };
  return { worker: runtime, compute: runtime, relay: runtime };
}

export function spawnSpec(changes: Partial<PluginContainerSpawnSpec> = {}): PluginContainerSpawnSpec {
  const containerId = randomUUID();
  const host = containerId.replaceAll('-', '');
  const placement = { product: false, logicalProduct: false, containment: 'dedicated', pluginId: 'sample' };
  // `changes` wins, but `host` and `partition` don't follow a changed `containerId`; a test that
  // needs them to agree must pass all three.
  return { containerId, host, partition: `vorn-plugin-container-${host}`, ...placement, ...changes };
}
