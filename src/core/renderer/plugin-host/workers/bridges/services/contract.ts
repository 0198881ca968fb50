/** What one worker's part in the services of a window is made of. */
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { PluginTrustTier } from '#contracts/plugin-api/contracts/identity.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import type { AdmittedServiceAssets } from '#contracts/plugin-api/services/asset-admission.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import type { RelayInvocation } from '#core/shared/plugin-api/services/calls/invocation.ts';
import type { ServiceRefChildPort } from '#core/shared/plugin-api/services/holdings/children.ts';
import type { PluginActionContexts } from '../../../api/action-contexts.ts';
import type { PluginServicesFacade, ServiceWatcher } from '../../../services/contract.ts';
import type { PluginCallOptions } from '../../runtime/contract.ts';
import type { ServiceInvocationPermission, ServiceTunnelPort } from './delegated-tunnels.ts';

export interface ServiceInvocationOptions extends Omit<RelayInvocation, 'onDispatched' | 'prepareDispatch' | 'onLate'> {
  /** Opened for the invocation that carries the call, and closed with it. */
  readonly permission?: ServiceInvocationPermission | undefined;
}

/** The worker itself, as a provider. */
export interface WorkerProviderPort {
  invoke(
    name: string,
    version: number,
    operation: string,
    args: readonly unknown[],
    options?: ServiceInvocationOptions,
  ): Promise<unknown>;
  callback(callbackId: string, args: readonly unknown[], options?: PluginCallOptions): Promise<unknown>;
  adoptHandle(ref: PluginRef): void;
}

type Offered = 'beginServiceCall' | 'provideServices' | 'serviceStatus' | 'watchServiceEvents' | 'publishServiceEvent';

/** The window's operations for this worker. What a window doesn't offer is absent. */
export interface BridgeServicesFacade
  extends Pick<PluginServicesFacade, 'getService' | 'provideService'>, Partial<Pick<PluginServicesFacade, Offered>> {
  watchService(
    pluginId: string,
    key: string,
    callback: ServiceWatcher,
    version: number,
    options: { readonly pull: boolean },
  ): { dispose(): void };
  ensureService?(pluginId: string, localId: string, version: number): Promise<unknown>;
}

export interface WorkerServiceBridgeOptions {
  readonly pluginId: string;
  readonly manifest: PluginManifest;
  readonly principal?: PluginPrincipal | undefined;
  readonly tier: PluginTrustTier;
  /** Names that installed plugins may not use. */
  readonly legacyServiceAliases?: readonly string[] | undefined;
  readonly facade: BridgeServicesFacade;
  readonly provider?: WorkerProviderPort | undefined;
  /** Sends a message to the worker, given without its `protocol`. */
  post(message: { readonly type: string; readonly [member: string]: unknown }): void;
  /** Gets the failures that no caller is waiting for. */
  onError?(error: unknown): void;

  /** The package's own contract files. */
  readonly wires?: AdmittedServiceAssets | undefined;
  readonly actions?: Pick<PluginActionContexts, 'consume' | 'hold' | 'enterLocationOpener'> | undefined;
  /** Without it no ref travels with a call. */
  readonly refs?: ServiceRefChildPort | undefined;
  readonly tunnels?: ServiceTunnelPort | undefined;
  readonly clock?: Clock | undefined;
}
