/** Single files of a package. A builtin's bytes are released only once the attestation has verified them. */
import { DECLARED_PLUGIN_STYLESHEET } from '#contracts/plugin-api/packages/artifacts/references.ts';
import {
  isPluginId,
  pluginApiRequiresWorkerPackage,
  type PluginTrustTier,
} from '#contracts/plugin-api/contracts/identity.ts';
import { MAX_PLUGIN_FILE_READ } from '#contracts/plugin-api/packages/limits.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { safeRelPath } from '#contracts/plugin-api/packages/paths.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { errorCode, nullIfAbsent } from '../../../../filesystem/file-errors.ts';
import type { BuiltinPackageAttestation } from '../builtins/attestation.ts';
import { packageRefusalMessage } from '../builtins/refusals.ts';
import type { PluginDeclarationSnapshots } from '../declarations/snapshots.ts';
import { type ArtifactApproval, PluginPackageRefusedError } from '../records.ts';
import { validateWorkerFileSource } from '../verdicts/worker-main-source.ts';

/**
 * Reads single package files through ports that the caller supplies. Two readers answer bytes, one
 * awaiting and one blocking, and put a builtin's bytes before the attestation first. The text
 * reader adds a source check for plugins whose API requires a worker package. The stylesheet
 * reader builds on the text reader and supplies the manifest from the same declaration read as the
 * bytes. Each path is made a safe relative one before a port sees it.
 */
interface AttestedPorts<Verification extends keyof BuiltinPackageAttestation> {
  builtin(id: string): boolean;
  readonly attestation: Pick<BuiltinPackageAttestation, Verification>;
}

/**
 * `read` must call `approve` exactly once for a successful read and answer the very value that
 * `approve` gave.
 */
export interface OpenedArtifactAsyncPorts extends AttestedPorts<'verifyOpenedArtifactAsync'> {
  read(id: string, relative: string, approve: ArtifactApproval<Buffer | null>): Promise<Buffer | null>;
}

export interface OpenedArtifactPorts extends AttestedPorts<'verifyOpenedArtifact'> {
  read(id: string, relative: string): Buffer | null;
}

/**
 * `manifest` is asked only after `read` has resolved with a file; the stylesheet reader depends on
 * that order.
 */
export interface PackageTextPorts {
  read(id: string, relative: string): Promise<Buffer | null>;
  manifest(id: string): PluginManifest | null;
  tier(id: string): PluginTrustTier;
}

/**
 * Called outside the readers' try blocks, so an unsafe path throws directly and is not handed to
 * `nullIfAbsent`.
 */
function artifactPath(requested: string): string {
  const relative = safeRelPath(requested);
  if (relative === null) throw new Error(t('pluginErrors.unsafePath', { path: requested }));
  return relative;
}

export async function readOpenedPluginArtifactAsync(
  id: string,
  requested: string,
  ports: OpenedArtifactAsyncPorts,
): Promise<Buffer | null> {
  const relative = artifactPath(requested);
  let isAsked = false;
  // Three states: undefined means that no approval has finished, null is an approved absence, and
  // a buffer is approved bytes.
  let approved: Buffer | null | undefined;
  try {
    const answer = await ports.read(id, relative, async (bytes, signal, close) => {
      if (isAsked) throw new Error('plugin_artifact_approval_repeated');
      // Set before the wait below, so a second call is refused even while the first is still
      // verifying.
      isAsked = true;
      // An absent file, or one of a package that is not builtin, is approved as it came.
      if (!bytes || !ports.builtin(id)) return (approved = bytes);
      const verified = await ports.attestation.verifyOpenedArtifactAsync(id, relative, bytes, signal, close);
      if (verified.refusal) throw new PluginPackageRefusedError(packageRefusalMessage(verified.refusal));
      // What counts is the buffer that the attestation returns, not the one passed in.
      return (approved = verified.bytes);
    });
    // Compared by identity. If the approval returned buffer B and the port answers its own buffer
    // A, the read fails even when their contents are equal.
    if (approved === undefined || answer !== approved) throw new Error('plugin_artifact_approval_missing');
    return answer;
  } catch (error) {
    return nullIfAbsent(error);
  }
}

/** The blocking twin, for admission and for what the host itself loads. */
export function readOpenedPluginArtifact(id: string, requested: string, ports: OpenedArtifactPorts): Buffer | null {
  const relative = artifactPath(requested);
  try {
    const bytes = ports.read(id, relative);
    // The chain stops at null bytes or at a package that is not builtin, so the attestation is
    // asked only about existing builtin files.
    const refusal = bytes && ports.builtin(id) && ports.attestation.verifyOpenedArtifact(id, relative, bytes);
    if (refusal) throw new PluginPackageRefusedError(packageRefusalMessage(refusal));
    return bytes;
  } catch (error) {
    return nullIfAbsent(error);
  }
}

/** A file that is code must pass the check of its tier. */
export async function readPluginPackageText(
  id: string,
  requested: string,
  ports: PackageTextPorts,
): Promise<string | null> {
  if (!isPluginId(id)) throw new Error(t('pluginErrors.invalidPluginId', { id }));
  const relative = artifactPath(requested);
  try {
    const text = (await ports.read(id, relative))?.toString();
    // Only an absent file is undefined here. An empty file gives an empty string and goes on to
    // the check.
    if (text === undefined) return null;
    const manifest = ports.manifest(id);
    if (!manifest || !pluginApiRequiresWorkerPackage(manifest.api)) return text;
    // The tier is passed as a function, so it is looked up only if the validator calls for it.
    const refusal = validateWorkerFileSource(manifest, relative, text, () => ports.tier(id));
    if (refusal !== null) throw new PluginPackageRefusedError(refusal);
    return text;
  } catch (error) {
    // Must come before `nullIfAbsent`, so that a file over the size limit gets a message fit for
    // the person, with the original error as its cause.
    if (errorCode(error) === 'EFBIG') throw new Error(t('pluginErrors.fileTooLarge'), { cause: error });
    return nullIfAbsent(error);
  }
}

/** For a builtin whose code still waits. It prepares, leases and admits nothing. */
export function readDeclaredPluginStylesheet(
  declarations: Pick<PluginDeclarationSnapshots, 'readDeclaredArtifact'>,
  id: string,
  declarationTag: string,
): Promise<string | null> {
  // Filled by `read` and handed out by `manifest` below, so the text is judged by the manifest
  // that came with its bytes.
  let manifest: PluginManifest | null = null;
  return readPluginPackageText(id, DECLARED_PLUGIN_STYLESHEET, {
    async read(_id, relative) {
      const read = await declarations.readDeclaredArtifact(id, declarationTag, relative, MAX_PLUGIN_FILE_READ);
      manifest = read.manifest;
      return read.bytes;
    },
    manifest: () => manifest,
    tier: () => 'product',
  });
}
