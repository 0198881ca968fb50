/** The managed agent runtime as a host service: each window's plugin starts, asks and ends one of its own. */
import { createHash } from 'node:crypto';
import type { HostServiceCallOutcome } from '#contracts/plugin-api/services/host-service-status.ts';
import { isRecord, membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type { PluginWorkerValue } from '#contracts/plugin-api/workers/values.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { errorCode } from '../../../filesystem/file-errors.ts';

export interface ManagedRuntimeOwner {
  readonly ownerId: string;
  readonly pluginId: string;
}

export interface ManagedRuntimeStatus {
  readonly running: boolean;
  /** Rises with every start and stop. */
  readonly generation: number;
  readonly configurationId: string | null;
  readonly version: string;
  readonly log: string;
}

/** Where a start finds a secret, in place of its value. */
export interface RuntimeSecretRef {
  readonly key: string;
  readonly scope?: 'project' | 'machine' | undefined;
}

export type ResolveRuntimeSecret = (environmentName: string, ref: RuntimeSecretRef) => unknown;
/** False when the gateway's secret can't be had. */
export type PrepareRuntimeSecrets = (spec: unknown) => Promise<boolean>;

/** The host that runs the processes. It checks every request itself, and throws a `ManagedRuntimeFailure`. */
export interface ManagedAgentRuntimeHost {
  start(
    owner: ManagedRuntimeOwner,
    spec: unknown,
    resolveSecret: ResolveRuntimeSecret,
    onDispatchedEffect: () => void,
    prepareSecrets?: PrepareRuntimeSecrets,
  ): Promise<ManagedRuntimeStatus>;
  stop(owner: ManagedRuntimeOwner, onDispatchedEffect: () => void): Promise<ManagedRuntimeStatus>;
  status(owner: ManagedRuntimeOwner): ManagedRuntimeStatus;
  retire(owner: ManagedRuntimeOwner, request: unknown, onDispatchedEffect: () => void): Promise<unknown>;
  /** Answers what stands for the directory of a lease in the plugin's requests. Refuses one that configures it. */
  bindLeaseDirectory(owner: ManagedRuntimeOwner, leaseId: string, directory: string): string;
  /** Answers the token that opens one terminal view. */
  present(owner: ManagedRuntimeOwner, request: unknown): string | Promise<string>;
}

/** A failure of the runtime host whose code says all; every other failure may pass with a retry. */
export class ManagedRuntimeFailure extends Error {
  override readonly name: string = 'ManagedRuntimeFailure';
  readonly code: string;

  constructor(code: string, message: string = code) {
    super(message);
    this.code = code;
  }
}

const PASSING_FAILURES: readonly string[] = [
  'agent_server_readiness_timeout',
  'agent_server_health_timeout',
  'runtime_configuration_busy',
];
const FAILURE_CODE = /^[a-z][a-z0-9_]{2,63}$/;

function rejected(code: string, retriable: boolean): HostServiceCallOutcome {
  return Object.freeze({ outcome: 'rejected', code, retriable });
}

function rejectionOf(error: unknown): HostServiceCallOutcome {
  if (error instanceof ManagedRuntimeFailure) return rejected(error.code, PASSING_FAILURES.includes(error.code));
  const code = errorCode(error);
  return rejected(code !== undefined && FAILURE_CODE.test(code) ? code : 'runtime_start_failed', true);
}

/** Never rejects. */
export async function callManagedAgentRuntimeService(
  operationId: string,
  input: unknown,
  deps: {
    readonly host: ManagedAgentRuntimeHost;
    readonly owner: ManagedRuntimeOwner;
    readonly resolveSecret: ResolveRuntimeSecret;
    readonly onDispatchedEffect: () => void;
    readonly prepareSecrets?: PrepareRuntimeSecrets | undefined;
  },
): Promise<HostServiceCallOutcome> {
  const { host, owner, onDispatchedEffect } = deps;
  const answer = (status: ManagedRuntimeStatus, value: unknown = status): HostServiceCallOutcome => {
    const source = JSON.stringify([status.generation, status.configurationId, status.running]);
    const sourceRevision = createHash('sha256').update(source).digest('base64url');
    return Object.freeze({ outcome: 'ok', sourceRevision, value: value as PluginWorkerValue });
  };
  try {
    switch (operationId) {
      case 'start':
        return answer(await host.start(owner, input, deps.resolveSecret, onDispatchedEffect, deps.prepareSecrets));
      case 'stop':
        return input === null ? answer(await host.stop(owner, onDispatchedEffect)) : rejected('invalid_input', false);
      case 'status':
        return input === null ? answer(host.status(owner)) : rejected('invalid_input', false);
      case 'retire':
        await host.retire(owner, input, onDispatchedEffect);
        return answer(host.status(owner));
      case 'present': {
        const runToken = await host.present(owner, input);
        return answer(host.status(owner), { runToken });
      }
      default:
        return rejected('host_service_operation_undeclared', false);
    }
  } catch (error) {
    return rejectionOf(error);
  }
}

/** The runtime with the ways to its secrets. */
export interface ManagedAgentRuntime {
  readonly host: ManagedAgentRuntimeHost;
  readonly resolveSecret: (pluginId: string, environmentName: string, ref: RuntimeSecretRef) => unknown;
  readonly prepareSecrets?: ((pluginId: string, spec: unknown) => Promise<boolean>) | undefined;
}

export function callManagedRuntimeHostService(
  operationId: string,
  input: unknown,
  sender: Page,
  principal: PluginPrincipal,
  pluginId: string,
  deps: {
    readonly managedAgentRuntime: ManagedAgentRuntime;
    readonly windowOwnerId: (page: Page) => string;
    readonly resolvePluginPrincipal: (page: Page, principal: PluginPrincipal) => string;
    readonly onDispatchedEffect?: ((pluginId: string) => void) | undefined;
  },
): Promise<HostServiceCallOutcome> {
  const { host, resolveSecret, prepareSecrets } = deps.managedAgentRuntime;
  return callManagedAgentRuntimeService(operationId, input, {
    host,
    owner: { ownerId: deps.windowOwnerId(sender), pluginId },
    resolveSecret: (name, ref) => resolveSecret(pluginId, name, ref),
    onDispatchedEffect: () => deps.onDispatchedEffect?.(pluginId),
    prepareSecrets:
      prepareSecrets &&
      (async (spec) => {
        const isPrepared = await prepareSecrets(pluginId, spec);
        // It may have asked the person, and so have taken long.
        if (deps.resolvePluginPrincipal(sender, principal) !== pluginId) throw fenced();
        return isPrepared;
      }),
  });
}

/** It has no code: the caller learns that the start failed and may be tried again. */
function fenced(): Error {
  return new Error('invocation_generation_fenced');
}

/** Where the secrets of a start come from: some are the machine gateway's, the others the plugin's own. */
export interface RuntimeSecretSources {
  readonly gatewaySecret: (pluginId: string, key: string) => unknown;
  readonly otherSecret: (pluginId: string, ref: RuntimeSecretRef) => unknown;
  readonly prepareGatewaySecret?: ((pluginId: string, key: string) => Promise<boolean>) | undefined;
  /** Whether a key names a launch slot that the host keeps for the package that owns the gateway. */
  readonly isHostLaunchSlot?: ((key: string) => boolean) | undefined;
}

export function createPluginHostRuntimePorts(
  host: ManagedAgentRuntimeHost,
  sources: RuntimeSecretSources,
): ManagedAgentRuntime {
  const { gatewaySecret, otherSecret, prepareGatewaySecret, isHostLaunchSlot = () => false } = sources;
  return Object.freeze<ManagedAgentRuntime>({
    host,
    resolveSecret: (pluginId, _environmentName, ref) =>
      isHostLaunchSlot(ref.key) ? gatewaySecret(pluginId, ref.key) : otherSecret(pluginId, ref),
    prepareSecrets:
      prepareGatewaySecret &&
      (async (pluginId, spec) => {
        for (const ref of Object.values(membersOf(membersOf(spec)['secrets']))) {
          const key = isRecord(ref) ? ref['key'] : undefined;
          if (typeof key !== 'string' || !isHostLaunchSlot(key)) continue;
          if (!(await prepareGatewaySecret(pluginId, key))) return false;
        }
        return true;
      }),
  });
}
