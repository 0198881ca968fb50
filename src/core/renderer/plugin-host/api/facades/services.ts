/** A plugin's long-running processes, and the requests to those that are sidecars. */
import type { SidecarReadiness, SidecarResponse, ServiceStartRefusal } from '#contracts/plugin-api/sidecars/answers.ts';
import type { SidecarNetworkEndpointBindings } from '#contracts/plugin-api/sidecars/network-endpoints.ts';
import type { SidecarRequest } from '#contracts/plugin-api/sidecars/requests.ts';
import type { PluginSidecarSecretLanesWire } from '#contracts/plugin-api/sidecars/secret-lanes.ts';
import { MAX_ENVIRONMENT_SECRETS } from '#contracts/plugin-api/secrets/limits.ts';
import { isSecretKeyReference } from '#contracts/plugin-api/secrets/refs.ts';
import type { ServiceStartOptions } from '#contracts/plugin-api/workers/argument-primitives/process-calls.ts';
import {
  isEnvironmentName,
  isEnvironmentUnsetList,
  MAX_ENVIRONMENT_UNSET_ENTRIES,
} from '#contracts/plugin-api/workers/argument-primitives/processes.ts';
import type { PluginSidecarTransferWireSlots } from '#contracts/plugin-api/workers/sidecar-transfer.ts';
import { BoundaryCompatibilityError } from '#contracts/shared/boundary/compatibility.ts';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { PackageRootSlots } from '#contracts/shared/channels/plugins/processes.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import { endQuietly, presentMembers, type Refuse } from './contract.ts';
import { openServiceEventChannels, type ServiceEventSink } from './service-events.ts';

/** What the host writes into a request's payload. They choose the one host lane that carries it. */
export interface SidecarLanes {
  /**
   * Can't be combined with `packageRoots` or `secrets`, only with `networkEndpoints`.
   */
  readonly transfers?: PluginSidecarTransferWireSlots | undefined;
  readonly packageRoots?: PackageRootSlots | undefined;
  readonly secrets?: PluginSidecarSecretLanesWire['secrets'] | undefined;
  readonly networkEndpoints?: SidecarNetworkEndpointBindings | undefined;
}

export interface TrackedHandle {
  readonly id: string;
  /**
   * Repeated calls share one promise, a failed one included. Once the process has exited by
   * itself, this resolves without asking the host.
   */
  stop(): Promise<void>;
  /** Stops it, and never fails. */
  dispose(): Promise<void>;
}

export interface ServiceHandle extends TrackedHandle {
  sidecarReady(): Promise<SidecarReadiness>;
  sidecarRequest(
    path: string,
    request: SidecarRequest,
    requestId: string,
    lanes?: SidecarLanes,
  ): Promise<SidecarResponse>;
  sidecarCancel(requestId: string): Promise<void>;
}

export interface ServiceFacade {
  start(
    command: string,
    args: readonly string[],
    options: ServiceStartOptions & ServiceEventSink,
  ): Promise<ServiceHandle>;
}

/**
 * Only these members are copied to the host call, so the event callbacks stay in the window.
 * `runAsNode` is added separately in `start`.
 */
const START_OPTIONS = [
  'cwd',
  'env',
  'envUnset',
  'envSecrets',
  'stdin',
  'sidecarHandshake',
  'sidecar',
  'gatewayAttempt',
] as const;

/**
 * Picks the host call from the lanes present: transfers first, then secrets or network endpoints,
 * then package roots alone, and the plain call when there are none. Conflicting lanes reject
 * before the host is reached.
 */
export function sidecarCallFor(api: HostApi, id: string, principal: PluginPrincipal): ServiceHandle['sidecarRequest'] {
  return async (path, request, requestId, lanes = {}) => {
    const { transfers, packageRoots, secrets, networkEndpoints } = lanes;
    const call = [id, path, request, requestId] as const;
    if (transfers && packageRoots) throw new Error('sidecar_package_binding_invalid: one host lane per call');
    if (transfers && secrets) throw new Error('sidecar_secret_binding_invalid: one host lane per call');
    if (transfers) {
      // The endpoints are a trailing argument that is left out entirely when absent, not passed as
      // undefined.
      const endpoints = networkEndpoints ? ([networkEndpoints] as const) : ([] as const);
      return api.serviceSidecarTransferCall(...call, transfers, principal, ...endpoints);
    }
    if (secrets || networkEndpoints) {
      // This lane also serves calls without secrets: endpoints alone travel with `secrets` as an
      // empty object. Package roots may ride along here.
      const wire = { secrets: secrets ?? {}, ...presentMembers(lanes, ['packageRoots', 'networkEndpoints']) };
      return api.serviceSidecarSecretCall(...call, wire, principal);
    }
    return packageRoots
      ? api.serviceSidecarBoundCall(...call, packageRoots, principal)
      : api.serviceSidecarCall(...call, principal);
  };
}

