/** Files of a product-tier package that the host itself uses. Call `assertCurrent` before relying on one. */
import { hash } from 'node:crypto';
import { join } from 'node:path';
import type { PluginAdmission } from '#contracts/plugin-api/packages/admission.ts';
import {
  pluginHostCodecEntry,
  pluginHostDescriptorById,
} from '#contracts/plugin-api/packages/artifacts/host-modules.ts';
import type { PackageArtifactKind } from '#contracts/plugin-api/packages/artifacts/inventory.ts';
import { MAX_PLUGIN_FILE_READ } from '#contracts/plugin-api/packages/limits.ts';
import type { PluginHostDescriptor, PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { readRegularFileBoundedSync } from '../../../../filesystem/reads/bounded-read.ts';

/**
 * Later checks ask `manifest`, `admission`, `installation`, `kind`, `readEntry` and `current`
 * again, so these have to answer for the present moment and not repeat what they said at the
 * capture.
 */
export interface HeldProductArtifactPorts {
  manifest(id: string): PluginManifest | null;
  admission(id: string, manifest: PluginManifest): PluginAdmission;
  /** Makes the installation id when there is none. */
  captureInstallation(id: string): string;
  /**
   * The checks use this one and not `captureInstallation`, so that looking at a package whose id
   * is gone doesn't make a new one.
   */
  installation(id: string): string | null | undefined;
  /**
   * The returned function is kept with the capture and called at each check. A different
   * directory, or null, retires the artifact.
   */
  heldIdentity(id: string): () => string | null;
  kind(manifest: PluginManifest, entry: string): PackageArtifactKind | null | undefined;
  readEntry(id: string, entry: string): Buffer | null;
  /**
   * Optional. Only an explicit false stops a capture or fails a check.
   */
  current?(): boolean;
}

export interface HeldProductArtifact {
  readonly manifest: PluginManifest;
  readonly directory: string;
  readonly installationId: string;
  readonly bytes: Buffer;
  /** The bare SHA-256 of the bytes. */
  readonly digest: string;
  assertCurrent(): void;
}

/**
 * Takes the manifest, directory, installation and bytes in turn and returns null at the first that
 * is missing or not admitted. If something changes while it does so, the closing check throws
 * instead, so a caller has to expect both.
 */
export function captureHeldProductArtifact(
  id: string,
  entry: string,
  kind: PackageArtifactKind,
  ports: HeldProductArtifactPorts,
): HeldProductArtifact | null {
  const manifest = ports.manifest(id);
  if (!manifest) return null;
  // Asked at the capture and again in each check. Tier, runtime and the kind of the entry are
  // looked up afresh, but for the manifest object that was captured first.
  const isAdmitted = (): boolean => {
    if (ports.current?.() === false) return false;
    const { tier, runtime } = ports.admission(id, manifest);
    return tier === 'product' && runtime !== 'blocked' && ports.kind(manifest, entry) === kind;
  };
  if (!isAdmitted()) return null;
  const heldDirectory = ports.heldIdentity(id);
  const directory = heldDirectory();
  if (!directory) return null;
  // Comes after the admission and the directory are settled, so a refused package gets no
  // installation id made for it.
  const installationId = ports.captureInstallation(id);
  const bytes = ports.readEntry(id, entry);
  // An empty file counts as absent.
  if (!bytes?.length) return null;
  const digest = hash('sha256', bytes);

  // The manifest is compared as an object, so one that was parsed anew retires the capture even if
  // its content is equal. The file is read and hashed last, since a failed comparison before it
  // makes that work needless.
  const assertCurrent = (): void => {
    const stands =
      heldDirectory() === directory &&
      ports.installation(id) === installationId &&
      ports.manifest(id) === manifest &&
      isAdmitted() &&
      hash('sha256', ports.readEntry(id, entry) ?? '') === digest;
    if (!stands) throw new Error('held_product_artifact_retired');
  };
  // The parts were taken one after another; this finds a change that fell in between.
  assertCurrent();
  return Object.freeze({ manifest, directory, installationId, bytes, digest, assertCurrent });
}

export interface HostDescriptorCapture extends Omit<HeldProductArtifact, 'manifest' | 'directory'> {
  readonly pluginId: string;
  readonly descriptor: PluginHostDescriptor;
}

export function capturePluginHostDescriptor(
  pluginId: string,
  descriptorId: string,
  ports: HeldProductArtifactPorts,
): HostDescriptorCapture | null {
  const descriptor = pluginHostDescriptorById(ports.manifest(pluginId), descriptorId);
  const artifact = descriptor && captureHeldProductArtifact(pluginId, descriptor.entry, 'host-descriptor', ports);
  if (!descriptor || !artifact) return null;
  const { manifest, installationId, bytes, digest } = artifact;
  // Compared by content, as text. The descriptor came from a manifest lookup of its own, ahead of
  // the artifact's, so the first check also proves that both lookups declared the same thing.
  const declared = JSON.stringify(descriptor);
  const assertCurrent = (): void => {
    artifact.assertCurrent();
    const now = JSON.stringify(pluginHostDescriptorById(manifest, descriptorId));
    if (now !== declared) throw new Error('host_descriptor_retired');
  };
  assertCurrent();
  return Object.freeze({ pluginId, descriptor, installationId, bytes, digest, assertCurrent });
}

/** Holds a script to its SHA-256 for one launch. */
export type PinHostCodecScript = (script: string, digest: string) => HostCodecScriptPin | Promise<HostCodecScriptPin>;

export interface HostCodecScriptPin {
  recheck(): void;
  afterSpawn(pid: number): unknown;
  close(): unknown;
}

export interface HostCodecCapture {
  /** The absolute path of its script. */
  readonly entry: string;
  readonly operations: readonly string[];
  assertCurrent(): void;
  acquire(): Promise<Omit<HostCodecScriptPin, 'recheck'> & { readonly entry: string; assertCurrent(): void }>;
}

/**
 * Pins by content alone: nothing is locked, and the script is read and hashed again at each
 * recheck and after the spawn. `close` is empty because there is nothing to release.
 */
function pinByContent(script: string, digest: string): HostCodecScriptPin {
  const recheck = (): void => {
    const bytes = readRegularFileBoundedSync(script, MAX_PLUGIN_FILE_READ);
    if (hash('sha256', bytes) !== digest) throw new Error('host_codec_retired');
  };
  recheck();
  return { recheck, afterSpawn: recheck, close() {} };
}

export function capturePluginHostCodec(
  pluginId: string,
  codecId: string,
  ports: HeldProductArtifactPorts,
  pinScript: PinHostCodecScript = pinByContent,
): HostCodecCapture | null {
  const codec = pluginHostCodecEntry(ports.manifest(pluginId), codecId);
  const artifact = codec && captureHeldProductArtifact(pluginId, codec.entry, 'host-codec', ports);
  if (!codec || !artifact) return null;
  const declared = JSON.stringify(codec);
  const entry = join(artifact.directory, codec.entry);
  // Whatever the artifact check throws leaves here as 'host_codec_retired' with the original as
  // its `cause`, so a caller has one code to look for.
  const assertCurrent = (): void => {
    try {
      artifact.assertCurrent();
    } catch (cause) {
      throw new Error('host_codec_retired', { cause });
    }
    const now = JSON.stringify(pluginHostCodecEntry(artifact.manifest, codecId));
    if (now !== declared) throw new Error('host_codec_retired');
  };
  assertCurrent();
  return Object.freeze({
    entry,
    operations: Object.freeze([...codec.operations]),
    assertCurrent,
    // The capture is checked before the script is pinned to its digest. Pinning may be
    // asynchronous and things can change meanwhile, so the returned `assertCurrent` checks the
    // capture and the pin again.
    async acquire() {
      assertCurrent();
      const pin = await pinScript(entry, artifact.digest);
      return {
        entry,
        assertCurrent() {
          assertCurrent();
          pin.recheck();
        },
        // If the capture no longer stands, this throws before the pin learns of the process.
        afterSpawn(pid: number) {
          assertCurrent();
          return pin.afterSpawn(pid);
        },
        // Checks nothing, so the pin of a retired codec can still be released.
        close: () => pin.close(),
      };
    },
  });
}
