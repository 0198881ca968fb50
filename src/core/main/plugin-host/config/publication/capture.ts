/** Reads other tools' files so that it is known later whether one is still the same. */
import { lstatSync } from 'node:fs';
import { open } from 'node:fs/promises';
import path from 'node:path';
import { fileIdentityOf } from '../../../../native/config-file-publisher/wire.ts';
import { errorCode, isNotFound } from '../../../filesystem/file-errors.ts';
import { SAFE_READ_FLAGS } from '../../../filesystem/reads/authorized-open.ts';
import { readFileHandleChunksBounded } from '../../../filesystem/reads/bounded-read.ts';
import { isUnchangedFile, statusOfOpen } from '../../../filesystem/reads/file-status.ts';
import {
  ABSENT,
  type PluginConfigFileIdentity,
  type PluginConfigImageIdentity,
  type PluginConfigRecoveryImage,
  samePluginConfigRecoveryIdentity,
} from './images.ts';
import { PLUGIN_CONFIG_RECOVERY_IMAGE_MAX_BYTES } from './limits.ts';

export type PluginConfigCapture =
  | { readonly ok: true; readonly image: PluginConfigRecoveryImage }
  | { readonly ok: false; readonly code: 'unsupported' | 'capacity' | 'stale' | 'unavailable' };

const refused = (code: Extract<PluginConfigCapture, { ok: false }>['code']): PluginConfigCapture => ({
  ok: false,
  code,
});

/** Never rejects. A file that isn't there is an absent image. */
export async function capturePluginConfigRecoveryImage(
  targetPath: string,
  maxBytes: number = PLUGIN_CONFIG_RECOVERY_IMAGE_MAX_BYTES,
): Promise<PluginConfigCapture> {
  // A bound above the shared maximum is refused like a negative or fractional one, so no caller
  // can get an image that is too large to be kept. Zero is allowed and admits only an empty file.
  const isBound = Number.isSafeInteger(maxBytes) && maxBytes >= 0 && maxBytes <= PLUGIN_CONFIG_RECOVERY_IMAGE_MAX_BYTES;
  if (!path.isAbsolute(targetPath) || !isBound) return refused('unsupported');
  try {
    await using handle = await open(targetPath, SAFE_READ_FLAGS);
    const before = statusOfOpen(handle);
    // A file with a second hard link is refused, since a file identity in images.ts admits a link
    // count of one alone. The status holds bigints, hence 1n.
    if (!before.isFile() || before.nlink !== 1n) return refused('unsupported');
    // Refuses by size before a byte is read. The read below is bounded again because the file may
    // still grow after this check.
    if (before.size > BigInt(maxBytes)) return refused('capacity');
    const bytes = Buffer.concat(await readFileHandleChunksBounded(handle, maxBytes));
    const after = statusOfOpen(handle);
    // The handle stays with the file it opened even when the name has since passed to another one.
    // So the name is looked up again, without following a link: a file renamed over the target
    // during the read ends as 'stale'.
    const named = lstatSync(targetPath, { bigint: true, throwIfNoEntry: false });
    const isSame =
      named?.isFile() === true &&
      isUnchangedFile(before, after) &&
      isUnchangedFile(after, named) &&
      after.mode === named.mode &&
      after.nlink === 1n &&
      BigInt(bytes.byteLength) === after.size;
    // The bytes count only if the status before the read, the one after it and the one under the
    // name agree, and as many bytes were read as the size says.
    if (!isSame) return refused('stale');
    const identity = Object.freeze(fileIdentityOf(after, bytes) as PluginConfigFileIdentity);
    return { ok: true, image: Object.freeze({ state: 'present', identity, bytes }) };
  } catch (error) {
    // Only a file that is missing at the open is absent. One that vanishes during the read has no
    // status under its name, and is 'stale'.
    if (isNotFound(error)) return { ok: true, image: ABSENT };
    if (errorCode(error) === 'ELOOP') return refused('unsupported');
    return refused(errorCode(error) === 'EFBIG' ? 'capacity' : 'unavailable');
  }
}

export async function matchesPluginConfigRecoveryImageIdentity(
  file: string,
  expected: PluginConfigImageIdentity,
): Promise<boolean> {
  const capture = await capturePluginConfigRecoveryImage(file);
  // A refused capture also gives false, so false means that sameness wasn't shown, not that the
  // file differs. An absent file matches an expected absent identity.
  return capture.ok && samePluginConfigRecoveryIdentity(capture.image, expected);
}

export function matchesPluginConfigRecoveryImage(file: string, expected: PluginConfigRecoveryImage): Promise<boolean> {
  // The bytes of the expected image aren't compared; the digest in its identity stands for them.
  return matchesPluginConfigRecoveryImageIdentity(file, expected);
}
