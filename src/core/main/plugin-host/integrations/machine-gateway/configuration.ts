/** Where the gateway listens, and whether the package's program is the one that the product has pinned. */
import { pluginNativeAuthorityDigest } from '#contracts/plugin-api/native/authority-digest.ts';
import { pluginNativeProfileById } from '#contracts/plugin-api/native/profiles.ts';
import { membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import {
  captureMachineGatewayDescriptor,
  type MachineGatewayBinding,
  type MachineGatewayIdentity,
  type MachineGatewayPackages,
} from './descriptor.ts';
import { MACHINE_GATEWAY_PROFILE_ID } from './limits.ts';

type ReadSetting = (key: string) => unknown;

export type GatewayPort =
  | { readonly ok: true; readonly port: number }
  | { readonly ok: false; readonly code: 'listener_descriptor_invalid' | 'port_outside_signed_range' };

function listenerOf(manifest: unknown, platform: string, profileId: string): Readonly<Record<string, unknown>> {
  return membersOf(pluginNativeProfileById(manifest, profileId, platform)?.profile.listener);
}

/** The setting is read at every call, so that a changed port holds for the next launch. */
export function resolveMachineGatewayPort(
  manifest: unknown,
  platform: string,
  setting: ReadSetting,
  profileId = MACHINE_GATEWAY_PROFILE_ID,
): GatewayPort {
  const { mode, port, configured } = membersOf(listenerOf(manifest, platform, profileId)['port']);
  // Without a sound signed port there is nothing to fall back to, so the setting isn't even asked
  // for.
  if (mode !== 'fixed' || !Number.isSafeInteger(port)) return { ok: false, code: 'listener_descriptor_invalid' };
  const fixed = { ok: true, port: port as number } as const;
  if (configured === undefined) return fixed;
  const { setting: key, min, max } = membersOf(configured);
  // Null and undefined are folded into the one value that means unset, so a setting that nobody
  // has made yields the signed port.
  const value = setting(String(key)) ?? '';
  if (value === '') return fixed;
  // Both bounds belong to the range, and isSafeInteger converts nothing: with 1024 to 65535, the
  // number 1024 passes, while 1023, 5000.5 and the text '5000' are refused. A refused value is
  // reported, never replaced by the fixed port.
  const isInRange =
    Number.isSafeInteger(value) && (min as number) <= (value as number) && (value as number) <= (max as number);
  return isInRange ? { ok: true, port: value as number } : { ok: false, code: 'port_outside_signed_range' };
}

export function machineGatewayProfilePinned(
  manifest: unknown,
  platform: string,
  identity: MachineGatewayIdentity | null | undefined,
): boolean {
  // hasOwn keeps a platform name such as 'constructor' from finding an inherited member. A missing
  // identity or pin ends in false at the next check.
  const pin = identity && Object.hasOwn(identity.profilePins, platform) && identity.profilePins[platform as 'linux'];
  const row = pin && pluginNativeProfileById(manifest, identity.profileId, platform);
  if (!row || row.surface !== 'sidecar') return false;
  // Both comparisons are needed. A row changed under its old digest fails the computed one, and a
  // row that states a new digest fails the stated one.
  if (row.authorityDigest !== pin || pluginNativeAuthorityDigest(row) !== pin) return false;
  const { mode, exposure, protocolContractDigest } = membersOf(row.profile.listener);
  return (
    mode === 'private-service' &&
    exposure === 'semantic-config-targets' &&
    protocolContractDigest === identity.protocolDigest
  );
}

/**
 * The descriptor and the manifest are functions so that they are called inside the resolver's try,
 * where a throw becomes null.
 */
export interface GatewayConfigurationPorts {
  descriptor(): MachineGatewayBinding;
  manifest(): unknown;
  readonly platform: string;
  readonly identity: MachineGatewayIdentity | undefined;
  readonly setting: ReadSetting;
}

/** Null for whatever stands in the way. */
export function resolveMachineGatewayConfiguration(
  ports: GatewayConfigurationPorts,
): { readonly binding: MachineGatewayBinding; readonly port: number; readonly endpoint: string } | null {
  try {
    const { platform, identity, setting } = ports;
    const binding = ports.descriptor();
    const manifest = ports.manifest();
    if (!machineGatewayProfilePinned(manifest, platform, identity)) return null;
    const { profileId, endpointPath } = binding.asset;
    const resolved = resolveMachineGatewayPort(manifest, platform, setting, profileId);
    // Asked only after the manifest and the setting have been read, so that a binding which went
    // stale meanwhile is not handed out. Its throw ends in the catch below.
    binding.assertCurrent();
    if (!resolved.ok) return null;
    // The path brings its own leading slash, as nothing is put between it and the port.
    return { binding, port: resolved.port, endpoint: `http://127.0.0.1:${resolved.port}${endpointPath}` };
  } catch {
    return null;
  }
}

export function currentMachineGatewayEndpoint(
  packages: MachineGatewayPackages,
  manifest: unknown,
  platform: string,
  setting: ReadSetting,
): string | null {
  const configuration = resolveMachineGatewayConfiguration({
    // The capture throws for an unavailable or changed package. Deferred like this, it makes the
    // endpoint null instead of reaching the caller.
    descriptor: () => captureMachineGatewayDescriptor(packages),
    manifest: () => manifest,
    platform,
    identity: packages.composition.gateway,
    setting,
  });
  return configuration?.endpoint ?? null;
}
