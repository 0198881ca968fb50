/*
 * Turns one package into its list entry. The manifest is read and validated, attested if the
 * package is builtin, and then admitted, each step working on the result of the one before. A
 * refusal by the admission still yields an entry with the manifest and an error, while an
 * exception on the way yields a bare blocked one.
 */
import type { PluginPackageEntry } from '#contracts/plugin-api/packages/list-entry.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { packageFailureMessage } from '../builtins/refusals.ts';
import { type ManifestValidator, packageManifestOf, pluginReadmePath } from '../manifests/package-manifest.ts';
import { type PackageAttestation, type PluginAdmissionVerdict, UNATTESTED_PACKAGE } from '../records.ts';
import { admissionError } from './package-admission.ts';

export interface PluginListEntryPorts {
  /** The stored switch; without a record only a builtin is on. */
  enabled(id: string, builtin: boolean): boolean;
  /** "plugin.json" from the held generation. */
  readManifest(id: string): { readonly directory: string; readonly bytes: Buffer | null };
  readonly validateManifest: ManifestValidator;
  attest(manifest: PluginManifest, directory: string): PackageAttestation;
  admit(directory: string, manifest: PluginManifest, attestation: PackageAttestation): PluginAdmissionVerdict;
  /** Answers the manifest as windows get it. */
  publish(manifest: PluginManifest, directory: string): PluginManifest;
}

/** Never throws: whatever is wrong with a package blocks it alone, and its entry says why. */
export function admitPluginListEntry(id: string, builtin: boolean, ports: PluginListEntryPorts): PluginPackageEntry {
  try {
    const { directory, bytes } = ports.readManifest(id);
    const manifest = packageManifestOf(id, bytes, ports.validateManifest);
    const attestation = builtin ? ports.attest(manifest, directory) : UNATTESTED_PACKAGE;
    const admission = ports.admit(directory, manifest, attestation);
    // Null for an admitted package. With an error the entry is off whatever the switch says, as
    // `enabled` isn't even asked, and only then does it have an `error` key.
    const error = admissionError(admission);
    return {
      id,
      builtin,
      manifest: ports.publish(manifest, directory),
      enabled: error === null && ports.enabled(id, builtin),
      hasReadme: pluginReadmePath(manifest) !== undefined,
      runtime: admission.runtime,
      attestation: attestation.status,
      ...(error !== null && { error }),
    };
  } catch (error) {
    // There is no manifest and no `attestation` key here, because the failure may have come before
    // either was known.
    const blocked = { manifest: null, enabled: false, hasReadme: false, runtime: 'blocked' } as const;
    return { id, builtin, ...blocked, error: packageFailureMessage(error) };
  }
}
