/** What attestation, admission and the reads of packages hand to each other and to the plugin manager. */
import type { PluginAdmission, PluginPackageAttestationStatus } from '#contracts/plugin-api/packages/admission.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';

/** Reads one file of a package. Null when the package has no such file. */
export type PackageFileReader = (relative: string, maxBytes: number) => Buffer | null;

export type PackageBatchReader = (relatives: readonly string[], maxBytes: number) => ReadonlyMap<string, Buffer | null>;

export const INVENTORY_REFUSAL_CODES = Object.freeze([
  'inventory_signature_missing',
  'inventory_signature_invalid',
  'inventory_digest_revoked',
  'inventory_signing_key_revoked',
  'inventory_signing_key_unknown',
  'package_unlisted',
] as const);
export type InventoryRefusalCode = (typeof INVENTORY_REFUSAL_CODES)[number];

export interface PackageRefusal {
  readonly path: string;
  readonly code: InventoryRefusalCode | 'artifact_unlisted' | 'artifact_digest_mismatch';
}

export interface PackageAttestation {
  readonly status: PluginPackageAttestationStatus;
  readonly refusal?: PackageRefusal;
}

export const VERIFIED_PACKAGE: PackageAttestation = Object.freeze({ status: 'verified' });
export const UNATTESTED_PACKAGE: PackageAttestation = Object.freeze({ status: 'unattested' });

export interface CapturedArtifact {
  readonly path: string;
  readonly byteLength: number;
  readonly fileSha256: string;
}

/** The files that a package had at one moment. Each proof throws once that is no longer so. */
export interface CapturedPackage {
  readonly signed: boolean;
  readonly artifacts: readonly CapturedArtifact[];
  assertCurrent(): void;
  /** Reads no bytes. */
  assertIdentityCurrent?(): void;
  proveCurrentAsync?(current: () => void): Promise<void>;
}

export type PluginAdmissionVerdict = PluginAdmission & { readonly packageError: string | null };

export interface PluginExecutableRuntime {
  readonly manifest: PluginManifest;
  readonly builtin: boolean;
  readonly admission: PluginAdmissionVerdict;
}

/** Hears why something that was captured no longer stands. */
export type FenceReasonObserver = (reason: string) => void;

/** Proves the generation of a read again, and answers the check to repeat after any further wait. */
export type ArtifactReproof = () => Promise<() => void>;

export type ArtifactApproval<Value> = (
  bytes: Buffer | null,
  signal: AbortSignal,
  close: ArtifactReproof,
) => Value | Promise<Value>;

export type PreparationClass = 'foreground' | 'background';
/** A token is asked anew whenever work is chosen, so it can be promoted while it waits. */
export type PreparationPriority = PreparationClass | { readonly priority: PreparationClass };

/** The refusal of an answer whose workspace, installed set or switches moved while it was built. */
export const ACTIVATION_FACTS_FENCED = 'plugin_activation_facts_fenced';

/** A package that can't be used, with a message that is fit for the person. */
export class PluginPackageRefusedError extends Error {
  override readonly name = 'PluginPackageRefusedError';
}
