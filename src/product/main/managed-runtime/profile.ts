/*
 * Decides whether a resolved native profile may give the agent runtime its listener. The one
 * function holds no state and narrows step by step: identity and pinned digest first, then the
 * fixed listener table, then the port, and last the addresses in the configuration. The first step
 * that fails answers undefined, without telling which it was. On success the caller gets the
 * listener object of the authority itself, not a copy.
 */
import type { PluginNativeListener } from '#contracts/plugin-api/native/listeners.ts';
import { MANAGED_OPENCODE_NATIVE_PROFILE_ID } from '#contracts/plugin-api/native/profile-vocabulary.ts';
import { MANAGED_AGENT_RUNTIME_HOST_SERVICE_CONTRACT_DIGEST } from '#contracts/plugin-api/services/host-contracts.ts';
import { authorityPin, PRODUCT_POLICY, type ProductPolicy } from '#contracts/shared/product/policy.ts';
import type { NativeProfileResolution } from '#core/main/plugin-host/services/authority/native-registry.ts';
import { admitNativeNetworkTargets } from '#core/shared/plugin-api/native/target-admission.ts';

type PrivateListener = Extract<PluginNativeListener, { readonly mode: 'private-service' }>;

/** The one way in which the runtime may listen. */
const LISTENER: Readonly<Record<string, string>> = {
  mode: 'private-service',
  bind: 'numeric-loopback',
  exposure: 'main-proxy-only',
  authentication: 'per-launch-secret',
  protocolContractDigest: MANAGED_AGENT_RUNTIME_HOST_SERVICE_CONTRACT_DIGEST,
  readiness: 'authenticated-health',
  lifetime: 'process',
  ownerScope: 'plugin-generation',
};

/**
 * How the runtime may listen when a plugin asks for it, or nothing. Its profile must be the very one that the product
 * pins, and admit every address of the configuration.
 */
export function managedOpencodeNativeProfileAdmitted(
  resolution: NativeProfileResolution,
  pluginId: string,
  platform: string,
  config: unknown,
  policy: Partial<Pick<ProductPolicy, 'authorityPins'>> = PRODUCT_POLICY,
): PrivateListener | undefined {
  if (!resolution.ok) return undefined;
  const { authority, authorityDigest } = resolution;
  // A platform without a pin gives undefined here. The explicit check below keeps a missing pin
  // from ever counting as a match.
  const pin = authorityPin(policy, 'MANAGED_OPENCODE_AUTHORITY_DIGESTS', platform);
  const isPinned =
    pin !== undefined &&
    authorityDigest === pin &&
    resolution.pluginId === pluginId &&
    resolution.platform === platform &&
    resolution.operationId === MANAGED_OPENCODE_NATIVE_PROFILE_ID &&
    resolution.surface === 'process' &&
    authority.catalogueContractDigest === MANAGED_AGENT_RUNTIME_HOST_SERVICE_CONTRACT_DIGEST;
  const { listener } = authority;
  if (!isPinned || listener.mode !== 'private-service') return undefined;
  const declared = listener as unknown as Readonly<Record<string, unknown>>;
  // Each row of the table must be met strictly, but members beyond the table are not looked at.
  // That is why the port gets its own check next.
  if (!Object.entries(LISTENER).every(([member, value]) => declared[member] === value)) return undefined;
  const { port } = listener;
  if (port.mode !== 'auto' || port.acquisition !== 'tool-auto-reported') return undefined;
  // The addresses come last, since they are judged against an authority that has already proved to
  // be the pinned one.
  return admitNativeNetworkTargets(authority, [{ id: 'config', value: config }]).ok ? listener : undefined;
}
