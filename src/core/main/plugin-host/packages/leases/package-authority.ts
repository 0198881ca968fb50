/** Which slots of a manifest's sidecars may be given a managed package, and the digests that fix that review. */
import { hash } from 'node:crypto';
import { canonicalJson } from '#contracts/plugin-api/contracts/canonical-json.ts';
import { pluginNativeAuthorityDigest } from '#contracts/plugin-api/native/authority-digest.ts';
import { manifestProperty, manifestRows } from '#contracts/plugin-api/packages/manifest-reading.ts';
import { pluginSidecarPackageRootPackage } from '#contracts/plugin-api/sidecars/call-operations.ts';
import { isPackageDigest } from '../admission/cache/content/digest.ts';
import { asText } from '#contracts/plugin-api/contracts/own.ts';

/**
 * The first three fields say where a root may go, the two digests under which declarations. The
 * place can stay the same while a digest changes, which is how a changed manifest is noticed.
 */
export interface PackageRootBinding {
  readonly sidecarId: string;
  readonly operationId: string;
  readonly slotId: string;
  readonly nativeAuthorityDigest: string;
  readonly sidecarContractDigest: string;
}

function unreviewed(what: string): Error {
  return new Error(`package_authority_unreviewed: ${what}`);
}

/**
 * The separator keeps neighbours apart: "ab", "c" and "a", "bc" would otherwise hash alike.
 * Callers put a fixed label first, so digests made for different purposes do not coincide.
 */
function digestOf(...texts: string[]): string {
  return `sha256:${hash('sha256', texts.join('\0'))}`;
}

/**
 * A key for maps and sets. JSON quotes each part, so an id that contains a comma or a bracket
 * cannot imitate another coordinate.
 */
export function bindingCoordinate({ sidecarId, operationId, slotId }: PackageRootBinding): string {
  return JSON.stringify([sidecarId, operationId, slotId]);
}

export function packageAuthorityBindings(manifest: unknown, packageId: string, platform: string): PackageRootBinding[] {
  const profiles = manifestRows(manifestProperty(manifest, 'nativeProfiles')).filter(
    (row) => row['id'] === 'service.start' && row['platform'] === platform && row['surface'] === 'sidecar',
  );
  // Exactly one profile must match. With none or with two the digest stays undefined and the check
  // below refuses.
  const nativeAuthorityDigest = profiles.length === 1 ? profiles[0]!['authorityDigest'] : undefined;
  // The declared digest is compared with one computed from the row itself, so a profile edited
  // without renewing its digest is refused.
  if (!isPackageDigest(nativeAuthorityDigest) || nativeAuthorityDigest !== pluginNativeAuthorityDigest(profiles[0])) {
    throw unreviewed('no exact sidecar native profile');
  }
  const bindings = manifestRows(manifestProperty(manifest, 'sidecars')).flatMap((sidecar) => {
    // Covers the whole sidecar declaration, not only the slot: a different entry file gives a
    // different digest though all ids stay the same.
    const sidecarContractDigest = digestOf('vorn-package-sidecar-contract-v1', canonicalJson(sidecar));
    // Slots of operations in another mode are passed over, even if they name the package.
    const calls = manifestRows(sidecar['operations']).filter(({ mode }) => mode === 'call');
    return calls.flatMap((operation) =>
      manifestRows(operation['bindingSlots'])
        .filter((slot) => pluginSidecarPackageRootPackage(slot) === packageId)
        .map((slot) => ({
          sidecarId: asText(sidecar['id']),
          operationId: asText(operation['id']),
          slotId: asText(slot['id']),
          nativeAuthorityDigest,
          sidecarContractDigest,
        })),
    );
  });
  // The set drops repeated coordinates, so a smaller size betrays a duplicate: three bindings with
  // two distinct places give 2 < 3. One duplicate refuses them all, as does an empty list.
  if (bindings.length === 0 || new Set(bindings.map(bindingCoordinate)).size < bindings.length) {
    throw unreviewed('no unique declared package-root binding');
  }
  return bindings;
}

/**
 * Computed once per binding when a lease is published and again whenever a sidecar resolves it.
 * Both must get the same inputs in the same order, or no lease would ever match.
 */
export function packageEffectiveAuthorityDigest(input: {
  readonly packageId: string;
  readonly catalogDigest: string;
  readonly closureDigest: string;
  readonly binding: PackageRootBinding;
}): string {
  const { packageId, catalogDigest, closureDigest, binding } = input;
  const digests = [catalogDigest, closureDigest, binding.nativeAuthorityDigest, binding.sidecarContractDigest];
  // Throws if any of the four is not a digest; the sidecar check of the leases turns that into a
  // refused lease.
  if (!digests.every(isPackageDigest)) throw unreviewed('an authority input is not a digest');
  const coordinate = [binding.sidecarId, binding.operationId, binding.slotId];
  return digestOf('vorn-effective-package-sidecar-authority-v1', packageId, ...digests, ...coordinate);
}
