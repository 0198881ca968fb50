/** A file as it was at one moment: what it held, and by what it is known again. */
import { createHash } from 'node:crypto';
import { isSha256Digest } from '#contracts/shared/ai-tasks/values.ts';
import { hasOnlyDataMembers, isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import {
  either,
  having,
  oneOf,
  shape,
  type Tested,
  textLike,
  wholeNumber,
} from '#contracts/plugin-api/workers/argument-primitives/shapes.ts';
import { PLUGIN_CONFIG_RECOVERY_IMAGE_MAX_BYTES } from './limits.ts';

/**
 * Device, inode and time are kept as decimal text: JSON has no bigint, and a number would lose
 * digits above 2^53.
 */
const isDecimal = textLike(/^\d+$/, 32);

const isFileIdentity = having(
  shape({
    digest: isSha256Digest,
    bytes: wholeNumber(),
    device: isDecimal,
    inode: isDecimal,
    mtimeNs: isDecimal,
    mode: wholeNumber(),
    linkCount: oneOf(1),
  }),
  hasOnlyDataMembers,
);
export type PluginConfigFileIdentity = Tested<typeof isFileIdentity>;

const isAbsent = having(shape({ state: oneOf('absent') }), hasOnlyDataMembers);
export const isPluginConfigImageIdentity = either(
  isAbsent,
  having(shape({ state: oneOf('present'), identity: isFileIdentity }), hasOnlyDataMembers),
);
export type PluginConfigImageIdentity = Tested<typeof isPluginConfigImageIdentity>;

export type PluginConfigRecoveryImage =
  | { readonly state: 'absent' }
  | { readonly state: 'present'; readonly identity: PluginConfigFileIdentity; readonly bytes: Uint8Array };

export type PluginConfigRecoveryIssue = 'invalid' | 'capacity' | null;

/**
 * One frozen object serves for every absent image, so it can be handed out without a copy.
 */
export const ABSENT: Extract<PluginConfigRecoveryImage, { state: 'absent' }> = Object.freeze({ state: 'absent' });

export function pluginConfigContentDigest(bytes: Uint8Array): string {
  return `sha256:${createHash('sha256').update(bytes).digest('hex')}`;
}

export function samePluginConfigRecoveryIdentity(
  left: PluginConfigImageIdentity,
  right: PluginConfigImageIdentity,
): boolean {
  // Two absent images are the same, while an absent and a present one never are. Below this line
  // both have an identity.
  if (left.state === 'absent' || right.state === 'absent') return left.state === right.state;
  // All seven members must agree. A file that was replaced by another with equal content still
  // differs by its inode or time, and so isn't taken for the old one.
  const [ours, theirs] = [left.identity, right.identity];
  return (
    ours.digest === theirs.digest &&
    ours.bytes === theirs.bytes &&
    ours.device === theirs.device &&
    ours.inode === theirs.inode &&
    ours.mtimeNs === theirs.mtimeNs &&
    ours.mode === theirs.mode &&
    ours.linkCount === theirs.linkCount
  );
}

/** The image without its bytes; null for a malformed one. */
export function imageIdentity(image: unknown): PluginConfigImageIdentity | null {
  if (isAbsent(image)) return ABSENT;
  // Looks at the state and the identity only, so a full image with bytes passes as well as a bare
  // identity.
  if (!isRecord(image) || image['state'] !== 'present' || !isFileIdentity(image['identity'])) return null;
  // The identity is copied before it is frozen, so the caller's own object stays as it was.
  return Object.freeze({ state: 'present', identity: Object.freeze({ ...image['identity'] }) });
}

export function pluginConfigRecoveryImageIssue(image: unknown): PluginConfigRecoveryIssue {
  if (isAbsent(image)) return null;
  const isBytes = (value: unknown): value is Uint8Array => value instanceof Uint8Array;
  // The identity is let through here and tested further down. That way an image with too many
  // bytes is told as 'capacity' even if its identity is malformed too.
  const isAnything = (_value: unknown): _value is unknown => true;
  const isPresent = shape({ state: oneOf('present'), identity: isAnything, bytes: isBytes });
  if (!isPresent(image) || !hasOnlyDataMembers(image)) return 'invalid';
  const { identity, bytes } = image;
  // Stands before the digest, so that bytes beyond the limit are never hashed.
  if (bytes.byteLength > PLUGIN_CONFIG_RECOVERY_IMAGE_MAX_BYTES) return 'capacity';
  // The identity must describe these very bytes, by length and by digest; otherwise the two don't
  // belong together and the image is 'invalid'.
  const describes =
    isFileIdentity(identity) &&
    identity.bytes === bytes.byteLength &&
    identity.digest === pluginConfigContentDigest(bytes);
  return describes ? null : 'invalid';
}

/** As it is stored: the bytes as Base64. */
export function encodeImage(image: PluginConfigRecoveryImage): object {
  // An absent image has no bytes and is stored as it is. The others become a new object, and the
  // image itself isn't changed.
  return image.state === 'absent' ? image : { ...image, bytes: Buffer.from(image.bytes).toString('base64') };
}

export function decodeImage(value: unknown): PluginConfigRecoveryImage | null {
  if (isAbsent(value)) return ABSENT;
  if (!isRecord(value) || typeof value['bytes'] !== 'string') return null;
  const bytes = Buffer.from(value['bytes'], 'base64');
  // Buffer.from skips characters that aren't Base64 instead of failing, so the text must come out
  // the same when encoded again. "QQ" decodes to one byte whose encoding is "QQ==", and is
  // therefore refused.
  if (bytes.toString('base64') !== value['bytes']) return null;
  const image = { ...value, bytes };
  // What was stored goes through the same test as a fresh image, including length and digest, so a
  // damaged one comes back as null.
  return pluginConfigRecoveryImageIssue(image) === null ? (image as unknown as PluginConfigRecoveryImage) : null;
}
