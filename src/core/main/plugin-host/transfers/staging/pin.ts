/** The launch of a sidecar, as it is kept for the time when its package has changed. */
import { extname } from 'node:path';
import { pluginNativeAuthorityDigest } from '#contracts/plugin-api/native/authority-digest.ts';
import { isPluginSidecarHandshakeLaunch } from '#contracts/plugin-api/sidecars/handshake-launch.ts';
import { isEnvironmentName } from '#contracts/plugin-api/workers/argument-primitives/processes.ts';
import { isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { isSha256 } from '#contracts/shared/ai-tasks/values.ts';
import { sha256Hex } from '#contracts/shared/json/sha256.ts';
import { having, oneOf, recordOf, shape, text, textLike, type Tested } from '#contracts/shared/records/shapes.ts';
import type { ServiceRecord } from '../../runtime/sidecars/contract.ts';
import type { NativeProfile } from '../../runtime/sidecars/launch/admission.ts';

/**
 * Upper limit for the environment entries of one pin.
 */
const MAX_VARIABLES = 128;
/**
 * The locale is fixed because this order enters the hashed text: sorting by the machine's own
 * locale could give one launch two ids.
 */
const { compare } = new Intl.Collator('en');

const isEnvironment = recordOf(isEnvironmentName, text(0, 32 * 1024), MAX_VARIABLES);

/** Its authority must be the very one that was reviewed. */
function isPinnedProfile(value: unknown): value is NativeProfile {
  if (!isRecord(value) || value['ok'] !== true || value['surface'] !== 'sidecar') return false;
  // The digest is worked out again from the platform, surface and authority, so changing one of
  // them without the digest makes the profile fail.
  const { platform, surface, authority: profile, authorityDigest } = value;
  return isRecord(profile) && authorityDigest === pluginNativeAuthorityDigest({ platform, surface, profile });
}

/**
 * Applied both to a fresh launch and to a pin read back from disk. A handshake whose endpoint
 * output is forwarded is refused.
 */
export const isCleanupArtifactPin = shape({
  version: oneOf(1),
  sidecarId: textLike(/^[A-Za-z0-9][A-Za-z0-9._-]*$/, 128),
  entryDigest: isSha256,
  extension: oneOf('.js', '.mjs', '.cjs'),
  env: isEnvironment,
  sidecarHandshake: having(isPluginSidecarHandshakeLaunch, ({ endpointOutput }) => endpointOutput !== 'forwarded'),
  profile: isPinnedProfile,
});
export type CleanupArtifactPin = Tested<typeof isCleanupArtifactPin>;

/**
 * This text is hashed for the id and also written to disk, so changing the field order here would
 * orphan pins already kept.
 */
export function canonicalPinText(pin: CleanupArtifactPin): string {
  const { version, sidecarId, entryDigest, extension, sidecarHandshake, profile } = pin;
  // Variables given as B, A or as A, B yield the same text and therefore one artifact.
  const env = Object.fromEntries(Object.entries(pin.env).toSorted(([one], [other]) => compare(one, other)));
  return JSON.stringify({ version, sidecarId, entryDigest, extension, env, sidecarHandshake, profile });
}

export function artifactIdOf(pin: CleanupArtifactPin): string {
  return sha256Hex(canonicalPinText(pin));
}

/** Undefined for a launch that could not be repeated from this alone. */
export function pinOfLaunch({
  declared,
  command,
  args,
  launch,
  profile,
}: ServiceRecord): CleanupArtifactPin | undefined {
  const { env = {}, envSecrets, stdin, cwd, envUnset, sidecarHandshake } = launch;
  // The pin has no field for arguments, secret variables, input, a working directory or unset
  // variables, so a launch that uses one is refused rather than kept incompletely.
  const isSelfContained =
    args.length === 0 &&
    Object.keys(envSecrets ?? {}).length === 0 &&
    stdin === undefined &&
    !cwd &&
    (envUnset ?? []).length === 0;
  // The round trip through JSON drops undefined fields and leaves the plain data that a later read
  // from disk will see, so both give the same id.
  const pin: unknown = JSON.parse(
    JSON.stringify({
      version: 1,
      sidecarId: declared?.sidecarId,
      entryDigest: declared?.launchDigest,
      extension: extname(command),
      env,
      sidecarHandshake,
      profile,
    }),
  );
  // A command ending in .ts, for instance, is refused here, since the extension must be .js, .mjs
  // or .cjs.
  return isSelfContained && isCleanupArtifactPin(pin) ? pin : undefined;
}
