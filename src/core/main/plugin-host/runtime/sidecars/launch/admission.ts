/** Which native profile governs the start of a service, and whether the start fits it. */
import { pluginNativeAuthorityDigest } from '#contracts/plugin-api/native/authority-digest.ts';
import { isNativeProfileAbsent, nativeProfileLaunchIssue } from '#contracts/plugin-api/native/profile-launch.ts';
import type { PluginNativeAuthority } from '#contracts/plugin-api/native/profile-vocabulary.ts';
import type { PluginProductPolicy } from '#contracts/plugin-api/packages/worker-policy.ts';
import type { ServiceStartRefusal } from '#contracts/plugin-api/sidecars/answers.ts';
import type { ServiceStartOptions } from '#contracts/plugin-api/workers/argument-primitives/process-calls.ts';
import { createBoundaryCorrelationId, createBoundaryError } from '#contracts/shared/boundary/index.ts';
import { authorityPin } from '#contracts/shared/product/policy.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { GatewayAttempts } from '../gateway.ts';

/** The answer of the profile registry. */
export interface NativeProfile {
  readonly ok: boolean;
  readonly code?: string;
  readonly operationId?: string;
  readonly platform?: string;
  readonly surface?: string;
  readonly builtIn?: boolean;
  /** The plugin is not of the product's tier. */
  readonly requiresSignature?: boolean;
  readonly authorityDigest?: string;
  readonly authority?: PluginNativeAuthority;
}

export interface ServiceAdmissionFacts {
  readonly productPolicy: PluginProductPolicy | undefined;
  readonly nativeProfile: (pluginId: string, operationId: string) => NativeProfile;
}

/**
 * A present refusal means the service must not start, whatever the other members say.
 */
export interface ServiceAdmission {
  readonly profile: NativeProfile | undefined;
  readonly attemptGateway: boolean;
  readonly refusal?: ServiceStartRefusal;
}

export interface ServiceProfileInput {
  readonly policy?: PluginProductPolicy | undefined;
  readonly pluginId: string;
  readonly sidecarId?: string | undefined;
  readonly framed: boolean;
  readonly launch: ServiceStartOptions;
  /**
   * Takes precedence over whatever resolve would answer.
   */
  readonly pinned?: NativeProfile | undefined;
  readonly resolve?: ServiceAdmissionFacts['nativeProfile'];
  readonly platform: string;
}

const GATEWAY = 'service.start.gateway';
const ACCOUNT_USAGE_SIDECARS: readonly unknown[] = ['codex-usage', 'copilot-usage'];

function isPinned(profile: NativeProfile | undefined, platform: string, operationId: string, pin?: string): boolean {
  // The check for a missing pin matters: without it, a profile with no digest would equal an
  // undefined pin.
  if (!profile?.ok || pin === undefined || profile.authorityDigest !== pin) return false;
  if (profile.operationId !== operationId || profile.platform !== platform || profile.surface !== 'sidecar')
    return false;
  // The digest is computed afresh from the authority itself, so a profile can't pass by merely
  // stating the right digest.
  return pluginNativeAuthorityDigest({ platform, surface: 'sidecar', profile: profile.authority }) === pin;
}

export function attemptGatewayProfilePinned(
  profile: NativeProfile | undefined,
  platform: string,
  policy?: PluginProductPolicy,
): boolean {
  return isPinned(profile, platform, GATEWAY, authorityPin(policy, 'ATTEMPT_GATEWAY_AUTHORITY_DIGESTS', platform));
}

export function accountUsageProfilePinned(
  profile: NativeProfile | undefined,
  platform: string,
  operationId = 'service.start.codex-usage',
  policy?: PluginProductPolicy,
): boolean {
  return isPinned(profile, platform, operationId, authorityPin(policy, 'CODEX_USAGE_AUTHORITY_DIGESTS', platform));
}

/**
 * The outer code is the same for each refusal; the specific one, such as
 * native_profile_launch_mismatch, sits in the boundary error.
 */
export function serviceStartRefusal(
  plugin: string,
  code: string,
  message = 'The declared native profile for this operation does not hold',
): ServiceStartRefusal {
  const correlationId = createBoundaryCorrelationId();
  const operationId = 'service.process.start';
  const boundary = createBoundaryError(
    { code, category: 'validation', message, retryable: false, operationId, correlationId, details: { plugin } },
    {},
  );
  return { ok: false, code: 'native_profile_refused', env: '', boundary };
}

/**
 * Chooses the profile first, then puts it through the checks in turn: whether it holds, whether it
 * matches the product's pin, whether the launch fits it, and whether it is complete. The first
 * check that fails decides the refusal code.
 */
