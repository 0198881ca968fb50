/** Holding a launch against the profile that was resolved for it. */
import type { PluginNativeAuthority } from './profile-vocabulary.ts';

/** As much of the registry's answer as a launch is judged by. */
export interface NativeProfileResolutionFacts {
  readonly ok: boolean;
  readonly code?: string | undefined;
  readonly surface?: string | undefined;
  readonly authority?: PluginNativeAuthority | undefined;
}

/** A row for other platforms only is not among these: the plugin has promised a profile, and this machine has none. */
const ABSENT_PROFILE_CODES: readonly unknown[] = ['native_profile_package_unknown', 'native_profile_undeclared'];

/** Whether nothing is declared for the launch, as against something that does not hold. */
export function isNativeProfileAbsent(resolution: NativeProfileResolutionFacts | null | undefined): boolean {
  return !resolution || (!resolution.ok && ABSENT_PROFILE_CODES.includes(resolution.code));
}

/** Null, or why the start of a service doesn't fit its admitted profile. An incomplete profile is the caller's to refuse. */
export function nativeProfileLaunchIssue(
  { surface, authority }: Pick<NativeProfileResolutionFacts, 'surface' | 'authority'>,
  launch: {
    readonly cwd?: string | undefined;
    readonly sidecarHandshake?: { readonly protocolContractDigest: string } | undefined;
  },
  framed: boolean,
): string | null {
  if (!surface || !authority) return null;
  if (surface !== 'sidecar' && surface !== 'process') return `a profile of the surface ${surface} starts no service`;
  if (framed !== (authority.output.stdout === 'framed-protocol')) {
    return framed
      ? 'a framed sidecar needs a profile whose stdout is framed-protocol'
      : 'the profile routes stdout as frames, and this launch is not framed';
  }
  if (launch.cwd && authority.workingDirectory === 'private')
    return 'the profile starts in a private directory, and this launch names another';
  if (!launch.sidecarHandshake) return null;
  if (authority.listener.mode === 'none') return 'the launch expects a listener that the profile does not declare';
  const isSameProtocol = authority.listener.protocolContractDigest === launch.sidecarHandshake.protocolContractDigest;
  return isSameProtocol ? null : 'the handshake names another protocol contract than the listener of the profile';
}