export function assertServiceEnvironmentOptions(options: {
  readonly envUnset?: unknown;
  readonly envSecrets?: Readonly<Record<string, unknown>> | undefined;
}): void {
  const invalid = (fault: string): TypeError => new TypeError(`service.start: ${fault}`);
  const { envUnset, envSecrets = {} } = options;
  // Length is checked before the names, so an overlong list gets a message about the limit.
  // Anything that isn't an array is left to the next check.
  if (Array.isArray(envUnset) && envUnset.length > MAX_ENVIRONMENT_UNSET_ENTRIES) {
    throw invalid(`envUnset accepts at most ${MAX_ENVIRONMENT_UNSET_ENTRIES} entries`);
  }
  if (!isEnvironmentUnsetList(envUnset)) throw invalid('envUnset must contain unique environment variable names');
  if (Object.keys(envSecrets).length > MAX_ENVIRONMENT_SECRETS) {
    throw invalid(`envSecrets accepts at most ${MAX_ENVIRONMENT_SECRETS} entries`);
  }
  for (const [name, reference] of Object.entries(envSecrets)) {
    if (!isEnvironmentName(name as unknown)) throw invalid(`'${name}' is not a valid environment variable name`);
    if (!isSecretKeyReference(reference)) {
      throw invalid(`envSecrets.${name} must be { key: string, scope?: 'project' | 'machine' }`);
    }
  }
}

/**
 * A boundary refusal takes precedence over the code. Otherwise the code is kept on the error for
 * callers to test: `secret_missing` for API_TOKEN reads "service not started: the secret for
 * API_TOKEN is missing".
 */
function startFailure({ code, env, boundary }: ServiceStartRefusal): Error {
  if (boundary) return new BoundaryCompatibilityError(boundary);
  const reason = code === 'secret_missing' ? `the secret for ${env} is missing` : code;
  return Object.assign(new Error(`service not started: ${reason}`), { code });
}

/** `tracked` holds every started handle until its process has ended or its stop has settled. */
export function createServiceFacade(
  api: HostApi,
  principal: PluginPrincipal,
  trusted: boolean,
  refuse: Refuse,
  tracked: Set<TrackedHandle>,
): ServiceFacade {
  // Must run inside `whileStarting`, because the events held for this id are replayed when the
  // sink is added and discarded once the last pending start ends.
  async function follow(id: string, { onOutput, onExit }: ServiceEventSink): Promise<ServiceHandle> {
    const sinks = openServiceEventChannels(api);
    // Undefined while the process runs. It is set by the first stop or by the exit, and from then
    // on answers every stop.
    let settlement: Promise<void> | undefined;
    const stop = (): Promise<void> => {
      // The sink goes first, so after a stop the caller gets no more output and no `onExit` for
      // this process.
      sinks.remove(id);
      // The handle leaves `tracked` even when the host fails to stop the process; the caller still
      // sees that failure.
      return (settlement ??= api.serviceStop(id, principal).finally(() => tracked.delete(handle)));
    };
    const handle: ServiceHandle = {
      id,
      stop,
      dispose: () => endQuietly(stop),
      sidecarReady: () => api.serviceSidecarReady(id, principal),
      sidecarRequest: sidecarCallFor(api, id, principal),
      sidecarCancel: (requestId) => api.serviceSidecarCancel(id, requestId, principal),
    };
    // Has to come before `sinks.add`, which may replay an exit on the spot. In the other order the
    // exit would delete nothing and a dead handle would then stay in `tracked`.
    tracked.add(handle);
    try {
      sinks.add(id, {
        onOutput,
        // For a program that ended before its id was known, this runs inside `sinks.add`, so the
        // caller's `onExit` can fire before `start` resolves.
        onExit(code, error) {
          sinks.remove(id);
          // Set before the caller's `onExit` runs, so a stop made from within that callback
          // doesn't reach the host for an ended process.
          settlement = Promise.resolve();
          tracked.delete(handle);
          onExit(code, error);
        },
      });
    } catch (error) {
      // Adding also throws when a replayed callback throws. The process is then stopped, since the
      // caller will get no handle to stop it with; if stopping fails too, both errors are reported
      // together.
      await stop().catch((stopError: unknown) => {
        throw new AggregateError([error, stopError], 'Service start cleanup failed');
      });
      throw error;
    }
    return handle;
  }

  return {
    async start(command, args, options) {
      if (!trusted) refuse();
      // Checked before anything is sent, so a bad environment option starts no process.
      assertServiceEnvironmentOptions(options);
      const wire = {
        ...presentMembers(options, START_OPTIONS),
        ...(options.runAsNode === true && { runAsNode: true }),
      };
      // Covers both the host call and `follow`. If it ended between the two, output written before
      // the sink exists could be lost.
      return openServiceEventChannels(api).whileStarting(async () => {
        const answer = await api.serviceStart(command, [...args], wire, principal);
        // The host reports a refusal as an ordinary answer without an id, which becomes a
        // rejection here.
        if (!('id' in answer)) throw startFailure(answer);
        return follow(answer.id, options);
      });
    },
  };
}