export function admitServiceNativeProfile(input: ServiceProfileInput): ServiceAdmission {
  const { policy, pluginId, sidecarId, framed, launch, pinned, resolve, platform } = input;
  // Without a sidecarId this names no real operation, but then the lookup below is skipped and the
  // usage check doesn't apply either.
  const operationId = `service.start.${sidecarId}`;
  const candidate = pinned ?? (sidecarId === undefined ? undefined : resolve?.(pluginId, operationId));
  const isGateway = sidecarId === 'gateway' && candidate?.ok === true;
  const attemptGateway = isGateway && candidate.builtIn === true;
  // Such a gateway counts as exact below so that it meets the pin refusal, instead of falling back
  // to the general profile.
  const isUntrustedGateway = isGateway && !attemptGateway && candidate.operationId === GATEWAY;
  // Decides between the sidecar's own profile and the general one. An unframed, unpinned sidecar
  // 'cache' is governed by 'service.start', a framed one by 'service.start.cache'.
  const isExact = pinned !== undefined || framed || attemptGateway || isUntrustedGateway;
  const profile = isExact ? candidate : resolve?.(pluginId, 'service.start');
  const refused = (code: string, message?: string): ServiceAdmission => ({
    profile,
    attemptGateway,
    refusal: serviceStartRefusal(pluginId, code, message),
  });

  if (!profile?.ok) {
    // Only an absent profile excuses an unframed start, which then goes on with no profile at all.
    // A profile that exists but doesn't hold is refused, and a framed sidecar can't do without
    // one.
    const mayGoWithout = !framed && isNativeProfileAbsent(profile);
    return mayGoWithout
      ? { profile: undefined, attemptGateway }
      : refused(profile?.code ?? 'native_profile_unavailable');
  }
  // Only built-in profiles of these sidecars have to match the usage pin; others go straight on to
  // the launch check.
  const readsUsage = profile.builtIn === true && ACCOUNT_USAGE_SIDECARS.includes(sidecarId);
  if (
    isUntrustedGateway ||
    (readsUsage && !accountUsageProfilePinned(profile, platform, operationId, policy)) ||
    (attemptGateway && !attemptGatewayProfilePinned(profile, platform, policy))
  ) {
    return refused('native_profile_product_pin_mismatch');
  }
  // Null means that the launch fits; otherwise the answered text becomes the message of the
  // refusal.
  const issue = nativeProfileLaunchIssue(profile, launch, framed);
  if (issue !== null) return refused('native_profile_launch_mismatch', issue);
  // A profile can hold and still lack its authority or surface, and then it isn't enough to start
  // with.
  return profile.authority && profile.surface ? { profile, attemptGateway } : refused('native_profile_incomplete');
}

/** A profile's refusal is answered; a start that no window could have asked for in good faith throws. */
export function admitServiceProcess(
  window: Page,
  pluginId: string,
  launch: ServiceStartOptions,
  declared: { sidecarId: string; framed: boolean; pinnedProfile?: NativeProfile } | undefined,
  facts: ServiceAdmissionFacts,
  gatewayAttempts: Pick<GatewayAttempts, 'live'>,
): ServiceAdmission & { readonly rootKind: 'attempt-gateway' | 'sidecar' | 'process' } {
  if (window.destroyed) throw new Error('A window that is gone cannot start a service');
  // No declaration means a plain process: no sidecarId, not framed, nothing pinned, so only the
  // general profile is asked for.
  const admission = admitServiceNativeProfile({
    policy: facts.productPolicy,
    pluginId,
    sidecarId: declared?.sidecarId,
    framed: declared?.framed ?? false,
    launch,
    pinned: declared?.pinnedProfile,
    resolve: facts.nativeProfile,
    platform: process.platform,
  });
  const plainKind = declared ? 'sidecar' : 'process';
  // This comes before the attempt check, so a start that fails both is answered with the refusal
  // and doesn't throw. Its rootKind stays the plain one, even for an attempt's gateway.
  if (admission.refusal) return { ...admission, rootKind: plainKind };
  const { gatewayAttempt } = launch;
  // The binding is required in one case and forbidden in the other: an attempt's gateway needs one
  // that is live in this window for this plugin, and any other service that brings one is turned
  // away.
  const fits = admission.attemptGateway ? gatewayAttempts.live(window, pluginId, gatewayAttempt) : !gatewayAttempt;
  if (!fits) throw new Error('gateway_attempt_refused');
  return { ...admission, rootKind: admission.attemptGateway ? 'attempt-gateway' : plainKind };
}
