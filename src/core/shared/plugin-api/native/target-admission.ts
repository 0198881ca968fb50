/** Decides whether the addresses that a launch carries are targets that its plugin's profile declares. */
import {
  isNativeProfileAbsent,
  type NativeProfileResolutionFacts,
} from '#contracts/plugin-api/native/profile-launch.ts';
import type { PluginNativeAuthority } from '#contracts/plugin-api/native/profile-vocabulary.ts';
import type { NativeLaunchParameter } from './launch-parameters.ts';
import {
  nativeProcessLaunchParameters,
  nativeSidecarCallParameters,
  type NativeNetworkProcessRow,
  type NativeNetworkSidecarRow,
} from './network-catalogues.ts';
import { admitPluginNativeTarget, type NativeTargetVerdict } from './target-policies.ts';

/**
 * Serves as the error's `code` and as the start of its message, so a change here alters both.
 */
export const PLUGIN_NATIVE_TARGET_REFUSAL = 'native_target_refused';

/** It names the parameter and never its value, which may hold a password. */
export class PluginNativeTargetError extends Error {
  readonly code = PLUGIN_NATIVE_TARGET_REFUSAL;

  /**
   * The message has three parts, as in `native_target_refused: remote-url: credential_in_url`.
   * Callers must pass a reason code here, not text taken from the judged value.
   */
  constructor(parameterId: string, reason: string) {
    super(`${PLUGIN_NATIVE_TARGET_REFUSAL}: ${parameterId}: ${reason}`);
  }
}

/**
 * `projection` is what the policy read out of the value, such as `{ kind: 'local' }` for
 * `../repo`; the raw value isn't kept.
 */
export interface AdmittedNativeTarget {
  readonly parameterId: string;
  readonly targetId: string;
  readonly projection: Readonly<Record<string, unknown>>;
}

/**
 * A refusal carries no partial list: targets admitted before the refused parameter are dropped.
 */
export type NativeTargetAdmission =
  | { readonly ok: true; readonly admitted: readonly AdmittedNativeTarget[] }
  | { readonly ok: false; readonly parameterId: string; readonly reason: string };

/**
 * Only `network` is read, so a caller may pass a partial authority. Null and undefined are
 * accepted and end in the reason `profile_absent`.
 */
type Profile = Partial<Pick<PluginNativeAuthority, 'network'>> | null | undefined;
type Resolution = NativeProfileResolutionFacts | null | undefined;

/**
 * Judges the parameters in order and stops at the first refusal. An empty list is admitted under
 * any profile, even an absent one, because the profile is looked at per parameter.
 */
export function admitNativeNetworkTargets(
  profile: Profile,
  parameters: readonly NativeLaunchParameter[],
): NativeTargetAdmission {
  const admitted: AdmittedNativeTarget[] = [];
  for (const parameter of parameters) {
    const target = admittedTarget(profile, parameter);
    // `admittedTarget` answers with a string for a refusal and an object for an admitted target,
    // so the type alone tells them apart.
    if (typeof target === 'string') return Object.freeze({ ok: false, parameterId: parameter.id, reason: target });
    admitted.push(Object.freeze(target));
  }
  return Object.freeze({ ok: true, admitted: Object.freeze(admitted) });
}

/** Or the reason against it. */
function admittedTarget(profile: Profile, { id, value }: NativeLaunchParameter): AdmittedNativeTarget | string {
  if (!profile) return 'profile_absent';
  const { network } = profile;
  // The mode becomes part of the reason: mode `none` gives `network_none`, and a profile without a
  // network section gives `network_absent`.
  if (network?.mode !== 'declared') return `network_${network?.mode ?? 'absent'}`;
  const declared: typeof network.targets = Array.isArray(network.targets) ? network.targets : [];
  // Matches on the parameter's id, not its value. A target in another mode is passed over even if
  // it lists the id.
  const [target, ...others] = declared.filter(
    ({ mode, parameterIds }) => mode === 'validated-parameter' && parameterIds?.includes(id),
  );
  if (!target) return 'parameter_undeclared';
  // Two targets that claim one parameter may name different policies, so neither is picked over
  // the other.
  if (others.length > 0) return 'parameter_ambiguous';
  // Starts as a refusal, so a target that names no policies ends in `policy_missing` instead of
  // being admitted.
  let verdict: NativeTargetVerdict = { ok: false, reason: 'policy_missing' };
  // Every named policy must admit the value. The first refusal ends the loop and gives the reason;
  // if all admit, the projection of the last one is kept.
  for (const policyId of target.targetPolicyIds ?? []) {
    verdict = admitPluginNativeTarget(policyId, value);
    if (!verdict.ok) break;
  }
  return verdict.ok ? { parameterId: id, targetId: target.id, projection: verdict.projection } : verdict.reason;
}

/**
 * The throwing form, shared by the process and sidecar checks below.
 */
export function requireNativeNetworkTargets(profile: Profile, parameters: readonly NativeLaunchParameter[]): void {
  const admission = admitNativeNetworkTargets(profile, parameters);
  if (!admission.ok) throw new PluginNativeTargetError(admission.parameterId, admission.reason);
}

/** Before a process is started. A profile that doesn't hold is not judged here: the caller has refused it already. */
export function assertNativeProcessNetwork(
  packageId: string,
  resolution: Resolution,
  command: string,
  args: readonly string[],
  platform: string,
  catalogue: readonly NativeNetworkProcessRow[] = [],
): void {
  if (!resolution?.ok || !resolution.authority) return;
  const parameters = nativeProcessLaunchParameters(packageId, command, args, platform, catalogue);
  // A catalogued launch whose arguments can't be read is refused, as when package `git` starts
  // `sh`. An undefined result is different: it becomes an empty list below and passes.
  if (parameters === 'unreadable') throw new PluginNativeTargetError('executable', 'unreadable_launch');
  requireNativeNetworkTargets(resolution.authority, parameters ?? []);
}

/** Before a body is relayed to a sidecar, and after its endpoints were filled in. */
export function assertNativeSidecarNetwork(
  packageId: string,
  sidecarId: string | null,
  resolution: Resolution,
  body: unknown,
  catalogue: readonly NativeNetworkSidecarRow[] = [],
): void {
  // Parameters are extracted before the profile is looked at, so a call that carries none passes
  // even when the resolution failed.
  const parameters = nativeSidecarCallParameters(packageId, sidecarId, body, catalogue);
  // A profile that counts as absent, such as one with the code `native_profile_undeclared`, leaves
  // the call unjudged. A profile that was declared but failed to resolve goes on to the refusal
  // below.
  if (parameters.length === 0 || isNativeProfileAbsent(resolution)) return;
  if (!resolution?.ok || !resolution.authority) throw new PluginNativeTargetError('connection', 'profile_refused');
  requireNativeNetworkTargets(resolution.authority, parameters);
}
