/** A gateway's descriptor and package, for tests. */
import { sampleNativeProfile, SAMPLE_LISTENER } from '#contracts/plugin-api/native/testing.ts';
import type { PluginNativeListenerPort } from '#contracts/plugin-api/native/listeners.ts';
import type { PluginNativeProfile } from '#contracts/plugin-api/native/profile-vocabulary.ts';
import type { SecretDecision } from '../../../settings/secrets/secrets-store.ts';
import {
  GATEWAY_BOUNDS,
  GATEWAY_TIMINGS,
  MACHINE_GATEWAY_FORMAT,
  type MachineGatewayDescriptor,
} from './descriptor.ts';
import { MACHINE_GATEWAY_PROFILE_ID } from './limits.ts';

/** The native profiles of a gateway, one for each platform. */
export function gatewayProfiles(
  port: PluginNativeListenerPort = {
    mode: 'fixed',
    port: 4100,
    configured: { setting: 'port', min: 1024, max: 65_535 },
  },
  configTarget = 'mcp',
): PluginNativeProfile[] {
  // The sample listener is spread first, so the fields below replace its own. `configTarget`
  // becomes the only target that the listener names.
  const listener = {
    ...SAMPLE_LISTENER,
    exposure: 'semantic-config-targets',
    lifetime: 'application',
    ownerScope: 'application-service',
    configTargetIds: [configTarget],
    port,
  } as const;
  // All three platforms are made whatever the tests run on, because `gatewayDescriptor` looks up a
  // pin for each of them.
  return (['darwin', 'linux', 'win32'] as const).map((platform) =>
    sampleNativeProfile({ id: MACHINE_GATEWAY_PROFILE_ID, surface: 'sidecar', platform }, { listener }),
  );
}

/**
 * By default `pluginId` is both provider and consumer. `change` is spread last and replaces whole
 * top-level fields: passing `launchSlots` with only `full` would drop `read` and `endpoint`.
 */
export function gatewayDescriptor(
  change: Partial<MachineGatewayDescriptor> = {},
  profiles: readonly PluginNativeProfile[] = gatewayProfiles(),
  pluginId = 'gate',
): MachineGatewayDescriptor {
  // The pins are taken from the profiles given, so a descriptor matches only those. A list that
  // lacks one of the three platforms throws here.
  const pin = (platform: string): string => profiles.find((row) => row.platform === platform)!.authorityDigest;
  return {
    format: MACHINE_GATEWAY_FORMAT,
    provider: { pluginId, descriptorId: 'gateway' },
    sidecarId: 'machine-gateway',
    profileId: MACHINE_GATEWAY_PROFILE_ID,
    profilePins: { darwin: pin('darwin'), linux: pin('linux'), win32: pin('win32') },
    protocolDigest: SAMPLE_LISTENER.protocolContractDigest,
    source: {
      sourceId: 'machine-gateway',
      compatibility: 'machine-gateway:v1',
      slotId: 'gateway',
      consumerPluginId: pluginId,
    },
    launchSlots: { full: 'host:gateway.full', read: 'host:gateway.read', endpoint: 'host:gateway.endpoint' },
    endpointPath: '/mcp',
    urlEnv: 'GATEWAY_URL',
    environment: {
      full: 'GATEWAY_FULL',
      read: 'GATEWAY_READ',
      relay: 'GATEWAY_RELAY',
      peer: 'GATEWAY_PEER',
      routing: 'GATEWAY_ROUTING',
      port: 'GATEWAY_PORT',
      instanceId: 'GATEWAY_INSTANCE',
      incarnation: 'GATEWAY_INCARNATION',
      version: 'GATEWAY_VERSION',
    },
    routingValue: 'projects',
    routes: {
      health: '/health',
      relay: '/relay',
      tools: '/tools',
      result: '/result',
      credentials: '/credentials',
      ping: '/ping',
      exit: '/exit',
    },
    headers: { relay: 'X-Gateway-Relay', project: 'X-Gateway-Project' },
    health: { protocol: 'sample-gateway' },
    timings: GATEWAY_TIMINGS,
    bounds: GATEWAY_BOUNDS,
    ...change,
  };
}

/** One machine secret in memory. */
export function memoryRecord(initial: string | null = null) {
  // Held by the closure, so each call makes a separate record, and credential owners share a
  // secret only when they are given the same one.
  let text = initial;
  return {
    get: () => text,
    // The key is ignored: every key reads and writes the one text.
    async updateMachine<Result>(_key: string, update: (now: string | null) => SecretDecision<Result>): Promise<Result> {
      // There is no await between reading and storing, so two updates cannot interleave and the
      // second sees what the first stored. If `update` throws, the promise rejects and the text
      // stays as it was.
      const { next, result } = update(text);
      // An undefined `next` keeps the text, while null is stored and empties the record. `result`
      // is returned in either case.
      if (next !== undefined) text = next;
      return result;
    },
  };
}
